// RSA beside OpenSSL: signatures, their checks, and new keys. Where the processor has the 52-bit multiply-add
// instructions (IFMA), both sides are also measured without them.
#include "crypto/rsa/rsa.h"

#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "bench.h"
#include "core/bytes/cpu.h"
#include "core/log/log_base.h"

using namespace tolvane;

// Times RSA at 2048, 3072 and 4096 bits, each library with a key of its own. main calls measure
// once, or twice where IFMA is present: first in a child process with the instructions masked,
// then in the parent. Within measure the order matters, since the checks use the signatures that
// the signing has left behind. OpenSSL's types are only declared, because their pointers are just
// handed on.
struct EVP_PKEY;
struct EVP_PKEY_CTX;

// The note goes into the printed names. An empty one also marks the ordinary run, the only one
// that times new keys.
static void measure(const char* note) {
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
  for (const size_t bits : {2048, 3072, 4096}) {
    rsa_key key;
    DataBuffer signature;
    Rsa2::generateKey(uint32_t(bits / 8), 65537, key, log);
    // The size is a variadic argument, which OpenSSL reads as a size_t, so bits must keep that
    // type.
    EVP_PKEY* theirKey = makeKey(nullptr, nullptr, "RSA", bits);
    // A context is set up for one operation at a time, so signing and checking need one each.
    EVP_PKEY_CTX *signer = newContext(theirKey, nullptr), *verifier = newContext(theirKey, nullptr);
    initSign(signer);
    initVerify(verifier);
    // Enough for the longest signature: 4096 / 8 = 512 bytes.
    uint8_t theirs[512];
    size_t size = sizeof theirs;
    const auto name = [&](const char* what) { return "RSA-" + std::to_string(bits) + what + note + " / OpenSSL"; };

    // EVP_PKEY_sign takes the room in size and leaves the length there, 256 for 2048 bits. It is
    // set back to 512 before each call, and the last length serves the check below.
    bench::compare(
        name(" sign").c_str(), 0, [&] { Rsa2::signSslSig(data, sizeof data, key, signature, log); },
        [&] { sign(signer, theirs, &(size = sizeof theirs), data, sizeof data); });
    bool verified;
    bench::compare(
        name(" check").c_str(), 0,
        [&] { Rsa2::verifySslSig(signature.getData(), signature.getSize(), data, sizeof data, verified, key, log); },
        [&] { verify(verifier, theirs, size, data, sizeof data); });
    if (bits > 2048 || *note) continue;
    // The search for primes takes a random time, so that the best of several turns would mean nothing.
    bench::compare(
        name(" 20 keys").c_str(), 0,
        [&] {
          for (int i = 0; i < 20; ++i) Rsa2::generateKey(uint32_t(bits / 8), 65537, key, log);
        },
        [&] {
          for (int i = 0; i < 20; ++i) freeKey(makeKey(nullptr, nullptr, "RSA", bits));
        },
        1);
  }
}

int main() {
  if (cpuHas(kCpuAvx512Ifma)) {
    if (fork() == 0) {  // OpenSSL reads the variable only once, when it is loaded
      // Must live until measure returns; it clears the one bit on our side.
      const CpuMask mask(~uint32_t(kCpuAvx512Ifma));
      // Set before measure loads the library, and only in the child, so the parent's run is not
      // affected. 0x200000 is bit 21, which the ~ clears.
      setenv("OPENSSL_ia32cap", ":~0x200000", 1);
      measure(" no IFMA");
      return 0;
    }
    // Lets the child finish first, so that the two runs do not disturb each other's times.
    wait(nullptr);
  }
  measure("");
}
