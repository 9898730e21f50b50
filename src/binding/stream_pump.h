// The row of a method that runs a stream, which is its first argument or else the object itself:
//
//   pump<&ClsCompression::CompressStream>("CompressStream"),
//
// What a script's reads and writes mean depends on whether the stream runs, and a task begins some time after Run has
// returned. So Run itself tells the stream: else the first bytes of a script would go to SinkFile untreated.
#pragma once
#include <memory>

#include "binding/wrap.h"

namespace tolvane::binding {

void rememberPumpedStream(const FunctionCallbackInfo<Value>& info, Local<Value> stream);  // in the task that was made
// Of ClsStream::announceRun; null for a task that runs no stream.
std::shared_ptr<void> announceRun(Isolate* isolate, Local<Object> task);

template <class Own, class... P>
Own* ownerOf(bool (Own::*)(P...));

template <auto M>
constexpr Row pump(const char* name) {
  using Own = std::remove_pointer_t<decltype(ownerOf(M))>;
  constexpr Row plain = Bind<Own>::template method<M>("");
  return {name, plain.call, [](const FunctionCallbackInfo<Value>& info) {
            constexpr bool takesStream = !std::is_invocable_v<decltype(M), Own&, ProgressEvent*>;
            Bind<Own>::template method<M>("").twin(info);
            rememberPumpedStream(info, takesStream ? info[0] : Local<Value>(info.Holder()));
          }};
}

}  // namespace tolvane::binding
