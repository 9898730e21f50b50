#include "binding/frame/progress_bridge.h"

namespace tolvane::binding {

v8::MaybeLocal<Value> ProgressBridge::call(EventField field, int argc, Local<Value>* argv) {
  if (abortRequested() || environment->terminated) return {};
  const Local<Value> function = m_object->GetInternalField(field).As<Value>();
  if (!function->IsFunction()) return v8::Undefined(m_isolate);
  const Local<v8::Context> context = m_isolate->GetCurrentContext();
  v8::TryCatch caught(m_isolate);
  Local<Value> answer;
  if (function.As<v8::Function>()->Call(context, context->Global(), argc, argv).ToLocal(&answer)) return answer;
  requestAbort();
  if (caught.HasTerminated()) {
    environment->terminated = true;
  } else {
    m_thrown.Reset(m_isolate, caught.Exception());
  }
  return {};
}

// An engine may report from a thread of its own, which has no environment.
//
// Only true ends a call from here: `(percent) => last = percent` gives a number, and an async function a promise.
void ProgressBridge::PercentDone(uint32_t percent, bool& abort) {
  if (!environment) return;
  const v8::HandleScope scope(m_isolate);
  Local<Value> argument = v8::Integer::NewFromUnsigned(m_isolate, percent);
  Local<Value> answer;
  abort = !call(kPercentDone, 1, &argument).ToLocal(&answer) || answer->IsTrue();
}

bool ProgressBridge::wantsPercent() const {
  if (!environment) return false;
  const v8::HandleScope scope(m_isolate);
  return m_object->GetInternalField(kPercentDone).As<Value>()->IsFunction();
}

void ProgressBridge::AbortCheck(bool& abort) {
  if (!environment) return;
  const v8::HandleScope scope(m_isolate);
  Local<Value> answer;
  abort = !call(kAbortCheck, 0, nullptr).ToLocal(&answer) || (!answer->IsPromise() && answer->BooleanValue(m_isolate));
}

void ProgressBridge::ProgressInfo(const char* name, const char* value) {
  if (!environment) return;
  const v8::HandleScope scope(m_isolate);
  if (!m_object->GetInternalField(kProgressInfo).As<Value>()->IsFunction()) return;
  Local<v8::String> texts[2];
  if (!v8::String::NewFromUtf8(m_isolate, name ? name : "").ToLocal(&texts[0]) ||
      !v8::String::NewFromUtf8(m_isolate, value ? value : "").ToLocal(&texts[1])) {
    return;
  }
  Local<Value> arguments[] = {texts[0], texts[1]};
  [[maybe_unused]] const v8::MaybeLocal<Value> ignored = call(kProgressInfo, 2, arguments);
}

void ProgressBridge::rethrow() {
  if (!m_thrown.IsEmpty()) m_isolate->ThrowException(m_thrown.Get(m_isolate));
}

void getEventFunction(Local<v8::Name>, const v8::PropertyCallbackInfo<Value>& info) {
  info.GetReturnValue().Set(holderOf(info)->GetInternalField(info.Data().As<v8::Int32>()->Value()).As<Value>());
}

void putEventFunction(Local<v8::Name>, Local<Value> value, const v8::PropertyCallbackInfo<void>& info) {
  if (value->IsFunction() || value->IsNullOrUndefined())
    holderOf(info)->SetInternalField(info.Data().As<v8::Int32>()->Value(), value);
}

}  // namespace tolvane::binding
