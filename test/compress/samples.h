// Data of the kinds that take different paths through a compressor.
#pragma once
#include <random>
#include <string>

#include "core/bytes/data_buffer.h"

namespace tolvane::samples {

// Bytes of an alphabet, of which some repeat earlier ones from near and far.
inline std::string mixed(size_t size, uint32_t alphabet, uint32_t percentRepeats, uint32_t seed = 1) {
  std::mt19937 random(seed);
  std::string data;
  while (data.size() < size) {
    if (data.empty() || random() % 100 >= percentRepeats) {
      data += char('a' + random() % alphabet);
      continue;
    }
    const size_t distance = 1 + random() % std::min<size_t>(data.size(), 2 << random() % 16);
    for (size_t n = 3 + random() % (1 << random() % 10); n; n--) data += data[data.size() - distance];
  }
  data.resize(size);
  return data;
}

// Each byte half as frequent as the one before: the rare ones would get codes of more than 15 bits.
inline std::string skewed(size_t size) {
  std::mt19937 random(2);
  std::string data(size, 0);
  for (char& c : data) c = char(__builtin_ctz(random() | 1 << 24) * 8 + random() % 8);
  return data;
}

struct Bytes : DataBuffer {
  explicit Bytes(std::string_view bytes) { append(bytes); }
};

}  // namespace tolvane::samples
