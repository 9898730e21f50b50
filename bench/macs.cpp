// HMAC, Poly1305 and password hashes beside OpenSSL and the system's crypt().
#include <vector>

#include "bench.h"
#include "crypto/cipher/blowfish_core.h"
#include "crypto/cipher/poly1305.h"
#include "crypto/hash/hmac.h"
#include "crypto/password/pbkdf2.h"

using namespace tolvane;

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

  std::vector<uint8_t> data(1 << 20, 'x');
  const std::vector<uint8_t> key(32, 'k');
  uint8_t out[256];
  char label[64];
  const struct {
    const char* name;
    int id;
  } rows[] = {{"md5", 5}, {"sha1", 1}, {"sha256", 7}, {"sha512", 3}};

  for (const auto& [name, id] : rows)
    for (size_t size : {size_t(40), size_t(1000)}) {
      const void* type = fetch(nullptr, name, nullptr);
      snprintf(label, sizeof label, "hmac-%s, %zu bytes", name, size);
      bench::compare(
          label, 0, [&] { Hmac::doHMAC(data.data(), size, key.data(), 32, id, out), bench::keep(out); },
          [&] { hmac(type, key.data(), 32, data.data(), size, out, nullptr), bench::keep(out); });
    }

  void* poly = macNew(macFetch(nullptr, "POLY1305", nullptr));
  for (size_t size : {size_t(40), size_t(1000), size_t(16000), data.size()}) {
    snprintf(label, sizeof label, "poly1305, %zu bytes", size);
    bench::compare(
        label, size < 64 ? 0 : double(size), [&] { poly1305Mac(key.data(), data.data(), size, out), bench::keep(out); },
        [&] {
          size_t length;
          macInit(poly, key.data(), 32, nullptr);
          macUpdate(poly, data.data(), size);
          macFinal(poly, out, &length, 16);
        });
  }

  for (const auto& [name, id] : rows)
    for (size_t size : {size_t(16), size_t(66), size_t(200)}) {
      const void* type = fetch(nullptr, name, nullptr);
      snprintf(label, sizeof label, "pbkdf2 %s, 1000 rounds, %zu bytes", name, size);
      bench::compare(
          label, 0, [&] { pbkdf2(id, "password", 8, "saltsalt", 8, 1000, out, size); },
          [&] { derive("password", 8, reinterpret_cast<const uint8_t*>("saltsalt"), 8, 1000, type, int(size), out); });
    }

  // The rounds are all that counts: twice the key schedule, 2^cost times.
  BlowfishCore blowfish;
  blowfish.reset();
  bench::compare(
      "bcrypt, cost 8", 0,
      [&] {
        for (int i = 0; i < 256; i++) blowfish.expand(key.data(), 3), blowfish.expand(key.data(), 16);
      },
      [&] { bench::keep(crypt("pw", "$2b$08$abcdefghijklmnopqrstuu")); }, 20);
}
