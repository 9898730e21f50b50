// Random bytes beside OpenSSL: short draws, as for keys and nonces, and long ones.
#include "crypto/random/random.h"

#include <vector>

#include "bench.h"

using namespace tolvane;

int main() {
  const auto randBytes = bench::peer<int(uint8_t*, int)>("libcrypto.so.3", "RAND_bytes");
  for (const size_t size : {size_t(32), size_t(1) << 20}) {
    std::vector<uint8_t> bytes(size);
    char name[64];
    snprintf(name, sizeof name, "%zu random bytes / OpenSSL", size);
    bench::compare(
        name, double(size), [&] { fillGlobalRandomBytes(size, bytes.data()); },
        [&] { randBytes(bytes.data(), int(size)); });
  }
}
