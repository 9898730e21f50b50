#include "core/cls_task.h"

#include <new>

namespace tolvane {

// A member that scripts ask for something begins a new log, in which only the version stands.
namespace {
struct Question {
  Question(ClsBase& object, LogBase& log, const char* name) : m_log(log) {
    log.clearLog();
    log.EnterContext(name);
    object.logVersion(log);
  }
  ~Question() { m_log.LeaveContext(); }
  LogBase& m_log;
};
}  // namespace

// --- What tasks and chains share ---

_clsTaskBase::_clsTaskBase(const char* notLoadedError) : m_notLoadedError(notLoadedError) {
  static std::atomic<uint32_t> lastId{0};
  m_taskId = static_cast<int32_t>(++lastId & INT32_MAX);
}

static const char* statusText(int32_t status) {
  static constexpr const char* texts[] = {"",        "empty",    "loaded",  "queued",
                                          "running", "canceled", "aborted", "completed"};
  return texts[status];
}

void _clsTaskBase::get_Status(XString& out) {
  Question question(*this, m_log, "Status");
  out.setFromUtf8(statusText(m_status));
}

void _clsTaskBase::get_UserData(XString& out) {
  std::lock_guard guard(m_userDataLock);
  out.setFromUtf8(m_userData.c_str());
}

void _clsTaskBase::put_UserData(const XString& text) {
  std::lock_guard guard(m_userDataLock);
  m_userData = text.getUtf8();
}

bool _clsTaskBase::RunSynchronously() {
  MethodFrame frame(*this, "RunSynchronously");
  frame.quiet();
  if (m_status == kLoaded) return runTask(frame.log);
  frame.log.LogError(m_notLoadedError);
  frame.log.LogData("taskState", statusText(m_status));
  return false;
}

bool _clsTaskBase::isRunning(const char* tag, LogBase& log) const {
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
  m_args.emplace_back(std::move(copy));
}

void ClsTask::pushBinaryArg(const DataBuffer& bytes) {
  auto copy = std::make_unique<DataBuffer>();
  copy->append(bytes.getData(), bytes.getSize());
  m_args.emplace_back(std::move(copy));
}

void ClsTask::pushObjectArg(ClsBase* object) {
  auto holder = std::make_unique<_clsBaseHolder>();
  holder->setClsBaseRef(object);
  m_args.emplace_back(std::move(holder));
}

void ClsTask::setTaskFunction(ClsBase* caller, TaskFunction function) {
  m_caller.setClsBaseRef(caller);
  m_function = function;
  m_status = m_caller.get() ? kLoaded : kEmpty;
}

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
  const auto* value = arg<std::unique_ptr<_clsBaseHolder>>(i);
  return value ? (*value)->get() : nullptr;
}

// --- ClsTask: the result ---

void ClsTask::setResult(_qxTaskArg&& value) {
  m_result = std::move(value);
  m_resultKind = static_cast<uint8_t>(m_result.index());
  m_resultHasStatus = false;
}

void ClsTask::setStatusResult(_qxTaskArg&& value, bool ok) {
  setResult(std::move(value));
  m_resultHasStatus = true;
  m_resultStatus = ok;
}

void ClsTask::setBoolResult(bool value) { setStatusResult(value, value); }
void ClsTask::setBoolResultNoStatus(bool value) { setResult(value); }
void ClsTask::setIntResult(int32_t value) { setResult(value); }
void ClsTask::setIntResultWithStatus(int32_t value) { setStatusResult(value, value >= 0); }
void ClsTask::setULongResult(uint32_t value) { setResult(value); }

void ClsTask::setStringResult(bool ok, XString& text) {
  std::unique_ptr<XString> taken;
  if (ok) {
    taken = std::make_unique<XString>();
    taken->setSecureX(text.isSecureX());
    taken->takeUtf8Sb(text.getUtf8Sb_rw());
  }
  setStatusResult(std::move(taken), ok);
}

void ClsTask::setBinaryResult(bool ok, DataBuffer& bytes) {
  auto taken = std::make_unique<DataBuffer>();
  taken->takeData(bytes);
  setStatusResult(std::move(taken), ok);
}

void ClsTask::setObjectResult(ClsBase* object) {
  std::unique_ptr<_clsBaseHolder> holder;
  if (object) {
    holder = std::make_unique<_clsBaseHolder>();
    holder->setClsBase(object);
  }
  setStatusResult(std::move(holder), object != nullptr);
}

bool ClsTask::GetResultBool() {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetResultBool");
  const auto* value = std::get_if<bool>(&m_result);
  return value && *value;
}

int32_t ClsTask::GetResultInt() {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetResultInt");
  if (const auto* value = std::get_if<int32_t>(&m_result)) return *value;
  const auto* value = std::get_if<uint32_t>(&m_result);
  return value ? static_cast<int32_t>(*value) : 0;
}

bool ClsTask::GetResultString(XString& out) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetResultString");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<XString>>(&m_result);
  return value && *value && out.copyFromX(**value);
}

