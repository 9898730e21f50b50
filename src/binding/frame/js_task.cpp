// Task and TaskChain. Run(callback) hands the work to Node's thread pool and calls back on the script's thread.
#include <uv.h>

#include "binding/frame/wrap.h"
#include "core/object/lent_locks.h"
#include "platform/system.h"

namespace tolvane::binding {

// One Run(callback), from the call until the callback has returned. It holds the task, not its JavaScript object, which
// may be collected meanwhile.
class TaskRun {
 public:
  TaskRun(Isolate* isolate, int id, _clsTaskBase* task, Local<v8::Function> callback)
      : m_task(task),
        m_classId(id),
        m_callback(isolate, callback),
        m_context(isolate, isolate->GetCurrentContext()),
        m_environment(node::GetCurrentEnvironment(isolate->GetCurrentContext())),
        m_hook(node::AddEnvironmentCleanupHook(isolate, environmentEnds, this)) {
    const Local<Object> resource = Object::New(isolate);  // carries the AsyncLocalStorage of the caller
    m_resource.Reset(isolate, resource);
    m_asyncContext = node::EmitAsyncInit(isolate, resource, "TolvaneTask");
    m_request.data = this;
    environment->runs.insert(this);
  }
  TaskRun(const TaskRun&) = delete;
  TaskRun& operator=(const TaskRun&) = delete;

  bool start(Isolate* isolate) {
    m_task->announceRun();
    return uv_queue_work(node::GetCurrentEventLoop(isolate), &m_request, work, completed) == 0;
  }
  // Whether the thread pool is done with it; asks a running task to abort.
  bool stop() {
    if (m_done || uv_cancel(reinterpret_cast<uv_req_t*>(&m_request)) == 0) return m_done = true;
    m_task->Cancel();
    return false;
  }
  ~TaskRun() {
    if (environment) environment->runs.erase(this);
    node::EmitAsyncDestroy(m_environment, m_asyncContext);
    node::RemoveEnvironmentCleanupHook(std::move(m_hook));
  }

 private:
  static void work(uv_work_t* request) {
    auto* run = static_cast<TaskRun*>(request->data);
    run->m_task->RunSynchronously();
    run->m_done = true;
  }

  static void completed(uv_work_t* request, int) {
    auto* run = static_cast<TaskRun*>(request->data);
    if (!run->m_ended) run->callBack();
    const auto ended = run->m_ended;
    void* argument = run->m_endedArgument;
    delete run;
    if (ended) ended(argument);
  }

  void callBack() {
    Isolate* isolate = environment->isolate;
    const v8::HandleScope scope(isolate);
    const Local<v8::Context> context = m_context.Get(isolate);
    const v8::Context::Scope inContext(context);
    Local<Object> object;
    if (!adopt(isolate, m_classId, Ref(m_task).release()).ToLocal(&object)) return;
    Local<Value> argument = object;
    const node::CallbackScope asCallback(isolate, m_resource.Get(isolate), m_asyncContext);
    // What the function throws becomes an "uncaughtException".
    [[maybe_unused]] const v8::MaybeLocal<Value> ignored =
        m_callback.Get(isolate)->Call(context, context->Global(), 1, &argument);
  }

  // A worker is ending: its loop runs once more for each task, but no JavaScript does.
  static void environmentEnds(void* self, void (*done)(void*), void* argument) {
    auto* run = static_cast<TaskRun*>(self);
    run->m_ended = done;
    run->m_endedArgument = argument;
    stopTasks(nullptr);
  }

