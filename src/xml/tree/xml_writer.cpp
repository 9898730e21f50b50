// Writes a tree as it is stored: indented, with CR LF and four spaces a level, or with nothing between the elements.
#include <algorithm>
#include <array>

#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "docs/html/html_entities.h"
#include "text/xml_charset.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

constexpr std::string_view kCdataStart = "<![CDATA[", kCdataEnd = "]]>", kLineEnd = "\r\n";

constexpr auto kEndsPlainValue = [] {
  std::array<bool, 256> table{};
  for (const char c : {'&', '<', '>', '"', '\'', '\0'}) table[uint8_t(c)] = true;
  return table;
}();

// Whether a name or a number and ";" follow the "&" of a stored value.
bool beginsReference(const char* ampersand) {
  // A "#" is skipped, so "&#38;" and "&amp;" both pass, while "& b" and "&;" fail for want of a
  // name or of the semicolon right after it.
  const char* const name = ampersand + (ampersand[1] == '#' ? 2 : 1);
  const char* end = name;
  while (xml::isNameByte(*end)) ++end;
  return end > name && *end == ';';
}

std::string withoutCdataSections(std::string_view content) {
  std::string plain;
  for (;;) {
    // Without a start marker the second search begins at npos and fails too, so the rest is kept
    // as it is. The same happens to a section that is never closed, which keeps its start marker.
    const size_t start = content.find(kCdataStart), end = content.find(kCdataEnd, start);
    if (end == std::string_view::npos) return plain.append(content);
    const size_t inside = start + kCdataStart.size();
    plain.append(content.substr(0, start)).append(content.substr(inside, end - inside));
    content.remove_prefix(end + kCdataEnd.size());
  }
}

}  // namespace

// Walks the tree from one node and hands the text to the sink in pieces. It follows the links
// between nodes and doesn't recurse, so a deep tree costs no stack. Once the sink has returned
// false, it is not called again and the walk ends.
class XmlWriter {
 public:
  XmlWriter(XmlLayout layout, const TreeNode::Sink& sink) : m_layout(layout), m_sink(sink) {}

  bool write(const TreeNode& top) {
    if (top.m_parent) {
      endLine();
    } else {
      writeProlog(top.document());
    }
    for (const TreeNode* node = &top; m_ok;) {
      writeStart(*node);
      if (node->m_firstChild) {
        ++m_depth;
        node = node->m_firstChild;
        continue;
      }
      // Climbs from a last child and closes each parent on the way, until a node has a next
      // sibling or the top is reached. The top is tested first, so that its own siblings are not
      // written.
      for (; node != &top && !node->m_next; node = node->m_parent) {
        --m_depth;
        indent();
        writeEndTag(tagOf(*node->m_parent));
      }
      if (node == &top) break;
      node = node->m_next;
    }
    flush();
    return m_ok;
  }

 private:
  // Indentation stops growing at 50 levels, which is 200 spaces, so very deep trees don't fill up
  // with blanks.
  static constexpr size_t kIndentWidth = 4, kDeepestIndent = 50;

  // Small pieces are collected here first, so that the sink gets large ones.
  void put(std::string_view text) {
    if (text.size() > size_t(m_pending.end() - m_at)) return putLong(text);
    std::memcpy(m_at, text.data(), text.size());
    m_at += text.size();
  }

  void putText(std::string_view text) {
    if (!m_layout.letters) return put(text);
    for (;;) {
      const size_t plain = m_layout.letters->plainSize(text);
      put(text.substr(0, plain));
      text.remove_prefix(plain);
      if (text.empty()) return;
      // The bytes that continue a UTF-8 character are gathered with its first one, because a
      // reference stands for a whole character: the two bytes of é make one piece.
      size_t size = 1;
      while (size < text.size() && (text[size] & 0xC0) == 0x80) ++size;
      std::string reference;
      appendAsReferences(text.substr(0, size), false, reference);
      put(reference);
      text.remove_prefix(size);
    }
  }

  [[gnu::noinline]] void putLong(std::string_view text) {
    flush();
    // The earlier pieces have just gone out, which keeps the order. A text that fits the buffer is
    // now certain to find room, so put doesn't come back here.
    text.size() > m_pending.size() ? send(text) : put(text);
  }

  void flush() { send({m_pending.data(), std::exchange(m_at, m_pending.data())}); }

  void send(std::string_view text) { m_ok = m_ok && m_sink(text); }

  void endLine() {
    if (!m_layout.compact) put(kLineEnd);
  }

