/*
 * Splits single pieces of markup into views of the caller's text, which must therefore outlive the
 * results. For a start tag, captureElementTag takes the name and then hands each attribute to
 * captureAttribute, which files it through XmlStartTag::add and returns where the next round
 * begins. A null from there ends the loop and is passed on as the result. Comments, instructions
 * and CDATA sections share one search for their closing mark.
 */
#include "xml/canon/xml_scan.h"

#include <charconv>
#include <string>

#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"

namespace tolvane {

namespace {

// The opening is taken for granted, not compared. The search starts behind it so that the two
// marks cannot share characters: "<!-->" gives null, as its "--" belongs to the opening.
const char* behind(std::string_view text, std::string_view opening, std::string_view closing) {
  const size_t at = text.find(closing, opening.size());
  return at == text.npos ? nullptr : text.data() + at + closing.size();
}

const char* badTag(LogBase& log, const char* message, std::string_view attribute = {}) {
  LogContextExitor context(log, "captureElementTag");
  log.LogError(message);
  if (!attribute.empty()) log.LogData("attributeName", std::string(attribute).c_str());
  return nullptr;
}

const char* captureAttribute(const char* p, const char* end, XmlStartTag& tag, LogBase& log) {
  const char* const equals = firstOf<'='>(p, end);
  if (equals == end) return badTag(log, "Attribute or namespace node has no value.");
  const std::string_view name = trimmedView({p, equals});
  p = skipTextSpace(equals + 1, end);
  if (p == end || (*p != '"' && *p != '\'')) return badTag(log, "Attribute or namespace value missing quotes.", name);
  // Only the kind of quote that opened the value closes it, so the other kind, ">" and "/>" may
  // stand inside without ending the tag.
  const char* const closing = *p == '"' ? firstOf<'"'>(p + 1, end) : firstOf<'\''>(p + 1, end);
  if (closing == end) return badTag(log, "Unterminated attribute or namespace value.");
  tag.add(name, {p + 1, closing});
  return closing + 1;
}

}  // namespace

void XmlStartTag::add(std::string_view attribute, std::string_view value) {
  if (attribute == "xmlns") {
    namespaces.push_back({{}, value});
  } else if (attribute.starts_with("xmlns:")) {
    namespaces.push_back({xmlLocalNameOf(attribute), value});
  } else {
    attributes.push_back({attribute, value});
  }
}

bool isXmlIdAttribute(std::string_view name) {
  const std::string_view local = xmlLocalNameOf(name);
  return sameNoCase(local, "id") || sameNoCase(local, "AssertionID");
}

const char* captureElementTag(std::string_view text, XmlStartTag& tag, LogBase& log) {
  tag.attributes.clear();
  tag.namespaces.clear();
  if (!text.starts_with('<')) return badTag(log, "Unexpected start char to capture element tag.");
  const char* const end = text.end();
  const char* p = firstOf<' ', '\t', '\r', '\n', '/', '>'>(text.data() + 1, end);
  tag.name = {text.data() + 1, p};
  if (tag.name.empty()) return badTag(log, "Element node's qname is empty.");
  while (p) {
    p = skipTextSpace(p, end);
    const std::string_view rest(p, end);
    tag.isEmptyElement = rest.starts_with("/>");
    if (tag.isEmptyElement) return p + 2;
    if (rest.starts_with('>')) return p + 1;
    // At the end of the text neither test above matches, and captureAttribute fails for want of a
    // "=". An unfinished tag thus ends the loop too.
    p = captureAttribute(p, end, tag, log);
  }
  return nullptr;
}

const char* skipXmlComment(std::string_view text) { return behind(text, "<!--", "-->"); }

const char* skipXmlInstruction(std::string_view text) { return behind(text, "<?", "?>"); }

const char* skipXmlCdata(std::string_view text) { return behind(text, "<![CDATA[", "]]>"); }

bool isXmlDeclaration(std::string_view text) {
  // The character behind "<?xml" decides: "<?xml-stylesheet" is an ordinary instruction. The size
  // test comes first because it guards text[5].
  return text.size() > 5 && text.starts_with("<?xml") && isTextSpace(text[5]);
}

char32_t xmlCharacterOf(std::string_view name) {
  if (!name.starts_with('#')) return 0;
  const bool hex = name.starts_with("#x");
  uint32_t c = 0;
  // "#xE9" is read from behind the "x" in base 16 and gives 233. The digits must reach the end of
  // the name, so "#12a" gives 0, as do "#", a number too large for 32 bits and the surrogate
  // "#xD800".
  const auto [stop, error] = std::from_chars(name.data() + 1 + hex, name.end(), c, hex ? 16 : 10);
  const bool isCharacter = c < 0xD800 || (c > 0xDFFF && c <= 0x10FFFF);
  return error == std::errc() && stop == name.end() && isCharacter ? c : 0;
}

}  // namespace tolvane
