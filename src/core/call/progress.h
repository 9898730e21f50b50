// How a long operation tells its caller how far it is, and learns that it shall stop.
//
// A public method gets a ProgressEvent* (null: nobody listens) and makes a ProgressMonitorPtr of it. Engines report
// their work to the ProgressMonitor and stop when it says so:
//
//   ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, totalBytes);
//   if (progress.getPm() && progress.getPm()->consumeProgress(blockSize, log)) return false;
//
// A monitor belongs to the thread of its operation. Others reach it only by requestAbort and AbortCurrent.
#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace tolvane {

class ClsTask;
class LogBase;
class XString;

// A receiver of events. It lives longer than every operation that knows it. Where an event has an answer, it comes in
// false; true stops the operation or skips the item.
class ProgressEvent {
 public:
  ProgressEvent() = default;
  ProgressEvent(const ProgressEvent&) = delete;
  ProgressEvent& operator=(const ProgressEvent&) = delete;
  virtual ~ProgressEvent() = default;

  virtual void PercentDone(uint32_t /*percent*/, bool& /*abort*/) {}  // in units of PercentDoneScale
  virtual void AbortCheck(bool& /*abort*/) {}
  virtual void ProgressInfo(const char* /*name*/, const char* /*value*/) {}
  virtual void TaskCompleted(ClsTask& /*task*/) {}
  virtual void EventStreamText(const char* /*text*/) {}  // one event of an HTTP event stream
  virtual void SendRate(uint64_t /*bytesSent*/, uint32_t /*bytesPerSecond*/) {}
  virtual void ReceiveRate(uint64_t /*bytesReceived*/, uint32_t /*bytesPerSecond*/) {}

  virtual void HttpChunkedResponse() {}
  virtual void HttpBeginReceive() {}
  virtual void HttpEndReceive(bool /*headerRead*/) {}
  virtual void HttpBeginSend() {}
  virtual void HttpEndSend(bool /*sent*/) {}
  virtual void HttpRedirect(const char* /*oldUrl*/, const char* /*newUrl*/, bool& /*abort*/) {}

  virtual void EmailReceived(const char* /*subject*/, const char* /*fromAddr*/, const char* /*fromName*/,
                             const char* /*returnPath*/, const char* /*date*/, const char* /*uidl*/,
                             uint32_t /*size*/) {}

  virtual void BeginDownloadFile(const char* /*path*/, bool& /*skip*/) {}
  virtual void EndDownloadFile(const char* /*path*/, uint64_t /*size*/) {}

  virtual void AddFilesBegin() {}
  virtual void BeforeFileAdd(const char* /*path*/, uint64_t /*size*/, bool& /*skip*/) {}
  virtual void BeforeDirAdd(const char* /*path*/, bool& /*skip*/) {}
  virtual void FileAdded(const char* /*path*/, uint64_t /*size*/, bool& /*abort*/) {}
  virtual void AddFilesEnd() {}
  virtual void WriteZipBegin() {}
  virtual void ToBeZipped(const char* /*path*/, uint64_t /*size*/, bool& /*skip*/) {}
  virtual void FileZipped(const char* /*path*/, uint64_t /*size*/, uint64_t /*compressedSize*/, bool& /*abort*/) {}
  virtual void WriteZipEnd() {}
  virtual void UnzipBegin() {}
  virtual void BeforeUnzip(const char* /*name*/, uint64_t /*compressedSize*/, uint64_t /*size*/, bool /*isDirectory*/,
                           bool& /*skip*/) {}
  virtual void SkippedForUnzip(const char* /*name*/, uint64_t /*compressedSize*/, uint64_t /*size*/,
                               bool /*isDirectory*/) {}
  virtual void FileUnzipped(const char* /*name*/, uint64_t /*compressedSize*/, uint64_t /*size*/, bool /*isDirectory*/,
                            bool& /*abort*/) {}
  virtual void UnzipEnd() {}

  // A receiver that passes events on asks the one behind it.
  virtual bool isAsyncReceiver() const { return false; }  // waits look often whether another thread wants to stop them
  virtual bool wantsPercent() const { return true; }      // else a total that costs work need not be found
  virtual bool abortRequested() const { return m_abortRequested; }
  void requestAbort(bool abort = true) { m_abortRequested = abort; }  // from any thread

  void progressInfoInt64(const char* name, int64_t value);

 private:
  std::atomic<bool> m_abortRequested{false};
};

// Whether the host wants this thread back, as a worker that is being terminated does. Set for the host's own threads; all
// others are asked through their receiver.
using HostQuestion = bool (*)();
inline thread_local constinit HostQuestion hostIsEnding = nullptr;

