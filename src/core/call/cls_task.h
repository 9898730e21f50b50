// A packaged call of a public method, to be run later on any thread, and lists of them.
//
// The Async twin of a method makes a ClsTask: it pushes the arguments in the order of the call and sets the function
// that makes the call (taskFunction in call.h). Properties that tell how a running task fares take no lock; results
// wait until it has finished.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <variant>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/call/progress.h"
#include "core/object/ref.h"
#include "core/object/threads.h"
#include "core/string/xstring.h"

namespace tolvane {

class _clsTaskBase : public ClsBase {
 public:
  enum Status : int32_t {
    kEmpty = 1,
    kLoaded = 2,
    kQueued = 3,
    kRunning = 4,
    kCanceled = 5,
    kAborted = 6,
    kCompleted = 7
  };

  /// 1 empty, 2 loaded, 3 queued, 4 running, 5 canceled, 6 aborted, 7 completed.
  int32_t get_StatusInt() const { return m_status; }
  /// `empty`, `loaded`, `queued`, `running`, `canceled`, `aborted` or `completed`.
  void get_Status(XString& out);
  /// Whether it has ended, in any way.
  bool get_Finished() const { return m_status >= kCanceled; }
  /// Whether it was not started yet.
  bool get_Inert() const { return m_status <= kLoaded; }
  /// Whether it is queued or running.
  bool get_Live() const { return m_status == kQueued || m_status == kRunning; }
  /// A number of its own.
  int32_t get_TaskId() const { return m_taskId; }
  /// Any text that you want to keep with it.
  void get_UserData(XString& out);
  void put_UserData(const XString& text);
  void put_VerboseLogging(bool on);  // waits, since the run reads it

  bool RunSynchronously();  // once only
  // The same on another thread, which calls runQueued some time later. False when there is none.
  bool enqueue(const std::function<bool()>& startThread);
  bool runQueued();
  virtual WorkPlace place() const { return {this}; }
  virtual ThreadKind threadKind() const { return ThreadKind::Task; }
  static int32_t idOfRunOnThisThread();  // the TaskId of the chain, or of a task that runs by itself; else 0
  /// Asks the running call to stop, or takes back one that waits for its turn; false when there is none.
  bool Cancel();

 protected:
  struct QuestionFrame;
  explicit _clsTaskBase(const char* notLoadedError);
  // Held for a whole run, and so by whatever waits for its end, also of one that has not begun yet. The object's own lock
  // is never held for long.
  using RunLock = std::unique_lock<std::timed_mutex>;
  [[nodiscard]] RunLock lockRun();
  bool beginRun(Status from);                // with that lock. False: it has another status
  virtual bool runTask(LogBase& log) = 0;    // with that lock
  virtual void stopRun() = 0;                // from any thread
  virtual void announce(int32_t runId) = 0;  // tells at once who has to know of a run that begins some time later
  bool isRunning(const char* tag, LogBase& log) const;  // logs the status under the tag

  std::atomic<Status> m_status{kEmpty};
  std::timed_mutex m_runLock;

 private:
  bool run(Status from);

  const char* m_notLoadedError;
  int32_t m_taskId;
  std::string m_userData;
};

// One argument or result.
using _qxTaskArg = std::variant<std::monostate, int32_t, uint32_t, bool, std::unique_ptr<XString>,
                                std::unique_ptr<DataBuffer>, Ref<ClsBase>>;

/// A call that an `...Async` method has packed. `Run` makes it on another thread; then `TaskSuccess` and the result can
/// be asked for.
class ClsTask : public _clsTaskBase {
 public:
  using TaskFunction = bool (*)(ClsBase* caller, ClsTask* task);  // false: the call was not made

  static ClsTask* createNew();

  // Packing the call.
  void pushIntArg(int32_t value);
  void pushULongArg(uint32_t value);
  void pushBoolArg(bool value);
  void pushStringArg(const XString& text);
  void pushBinaryArg(const DataBuffer& bytes);
  void pushObjectArg(ClsBase* object);
  void setTaskFunction(TaskPlan plan, TaskFunction function);
  void onAnnouncement(std::function<void(int32_t runId)> tell) { m_tellOfRun = std::move(tell); }

  // For the task function: arguments from 0 on. An argument of another kind reads as 0, false, empty or null.
  int32_t getIntArg(int i) const;
  uint32_t getULongArg(int i) const;
  bool getBoolArg(int i) const;
  const XString& stringArg(int i) const;
  const DataBuffer& binaryArg(int i) const;
  ClsBase* getObjectArg(int i) const;
  ProgressEvent* getProgressEvent() { return &m_event; }

  // For the task function: the result, and whether it tells the success of the call.
  void setBoolResult(bool value);
  void setBoolResultNoStatus(bool value);
  void setIntResult(int32_t value);
  void setIntResultWithStatus(int32_t value);  // success: not negative
  void setULongResult(uint32_t value);
  void setStringResult(bool ok, XString& text);      // takes the text
  void setBinaryResult(bool ok, DataBuffer& bytes);  // takes the bytes
  void setObjectResult(ClsBase* object, bool ok);    // takes the caller's reference

