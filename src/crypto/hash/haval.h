// HAVAL with 3, 4 or 5 passes and a digest of 128, 160, 192, 224 or 256 bits. An object takes a message in pieces and
// belongs to one thread. Choose passes and length first, then initialize.
#pragma once
#include <algorithm>

#include "crypto/hash/hash_engine.h"

namespace tolvane {

class Haval2 {
 public:
  Haval2();
  void setOutputBits(uint32_t bits) { m_outputBits = std::clamp(bits & ~31u, 128u, 256u); }
  uint32_t getOutputBits() const { return m_outputBits; }

  void initialize();
  void update(const void* data, size_t length) { m_state.update(data, length); }
  void final(uint8_t* out);  // getOutputBits() / 8 bytes
  bool digestSource(DataSource& source, uint8_t* out, ProgressMonitor* monitor, LogBase& log);

  uint32_t m_passes = 3;

 private:
  uint32_t m_outputBits = 256;
  HashState m_state;
};

}  // namespace tolvane
