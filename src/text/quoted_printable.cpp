// The quoted-printable part of ContentCoding.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

// Bytes that stand for themselves wherever they are. A dot and an "F" are special at the start of a line.
constexpr auto kPlain = [] {
  std::array<bool, 256> plain{};
  for (size_t c = 33; c <= 126; c++) plain[c] = c != '=';
  return plain;
}();

constexpr std::string_view kSoftBreak = "=\r\n";
constexpr size_t kStep = 256;

}  // namespace

bool ContentCoding::encodeQuotedPrintable(const void* data, size_t n, StringBuffer& out) const {
  if (!data || n == 0) return true;
  const uint8_t* p = static_cast<const uint8_t*>(data);
  const uint8_t* const end = p + n;
  const size_t limit = m_lineLength;
  const auto atLineEnd = [end](const uint8_t* at) { return end - at >= 2 && at[0] == '\r' && at[1] == '\n'; };
  Appender to(out);
  to.room(n + n / 8);  // a start: most text needs little more
  size_t column = 0;
  while (p < end) {
    uint8_t* at = to.room(kStep + 16);
    if (!at) return false;
    if (atLineEnd(p)) {
      *at++ = *p++;
      *at++ = *p++;
      to.wroteUpTo(at);
      column = 0;
      continue;
    }
    const uint8_t c = *p;
    const bool blank = (c == ' ' || c == '\t') && p + 1 < end && !atLineEnd(p + 1);
    // Mail servers take a single dot for the end of a message, and mailbox files "From " for the start of one.
    const bool special = column == 0 && (c == '.' || (c == 'F' && end - p >= 5 && std::memcmp(p, "From ", 5) == 0));
    // The decoder would take "=FF" and "FFFF" for the start of a negative number.
    const bool looksNegative = c == 'F' && p != data && p[-1] == 0xFF && end - p >= 4 && std::memcmp(p, "FFFF", 4) == 0;
    if ((kPlain[c] || blank) && !special && !looksNegative) {
      *at++ = c;
      column++;
      p++;
      // The rest of a run, with the blanks in it that aren't at a line's end
      const size_t most = std::min({limit - 1 - std::min(column, limit - 1), kStep, size_t(end - p)});
      size_t run = 0;
      while (run < most && (kPlain[p[run]] || (p[run] == ' ' && run + 1 < most && kPlain[p[run + 1]]))) run++;
      std::memcpy(at, p, run);
      at += run;
      p += run;
      column += run;
    } else {
      if (column + 3 >= limit) {
        std::memcpy(at, kSoftBreak.data(), 3);
        at += 3;
        column = 0;
      }
      *at++ = '=';
      *at++ = uint8_t(kHexUpper[c >> 4]);
      *at++ = uint8_t(kHexUpper[c & 15]);
      column += 3;
      p++;
    }
    if (column + 1 >= limit && !atLineEnd(p)) {
      std::memcpy(at, kSoftBreak.data(), 3);
      at += 3;
      column = 0;
    }
    to.wroteUpTo(at);
  }
  return true;
}

namespace {

int hexByte(const uint8_t* p) {
  const int high = hexDigitValue(char(p[0])), low = hexDigitValue(char(p[1]));
  return high < 0 || low < 0 ? -1 : high << 4 | low;
}

// What "=" at p stands for. Returns the end of it, or null when it is a character like any other.
const uint8_t* decodeEscape(const uint8_t* p, const uint8_t* end, Appender<DataBuffer>& to) {
  const int byte = end - p >= 3 ? hexByte(p + 1) : -1;
  if (byte < 0) return nullptr;
  // Some writers print a byte as a negative number of 32 bits
  if (end - p >= 9 && std::memcmp(p, "=FFFFFF", 7) == 0) {
    const int high = hexDigitValue(char(p[7])), low = hexDigitValue(char(p[8]));
    to.write(uint8_t((high < 0 ? 0 : high) << 4 | (low < 0 ? 0 : low)));
    return p + 9;
  }
  to.write(uint8_t(byte));
  return p + 3;
}

}  // namespace

bool ContentCoding::decodeQuotedPrintable(const void* data, size_t n, DataBuffer& out) const {
  const uint8_t* p = static_cast<const uint8_t*>(data);
  if (!p || n == 0 || *p == 0) return false;
  const uint8_t* const end = p + strnlen(reinterpret_cast<const char*>(p), n);
  Appender to(out);
  if (!to.room(size_t(end - p) + 2)) return false;
  while (p < end) {
    const uint8_t* const newline = static_cast<const uint8_t*>(std::memchr(p, '\n', size_t(end - p)));
    const uint8_t* const line = p;
    const uint8_t* stop = newline ? newline : end;
    p = newline ? newline + 1 : end;
    while (stop > line && isTextSpace(char(stop[-1]))) stop--;
    if (stop == line) {  // nothing but blanks: they stay
      stop = newline ? newline : end;
      while (stop > line && (stop[-1] == '\r' || stop[-1] == '\n')) stop--;
    }
    bool softBreak = false;
    for (const uint8_t* at = line; at < stop;) {
      const uint8_t* const escape = static_cast<const uint8_t*>(std::memchr(at, '=', size_t(stop - at)));
      if (!to.write(at, size_t((escape ? escape : stop) - at))) return false;
      if (!escape) break;
      if (escape + 1 == stop) {
        softBreak = true;
        break;
      }
      at = decodeEscape(escape, stop, to);
      if (!at) {
        to.write('=');
        at = escape + 1;
      }
    }
    if (newline && !softBreak && !to.write("\r\n", 2)) return false;
  }
  return true;
}

}  // namespace tolvane
