/*
 * Turns the bytes of a message into UTF-8 text and back, in such a way that the way back gives the
 * same bytes. Both directions walk the message with forParts, which cuts it at boundary lines and
 * finds the charset of each part. mimeToText first converts part by part and proves the result by
 * running textToMime on it; when that fails, it writes bytes as escapes, first line by line, then
 * throughout. textToMime chooses its path by the text alone: one escape anywhere means that
 * escapes are undone and no charset is applied.
 */
#include "mail/mime/mime_text.h"

#include <algorithm>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "mail/mime/mime_header.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/utf.h"

namespace tolvane {

using std::string_view;

namespace {

constexpr size_t kEscapeLength = 3;

// U+EF80 to U+EFFF, of which each stands for a byte.
bool isEscape(string_view text) {
  // The mask lets BE and BF through as the second byte: U+EF80 is EE BE 80 in UTF-8, and U+EFFF is
  // EE BF BF.
  return text.size() >= kEscapeLength && uint8_t(text[0]) == 0xEE && (uint8_t(text[1]) & 0xFE) == 0xBE;
}
// The byte must be 80 or more, or isEscape will not know the result again. E9 gives BC | 3 = BF
// and 80 | 29 = A9, so EE BF A9, which is U+EFE9.
void appendEscape(uint8_t byte, DataBuffer& out) {
  const char escape[] = {char(0xEE), char(0xBC | byte >> 6), char(0x80 | (byte & 0x3F))};
  out.append(string_view(escape, kEscapeLength));
}
// Undoes appendEscape: from EE BF A9 come C0 and 29, together E9. The caller has checked the text
// with isEscape.
uint8_t escapedByte(string_view text) { return uint8_t((text[1] & 3) << 6 | (text[2] & 0x3F)); }

// The name points into a buffer of forParts and holds only while `use` runs. The code page is 0
// when no charset is named, and also for a part that is all ASCII.
struct PartCharset {
  string_view name;  // as its header has it
  uint32_t codePage = 0;
};

// Calls `use` for each part, from its header to the boundary behind it, with the charset that it names. All that decides
// is ASCII, so that a message and its text fall into the same parts.
template <class Use>
bool forParts(string_view message, Use use) {
  LogNull quiet;
  // Boundaries stay in the list to the end of the walk, so that the line of an outer multipart
  // also ends a part of an inner one.
  std::vector<std::string> boundaries;
  const auto isBoundary = [&](string_view line) {
    // Comparing the beginning is enough for the closing line "--x--" too, and for the line end
    // that the line still carries.
    return line.starts_with("--") && std::any_of(boundaries.begin(), boundaries.end(),
                                                 [&](const std::string& known) { return line.starts_with(known); });
  };
  while (!message.empty()) {
    size_t end = 0;
    string_view header;
    for (bool isHeader = true; end < message.size();) {
      // A last line without a line feed ends with the message: for "ab", find gives npos, and
      // min(npos, 1) + 1 is 2.
      const size_t next = std::min(message.find('\n', end), message.size() - 1) + 1;
      const string_view line = message.substr(end, next - end);
      // Boundaries count only behind the header. The line that ended the part before is the first
      // line of this one, and must not end it again, or the walk would not advance.
      if (end > 0 && !isHeader && isBoundary(line)) break;
      if (isHeader && trimmedView(line).empty()) {
        isHeader = false;
        header = message.substr(0, end);
        if (header.starts_with("--")) header.remove_prefix(std::min(header.find('\n'), header.size()));
        MimeHeader fields;
        StringBuffer boundary;
        if (findNoCase(header, "boundary") != header.npos) {
          fields.loadMimeHeaderText(header, quiet);
          fields.getFieldAttribute("Content-Type", "boundary", boundary);
          if (!boundary.isEmpty()) boundaries.push_back("--" + std::string(boundary.view()));
        }
      }
      end = next;
    }
    const string_view part = message.substr(0, end);
    message.remove_prefix(end);
    StringBuffer charset;
    // Only bytes above 7F depend on the charset, so the header is not parsed for the other parts.
    if (!is7bit(part.data(), part.size())) {
      MimeHeader fields;
      fields.loadMimeHeaderText(header, quiet);
      fields.getFieldAttribute("Content-Type", "charset", charset);
    }
    const uint32_t codePage = charset.isEmpty() ? 0 : uint32_t(codePageFromName(charset.getString()));
    if (!use(part, PartCharset{charset.view(), codePage})) return false;
  }
  return true;
}

// A part is converted as a whole, header and boundary line included. In the charsets left out
// here, those would not remain the ASCII that forParts looks for.
bool isPlainCharset(uint32_t codePage) {  // whose bytes below 80 are ASCII
  return codePage != 0 && codePage != CodePage::utf16le && codePage != CodePage::utf16be &&
         codePage != CodePage::utf32le && codePage != CodePage::utf32be && codePage != CodePage::utf7;
}

// Output may already hold something when this fails, so a caller that goes on must take it off
// again.
bool convert(string_view text, uint32_t from, uint32_t to, DataBuffer& out) {
  LogNull quiet;
  EncodingConvert converter;
  return converter.EncConvert(from, to, text.data(), text.size(), out, quiet) && !converter.hasUnconvertible();
}

// A part with letters that its charset lacks: they arrive, and the header says how they are written.
bool appendAsUtf8(string_view part, string_view charsetName, DataBuffer& out) {
  const size_t type = beginsNoCase(part, "Content-Type:") ? 0 : findNoCase(part, "\nContent-Type:");
  const size_t name = findNoCase(part, charsetName, findNoCase(part, "charset", type));
  if (name == part.npos) return out.append(part);
  return out.append(part.substr(0, name)) && out.append("utf-8") && out.append(part.substr(name + charsetName.size()));
}

// Also when it passes through UTF-16, as texts of scripts do.
bool isText(string_view text) {
  const auto* p = reinterpret_cast<const uint8_t*>(text.data());
  for (const uint8_t* const end = p + text.size(); p < end;) {
    uint32_t c = 0;
    const int length = utf::readUtf8(p, end, c);
    // Surrogates, D800 to DFFF, cannot stand alone in UTF-16. The mask drops the low eleven bits,
    // so that DC00 is found as D800 too.
    if (length == 0 || (c & ~0x7FFu) == 0xD800) return false;
    p += length;
  }
  return true;
}

bool isExact(const DataBuffer& text, const DataBuffer& mime) {
  DataBuffer bytes;
  return textToMime(text.view(), bytes) && bytes.equals(mime);
}

// ASCII stays readable, so headers and boundaries can still be found in the escaped text.
void escapeBytes(string_view bytes, DataBuffer& out) {
  for (const char c : bytes) uint8_t(c) < 0x80 ? void(out.append(string_view(&c, 1))) : appendEscape(uint8_t(c), out);
}

}  // namespace

bool standsForBytes(string_view text) {
  size_t at = text.find('\xEE');
  while (at != text.npos && !isEscape(text.substr(at))) at = text.find('\xEE', at + 1);
  return at != text.npos;
}

bool textToMime(string_view text, DataBuffer& out) {
  out.clear();
  if (is7bit(text.data(), text.size())) return out.append(text);
  if (!standsForBytes(text)) {
    return forParts(text, [&](string_view part, const PartCharset& charset) {
      if (!isPlainCharset(charset.codePage) || charset.codePage == CodePage::utf8) return out.append(part);
      // The size before a conversion tells how much a failed one has added. That goes before the
      // part is appended as UTF-8.
      const uint32_t before = out.getSize();
      if (convert(part, CodePage::utf8, charset.codePage, out)) return true;
      out.shorten(out.getSize() - before);
      return appendAsUtf8(part, charset.name, out);
    });
  }
  while (!text.empty()) {
    const size_t next = std::min(text.find('\xEE'), text.size());
    out.append(text.substr(0, next));
    text.remove_prefix(next);
    if (text.empty()) break;
    const bool isByte = isEscape(text);
    // An EE that begins some other character is copied alone, and the rest of that character
    // follows with the next run.
    const char byte = isByte ? char(escapedByte(text)) : text[0];
    out.append(string_view(&byte, 1));
    text.remove_prefix(isByte ? kEscapeLength : 1);
  }
  return true;
}

bool mimeToText(DataBuffer& mime, XString& out) {
  if (mime.is7bit()) return out.takeUtf8Db(mime);
  DataBuffer text;
  const bool isReadable = forParts(mime.view(), [&](string_view part, const PartCharset& charset) {
    if (isPlainCharset(charset.codePage) && charset.codePage != CodePage::utf8)
      return convert(part, charset.codePage, CodePage::utf8, text);
    return isText(part) && text.append(part);
  });
  // A conversion can succeed and still not be exact, as when two byte sequences mean the same
  // letter, or when a real character lies in the range of the escapes.
  if (isReadable && isExact(text, mime)) return out.takeUtf8Db(text);
  text.clear();
  for (string_view rest = mime.view(); !rest.empty();) {
    // Runs of valid text stay, but for what would be taken for a byte.
    const string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
    // EE BE and EE BF begin the escapes. Left as text, such characters would come back as single
    // bytes.
    const bool staysText = isText(line) && line.find("\xEE\xBE") == line.npos && line.find("\xEE\xBF") == line.npos;
    staysText ? void(text.append(line)) : escapeBytes(line, text);
    rest.remove_prefix(line.size());
  }
  // A text that names another charset would come back in that one.
  if (!isExact(text, mime)) {
    text.clear();
    // The message is not all ASCII here, so at least one escape results, and textToMime takes the
    // path that ignores charsets.
    escapeBytes(mime.view(), text);
  }
  return out.takeUtf8Db(text);
}

}  // namespace tolvane
