// Crypt2: one-time passwords from a counter (RFC 4226) or from the time (RFC 6238).
#include <algorithm>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"
#include "platform/system.h"
#include "text/encoding_mode.h"

namespace tolvane {

namespace {

// Makes one-time codes by taking an HMAC over an 8-byte counter and cutting a short decimal number
// out of it. Hotp gets the counter as hex from the caller, while Totp counts the whole time steps
// since a start time. Both then go through macOfCounter and cutCode, so a change to either helper
// alters both kinds of code.
constexpr uint32_t kCounterBytes = 8, kValueBytes = 4;
constexpr int32_t kMostDigits = 8;

bool macOfCounter(const XString& secret, const XString& encoding, const DataBuffer& counter, const XString& hashName,
                  DataBuffer& mac, LogBase& log) {
  SecretBytes key;
  if (!decodeKey(secret, encoding, key, log))
    return refuse("Failed to properly decode the secret.", "secretEnc", encoding, log);
  const NamedAlgorithm hashId = hashIdFromLooseName(hashName.getUtf8());
  if (log.m_verboseLogging) log.LogDataLong("hashAlgId", hashId);
  return (checkHashExists(hashId, log) &&
          Hmac::doHmacToDb(counter.getData(), counter.getSize(), key.getData(), key.getSize(), hashId, mac)) ||
         refuse("HMAC failed.", log);
}

bool cutCode(const DataBuffer& mac, int32_t digits, int32_t offset, XString& out, LogBase& log) {
  const uint32_t lastStart = mac.getSize() - kValueBytes;
  // An offset from 0 to below lastStart is used as given; anything else, such as -1, takes the low
  // four bits of the last byte. A 20-byte hash has lastStart 16, so those bits (at most 15) fit,
  // but a 16-byte hash has 12 and may be refused below.
  const uint32_t start = offset >= 0 && uint32_t(offset) < lastStart ? uint32_t(offset) : mac.lastByte() & 0x0Fu;
  if (start > lastStart) return refuse("The hash is too short for a one-time password.", log);
  uint32_t value = readUint32(false, mac.getData() + start) & INT32_MAX;
  char code[kMostDigits];
  const size_t length = size_t(std::clamp(digits, 1, kMostDigits));
  // Digits are filled in from the right, and leading zeros stay: 1284755224 with 6 digits gives
  // 755224.
  for (size_t i = length; i-- > 0; value /= 10) code[i] = char('0' + value % 10);
  return out.setFromUtf8N(code, length);
}

int64_t secondsIn(const XString& text, int64_t whenEmpty) {
  StringBuffer number(text.getUtf8());
  number.trimWhitespace();
  return number.getSize() == 0 ? whenEmpty : std::max<int64_t>(number.int64Value(), 0);
}

}  // namespace

bool ClsCrypt2::Hotp(const XString& secret, const XString& secretEncoding, const XString& counterHex, int32_t digits,
                     int32_t offset, const XString& hashName, XString& out) {
  Crypt2Frame frame(*this, "Hotp");
  DataBuffer given, counter;
  // Empty hex means counter 0. Shorter values get zeros in front, so 1234 becomes
  // 0000000000001234.
  if ((!counterHex.isEmpty() && !decodeKey(counterHex.view(), "hex", given, frame.log)) ||
      given.getSize() > kCounterBytes)
    return refuse("counterHex must be 8 bytes in size, such as 000000001234", frame.log);
  SecretBytes mac;
  return frame.done(counter.appendCharN(0, kCounterBytes - given.getSize()) && counter.appendDb(given) &&
                    macOfCounter(secret, secretEncoding, counter, hashName, mac, frame.log) &&
                    cutCode(mac, digits, offset, out, frame.log));
}

bool ClsCrypt2::Totp(const XString& secret, const XString& secretEncoding, const XString& startTime, const XString& now,
                     int32_t stepSeconds, int32_t digits, int32_t offset, const XString& hashName, XString& out) {
  Crypt2Frame frame(*this, "Totp");
  const int64_t elapsed = std::max<int64_t>(secondsIn(now, currentUnixTime()) - secondsIn(startTime, 0), 0);
  DataBuffer counter;
  // With a step of 30, 59 elapsed seconds give counter 1 and 60 give 2. A step below 1 counts as
  // 1, which also avoids a division by zero.
  if (!counter.appendInt64_be(std::min<int64_t>(elapsed / std::max(stepSeconds, 1), UINT32_MAX))) return false;
  frame.log.LogDataHexDb("counterHex", counter);
  SecretBytes mac;
  return frame.done(macOfCounter(secret, secretEncoding, counter, hashName, mac, frame.log) &&
                    cutCode(mac, digits, offset, out, frame.log));
}

}  // namespace tolvane
