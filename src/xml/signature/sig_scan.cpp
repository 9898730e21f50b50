/*
 * Reads an XML text once from front to back and keeps a flat table of its elements, along with the
 * Ids, the signatures and the first fault. The constructor runs Reader, whose callbacks fill the
 * table in document order, and then drops and sorts signatures, which needs the finished table.
 * Elements refer to one another by index, and the queries walk these indices instead of the text.
 * A fault does not end the scan, so checkWellFormed has to be asked before the table is relied on.
 */
#include "xml/signature/sig_scan.h"

#include <map>

#include "core/log/refuse.h"
#include "platform/large_pages.h"
#include "xml/canon/xml_dtd.h"
#include "xml/canon/xml_sax.h"
#include "xml/signature/sig_algorithms.h"
#include "xml/signature/well_formed.h"
#include "xml/tree/xml_text.h"

namespace tolvane {
namespace {

constexpr std::string_view kUblNamespace = "urn:oasis:names:specification:ubl:schema:xsd:CommonSignatureComponents-2";

// The Id that a value stands for, whichever way it is written: two spellings of one Id must count as two elements.
std::string normalizedId(std::string_view written) {
  // References are resolved first, so a space written as one is treated like a plain space. Runs
  // of spaces shrink to one and the ends are trimmed: "  a   b " becomes "a b". addId and findId
  // both rely on this form.
  std::string value;
  for (const char c : resolveXmlReferences(written)) {
    if (!isTextSpace(c)) {
      value += c;
    } else if (!value.ends_with(' ')) {
      value += ' ';
    }
  }
  return std::string(trimmedView(value));
}

}  // namespace

class SigScan::Reader : public _qxXmlSax {
 public:
  explicit Reader(SigScan& scan) : m_scan(scan) {}

  void read(LogBase& log) {
    const std::string_view text = m_scan.m_text;
    // These checks of the whole text come before the parse, and note keeps only the first fault,
    // so theirs wins over one found later.
    note(well_formed::checkCharacters(text), 0);
    note(well_formed::checkCharset(text), 0);
    saxParse(text, m_dtd, log);
    if (m_scan.m_elements.empty()) note("There is no element.", 0);
    if (!readEverything()) note("The markup is broken or does not end.", m_position);
    passTo(text.size());
  }

 private:
  // The pointer leads into a value of m_urisOfPrefix. A std::map leaves its values in place when
  // prefixes are added; a container that moves them would break it.
  struct Declaration {
    std::vector<std::string_view>* uris;
    Index element;
  };

  bool startElement(size_t offset, const XmlStartTag& tag, LogBase&) override {
    const Index index = m_scan.size();
    if (index == 0) {
      note(well_formed::checkProlog(m_scan.m_text.substr(0, offset)), 0);
    } else {
      passTo(offset);
      if (m_open == kNone) note("There is a second document element.", offset);
    }
    note(well_formed::checkStartTag(tag, m_names), offset);
    note(well_formed::checkDeclaredTypes(tag, m_dtd), offset);
    m_scan.m_elements.push_back({.offset = uint32_t(offset),
                                 .nameSize = uint32_t(tag.name.size()),
                                 .depth = m_depth++,
                                 .parent = m_open,
                                 .isEmptyElement = tag.isEmptyElement,
                                 .followsText = std::exchange(m_isBehindText, false)});
    // The new element has no children yet. Otherwise text inside it would be marked as following a
    // sibling outside.
    m_previousSibling = kNone;
    m_open = index;
    m_isBehindStartTag = true;
    // Has to come before classify, since an element may declare the very prefix that its own name
    // uses. addId also needs m_open to be this element already.
    for (const auto& [prefix, uri] : tag.namespaces) {
      m_declarations.push_back({&m_urisOfPrefix[prefix], index});
      m_declarations.back().uris->push_back(uri);
      // To a script that looks for "*:Id" this is an Id, and the exclusive form does not even cover it.
      if (isXmlIdAttribute(prefix)) addId(uri);
    }
    for (const auto& [name, value] : tag.attributes) {
      if (isXmlIdAttribute(name)) addId(value);
    }
    classify(tag);
    return true;
  }

