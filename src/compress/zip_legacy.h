// Readers for the two oldest methods of Zip: shrinking (1) and imploding (6). Both work from memory to memory and
// append to their output. Neither format has an end mark, so the caller says how many bytes the entry holds; data that
// gives fewer is not their business. Any thread may call these.
#pragma once
#include <cstdint>
#include <span>

namespace tolvane {

class DataBuffer;
class LogBase;

class Unshrink {
 public:
  static bool Decode(std::span<const uint8_t> in, uint64_t size, DataBuffer& out, LogBase& log);
};

class Implode {
 public:
  // The entry's flags say which variant it is: bit 1 the large dictionary, bit 2 the literal tree.
  static bool Explode(std::span<const uint8_t> in, uint64_t size, bool largeDictionary, bool literalTree,
                      DataBuffer& out, LogBase& log);
};

}  // namespace tolvane
