#include "io/stream_buf.h"

#include <algorithm>
#include <utility>

namespace tolvane {

static constexpr uint32_t kFull = 4 << 20;
static constexpr MaxWait kWriterPatience = MaxWait::ms(2000);
static constexpr std::chrono::milliseconds kAbortCheckInterval{20};

template <class Ready>
_qxStreamBuf::Outcome _qxStreamBuf::waitUntil(Lock& lock, MaxWait maxWait, const AbortCheck& aborted, Ready ready) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point limit = Clock::now() + std::chrono::milliseconds(maxWait.inMs());
  while (!m_changed.wait_until(lock, std::min(limit, Clock::now() + kAbortCheckInterval), ready)) {
    if (Clock::now() >= limit) return Outcome::TimedOut;
    lock.unlock();  // the check may run a script's function
    const bool stop = aborted();
    lock.lock();
    if (stop) return Outcome::Aborted;
  }
  return Outcome::Done;
}

_qxStreamBuf::Outcome _qxStreamBuf::write(const void* bytes, size_t n, const AbortCheck& aborted) {
  Lock lock(m_lock);
  if (!m_data.append(bytes, n)) return Outcome::NoMemory;
  if (m_readerWaits) m_changed.notify_all();
  if (!m_flowControl || m_readerIsAbsent) return Outcome::Done;
  // However slow the reader is, the writer waits for as long as it keeps reading.
  while (unread() > kFull) {
    const uint64_t readsBefore = m_numReads;
    const Outcome outcome = waitUntil(lock, kWriterPatience, aborted, [&] { return unread() <= kFull; });
    if (outcome != Outcome::TimedOut) return outcome;
    m_readerIsAbsent = m_numReads == readsBefore;
    if (m_readerIsAbsent) break;
  }
  return Outcome::Done;
}

bool _qxStreamBuf::writeLast(DataBuffer& bytes) {
  Lock lock(m_lock);
  m_closed = true;
  m_changed.notify_all();
  return m_data.isEmpty() ? m_data.takeData(bytes) : m_data.appendDb(bytes);
}

void _qxStreamBuf::close(bool isWhole) {
  Lock lock(m_lock);
  if (!isWhole && !m_closed) m_isBroken = m_failureIsNews = true;
  m_closed = true;
  m_changed.notify_all();
}

void _qxStreamBuf::setFlowControl(bool on) {
  Lock lock(m_lock);
  m_flowControl = on;
}

_qxStreamBuf::Outcome _qxStreamBuf::read(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait,
                                         const AbortCheck& aborted) {
  Lock lock(m_lock);
  if (m_readerWaits) return Outcome::SecondReader;
  if (unread() == 0) {
    m_readerWaits = true;
    const Outcome outcome = waitUntil(lock, maxWait, aborted, [&] { return unread() > 0 || m_closed; });
    m_readerWaits = false;
    if (outcome != Outcome::Done) return outcome;
    if (unread() == 0) {
      m_failureIsNews = false;
      return m_isBroken ? Outcome::Broken : Outcome::Ended;
    }
  }
  const bool wasFull = unread() > kFull;
  if (!take(out, maxBytes)) return Outcome::NoMemory;
  ++m_numReads;
  m_readerIsAbsent = false;
  if (wasFull && unread() <= kFull) m_changed.notify_all();
  return Outcome::Done;
}

bool _qxStreamBuf::take(DataBuffer& out, uint32_t maxBytes) {
  const uint32_t n = std::min(unread(), maxBytes);
  // The memory itself changes hands, unless most of it is unused.
  if (n == m_data.getSize() && out.isEmpty() && n >= m_data.getCapacity() / 2) return out.swapData(m_data);
  if (!out.append(m_data.getDataAt(m_readIndex), n)) return false;
  m_readIndex += n;
  if (m_readIndex >= unread()) {  // so that no byte is moved more than once on average
    m_data.removeHead(m_readIndex);
    m_readIndex = 0;
  }
  return true;
}

bool _qxStreamBuf::hasUnreadData() {
  Lock lock(m_lock);
  return unread() > 0;
}

void _qxStreamBuf::goOn() {
  Lock lock(m_lock);
  if (std::exchange(m_isBroken, false)) m_closed = m_failureIsNews = false;
}

bool _qxStreamBuf::isBroken() {
  const Lock lock(m_lock);
  return m_isBroken;
}

bool _qxStreamBuf::isEmptied() {
  Lock lock(m_lock);
  return m_closed && unread() == 0;
}

bool _qxStreamBuf::isAtEnd() {
  Lock lock(m_lock);
  return m_closed && unread() == 0 && !m_failureIsNews;
}

}  // namespace tolvane