  bool endElement(size_t offset, size_t last, std::string_view name, LogBase&) override {
    passTo(offset);
    if (name != m_scan.nameOf(m_open)) note("An end tag does not match its start tag.", offset);
    return close(offset, last);
  }

  // There is no end tag here, so the slash of the closing "/>" at last - 1 marks its place.
  bool emptyElementEnd(size_t, size_t last, LogBase&) override { return close(last - 1, last); }

  bool charData(size_t offset, std::string_view text, LogBase&) override {
    // A start tag does not move m_position, so directly behind one the gap would contain the tag
    // itself. Even an empty text moves m_position on and clears the flag.
    if (!m_isBehindStartTag) passTo(offset);
    m_isBehindStartTag = false;
    if (!text.empty()) note(well_formed::checkCharData(text), offset);
    if (skipTextSpace(text.begin(), text.end()) != text.end()) {
      m_isBehindText = true;
      if (m_previousSibling != kNone) m_scan.m_elements[m_previousSibling].precedesText = true;
    }
    m_position = offset + text.size();
    return true;
  }

  bool close(size_t endTag, size_t last) {
    Element& element = m_scan.m_elements[m_open];
    element.endTag = uint32_t(endTag);
    element.end = uint32_t(last + 1);
    // The index of the first element after this one and its descendants, because those were all
    // added before the end was reached.
    element.behind = m_scan.size();
    // The declarations of the open element lie at the back, so popping them uncovers the outer URI
    // of each prefix. m_open must not change before this loop is done.
    for (; !m_declarations.empty() && m_declarations.back().element == m_open; m_declarations.pop_back()) {
      m_declarations.back().uris->pop_back();
    }
    m_previousSibling = std::exchange(m_open, element.parent);
    m_isBehindText = false;
    --m_depth;
    m_position = element.end;
    m_isBehindStartTag = false;
    return true;
  }

  // What the scanner passed over without a word.
  void passTo(size_t offset) {
    if (offset > m_position)
      note(well_formed::checkMisc(m_scan.m_text.substr(m_position, offset - m_position)), m_position);
  }

  void addId(std::string_view value) {
    // Normalizing would not change a plain value, so a view of it is enough. Others need a string
    // of their own, which m_resolvedIds must not move when it grows, as m_ids keeps a view of it.
    const bool isPlain = std::ranges::none_of(value, [](char c) { return c == '&' || isTextSpace(c); });
    m_scan.m_ids.push_back({isPlain ? value : m_scan.m_resolvedIds.emplace_back(normalizedId(value)), m_open});
  }

  bool isIn(std::string_view uri, std::string_view name) {
    // An undeclared prefix gets an empty list here and so is in no namespace.
    const std::vector<std::string_view>& uris = m_urisOfPrefix[xmlPrefixOf(name)];
    return !uris.empty() && uris.back() == uri;
  }

  // SOAP gives an actor a meaning only on the children of Envelope/Header.
  bool isHopHeader(const XmlStartTag& tag) {
    const Element& element = m_scan[m_open];
    // The document element has depth 0 and the header depth 1, so its children have depth 2.
    if (element.depth != 2 || !m_scan.nameOf(element.parent).ends_with("Header")) return false;
    return std::ranges::any_of(tag.attributes, [&](const XmlStartTag::Attribute& attribute) {
      return attribute.name.ends_with(":actor") && isIn(kSoapNamespace, attribute.name) &&
             (attribute.value == kNextHandlerActor || attribute.value == kNextSoapActor);
    });
  }

  void classify(const XmlStartTag& tag) {
    if (isHopHeader(tag)) m_scan.m_hopHeaders.push_back(m_open);
    const std::string_view localName = xmlLocalNameOf(tag.name);
    if (localName == "Signature") {
      m_scan.m_signatures.push_back(m_open);
      if (isIn(kDsigNamespace, tag.name)) m_scan.m_dsigElements.push_back(m_open);
    } else if (localName == "UBLDocumentSignatures" && isIn(kUblNamespace, tag.name)) {
      m_scan.m_ublElements.push_back(m_open);
    }
  }

