// What a peer's RSA operation can bring: any block at all.
#include "crypto/rsa/rsa.h"

#include <cstdlib>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa_padding.h"
#include "fuzz.h"

using namespace tolvane;

// The first two bytes are the length of the modulus in bits; longer ones would only be slower.
FUZZ(rsa_block, const uint8_t* data, size_t size) {
  if (size < 2) return;
  const uint32_t bits = uint32_t(data[0] << 8 | data[1]) % 2100;
  const uint8_t hash[64] = {};
  LogNull log;
  bool flag;
  DataBuffer out, again;
  for (const int hashId : {kHashSha1, kHashSha512, kHashMd5, kHashSha256}) {
    oaep_decode(data + 2, size - 2, nullptr, 0, bits, hashId, kHashSha1, out, log);
    pss_decode(hash, hashDigestLength(hashId), data + 2, size - 2, hashId, kHashSha1, bits, flag, log);
  }
  Pkcs1_5_decode(data + 2, size - 2, 2, bits, out, flag, log);
  out.clear();
  if (Pkcs1_5_decode(data + 2, size - 2, 1, bits, out, flag, log)) {  // there is one form of this padding only
    const std::string_view block(reinterpret_cast<const char*>(data + 2), size - 2);
    if (!Pkcs1_5_encode(out.getData(), out.getSize(), 1, bits, again, log) || !again.view().ends_with(block)) abort();
  }
  int hashId;
  Rsa2::readDigestInfo(out, hashId, again);
}
