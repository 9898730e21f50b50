// Keys and signatures of elliptic curves and DSA, and whatever a peer can make us compute with them.
#include <cstdlib>
#include <numeric>

#include "core/log/log_base.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dsa/dsa.h"
#include "crypto/random/prng.h"
#include "fuzz.h"

using namespace tolvane;

static const uint8_t kHash[32] = {1};

// A key as DER; the same bytes serve as a signature.
FUZZ(ecc_key, const uint8_t* data, size_t size) {
  LogNull log;
  DataBuffer der, out;
  _qxEccKey key;
  bool valid;
  der.append(data, size);
  mp_int r, s;
  _qxEccKey::unpackDsaSig(data, size, r, s, log);
  if (!key.loadEccDer(der, log)) return;
  key.toPublicKeyDer(out, log);
  // The arithmetic takes a thousand times as long as the parser, and takes the same path for most keys.
  if (std::accumulate(data, data + size, 0u) % 16) return;
  key.sharedSecret(key, out, log);
  key.eccVerifyHash(data + size / 2, size - size / 2, kHash, sizeof kHash, valid, log);
  _qxPrngR250 prng;
  if (!key.isPrivate() || !key.genPubKey(log)) return;
  if (!key.eccSignHash(kHash, sizeof kHash, prng, false, out, log)) abort();
  if (!key.eccVerifyHash(out.getData(), out.getSize(), kHash, sizeof kHash, valid, log) || !valid) abort();
}

FUZZ(dsa_key, const uint8_t* data, size_t size) {
  LogNull log;
  DataBuffer signature;
  dsa_key key;
  bool valid;
  const DecodedAsn node({reinterpret_cast<const char*>(data), size}, log);
  if (node && !key.loadDsaPkcs1Asn(*node, log)) key.loadDsaPkcs8Asn(*node, log);
  dssVerifySig(key, data, size, true, kHash, sizeof kHash, log);
  if (!dsaSignHashDer(kHash, sizeof kHash, key, signature, log)) return;
  verifyDsaSigAsn(signature.getData(), signature.getSize(), kHash, sizeof kHash, key, valid, log);
}

// A signature, a public key and a message.
FUZZ(curve25519, const uint8_t* data, size_t size) {
  if (size < 96) return;
  ed25519Verify(data + 96, size - 96, data, data + 64);
  uint8_t publicA[32], publicB[32], secretA[32], secretB[32];
  x25519PublicKey(data, publicA);
  x25519PublicKey(data + 32, publicB);
  x25519SharedSecret(data, publicB, secretA);
  x25519SharedSecret(data + 32, publicA, secretB);
  if (memcmp(secretA, secretB, sizeof secretA) != 0) abort();
}
