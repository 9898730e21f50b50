/*
 * Writes a parsed page as XML. writeDocument() puts the declaration, writeElement() goes down from
 * element 0, and putEscaped() uses a byte table to find what cannot be copied from values and
 * content. put() gathers failures in m_ok and writing goes on after one, so the output is complete
 * only when writeXml() gives true. The encoding is just declared, no text is converted to it;
 * characters that the letters lack become references.
 */
#include "docs/html/html_tree.h"

#include <array>
#include <set>

#include "core/bytes/appender.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "docs/html/html_entities.h"
#include "text/utf.h"
#include "text/xml_charset.h"

namespace tolvane {

namespace {

// Where a text stands, as bits.
enum Place : uint8_t { kText = 1, kValue = 2, kCdata = 4 };

// For each byte, the places in which it cannot just be copied.
constexpr auto kSpecialIn = [] {
  std::array<uint8_t, 256> places{};
  for (size_t c = 0; c < places.size(); ++c) {
    // Bytes from 0x80 on are stopped at in every place, because putBeyondAscii() has to check them
    // as UTF-8.
    if (c >= 0x80 || (c < ' ' && !isTextSpace(char(c)))) places[c] = kText | kValue | kCdata;
  }
  places['&'] = places['<'] = places['>'] = kText | kValue;
  places['"'] = places['\''] = kValue;
  places[']'] = kCdata;
  return places;
}();

class XmlWriter {
 public:
  XmlWriter(const HtmlTree& tree, XmlLetters* letters, StringBuffer& out)
      : m_tree(tree), m_letters(letters), m_out(out) {}

  bool writeDocument(std::string_view encoding) {
    m_out.room(m_tree.bytes.size() + kMarkupPerElement * m_tree.elements.size());
    put("<?xml version=\"1.0\" encoding=\"");
    // Many pages say "utf8", which readers of XML don't know.
    putEscaped(sameNoCase(encoding, "utf8") ? std::string_view("utf-8") : encoding, kValue);
    put("\"?>\r\n");
    writeElement(0, 0);
    return m_ok;
  }

 private:
  static constexpr size_t kMarkupPerElement = 64;  // a guess, with the indentation
  static constexpr size_t kIndentStep = 4, kMaxIndent = 200;

  // The parser bounds the depth.
  void writeElement(uint32_t index, size_t depth) {
    const HtmlTree::Element& element = m_tree.elements[index];
    const std::string_view name = m_tree.textOf(element.name);
    // An element at index 3 with end 4 has no descendants; with end 6 it has 4 and 5.
    const bool hasChildren = element.end > index + 1;
    putIndent(depth);
    put("<", name);
    // The root encloses all other elements, so a prefix declared on it holds for the whole
    // document.
    if (index == 0) declarePrefixes();
    for (const HtmlTree::Attribute& attribute : m_tree.attributesOf(element)) {
      const std::string_view attributeName = m_tree.textOf(attribute.name), value = m_tree.textOf(attribute.value);
      // No reader takes these: a prefix without a namespace, and one for the prefix that has its own.
      if (attributeName.starts_with("xmlns:") && (value.empty() || attributeName == "xmlns:xml")) continue;
      put(" ", attributeName, "=\"");
      putEscaped(value, kValue);
      put("\"");
    }
    if (!hasChildren && element.content.length == 0) return put("/>\r\n");
    put(">");
    if (element.content.length) writeContent(m_tree.textOf(element.content), element.isCdata);
    if (hasChildren) {
      put("\r\n");
      for (uint32_t child = index + 1; child < element.end; child = m_tree.elements[child].end) {
        writeElement(child, depth + 1);
      }
      putIndent(depth);
    }
    put("</", name, ">\r\n");
  }

  // Pages use prefixes freely, such as xlink:href and v-on:click. An XML reader wants each of them to be declared.
  void declarePrefixes() {
    // The set gives each prefix once; declaring one twice in the same tag would make the XML
    // malformed.
    std::set<std::string_view> prefixes;
    const auto note = [&](HtmlTree::Span span) {
      const std::string_view name = m_tree.textOf(span);
      if (const size_t colon = name.find(':'); colon != name.npos) prefixes.insert(name.substr(0, colon));
    };
    for (const HtmlTree::Element& element : m_tree.elements) note(element.name);
    for (const HtmlTree::Attribute& attribute : m_tree.attributes) note(attribute.name);
    for (const std::string_view prefix : prefixes) {
      // XML reserves "xml" and "xmlns", so they need no declaration here. A name such as ":a" has
      // an empty prefix, which cannot be declared.
      if (prefix.empty() || prefix == "xml" || prefix == "xmlns") continue;
      put(" xmlns:", prefix, "=\"");
      prefix == "xlink" ? put("http://www.w3.org/1999/xlink") : put("urn:prefix:", prefix);
      put("\"");
    }
  }

