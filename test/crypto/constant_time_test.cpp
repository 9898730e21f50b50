// Looks for branches and memory accesses that depend on a secret. Valgrind follows bytes that are marked as undefined:
// with private keys marked so, each such place is reported. It knows no AVX-512, so that path isn't covered.
#include <gtest/gtest.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>
#include <valgrind/memcheck.h>

#include <string>

#include "core/cpu.h"
#include "core/log_base.h"
#include "crypto/curve25519.h"
#include "crypto/ec_engine.h"
#include "crypto/rsa.h"

using namespace tolvane;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// Runs one of the disabled tests below under Valgrind. True when nothing was reported.
static bool isClean(const char* test) {
  char self[4096] = {};
  if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) return false;
  const std::string command = std::string("valgrind -q --error-exitcode=9 --suppressions=" TEST_DATA) +
                              "/crypto/constant_time.supp '" + self +
                              "' --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=" + test + " 2>&1";
  FILE* output = popen(command.c_str(), "r");
  std::string text;
  char line[1000];
  while (fgets(line, sizeof line, output)) text += line;
  const int status = pclose(output);
  EXPECT_TRUE(WIFEXITED(status) && (WEXITSTATUS(status) == 0 || WEXITSTATUS(status) == 9)) << text;
  if (status) printf("%s", text.substr(0, 3000).c_str());
  return status == 0;
}

static void hide(const mp_int& number, size_t first, size_t count) {
  VALGRIND_MAKE_MEM_UNDEFINED(number.limbs() + first, count * sizeof(Limb));
}

// All that a holder of a private key does with it.
static void useRsaKey() {
  LogNull log;
  rsa_key key;
  ASSERT_TRUE(Rsa2::generateKey(128, 65537, key, log));
  DataBuffer cipher, plain;
  const uint8_t secret[48] = {1}, fallback[48] = {2};
  Rsa2::encrypt(secret, sizeof secret, nullptr, 0, 1, 1, Rsa2::kPkcs1, key, 0, true, cipher, log);
  for (const mp_int* number : {&key.d, &key.dP, &key.dQ, &key.qInv}) hide(*number, 0, number->limbCount());
  // That a prime is odd and how many bits it has is no secret.
  for (const mp_int* number : {&key.p, &key.q}) hide(*number, 1, number->limbCount() - 2);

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

static void useCurveKeys() {
  for (const CurveParameters* curve : {&kSecp192r1, &kSecp256r1, &kSecp384r1, &kSecp521r1, &kSecp256k1}) {
    const EcEngine& engine = EcEngine::of(*curve);
    const EcCoordinates point = engine.multiplyBase({{5}});
    EcNumber secret = point.y;
    VALGRIND_MAKE_MEM_UNDEFINED(&secret, sizeof secret);
    engine.multiply(secret, point);
    engine.signatureS(secret, engine.signatureR(secret), secret, point.x);
  }
  uint8_t key[64] = {3}, peer[32] = {9}, out[64];
  VALGRIND_MAKE_MEM_UNDEFINED(key, 32);
  x25519PublicKey(key, out);
  x25519SharedSecret(key, peer, out);
  ed25519PublicKey(key, key + 32);
  ed25519Sign("text", 4, key, out);
}

static void usePrivateKeys() {
  useRsaKey();
  useCurveKeys();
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
  EXPECT_TRUE(!cpuHas(kCpuBmi2 | kCpuAdx) || isClean("ConstantTime.DISABLED_AdxPath"));
}

#endif
