/*
 * Turns XML text into canonical text for a sink while walking it once from front to back.
 * readDocument deals with the top level and hands an element to readTree, which opens it with
 * readStartTag and stays in readContent until it closes; the text of an entity goes through
 * readContent again, one level deeper. The readers write to m_out all along, and its isOn flag
 * decides what counts, so a subset is made by setting the flag at the apex and clearing it in
 * closeElement. Namespace bindings live in one map that start tags change and closeElement puts
 * back from m_changes.
 */
#include "xml/canon/xml_canon.h"

#include <map>
#include <optional>
#include <set>

#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "xml/canon/canon_text.h"
#include "xml/canon/xml_scan.h"

namespace tolvane {

namespace {

// One canonicalisation. The functions that read give the position behind what they read, or null after a failure.
class Canonicalizer {
 public:
  Canonicalizer(const XmlCanon& settings, std::string_view text, const XmlCanon::Sink& sink, LogBase& log);

  bool writeDocument();
  bool writeFragment(std::string_view id, size_t offset);
  bool writeElement(std::span<const size_t> path);

 private:
  // What a prefix means at the current element, and what the output has declared for it. Empty: nothing.
  struct Binding {
    std::string_view uri, rendered;
    bool isListed = false;  // in the prefix list
  };
  using Bindings = std::map<std::string_view, Binding>;
  using Prefix = Bindings::value_type;
  // Holds the whole binding as it was. The pointer stays good because a std::map does not move its
  // entries and none is erased from m_bindings.
  struct Change {
    Prefix* prefix;
    Binding before;
  };
  struct OpenElement {
    std::string_view name;
    size_t changes, inheritable;  // the sizes of those lists before it
  };
  struct Attribute {
    std::string_view uri, key, name, value;  // sorted by the first two
  };

  bool readDocument(std::string_view text);
  const char* readOutsideMarkup(std::string_view text);
  const char* readTree(const char* p);
  const char* readContent(std::string_view text, size_t depth, int level);
  const char* readReference(std::string_view text, int level);
  const char* readMarkup(std::string_view text, int level);
  const char* readComment(std::string_view text);
  const char* readInstruction(std::string_view text);
  const char* readStartTag(std::string_view text, int level);
  const char* skipLeftOut(const char* p);

  bool addDefaults();
  bool declareNamespaces(int level);
  bool isApex(const char* position, int level) const;
  bool inheritXmlAttributes();
  bool writeStartTag(bool apex, int level);
  void writeNamespaces(bool apex);
  void closeElement();
  void beginTopLevelItem();

  Prefix& prefixNamed(std::string_view name) { return name.empty() ? m_default : *m_bindings.try_emplace(name).first; }
  bool use(Prefix& prefix);
  void render(Prefix& prefix);
  const char* failure(const char* message) {
    m_log.LogError(message);
    return nullptr;
  }

  const XmlCanon& m_settings;
  const std::string_view m_text;
  LogBase& m_log;
  _qxXmlDtd m_dtd;
  // Built from the two members above, so it has to stay declared behind them.
  CanonReferences m_references{m_dtd, m_log};
  CanonOutput m_out;
  bool m_wroteTopLevelItem = false;
  std::span<const XmlCanon::Range> m_leftOut;  // those that lie ahead

  // The element that a subset begins with, while it is looked for.
  std::string_view m_apexId;
  std::optional<size_t> m_apexOffset;
  size_t m_apexDepth = 0;  // while it is open

  Bindings m_bindings;
  // Refers to an entry of m_bindings and must be declared behind it. It spares the lookup for
  // names without a prefix.
  Prefix& m_default = *m_bindings.try_emplace("").first;
  std::vector<Change> m_changes;  // of the bindings, undone when their element closes
  std::vector<OpenElement> m_open;
  std::vector<XmlStartTag::Attribute> m_inheritable;  // the xml: attributes of ancestors outside the subset