  uv_work_t m_request;
  Ref<_clsTaskBase> m_task;
  int m_classId;
  v8::Global<v8::Function> m_callback;
  v8::Global<v8::Context> m_context;
  v8::Global<Object> m_resource;
  node::async_context m_asyncContext;
  node::Environment* m_environment;
  node::AsyncCleanupHookHandle m_hook;
  std::atomic<bool> m_done{false};
  void (*m_ended)(void*) = nullptr;
  void* m_endedArgument = nullptr;
};

// Node waits at its exit for the threads of the pool. A task that is just about to start, or the next one of a chain,
// has to be asked again.
void stopTasks(void*) {
  if (!environment) return;
  const LocksLent lent;  // it may be a progress function that ends the process
  const auto allStopped = [] {
    bool all = true;
    for (TaskRun* run : environment->runs) all &= run->stop();
    return all;
  };
  while (!allStopped()) sleepMs(1);
}

template <class Own>
static void runTask(const FunctionCallbackInfo<Value>& info) {
  Isolate* isolate = info.GetIsolate();
  const Wrap* wrap = unwrap(info.Holder());
  if (!wrap->pub) return;
  auto* task = static_cast<_clsTaskBase*>(static_cast<Own*>(wrap->pub));
  if (!info[0]->IsFunction()) {
    info.GetReturnValue().Set(task->RunSynchronously());
    return;
  }
  auto* run = new TaskRun(isolate, classId<Own>, task, info[0].As<v8::Function>());
  const bool started = run->start(isolate);
  if (!started) delete run;
  info.GetReturnValue().Set(started);
}

struct JsTask : Bind<ClsTask> {
  static constexpr Row rows[] = {
      prop<&ClsTask::get_Finished>("Finished"),
      prop<&ClsTask::get_HeartbeatMs, &ClsTask::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsTask::get_Inert>("Inert"),
      prop<&ClsTask::get_KeepProgressLog, &ClsTask::put_KeepProgressLog>("KeepProgressLog"),
      prop<&ClsTask::get_Live>("Live"),
      prop<&ClsTask::get_PercentDone>("PercentDone"),
      prop<&ClsTask::get_ProgressLogSize>("ProgressLogSize"),
      prop<&ClsTask::get_ResultErrorText>("ResultErrorText"),
      prop<&ClsTask::get_ResultType>("ResultType"),
      prop<&ClsTask::get_Status>("Status"),
      prop<&ClsTask::get_StatusInt>("StatusInt"),
      prop<&ClsTask::get_TaskId>("TaskId"),
      prop<&ClsTask::get_TaskSuccess>("TaskSuccess"),
      prop<&ClsTask::get_UserData, &ClsTask::put_UserData>("UserData"),
      answer<&ClsTask::Cancel>("Cancel"),
      call<&ClsTask::ClearProgressLog>("ClearProgressLog"),
      method<&ClsTask::CopyResultBytes>("CopyResultBytes"),
      answer<&ClsTask::GetResultBool>("GetResultBool"),
      method<&ClsTask::GetResultBytes>("GetResultBytes"),
      method<&ClsTask::GetResultInt>("GetResultInt"),
      method<&ClsTask::GetResultString>("GetResultString"),
      method<&ClsTask::ProgressInfoName>("ProgressInfoName"),
      method<&ClsTask::ProgressInfoValue>("ProgressInfoValue"),
      call<&ClsTask::RemoveProgressInfo>("RemoveProgressInfo"),
      {"Run", runTask<ClsTask>},
      call<&ClsTask::SleepMs>("SleepMs"),
  };
};
static const Register<JsTask> task("Task");

struct JsTaskChain : Bind<ClsTaskChain> {
  static constexpr Row rows[] = {
      prop<&ClsTaskChain::get_Finished>("Finished"),
      prop<&ClsTaskChain::get_HeartbeatMs, &ClsTaskChain::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsTaskChain::get_Inert>("Inert"),
      prop<&ClsTaskChain::get_Live>("Live"),
      prop<&ClsTaskChain::get_NumTasks>("NumTasks"),
      prop<&ClsTaskChain::get_Status>("Status"),
      prop<&ClsTaskChain::get_StatusInt>("StatusInt"),
      prop<&ClsTaskChain::get_StopOnFailedTask, &ClsTaskChain::put_StopOnFailedTask>("StopOnFailedTask"),
      method<&ClsTaskChain::Append>("Append"),
      method<&ClsTaskChain::Cancel>("Cancel"),
      method<&ClsTaskChain::GetTask>("GetTask"),
      {"Run", runTask<ClsTaskChain>},
      call<&ClsTaskChain::SleepMs>("SleepMs"),
  };
};
static const Register<JsTaskChain> chain("TaskChain");

}  // namespace tolvane::binding
