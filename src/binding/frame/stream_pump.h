// The row of a method that runs a stream, which is its first argument or else the object itself:
//
//   pump<&ClsCompression::CompressStream>("CompressStream"),
//
// What a script's reads and writes mean depends on whether the stream runs, and a task begins some time after Run has
// returned. So Run itself, of the task or of its chain, tells the stream: else the first bytes of a script would go to
// SinkFile untreated.
#pragma once
#include "binding/frame/wrap.h"
#include "io/cls_stream.h"

namespace tolvane::binding {

inline void announceToStream(const FunctionCallbackInfo<Value>& info, Local<Value> streamObject) {
  const Local<Value> taskObject = info.GetReturnValue().Get();
  if (!taskObject->IsObject()) return;  // the arguments were wrong
  const Ref stream(static_cast<ClsStream*>(unwrap(streamObject.As<Object>())->pub));
  auto* task = static_cast<ClsTask*>(unwrap(taskObject.As<Object>())->pub);
  task->onAnnouncement([stream](int32_t runId) { stream->announceRun(runId); });
}

template <class Own, class... P>
Own* ownerOf(bool (Own::*)(P...));

template <auto M>
constexpr Row pump(const char* name) {
  using Own = std::remove_pointer_t<decltype(ownerOf(M))>;
  constexpr Row plain = Bind<Own>::template method<M>("");
  return {name, plain.call, [](const FunctionCallbackInfo<Value>& info) {
            constexpr bool takesStream = !std::is_invocable_v<decltype(M), Own&, ProgressEvent*>;
            Bind<Own>::template method<M>("").twin(info);
            announceToStream(info, takesStream ? info[0] : Local<Value>(info.This()));
          }};
}

}  // namespace tolvane::binding