  // Of the current start tag.
  XmlStartTag m_tag;
  const _qxXmlDtd::ByName<_qxXmlDtd::Attribute>* m_declared = nullptr;
  std::vector<Attribute> m_attributes;
  std::vector<const Prefix*> m_rendered;
};

Canonicalizer::Canonicalizer(const XmlCanon& settings, std::string_view text, const XmlCanon::Sink& sink, LogBase& log)
    : m_settings(settings), m_text(text), m_log(log), m_out(sink), m_leftOut(settings.leftOut) {
  // With uri and rendered alike from the start, render() finds nothing to declare for xml, even
  // where the document binds it to this same URI again.
  m_bindings["xml"] = {kXmlNamespaceUri, kXmlNamespaceUri};
  // The map keys are views of these strings, so the settings must stay as they are while this
  // object is in use.
  for (const std::string_view name : settings.inclusivePrefixes) {
    prefixNamed(name == "#default" ? "" : name).second.isListed = true;
  }
}

bool Canonicalizer::writeDocument() {
  m_out.isOn = true;
  const bool ok = readDocument(m_text);
  // The flush comes first so that it also happens after a failure; the sink then still gets what
  // was written up to there.
  return m_out.flush() && ok;
}

bool Canonicalizer::writeFragment(std::string_view id, size_t offset) {
  m_apexId = id;
  // An Id takes precedence; the offset counts only without one.
  if (id.empty()) m_apexOffset = offset;
  // Reading goes on behind the subset to the end of the text, so an error there still makes the
  // result false.
  const bool ok = readDocument(m_text);
  return m_out.flush() && ok;
}

bool Canonicalizer::writeElement(std::span<const size_t> path) {
  if (path.empty() || *std::max_element(path.begin(), path.end()) >= m_text.size()) {
    return failure("The element lies outside the text.");
  }
  // The prolog is read for its DOCTYPE, whose entities and defaults the tags below may need.
  // Output is still off.
  if (!readDocument(m_text.substr(0, path.front()))) return false;
  for (const size_t ancestor : path.first(path.size() - 1)) {
    // Opens the ancestor without reading its content. It stays in m_open and leaves its namespaces
    // and xml: attributes for the apex to take over.
    if (!readStartTag(m_text.substr(ancestor), 0)) return false;
  }
  // Set only now, so that no ancestor can be taken for the apex.
  m_apexOffset = path.back();
  const bool ok = readTree(m_text.data() + path.back());
  return m_out.flush() && ok;
}

// ---- Reading ----

bool Canonicalizer::readDocument(std::string_view text) {
  for (const char* p = text.begin(); (p = firstOf<'<'>(p, text.end())) != text.end();) {
    const std::string_view rest(p, text.end());
    if (rest.starts_with("<?") || rest.starts_with("<!")) {
      p = readOutsideMarkup(rest);
    } else if (text.end() == m_text.end()) {
      // Only a view that reaches the end of the whole text may hold the document element.
      // writeElement passes the part before path.front(), where an element shows that the path
      // does not begin with the outermost one.
      beginTopLevelItem();
      p = readTree(p);
    } else {
      p = failure("An element stands before the document element.");
    }
    if (!p) return false;
  }
  return true;
}

const char* Canonicalizer::readOutsideMarkup(std::string_view text) {
  if (text.starts_with("<!DOCTYPE")) {
    // What was read so far may point into the declarations, which a further DOCTYPE would replace.
    return m_tag.name.empty() ? m_dtd.loadDtd(text, m_log) : failure("A DOCTYPE stands behind an element.");
  }
  if (text.starts_with("<!")) {
    if (!text.starts_with("<!--")) return failure("Expected an XML comment.");
    // Without comments no item begins, or a line feed would be left where the comment was.
    if (m_settings.withComments) beginTopLevelItem();
    return readComment(text);
  }
  if (isXmlDeclaration(text) || !m_settings.emitPIs) {
    const char* const end = skipXmlInstruction(text);
    return end ? end : failure("XML declaration was not terminated.");
  }
  beginTopLevelItem();
  return readInstruction(text);
}

void Canonicalizer::beginTopLevelItem() {
  // The line feed goes between items and not behind the last: a comment, the document element and
  // an instruction give two of them.
  if (m_wroteTopLevelItem) m_out.put("\n");
  m_wroteTopLevelItem = true;
}

const char* Canonicalizer::readTree(const char* p) {
  LogContextExitor context(m_log, "canonicalizeDocTree");
  if (const char* const next = skipLeftOut(p)) return next;
  const size_t depth = m_open.size();
  p = readStartTag({p, m_text.end()}, 0);
  // An empty element has closed itself in readStartTag, so the count is back at the old depth and
  // there is no content to read.
  return p && m_open.size() > depth ? readContent({p, m_text.end()}, depth, 0) : p;
}

// Reads to the end of the text, or until only `depth` elements are open. `level` counts the entities around the text.
const char* Canonicalizer::readContent(std::string_view text, size_t depth, int level) {
  const char* p = text.begin();
  while (p) {
    const char* const special = firstOf<'<', '&', '>', '\r'>(p, text.end());
    m_out.put({p, special});
    const std::string_view rest(special, text.end());
    if (rest.empty()) return special;
    p = special + 1;
    if (rest.starts_with("</")) {
      const char* const last = firstOf<'>'>(p, text.end());
      // The element stays open here. At level 0 that just ends the text; inside an entity
      // readReference sees the wrong depth and fails.
      if (last == text.end()) return last;
      // Writes the name from the start tag; the one in the end tag is not compared with it.
      closeElement();
      p = last + 1;
      if (m_open.size() == depth) break;
    } else if (*special == '<') {
      p = readMarkup(rest, level);
    } else if (*special == '&') {
      p = readReference(rest, level);
    } else if (*special == '>' || level > 0) {
      m_out.putCharacter(char32_t(*special));  // in an entity, a CR comes from a reference
    } else if (!rest.starts_with("\r\n")) {
      // Before a line feed the CR is simply dropped, as the line feed follows with the next run of
      // text. So CR LF and a lone CR both give one line feed.
      m_out.put("\n");
    }
  }
  return p;
}

const char* Canonicalizer::readReference(std::string_view text, int level) {
  const CanonReferences::Reference reference = m_references.resolve(text, level);
  if (!reference.end) return failure("Error emitting text node.");
  if (!reference.entity) {
    m_out.putCharacter(reference.character);
    return reference.end;
  }
  const size_t depth = m_open.size();
  // Passing depth - 1 lets the entity open and close elements of its own up to the end of its
  // text, but stops it as soon as it closes the element around the reference. In a document
  // element the depth is 1: an entity that holds its end tag brings it to 0, and the check below
  // fails.
  if (!readContent(*reference.entity, depth - 1, level + 1)) return nullptr;
  return m_open.size() == depth ? reference.end : failure("The elements of an entity do not end in it.");
}

const char* Canonicalizer::readMarkup(std::string_view text, int level) {
  constexpr std::string_view kCdataStart = "<![CDATA[", kCdataEnd = "]]>";
  if (text.starts_with("<?")) return readInstruction(text);
  if (!text.starts_with("<!")) {
    // Only at level 0 does the position lie in m_text; in the text of an entity it has no offset
    // to compare with the ranges.
    const char* const next = level == 0 ? skipLeftOut(text.data()) : nullptr;
    return next ? next : readStartTag(text, level);
  }
  if (text.starts_with("<!--")) return readComment(text);
  if (!text.starts_with(kCdataStart)) return failure("Expected an XML comment..");
  const char* const end = skipXmlCdata(text);
  // A CDATA section becomes ordinary escaped text without its delimiters. One that is not
  // terminated takes all the rest.
  m_out.putEscaped({text.begin() + kCdataStart.size(), end ? end - kCdataEnd.size() : text.end()});
  return end ? end : text.end();
}

const char* Canonicalizer::readComment(std::string_view text) {
  const char* const end = skipXmlComment(text);
  if (!end) return failure("Unterminated XML comment.");
  if (m_settings.withComments) m_out.putLines({text.begin(), end});
  return end;
}

const char* Canonicalizer::readInstruction(std::string_view text) {
  const char* const end = skipXmlInstruction(text);
  if (!end) return failure("Unclosed processing instruction.");
  // Steps back over the closing ?>, which is written together with the data. Blanks between target
  // and data shrink to one and vanish if there is no data, while blanks behind the data stay.
  const char* const dataEnd = end - 2;
  const char* const targetEnd = std::find_if(text.begin(), dataEnd, isTextSpace);
  const char* const data = skipTextSpace(targetEnd, dataEnd);
  m_out.put({text.begin(), targetEnd});
  if (data != dataEnd) m_out.put(" ");
  m_out.putLines({data, end});
  return end;
}

// The end of the range that begins at p, or null.
const char* Canonicalizer::skipLeftOut(const char* p) {
  // p must point into m_text. Positions only grow, so ranges that begin before p can be dropped
  // for good; this is why they must be in the order of the text.
  const size_t offset = size_t(p - m_text.data());
  while (!m_leftOut.empty() && m_leftOut.front().offset < offset) m_leftOut = m_leftOut.subspan(1);
  // A range of length 0 would give p back, and the caller would meet the same tag forever.
  if (m_leftOut.empty() || m_leftOut.front().offset != offset || m_leftOut.front().length == 0) return nullptr;
  return p + std::min(m_leftOut.front().length, m_text.size() - offset);
}

// ---- Start tags ----

const char* Canonicalizer::readStartTag(std::string_view text, int level) {
  const char* const end = captureElementTag(text, m_tag, m_log);
  if (!end) {
    return failure(m_open.empty() ? "Failed to capture initial doc node.." : "Failed to capture inner element node.");
  }
  // The sizes are taken before this tag adds anything, so that closeElement can cut both lists
  // back to them.
  m_open.push_back({m_tag.name, m_changes.size(), m_inheritable.size()});
  // Decided before defaults are added and values normalized, so an Id is compared as it is written
  // in the tag.
  const bool apex = !m_out.isOn && isApex(text.data(), level);
  m_declared = m_dtd.findAttributes(m_tag.name);
  // Defaults come first because they can be namespace declarations, which then have to be bound
  // like written ones.
  if ((m_declared && !addDefaults()) || !declareNamespaces(level)) return nullptr;
  if (apex) {
    m_out.isOn = true;
    m_apexDepth = m_open.size();
    // Forgetting the goal keeps a later element from becoming a second apex once this one has
    // closed and output is off again.
    m_apexId = {};
    m_apexOffset.reset();
    // Must precede writeStartTag, which normalizes, sorts and writes the inherited attributes with
    // the tag's own.
    if (m_settings.method != XmlCanon::kExclusive && !inheritXmlAttributes()) return nullptr;
  }
  if (m_out.isOn) {
    if (!writeStartTag(apex, level)) return nullptr;
  } else {
    for (const auto& attribute : m_tag.attributes) {
      if (attribute.name.starts_with("xml:")) m_inheritable.push_back(attribute);
    }
  }
  // Canonical XML has no short form for empty elements, so the end tag is written at once.
  if (m_tag.isEmptyElement) closeElement();
  return end;
}

bool Canonicalizer::isApex(const char* position, int level) const {
  if (m_apexOffset) return level == 0 && size_t(position - m_text.data()) >= *m_apexOffset;
  return !m_apexId.empty() && std::any_of(m_tag.attributes.begin(), m_tag.attributes.end(), [&](const auto& attribute) {
    return attribute.value == m_apexId && isXmlIdAttribute(attribute.name);
  });
}

bool Canonicalizer::addDefaults() {
  if (!m_dtd.mayHideContent()) return true;  // there are none
  std::set<std::string, std::less<>> present;
  for (const auto& attribute : m_tag.attributes) present.emplace(attribute.name);
  // Namespace declarations are kept apart from the attributes but appear under their full names in
  // an ATTLIST, so both kinds must be listed to keep a default from overriding a written one.
  for (const auto& [prefix, uri] : m_tag.namespaces)
    present.insert(prefix.empty() ? "xmlns" : "xmlns:" + std::string(prefix));
  for (const auto& [name, declaration] : *m_declared) {
    // Even a declaration without a default costs 1, since the whole list is walked again for each
    // such element.
    if (!m_references.charge(declaration.hasDefault ? name.size() + declaration.defaultValue.size() : 1)) return false;
    if (declaration.hasDefault && !present.contains(name)) m_tag.add(name, declaration.defaultValue);
  }
  return true;
}

bool Canonicalizer::declareNamespaces(int level) {
  for (auto [name, uri] : m_tag.namespaces) {
    if (!m_references.normalize(uri, false, level)) return false;
    Prefix& prefix = prefixNamed(name);
    // Saved before the assignment. A prefix changed twice has two entries, and undoing them from
    // the back ends with the oldest.
    m_changes.push_back({&prefix, prefix.second});
    prefix.second.uri = uri;
  }
  return true;
}

// The top of an inclusive subset takes over what its ancestors say about language, space and base.
bool Canonicalizer::inheritXmlAttributes() {
  const bool isVersion11 = m_settings.method == XmlCanon::kInclusive11;
  std::map<std::string_view, size_t> places;
  for (size_t i = 0; i < m_tag.attributes.size(); ++i) places.emplace(m_tag.attributes[i].name, i);
  // Goes from the nearest ancestor outwards, so the first to supply a name wins over those further
  // out.
  for (auto ancestor = m_inheritable.rbegin(); ancestor != m_inheritable.rend(); ++ancestor) {
    const auto [name, value] = *ancestor;
    if (isVersion11 && name != "xml:lang" && name != "xml:space" && name != "xml:base") continue;
    const auto [place, isNew] = places.emplace(name, m_tag.attributes.size());
    if (isNew) {
      m_tag.attributes.push_back(*ancestor);
    } else if (isVersion11 && name == "xml:base") {
      std::string_view& base = m_tag.attributes[place->second].value;
      // A joined base can grow with each ancestor, so both lengths are charged before the new
      // string is made.
      if (!m_references.charge(value.size() + base.size())) return false;
      // The base found so far is joined to the one further out: with c on the apex, b/ on its
      // parent and a/ above that, b/ is joined with c first, then a/ with the result. The
      // attribute holds only a view, so keep() has to store the string.
      base = m_references.keep(joinXmlBase(value, base));
    }
  }
  return true;
}

bool Canonicalizer::writeStartTag(bool apex, int level) {
  const bool isExclusive = m_settings.method == XmlCanon::kExclusive;
  m_rendered.clear();
  m_attributes.clear();
  // The exclusive method declares a prefix where it is used, and the element's own name is the
  // first use. A name without a prefix uses the default namespace.
  if (isExclusive && !use(prefixNamed(xmlPrefixOf(m_tag.name)))) return false;
  for (auto [name, value] : m_tag.attributes) {
    bool isTokenized = false;
    if (m_declared) {
      const auto declaration = m_declared->find(name);
      isTokenized = declaration != m_declared->end() && declaration->second.isTokenized;
    }
    if (!m_references.normalize(value, isTokenized, level)) return false;
    Attribute& attribute = m_attributes.emplace_back(Attribute{{}, name, name, value});
    const std::string_view prefixName = xmlPrefixOf(name);
    // The default namespace does not apply to attributes. The URI stays empty, which sorts these
    // to the front.
    if (prefixName.empty()) continue;
    Prefix& prefix = prefixNamed(prefixName);
    if (!use(prefix)) return false;
    if (m_settings.sortAttrsByQName) continue;
    attribute.uri = prefix.second.uri;
    attribute.key.remove_prefix(prefixName.size() + 1);
  }
  // With a bound to urn:z and b to urn:y, the attributes a:x, b:x and c come out as c, b:x, a:x.
  // With sortAttrsByQName each URI is empty and the key is the whole name, which gives a:x, b:x,
  // c.
  std::sort(m_attributes.begin(), m_attributes.end(), [](const Attribute& a, const Attribute& b) {
    return std::tie(a.uri, a.key, a.name) < std::tie(b.uri, b.key, b.name);
  });

  // Writing starts only after all steps that can fail, so a failure leaves no half-written tag.
  m_out.putAll("<", m_tag.name);
  writeNamespaces(apex);
  for (const Attribute& attribute : m_attributes) m_out.putAll(" ", attribute.name, "=\"", attribute.value, "\"");
  m_out.put(">");
  return true;
}

void Canonicalizer::writeNamespaces(bool apex) {
  const auto renderIfInclusive = [&](Prefix& prefix) {
    if (m_settings.emitInclusiveNs && (m_settings.method != XmlCanon::kExclusive || prefix.second.isListed))
      render(prefix);
  };
  if (apex) {
    // At the apex a binding may come from an ancestor outside the subset, so the whole map is
    // tried. Further down only the tag's own declarations can bring something new. A prefix that
    // use() has already handled is not added twice, since render() finds it up to date.
    for (Prefix& prefix : m_bindings) renderIfInclusive(prefix);
  } else {
    for (const auto& declared : m_tag.namespaces) renderIfInclusive(prefixNamed(declared.prefix));
  }
  // The default namespace has an empty name and so comes first.
  std::sort(m_rendered.begin(), m_rendered.end(), [](const Prefix* a, const Prefix* b) { return a->first < b->first; });
  for (const Prefix* prefix : m_rendered) {
    m_out.putAll(prefix->first.empty() ? " xmlns" : " xmlns:", prefix->first, "=\"", prefix->second.uri, "\"");
  }
}

// Each use of a prefix may compare or repeat its URI, so a giant one counts against the limit as an entity does.
bool Canonicalizer::use(Prefix& prefix) {
  constexpr size_t kLongestFreeUri = 1024;
  if (m_settings.method == XmlCanon::kExclusive) render(prefix);
  // A URI of 1024 bytes is free; one of 1025 costs 1025 at each use.
  return prefix.second.uri.size() <= kLongestFreeUri || m_references.charge(prefix.second.uri.size());
}

// Declares the prefix on the current element, unless the output has it so already.
void Canonicalizer::render(Prefix& prefix) {
  Binding& binding = prefix.second;
  // Comparing the pointers settles the common case without reading the URI.
  const bool isSameText =
      binding.uri.data() == binding.rendered.data() && binding.uri.size() == binding.rendered.size();
  if (isSameText) return;
  // The same URI from another place in the text needs no new declaration. An empty one can need
  // it: where the output has a default namespace in force, its removal is written as an empty
  // xmlns, but where it has none, both are empty and nothing is written.
  if (binding.uri != binding.rendered) m_rendered.push_back(&prefix);
  // The declaration holds only inside the current element. Once it closes, the old state returns
  // and a sibling that uses the prefix declares it anew.
  m_changes.push_back({&prefix, binding});
  binding.rendered = binding.uri;
}

void Canonicalizer::closeElement() {
  const OpenElement& element = m_open.back();
  m_out.putAll("</", element.name, ">");
  // Undone from newest to oldest, because a later entry may hold a state that an earlier change
  // had made.
  for (; m_changes.size() > element.changes; m_changes.pop_back()) {
    m_changes.back().prefix->second = m_changes.back().before;
  }
  m_inheritable.resize(element.inheritable);
  // The end tag of the apex is already written at this point. An m_apexDepth of 0 never matches,
  // as at least this element is still open.
  if (m_open.size() == m_apexDepth) {
    m_out.isOn = false;
    m_apexDepth = 0;
  }
  m_open.pop_back();
}

}  // namespace

void XmlCanon::setPrefixList(std::string_view list) {
  inclusivePrefixes.clear();
  for (const char* p = list.begin(); (p = skipTextSpace(p, list.end())) != list.end();) {
    // The loop stands at a character that is not blank, so each name has at least one character
    // and p moves on.
    p += inclusivePrefixes.emplace_back(p, std::find_if(p, list.end(), isTextSpace)).size();
  }
}

bool XmlCanon::xmlCanonicalize(std::string_view text, const char* fragmentId, size_t fragmentOffset, StringBuffer& out,
                               LogBase& log) const {
  LogContextExitor context(log, "xmlCanonicalize");
  // A copy that ends in a null for the log; it must outlive the pass, which keeps a view of it.
  const std::string id(trimmedView(fragmentId ? fragmentId : ""));
  const bool isWhole = id.empty() && fragmentOffset == 0;
  const uint32_t sizeBefore = out.getSize();
  if (isWhole) out.ensureCapacity(text.size());
  const Sink sink = [&](std::string_view piece) { return out.append(piece); };
  Canonicalizer pass(*this, text, sink, log);
  if (!(isWhole ? pass.writeDocument() : pass.writeFragment(id, fragmentOffset))) return false;
  out.trimTrailingWhitespace();
  if (out.getSize() > sizeBefore) return true;
  log.LogError(id.empty() ? "Output was empty." : "Fragment Id was not found.");
  if (!id.empty()) log.LogData("fragmentId", id.c_str());
  // Empty output is logged in both cases but is a failure only when an Id was asked for.
  return id.empty();
}

bool XmlCanon::canonicalizeDocument(std::string_view text, const Sink& sink, LogBase& log) const {
  LogContextExitor context(log, "xmlCanonicalize");
  return Canonicalizer(*this, text, sink, log).writeDocument();
}

bool XmlCanon::canonicalizeElement(std::string_view text, std::span<const size_t> path, const Sink& sink,
                                   LogBase& log) const {
  LogContextExitor context(log, "xmlCanonicalize");
  return Canonicalizer(*this, text, sink, log).writeElement(path);
}

}  // namespace tolvane
