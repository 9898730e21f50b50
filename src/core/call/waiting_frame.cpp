/*
 * Keeps a list of the running calls of each object, so that other threads can wake and abort them
 * and commands can run one after the other. A WaitingFrame enters its own log there, gets a
 * wake-up handle for its waits, and leaves before its log goes to the object. waitForTurn asks the
 * list again and again until no earlier call wants a turn. Aborting sets the flag in the log of
 * each listed call and rings its handle.
 */
#include "core/call/waiting_frame.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <vector>

#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "platform/socket_api.h"

namespace tolvane {

// Each Call keeps the address of its thread's counter and other threads read it in takeTurn, hence
// an atomic. A call must therefore leave before its thread ends.
static thread_local constinit std::atomic<int> numWaitsForTasks{0};

WaitsForTask::WaitsForTask() { ++numWaitsForTasks; }
WaitsForTask::~WaitsForTask() { --numWaitsForTasks; }

// The calls of one object that may be waiting now, in the order of their beginnings.
class WaitingCalls : public TolvaneObject {
 public:
  // Made at first use, without a lock. If two threads come at once, one exchange wins; the other
  // thread drops its own object and finds the winner's in calls.
  static WaitingCalls& of(std::atomic<TolvaneObject*>& place) {
    TolvaneObject* calls = place;
    if (!calls) {
      auto made = std::make_unique<WaitingCalls>();
      if (place.compare_exchange_strong(calls, made.get())) calls = made.release();
    }
    return static_cast<WaitingCalls&>(*calls);
  }

  // Must run on the call's own thread, whose counter is noted here. The list keeps the handle; the
  // pointer is good until leave.
  WakeUpHandle* enter(LogBase& log) {
    const std::lock_guard lock(m_lock);
    if (m_spareHandles.empty()) m_spareHandles.push_back(std::make_unique<WakeUpHandle>());
    m_calls.push_back({&log, std::move(m_spareHandles.back()), &numWaitsForTasks});
    m_spareHandles.pop_back();
    return m_calls.back().wakeUp.get();
  }

  void leave(const LogBase& log) {
    const std::lock_guard lock(m_lock);
    const auto call = find(log);
    // The handle is used again, and one still rung would end the next call's wait as aborted.
    call->wakeUp->clear();
    m_spareHandles.push_back(std::move(call->wakeUp));
    m_calls.erase(call);
    m_turnEnded.notify_all();
  }

  enum class Turn : uint8_t { Mine, Later, Never };
  Turn takeTurn(const LogBase& log, std::chrono::milliseconds wait) {
    std::unique_lock lock(m_lock);
    // A list, because this iterator must stay valid while the wait gives up the lock and other
    // calls come and go.
    const auto call = find(log);
    call->wantsTurn = true;
    const auto earlier = [&] { return std::find_if(m_calls.begin(), call, [](auto& c) { return c.wantsTurn; }); };
    if (m_turnEnded.wait_for(lock, wait, [&] { return earlier() == call; })) return Turn::Mine;
    // The wait has just failed under this lock, so an earlier call that wants its turn surely
    // exists.
    const auto* const waits = earlier()->waitsForTasks;
    // Never, if the earlier call runs on this very thread, which cannot return to it, or if its
    // thread waits for a task that might be this call.
    return waits == &numWaitsForTasks || *waits != 0 ? Turn::Never : Turn::Later;
  }

  void abort(bool on) {
    // leave needs the same lock, so no log or handle vanishes during the loop. The flag is set
    // before the ring, so that a woken call finds it.
    const std::lock_guard lock(m_lock);
    for (const Call& call : m_calls) {
      call.log->m_abortCurrent = on;
      if (on) call.wakeUp->ring();
    }
  }

 private:
  struct Call {
    LogBase* log;
    std::unique_ptr<WakeUpHandle> wakeUp;
    std::atomic<int>* waitsForTasks;  // of the call's thread
    bool wantsTurn = false;
  };
  std::list<Call>::iterator find(const LogBase& log) {
    return std::find_if(m_calls.begin(), m_calls.end(), [&](auto& call) { return call.log == &log; });
  }

  std::mutex m_lock;
  std::condition_variable m_turnEnded;
  std::list<Call> m_calls;
  std::vector<std::unique_ptr<WakeUpHandle>> m_spareHandles;
};

// Tasks hear of it first: one that has ended already would count as completed, and the next one would begin.
void ClsBase::put_AbortCurrent(bool abort) {
  if (abort) stopWorkFor(this);
  m_log.m_abortCurrent = abort;
  if (m_waitingCalls.load()) WaitingCalls::of(m_waitingCalls).abort(abort);
}

void ClsBase::endWaits() {
  stopWorkFor(this);  // what waits for its turn was meant for the connection that ends now
  // Reaches only the calls listed now. A frame opened afterwards is not stopped, and the flag in
  // the object's own log stays as it is.
  if (m_waitingCalls.load()) WaitingCalls::of(m_waitingCalls).abort(true);
}

// The lock is declared before progress and m_calls, so it is held when the object's settings are
// read.
WaitingFrame::WaitingFrame(ClsBase& object, const char* method, ProgressEvent* events, int64_t totalAmount)
    : m_object(object),
      m_lendable(object),
      m_lock(&object),
      log(m_log),
      progress(events, object.m_heartbeatMs, object.m_percentDoneScale, totalAmount),
      sp(progress.getPm()),
      m_calls(WaitingCalls::of(object.m_waitingCalls)) {
  m_log.m_verboseLogging = object.m_log.m_verboseLogging;
  m_log.m_nullLogging = object.m_log.m_nullLogging;
  if (const std::string path = object.m_log.getDebugLogFilePath(); !path.empty()) {
    m_log.setDebugLogFilePath(path.c_str());
  }
  m_log.standFor(object.m_log);
  m_log.beginMethod(method);
  sp.m_wakeUp = m_calls.enter(m_log);
}

WaitingFrame::~WaitingFrame() {
  // First of all, since abort could otherwise still write to m_log while it is moved away.
  m_calls.leave(m_log);
  m_log.endMethod(m_outcome);
  if (m_object.m_openFrames != 0) return;  // called by a progress function, or beside one: the outer call has the log
  _qxLogger::moveTree(m_object.m_log, m_log);
  m_object.m_log.takeLastJsonData(m_log);
  m_object.m_log.m_abortCurrent = false;
}

bool WaitingFrame::waitForTurn() {
  // The first round waits 0 ms and keeps the object's lock, so a call whose turn it is lends
  // nothing. Later rounds last 50 ms at most, and the end of another call cuts them short.
  for (std::chrono::milliseconds wait{0};; wait = std::chrono::milliseconds(50)) {
    WaitingCalls::Turn turn;
    if (wait.count() == 0) {
      turn = m_calls.takeTurn(log, wait);
    } else {
      // Ends with this block, so the locks are back before abortCheck may call the receiver.
      const LocksLent lent;
      turn = m_calls.takeTurn(log, wait);
    }
    if (turn == WaitingCalls::Turn::Mine) return true;
    if (turn == WaitingCalls::Turn::Never) return refuse("Another call of this object waits for this one.", log);
    if (sp.m_wakeUp->isRung() || sp.abortCheck(log)) return refuse("Aborted by the application.", log);
  }
}

}  // namespace tolvane