  void note(const char* fault, size_t offset) {
    if (!fault || m_scan.m_fault) return;
    m_scan.m_fault = fault;
    m_scan.m_faultOffset = offset;
  }

  SigScan& m_scan;
  _qxXmlDtd m_dtd;
  Index m_open = kNone, m_previousSibling = kNone;
  uint32_t m_depth = 0;
  size_t m_position = 0;  // up to which the text is checked, unless a start tag has been read since
  bool m_isBehindStartTag = false, m_isBehindText = false;
  std::map<std::string_view, std::vector<std::string_view>> m_urisOfPrefix;  // the innermost last
  std::vector<Declaration> m_declarations;
  std::vector<std::string_view> m_names;
};

SigScan::SigScan(std::string_view text, LogBase& log) : m_text(text) {
  // Enough for most texts. Growing would touch twice the memory, while what is reserved and not used costs nothing.
  constexpr size_t kUsualElementSize = 32;
  reserveLarge(m_elements, text.size() / kUsualElementSize);
  reserveLarge(m_ids, text.size() / kUsualElementSize);
  Reader(*this).read(log);
  // Only possible after the scan, since the children of a signature are read after its start tag.
  // m_dsigElements keeps those without parts.
  std::erase_if(m_signatures, [&](Index element) { return !hasSignatureParts(element); });
  // Outer signatures come first, and those of equal depth stay in document order.
  std::ranges::stable_sort(m_signatures, {}, [&](Index element) { return m_elements[element].depth; });
}

// They bear the prefix of the signature, or none.
bool SigScan::hasSignatureParts(Index element) const {
  const std::vector<Index> children = childrenOf(element);
  const auto has = [&](std::string_view part) {
    return std::ranges::any_of(children, [&](Index child) {
      const std::string_view name = nameOf(child);
      // Under "ds:Signature" both "ds:SignedInfo" and "SignedInfo" count, but "x:SignedInfo" does
      // not.
      return name == part || (xmlLocalNameOf(name) == part && xmlPrefixOf(name) == xmlPrefixOf(nameOf(element)));
    });
  };
  return has("SignedInfo") && has("SignatureValue");
}

bool SigScan::checkWellFormed(LogBase& log) const {
  if (!m_fault) return true;
  log.LogError("The XML is not well-formed, or not safe to verify.");
  return refuse(m_fault, "offset", int64_t(m_faultOffset), log);
}

std::vector<SigScan::Index> SigScan::childrenOf(Index element) const {
  std::vector<Index> children;
  const Index behind = std::min(m_elements[element].behind, size());
  // Jumps over the descendants of each child. If 1 and 3 are the children of 0, and 2 lies in 1,
  // then the behind of 1 is 3, and 2 is not visited.
  for (Index child = element + 1; child < behind; child = m_elements[child].behind) children.push_back(child);
  return children;
}

std::vector<size_t> SigScan::pathTo(Index element) const {
  std::vector<size_t> path;
  for (; element != kNone; element = m_elements[element].parent) path.push_back(m_elements[element].offset);
  std::ranges::reverse(path);
  return path;
}

std::span<const SigScan::Id> SigScan::findId(std::string_view value) const {
  // The first call sorts the Ids although the method is const, so it must not run on two threads
  // at once. Id has to order by value first, because the binary searches below compare the value
  // alone.
  if (!std::exchange(m_idsAreSorted, true)) {
    std::ranges::sort(m_ids);
    m_ids.erase(std::unique(m_ids.begin(), m_ids.end()), m_ids.end());
  }
  const std::string id = normalizedId(value);
  return {std::ranges::lower_bound(m_ids, std::string_view(id), {}, &Id::value),
          std::ranges::upper_bound(m_ids, std::string_view(id), {}, &Id::value)};
}

std::string resolveXmlReferences(std::string_view written) {
  std::string text(written);
  // Decoded in place, which works because a reference is longer than what it stands for. The
  // resize cuts off the rest.
  text.resize(xml::decodeEntitiesAndNumbers(text.data(), text.size()));
  return text;
}

}  // namespace tolvane
