// A buffer that takes no more than so many bytes, for what is unpacked: a few packed ones can stand for gigabytes. One
// thread at a time.
#pragma once
#include <algorithm>

#include "core/log/refuse.h"
#include "io/output.h"

namespace tolvane {

// How much may come out of so many packed bytes when they are anybody's. Texts shrink much less.
inline uint64_t mostUnpacked(uint64_t packed) {
  constexpr uint64_t kAlwaysAllowed = 64 << 20, kMostTimes = 100;
  return std::max(kAlwaysAllowed, kMostTimes * packed);
}

class LimitedBuffer : public _qxOutput {
 public:
  // The limit counts what the buffer holds already.
  LimitedBuffer(DataBuffer& out, uint64_t limit) : m_out(out), m_limit(limit) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& /*io*/, LogBase& log) override {
    if (m_out.getSize() + uint64_t{n} > m_limit) return refuse("The unpacked data are too large.", log);
    return m_out.append(bytes, n);
  }

 private:
  DataBuffer& m_out;
  const uint64_t m_limit;
};

}  // namespace tolvane
