// RSA beside OpenSSL: signatures, their checks, and new keys. "bench_rsa noifma" takes the 52-bit multiply-add
// instructions away from both.
#include "crypto/rsa.h"

#include <string.h>

#include "bench.h"
#include "core/cpu.h"
#include "core/log_base.h"

using namespace tolvane;

struct EVP_PKEY;
struct EVP_PKEY_CTX;

int main(int argc, char** argv) {
  const bool withIfma = argc < 2 || strcmp(argv[1], "noifma") != 0;
  const CpuMask mask(withIfma ? ~0u : ~uint32_t(kCpuAvx512Ifma));
  if (!withIfma) setenv("OPENSSL_ia32cap", ":~0x200000", 1);  // read when the library is loaded

  const char* const lib = "libcrypto.so.3";
  const auto makeKey = bench::peer<EVP_PKEY*(void*, const char*, const char*, ...)>(lib, "EVP_PKEY_Q_keygen");
  const auto freeKey = bench::peer<void(EVP_PKEY*)>(lib, "EVP_PKEY_free");
  const auto newContext = bench::peer<EVP_PKEY_CTX*(EVP_PKEY*, void*)>(lib, "EVP_PKEY_CTX_new");
  const auto initSign = bench::peer<int(EVP_PKEY_CTX*)>(lib, "EVP_PKEY_sign_init");
  const auto initVerify = bench::peer<int(EVP_PKEY_CTX*)>(lib, "EVP_PKEY_verify_init");
  const auto sign = bench::peer<int(EVP_PKEY_CTX*, uint8_t*, size_t*, const uint8_t*, size_t)>(lib, "EVP_PKEY_sign");
  const auto verify =
      bench::peer<int(EVP_PKEY_CTX*, const uint8_t*, size_t, const uint8_t*, size_t)>(lib, "EVP_PKEY_verify");

  LogNull log;
  const uint8_t data[36] = {1, 2, 3};
  for (const size_t bits : {size_t(1024), size_t(2048), size_t(3072), size_t(4096)}) {
    rsa_key key;
    DataBuffer signature;
    Rsa2::generateKey(uint32_t(bits / 8), 65537, key, log);
    EVP_PKEY* theirKey = makeKey(nullptr, nullptr, "RSA", bits);
    EVP_PKEY_CTX *signer = newContext(theirKey, nullptr), *verifier = newContext(theirKey, nullptr);
    initSign(signer);
    initVerify(verifier);
    uint8_t theirs[512];
    size_t size = sizeof theirs;
    char name[64];

    snprintf(name, sizeof name, "RSA-%zu signature", bits);
    bench::compare(
        name, 0, [&] { Rsa2::signSslSig(data, sizeof data, key, signature, log); },
        [&] { sign(signer, theirs, &(size = sizeof theirs), data, sizeof data); });
    snprintf(name, sizeof name, "RSA-%zu check", bits);
    bool verified;
    bench::compare(
        name, 0,
        [&] { Rsa2::verifySslSig(signature.getData(), signature.getSize(), data, sizeof data, verified, key, log); },
        [&] { verify(verifier, theirs, size, data, sizeof data); });
    if (bits > 2048) continue;
    snprintf(name, sizeof name, "RSA-%zu new key", bits);
    bench::compare(
        name, 0,
        [&] {
          for (int i = 0; i < 20; ++i) Rsa2::generateKey(uint32_t(bits / 8), 65537, key, log);
        },
        [&] {
          for (int i = 0; i < 20; ++i) freeKey(makeKey(nullptr, nullptr, "RSA", bits));
        },
        2);
  }
}
