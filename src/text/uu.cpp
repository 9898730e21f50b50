/*
 * Turns binary data into uuencoded lines and such lines back into data. Decoding keeps one view of
 * the text, which nextLine shortens line by line: findHeader moves it past the "begin" line,
 * readHeader takes mode and name from that line, and decodeLines appends the bytes of what comes
 * next. uudecodeKeepName can also start right at the data lines. The encoder ends with a line for
 * no bytes, at which decodeLines stops.
 */
#include "text/uu.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/string/text_view.h"

namespace tolvane {

namespace {

constexpr std::string_view kBegin = "begin ";

// Takes the next line off the text, without its LF and a CR before it.
std::string_view nextLine(std::string_view& text) {
  // Without an LF, find() gives npos, and the line is the whole rest. From "ab\r\ncd", end is 3,
  // the line "ab", and "cd" stays.
  const size_t end = std::min(text.find('\n'), text.size());
  std::string_view line = text.substr(0, end);
  text.remove_prefix(std::min(end + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

bool findHeader(std::string_view& text, std::string_view& header) {
  while (!text.empty()) {
    header = nextLine(text);
    if (beginsNoCase(header, kBegin)) return true;
  }
  return false;
}

std::string_view withoutLeadingBlanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

// The mode in a header, "0644" in "begin 0644 my file.txt", and what follows it. Empty when there is none.
std::string_view readMode(std::string_view header, std::string_view& rest) {
  rest = withoutLeadingBlanks(header.substr(kBegin.size()));
  const std::string_view mode = rest.substr(0, rest.find_first_not_of("01234567"));
  rest.remove_prefix(mode.size());
  return mode;
}

// The mode goes out without leading zeros. False when it or the name is missing.
bool readHeader(std::string_view header, StringBuffer& mode, StringBuffer& fileName) {
  std::string_view rest;
  const std::string_view digits = readMode(header, rest);
  if (digits.empty()) return false;
  // "0644" gives "644". Of "000" the last digit stays, so that a mode of zeros is "0" and not
  // empty.
  mode.setString(digits.substr(std::min(digits.find_first_not_of('0'), digits.size() - 1)));
  // Whatever sticks to the digits is skipped up to the next blank: "644x a.txt" gives "a.txt".
  rest.remove_prefix(std::min(rest.find_first_of(" \t"), rest.size()));
  if (rest.empty()) return false;
  fileName.setString(withoutLeadingBlanks(rest));
  return true;
}

void decodeLine(std::string_view line, Appender<DataBuffer>& to) {
  // The line must not be empty. "M" stands for 77 - 32 = 45 bytes; a backtick, 96 - 32 = 64,
  // becomes 0 through the mask, as a space is.
  const size_t count = uint8_t(line[0] - 32) & 63;
  // Writers often cut the spaces at the end of a line
  const auto valueAt = [line](size_t i) { return i < line.size() ? uint32_t(line[i] - 32) & 63 : 0; };
  // The count is at most 63, a multiple of 3, so the last group fits even where it yields bytes
  // beyond the count.
  uint8_t bytes[63];
  for (size_t i = 0, at = 1; i < count; i += 3, at += 4) {
    // "0V%T" has the values 16, 54, 5 and 52, which join to 0x436174, the bytes of "Cat".
    const uint32_t group = valueAt(at) << 18 | valueAt(at + 1) << 12 | valueAt(at + 2) << 6 | valueAt(at + 3);
    bytes[i] = uint8_t(group >> 16);
    bytes[i + 1] = uint8_t(group >> 8);
    bytes[i + 2] = uint8_t(group);
  }
  to.write(bytes, count);
}

// Decodes data lines up to one that stands for no bytes, and takes them off the text.
void decodeLines(std::string_view& text, bool stopAtEnd, DataBuffer& out) {
  Appender to(out);
  while (!text.empty()) {
    const std::string_view line = nextLine(text);
    // "end" needs its own test, since its "e" would pass for a count: 101 - 32 = 69, and 69 & 63 =
    // 5.
    if (line.empty() || (uint8_t(line[0] - 32) & 63) == 0 || (stopAtEnd && line.starts_with("end"))) break;
    decodeLine(line, to);
  }
}

bool decodeFile(std::string_view& text, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName) {
  mode.clear();
  fileName.clear();
  std::string_view header;
  if (!findHeader(text, header) || !readHeader(header, mode, fileName)) return false;
  decodeLines(text, true, out);
  return true;
}

}  // namespace

void Uu::uuencode(const DataBuffer& data, const char* mode, const char* fileName, StringBuffer& out) {
  if (data.isEmpty()) return;
  const auto appendTrimmed = [&out](const char* text, const char* otherwise) {
    StringBuffer trimmed(text);
    trimmed.trimWhitespace();
    out.append(trimmed.isEmpty() ? otherwise : trimmed.getString());
  };
  out.append(kBegin);
  appendTrimmed(mode, "644");
  out.appendChar(' ');
  appendTrimmed(fileName, "file.dat");
  out.append("\r\n");
  // A full line takes 1 + 60 + 2 = 63 characters for 45 bytes. The division rounds down, so the
  // second 63 is for a last, shorter line: 100 bytes get 2 * 63 + 71 = 197, and use 145.
  appendInPlace(out, data.getSize() / 45 * 63 + 63 + 8, [&data](uint8_t* to) {
    const auto digit = [](uint32_t value) { return uint8_t(value & 63 ? (value & 63) + 32 : '`'); };
    const uint8_t* p = data.getData();
    for (const uint8_t* const end = p + data.getSize(); p < end;) {
      const size_t count = std::min<size_t>(size_t(end - p), 45);
      *to++ = uint8_t(32 + count);
      for (size_t i = 0; i < count; i += 3) {
        const uint32_t group =
            uint32_t(p[i] << 16 | (i + 1 < count ? p[i + 1] << 8 : 0) | (i + 2 < count ? p[i + 2] : 0));
        *to++ = uint8_t(32 + (group >> 18));  // here a space stays one
        *to++ = digit(group >> 12);
        *to++ = digit(group >> 6);
        *to++ = digit(group);
      }
      p += count;
      *to++ = '\r';
      *to++ = '\n';
    }
    return to;
  });
  out.append("`\r\nend\r\n");
}

bool Uu::uudecode(const char* text, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName) {
  std::string_view rest = text ? text : "";
  return decodeFile(rest, out, mode, fileName);
}

bool Uu::uudecodeKeepName(const char* text, bool headerExpected, DataBuffer& out) {
  m_fileName.clear();
  std::string_view rest = text ? text : "", header;
  if (headerExpected || beginsNoCase(rest, kBegin)) {
    StringBuffer mode;
    if (!findHeader(rest, header) || !readHeader(header, mode, m_fileName) || m_fileName.isEmpty()) return false;
  }
  decodeLines(rest, false, out);
  return true;
}

}  // namespace tolvane
