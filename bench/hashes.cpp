// Digests and checksums beside OpenSSL and zlib.
#include <vector>

#include "bench.h"
#include "core/checksum.h"
#include "crypto/hash/hash_engine.h"

using namespace tolvane;

int main() {
  constexpr char kCrypto[] = "libcrypto.so.3", kZlib[] = "libz.so.1";
  auto* digest = bench::peer<int(const void*, size_t, uint8_t*, unsigned*, const void*, void*)>(kCrypto, "EVP_Digest");
  auto* fetch = bench::peer<const void*(void*, const char*, const char*)>(kCrypto, "EVP_MD_fetch");
  auto* crc = bench::peer<unsigned long(unsigned long, const uint8_t*, unsigned)>(kZlib, "crc32");
  auto* adler = bench::peer<unsigned long(unsigned long, const uint8_t*, unsigned)>(kZlib, "adler32");
  std::vector<uint8_t> data(1 << 20, 'x');
  uint8_t out[64];

  const struct {
    const char* name;
    const HashEngine& engine;
  } rows[] = {{"md5", kMd5Engine},       {"sha1", kSha1Engine},     {"sha256", kSha256Engine},
              {"sha384", kSha384Engine}, {"sha512", kSha512Engine}, {"ripemd160", kRipemd160Engine}};
  for (const auto& [name, engine] : rows) {
    const void* type = fetch(nullptr, name, nullptr);
    for (size_t size : {size_t(16), size_t(55), size_t(1000), data.size()}) {
      char label[64];
      snprintf(label, sizeof label, "%s, %zu bytes", name, size);
      bench::compare(
          label, size < 64 ? 0 : double(size), [&] { hashOnce(engine, data.data(), size, out), bench::keep(out); },
          [&] { digest(data.data(), size, out, nullptr, type, nullptr), bench::keep(out); });
    }
  }
  for (size_t size : {size_t(100), size_t(4000), data.size()}) {
    char label[64];
    snprintf(label, sizeof label, "crc-32, %zu bytes", size);
    bench::compare(
        label, double(size), [&] { bench::keep(ZipCRC::getCRC(data.data(), size)); },
        [&] { bench::keep(crc(0, data.data(), unsigned(size))); });
    snprintf(label, sizeof label, "adler-32, %zu bytes", size);
    bench::compare(
        label, double(size), [&] { bench::keep(adler32(1, data.data(), size)); },
        [&] { bench::keep(adler(1, data.data(), unsigned(size))); });
  }
}
