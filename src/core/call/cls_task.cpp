/*
 * Packs calls of methods, runs them now or on another thread, keeps what they gave, and runs
 * chains of such tasks. Arguments are pushed first, then setTaskFunction makes the task loaded;
 * RunSynchronously, or enqueue followed by runQueued, leads through run to runTask. The run lock
 * is held for the whole run, and those who ask for the result wait for it. The status is atomic
 * and leaves queued by compare-and-exchange, so a start and a cancel cannot both win.
 */
#include "core/call/cls_task.h"

#include <chrono>
#include <new>
#include <optional>

#include "core/call/waiting_frame.h"
#include "platform/file_api.h"
#include "platform/system.h"
#include "platform/working_directory.h"

namespace tolvane {

// Opens a member that scripts ask for something: a new log, in which only the version stands, and no lock.
struct _clsTaskBase::QuestionFrame {
  QuestionFrame(_clsTaskBase& task, const char* name) : m_log(task.m_log) {
    m_log.clearLog();
    m_log.EnterContext(name);
    logVersion(m_log);
  }
  ~QuestionFrame() { m_log.LeaveContext(); }
  LogBase& m_log;
};

// --- What tasks and chains share ---

_clsTaskBase::_clsTaskBase(const char* notLoadedError) : m_notLoadedError(notLoadedError) {
  static std::atomic<uint32_t> lastId{0};
  m_taskId = static_cast<int32_t>(++lastId & INT32_MAX);
}

// The texts are indexed by Status, which begins at 1, hence the empty one at 0; kQueued is 3 and
// gives "queued".
static const char* statusText(int32_t status) {
  static constexpr const char* texts[] = {"",        "empty",    "loaded",  "queued",
                                          "running", "canceled", "aborted", "completed"};
  return texts[status];
}

void _clsTaskBase::get_Status(XString& out) {
  QuestionFrame frame(*this, "Status");
  out.setFromUtf8(statusText(m_status));
}

void _clsTaskBase::get_UserData(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_userData.c_str());
}

void _clsTaskBase::put_UserData(const XString& text) {
  CritSecExitor lock(this);
  m_userData = text.getUtf8();
}

void _clsTaskBase::put_VerboseLogging(bool on) {
  const auto idle = lockRun();
  ClsBase::put_VerboseLogging(on);
}

// Returns with the run lock held and the status not queued. A queued task may have a free lock
// although its run is still to come, so the loop gives the lock back, sleeps for a moment to let
// runQueued take it, and then tries again for up to 50 ms. Between tries it cancels the task if
// the host is ending.
_clsTaskBase::RunLock _clsTaskBase::lockRun() {
  RunLock lock(m_runLock, std::try_to_lock);
  if (lock && m_status != kQueued) return lock;
  const WaitsForTask waits;
  const LocksLent lent;
  while (!lock || m_status == kQueued) {
    if (lock) {
      lock.unlock();
      sleepMs(1);
    }
    if (hostIsEnding && hostIsEnding()) Cancel();
    [[maybe_unused]] const bool isLocked = lock.try_lock_for(std::chrono::milliseconds(50));
  }
  return lock;
}

static thread_local constinit int32_t currentRunId = 0;

int32_t _clsTaskBase::idOfRunOnThisThread() { return currentRunId; }

bool _clsTaskBase::RunSynchronously() {
  const auto running = lockRun();
  return run(kLoaded);
}

// Takes the lock directly: lockRun would wait until the task is no longer queued, which is what
// this very call has to bring about.
bool _clsTaskBase::runQueued() {
  const std::lock_guard running(m_runLock);
  return run(kQueued);
}

bool _clsTaskBase::beginRun(Status from) { return m_status.compare_exchange_strong(from, kRunning); }

bool _clsTaskBase::run(Status from) {
  const LogContextExitor context(*this, "RunSynchronously");
  if (!beginRun(from)) {
    m_log.LogError(m_notLoadedError);
    m_log.LogData("taskState", statusText(m_status));
    return false;
  }
  currentRunId = m_taskId;  // a task calls no script, so no other run begins inside this one
  const bool ok = runTask(m_log);
  currentRunId = 0;
  return ok;
}

// The status becomes queued before the thread is started, because runQueued may come at once and
// accepts no other status. Without a thread it goes back to loaded, but only if this call had
// changed it.
bool _clsTaskBase::enqueue(const std::function<bool()>& startThread) {
  bool isFirst = false;
  if (const RunLock idle(m_runLock, std::try_to_lock); idle && m_status == kLoaded) {
    announce(m_taskId);
    m_status = kQueued;
    isFirst = true;
  }
  if (startThread()) return true;
  if (isFirst) m_status = kLoaded;
  return false;
}

