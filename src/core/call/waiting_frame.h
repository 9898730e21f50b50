// The frames of public methods that wait for somebody, mostly a peer. Waiting blocks nobody: while it lasts the
// object's lock is free, so that scripts can read properties, call other methods, or end the wait.
//
//   bool ClsSocket::SendString(const XString& text, ProgressEvent* events) {
//     WaitingFrame frame(*this, "SendString", events);
//     const Ref<Socket2> connection = m_connection;  // a wait may find another one here
//     return frame.done(connection && connection->sendBytesChecked(text.getUtf8(), text.getSizeUtf8(), m_maxSendIdleMs,
//                                                                  frame.sp, frame.log));
//   }
//
// The call has the lock between its waits. What it reads of the object before a wait may be different afterwards: hold
// references, and copy texts. Its log is its own until it ends, and is the object's then.
//
// Where a protocol answers one command after the other, a CommandFrame waits until the calls before it have ended. From
// a progress function of such a call that can never be, and the new call fails:
//
//   CommandFrame frame(*this, "Noop", events);
//   return frame.done(frame.begun() && m_session.noop(frame.sp, frame.log));
//
// Close calls endWaits() before it opens its frame: the waits of all running calls then end as if aborted.
// AbortCurrent, Task.Cancel and the end of a worker or of the process do so as well.
//
// An engine that waits by itself, not through the sockets in src/net/, opens a LocksLent scope around the wait
// (core/object/lent_locks.h), and looks for sp.m_wakeUp and sp.abortCheck.
#pragma once
#include "core/call/cls_base.h"
#include "core/call/io_params.h"
#include "core/object/lent_locks.h"

namespace tolvane {

class WaitingCalls;

class WaitingFrame {
 public:
  WaitingFrame(ClsBase& object, const char* method, ProgressEvent* events, int64_t totalAmount = 0);
  WaitingFrame(const WaitingFrame&) = delete;
  WaitingFrame& operator=(const WaitingFrame&) = delete;
  ~WaitingFrame();

  // As in a MethodFrame.
  bool done(bool ok) {
    m_outcome = ok ? _qxLogger::Outcome::Success : _qxLogger::Outcome::Failed;
    return ok;
  }
  template <class Public>
  Public* done(Public* result) {
    done(result != nullptr);
    return result;
  }
  // A list that broke off: the script gets what has come, and LastMethodSuccess is false.
  template <class Public>
  Public* doneInPart(Public* result) {
    done(false);
    m_object.m_brokeOff = result != nullptr;
    return result;
  }
  void quiet() { m_outcome = _qxLogger::Outcome::Silent; }

 private:
  _qxLogger m_log;
  ClsBase& m_object;
  const LendableLock m_lendable;
  const CritSecExitor m_lock;

 protected:
  bool waitForTurn();

 public:
  LogBase& log;
  ProgressMonitorPtr progress;
  SocketParams sp;

 private:
  WaitingCalls& m_calls;
  _qxLogger::Outcome m_outcome = _qxLogger::Outcome::Failed;
};

class CommandFrame : public WaitingFrame {
 public:
  CommandFrame(ClsBase& object, const char* method, ProgressEvent* events, int64_t totalAmount = 0)
      : WaitingFrame(object, method, events, totalAmount), m_begun(waitForTurn()) {}
  bool begun() const { return m_begun; }  // false: nothing may be said to the peer; the log has the reason

 private:
  const bool m_begun;
};

// Set while this thread waits for the end of a task, whose call might in turn wait for one of this thread.
class WaitsForTask {
 public:
  WaitsForTask();
  ~WaitsForTask();
};

}  // namespace tolvane
