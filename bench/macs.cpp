// HMAC, Poly1305 and password hashes beside OpenSSL and the system's crypt().
#include <vector>

#include "bench.h"
#include "core/log/log_base.h"
#include "crypto/cipher/poly1305.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/password/bcrypt.h"
#include "crypto/password/pbkdf2.h"

using namespace tolvane;

// Times HMAC, Poly1305, PBKDF2 and bcrypt against OpenSSL and the system's crypt(), whose
// functions bench::peer fetches by name before any timing starts. Both sides of a pair get the
// same key, message and salt. Nearly all results go to the one out buffer, which has to hold the
// longest derived key, 200 bytes.
int main() {
  constexpr char kCrypto[] = "libcrypto.so.3";
  auto* fetch = bench::peer<const void*(void*, const char*, const char*)>(kCrypto, "EVP_MD_fetch");
  auto* hmac = bench::peer<uint8_t*(const void*, const void*, int, const uint8_t*, size_t, uint8_t*, unsigned*)>(
      kCrypto, "HMAC");
  auto* derive = bench::peer<int(const char*, int, const uint8_t*, int, int, const void*, int, uint8_t*)>(
      kCrypto, "PKCS5_PBKDF2_HMAC");
  auto* macFetch = bench::peer<void*(void*, const char*, const char*)>(kCrypto, "EVP_MAC_fetch");
  auto* macNew = bench::peer<void*(void*)>(kCrypto, "EVP_MAC_CTX_new");
  auto* macInit = bench::peer<int(void*, const uint8_t*, size_t, const void*)>(kCrypto, "EVP_MAC_init");
  auto* macUpdate = bench::peer<int(void*, const uint8_t*, size_t)>(kCrypto, "EVP_MAC_update");
  auto* macFinal = bench::peer<int(void*, uint8_t*, size_t*, size_t)>(kCrypto, "EVP_MAC_final");
  auto* crypt = bench::peer<char*(const char*, const char*)>("libcrypt.so.1", "crypt");

  std::vector<uint8_t> data(16384, 'x');
  const std::vector<uint8_t> key(32, 'k');
  uint8_t out[256];
  char label[64];
  const struct {
    const char* name;
    int id;
  } rows[] = {{"MD5", kHashMd5}, {"SHA1", kHashSha1}, {"SHA256", kHashSha256}, {"SHA512", kHashSha512}};

  for (const auto& [name, id] : rows) {
    constexpr size_t size = 40;
    const void* type = fetch(nullptr, name, nullptr);
    snprintf(label, sizeof label, "HMAC-%s, %zu bytes / OpenSSL", name, size);
    bench::compare(
        label, 0, [&] { Hmac::doHMAC(data.data(), size, key.data(), 32, id, out), bench::keep(out); },
        [&] { hmac(type, key.data(), 32, data.data(), size, out, nullptr), bench::keep(out); });
  }

  // One context serves all turns, so its creation stays outside the timing.
  void* poly = macNew(macFetch(nullptr, "POLY1305", nullptr));
  for (size_t size : {size_t(40), data.size()}) {
    snprintf(label, sizeof label, "Poly1305, %zu bytes / OpenSSL", size);
    bench::compare(
        label, size < 64 ? 0 : double(size), [&] { poly1305Mac(key.data(), data.data(), size, out), bench::keep(out); },
        [&] {
          size_t length;
          // Sets the key and starts a new message. It can't be left out of the turn, as macFinal
          // has ended the message before.
          macInit(poly, key.data(), 32, nullptr);
          macUpdate(poly, data.data(), size);
          macFinal(poly, out, &length, 16);
        });
  }

  // 1000 rounds. A key of one digest is a single chain of 2000 compressions; the digests of a longer key run side by
  // side.
  for (const auto& [name, id] : rows)
    for (size_t size : {size_t(16), size_t(200)}) {
      // A key of 16 bytes is at most one digest of any of these hashes. One of 200 takes several
      // blocks: 13 with MD5, whose digest has 16 bytes, and 4 with SHA-512.
      const void* type = fetch(nullptr, name, nullptr);
      snprintf(label, sizeof label, "PBKDF2-%s, %zu bytes / OpenSSL", name, size);
      bench::compare(
          label, 0, [&] { pbkdf2(id, "password", 8, "saltsalt", 8, 1000, out, size); },
          [&] { derive("password", 8, reinterpret_cast<const uint8_t*>("saltsalt"), 8, 1000, type, int(size), out); });
    }

  // Holds the cost as well as the 22 salt characters: 08 stands for 2^8 = 256 rounds of key setup,
  // so both sides do the same work.
  const char* const salt = "$2b$08$abcdefghijklmnopqrstuu";
  LogNull log;
  StringBuffer hash;
  // Takes 20 turns, as each hash is slow by design.
  bench::compare(
      "bcrypt, cost 8 / libxcrypt", 0, [&] { _qxBcrypt().bcryptHash("pw", salt, hash, log); },
      [&] { bench::keep(crypt("pw", salt)); }, 20);
}