// The receiver of a task: any thread may read it while the task runs.
class AsyncProgressEvent : public ProgressEvent {
 public:
  void PercentDone(uint32_t percent, bool& abort) override;
  void AbortCheck(bool& abort) override { abort = abortRequested(); }
  void ProgressInfo(const char* name, const char* value) override;
  bool isAsyncReceiver() const override { return true; }

  void clearProgressLog();
  int32_t progressLogSize() const;
  bool progressInfoName(int32_t index, XString& out) const;
  bool progressInfoValue(int32_t index, XString& out) const;
  void removeProgressInfo(int32_t index);

  std::atomic<bool> m_keepProgressLog{false};
  std::atomic<uint32_t> m_lastPercentDone{0};

 private:
  mutable std::mutex m_lock;
  std::deque<std::pair<std::string, std::string>> m_progressLog;
};

// The state of one running operation: how much is done, and whether it shall stop.
class ProgressMonitor {
 public:
  // Without a receiver the monitor's own one is told.
  ProgressMonitor(ProgressEvent* receiver, uint32_t heartbeatMs, uint32_t percentDoneScale, int64_t totalAmount);
  ProgressMonitor(const ProgressMonitor&) = delete;
  ProgressMonitor& operator=(const ProgressMonitor&) = delete;

  // Work that was done. A true answer: stop.
  bool consumeProgress(int64_t amount, LogBase& log);
  bool consumeProgressForced(int64_t amount, LogBase& log);  // counts although m_suppressPercent is set
  void consumeProgressNoAbort(int64_t amount, LogBase& log);
  void consumeRemaining(LogBase& log);
  bool setAmountConsumed(int64_t amount, LogBase& log);
  int64_t getAmountConsumed() const { return m_consumedAmount; }
  int64_t getAmountRemaining() const { return m_totalAmount - m_consumedAmount; }

  void progressReset(int64_t totalAmount, LogBase& log);  // the next phase

  bool abortCheck(LogBase& log);   // asks the receiver, every m_heartbeatMs at most
  bool get_Aborted(LogBase& log);  // whether the operation was stopped already

  void progressInfo(const char* name, const char* value);
  void progressInfoInt(const char* name, int32_t value) { progressInfoInt64(name, value); }
  void progressInfoInt64(const char* name, int64_t value);
  void eventStreamText(const char* text);
  void sendRate(uint64_t bytesSent, uint32_t bytesPerSecond);
  void receiveRate(uint64_t bytesReceived, uint32_t bytesPerSecond);
  ProgressEvent* getProgressEvent() const { return m_receiver; }
  bool getReceiverIsAsync() const { return m_receiverIsAsync; }

  uint32_t m_heartbeatMs = 0;       // 0: no AbortCheck events
  int64_t m_preConsumedAmount = 0;  // counts as done from the start, as in a resumed transfer
  bool m_suppressPercent = false;   // the current phase does not move the percentage
  bool m_noHeartbeat = false;       // work that is reported fires no AbortCheck

 private:
  bool mustStop() const { return m_receiver->abortRequested() || (hostIsEnding && hostIsEnding()); }
  uint32_t computePercent(int64_t consumed) const;
  void firePercent(uint32_t percent);
  void fireAbortCheck();

  AsyncProgressEvent m_ownReceiver;
  ProgressEvent* m_receiver;
  bool m_receiverIsAsync;
  bool m_aborted = false;
  uint32_t m_percentDoneScale;
  uint32_t m_lastPercentFired = 0;
  uint32_t m_lastEventTick;
  uint32_t m_lastAbortCheckTick = 0;
  int64_t m_totalAmount;
  int64_t m_consumedAmount = 0;
};

// The monitor of one public call, made only if somebody listens. Without one, only AbortCurrent stops the call.
class ProgressMonitorPtr {
 public:
  ProgressMonitorPtr() = default;
  ProgressMonitorPtr(ProgressEvent* receiver, uint32_t heartbeatMs, uint32_t percentDoneScale,
                     int64_t totalAmount = 0) {
    if (receiver) m_monitor.emplace(receiver, heartbeatMs, percentDoneScale, totalAmount);
  }

  ProgressMonitor* getPm() { return m_monitor ? &*m_monitor : nullptr; }

  void consumeRemaining(LogBase& log);
  void progressReset(int64_t totalAmount, LogBase& log);
  bool get_Aborted(LogBase& log);

 private:
  std::optional<ProgressMonitor> m_monitor;
};

}  // namespace tolvane
