/*
 * Ties a task to the stream it will run, through a private property that scripts cannot see.
 * rememberPumpedStream sets it once the task is made; announceRun reads it back and tells the
 * stream.
 */
#include "binding/stream_pump.h"

#include "io/cls_stream.h"

namespace tolvane::binding {

static Local<v8::Private> streamKey(Isolate* isolate) {
  return v8::Private::ForApi(isolate, v8::String::NewFromUtf8Literal(isolate, "tolvane.pumpedStream"));
}

void rememberPumpedStream(const FunctionCallbackInfo<Value>& info, Local<Value> stream) {
  Isolate* isolate = info.GetIsolate();
  const Local<Value> task = info.GetReturnValue().Get();  // there is one only when the arguments were right
  if (task->IsObject())
    task.As<Object>()->SetPrivate(isolate->GetCurrentContext(), streamKey(isolate), stream).IsJust();
}

std::shared_ptr<void> announceRun(Isolate* isolate, Local<Object> task) {
  Local<Value> stream;
  // A task that never got the property yields undefined here, which is no object.
  if (!task->GetPrivate(isolate->GetCurrentContext(), streamKey(isolate)).ToLocal(&stream) || !stream->IsObject())
    return nullptr;
  ClsBase* const pub = unwrap(stream.As<Object>())->pub;
  return pub ? static_cast<ClsStream*>(pub)->announceRun() : nullptr;
}

}  // namespace tolvane::binding