bool _clsTaskBase::Cancel() {
  m_log.beginMethod("Cancel");
  const bool isLive = isRunning("currentTaskStatus", m_log);
  m_log.endMethod(_qxLogger::Outcome::Silent);
  if (!isLive) return false;
  // A queued task is taken back before its run begins. If the exchange fails it is no longer
  // queued, and a run under way can only be asked to stop.
  if (Status queued = kQueued; m_status.compare_exchange_strong(queued, kCanceled)) {
    dropWaiting(this);
  } else {
    stopRun();
  }
  return true;
}

bool _clsTaskBase::isRunning(const char* tag, LogBase& log) const {
  // Read once, so that the logged name and the answer agree. The loop makes capitals: 'q' - 'a' +
  // 'A' is 'Q', so queued is logged as TASK_STATUS_QUEUED.
  const Status status = m_status;
  std::string name = "TASK_STATUS_";
  for (const char* c = statusText(status); *c; ++c) name += static_cast<char>(*c - 'a' + 'A');
  log.LogData(tag, name.c_str());
  return status == kQueued || status == kRunning;
}

// --- ClsTask: the packed call ---

ClsTask::ClsTask() : _clsTaskBase("A task can only be run when it is in the loaded state.") {}
ClsTask::~ClsTask() = default;
ClsTask* ClsTask::createNew() { return new (std::nothrow) ClsTask; }

void ClsTask::pushIntArg(int32_t value) { m_args.emplace_back(value); }
void ClsTask::pushULongArg(uint32_t value) { m_args.emplace_back(value); }
void ClsTask::pushBoolArg(bool value) { m_args.emplace_back(value); }

void ClsTask::pushStringArg(const XString& text) {
  auto copy = std::make_unique<XString>();
  copy->setSecureX(text.isSecureX());
  copy->copyFromX(text);
  m_argBytes += copy->getSizeUtf8();
  m_args.emplace_back(std::move(copy));
}

void ClsTask::pushBinaryArg(const DataBuffer& bytes) {
  auto copy = std::make_unique<DataBuffer>();
  copy->append(bytes.getData(), bytes.getSize());
  m_argBytes += copy->getSize();
  m_args.emplace_back(std::move(copy));
}

void ClsTask::pushObjectArg(ClsBase* object) { m_args.emplace_back(Ref(object)); }

// Keeps the current directory, since it may have changed by the time the call runs. The status is
// set last, when everything that a run needs is in place; a plan without an object leaves the task
// empty.
void ClsTask::setTaskFunction(TaskPlan plan, TaskFunction function) {
  m_plan = std::move(plan);
  m_directory = currentDirectory();
  m_function = function;
  m_status = m_plan.object ? kLoaded : kEmpty;
}

// Null for an index out of range or another type, as nothing is converted: after pushIntArg(5),
// getIntArg gives 5 but getULongArg gives 0.
template <class T>
const T* ClsTask::arg(int i) const {
  return i >= 0 && static_cast<size_t>(i) < m_args.size() ? std::get_if<T>(&m_args[i]) : nullptr;
}

int32_t ClsTask::getIntArg(int i) const {
  const auto* value = arg<int32_t>(i);
  return value ? *value : 0;
}

uint32_t ClsTask::getULongArg(int i) const {
  const auto* value = arg<uint32_t>(i);
  return value ? *value : 0;
}

bool ClsTask::getBoolArg(int i) const {
  const auto* value = arg<bool>(i);
  return value && *value;
}

const XString& ClsTask::stringArg(int i) const {
  static thread_local const XString none;
  const auto* value = arg<std::unique_ptr<XString>>(i);
  return value ? **value : none;
}

const DataBuffer& ClsTask::binaryArg(int i) const {
  static thread_local const DataBuffer none;
  const auto* value = arg<std::unique_ptr<DataBuffer>>(i);
  return value ? **value : none;
}

ClsBase* ClsTask::getObjectArg(int i) const {
  const auto* value = arg<Ref<ClsBase>>(i);
  return value ? value->get() : nullptr;
}

// --- ClsTask: the result ---

void ClsTask::setResult(_qxTaskArg&& value) {
  m_result = std::move(value);
  // The index is copied to an atomic so that get_ResultType can read it without waiting for the
  // run.
  m_resultKind = static_cast<uint8_t>(m_result.index());
  m_resultBytes = 0;
  m_resultHasStatus = false;
}

void ClsTask::setStatusResult(_qxTaskArg&& value, bool ok) {
  setResult(std::move(value));
  m_resultHasStatus = true;
  m_resultStatus = ok;
}

