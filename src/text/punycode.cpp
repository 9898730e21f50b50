#include "text/punycode.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "core/data_buffer.h"
#include "core/xstring.h"
#include "text/encoding_convert.h"
#include "text/utf.h"

namespace tolvane {

namespace {

constexpr uint32_t kBase = 36, kMinThreshold = 1, kMaxThreshold = 26, kSkew = 38, kDamp = 700;
constexpr uint32_t kFirstBias = 72, kFirstCode = 128;

uint32_t adaptedBias(uint32_t delta, uint32_t count, bool first) {
  delta /= first ? kDamp : 2;
  delta += delta / count;
  uint32_t k = 0;
  for (; delta > (kBase - kMinThreshold) * kMaxThreshold / 2; k += kBase) delta /= kBase - kMinThreshold;
  return k + kBase * delta / (delta + kSkew);
}

uint32_t threshold(uint32_t k, uint32_t bias) { return k <= bias ? kMinThreshold : std::min(k - bias, kMaxThreshold); }

// Writes one number in digits whose worth depends on their place.
void writeNumber(uint32_t number, uint32_t bias, std::string& out) {
  const auto digit = [](uint32_t value) { return char(value < 26 ? 'a' + value : '0' + value - 26); };
  for (uint32_t k = kBase;; k += kBase) {
    const uint32_t t = threshold(k, bias);
    if (number < t) break;
    out += digit(t + (number - t) % (kBase - t));
    number = (number - t) / (kBase - t);
  }
  out += digit(number);
}

int digitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0' + 26;
  if (c >= 'a' && c <= 'z') return c - 'a';
  return c >= 'A' && c <= 'Z' ? c - 'A' : -1;
}

bool encode(const std::vector<uint32_t>& text, std::string& out) {
  for (const uint32_t c : text) {
    if (c < kFirstCode) out += char(c);
  }
  uint32_t done = uint32_t(out.size()), next = kFirstCode, bias = kFirstBias;
  const uint32_t basic = done;
  uint64_t delta = 0;
  if (basic) out += '-';
  while (done < text.size()) {
    uint32_t smallest = UINT32_MAX;
    for (const uint32_t c : text) {
      if (c >= next) smallest = std::min(smallest, c);
    }
    delta += uint64_t(smallest - next) * (done + 1);
    next = smallest;
    for (const uint32_t c : text) {
      if (c < next) delta++;
      if (delta > UINT32_MAX) return false;
      if (c != next) continue;
      writeNumber(uint32_t(delta), bias, out);
      bias = adaptedBias(uint32_t(delta), done + 1, done == basic);
      delta = 0;
      done++;
    }
    delta++;
    next++;
  }
  return true;
}

bool decode(std::string_view text, std::vector<uint32_t>& out) {
  const size_t delimiter = text.rfind('-');
  if (delimiter != std::string_view::npos && delimiter > 0) {
    for (const char c : text.substr(0, delimiter)) {
      if (uint8_t(c) >= kFirstCode) return false;
      out.push_back(uint8_t(c));
    }
    text.remove_prefix(delimiter + 1);
  }
  uint64_t next = kFirstCode, at = 0;
  uint32_t bias = kFirstBias;
  for (size_t i = 0; i < text.size();) {
    const uint64_t before = at;
    uint64_t weight = 1;
    for (uint32_t k = kBase;; k += kBase) {
      const int digit = i < text.size() ? digitValue(text[i++]) : -1;
      if (digit < 0) return false;
      at += uint64_t(digit) * weight;
      if (at > UINT32_MAX) return false;
      const uint32_t t = threshold(k, bias);
      if (uint32_t(digit) < t) break;
      weight *= kBase - t;
      if (weight > UINT32_MAX) return false;
    }
    const uint32_t count = uint32_t(out.size()) + 1;
    bias = adaptedBias(uint32_t(at - before), count, before == 0);
    next += at / count;
    at %= count;
    if (next > 0x10FFFF || (next >= 0xD800 && next < 0xE000)) return false;
    out.insert(out.begin() + ptrdiff_t(at), uint32_t(next));
    at++;
  }
  return true;
}

}  // namespace

bool punycodeEncodeUtf32(const DataBuffer& codePoints, DataBuffer& out) {
  out.clear();
  std::vector<uint32_t> text(codePoints.getSize() / 4);
  if (!text.empty()) std::memcpy(text.data(), codePoints.getData(), text.size() * 4);
  std::string encoded;
  return encode(text, encoded) && out.append(encoded);
}

bool punycodeEncode(const XString& text, XString& out, LogBase& log) {
  DataBuffer codePoints, encoded;
  const StringBuffer& utf8 = text.getUtf8Sb();
  EncodingConvert().EncConvert(CodePage::utf8, CodePage::utf32le, utf8.getString(), utf8.getSize(), codePoints, log);
  return punycodeEncodeUtf32(codePoints, encoded) && out.appendUtf8N(encoded.view().data(), encoded.getSize());
}

bool punycodeDecode(const XString& text, XString& out, LogBase&) {
  std::vector<uint32_t> codePoints;
  if (!decode(text.getUtf8Sb().view(), codePoints)) return false;
  std::string utf8;
  for (const uint32_t c : codePoints) {
    uint8_t bytes[4];
    utf8.append(reinterpret_cast<const char*>(bytes), size_t(utf::storeUtf8(bytes, c) - bytes));
  }
  return out.appendUtf8N(utf8.data(), utf8.size());
}

}  // namespace tolvane
