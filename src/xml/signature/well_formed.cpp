/*
 * Checks the parts of an XML text for forms that two readers could take differently, and returns
 * null or the reason as a literal that nobody has to free. The caller cuts the text into
 * characters, prolog, character data and start tags and hands each to its function. The helpers
 * that take something shorten a view from the front, so what they leave over is part of the
 * verdict. No state is kept here; the scratch list and the loaded DTD belong to the caller.
 */
#include "xml/signature/well_formed.h"

#include <array>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"
#include "text/xml_charset.h"
#include "xml/tree/xml_text.h"

namespace tolvane::well_formed {
namespace {

using xml::isLocalName;

// The size of the prefix plus 1 skips the colon, so "a:b" is tested as "a" and "b". With an empty
// prefix the whole name is tested, and a colon at its start counts against it.
bool isQualifiedName(std::string_view name) {
  const std::string_view prefix = xmlPrefixOf(name);
  return prefix.empty() ? isLocalName(name) : isLocalName(prefix) && isLocalName(name.substr(prefix.size() + 1));
}

bool isControl(char32_t c) { return c < ' ' && !isTextSpace(char(c)); }

bool hasControl(std::string_view text) {
  using Block = uint8_t __attribute__((vector_size(16)));
  Block found = {}, bytes;
  // Whole blocks gather their hits without leaving early, and the rest of up to 15 bytes is tested
  // singly: 35 bytes make two blocks and 3 single bytes. The elements are unsigned, so UTF-8 bytes
  // from 0x80 up do not count as less than a blank.
  for (; text.size() >= sizeof bytes; text.remove_prefix(sizeof bytes)) {
    std::memcpy(&bytes, text.data(), sizeof bytes);
    found |= (bytes < ' ') & (bytes != '\t') & (bytes != '\n') & (bytes != '\r');
  }
  // A comparison sets all bits of a byte that matches, and the mask collects the top bits, so one
  // hit anywhere makes it nonzero. The cast keeps the single bytes unsigned as well.
  return _mm_movemask_epi8(__m128i(found)) || std::ranges::any_of(text, [](char c) { return isControl(uint8_t(c)); });
}

// From its "&" to behind its ";", or null.
const char* skipReference(const char* p, const char* end) {
  const char* const last = firstOf<';'>(p, end);
  const std::string_view name(p + 1, last);
  // A character reference is held to the same rule as a raw character, so "&#10;" passes and
  // "&#1;" does not.
  const bool isKnown = name == "amp" || name == "lt" || name == "gt" || name == "quot" || name == "apos" ||
                       !isControl(xmlCharacterOf(name));
  return isKnown && last != end ? last + 1 : nullptr;
}

constexpr const char* kBadReference = "A reference names neither a character nor a predefined entity.";

const char* checkValue(std::string_view value) {
  // The value must be a view into its tag, with the closing quote right behind it and one more
  // byte after that. In a="1"b="2" that byte is the "b", and the tag is refused.
  const char behindQuote = value.end()[1];
  if (!isTextSpace(behindQuote) && behindQuote != '/' && behindQuote != '>') return "Two attributes touch each other.";
  for (const char* p = value.begin(); (p = firstOf<'<', '&'>(p, value.end())) != value.end();) {
    if (*p == '<') return "The value of an attribute holds a \"<\".";
    if (!(p = skipReference(p, value.end()))) return kBadReference;
  }
  return nullptr;
}

bool hasTwins(std::vector<std::string_view>& names) {
  if (names.size() < 2) return false;
  // Sorting makes equal names neighbours. It reorders the list of the caller, who must not count
  // on the order afterwards.
  std::ranges::sort(names);
  return std::ranges::adjacent_find(names) != names.end();
}

// The functions that follow take what they name off the front of the text.

bool take(std::string_view& text, std::string_view word) {
  if (!text.starts_with(word)) return false;
  text.remove_prefix(word.size());
  return true;
}

void takeBlanks(std::string_view& text) { text = {skipTextSpace(text.begin(), text.end()), text.end()}; }

bool takeWord(std::string_view& text) {
  // An empty word is a failure, so a loop that takes words cannot stand still.
  const char* const end = std::find_if_not(text.begin(), text.end(), xml::isNameByte);
  return end != text.begin() && take(text, {text.begin(), end});
}

bool takeDeclaration(std::string_view& text) {
  take(text, "<?xml");
  for (takeBlanks(text); !take(text, "?>"); takeBlanks(text)) {
    if (!takeWord(text)) return false;
    takeBlanks(text);
    if (!take(text, "=")) return false;
    takeBlanks(text);
    // The same quote has to close the value, and what lies between must be one word: "1.0" passes,
    // while an empty value does not.
    const std::string_view quote = text.starts_with('"') ? "\"" : "'";
    if (!take(text, quote) || !takeWord(text) || !take(text, quote)) return false;
  }
  return true;
}

const char* takeMisc(std::string_view& text) {
  for (takeBlanks(text); text.starts_with("<!--") || text.starts_with("<?"); takeBlanks(text)) {
    const bool isComment = take(text, "<!--");
    if (!isComment) take(text, "<?");
    // A comment is cut at its first "--", which must then begin "-->", so "<!-- a -- b -->" is
    // refused. If the end is missing, the body is all that is left, and the take that follows
    // fails on an empty text.
    const std::string_view body = text.substr(0, text.find(isComment ? "--" : "?>"));
    text.remove_prefix(body.size());
    if (isComment) {
      if (!take(text, "-->")) return "A comment holds \"--\".";
      continue;
    }
    const std::string_view target(body.begin(), std::ranges::find_if(body, isTextSpace));
    if (sameNoCase(target, "xml")) return "The XML declaration does not stand at the very beginning.";
    if (!isLocalName(target) || !take(text, "?>")) return "A processing instruction is malformed.";
  }
  return nullptr;
}

bool takeLiteral(std::string_view& text) {
  takeBlanks(text);
  // The search starts at 1 to pass the opening quote, and the same kind must close, so a literal
  // may hold the other kind.
  const size_t end = text.starts_with('"') || text.starts_with('\'') ? text.find(text[0], 1) : text.npos;
  return end != text.npos && take(text, text.substr(0, end + 1));
}

// Behind its "[". Of a declaration only the characters are checked: no reader can take these for markup.
bool takeInternalSubset(std::string_view& text) {
  constexpr std::string_view kPunctuation = " \t\r\n()|,?*+#";
  const auto isAllowed = [&](char c) { return xml::isNameByte(c) || kPunctuation.find(c) != kPunctuation.npos; };
  // Null from takeMisc means no fault, so comments and instructions may stand between
  // declarations. Another declaration, such as "<!ENTITY", ends the loop and then fails for want
  // of the "]".
  while (!takeMisc(text) && (take(text, "<!ELEMENT") || take(text, "<!ATTLIST"))) {
    // Quotes are not among the allowed characters, so a declaration with a quoted default stops
    // short of its ">" and is refused.
    text = {std::ranges::find_if_not(text, isAllowed), text.end()};
    if (!take(text, ">")) return false;
  }
  return take(text, "]");
}

bool isPlainDoctype(std::string_view text) {
  take(text, "<!DOCTYPE");
  takeBlanks(text);
  if (!takeWord(text)) return false;
  takeBlanks(text);
  const bool isPublic = take(text, "PUBLIC");
  if (isPublic && !takeLiteral(text)) return false;
  // After PUBLIC this takes the second literal, and after SYSTEM the only one. With neither word
  // no literal is taken.
  if ((isPublic || take(text, "SYSTEM")) && !takeLiteral(text)) return false;
  takeBlanks(text);
  if (take(text, "[") && !takeInternalSubset(text)) return false;
  return trimmedView(text) == ">";
}

}  // namespace

const char* checkCharacters(std::string_view document) {
  if (hasControl(document)) return "The text holds a control character.";
  // Both can be encoded as well-formed UTF-8 though XML forbids them, so the check for UTF-8 alone
  // would not be enough.
  if (document.find("\uFFFE") != document.npos || document.find("\uFFFF") != document.npos)
    return "The text holds U+FFFE or U+FFFF.";
  return isValidUtf8(document.data(), document.size(), UINT32_MAX) ? nullptr : "The text is not UTF-8.";
}

// No signature covers the declaration. Whoever loads the same text from a file must not find other markup in it, as he
// would in UTF-7 or EBCDIC. UTF-16 and UTF-32 cannot spell any without a NUL.
const char* checkCharset(std::string_view document) {
  using namespace CodePage;
  const uint32_t declared = declaredXmlCodePage(document);
  if (!declared || std::ranges::count(std::array{utf8, utf16le, utf16be, utf32le, utf32be}, declared)) return nullptr;
  // Read as UTF-7, "+ADw-" becomes "<", and EBCDIC gives the "<" another meaning, so both change
  // the sample. A charset that extends ASCII gives it back unchanged.
  constexpr std::string_view kSample = "<+ADw-";
  DataBuffer read;
  LogNull log;
  EncodingConvert().EncConvert(declared, utf8, kSample.data(), kSample.size(), read, log).anyway();
  return read.isEmpty() || read.view() == kSample ? nullptr : "In the declared charset the text has other markup.";
}

// The steps follow the order in which a prolog is written, each starting where the last one
// stopped. The text must end before the document element, since anything left over at the end is a
// fault.
const char* checkProlog(std::string_view text) {
  text = withoutUtf8Mark(text);
  if (isXmlDeclaration(text) && !takeDeclaration(text)) return "The XML declaration is malformed.";
  if (const char* const fault = takeMisc(text)) return fault;
  if (text.starts_with("<!DOCTYPE")) {
    LogNull log;
    _qxXmlDtd dtd;
    const char* const end = dtd.loadDtd(text, log);
    if (!end) return "The DOCTYPE does not end.";
    // Asked before the check of the form, so that entities and defaults are refused with their own
    // reason.
    if (dtd.mayHideContent()) return "The DOCTYPE declares entities or default values, which can hide signed content.";
    if (!isPlainDoctype({text.begin(), end})) return "The DOCTYPE is malformed.";
    text = {end, text.end()};
  }
  return checkMisc(text);
}

const char* checkMisc(std::string_view text) {
  if (const char* const fault = takeMisc(text)) return fault;
  return text.empty() ? nullptr : "There is text outside the document element.";
}

// The pointer jumps from one of the three special bytes to the next. The caller must pass no tags
// or comments, because a "<" may only open a CDATA section here.
const char* checkCharData(std::string_view text) {
  for (const char* p = text.begin(); (p = firstOf<'<', '&', ']'>(p, text.end())) != text.end();) {
    const std::string_view rest(p, text.end());
    if (*p == '&') {
      if (!(p = skipReference(p, text.end()))) return kBadReference;
    } else if (*p == '<') {
      if (!(p = skipXmlCdata(rest))) return "A CDATA section does not end.";
    } else {
      // Going on by a single byte matters: in "]]]>" the first bracket does not begin the
      // forbidden sequence, but the second does.
      if (rest.starts_with("]]>")) return "A text holds \"]]>\".";
      ++p;
    }
  }
  return nullptr;
}

const char* checkStartTag(const XmlStartTag& tag, std::vector<std::string_view>& scratch) {
  if (!isQualifiedName(tag.name)) return "The name of an element is not valid.";
  // The list is used twice, for attributes and then for prefixes, and its storage serves the next
  // tag again. It holds views, which are valid only as long as the text of the tag.
  scratch.clear();
  for (const auto& [name, value] : tag.attributes) {
    if (!isQualifiedName(name)) return "The name of an attribute is not valid.";
    if (const char* const fault = checkValue(value)) return fault;
    scratch.push_back(name);
  }
  if (hasTwins(scratch)) return "An element has the same attribute twice.";
  scratch.clear();
  for (const auto& [prefix, uri] : tag.namespaces) {
    const bool isDefault = prefix.data() == nullptr;  // and not "xmlns:" with nothing behind it
    if (!isDefault && !isLocalName(prefix)) return "A namespace prefix is not valid.";
    if (const char* const fault = checkValue(uri)) return fault;
    // A default declaration goes in as an empty prefix, so two of them in one tag are found as
    // twins too.
    scratch.push_back(prefix);
  }
  return hasTwins(scratch) ? "An element declares the same prefix twice." : nullptr;
}

// The canonical form drops the surplus blanks of a value that is not declared as CDATA; the tree keeps them.
const char* checkDeclaredTypes(const XmlStartTag& tag, const _qxXmlDtd& dtd) {
  const auto* const declared = dtd.findAttributes(tag.name);
  if (!declared) return nullptr;
  for (const auto& [name, written] : tag.attributes) {
    const auto attribute = declared->find(name);
    // An undeclared attribute and one declared as CDATA keep their blanks, so there is nothing to
    // compare.
    if (attribute == declared->end() || !attribute->second.isTokenized) continue;
    // The blanks added at both ends turn one at the edge into a pair: "a b" becomes " a b " and
    // passes, while " a" begins with two and is refused. References are decoded before the search,
    // so a blank written as "&#32;" counts as well.
    std::string value = std::string(" ").append(written).append(" ");
    value.resize(xml::decodeEntitiesAndNumbers(value.data(), value.size()));
    const auto areBlank = [](char a, char b) { return isTextSpace(a) && isTextSpace(b); };
    // An empty value would consist of just the two added blanks and look like a pair, though
    // nothing is taken out of it.
    if (!written.empty() && std::ranges::adjacent_find(value, areBlank) != value.end())
      return "The DOCTYPE takes blanks out of the value of an attribute.";
  }
  return nullptr;
}

}  // namespace tolvane::well_formed
