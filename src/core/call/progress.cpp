/*
 * Counts the work of an operation and turns it into events for one receiver, whose answers gather
 * in m_aborted. An engine reports to consumeProgress, which fires either a new percentage or, when
 * the receiver has heard nothing for a heartbeat, an AbortCheck. Stops also come from outside, by
 * the log's m_abortCurrent, the receiver's abortRequested and the host's question. Once m_aborted
 * is set it stays so until progressReset. The monitor has no lock; the progress log of
 * AsyncProgressEvent has one, because other threads read it.
 */
#include "core/call/progress.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "platform/system.h"

namespace tolvane {

// A receiver that throws must not break the operation: its event counts as answered with no.
template <class Call>
static void guarded(Call call) {
  try {
    call();
  } catch (...) {
  }
}

// The text lives only until ProgressInfo returns, so a receiver that keeps it must copy it, as
// AsyncProgressEvent does.
void ProgressEvent::progressInfoInt64(const char* name, int64_t value) {
  ProgressInfo(name, std::to_string(value).c_str());
}

// --- AsyncProgressEvent ---

void AsyncProgressEvent::PercentDone(uint32_t percent, bool& abort) {
  m_lastPercentDone = percent;
  abort = abortRequested();
}

void AsyncProgressEvent::ProgressInfo(const char* name, const char* value) {
  if (!m_keepProgressLog) return;
  std::lock_guard guard(m_lock);
  m_progressLog.emplace_back(name, value);
}

void AsyncProgressEvent::clearProgressLog() {
  std::lock_guard guard(m_lock);
  m_progressLog.clear();
}

int32_t AsyncProgressEvent::progressLogSize() const {
  std::lock_guard guard(m_lock);
  return static_cast<int32_t>(m_progressLog.size());
}

bool AsyncProgressEvent::progressInfoName(int32_t index, XString& out) const {
  std::lock_guard guard(m_lock);
  // The sign is tested before the cast, which would make a huge number of -1. An index can also be
  // stale, as the log may shrink between two calls; the answer is then false and an empty text.
  const bool found = index >= 0 && static_cast<size_t>(index) < m_progressLog.size();
  out.setFromUtf8(found ? m_progressLog[index].first.c_str() : "");
  return found;
}

bool AsyncProgressEvent::progressInfoValue(int32_t index, XString& out) const {
  std::lock_guard guard(m_lock);
  const bool found = index >= 0 && static_cast<size_t>(index) < m_progressLog.size();
  out.setFromUtf8(found ? m_progressLog[index].second.c_str() : "");
  return found;
}

void AsyncProgressEvent::removeProgressInfo(int32_t index) {
  std::lock_guard guard(m_lock);
  if (index >= 0 && static_cast<size_t>(index) < m_progressLog.size())
    m_progressLog.erase(m_progressLog.begin() + index);
}

// --- ProgressMonitor ---

static uint32_t validScale(uint32_t scale) { return scale < 10 ? 100 : std::min(scale, 100000u); }

// Members are built in the order of their declaration, so m_ownReceiver is complete before
// m_receiver points to it and isAsyncReceiver is called. A scale below 10 becomes 100, one above
// 100000 is cut to that, and a negative total becomes 0, which means unknown.
ProgressMonitor::ProgressMonitor(ProgressEvent* receiver, uint32_t heartbeatMs, uint32_t percentDoneScale,
                                 int64_t totalAmount)
    : m_heartbeatMs(heartbeatMs),
      m_receiver(receiver ? receiver : &m_ownReceiver),
      m_receiverIsAsync(m_receiver->isAsyncReceiver()),
      m_percentDoneScale(validScale(percentDoneScale)),
      m_lastEventTick(getTickCount()),
      m_totalAmount(std::max<int64_t>(totalAmount, 0)) {}

// With a scale of 100, a total of 25000000 and 5000000 consumed, both amounts are divided by 10
// twice, and 100 * 50000 / 250000 gives 20.
uint32_t ProgressMonitor::computePercent(int64_t consumed) const {
  int64_t total = m_totalAmount;
  // Without a total, the result is the same before and after a step, so setAmountConsumed sees no
  // rise and fires nothing.
  if (total < 1) return m_percentDoneScale;
  for (; total > 1000000; total /= 10) consumed /= 10;  // so that the product below fits
  return static_cast<uint32_t>(m_percentDoneScale * consumed / total);
}

void ProgressMonitor::firePercent(uint32_t percent) {
  m_lastPercentFired = percent;
  bool abort = false;
  guarded([&] { m_receiver->PercentDone(percent, abort); });
  // A later no does not take back an earlier yes.
  m_aborted |= abort;
}

void ProgressMonitor::fireAbortCheck() {
  // consumeProgress measures from one tick and abortCheck from the other. Setting both keeps the
  // two from asking in quick succession.
  m_lastAbortCheckTick = m_lastEventTick = getTickCount();
  bool abort = false;
  guarded([&] { m_receiver->AbortCheck(abort); });
  m_aborted |= abort;
}

bool ProgressMonitor::consumeProgress(int64_t amount, LogBase& log) {
  uint32_t before = 0, after = 0;
  // When this is skipped, both percentages stay 0: no PercentDone is fired, but the heartbeat
  // below still works.
  if (!m_suppressPercent && m_totalAmount >= 1) {
    before = computePercent(m_consumedAmount);
    // Limited to what remains before it is added, so the sum can neither overflow nor pass the
    // total: at 90 of 100, an amount of 25 adds 10.
    m_consumedAmount += std::min(std::max<int64_t>(amount, 0), m_totalAmount - m_consumedAmount);
    after = computePercent(m_consumedAmount);
  }
  // The count can be set back by setAmountConsumed. If 40 was fired and the count then goes from
  // 30 to 35, the receiver hears nothing until 40 is passed.
  if (after > before && after > m_lastPercentFired) {
    m_lastEventTick = getTickCount();
    firePercent(after);
  } else if (!m_noHeartbeat && m_heartbeatMs && getTickCount() - m_lastEventTick > m_heartbeatMs) {
    fireAbortCheck();
  }
  // The next percent of a large file may be minutes away, and another thread shall not wait so long.
  if (!m_noHeartbeat && (get_Aborted(log) || mustStop())) m_aborted = true;
  return m_aborted;
}

bool ProgressMonitor::consumeProgressForced(int64_t amount, LogBase& log) {
  // Lifted for this one report only, so a PercentPaused around it stays in force.
  const bool suppress = std::exchange(m_suppressPercent, false);
  const bool aborted = consumeProgress(amount, log);
  m_suppressPercent = suppress;
  return aborted;
}

void ProgressMonitor::consumeProgressNoAbort(int64_t amount, LogBase& log) {
  if (m_suppressPercent || amount < 0) return;
  // Keeps consumeProgress from firing AbortCheck and from looking at requests of other threads.
  // PercentDone may still be fired, and its answer stays in m_aborted for the next call that asks.
  const bool noHeartbeat = std::exchange(m_noHeartbeat, true);
  consumeProgress(amount, log);
  m_noHeartbeat = noHeartbeat;
}

void ProgressMonitor::consumeRemaining(LogBase& log) {
  if (getAmountRemaining() >= 1) consumeProgressNoAbort(getAmountRemaining(), log);
}

bool ProgressMonitor::setAmountConsumed(int64_t amount, LogBase&) {
  const uint32_t before = computePercent(m_consumedAmount);
  // An absolute position, which may also lie before the present one. Without a total it is 0.
  m_consumedAmount = std::clamp<int64_t>(amount, 0, m_totalAmount);
  const uint32_t after = computePercent(m_consumedAmount);
  if (after > before && after > m_lastPercentFired) firePercent(after);
  return m_aborted;
}

void ProgressMonitor::progressReset(int64_t totalAmount, LogBase& log) {
  m_consumedAmount = 0;
  m_aborted = false;
  m_lastPercentFired = 0;
  m_totalAmount = std::max<int64_t>(totalAmount, 0);
  // Comes last, since the amount is limited by the new total and compared with the cleared
  // percentage. With 400 of 1000 done before and a scale of 100, this fires 40 at once.
  if (m_preConsumedAmount) setAmountConsumed(m_preConsumedAmount, log);
}

// The request of another thread, which is answered once.
static bool takeAbortCurrent(LogBase& log) { return log.m_abortCurrent && log.m_abortCurrent.exchange(false); }

bool ProgressMonitor::get_Aborted(LogBase& log) {
  // Taking the request clears it in the log, so m_aborted must remember it for later questions.
  if (takeAbortCurrent(log)) m_aborted = true;
  return m_aborted;
}

bool ProgressMonitor::abortCheck(LogBase& log) {
  // Requests of other threads are seen on each call, even with a heartbeat of 0; only the question
  // to the receiver is limited in time.
  if (get_Aborted(log) || mustStop()) return true;
  if (m_heartbeatMs == 0) return false;
  const uint32_t now = getTickCount();
  if (now <= m_lastAbortCheckTick) {  // the counter began anew
    m_lastAbortCheckTick = now;
    return false;
  }
  // With a heartbeat of 100 and the last check at tick 5000, a call at 5099 asks nothing and one
  // at 5100 does.
  if (now - m_lastAbortCheckTick >= m_heartbeatMs) fireAbortCheck();
  return m_aborted;
}

void ProgressMonitor::progressInfo(const char* name, const char* value) {
  if (name && value) guarded([&] { m_receiver->ProgressInfo(name, value); });
}

void ProgressMonitor::progressInfoInt64(const char* name, int64_t value) {
  if (name) guarded([&] { m_receiver->progressInfoInt64(name, value); });
}

void ProgressMonitor::eventStreamText(const char* text) {
  guarded([&] { m_receiver->EventStreamText(text); });
}

void ProgressMonitor::sendRate(uint64_t bytesSent, uint32_t bytesPerSecond) {
  guarded([&] { m_receiver->SendRate(bytesSent, bytesPerSecond); });
  // The same numbers go out as named items too, so a receiver that only collects ProgressInfo,
  // such as AsyncProgressEvent, gets them.
  progressInfoInt64("SendByteCount", int64_t(bytesSent));
  progressInfoInt64("SendBytesPerSec", bytesPerSecond);
}

void ProgressMonitor::receiveRate(uint64_t bytesReceived, uint32_t bytesPerSecond) {
  guarded([&] { m_receiver->ReceiveRate(bytesReceived, bytesPerSecond); });
  progressInfoInt64("RcvByteCount", int64_t(bytesReceived));
  progressInfoInt64("RcvBytesPerSec", bytesPerSecond);
}

// --- ProgressMonitorPtr ---

void ProgressMonitorPtr::consumeRemaining(LogBase& log) {
  if (m_monitor) m_monitor->consumeRemaining(log);
}

void ProgressMonitorPtr::progressReset(int64_t totalAmount, LogBase& log) {
  if (m_monitor) m_monitor->progressReset(totalAmount, log);
}

bool ProgressMonitorPtr::get_Aborted(LogBase& log) {
  // Without a monitor nothing remembers the request: the first question takes it, so the caller
  // must act on that answer.
  return m_monitor ? m_monitor->get_Aborted(log) : takeAbortCurrent(log);
}

}  // namespace tolvane
