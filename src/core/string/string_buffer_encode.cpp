// Texts for JSON, for URLs and in hexadecimal, encoded words, and templates.
#include <emmintrin.h>
#include <string.h>

#include <algorithm>
#include <array>
#include <bit>

#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/lists/hash_map.h"
#include "core/log/log_base.h"
#include "core/string/cstring.h"
#include "core/string/first_of.h"
#include "core/string/string_buffer.h"
#include "text/content_coding.h"
#include "text/encoding_mode.h"
#include "text/utf.h"

namespace tolvane {

// ---- JSON ----

// What stands behind the backslash for a byte, or 0.
static char jsonShortEscape(char c) {
  switch (c) {
    case '"':
    case '\\':
      return c;
    case '\t':
      return 't';
    case '\n':
      return 'n';
    case '\r':
      return 'r';
    case '\b':
      return 'b';
    case '\f':
      return 'f';
    default:
      return 0;
  }
}

bool StringBuffer::jsonEscape() {
  size_t extra = 0;
  for (char c : view()) {
    if (uint8_t(c) < 0x20 || c == '"' || c == '\\') extra += jsonShortEscape(c) ? 1 : 5;
  }
  if (!extra) return true;
  if (!ensureCapacity(extra)) return false;
  // From the end, so that nothing is overwritten before it has moved.
  const char* from = m_data + m_length;
  char* to = m_data + m_length + extra;
  setLength(uint32_t(m_length + extra));
  while (from != to) {
    const char c = *--from;
    if (uint8_t(c) >= 0x20 && c != '"' && c != '\\') {
      *--to = c;
    } else if (const char letter = jsonShortEscape(c)) {
      *--to = letter;
      *--to = '\\';
    } else {
      *--to = kHexUpper[c & 15];
      *--to = kHexUpper[c >> 4];
      to = static_cast<char*>(memcpy(to - 4, "\\u00", 4));
    }
  }
  return true;
}

static int32_t readHex4(const char* p) {
  int32_t value = 0;
  for (int i = 0; i < 4 && hexDigitValue(p[i]) >= 0; ++i) value = value << 4 | hexDigitValue(p[i]);
  return value;
}

// What a letter behind a backslash stands for, or 0.
constexpr auto kJsonEscapes = [] {
  std::array<char, 256> meanings{};
  for (const char c : {'"', '\\', '/'}) meanings[uint8_t(c)] = c;
  meanings['n'] = '\n';
  meanings['r'] = '\r';
  meanings['t'] = '\t';
  meanings['f'] = '\f';
  meanings['b'] = '\b';
  return meanings;
}();

// There is room for all that is left of the text.
static const char* copyUpToBackslash(const char* p, const char* end, char* to) {
  constexpr ptrdiff_t kBlock = sizeof(__m128i);
  for (; end - p >= kBlock; p += kBlock, to += kBlock) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
    const int found = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\')));
    if (found) return p + std::countr_zero(unsigned(found));
  }
  while (p < end && *p != '\\') *to++ = *p++;
  return p;
}

bool StringBuffer::jsonUnescape(const void* bytes, size_t n, StringBuffer& out) {
  if (!bytes || !n) return true;
  const char *p = static_cast<const char*>(bytes), *const end = p + n;
  if (!out.ensureCapacity(n)) return false;
  char* to = out.m_data + out.m_length;  // nothing gets longer: six bytes give three at most
  while (p < end) {
    const char* const next = copyUpToBackslash(p, end, to);
    to += next - p;
    if (end - next < 2) break;
    const char c = next[1];
    p = next + 2;
    if (c == 'u') {
      if (end - p < 4) continue;
      uint32_t unit = uint32_t(readHex4(p));
      p += 4;
      if (utf::isHighSurrogate(unit) && end - p >= 6 && p[0] == '\\' && p[1] == 'u') {
        const uint32_t low = uint32_t(readHex4(p + 2));
        if (utf::isLowSurrogate(low)) {
          unit = utf::joinSurrogates(unit, low);
          p += 6;
        }
      }
      to = reinterpret_cast<char*>(utf::storeUtf8(reinterpret_cast<uint8_t*>(to), unit));
      continue;
    }
    if (const char meaning = kJsonEscapes[uint8_t(c)]) *to++ = meaning;
  }
  out.setLength(uint32_t(to - out.m_data));
  return true;
}

bool StringBuffer::appendJsonPair(bool comma, const char* name, const char* value) {
  StringBuffer escaped(value);
  return escaped.jsonEscape() && append3(comma ? ",\"" : "\"", name, "\":\"") && append(escaped.view()) &&
         appendChar('"');
}

// ---- URLs ----

bool StringBuffer::percentEncode(const char* keep, bool plusForSpace) {
  return ContentCoding::percentEncode(*this, keep, plusForSpace);
}

