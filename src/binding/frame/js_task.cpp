// Task and TaskChain. Run(callback) makes the call on a thread of its own and calls back on the script's thread.
#include <uv.h>

#include <deque>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "binding/frame/wrap.h"
#include "core/object/lent_locks.h"
#include "core/object/threads.h"

namespace tolvane::binding {

// One Run(callback), from the call until the callback has returned. It holds the task, not its JavaScript object, which
// may be collected meanwhile. It is made and ended on the script's thread.
class TaskRun {
 public:
  // Keeps what the later callback needs from the moment of the call: the function, its context and
  // the async state. The resource object and the async context tell Node's async hooks that the
  // callback belongs to this Run.
  TaskRun(Isolate* isolate, int id, _clsTaskBase* task, Local<v8::Function> callback)
      : m_task(task),
        m_classId(id),
        m_callback(isolate, callback),
        m_context(isolate, isolate->GetCurrentContext()),
        m_store(isolate),
        m_environment(node::GetCurrentEnvironment(isolate->GetCurrentContext())) {
    const Local<Object> resource = Object::New(isolate);
    m_resource.Reset(isolate, resource);
    m_asyncContext = node::EmitAsyncInit(isolate, resource, "TolvaneTask");
  }
  // A copy would report the end of the same async context twice.
  TaskRun(const TaskRun&) = delete;
  TaskRun& operator=(const TaskRun&) = delete;
  ~TaskRun() { node::EmitAsyncDestroy(m_environment, m_asyncContext); }

  // Runs on the script's thread, from the event loop, where no handle scope or context is open
  // yet. So it opens both itself.
  void callBack(Isolate* isolate) {
    const v8::HandleScope scope(isolate);
    const Local<v8::Context> context = m_context.Get(isolate);
    const v8::Context::Scope inContext(context);
    Local<Object> object;
    // The callback gets a new JavaScript object for the task, not the one on which Run was called.
    // adopt takes over a reference, so it is handed one of its own while m_task keeps its hold. If
    // no object can be made, the callback is not called.
    if (!adopt(isolate, m_classId, Ref(m_task).release(), sizeof *m_task).ToLocal(&object)) return;
    Local<Value> argument = object;
    // When this scope closes, after the call, Node runs the nextTick queue and the microtasks, so
    // promises settled in the callback go on at once.
    const node::CallbackScope asCallback(isolate, m_resource.Get(isolate), m_asyncContext);
    m_store.restore(isolate);
    // What the function throws becomes an "uncaughtException".
    [[maybe_unused]] const v8::MaybeLocal<Value> ignored =
        m_callback.Get(isolate)->Call(context, context->Global(), 1, &argument);
  }

 private:
  Ref<_clsTaskBase> m_task;
  int m_classId;
  v8::Global<v8::Function> m_callback;
  v8::Global<v8::Context> m_context;
  AsyncStore m_store;
  v8::Global<Object> m_resource;
  node::async_context m_asyncContext;
  node::Environment* m_environment;
};

// The runs of one environment. Node's loop goes on while there are any, and hears of their ends here.
class TaskRuns {
 public:
  explicit TaskRuns(Isolate* isolate) : m_isolate(isolate) {
    // uv_async_send is the one libuv call that other threads may make. It wakes the loop, which
    // then calls deliver on the script's thread.
    uv_async_init(node::GetCurrentEventLoop(isolate), &m_ended, deliver);
    m_ended.data = this;
    // An open handle would keep the process from ending, so it counts for the loop only while runs
    // are under way.
    uv_unref(reinterpret_cast<uv_handle_t*>(&m_ended));
    m_hook = node::AddEnvironmentCleanupHook(isolate, environmentEnds, this);
  }
  TaskRuns(const TaskRuns&) = delete;
  TaskRuns& operator=(const TaskRuns&) = delete;

  // Enters the run first, then offers the task a function that starts its thread. Returns whether
  // the task accepted it; if not, the run is removed and its callback never comes.
  bool start(int id, _clsTaskBase* task, Local<v8::Function> callback) {
    // Numbers are not used twice, so a late report cannot hit another run.
    const uint64_t number = ++m_lastNumber;
    // Built in its place in the map, because a TaskRun can be neither copied nor moved.
    m_running.try_emplace(number, m_isolate, id, task, callback);
    const bool started = task->enqueue([=, this] {
      const Ref held(task);
      // End cannot be copied, but the work may be, so its copies share one End. The run is
      // reported once, when the last of them is gone. The reference in held keeps the task alive
      // until then.
      auto work = [held, end = std::make_shared<const End>(*this, number)] { held->runQueued(); };
      return startThread(
          task->threadKind(), std::move(work), [held] { held->Cancel(); }, task->place());
    });
    if (!started) m_running.erase(number);
    keepLoopAlive();
    return started;
  }