void ClsTask::setBoolResult(bool value) { setStatusResult(value, value); }
// Without a status, false is a mere answer: get_TaskSuccess still says false, but hasFailed does
// not, so a chain goes on. After setBoolResult(false) a chain stops if it stops on failed tasks.
void ClsTask::setBoolResultNoStatus(bool value) { setResult(value); }
void ClsTask::setIntResult(int32_t value) { setResult(value); }
void ClsTask::setIntResultWithStatus(int32_t value) { setStatusResult(value, value >= 0); }
void ClsTask::setULongResult(uint32_t value) { setResult(value); }

// A failed call leaves a null text: the kind is still string, but GetResultString returns false.
// The size is stored last because setStatusResult resets it to 0.
void ClsTask::setStringResult(bool ok, XString& text) {
  std::unique_ptr<XString> taken;
  if (ok) {
    taken = std::make_unique<XString>();
    taken->setSecureX(text.isSecureX());
    taken->getUtf8Sb_rw().takeSb(text.getUtf8Sb_rw());
  }
  const int64_t size = taken ? taken->getSizeUtf8() : 0;
  setStatusResult(std::move(taken), ok);
  m_resultBytes = size;
}

void ClsTask::setBinaryResult(bool ok, DataBuffer& bytes) {
  auto taken = std::make_unique<DataBuffer>();
  taken->takeData(bytes);
  const int64_t size = taken->getSize();
  setStatusResult(std::move(taken), ok);
  m_resultBytes = size;
}

void ClsTask::setObjectResult(ClsBase* object, bool ok) { setStatusResult(Ref<ClsBase>::adopt(object), ok); }

bool ClsTask::GetResultBool() {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "GetResultBool");
  const auto* value = std::get_if<bool>(&m_result);
  return value && *value;
}

int32_t ClsTask::GetResultInt() {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "GetResultInt");
  // An unsigned result is accepted too and keeps its bits: 4294967295 is returned as -1.
  if (const auto* value = std::get_if<int32_t>(&m_result)) return *value;
  const auto* value = std::get_if<uint32_t>(&m_result);
  return value ? static_cast<int32_t>(*value) : 0;
}

bool ClsTask::GetResultString(XString& out) {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "GetResultString");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<XString>>(&m_result);
  return value && *value && out.copyFromX(**value);
}

bool ClsTask::GetResultBytes(DataBuffer& out) {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "GetResultBytes");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<DataBuffer>>(&m_result);
  if (!value || !*value) return false;
  out.takeData(**value);
  m_resultBytes = 0;
  return true;
}

bool ClsTask::CopyResultBytes(DataBuffer& out) {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "CopyResultBytes");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<DataBuffer>>(&m_result);
  return value && *value && out.append((*value)->getData(), (*value)->getSize());
}

Ref<ClsBase> ClsTask::GetResultObject(uint32_t classCode) {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "GetResultObject");
  const auto* value = std::get_if<Ref<ClsBase>>(&m_result);
  return value && *value && (*value)->getClassCode() == classCode ? *value : Ref<ClsBase>();
}

// Does not wait for the run. Text fetched from the object goes before the captured log, which is
// rendered only once the task has finished.
void ClsTask::get_ResultErrorText(XString& out) {
  QuestionFrame frame(*this, "ResultErrorText");
  StringBuffer text;
  {
    std::lock_guard guard(m_callLogLock);
    if (m_status == kCanceled)
      text.setString("The task was canceled before it began.\n");
    else if (!m_callLogText.empty())
      text.setString(m_callLogText);
    else if (get_Finished())
      m_callLog.renderText(text);
  }
  out.takeUtf8Sb(text);
}

void ClsTask::get_ResultType(XString& out) {
  QuestionFrame frame(*this, "ResultType");
  // The order must follow the alternatives of _qxTaskArg: a uint32_t has index 2 and gives ulong.
  static constexpr const char* names[] = {"void", "int", "ulong", "bool", "string", "bytes", "object"};
  out.setFromUtf8(names[m_resultKind]);
}

// --- ClsTask: running ---

void ClsTask::announce(int32_t runId) {
  if (m_tellOfRun) m_tellOfRun(runId);
}

bool ClsTask::callFunction(ClsBase& caller, LogBase& log) {
  bool called = false;
  _qxLogger::Capture capture(caller.m_log, m_callLog, m_callLogLock);
  std::optional<OwnDirectory> directory;
  if (m_directory != currentDirectory()) directory.emplace(m_directory);
  // An exception that got out would skip the end of runTask, and the status would stay at running.
  try {
    called = m_function(&caller, this);
  } catch (const std::exception& e) {
    log.LogError(e.what());
  } catch (...) {
    log.LogError("The call ended with an unknown exception.");
  }
  XString text;
  if (called && !capture.taken()) caller.get_LastErrorText(text);
  std::lock_guard guard(m_callLogLock);
  m_callLogText = text.getUtf8();
  return called;
}

