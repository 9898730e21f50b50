// Writes many small pieces to the end of a DataBuffer or StringBuffer through a raw pointer:
//
//   Appender to(buffer);
//   uint8_t* p = to.room(4);              // null when memory runs out
//   if (p) to.wroteUpTo(utf::storeUtf8(p, c));
//
// The buffer holds what was written once commit() was called or the Appender is gone.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "platform/large_pages.h"

namespace tolvane {

template <class Buffer>
class Appender {
 public:
  explicit Appender(Buffer& buffer) : m_buffer(buffer) {}
  Appender(const Appender&) = delete;
  Appender& operator=(const Appender&) = delete;
  ~Appender() { commit(); }

  uint8_t* room(size_t n) { return size_t(m_end - m_at) >= n ? m_at : grow(n); }
  void wroteUpTo(uint8_t* end) { m_at = end; }

  bool write(const void* bytes, size_t n) {
    if (n == 0) return true;
    uint8_t* to = room(n);
    if (!to) return false;
    std::memcpy(to, bytes, n);
    m_at = to + n;
    return true;
  }
  bool write(uint8_t byte) {
    uint8_t* to = room(1);
    if (!to) return false;
    *to = byte;
    m_at = to + 1;
    return true;
  }

  void commit() {
    if (m_at != m_start) m_buffer.addToSize(uint32_t(m_at - m_start));
    m_start = m_at;
  }

 private:
  static constexpr size_t kLargeBlock = 8 << 20;

  __attribute__((noinline)) uint8_t* grow(size_t n) {
    commit();
    // Half as much again each time, so that long outputs aren't moved for every block.
    size_t wanted = std::max(n, std::min<size_t>(m_buffer.getSize() / 2 + 64, 64 << 20));
    void* at = m_buffer.getAppendPtr(wanted);
    if (!at) at = m_buffer.getAppendPtr(wanted = n);
    if (at && wanted >= kLargeBlock) preferLargePages(at, wanted);
    m_start = m_at = static_cast<uint8_t*>(at);
    m_end = at ? m_at + wanted : nullptr;
    return m_at;
  }

  Buffer& m_buffer;
  uint8_t* m_start = nullptr;  // behind the bytes that the buffer knows of
  uint8_t* m_at = nullptr;
  uint8_t* m_end = nullptr;
};

// The same for one piece whose greatest size is known: `write` gets the place and returns the end of what it wrote.
template <class Buffer, class Write>
bool appendInPlace(Buffer& out, size_t greatestSize, Write write) {
  void* const room = out.getAppendPtr(greatestSize);
  uint8_t* const at = static_cast<uint8_t*>(room);
  if (!at) return false;
  out.addToSize(uint32_t(write(at) - at));
  return true;
}

}  // namespace tolvane
