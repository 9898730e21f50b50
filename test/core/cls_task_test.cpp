/*
 * Runs methods of a small worker class through tasks and chains and checks the arguments, results,
 * states and logs that come out. A test makes a task with makeTask, pushes the arguments in the
 * order of the method's parameters, runs it and reads the result from the task. A task goes from
 * loaded through running to completed or aborted and cannot run again. For cancellation a second
 * thread runs the task while the test waits for progress, so that Cancel meets a running method.
 */
#include "core/call/cls_task.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <thread>

#include "core/call/call.h"
#include "platform/system.h"

using namespace tolvane;

namespace {

struct OtherBase {
  virtual ~OtherBase() = default;
  int unrelated = 0;
};

// ClsBase is not always the first base.
class Worker : public OtherBase, public ClsBase {
 public:
  Worker() { m_classCode = 42; }

  // Writes the plain arguments into out, so one text shows whether they arrived in order and
  // unharmed; the object is checked by the return value.
  bool Describe(const XString& text, const DataBuffer& bytes, int32_t n, uint32_t u, bool b, Worker* other,
                XString& out, ProgressEvent*) {
    MethodFrame frame(*this, "Describe");
    out.appendX(text);
    out.appendUtf8(("|" + std::string(bytes.view()) + "|").c_str());
    out.appendInt64(n);
    out.appendInt64(u);
    out.appendUtf8(b ? "|yes" : "|no");
    return frame.done(other == this);
  }
  bool Echo(const DataBuffer& in, DataBuffer& out) { return out.appendDb(in); }
  bool Fail(XString&) {
    MethodFrame frame(*this, "Fail");
    return frame.done(false);
  }
  bool IsOpen() { return false; }
  int32_t Count() { return -1; }
  uint32_t Crc() { return 0xFFFFFFFE; }
  Worker* Child() { return new Worker; }
  bool Throw() { throw std::runtime_error("out of luck"); }
  bool Tag(const XString& tag) {
    MethodFrame frame(*this, "Tag");
    frame.log.LogDataX("tag", tag);
    return frame.done(true);
  }
  // Reports a little progress about every millisecond until it is aborted. The limit of 5000 steps
  // makes a lost Cancel end in success, and so in a failed test, instead of a hang.
  bool WaitForAbort(ProgressEvent* events) {
    MethodFrame frame(*this, "WaitForAbort");
    ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, 1000);
    progress.getPm()->progressInfo("phase", "waiting");
    for (int i = 0; i < 5000; ++i) {
      if (progress.getPm()->consumeProgress(1, frame.log) || progress.getPm()->abortCheck(frame.log))
        return frame.done(false);
      sleepMs(1);
    }
    return frame.done(true);
  }
};

template <class T>
Ref<T> owned(T* object) {
  // adopt takes over the reference that the object was created with and adds none; the checks for
  // a count of 1 rely on this.
  return Ref<T>::adopt(object);
}

Ref<ClsTask> makeTask(ClsBase* caller, ClsTask::TaskFunction function) {
  auto task = owned(ClsTask::createNew());
  task->setTaskFunction(caller, function);
  return task;
}

std::string textOf(const std::function<void(XString&)>& get) {
  XString text;
  get(text);
  return text.getUtf8();
}
std::string status(_clsTaskBase& task) {
  return textOf([&](XString& out) { task.get_Status(out); });
}
std::string resultError(ClsTask& task) {
  return textOf([&](XString& out) { task.get_ResultErrorText(out); });
}

}  // namespace

TEST(ClsTask, PassesArgumentsAndRunsOnce) {
  const auto worker = owned(new Worker);
  auto task = makeTask(worker.get(), taskFunction<&Worker::Describe>);
  DataBuffer bytes;
  bytes.appendStr("bytes");
  task->pushStringArg(XString("text"));
  task->pushBinaryArg(bytes);
  task->pushIntArg(-7);
  task->pushULongArg(UINT32_MAX);
  task->pushBoolArg(true);
  task->pushObjectArg(worker.get());
  EXPECT_EQ(status(*task), "loaded");
  EXPECT_TRUE(task->get_Inert() && !task->get_Live() && !task->get_Finished());
  EXPECT_FALSE(task->Cancel());  // changes nothing before it runs
  EXPECT_TRUE(task->RunSynchronously());
  EXPECT_EQ(status(*task), "completed");
  EXPECT_TRUE(task->get_Finished() && task->get_TaskSuccess());
  // Nothing separates the two numbers: -7 and 4294967295 run together as -74294967295. An unsigned
  // argument read as signed would show -1.
  EXPECT_EQ(textOf([&](XString& out) { EXPECT_TRUE(task->GetResultString(out)); }), "text|bytes|-74294967295|yes");
  EXPECT_EQ(resultError(*task), textOf([&](XString& out) { worker->get_LastErrorText(out); }));

  // A finished task is not reset, so the second run is refused, and the reason is read from the
  // task's own log.
  EXPECT_FALSE(task->RunSynchronously());
  EXPECT_NE(textOf([&](XString& out) {
              task->get_LastErrorText(out);
            }).find("A task can only be run when it is in the loaded state.\r\n    taskState: completed\r\n"),
            std::string::npos);
}

