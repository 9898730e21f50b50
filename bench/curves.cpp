// Elliptic curves, DSA and Diffie-Hellman beside OpenSSL, which keeps its contexts from call to call.
#include <string>

#include "bench.h"
#include "core/log/log_base.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/dsa/dsa.h"
#include "crypto/random/prng.h"

using namespace tolvane;

namespace {

template <class Result = int, class... Arguments>
Result openssl(const char* name, Arguments... arguments) {
  return bench::peer<Result(Arguments...)>("libcrypto.so.3", name)(arguments...);
}
template <class Function>
Function* function(const char* name) {
  return bench::peer<Function>("libcrypto.so.3", name);
}

void* newContext(void* key, const char* init) {
  void* context = openssl<void*>("EVP_PKEY_CTX_new", key, nullptr);
  openssl(init, context);
  return context;
}

void* generate(const char* type, const char* group) {
  void *context = openssl<void*>("EVP_PKEY_CTX_new_from_name", nullptr, type, nullptr), *key = nullptr;
  openssl("EVP_PKEY_keygen_init", context);
  if (group) openssl("EVP_PKEY_CTX_set_group_name", context, group);
  openssl("EVP_PKEY_generate", context, &key);
  return key;
}

LogNull noLog;
const uint8_t hash[32] = {1, 2, 3};
uint8_t theirs[1024];
size_t size;

void compareSignatures(const std::string& name, void* key, auto ourSign, auto ourCheck) {
  void *signer = newContext(key, "EVP_PKEY_sign_init"), *verifier = newContext(key, "EVP_PKEY_verify_init");
  const auto sign = function<int(void*, uint8_t*, size_t*, const uint8_t*, size_t)>("EVP_PKEY_sign");
  const auto verify = function<int(void*, const uint8_t*, size_t, const uint8_t*, size_t)>("EVP_PKEY_verify");
  // Some nonces are thrown away: only many signatures together show the real time, and the best of many turns would
  // be a lucky one.
  const auto many = [](auto one) {
    return [one] {
      for (int i = 0; i < 500; ++i) one();
    };
  };
  bench::compare((name + " 500 signatures / OpenSSL").c_str(), 0, many(ourSign),
                 many([&] { sign(signer, theirs, &(size = sizeof theirs), hash, sizeof hash); }), 3);
  bench::compare((name + " check / OpenSSL").c_str(), 0, ourCheck,
                 [&] { verify(verifier, theirs, size, hash, sizeof hash); });
}

void compareSecrets(const std::string& name, const char* type, const char* group, auto ours) {
  void* context = newContext(generate(type, group), "EVP_PKEY_derive_init");
  openssl("EVP_PKEY_derive_set_peer", context, generate(type, group));
  const auto derive = function<int(void*, uint8_t*, size_t*)>("EVP_PKEY_derive");
  bench::compare((name + " secret / OpenSSL").c_str(), 0, ours,
                 [&] { derive(context, theirs, &(size = sizeof theirs)); });
}

void namedCurve(const char* curve) {
  _qxPrngR250 prng;
  _qxEccKey key, peer;
  DataBuffer out;
  bool valid;
  key.generateNewKey_ecc(curve, prng, noLog);
  peer.generateNewKey_ecc(curve, prng, noLog);
  compareSignatures(
      curve, generate("EC", curve), [&] { key.eccSignHash(hash, sizeof hash, prng, true, out, noLog); },
      [&] { key.eccVerifyHash(out.getData(), out.getSize(), hash, sizeof hash, valid, noLog); });
  compareSecrets(curve, "EC", curve, [&] { key.sharedSecret(peer, out, noLog); });
}

void curve25519() {
  uint8_t key[64] = {1}, out[64];
  ed25519PublicKey(key, key + 32);
  compareSecrets("X25519", "X25519", nullptr, [&] { x25519SharedSecret(key, key + 32, out); });
  void *theirKey = generate("ED25519", nullptr), *signer = openssl<void*>("EVP_MD_CTX_new"),
       *verifier = openssl<void*>("EVP_MD_CTX_new");
  openssl("EVP_DigestSignInit", signer, nullptr, nullptr, nullptr, theirKey);
  openssl("EVP_DigestVerifyInit", verifier, nullptr, nullptr, nullptr, theirKey);
  const auto sign = function<int(void*, uint8_t*, size_t*, const uint8_t*, size_t)>("EVP_DigestSign");
  const auto verify = function<int(void*, const uint8_t*, size_t, const uint8_t*, size_t)>("EVP_DigestVerify");
  bench::compare(
      "Ed25519 signature / OpenSSL", 0, [&] { ed25519Sign(hash, sizeof hash, key, out); },
      [&] { sign(signer, theirs, &(size = sizeof theirs), hash, sizeof hash); });
  bench::compare(
      "Ed25519 check / OpenSSL", 0, [&] { ed25519Verify(hash, sizeof hash, out, key + 32); },
      [&] { verify(verifier, theirs, size, hash, sizeof hash); });
}

void primeGroups() {
  dsa_key key;
  DataBuffer out;
  bool valid;
  dsaMakeKey(32, 256, key, noLog);
  key.toDsaPkcs1PrivateKeyDer(out, noLog);
  const uint8_t* der = out.getData();
  compareSignatures(
      "DSA-2048", openssl<void*>("d2i_AutoPrivateKey", nullptr, &der, long(out.getSize())),
      [&] { dsaSignHashDer(hash, sizeof hash, key, out, noLog); },
      [&] { verifyDsaSigAsn(out.getData(), out.getSize(), hash, sizeof hash, key, valid, noLog); });
  TolvaneDh dh;
  dh.use_oakley_group(14);
  dh.create_E(224, noLog);
  compareSecrets("DH-2048", "DH", "modp_2048", [&] { dh.find_K(dh.m_E); });
}

}  // namespace

int main() {
  for (const char* curve : {"P-256", "P-384", "P-521", "secp256k1"}) namedCurve(curve);
  curve25519();
  primeGroups();
}