  void indent() {
    if (m_layout.compact) return;
    for (size_t level = std::min(m_depth, kDeepestIndent); level; --level) put({"    ", kIndentWidth});
  }

  void writeProlog(TreeInfo& document) {
    if (m_layout.declaration) {
      StringBuffer standalone;  // must come last
      // Writing otherwise only reads the tree, but this changes the document's own declaration.
      if (document.declaration.getValue("standalone", standalone)) {
        document.declaration.updateAttribute("standalone", standalone.view());
      }
      put("<?xml");
      writeAttributes(document.declaration);
      put("?>\r\n");
    }
    for (const std::string& instruction : document.instructions) {
      put(instruction);
      put(kLineEnd);
    }
    for (const std::string* text : {&document.doctype, &document.styleSheets}) {
      put(*text);
      if (!text->empty()) endLine();
    }
  }

  // The start and end tags both take their name from here, so an element without a tag still gets
  // a matching pair.
  static std::string_view tagOf(const TreeNode& node) { return *node.getTag() ? node.m_tag.view() : "nothing"; }

  // All that comes before the children; the whole element when it has none.
  void writeStart(const TreeNode& node) {
    const std::string_view tag = tagOf(node);
    indent();
    put("<");
    put(tag);
    writeAttributes(node.m_attributes);
    if (!node.hasContent() && !node.m_firstChild && !node.m_keepsEndTag) {
      put("/>");
      return endLine();
    }
    put(">");
    if (node.hasContent()) node.m_isCdata ? writeCdata(node.storedContent()) : putText(node.storedContent());
    // With children the element stays open here, and write closes it when it climbs back.
    if (node.m_firstChild) return endLine();
    writeEndTag(tag);
  }

  void writeEndTag(std::string_view tag) {
    put("</");
    put(tag);
    put(">");
    endLine();
  }

  void writeAttributes(const AttributeSet& attributes) {
    for (const auto& [name, stored] : attributes) {
      put(" ");
      put(name);
      put("=\"");
      writeValue(stored.data());
      put("\"");
    }
  }

  void writeValue(const char* stored) {
    for (;; ++stored) {
      const char* const plain = stored;
      while (!kEndsPlainValue[uint8_t(*stored)]) ++stored;
      putText({plain, stored});
      if (!*stored) return;
      // Values are stored with their references, so an ampersand that begins one is left alone and
      // a stray one is escaped: "a & b &lt;" comes out as "a &amp; b &lt;".
      put(*stored == '&' && beginsReference(stored) ? "&" : xml::entityFor(*stored));
    }
  }

  // Whole sections within the content lose their markers; an end marker that is left is split over two sections.
  void writeCdata(std::string_view content) {
    std::string plain;
    if (content.find(kCdataEnd) != std::string_view::npos) content = plain = withoutCdataSections(content);
    // A section can hold no references.
    if (m_layout.letters && m_layout.letters->plainSize(content) < content.size()) {
      StringBuffer text(content);
      // Escaping has to come before putText, or the ampersands of the references that putText
      // makes would be escaped as well.
      text.escapeXmlChars();
      return putText(text.view());
    }
    for (bool more = true; more;) {
      const size_t end = content.find(kCdataEnd);
      more = end != std::string_view::npos;
      // The section takes the two brackets of the marker and leaves the ">" to the next one:
      // "a]]>b" is split into "a]]" and ">b", so neither part holds a whole marker.
      const std::string_view section = more ? content.substr(0, end + kCdataEnd.size() - 1) : content;
      put(kCdataStart);
      put(section);
      put(kCdataEnd);
      content.remove_prefix(section.size());
    }
  }

  const XmlLayout m_layout;
  // Only a reference is kept, so the sink must outlive the writer.
  const TreeNode::Sink& m_sink;
  size_t m_depth = 0;
  bool m_ok = true;
  // Left uninitialised; only the bytes before m_at are ever sent.
  std::array<char, 1 << 15> m_pending;
  char* m_at = m_pending.data();
};

bool TreeNode::emitXml(XmlLayout layout, const Sink& sink) { return XmlWriter(layout, sink).write(*this); }

bool TreeNode::emitXml(XmlLayout layout, StringBuffer& out) {
  return emitXml(layout, [&](std::string_view piece) {
    char* room = out.getAppendPtr(piece.size());
    if (room) out.addToSize(uint32_t(piece.copy(room, piece.size())));
    // Null room makes the writer stop. The pieces that were appended before that remain in out.
    return room != nullptr;
  });
}

}  // namespace tolvane
