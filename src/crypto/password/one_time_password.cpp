/*
 * Joins the seed and the pass phrase, hashes them down to 8 bytes, then hashes those 8 bytes again
 * `count` times, so a count of 99 means 100 hashes in all. The last value comes out as hex.
 */
#include "crypto/password/one_time_password.h"

#include <string.h>

#include "core/string/string_buffer.h"
#include "crypto/hash/md.h"
#include "crypto/hash/sha.h"

namespace tolvane {

static constexpr size_t kFoldedSize = 8;

template <class Md>
static void foldedMd(const void* data, size_t size, uint8_t* out) {
  uint8_t digest[2 * kFoldedSize];
  Md hash;
  hash.initialize();
  hash.update(data, size);
  hash.final(digest);
  // The input has been read completely by now, so `out` may be the same memory, as it is in the
  // repeated steps.
  for (size_t i = 0; i < kFoldedSize; i++) out[i] = digest[i] ^ digest[i + kFoldedSize];
  explicit_bzero(digest, sizeof digest);
}

static void foldedSha1(const void* data, size_t size, uint8_t* out) {
  _qxSha1 hash;
  hash.initialize();
  hash.process(data, size);
  hash.finalDigestEx(out, true);
}

void computeOtpResponse(const char* passPhrase, const char* seed, int32_t count, const char* hashName,
                        StringBuffer& out) {
  out.clearKeepCapacity();
  if (count < 0 || count > kMaxOtpCount) return;
  const StringBuffer name(hashName);
  const auto step = name.containsSubstringNoCase("md5")   ? foldedMd<_qxMd5>
                    : name.containsSubstringNoCase("md4") ? foldedMd<_qxMd4>
                                                          : foldedSha1;
  StringBuffer secret(seed);
  secret.setSecureFlag(true);
  // Only the seed is put in lower case: the pass phrase is appended afterwards and keeps its case.
  secret.toLowerCase();
  secret.append(passPhrase);
  uint8_t value[kFoldedSize];
  step(secret.getString(), secret.getSize(), value);
  while (count-- > 0) step(value, sizeof value, value);
  out.appendHexData(value, sizeof value);
  explicit_bzero(value, sizeof value);
}

}  // namespace tolvane
