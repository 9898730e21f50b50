// Elliptic curves, DSA and Diffie-Hellman beside OpenSSL, which keeps its contexts from call to call. ECDSA also beside
// AWS-LC, where "npm install --no-save aws-crt" has brought it.
#include <string>

#include "bench.h"
#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/dsa/dsa.h"
#include "crypto/random/prng.h"

using namespace tolvane;

// That library is a module for Node.js, and calls this when it is loaded.
extern "C" [[gnu::visibility("default")]] void napi_module_register(void*) {}

namespace {

// For setup calls: it looks the function up each time and takes its type from the arguments as
// passed. They must therefore have types that the library expects, such as long for a length.
template <class Result = int, class... Arguments>
Result openssl(const char* name, Arguments... arguments) {
  return bench::peer<Result(Arguments...)>("libcrypto.so.3", name)(arguments...);
}
// For timed calls: the lookup is done once, outside the timing.
template <class Function>
Function* function(const char* name) {
  return bench::peer<Function>("libcrypto.so.3", name);
}

void* newContext(void* key, const char* init) {
  void* context = openssl<void*>("EVP_PKEY_CTX_new", key, nullptr);
  openssl(init, context);
  return context;
}

// Makes a key of the type through OpenSSL. The group stays null for types with fixed parameters,
// such as X25519.
void* generate(const char* type, const char* group) {
  void *context = openssl<void*>("EVP_PKEY_CTX_new_from_name", nullptr, type, nullptr), *key = nullptr;
  openssl("EVP_PKEY_keygen_init", context);
  if (group) openssl("EVP_PKEY_CTX_set_group_name", context, group);
  openssl("EVP_PKEY_generate", context, &key);
  return key;
}

LogNull noLog;
const uint8_t hash[32] = {1, 2, 3};
// Shared by the rows: a signing row leaves its last signature and size here, and the checking row
// after it reads them.
uint8_t theirs[1024];
size_t size;

// Some nonces are thrown away: only many signatures together show the real time, and the best of many turns would be a
// lucky one.
auto many(auto one) {
  // The copy of one must live in the returned lambda, as the parameter is gone by the time it
  // runs.
  return [one] {
    for (int i = 0; i < 500; ++i) one();
  };
}

void compareSignatures(const std::string& name, void* key, auto ourSign, auto ourCheck) {
  void *signer = newContext(key, "EVP_PKEY_sign_init"), *verifier = newContext(key, "EVP_PKEY_verify_init");
  const auto sign = function<int(void*, uint8_t*, size_t*, const uint8_t*, size_t)>("EVP_PKEY_sign");
  const auto verify = function<int(void*, const uint8_t*, size_t, const uint8_t*, size_t)>("EVP_PKEY_verify");
  // OpenSSL reads the capacity from size and writes the length back. DER signatures vary in
  // length, so without the reset a short one would leave too little room for the next.
  bench::compare((name + " 500 signatures / OpenSSL").c_str(), 0, many(ourSign),
                 many([&] { sign(signer, theirs, &(size = sizeof theirs), hash, sizeof hash); }), 20);
  bench::compare((name + " check / OpenSSL").c_str(), 0, ourCheck,
                 [&] { verify(verifier, theirs, size, hash, sizeof hash); });
}

// OpenSSL derives from two fresh keys of the same group, taking only the public half of the
// second.
void compareSecrets(const std::string& name, const char* type, const char* group, auto ours) {
  void* context = newContext(generate(type, group), "EVP_PKEY_derive_init");
  openssl("EVP_PKEY_derive_set_peer", context, generate(type, group));
  const auto derive = function<int(void*, uint8_t*, size_t*)>("EVP_PKEY_derive");
  bench::compare((name + " secret / OpenSSL").c_str(), 0, ours,
                 [&] { derive(context, theirs, &(size = sizeof theirs)); });
}

// What AWS-LC offers through the library around it.
void compareWithAwsLc(const std::string& name, int curve, auto ourKey, auto ourSign, auto ourCheck) {
  // Bytes and Buffer are passed to the library by pointer, so the order and types of their fields
  // must match its own structures.
  struct Bytes {
    size_t size;
    const uint8_t* data;
  };
  struct Buffer {
    size_t size;
    uint8_t* data;
    size_t capacity;
    void* allocator;
  };
  // Lazy binding is needed because the module refers to functions of Node.js that this program
  // lacks. The path is relative, so the bench has to start in the directory that holds
  // node_modules.
  void* library = dlopen("node_modules/aws-crt/dist/bin/linux-x64-glibc/aws-crt-nodejs.node", RTLD_LAZY);
  if (!library) return;
  const auto find = [&]<class Function>(Function*& function, const char* symbol) {
    function = reinterpret_cast<Function*>(dlsym(library, symbol));
  };
  void* (*allocator)();
  void (*start)(void*), (*release)(void*);
  void* (*generate)(void*, int);
  int (*sign)(void*, const Bytes*, Buffer*), (*verify)(void*, const Bytes*, const Bytes*);
  find(allocator, "aws_default_allocator");
  find(start, "aws_cal_library_init");
  find(generate, "aws_ecc_key_pair_new_generate_random");
  find(release, "aws_ecc_key_pair_release");
  find(sign, "aws_ecc_key_pair_sign_message");
  find(verify, "aws_ecc_key_pair_verify_signature");
  start(allocator());
  void* key = generate(allocator(), curve);
  const Bytes message{sizeof hash, hash};
  Buffer signature{0, theirs, sizeof theirs, nullptr};
  bench::compare((name + " new key / AWS-LC").c_str(), 0, ourKey, [&] { release(generate(allocator(), curve)); });
  bench::compare((name + " 500 signatures / AWS-LC").c_str(), 0, many(ourSign), many([&] {
                   // Each signature starts in an empty buffer, and the size of the last one
                   // remains for the check.
                   signature.size = 0;
                   sign(key, &message, &signature);
                 }),
                 20);
  // Copies the size, so it has to stand after the signing row.
  const Bytes signed_{signature.size, theirs};
  bench::compare((name + " check / AWS-LC").c_str(), 0, ourCheck, [&] { verify(key, &message, &signed_); });
}

void namedCurve(const char* curve, const char* processor = "") {
  _qxPrngR250 prng;
  _qxEccKey key, peer;
  DataBuffer out;
  bool valid;
  key.generateNewKey_ecc(curve, prng, noLog);
  peer.generateNewKey_ecc(curve, prng, noLog);
  const std::string name = std::string(curve) + processor;
  // out carries the signature from sign to check. sharedSecret overwrites it in between, but
  // compareWithAwsLc signs again before it checks.
  const auto sign = [&] { key.eccSignHash(hash, sizeof hash, prng, true, out, noLog); };
  const auto check = [&] { key.eccVerifyHash(out.getData(), out.getSize(), hash, sizeof hash, valid, noLog); };
  compareSignatures(name, generate("EC", curve), sign, check);
  compareSecrets(name, "EC", curve, [&] { key.sharedSecret(peer, out, noLog); });
  const std::string_view plain(curve);
  if (plain != "P-256" && plain != "P-384") return;
  _qxEccKey fresh;
  compareWithAwsLc(
      name, plain == "P-384", [&] { fresh.generateNewKey_ecc(curve, prng, noLog); }, sign, check);
}

void curve25519(const std::string& processor = "") {
  uint8_t key[64] = {1}, out[64];
  // The first half of key is the private key, the second the public one. X25519 takes any 32 bytes
  // as a point, so it gets the same halves.
  ed25519PublicKey(key, key + 32);
  compareSecrets("X25519" + processor, "X25519", nullptr, [&] { x25519SharedSecret(key, key + 32, out); });
  void *theirKey = generate("ED25519", nullptr), *signer = openssl<void*>("EVP_MD_CTX_new"),
       *verifier = openssl<void*>("EVP_MD_CTX_new");
  // Ed25519 hashes for itself, so no digest is named.
  openssl("EVP_DigestSignInit", signer, nullptr, nullptr, nullptr, theirKey);
  openssl("EVP_DigestVerifyInit", verifier, nullptr, nullptr, nullptr, theirKey);
  const auto sign = function<int(void*, uint8_t*, size_t*, const uint8_t*, size_t)>("EVP_DigestSign");
  const auto verify = function<int(void*, const uint8_t*, size_t, const uint8_t*, size_t)>("EVP_DigestVerify");
  bench::compare(("Ed25519 signature" + processor + " / OpenSSL").c_str(), 0,
                 [&] { ed25519Sign(hash, sizeof hash, key, out); },
                 [&] { sign(signer, theirs, &(size = sizeof theirs), hash, sizeof hash); });
  bench::compare(("Ed25519 check" + processor + " / OpenSSL").c_str(), 0,
                 [&] { ed25519Verify(hash, sizeof hash, out, key + 32); },
                 [&] { verify(verifier, theirs, size, hash, sizeof hash); });
}

void primeGroups() {
  dsa_key key;
  DataBuffer out;
  bool valid;
  dsaMakeKey(32, 256, key, noLog);
  // OpenSSL gets the same key by way of DER. It is read from out before the first signature
  // overwrites it.
  key.toDsaPkcs1PrivateKeyDer(out, noLog);
  const uint8_t* der = out.getData();
  compareSignatures(
      "DSA-2048", openssl<void*>("d2i_AutoPrivateKey", nullptr, &der, long(out.getSize())),
      [&] { dsaSignHashDer(hash, sizeof hash, key, out, noLog); },
      [&] { verifyDsaSigAsn(out.getData(), out.getSize(), hash, sizeof hash, key, valid, noLog); });
  TolvaneDh dh;
  dh.use_oakley_group(14);
  dh.create_E(224, noLog);
  // m_E, our own public value, serves as the other side's.
  compareSecrets("DH-2048", "DH", "modp_2048", [&] { dh.find_K(dh.m_E); });
}

}  // namespace

int main() {
  for (const char* curve : {"P-256", "P-384", "P-521", "secp256k1"}) namedCurve(curve);
  curve25519();
  primeGroups();
  // Lives until main ends, so the full rows come first. It concerns our side only: OpenSSL's
  // variable is not set here.
  const CpuMask withoutLanes(~kCpuAvx512Ifma);
  for (const char* curve : {"P-256", "P-384"}) namedCurve(curve, " no IFMA");
  curve25519(" no IFMA");
}