  WorkPlace place() const override { return {this, m_plan.object.get(), m_plan.line}; }
  ThreadKind threadKind() const override { return m_plan.listens ? ThreadKind::Listener : ThreadKind::Task; }

  /// What the call has given, if that is true or false.
  bool GetResultBool();
  /// The number that the call has given.
  int32_t GetResultInt();
  /// The text that the call has given.
  bool GetResultString(XString& out);
  /// Takes the bytes that the call has given, which are there only once.
  bool GetResultBytes(DataBuffer& out);
  /// The bytes that the call has given.
  bool CopyResultBytes(DataBuffer& out);
  Ref<ClsBase> GetResultObject(uint32_t classCode);

  /// The log of the call: the reason when it has failed.
  void get_ResultErrorText(XString& out);
  /// The kind of the result: `bool`, `int`, `ulong`, `string`, `bytes`, `object` or `void`.
  void get_ResultType(XString& out);
  /// Whether the call succeeded.
  bool get_TaskSuccess() const { return m_taskSuccess; }
  /// How much of the call is done.
  int32_t get_PercentDone() const { return static_cast<int32_t>(m_event.m_lastPercentDone); }
  /// Keeps what the call tells about its progress: see `ProgressInfoName`.
  bool get_KeepProgressLog() const { return m_event.m_keepProgressLog; }
  void put_KeepProgressLog(bool keep) { m_event.m_keepProgressLog = keep; }
  /// How much the call has told about its progress.
  int32_t get_ProgressLogSize() const { return m_event.progressLogSize(); }
  /// Forgets what the call has told about its progress.
  void ClearProgressLog() { m_event.clearProgressLog(); }
  /// The name of something that the call has told, by its index.
  bool ProgressInfoName(int32_t index, XString& out) const { return m_event.progressInfoName(index, out); }
  /// The value of something that the call has told, by its index.
  bool ProgressInfoValue(int32_t index, XString& out) const { return m_event.progressInfoValue(index, out); }
  /// Forgets something that the call has told, by its index.
  void RemoveProgressInfo(int32_t index) { m_event.removeProgressInfo(index); }

  int64_t heapBytes() const override { return m_argBytes + m_resultBytes; }

 private:
  friend class ClsTaskChain;
  ClsTask();
  ~ClsTask() override;
  bool runTask(LogBase& log) override;
  void stopRun() override { m_event.requestAbort(); }
  void announce(int32_t runId) override;
  bool runInChain(const std::atomic<bool>& isCanceled, LogBase& log);
  bool hasFailed() const { return m_status != kCompleted || (m_resultHasStatus && !m_resultStatus); }
  template <class T>
  const T* arg(int i) const;
  bool callFunction(ClsBase& caller, LogBase& log);
  void setResult(_qxTaskArg&& value);
  void setStatusResult(_qxTaskArg&& value, bool ok);

  TaskPlan m_plan;
  std::string m_directory;  // for relative paths
  TaskFunction m_function = nullptr;
  std::function<void(int32_t)> m_tellOfRun;
  std::vector<_qxTaskArg> m_args;
  _qxTaskArg m_result;
  std::atomic<int64_t> m_argBytes{0}, m_resultBytes{0};  // of texts and bytes
  std::atomic<uint8_t> m_resultKind{0};
  bool m_resultHasStatus = false;
  bool m_resultStatus = true;
  std::atomic<bool> m_taskSuccess{false};
  std::atomic<bool> m_inChain{false};
  AsyncProgressEvent m_event;
  std::mutex m_callLogLock;
  _qxErrorLog m_callLog;
  std::string m_callLogText;  // of a call that kept its log elsewhere
};

/// Tasks that run one after the other.
class ClsTaskChain : public _clsTaskBase {
 public:
  static ClsTaskChain* createNew();

  /// Appends a task.
  bool Append(ClsTask* task);
  /// A task by its index.
  ClsTask* GetTask(int32_t index);
  /// The number of tasks.
  int32_t get_NumTasks();
  /// The tasks behind one that fails are not run, as at first.
  bool get_StopOnFailedTask() const { return m_stopOnFailedTask; }
  void put_StopOnFailedTask(bool stop) { m_stopOnFailedTask = stop; }

 private:
  ClsTaskChain();
  ~ClsTaskChain() override;
  bool runTask(LogBase& log) override;
  void stopRun() override;
  void announce(int32_t runId) override;

  std::atomic<bool> m_stopOnFailedTask{true};
  std::vector<Ref<ClsTask>> m_tasks;  // changed with the locks of the run and of the object, read with either
  bool m_announced = false;
  std::atomic<bool> m_isCanceled{false};
  std::atomic<ClsTask*> m_current{nullptr};  // runs now, or ran last
};

}  // namespace tolvane
