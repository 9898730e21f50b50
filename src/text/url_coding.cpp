// The percent-encodings of ContentCoding.
#include <array>
#include <cstring>
#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

using KeptBytes = std::array<bool, 256>;

// ASCII letters and digits are kept whatever `signs` says. Any other byte, also from 0x80 on, is
// kept only if it is named there.
constexpr KeptBytes keeping(std::string_view signs) {
  KeptBytes kept{};
  for (size_t c = 0; c < 128; c++) kept[c] = isAsciiAlnum(char(c));
  // The cast matters where char is signed, as a negative value would miss the array.
  for (const char c : signs) kept[uint8_t(c)] = true;
  return kept;
}

constexpr KeptBytes kUrl = keeping(",-._~"), kRfc3986 = keeping("-._~"), kRfc1738 = keeping("!$'()*+,-._"),
                    kRfc2396 = keeping("!'()*-._~"), kForm = keeping("=&");

bool encode(const KeptBytes& kept, const void* data, size_t n, StringBuffer& out, bool plusForSpace = false) {
  if (!data || n == 0) return true;
  Appender to(out);
  const uint8_t* p = static_cast<const uint8_t*>(data);
  for (const uint8_t* const end = p + n; p < end; p++) {
    // One byte becomes three at most, as 0xE9 becomes "%E9". wroteUpTo then counts only those that
    // were written.
    uint8_t* at = to.room(3);
    if (!at) return false;
    // The table is asked first, so a space that it keeps stays a space even with plusForSpace.
    if (kept[*p]) {
      *at++ = *p;
    } else if (*p == ' ' && plusForSpace) {
      *at++ = '+';
    } else {
      *at++ = '%';
      *at++ = uint8_t(kHexUpper[*p >> 4]);
      *at++ = uint8_t(kHexUpper[*p & 15]);
    }
    to.wroteUpTo(at);
  }
  return true;
}

// The text can grow to three times its length, so the result is built in a second buffer and
// replaces the text only after success. The secure flag is passed on before anything is written
// there.
bool encodeInPlace(const KeptBytes& kept, StringBuffer& text, bool plusForSpace) {
  StringBuffer encoded;
  encoded.setSecureFlag(text.isSecure());
  if (!encode(kept, text.getString(), text.getSize(), encoded, plusForSpace)) return false;
  text.takeSb(encoded);
  return true;
}

}  // namespace

bool ContentCoding::urlEncode(const void* p, size_t n, StringBuffer& out) { return encode(kUrl, p, n, out); }
bool ContentCoding::percentEncodeRfc3986(const void* p, size_t n, StringBuffer& out) {
  return encode(kRfc3986, p, n, out);
}
bool ContentCoding::urlEncodeRfc1738(const void* p, size_t n, StringBuffer& out) { return encode(kRfc1738, p, n, out); }
bool ContentCoding::urlEncodeRfc2396(const void* p, size_t n, StringBuffer& out) { return encode(kRfc2396, p, n, out); }

bool ContentCoding::percentEncode(StringBuffer& text, const char* keptSigns, bool plusForSpace) {
  // keptSigns must not be null, since making a string_view of it measures its length.
  return encodeInPlace(keeping(keptSigns), text, plusForSpace);
}

bool ContentCoding::urlEncodeSb(StringBuffer& text) { return encodeInPlace(kUrl, text, false); }

bool ContentCoding::urlDecodeToDb(const char* text, DataBuffer& out) {
  if (!text) return true;
  const uint8_t* p = reinterpret_cast<const uint8_t*>(text);
  // Decoding never lengthens: an escape turns three bytes into one, and any other byte stays one.
  // The length of the text is therefore room enough.
  return appendInPlace(out, std::strlen(text), [p](uint8_t* to) mutable {
    for (; *p; p++) {
      // A "%" that begins no escape is one: "100% wool".
      const int high = *p == '%' ? hexDigitValue(char(p[1])) : -1, low = high < 0 ? -1 : hexDigitValue(char(p[2]));
      // For a "%" at the very end, p[1] is the closing NUL and no digit, so p[2] behind it is not
      // read.
      if (low < 0) {
        *to++ = *p == '+' ? ' ' : *p;
        continue;
      }
      *to++ = uint8_t(high * 16 + low);
      // The loop itself steps over the third byte. "%41" gives 4 * 16 + 1 = 65, an "A".
      p += 2;
    }
    return to;
  });
}

bool ContentCoding::urlDecodeSb(StringBuffer& text) {
  DataBuffer decoded;
  decoded.setSecureFlag(text.isSecure());
  // The text is replaced only after the decoding has succeeded.
  return urlDecodeToDb(text.getString(), decoded) && text.setString(decoded.view());
}

}  // namespace tolvane