bool StringBuffer::percentEncodeUnreserved() { return percentEncode("-._~", false); }
bool StringBuffer::percentEncodePath() { return percentEncode("-._~/:%", false); }
bool StringBuffer::percentEncodeUrl() { return percentEncode("-._~/%&=?", false); }
bool StringBuffer::percentEncodeLoose() { return percentEncode("-._~!$%'(),/:;<=>@", false); }
bool StringBuffer::formEncode() { return percentEncode("-._~!$%&'()/:<=>?@", true); }
// For one name or value of a form, which must not end there: "&", "=" and "%" are encoded.
bool StringBuffer::formEncodeNoEquals() { return percentEncode("-._~!$'()/:<>?@", true); }

// ---- Hexadecimal and base64 ----

bool StringBuffer::appendHexData(const void* bytes, size_t n) {
  if (!bytes || !ensureCapacity(n * 2 + n / 2)) return !bytes;
  const uint8_t* p = static_cast<const uint8_t*>(bytes);
  for (size_t i = 0; i < n; ++i) {
    appendChar2(kHexUpper[p[i] >> 4], kHexUpper[p[i] & 15]);
    if (i % 2) appendChar(i % 16 == 15 ? '\n' : ' ');
  }
  return true;
}

// Any byte counts as some digit.
static uint8_t looseHexDigit(char c) {
  const uint8_t b = uint8_t(c >= 'a' && c <= 'f' ? c - 32 : c);
  return uint8_t(b < ':' ? b - 0x30 : b - 0x37);
}

static bool standsBetweenHexDigits(char c) { return isTextSpace(c) || c == ':' || c == '-' || c == ','; }

static bool decodeHexDigits(const char* text, size_t length, DataBuffer& db) {
  if (!length) return true;
  const char* const end = text + length;
  const size_t digits = length - size_t(std::count_if(text, end, standsBetweenHexDigits));
  uint8_t* to = db.getAppendPtr(digits / 2 + digits % 2);
  if (!to) return false;
  const auto next = [&text] {
    while (standsBetweenHexDigits(*text)) text++;
    return looseHexDigit(*text++);
  };
  if (digits % 2) *to++ = next();
  for (size_t i = 0; i < digits / 2; ++i) {
    const uint8_t high = next();
    *to++ = uint8_t(high << 4) + next();
  }
  return db.addToSize(uint32_t(digits / 2 + digits % 2));
}

bool StringBuffer::hexDecode(const char* text, size_t length, DataBuffer& db) {
  if (!text) return true;
  // Bytes may be written as in the source of a program: 0x41, 0x42.
  const char* const end = text + length;
  for (const char* x = firstOf<'x', 'X'>(text, end); x != end; x = firstOf<'x', 'X'>(x + 1, end)) {
    if (x == text || x[-1] != '0') continue;
    if (!decodeHexDigits(text, size_t(x - 1 - text), db)) return false;
    text = x + 1;
  }
  return decodeHexDigits(text, size_t(end - text), db);
}

bool StringBuffer::hexDecodeTo(DataBuffer& db) const { return hexDecode(m_data, m_length, db); }

bool StringBuffer::appendBase64(const void* bytes, size_t n) {
  return ContentCoding::encodeBase64NoCrlf(bytes, n, *this);
}

void StringBuffer::base64UrlToStd() {
  replaceChar('-', '+');
  replaceChar('_', '/');
}

// ---- Templates ----

void StringBuffer::substituteVariables(const _qxHashMap& map, int mode) {
  const std::string_view text = view();
  StringBuffer result, value;
  result.setSecureFlag(m_secure);
  value.setSecureFlag(m_secure);
  const auto isNameByte = [](char c) { return isAsciiAlnum(c) || c == '_' || c == '-'; };
  size_t done = 0;
  for (size_t next = 0;;) {
    const size_t start = text.find("{$", next), end = text.find('}', start);
    if (start == std::string_view::npos || end == std::string_view::npos) break;
    std::string_view name = text.substr(start + 2, end - start - 2);
    if (name.size() > 1 && name[1] == '.') name.remove_prefix(2);
    const bool isSet = map.lookupString(StringBuffer(name).getString(), value);
    if (!isSet && !std::ranges::all_of(name, isNameByte)) {  // a query language writes {$gt: 5}
      next = start + 2;
      continue;
    }
    if (!result.append(text.substr(done, start - done))) return;
    done = next = end + 1;
    if (!isSet) continue;
    if (mode == EncodingMode::json) value.jsonEscape();
    if (mode == EncodingMode::url) ContentCoding::urlEncodeSb(value);
    if (!result.append(value.view())) return;
  }
  if (done && result.append(text.substr(done))) takeSb(result);
}

}  // namespace tolvane