 private:
  // Goes with the work of a run, whether that was done or dropped.
  struct End {
    End(TaskRuns& of, uint64_t run) : runs(of), number(run) {}
    End(const End&) = delete;
    End& operator=(const End&) = delete;
    // May run on any thread, whichever drops the work last. The number is stored before the loop
    // is woken, so that deliver finds it.
    ~End() {
      const std::lock_guard lock(runs.m_lock);
      runs.m_done.push_back(number);
      uv_async_send(&runs.m_ended);
    }
    // A plain reference: the TaskRuns must outlive each End.
    TaskRuns& runs;
    const uint64_t number;
  };

  void keepLoopAlive() {
    auto* const handle = reinterpret_cast<uv_handle_t*>(&m_ended);
    // Repeated calls do no harm, as libuv does not count them.
    m_running.empty() ? uv_unref(handle) : uv_ref(handle);
  }

  // Takes one number at a time and gives up the lock before returning, so that no callback runs
  // under it. Threads that end meanwhile can still report.
  bool takeDone(uint64_t& number) {
    const std::lock_guard lock(m_lock);
    if (m_done.empty()) return false;
    number = m_done.front();
    m_done.pop_front();
    return true;
  }

  static void deliver(uv_async_t* ended) {
    auto* const runs = static_cast<TaskRuns*>(ended->data);
    // libuv may merge several wake-ups into one call, so this goes on until no number is left.
    for (uint64_t number; runs->takeDone(number);) {
      // The run leaves the map before its callback, which may itself call Run and change the map.
      // It is destroyed after the callback has returned.
      const auto run = runs->m_running.extract(number);
      runs->keepLoopAlive();
      if (run) run.mapped().callBack(runs->m_isolate);  // else there was no thread
    }
  }

  // A worker is ending, or the process. No JavaScript runs any more.
  static void environmentEnds(void* self, void (*done)(void*), void* argument) {
    auto* const runs = static_cast<TaskRuns*>(self);
    stopTasks(nullptr);
    // Runs that are still open end here without their callbacks.
    runs->m_running.clear();
    // The function given to uv_close can capture nothing, so what it must call waits in the
    // object. Node learns that the cleanup is done only after the handle has closed.
    runs->m_closed = [=] { done(argument); };
    uv_close(reinterpret_cast<uv_handle_t*>(&runs->m_ended), [](uv_handle_t* ended) {
      // The handle is a member of TaskRuns, so the object may be freed only now that libuv has let
      // go of it.
      const std::unique_ptr<TaskRuns> closed(static_cast<TaskRuns*>(ended->data));
      closed->m_closed();
    });
  }

  Isolate* m_isolate;
  uv_async_t m_ended;
  node::AsyncCleanupHookHandle m_hook;
  std::function<void()> m_closed;
  std::unordered_map<uint64_t, TaskRun> m_running;
  uint64_t m_lastNumber = 0;
  std::mutex m_lock;  // for those that have ended
  std::deque<uint64_t> m_done;
};

// The unused parameter gives it the form of a Node exit hook, as which module.cpp registers it.
void stopTasks(void*) {
  const LocksLent lent;  // it may be a progress function that ends the process
  stopThreads();
}

// With a function as first argument, Run starts a thread and returns whether that was accepted.
// With anything else, or nothing, it does the work here and blocks the script until the result is
// there.
template <class Own>
static void runTask(const FunctionCallbackInfo<Value>& info) {
  Isolate* isolate = info.GetIsolate();
  const Wrap* wrap = unwrap(info.This());
  if (!wrap->pub) return;
  auto* task = static_cast<_clsTaskBase*>(static_cast<Own*>(wrap->pub));
  if (!info[0]->IsFunction()) {
    // isTerminating keeps its answer once it is true, so an earlier interrupted script would
    // otherwise make this call look ended too.
    environment->terminated = false;
    info.GetReturnValue().Set(task->RunSynchronously());
    return;
  }
  // Made at the first Run with a callback, so an environment without one has neither handle nor
  // hook.
  if (!environment->runs) environment->runs = new TaskRuns(isolate);  // which ends after this environment
  info.GetReturnValue().Set(environment->runs->start(classId<Own>, task, info[0].As<v8::Function>()));
}

// Run has its own callback because its argument is optional and decides how it works. The order of
// the rows is free, as sortTables sorts them.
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