TEST(ClsTask, KeepsEachKindOfResult) {
  const auto worker = owned(new Worker);
  // Count returns -1, which is a failure by default but a plain value with Res::Answer. Crc
  // returns 0xFFFFFFFE, which reads as -2 through the signed getter.
  const struct {
    ClsTask::TaskFunction function;
    const char* type;
    bool success;
    int32_t number;
  } cases[] = {
      {taskFunction<&Worker::Fail>, "string", false, 0}, {taskFunction<&Worker::IsOpen, Res::Answer>, "bool", false, 0},
      {taskFunction<&Worker::Count>, "int", false, -1},  {taskFunction<&Worker::Count, Res::Answer>, "int", true, -1},
      {taskFunction<&Worker::Crc>, "ulong", true, -2},   {taskFunction<&Worker::Child>, "object", true, 0},
  };
  for (const auto& c : cases) {
    auto task = makeTask(worker.get(), c.function);
    EXPECT_TRUE(task->RunSynchronously());
    EXPECT_EQ(textOf([&](XString& out) { task->get_ResultType(out); }), c.type);
    EXPECT_EQ(task->get_TaskSuccess(), c.success) << c.type;
    EXPECT_EQ(task->GetResultInt(), c.number);
    EXPECT_FALSE(task->GetResultBool());
    // The returned reference ends with this statement; the pointer stays valid because the task
    // still holds the object.
    const ClsBase* object = task->GetResultObject(42).get();
    EXPECT_EQ(object != nullptr, std::string(c.type) == "object");
    if (object) {
      EXPECT_EQ(object->getRefCount(), 1);  // the task is its only owner
    }
    EXPECT_FALSE(task->GetResultObject(41));
  }
}

TEST(ClsTask, BytesCanBeTakenOnceAndCopiedBefore) {
  const auto worker = owned(new Worker);
  auto task = makeTask(worker.get(), taskFunction<&Worker::Echo>);
  DataBuffer in, out;
  // The length is passed because the data starts with a zero byte, at which a C string would end.
  in.append("\0x", 2);
  task->pushBinaryArg(in);
  EXPECT_TRUE(task->RunSynchronously());
  // The order of the rows matters: copying leaves the bytes in the task, the first GetResultBytes
  // takes them, and the second succeeds with none. The size of 2 after two copies shows that out
  // is replaced and not extended.
  for (const auto& [get, size] : {std::pair(&ClsTask::CopyResultBytes, 2u),
                                  {&ClsTask::CopyResultBytes, 2u},
                                  {&ClsTask::GetResultBytes, 2u},
                                  {&ClsTask::GetResultBytes, 0u}}) {
    EXPECT_TRUE((task.get()->*get)(out));
    EXPECT_EQ(out.getSize(), size);
  }
  EXPECT_EQ(textOf([&](XString& text) { EXPECT_FALSE(task->GetResultString(text)); }), "");
}

TEST(ClsTask, ACallThatCannotBeMadeFailsTheTask) {
  const auto empty = owned(ClsTask::createNew());
  EXPECT_FALSE(empty->RunSynchronously());
  const auto worker = owned(new Worker);
  auto missing = makeTask(worker.get(), taskFunction<&Worker::Describe>);  // without its object
  EXPECT_FALSE(missing->RunSynchronously());
  EXPECT_FALSE(missing->get_TaskSuccess());
  auto thrown = makeTask(worker.get(), taskFunction<&Worker::Throw>);
  // The exception is caught within the task, and its message goes to the task's log.
  EXPECT_FALSE(thrown->RunSynchronously());
  EXPECT_NE(textOf([&](XString& out) { thrown->get_LastErrorText(out); }).find("out of luck"), std::string::npos);
}

