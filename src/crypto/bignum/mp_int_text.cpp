// Numbers as bytes and as text.
#include <string.h>

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"

namespace tolvane {

static constexpr char kDigits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+/";

bool mp_int::loadUnsignedBytes(mp_int& a, const void* bytes, size_t count) {
  // Nine bytes take two limbs; finish then drops leading zero limbs. No bytes at all give 0.
  const size_t n = (count + 7) / 8;
  if (!a.grow(n)) return false;
  limbs::loadBytes(a.digits(), n, static_cast<const uint8_t*>(bytes), count);
  a.finish(n, false);
  return true;
}

bool mp_int::toPaddedBytes(const mp_int& a, uint8_t* out, size_t size) {
  if (size_t(unsignedByteLength(a)) > size) return false;
  limbs::storeBytes(out, size, a.digits(), a.m_used);
  return true;
}

bool mp_int::appendPaddedBytes(const mp_int& a, size_t size, DataBuffer& out) {
  if (size == 0) return a.isZero();
  if (size > UINT32_MAX / 2) return false;
  // The new bytes count only once addToSize has run, so a number that is too long leaves the size
  // of out as it was.
  uint8_t* end = out.getAppendPtr(size);
  return end && toPaddedBytes(a, end, size) && out.addToSize(uint32_t(size));
}

bool mp_int::appendUnsignedBytes(const mp_int& a, DataBuffer& out) {
  return appendPaddedBytes(a, size_t(unsignedByteLength(a)), out);
}

bool mp_int::setRandomBytes(mp_int& a, int count) {
  if (count <= 0) return false;
  limbs::Scratch bytes(size_t(count) / 8 + 1);
  return bytes.data() && fillGlobalRandomBytes(size_t(count), bytes.data()) &&
         loadUnsignedBytes(a, bytes.data(), size_t(count));
}

// Draws an offset from 0 to span = high - low, then adds low. For 2 to 12 the span is 10 and has 4
// bits: the mask leaves 0 to 15, 11 to 15 are drawn again, and 0 to 10 become 2 to 12. Reducing
// the draw by a division instead would favour some values.
bool mp_int::drawLimbs(Limb* out, const mp_int& low, const mp_int& high) {
  mp_int span;
  if (low.m_negative || high.isZero() || sub(high, low, span) || span.m_negative) return false;
  const size_t n = high.m_used, bits = size_t(countBits(span));
  limbs::Scratch bound(n);
  if (!bound.data()) return false;
  span.toLimbs(bound.data(), n);
  limbs::clear(out, n);
  do {  // more than every second draw fits
    fillGlobalRandomBytes(span.m_used * sizeof(Limb), out);
    // When bits is a multiple of 64, the top limb is used in full and bits / 64 would point past
    // it.
    if (bits % 64) out[bits / 64] &= (Limb(1) << (bits % 64)) - 1;
  } while (limbs::reveal(limbs::maskIfBelow(bound.data(), out, n)));
  low.toLimbs(bound.data(), n);
  limbs::add(out, out, bound.data(), n);
  return true;
}

bool mp_int::setRandomBelow(mp_int& a, const mp_int& limit) {
  mp_int high;
  limbs::Scratch drawn(limit.m_used + 1);
  return drawn.data() && subDigit(limit, 1, high) == 0 && drawLimbs(drawn.data(), mp_int(2), high) &&
         a.setLimbs(drawn.data(), high.m_used);
}

// As many digits as fit into a limb are taken at a time.
struct DigitGroup {
  // Needs a radix of at least 2, which both users check first: 1 would loop for ever and 0 would
  // divide by zero. Radix 10 ends at 10^19 with 19 digits, radix 16 at 16^15 with 15.
  explicit DigitGroup(uint64_t radix) {
    while (value <= UINT64_MAX / radix) value *= radix, ++digits;
  }
  uint64_t value = 1;
  int digits = 0;
};

bool mp_int::loadRadixString(mp_int& a, const char* text, int radix) {
  zero(a);
  if (radix < 2 || radix > 64 || !text) return false;
  const bool negative = *text == '-';
  const DigitGroup group{uint64_t(radix)};
  const char* next = text + negative;
  for (bool more = true; more;) {
    uint64_t value = 0, scale = 1;
    for (int i = 0; i < group.digits && more; ++i) {
      const char c = radix < 36 ? asciiUpper(*next) : *next;
      // strchr also finds the closing zero of kDigits, so the end of the text has to be caught
      // before it.
      const char* digit = c ? strchr(kDigits, c) : nullptr;
      more = digit && digit - kDigits < radix;
      if (!more) break;
      value = value * uint64_t(radix) + uint64_t(digit - kDigits);
      scale *= uint64_t(radix);
      ++next;
    }
    // scale is the radix to the power of the digits just read, so a shorter last group moves a by
    // its own length only: a twentieth decimal digit multiplies by 10. It is still 1 when the text
    // ended with the previous group.
    if (scale > 1 && (mulDigit(a, scale, a) || addDigit(a, value, a))) return false;
  }
  a.m_negative = negative && a.m_used;
  return true;
}

// The digits from the last to the first.
static int reversedDigits(const mp_int& a, int radix, std::string& out) {
  const DigitGroup group{uint64_t(radix)};
  mp_int rest;
  if (const int code = mp_int::copy(a, rest)) return code;
  // A limb has at most 64 digits, in radix 2, and the sign needs one more character. With this
  // room the string doesn't move while it grows, so the wipe in toRadixString reaches every digit.
  out.reserve(a.limbCount() * 66);
  do {
    uint64_t value;
    if (const int code = mp_int::divDigit(rest, group.value, &rest, &value)) return code;
    // Zeros inside the number must be written: 10^19 in radix 10 gives 19 zeros from the first
    // group and then the 1. Only the top group stops once value is 0, and out.empty() lets the
    // number 0 have its one digit.
    for (int i = 0; i < group.digits && (value || !rest.isZero() || out.empty()); ++i) {
      out += kDigits[value % uint64_t(radix)];
      value /= uint64_t(radix);
    }
  } while (!rest.isZero());
  if (a.isNegative()) out += '-';
  return 0;
}

int mp_int::toRadixString(const mp_int& a, StringBuffer& out, int radix) {
  if (radix < 2 || radix > 64) return kInvalid;
  std::string digits;
  int code = reversedDigits(a, radix, digits);
  if (!code) {
    reverseBytes(reinterpret_cast<uint8_t*>(digits.data()), digits.size());
    code = out.appendN(digits.data(), digits.size()) ? 0 : kNoMemory;
  }
  explicit_bzero(digits.data(), digits.size());
  return code;
}

void mp_int::toHexString(const mp_int& a, StringBuffer& out) {
  const int bits = countBits(a);
  if (a.m_negative) out.appendChar('-');
  // 0x1A3 has 9 bits and so 3 digits: a 0 goes in front, and the shifts 8, 4 and 0 give 01A3. Zero
  // becomes 00, with one digit from here and one from the end.
  if ((bits + 3) / 4 % 2 || !bits) out.appendChar('0');
  for (int shift = (bits + 3) / 4 * 4; shift > 0;) {
    shift -= 4;
    out.appendChar(kDigits[a.digits()[shift / 64] >> (shift % 64) & 15]);
  }
  if (!bits) out.appendChar('0');
}

bool mp_int::loadBase64(mp_int& a, const char* text) {
  SecretBytes bytes;
  if (!text || !*text || !bytes.appendEncoded(text, "base64") || bytes.isEmpty()) return false;
  return loadUnsignedBytes(a, bytes.getData(), bytes.getSize());
}

bool mp_int::loadBase64Url(mp_int& a, const char* text) {
  SecretText standard;
  standard.append(text);
  // Blanks must go before the padding, which depends on the length: a remainder of 2 modulo 4 gets
  // two signs and 3 gets one. A remainder of 1 can't come from whole bytes and gets none.
  standard.trimWhitespace();
  standard.base64UrlToStd();
  while (standard.getSize() % 4 > 1) standard.appendChar('=');
  return loadBase64(a, standard.getString());
}

bool mp_int::toBase64(const mp_int& a, StringBuffer& out) {
  SecretBytes bytes;
  return !a.isZero() && appendUnsignedBytes(a, bytes) && out.appendBase64(bytes.getData(), bytes.getSize());
}

bool mp_int::toBase64Url(const mp_int& a, StringBuffer& out) {
  // Built apart from out, because the replacements would also change text that out already holds.
  SecretText standard;
  if (!toBase64(a, standard)) return false;
  standard.replaceChar('+', '-');
  standard.replaceChar('/', '_');
  while (standard.lastChar() == '=') standard.shorten(1);
  return out.appendSb(standard);
}

}  // namespace tolvane
