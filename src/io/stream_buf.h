// The bytes on their way from one thread to another, inside a stream or between two. One thread writes and one reads;
// any may ask or close. A writer that is far ahead of its reader is held back, but never for good.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "core/bytes/data_buffer.h"
#include "core/call/max_wait.h"

namespace tolvane {

class _qxStreamBuf {
 public:
  enum class Outcome : uint8_t { Done, TimedOut, Aborted, Ended, Broken, SecondReader, NoMemory };
  using AbortCheck = std::function<bool()>;  // asked now and then while a call waits

  Outcome write(const void* bytes, size_t n, const AbortCheck& aborted);
  bool writeLast(DataBuffer& bytes);  // takes their memory where it can, never waits, and closes
  void close(bool isWhole = true);    // else the writer has failed, and reading fails behind what has come
  void setFlowControl(bool on);

  // Appends up to maxBytes as soon as there are any.
  Outcome read(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, const AbortCheck& aborted);
  bool hasUnreadData();
  void goOn();       // after a failure: the writer resumes
  bool isBroken();   // the writer has failed, and none has gone on
  bool isEmptied();  // closed, and all was read
  bool isAtEnd();    // the same, and the reader knows it if the writer has failed

 private:
  using Lock = std::unique_lock<std::mutex>;
  template <class Ready>
  Outcome waitUntil(Lock& lock, MaxWait maxWait, const AbortCheck& aborted, Ready ready);
  bool take(DataBuffer& out, uint32_t maxBytes);
  uint32_t unread() const { return m_data.getSize() - m_readIndex; }

  std::mutex m_lock;
  std::condition_variable m_changed;
  DataBuffer m_data;
  uint32_t m_readIndex = 0;
  uint64_t m_numReads = 0;
  bool m_closed = false;
  bool m_failureIsNews = false;  // the writer has failed, and no reader knows
  bool m_isBroken = false;
  bool m_readerWaits = false;
  bool m_flowControl = true;
  bool m_readerIsAbsent = false;  // a writer has waited in vain, and nothing was read since
};

}  // namespace tolvane
