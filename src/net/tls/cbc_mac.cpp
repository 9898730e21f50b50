#include "net/tls/cbc_mac.h"

#include <string.h>

#include <algorithm>
#include <iterator>

#include "core/bytes/byte_order.h"
#include "crypto/bignum/limbs.h"
#include "crypto/hash/hmac.h"

namespace tolvane {

using limbs::maskIfEqual;

static Limb maskIfBelow(size_t a, size_t b) { return limbs::maskIf((a - b) >> 63); }  // lengths of records

// The HMAC of the header and the first textLength bytes of the data, which has at least minLength and at most maxLength
// of them. All blocks that can be the last one are computed, and the right result is picked by mask.
static void hiddenLengthMac(const HmacKey& key, const uint8_t* header, const uint8_t* data, size_t textLength,
                            size_t minLength, size_t maxLength, uint8_t* mac) {
  const HashEngine& engine = key.engine();
  const size_t block = engine.blockLength, countBytes = block / 8;
  const size_t end = kTlsMacHeaderSize + textLength;  // of the message
  HashChain chain = key.inner(), result = {};

  size_t at = 0;
  if (const size_t known = (kTlsMacHeaderSize + minLength) / block * block) {
    uint8_t first[128];
    memcpy(first, header, kTlsMacHeaderSize);
    memcpy(first + kTlsMacHeaderSize, data, block - kTlsMacHeaderSize);
    engine.compress(chain, first, block);
    if (known > block) engine.compress(chain, data + block - kTlsMacHeaderSize, known - block);
    at = known;
  }

  uint8_t bitCount[8];
  writeUint64(false, (key.padLength() + end) * 8, bitCount);
  const size_t lastBlock = (end + countBytes) / block;
  for (const size_t stop = kTlsMacHeaderSize + maxLength + countBytes; at <= stop; at += block) {
    uint8_t bytes[128] = {};
    const size_t fromHeader = at == 0 ? kTlsMacHeaderSize : 0;
    memcpy(bytes, header, fromHeader);
    const size_t from = at + fromHeader - kTlsMacHeaderSize;
    if (from < maxLength) memcpy(bytes + fromHeader, data + from, std::min(block - fromHeader, maxLength - from));
    for (size_t i = 0; i < block; ++i)
      bytes[i] = uint8_t((bytes[i] & maskIfBelow(at + i, end)) | (0x80 & maskIfEqual(at + i, end)));
    const Limb isLast = maskIfEqual(at / block, lastBlock);
    for (size_t i = 0; i < 8; ++i) bytes[block - 8 + i] |= uint8_t(bitCount[i] & isLast);
    engine.compress(chain, bytes, block);
    for (size_t i = 0; i < std::size(chain.w64); ++i) result.w64[i] |= chain.w64[i] & isLast;
  }
  uint8_t digest[64];
  hashOutput(engine, result, digest);
  key.finish(digest, mac);
}

bool openCbcRecord(const HmacKey& key, const uint8_t* header, const uint8_t* data, size_t length, size_t& textLength) {
  const size_t macLength = key.length();
  if (length < macLength + 1) return false;
  const size_t maxText = length - macLength, maxPadding = std::min<size_t>(256, maxText);

  // The last byte tells how many others there are, all of the same value.
  const uint8_t last = data[length - 1];
  size_t padding = size_t{last} + 1;
  Limb good = ~maskIfBelow(maxText, padding);
  for (size_t i = 0; i < maxPadding; ++i) good &= ~maskIfBelow(i, padding) | maskIfEqual(data[length - 1 - i], last);
  padding &= good;  // wrong padding counts as none
  const size_t text = maxText - padding;

  uint8_t macHeader[kTlsMacHeaderSize], expected[64], received[64] = {};
  memcpy(macHeader, header, sizeof macHeader);
  macHeader[11] = uint8_t(text >> 8);
  macHeader[12] = uint8_t(text);
  hiddenLengthMac(key, macHeader, data, text, maxText - maxPadding, maxText, expected);
  for (size_t n = 0; n <= maxPadding; ++n) {
    const auto isHere = uint8_t(maskIfEqual(n, padding));
    for (size_t i = 0; i < macLength; ++i) received[i] |= data[maxText - n + i] & isHere;
  }
  Limb difference = 0;
  for (size_t i = 0; i < macLength; ++i) difference |= expected[i] ^ received[i];
  if (!limbs::reveal(good & limbs::maskIfZero(difference))) return false;
  const Limb accepted = text;  // an accepted record has nothing to hide from the peer
  limbs::publish(&accepted, 1);
  textLength = accepted;
  return true;
}

}  // namespace tolvane