TEST(ClsTask, IsCanceledFromAnotherThread) {
  const auto worker = owned(new Worker);
  auto task = makeTask(worker.get(), taskFunction<&Worker::WaitForAbort>);
  task->put_KeepProgressLog(true);
  std::thread thread([&] { task->RunSynchronously(); });
  while (task->get_PercentDone() < 1) sleepMs(1);
  EXPECT_TRUE(task->get_Live());
  EXPECT_EQ(status(*task), "running");
  // The error text of the call stays empty while the call is running.
  EXPECT_EQ(resultError(*task), "");
  EXPECT_TRUE(task->Cancel());
  thread.join();
  EXPECT_EQ(status(*task), "aborted");
  EXPECT_FALSE(task->get_TaskSuccess());
  EXPECT_EQ(task->get_ProgressLogSize(), 1);
  EXPECT_EQ(textOf([&](XString& out) { EXPECT_TRUE(task->ProgressInfoName(0, out)); }), "phase");
  EXPECT_EQ(textOf([&](XString& out) { EXPECT_FALSE(task->ProgressInfoValue(1, out)); }), "");
}

TEST(ClsTask, TasksOfOneObjectKeepTheirOwnLogs) {
  const auto worker = owned(new Worker);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; i < 200; ++i) {
        const std::string tag = std::to_string(t) + "/" + std::to_string(i);
        auto task = makeTask(worker.get(), taskFunction<&Worker::Tag>);
        task->pushStringArg(XString(tag.c_str()));
        task->RunSynchronously();
        // The text is read from the task, since the log of the worker may already belong to
        // another thread's call. The tag and Success must be adjacent, so no foreign line may come
        // between.
        ASSERT_NE(resultError(*task).find("tag: " + tag + "\r\n    Success."), std::string::npos);
      }
    });
  for (auto& thread : threads) thread.join();
  // All tasks are gone and have given back their references to the worker.
  EXPECT_EQ(worker->getRefCount(), 1);
}

TEST(ClsTaskChain, StopsAtAFailedTask) {
  // stop decides whether a failed second task ends the chain; when the chain goes on, the failure
  // does not spoil its result. Throw ends it even without stop, as RunSynchronously itself fails
  // for such a task.
  const struct {
    ClsTask::TaskFunction second;
    bool stop, result;
    const char* status;
    bool thirdRan;
  } cases[] = {
      {taskFunction<&Worker::Fail>, true, false, "aborted", false},
      {taskFunction<&Worker::Fail>, false, true, "completed", true},
      {taskFunction<&Worker::Count>, true, false, "aborted", false},
      {taskFunction<&Worker::Count, Res::Answer>, true, true, "completed", true},
      {taskFunction<&Worker::Throw>, false, false, "aborted", false},
  };
  for (const auto& c : cases) {
    const auto worker = owned(new Worker);
    const auto chain = owned(ClsTaskChain::createNew());
    // Refused without using up the chain, which still runs below.
    EXPECT_FALSE(chain->RunSynchronously());  // it is empty
    chain->put_StopOnFailedTask(c.stop);
    const ClsTask::TaskFunction functions[] = {taskFunction<&Worker::Crc>, c.second, taskFunction<&Worker::Crc>};
    for (const auto function : functions) {
      auto task = makeTask(worker.get(), function);
      // The chain has to keep the task alive, since the local reference ends with this round.
      EXPECT_TRUE(chain->Append(task.get()));
      EXPECT_FALSE(chain->Append(task.get()));
    }
    EXPECT_EQ(chain->get_NumTasks(), 3);
    EXPECT_EQ(chain->RunSynchronously(), c.result);
    EXPECT_EQ(status(*chain), c.status);
    const auto third = owned(chain->GetTask(2));
    EXPECT_EQ(third->get_Finished(), c.thirdRan);
    EXPECT_EQ(chain->GetTask(3), nullptr);
  }
}

TEST(ClsTaskChain, CancelReachesTheRunningTask) {
  const auto worker = owned(new Worker);
  const auto chain = owned(ClsTaskChain::createNew());
  auto task = makeTask(worker.get(), taskFunction<&Worker::WaitForAbort>);
  chain->Append(task.get());
  EXPECT_FALSE(chain->Cancel());
  std::thread thread([&] { chain->RunSynchronously(); });
  while (task->get_PercentDone() < 1) sleepMs(1);
  // If this did not reach the task, the worker would finish its 5000 steps and the chain would not
  // end as aborted.
  EXPECT_TRUE(chain->Cancel());
  thread.join();
  EXPECT_EQ(status(*chain), "aborted");
}
