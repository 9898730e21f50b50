#include "text/content_coding.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "text/base64.h"
#include "text/large_number.h"

namespace tolvane {

static const uint8_t* bytesOf(const void* p) { return static_cast<const uint8_t*>(p); }

bool ContentCoding::encodeBase64(const void* data, size_t n, StringBuffer& out) const {
  if (!data || n == 0) return true;
  const uint8_t* p = bytesOf(data);
  const size_t perLine = (size_t{m_lineLength} + 3) / 4 * 3, lines = n / perLine + 1;
  return appendInPlace(out, base64::encodedSize(n) + 2 * lines + 2, [&](uint8_t* to) {
    const uint8_t* const end = p + n;
    to = base64::encodeLines(p, end, perLine, to);
    to = base64::encode(p, size_t(end - p), to);
    *to++ = '\r';
    *to++ = '\n';
    return to;
  });
}

bool ContentCoding::encodePemLines(const void* p, size_t n, StringBuffer& out) {
  ContentCoding lines;
  lines.setLineLength(64);
  if (!lines.encodeBase64(p, n, out)) return false;
  if (out.view().ends_with("\r\n\r\n")) out.shorten(2);
  return true;
}

bool ContentCoding::encodeBase64WithAlphabet(const void* p, size_t n, const char* alphabet, StringBuffer& out) {
  if (!p || n == 0) return true;
  return appendInPlace(out, base64::encodedSize(n),
                       [&](uint8_t* to) { return base64::encode(bytesOf(p), n, to, alphabet); });
}

bool ContentCoding::encodeBase64NoCrlf(const void* p, size_t n, StringBuffer& out) {
  return encodeBase64WithAlphabet(p, n, base64::kStandard, out);
}

bool ContentCoding::encodeBase64Url(const void* p, size_t n, StringBuffer& out) {
  return encodeBase64WithAlphabet(p, n, base64::kUrl, out);
}

bool ContentCoding::decodeBase64(const char* text, size_t n, DataBuffer& out) {
  out.clear();
  if (!text || n == 0) return true;
  return appendInPlace(out, base64::decodedRoom(n), [&](uint8_t* to) { return base64::decode(bytesOf(text), n, to); });
}

namespace {

constexpr bool isBase64Char(uint8_t c) {
  return c == '\t' || c == '\n' || c == '\r' || c == ' ' || c == '=' || c == '+' || (c >= '/' && c <= '9') ||
         (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

}  // namespace

bool ContentCoding::isBase64Text(const void* p, size_t n) {
  return p && std::all_of(bytesOf(p), bytesOf(p) + n, isBase64Char);
}

bool ContentCoding::isUtf16LeBase64Text(const void* data, size_t n) {
  const uint8_t* const p = bytesOf(data);
  if (!p || n < 3) return false;
  for (size_t i = 2; i < n; i += 2) {
    if (!isBase64Char(p[i]) || (i + 1 < n && p[i + 1] != 0)) return false;
  }
  return true;
}

// Base32

bool ContentCoding::encodeBase32(const void* data, size_t n, StringBuffer& out) {
  static constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
  if (!data || n == 0) return true;
  const uint8_t* p = bytesOf(data);
  return appendInPlace(out, (n + 4) / 5 * 8, [&](uint8_t* to) {
    for (; n > 0; to += 8) {
      const size_t taken = std::min<size_t>(n, 5), digits = (taken * 8 + 4) / 5;
      uint64_t group = 0;
      for (size_t i = 0; i < 5; i++) group = group << 8 | (i < taken ? p[i] : 0);
      for (size_t i = 0; i < 8; i++) to[i] = i < digits ? uint8_t(kDigits[group >> (35 - 5 * i) & 31]) : '=';
      p += taken;
      n -= taken;
    }
    return to;
  });
}

bool ContentCoding::decodeBase32(const char* text, size_t n, DataBuffer& out) {
  const auto valueOf = [](char c) -> uint64_t {
    if (c >= 'A' && c <= 'Z') return uint64_t(c - 'A');
    if (c >= 'a' && c <= 'z') return uint64_t(c - 'a');
    if (c >= '2' && c <= '7') return uint64_t(c - '2' + 26);
    return c == '=' ? 0 : 31;
  };
  if (!text) return true;
  return appendInPlace(out, (n + 7) / 8 * 5, [&](uint8_t* to) {
    for (size_t length; n > 0; text += length, n -= length) {
      length = std::min<size_t>(n, 8);
      const auto digitAt = [&](size_t i) { return i < length ? text[i] : '='; };
      uint64_t group = 0;
      for (size_t i = 0; i < 8; i++) group = group << 5 | valueOf(digitAt(i));
      int bytes = 5;
      for (const size_t place : {7, 5, 4, 2}) {  // the digits at which a shorter group can end
        if (digitAt(place) != '=') break;
        bytes--;
      }
      for (int i = 0; i < bytes; i++) *to++ = uint8_t(group >> (32 - 8 * i));
    }
    return to;
  });
}

// Base58: the bytes as one large number, behind a 1 for each zero that it begins with.

static constexpr std::string_view kBase58 = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";

bool ContentCoding::encodeBase58(const void* data, size_t n, StringBuffer& out, LogBase&) {
  if (!data) return true;
  const uint8_t* const p = bytesOf(data);
  const size_t zeros = size_t(std::find_if(p, p + n, [](uint8_t byte) { return byte != 0; }) - p);
  return out.append(std::string(zeros, kBase58[0])) && appendAsDigits(p + zeros, n - zeros, kBase58, out);
}

bool ContentCoding::decodeBase58(const char* text, DataBuffer& out, LogBase& log) {
  if (!text) return true;
  const std::string_view digits = text;
  if (const size_t foreign = digits.find_first_not_of(kBase58); foreign != digits.npos) {
    log.LogError(uint8_t(digits[foreign]) >= 0x80 ? "base58 decode error 1" : "base58 decode error 2");
    return false;
  }
  const size_t zeros = std::min(digits.find_first_not_of(kBase58[0]), digits.size());
  return out.append(std::string(zeros, '\0')) && appendFromDigits(digits, kBase58, out);
}

// Base43

namespace {

constexpr char kBase43[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ(),-./=";
constexpr auto kBase43Values = [] {
  std::array<uint8_t, 256> values{};
  for (int c = 0; c < 256; c++) values[size_t(c)] = c >= '(' && c <= 'Z' ? 0 : 36;
  for (uint8_t i = 0; i < 43; i++) values[uint8_t(kBase43[i])] = i;
  return values;
}();

}  // namespace

bool ContentCoding::encodeEda(const void* data, size_t n, StringBuffer& out) {
  if (!data || n == 0) return true;
  const uint8_t* p = bytesOf(data);
  return appendInPlace(out, n / 2 * 3 + 2, [&](uint8_t* to) {
    for (; n >= 2; p += 2, n -= 2) {
      const int value = p[0] << 8 | p[1];
      *to++ = uint8_t(kBase43[value / 1849]);
      *to++ = uint8_t(kBase43[value % 1849 / 43]);
      *to++ = uint8_t(kBase43[value % 43]);
    }
    if (n) {
      *to++ = uint8_t(kBase43[*p / 43]);
      *to++ = uint8_t(kBase43[*p % 43]);
    }
    return to;
  });
}

bool ContentCoding::decodeEda(const char* text, size_t n, DataBuffer& out) {
  const uint8_t* p = bytesOf(text);
  if (!p || n < 2) return true;
  return appendInPlace(out, n / 3 * 2 + 1, [&](uint8_t* to) {
    for (; n >= 3; p += 3, n -= 3) {
      const int value = (kBase43Values[p[0]] * 43 + kBase43Values[p[1]]) * 43 + kBase43Values[p[2]];
      *to++ = uint8_t(value >> 8);
      *to++ = uint8_t(value);
    }
    if (n == 2) *to++ = uint8_t(kBase43Values[p[0]] * 43 + kBase43Values[p[1]]);
    return to;
  });
}

}  // namespace tolvane
