// Looks for branches and memory accesses that depend on a secret. Valgrind follows bytes that are marked as undefined:
// with private keys marked so, each such place is reported. It knows neither AVX-512 nor the SHA
// instructions, so those paths aren't covered.
#include "constant_time.h"

#include <stdlib.h>
#include <string.h>

#include <string>

#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "crypto/cipher/factory.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/dsa/dsa.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/password/pbkdf2.h"
#include "crypto/random/prng.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"

using namespace tolvane;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

static void hide(const mp_int& number, size_t first, size_t count) {
  VALGRIND_MAKE_MEM_UNDEFINED(number.limbs() + first, count * sizeof(Limb));
}

static void hide(const mp_int& number) { hide(number, 0, number.limbCount()); }

// From here on every random byte counts as a secret, and so do all nonces and exponents.
static void hideRandomNumbers() {
  uint8_t entropy[32] = {};
  VALGRIND_MAKE_MEM_UNDEFINED(entropy, sizeof entropy);
  seedGlobalRandom(entropy, sizeof entropy);
  uint32_t drawn = globalRandomUint32(), undefinedBits = 0;
  VALGRIND_GET_VBITS(&drawn, &undefinedBits, sizeof drawn);
  EXPECT_EQ(~0u, undefinedBits);
}

static constexpr uint8_t kHash[32] = {1, 2, 3};

// All that a holder of a private key does with it.
static void useRsaKey() {
  LogNull log;
  rsa_key key;
  ASSERT_TRUE(Rsa2::generateKey(128, 65537, key, log));
  DataBuffer cipher, plain;
  const uint8_t secret[48] = {1}, fallback[48] = {2};
  Rsa2::encrypt(secret, sizeof secret, nullptr, 0, 1, 1, Rsa2::kPkcs1, key, 0, true, cipher, log);
  for (const mp_int* number : {&key.d, &key.dP, &key.dQ, &key.qInv}) hide(*number);
  // That a prime is odd and how many bits it has is no secret.
  for (const mp_int* number : {&key.p, &key.q}) hide(*number, 1, number->limbCount() - 2);

  EXPECT_TRUE(Rsa2::signSslSig(kHash, sizeof kHash, key, plain, log));
  uint8_t premaster[48];
  Rsa2::decryptPremaster(key, cipher, fallback, premaster);
  VALGRIND_MAKE_MEM_DEFINED(premaster, sizeof premaster);
  EXPECT_EQ(0, memcmp(secret, premaster, sizeof secret));
  cipher.getData()[9] ^= 1;
  for (const int padding : {Rsa2::kPkcs1, Rsa2::kOaep}) {
    EXPECT_FALSE(
        Rsa2::decrypt(cipher.getData(), cipher.getSize(), nullptr, 0, 1, 1, padding, false, key, 1, true, plain, log));
  }
}

static void useDsaKey(dsa_key& key) {
  LogNull log;
  DataBuffer signature;
  hide(key.x);
  EXPECT_TRUE(key.computePublicValue(log));
  EXPECT_TRUE(dsaSignHashDer(kHash, sizeof kHash, key, signature, log));
}

static void useDiffieHellman() {
  LogNull log;
  TolvaneDh dh;
  dh.use_known_prime(2);
  for (const int bits : {160, 1022, 2048}) EXPECT_TRUE(dh.create_E(bits, log) && dh.find_K(dh.m_E));
}

static void useCurveKey(const char* curve) {
  LogNull log;
  _qxEccKey key;
  _qxPrngR250 prng;
  DataBuffer out;
  ASSERT_TRUE(key.generateNewKey2_ecc(curve, std::string(46, '7').c_str(), "hex", log));
  hide(key.m_k);
  EXPECT_TRUE(key.eccSignHash(kHash, sizeof kHash, prng, true, out, log));
  EXPECT_TRUE(key.sharedSecret(key, out, log));
}

static void useCurve25519() {
  uint8_t key[64] = {3}, peer[32] = {9}, out[64];
  VALGRIND_MAKE_MEM_UNDEFINED(key, 32);
  x25519PublicKey(key, out);
  x25519SharedSecret(key, peer, out);
  ed25519PublicKey(key, key + 32);
  ed25519Sign("text", 4, key, out);
}

// Secret are the key and the text. The older ciphers look up tables by both, and are left out.
static void useCipherKey(int id, uint32_t mode, int keyBits) {
  LogNull log;
  const auto cipher = createNewCrypt(id);
  _qxSymSettings settings;
  DataBuffer text, encrypted;
  settings.m_cipherMode = mode;
  settings.m_keyLength = keyBits;
  settings.setIVBytes(kHash, 12);
  appendGlobalRandomBytes(size_t(keyBits / 8), settings.m_secretKey);
  appendGlobalRandomBytes(2501, text);
  EXPECT_TRUE(cipher->encryptAll(settings, text, encrypted, log));
  // Padding and tags are judged at the end of a message: the blocks alone are decrypted.
  _qxCryptContext context;
  if (mode == kModeCbc) {
    EXPECT_TRUE(cipher->decryptSegment(&context, settings, encrypted.getData(), encrypted.getSize(), text, log));
  }
}

static void useSymmetricKeys() {
  for (const int keyBits : {128, 192, 256}) {
    for (const uint32_t mode : {kModeCbc, kModeCtr, kModeGcm}) useCipherKey(kCipherAes, mode, keyBits);
  }
  useCipherKey(kCipherChaCha, kModeAead, 256);
  uint8_t password[21], key[200];
  fillGlobalRandomBytes(sizeof password, password);
  for (const int hash : {kHashMd5, kHashSha1, kHashSha256, kHashSha512}) {
    for (const size_t size : {size_t(16), sizeof key}) pbkdf2(hash, password, sizeof password, "salt", 4, 3, key, size);
  }
}

static void usePrivateKeys() {
  useRsaKey();
  LogNull log;
  dsa_key dsa;
  ASSERT_TRUE(dsaMakeKey(20, 64, dsa, log));
  hideRandomNumbers();
  useDsaKey(dsa);
  useDiffieHellman();
  for (const char* curve : {"secp192r1", "secp256r1", "secp384r1", "secp521r1", "secp256k1"}) useCurveKey(curve);
  useCurve25519();
  useSymmetricKeys();
}

TEST(ConstantTime, DISABLED_PortablePath) {
  const CpuMask mask(0);
  usePrivateKeys();
}

TEST(ConstantTime, DISABLED_AdxPath) {
  detail::cpuFlags |= kCpuBmi2 | kCpuAdx;  // Valgrind knows the instructions but hides the flag
  usePrivateKeys();
}

TEST(ConstantTime, DISABLED_DecisionBySecret) {
  volatile Limb secret = 1;
  VALGRIND_MAKE_MEM_UNDEFINED(const_cast<Limb*>(&secret), sizeof secret);
  if (secret) printf("secret\n");
}

TEST(ConstantTime, PrivateKeysShowNeitherInBranchesNorInAddresses) {
  EXPECT_FALSE(isClean("ConstantTime.DISABLED_DecisionBySecret"));
  EXPECT_TRUE(isClean("ConstantTime.DISABLED_PortablePath"));
  if (!cpuHas(kCpuBmi2 | kCpuAdx)) return;
  EXPECT_TRUE(isClean("ConstantTime.DISABLED_AdxPath"));
}

#endif
