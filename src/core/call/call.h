// Makes the task function of an Async method from the signature of the method itself. A public method takes its inputs
// in the order of the script's call, then at most one output, then ProgressEvent* if it reports progress:
//
//   task->setTaskFunction(http, taskFunction<&ClsHttp::QuickGetStr>);
#pragma once
#include <tuple>
#include <type_traits>

#include "core/call/cls_task.h"

namespace tolvane {

// Whether a bool or a number that a method returns also tells if the call succeeded. Texts, bytes and objects always
// do.
enum class Res {
  Status,  // false and negative numbers stand for a failure
  Answer   // to a question
};

template <class P>
decltype(auto) taskArg(ClsTask& task, int& i, XString& text, DataBuffer& bytes, bool& missing) {
  if constexpr (std::is_same_v<P, XString&>) {
    return (text);
  } else if constexpr (std::is_same_v<P, DataBuffer&>) {
    return (bytes);
  } else if constexpr (std::is_same_v<P, ProgressEvent*>) {
    return task.getProgressEvent();
  } else if constexpr (std::is_same_v<P, const XString&>) {
    return task.stringArg(i++);
  } else if constexpr (std::is_same_v<P, const DataBuffer&>) {
    return task.binaryArg(i++);
  } else if constexpr (std::is_same_v<P, int32_t>) {
    return task.getIntArg(i++);
  } else if constexpr (std::is_same_v<P, uint32_t>) {
    return task.getULongArg(i++);
  } else if constexpr (std::is_same_v<P, bool>) {
    return task.getBoolArg(i++);
  } else {
    static_assert(std::is_pointer_v<P>, "this type is not allowed in a public method with an Async twin");
    auto* object = dynamic_cast<P>(task.getObjectArg(i++));
    missing |= !object;
    return object;
  }
}

template <Res K, class C, class R, class... P>
bool runTaskCall(R (C::*method)(P...), ClsBase* caller, ClsTask& task) {
  auto* self = dynamic_cast<C*>(caller);
  XString text;
  DataBuffer bytes;
  bool missing = !self;
  [[maybe_unused]] int i = 0;
  std::tuple<P...> args{taskArg<P>(task, i, text, bytes, missing)...};  // braces: from left to right
  if (missing) return false;
  R result = std::apply([&](auto&&... a) { return (self->*method)(static_cast<P>(a)...); }, args);
  if constexpr ((std::is_same_v<P, XString&> || ...)) {
    task.setStringResult(result, text);
  } else if constexpr ((std::is_same_v<P, DataBuffer&> || ...)) {
    task.setBinaryResult(result, bytes);
  } else if constexpr (std::is_pointer_v<R>) {
    task.setObjectResult(result, result && !caller->takeBrokeOff());
  } else if constexpr (std::is_same_v<R, uint32_t>) {
    task.setULongResult(result);
  } else if constexpr (std::is_same_v<R, int32_t>) {
    K == Res::Answer ? task.setIntResult(result) : task.setIntResultWithStatus(result);
  } else {
    static_assert(std::is_same_v<R, bool>, "a task cannot keep a result of this type");
    K == Res::Answer ? task.setBoolResultNoStatus(result) : task.setBoolResult(result);
  }
  return true;
}

template <auto Method, Res K = Res::Status>
bool taskFunction(ClsBase* caller, ClsTask* task) {
  return caller && task && runTaskCall<K>(Method, caller, *task);
}

}  // namespace tolvane