  void writeContent(std::string_view content, bool isCdata) {
    // References are not recognized inside CDATA, so content with a character that the letters
    // lack has to be escaped like ordinary text.
    if (!isCdata || (m_letters && m_letters->plainSize(content) < content.size())) return putEscaped(content, kText);
    put("<![CDATA[");
    putEscaped(content, kCdata);
    put("]]>");
  }

  void putEscaped(std::string_view text, Place place) {
    for (const char* p = text.begin();;) {
      // The place is a bit mask, so one lookup per byte decides: a quote stops the search in a
      // value but not in a text.
      const char* const special = std::find_if(p, text.end(), [=](char c) { return kSpecialIn[uint8_t(c)] & place; });
      put(std::string_view(p, special));
      if (special == text.end()) return;
      const std::string_view rest(special, text.end());
      p = special + (uint8_t(*special) < 0x80 ? putSpecial(rest) : putBeyondAscii(rest));
    }
  }

  // These two give the number of bytes that they dealt with.
  size_t putSpecial(std::string_view text) {
    switch (text[0]) {
      case '&':
        // For a kept "&nbsp;" just the "&" is put here; putEscaped() then copies "nbsp;" as
        // ordinary characters.
        put(m_tree.keepsNbsp && text.starts_with("&nbsp;") ? "&" : "&amp;");
        break;
      case '<':
        put("&lt;");
        break;
      case '>':
        put("&gt;");
        break;
      case '"':
        put("&quot;");
        break;
      case '\'':
        put("&apos;");
        break;
      case ']':
        // A lone "]" moves on by one byte, so in "]]]>" the end mark is still found from the
        // second bracket.
        if (!text.starts_with("]]>")) return put("]"), 1;
        // "]]>" would end the section early, so it is split: one section ends behind "]]" and the
        // next begins with ">".
        put("]]]]><![CDATA[>");
        return 3;
      default:
        put(" ");  // a control character
    }
    return 1;
  }

  size_t putBeyondAscii(std::string_view text) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(text.data());
    uint32_t c = 0;
    const size_t length = size_t(utf::readUtf8(bytes, bytes + text.size(), c));
    // XML 1.0 allows neither surrogates nor the last two values; such a character becomes one
    // U+FFFD, however many bytes it has. With length 0 a single byte is replaced and passed, so
    // the loop moves on.
    const bool isAllowed = length && !utf::isHighSurrogate(c) && !utf::isLowSurrogate(c) && c != 0xFFFE && c != 0xFFFF;
    const std::string_view character = isAllowed ? text.substr(0, length) : "\uFFFD";
    // The replacement goes this way too: if the letters lack it, "&#65533;" is written.
    if (m_letters && m_letters->plainSize(character) == 0) {
      std::string reference;
      appendAsReferences(character, false, reference);
      put(reference);
    } else {
      put(character);
    }
    return std::max<size_t>(length, 1);
  }

  void putIndent(size_t depth) {
    // The indentation stops growing at depth 50, where 50 * 4 reaches 200, so deep trees don't
    // swell the output.
    const size_t n = std::min(depth * kIndentStep, kMaxIndent);
    if (uint8_t* const to = m_out.room(n + 1)) m_out.wroteUpTo(std::fill_n(to, n, ' '));
  }

  template <class... Texts>
  void put(const Texts&... texts) {
    // "&=" calls write() even after a failure and never turns m_ok back to true.
    for (const std::string_view text : {std::string_view(texts)...}) m_ok &= m_out.write(text.data(), text.size());
  }

  const HtmlTree& m_tree;
  XmlLetters* const m_letters;
  Appender<StringBuffer> m_out;
  bool m_ok = true;
};

}  // namespace

bool HtmlTree::writeXml(std::string_view encoding, XmlLetters* letters, StringBuffer& out) const {
  return XmlWriter(*this, letters, out).writeDocument(encoding);
}

}  // namespace tolvane
