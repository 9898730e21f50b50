#include "binding/frame/progress_bridge.h"

namespace tolvane::binding {

bool ProgressBridge::call(EventField field, int argc, Local<Value>* argv) {
  if (m_ended) return true;
  const Local<Value> function = m_object->GetInternalField(field).As<Value>();
  if (!function->IsFunction()) return false;
  const Local<v8::Context> context = m_isolate->GetCurrentContext();
  v8::TryCatch caught(m_isolate);
  Local<Value> answer;
  if (function.As<v8::Function>()->Call(context, context->Global(), argc, argv).ToLocal(&answer)) {
    return answer->BooleanValue(m_isolate);
  }
  if (caught.HasTerminated()) return m_ended = true;
  if (m_thrown.IsEmpty()) m_thrown.Reset(m_isolate, caught.Exception());
  return false;
}

// An engine may report from a thread of its own, which has no environment.
void ProgressBridge::PercentDone(uint32_t percent, bool& abort) {
  if (!environment) return;
  const v8::HandleScope scope(m_isolate);
  Local<Value> argument = v8::Integer::NewFromUnsigned(m_isolate, percent);
  abort = call(kPercentDone, 1, &argument);
}

bool ProgressBridge::wantsPercent() const {
  if (!environment) return false;
  const v8::HandleScope scope(m_isolate);
  return m_object->GetInternalField(kPercentDone).As<Value>()->IsFunction();
}

void ProgressBridge::AbortCheck(bool& abort) {
  if (!environment) return;
  const v8::HandleScope scope(m_isolate);
  abort = call(kAbortCheck, 0, nullptr);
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
  call(kProgressInfo, 2, arguments);
}

void ProgressBridge::rethrow() {
  if (!m_thrown.IsEmpty()) m_isolate->ThrowException(m_thrown.Get(m_isolate));
}

void getEventFunction(Local<v8::Name>, const v8::PropertyCallbackInfo<Value>& info) {
  info.GetReturnValue().Set(holderOf(info)->GetInternalField(info.Data().As<v8::Int32>()->Value()).As<Value>());
}

void putEventFunction(Local<v8::Name>, Local<Value> value, const v8::PropertyCallbackInfo<void>& info) {
  if (value->IsFunction()) holderOf(info)->SetInternalField(info.Data().As<v8::Int32>()->Value(), value);
}

}  // namespace tolvane::binding
