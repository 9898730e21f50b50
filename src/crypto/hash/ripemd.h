// RIPEMD-128, -160, -256 and -320. An object takes a message in pieces and belongs to one thread; initialize it again
// before the next message.
#pragma once
#include <new>

#include "crypto/hash/hash_engine.h"

namespace tolvane {

template <const HashEngine& engine>
class Ripemd {
 public:
  static Ripemd* create() { return new (std::nothrow) Ripemd; }  // null when memory runs out
  void initialize() { m_state.reset(); }
  void update(const void* data, size_t length) { m_state.update(data, length); }
  void final(uint8_t* out) {
    if (out) m_state.final(out);
  }
  static void digestBytes(const void* data, size_t length, uint8_t* out) {
    if (out) hashOnce(engine, data, length, out);
  }
  static bool digestSource(DataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                           DataBuffer* copyTo) {
    return hashSource(engine, source, monitor, log, out, copyTo);
  }

 private:
  HashState m_state{engine};
};

using Ripemd128 = Ripemd<kRipemd128Engine>;
using Ripemd160 = Ripemd<kRipemd160Engine>;
using Ripemd256 = Ripemd<kRipemd256Engine>;
using Ripemd320 = Ripemd<kRipemd320Engine>;

}  // namespace tolvane
