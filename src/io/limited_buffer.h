// A buffer that takes no more than so many bytes, for what peers send and for what is unpacked: a few packed bytes can
// stand for gigabytes. One thread at a time.
#pragma once
#include <algorithm>

#include "core/log/refuse.h"
#include "io/output.h"

namespace tolvane {

// How much may come out of so many packed bytes when they are anybody's. Texts shrink much less. Servers that a script
// has chosen may always send as much as kLargeAnswer.
constexpr uint64_t kLargeAnswer = 256 << 20;
constexpr uint64_t kLargeFile = 16 * kLargeAnswer;  // the same for what goes to a disk
constexpr uint64_t kMostEntries = 4 << 20;  // of a directory: the shortest become a hundred times as long in memory
inline uint64_t mostUnpacked(uint64_t packed, uint64_t alwaysAllowed = 64 << 20) {
  constexpr uint64_t kMostTimes = 100;
  return std::max(alwaysAllowed, kMostTimes * packed);
}

class LimitedBuffer : public _qxOutput {
 public:
  // The limit counts what the buffer holds already.
  LimitedBuffer(DataBuffer& out, uint64_t limit, const char* tooLarge = "The unpacked data are too large.")
      : m_out(out), m_limit(limit), m_tooLarge(tooLarge) {}
  void setLimit(uint64_t limit) { m_limit = limit; }
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& /*io*/, LogBase& log) override {
    if (m_out.getSize() + uint64_t{n} > m_limit) return refuse(m_tooLarge, log);
    return m_out.append(bytes, n) || refuse("The data are too large for memory.", log);
  }

 private:
  DataBuffer& m_out;
  uint64_t m_limit;
  const char* const m_tooLarge;
};

}  // namespace tolvane