bool ClsTask::runTask(LogBase& log) {
  if (log.m_verboseLogging) log.LogInfo("About to call task function...");
  m_taskSuccess = false;
  if (!m_plan.object || !m_function) {
    log.LogError("Internal error -- missing caller object or async function.");
    m_status = kAborted;
    return false;
  }
  setResult({});
  const bool called = callFunction(*m_plan.object, log);
  const auto* answer = std::get_if<bool>(&m_result);
  const bool aborted = m_event.abortRequested();
  // A bool result decides by itself, then a status given with the result, and else whether an
  // abort was requested. So setIntResultWithStatus(-1) gives false, but setIntResult(-1) gives
  // true unless aborted. Stored before the status, so that whoever sees the task finished reads
  // the final value.
  m_taskSuccess = called && (answer ? *answer : m_resultHasStatus ? m_resultStatus : !aborted);
  m_status = aborted ? kAborted : kCompleted;
  m_event.TaskCompleted(*this);
  return called;
}

// Again, perhaps: a chain that got one more task runs all of them.
bool ClsTask::runInChain(const std::atomic<bool>& isCanceled, LogBase& log) {
  // Clears the abort request of an earlier run. Being queued, whatever it was before, lets Cancel
  // take the task back while it waits for its turn.
  m_event.requestAbort(false);
  m_status = kQueued;
  const PlaceHolder turn(place(), [&] { return isCanceled || m_status != kQueued; });
  const std::lock_guard running(m_runLock);
  // The chain may have been canceled before this task was queued, when Cancel on the task had
  // nothing to stop; the flag still tells it here.
  if (isCanceled && Cancel()) return false;
  return beginRun(kQueued) && runTask(log);
}

// --- ClsTaskChain ---

ClsTaskChain::ClsTaskChain() : _clsTaskBase("A task chain can only be run when it is in the loaded state.") {}
ClsTaskChain* ClsTaskChain::createNew() { return new (std::nothrow) ClsTaskChain; }

ClsTaskChain::~ClsTaskChain() = default;

void ClsTaskChain::announce(int32_t runId) {
  m_announced = true;
  for (const Ref<ClsTask>& task : m_tasks) task->announce(runId);
}

bool ClsTaskChain::Append(ClsTask* task) {
  const auto idle = lockRun();
  QuestionFrame frame(*this, "Append");
  if (!task) return false;
  // Tests and marks in one step, so two chains cannot both take the same task.
  if (task->m_inChain.exchange(true)) {
    m_log.LogError("Task is already contained in a task chain.");
    return false;
  }
  {
    const CritSecExitor lock(this);
    m_tasks.emplace_back(task);
  }
  // Still set if a queued run was announced but never began, as after Cancel; the new task then
  // hears the same id as the others.
  if (m_announced) task->announce(get_TaskId());
  m_isCanceled = false;
  m_status = kLoaded;
  return true;
}

ClsTask* ClsTaskChain::GetTask(int32_t index) {
  QuestionFrame frame(*this, "GetTask");
  const CritSecExitor lock(this);
  if (index < 0 || static_cast<size_t>(index) >= m_tasks.size()) return nullptr;
  return Ref(m_tasks[index]).release();
}

int32_t ClsTaskChain::get_NumTasks() {
  QuestionFrame frame(*this, "NumTasks");
  const CritSecExitor lock(this);
  return static_cast<int32_t>(m_tasks.size());
}

// A call that was not made or a cancel ends the chain; a failed task does so only with
// m_stopOnFailedTask. If the second of three tasks fails, the third is not run and the chain is
// aborted; with the option off, all three run and it is completed.
bool ClsTaskChain::runTask(LogBase& log) {
  m_announced = false;
  for (const Ref<ClsTask>& task : m_tasks) {
    m_current = task.get();
    const bool called = task->runInChain(m_isCanceled, log);
    if (!called && !task->get_Finished()) log.LogInfo("Task chain internal failure.");
    if (!called || m_isCanceled || (m_stopOnFailedTask && task->hasFailed())) {
      m_status = kAborted;
      return false;
    }
  }
  m_status = kCompleted;
  return true;
}

void ClsTaskChain::stopRun() {
  // The flag comes before the look at m_current: if the chain moves on just then, the next task
  // finds the flag in runInChain.
  m_isCanceled = true;
  if (ClsTask* task = m_current) task->Cancel();
}

}  // namespace tolvane
