// Digests and checksums beside OpenSSL and zlib.
#include <vector>

#include "bench.h"
#include "core/bytes/checksum.h"
#include "crypto/hash/hash_engine.h"

using namespace tolvane;

// Times hashOnce, ZipCRC and adler32 against the functions of the same purpose in OpenSSL and
// zlib, which bench::peer looks up by library and name. All calls read the same buffer of 1 MB, at
// a short length and at its full length. The pairs share the out and label buffers, so they have
// to run one after the other.
int main() {
  constexpr char kCrypto[] = "libcrypto.so.3", kZlib[] = "libz.so.1";
  auto* digest = bench::peer<int(const void*, size_t, uint8_t*, unsigned*, const void*, void*)>(kCrypto, "EVP_Digest");
  auto* fetch = bench::peer<const void*(void*, const char*, const char*)>(kCrypto, "EVP_MD_fetch");
  auto* crc = bench::peer<unsigned long(unsigned long, const uint8_t*, unsigned)>(kZlib, "crc32");
  auto* adler = bench::peer<unsigned long(unsigned long, const uint8_t*, unsigned)>(kZlib, "adler32");
  std::vector<uint8_t> data(1 << 20, 'x');
  uint8_t out[64];
  char label[64];

  const struct {
    const char* name;
    const HashEngine& engine;
  } rows[] = {{"MD5", kMd5Engine},
              {"SHA-1", kSha1Engine},
              {"SHA-256", kSha256Engine},
              {"SHA-512", kSha512Engine},
              {"RIPEMD-160", kRipemd160Engine}};
  for (const auto& [name, engine] : rows) {
    // Fetched once for each digest, outside the timing, as the lookup by name would weigh heavily
    // on a short message.
    const void* type = fetch(nullptr, name, nullptr);
    // 55 bytes are the most that fit one 64-byte block with padding: 55 + 1 + 8 = 64. SHA-512 has
    // blocks of 128 and room to spare.
    for (const auto& [size, amount] : {std::pair{size_t(55), "55 bytes"}, {data.size(), "1 MB"}}) {
      snprintf(label, sizeof label, "%s, %s / OpenSSL", name, amount);
      bench::compare(
          label, size < 64 ? 0 : double(size), [&] { hashOnce(engine, data.data(), size, out), bench::keep(out); },
          [&] { digest(data.data(), size, out, nullptr, type, nullptr), bench::keep(out); });
    }
  }
  for (const auto& [size, amount] : {std::pair{size_t(100), "100 bytes"}, {data.size(), "1 MB"}}) {
    snprintf(label, sizeof label, "CRC-32, %s / zlib", amount);
    bench::compare(
        label, double(size), [&] { bench::keep(ZipCRC::getCRC(data.data(), size)); },
        [&] { bench::keep(crc(0, data.data(), unsigned(size))); });
    snprintf(label, sizeof label, "Adler-32, %s / zlib", amount);
    // Adler-32 starts from 1, where CRC-32 above starts from 0.
    bench::compare(
        label, double(size), [&] { bench::keep(adler32(1, data.data(), size)); },
        [&] { bench::keep(adler(1, data.data(), unsigned(size))); });
  }
}
