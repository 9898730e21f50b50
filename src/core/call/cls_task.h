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

  int32_t get_StatusInt() const { return m_status; }
  void get_Status(XString& out);  // this one and the two of ClsTask begin a new log
  bool get_Finished() const { return m_status >= kCanceled; }
  bool get_Inert() const { return m_status <= kLoaded; }
  bool get_Live() const { return m_status == kQueued || m_status == kRunning; }
  int32_t get_TaskId() const { return m_taskId; }
  void get_UserData(XString& out);
  void put_UserData(const XString& text);
  void put_VerboseLogging(bool on);  // waits, since the run reads it

  bool RunSynchronously();  // once only
  // It was handed to another thread, which begins some time later. What has to know of it at once is told here.
  void announceRun();
  static int32_t idOfRunOnThisThread();  // the TaskId of the chain, or of a task that runs by itself; else 0
  virtual bool Cancel() = 0;             // asks a running call to stop; false when nothing runs

 protected:
  struct QuestionFrame;
  explicit _clsTaskBase(const char* notLoadedError);
  // Held for a whole run, and so by whatever waits for its end. The object's own lock is never held for long.
  [[nodiscard]] std::unique_lock<std::mutex> lockRun();
  virtual bool runTask(LogBase& log) = 0;  // with that lock
  virtual void announce(int32_t runId) = 0;
  bool isRunning(const char* tag, LogBase& log) const;  // logs the status under the tag

  std::atomic<Status> m_status{kEmpty};

 private:
  const char* m_notLoadedError;
  int32_t m_taskId;
  std::mutex m_runLock;
  std::string m_userData;
};

// One argument or result.
using _qxTaskArg = std::variant<std::monostate, int32_t, uint32_t, bool, std::unique_ptr<XString>,
                                std::unique_ptr<DataBuffer>, Ref<ClsBase>>;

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
  void setTaskFunction(ClsBase* caller, TaskFunction function);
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
  void setObjectResult(ClsBase* object);             // takes the caller's reference

  bool Cancel() override;

  bool GetResultBool();
  int32_t GetResultInt();
  bool GetResultString(XString& out);
  bool GetResultBytes(DataBuffer& out);  // moves the bytes out
  bool CopyResultBytes(DataBuffer& out);
  Ref<ClsBase> GetResultObject(uint32_t classCode);

  void get_ResultErrorText(XString& out);  // the log of the call
  void get_ResultType(XString& out);
  bool get_TaskSuccess() const { return m_taskSuccess; }
  int32_t get_PercentDone() const { return static_cast<int32_t>(m_event.m_lastPercentDone); }
  bool get_KeepProgressLog() const { return m_event.m_keepProgressLog; }
  void put_KeepProgressLog(bool keep) { m_event.m_keepProgressLog = keep; }
  int32_t get_ProgressLogSize() const { return m_event.progressLogSize(); }
  void ClearProgressLog() { m_event.clearProgressLog(); }
  bool ProgressInfoName(int32_t index, XString& out) const { return m_event.progressInfoName(index, out); }
  bool ProgressInfoValue(int32_t index, XString& out) const { return m_event.progressInfoValue(index, out); }
  void RemoveProgressInfo(int32_t index) { m_event.removeProgressInfo(index); }

  int64_t heapBytes() const override { return m_argBytes + m_resultBytes; }

 private:
  friend class ClsTaskChain;
  ClsTask();
  ~ClsTask() override;
  bool runTask(LogBase& log) override;
  void announce(int32_t runId) override;
  template <class T>
  const T* arg(int i) const;
  bool callFunction(ClsBase& caller, LogBase& log);
  void setResult(_qxTaskArg&& value);
  void setStatusResult(_qxTaskArg&& value, bool ok);

  Ref<ClsBase> m_caller;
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

class ClsTaskChain : public _clsTaskBase {
 public:
  static ClsTaskChain* createNew();

  bool Append(ClsTask* task);
  ClsTask* GetTask(int32_t index);  // with a reference for the caller
  int32_t get_NumTasks();
  bool get_StopOnFailedTask() const { return m_stopOnFailedTask; }
  void put_StopOnFailedTask(bool stop) { m_stopOnFailedTask = stop; }
  bool Cancel() override;

 private:
  ClsTaskChain();
  ~ClsTaskChain() override;
  bool runTask(LogBase& log) override;
  void announce(int32_t runId) override;

  std::atomic<bool> m_stopOnFailedTask{true};
  std::vector<Ref<ClsTask>> m_tasks;
  bool m_announced = false;
  std::atomic<ClsTask*> m_current{nullptr};  // runs now, or ran last
};

}  // namespace tolvane