bool ClsTask::GetResultBytes(DataBuffer& out) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetResultBytes");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<DataBuffer>>(&m_result);
  if (!value || !*value) return false;
  out.takeData(**value);
  return true;
}

bool ClsTask::CopyResultBytes(DataBuffer& out) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "CopyResultBytes");
  out.clear();
  const auto* value = std::get_if<std::unique_ptr<DataBuffer>>(&m_result);
  return value && *value && out.append((*value)->getData(), (*value)->getSize());
}

ClsBase* ClsTask::GetResultObject(uint32_t classCode) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetResultObject");
  const auto* value = std::get_if<std::unique_ptr<_clsBaseHolder>>(&m_result);
  ClsBase* object = value && *value ? (*value)->get() : nullptr;
  return object && object->getClassCode() == classCode ? object : nullptr;
}

void ClsTask::get_ResultErrorText(XString& out) {
  Question question(*this, m_log, "ResultErrorText");
  StringBuffer text;
  {
    std::lock_guard guard(m_callLogLock);
    if (!m_callLogText.empty())
      text.setString(m_callLogText);
    else if (get_Finished())
      m_callLog.renderText(text);
  }
  out.takeUtf8Sb(text);
}

void ClsTask::get_ResultType(XString& out) {
  Question question(*this, m_log, "ResultType");
  static constexpr const char* names[] = {"void", "int", "ulong", "bool", "string", "bytes", "object"};
  out.setFromUtf8(names[m_resultKind]);
}

// --- ClsTask: running ---

bool ClsTask::callFunction(ClsBase& caller, LogBase& log) {
  bool called = false;
  _qxLogger::Capture capture(caller.m_log, m_callLog, m_callLogLock);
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
  CritSecExitor lock(this);
  _clsBaseHolder self;  // a callback may drop the last other reference
  self.setClsBaseRef(this);
  if (log.m_verboseLogging) log.LogInfo("About to call task function...");
  m_taskSuccess = false;
  ClsBase* caller = m_caller.get();
  if (!caller || !m_function) {
    log.LogError("Internal error -- missing caller object or async function.");
    return false;
  }
  m_event.requestAbort(false);
  m_status = kRunning;
  setResult({});
  const bool called = callFunction(*caller, log);
  const auto* answer = std::get_if<bool>(&m_result);
  m_taskSuccess = called && (answer ? *answer : !m_resultHasStatus || m_resultStatus);
  m_status = m_event.abortRequested() ? kAborted : kCompleted;
  m_event.TaskCompleted(*this);
  return called;
}

bool ClsTask::Cancel() {
  m_log.beginMethod("Cancel");
  const bool running = isRunning("currentTaskStatus", m_log);
  if (running) m_event.requestAbort();
  m_log.endMethod(_qxLogger::Outcome::Silent);
  return running;
}

// --- ClsTaskChain ---

ClsTaskChain::ClsTaskChain() : _clsTaskBase("A task chain can only be run when it is in the loaded state.") {}
ClsTaskChain* ClsTaskChain::createNew() { return new (std::nothrow) ClsTaskChain; }

ClsTaskChain::~ClsTaskChain() {
  for (ClsTask* task : m_tasks) task->decRefCount();
}

bool ClsTaskChain::Append(ClsTask* task) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "Append");
  if (!task) return false;
  if (task->m_inChain.exchange(true)) {
    m_log.LogError("Task is already contained in a task chain.");
    return false;
  }
  task->incRefCount();
  m_tasks.push_back(task);
  m_status = kLoaded;
  return true;
}

ClsTask* ClsTaskChain::GetTask(int32_t index) {
  CritSecExitor lock(this);
  Question question(*this, m_log, "GetTask");
  if (index < 0 || static_cast<size_t>(index) >= m_tasks.size()) return nullptr;
  m_tasks[index]->incRefCount();
  return m_tasks[index];
}

int32_t ClsTaskChain::get_NumTasks() {
  CritSecExitor lock(this);
  Question question(*this, m_log, "NumTasks");
  return static_cast<int32_t>(m_tasks.size());
}

bool ClsTaskChain::runTask(LogBase& log) {
  CritSecExitor lock(this);
  m_status = kRunning;
  for (size_t i = 0; i < m_tasks.size(); ++i) {  // a task's callback may append another
    ClsTask* task = m_tasks[i];
    m_current = task;
    if (!task->runTask(log)) {
      log.LogInfo("Task chain internal failure.");
      m_status = kAborted;
      return false;
    }
    if (m_stopOnFailedTask && task->m_resultHasStatus && !task->m_resultStatus) {
      m_status = kAborted;
      return false;
    }
  }
  m_status = kCompleted;
  return true;
}

bool ClsTaskChain::Cancel() {
  m_log.beginMethod("Cancel");
  const bool running = isRunning("initialTaskStatus", m_log);
  m_log.endMethod(_qxLogger::Outcome::Silent);
  if (!running) return false;
  ClsTask* task = m_current;
  return !task || task->Cancel();
}

}  // namespace tolvane
