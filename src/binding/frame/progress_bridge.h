// Brings the progress of one synchronous call to the functions that the script put on the object: AbortCheck,
// PercentDone and ProgressInfo. It lives on the stack of the call.
#pragma once
#include "binding/frame/environment.h"
#include "core/call/progress.h"
#include "core/object/lent_locks.h"

namespace tolvane::binding {

class ProgressBridge : public ProgressEvent {
 public:
  ProgressBridge(Isolate* isolate, Local<Object> object)
      : m_isolate(isolate), m_object(object), m_lendable(*unwrap(object)->pub) {}

  void PercentDone(uint32_t percent, bool& abort) override;
  void AbortCheck(bool& abort) override;
  void ProgressInfo(const char* name, const char* value) override;
  bool wantsPercent() const override;

  // Throws what a function of the script threw, which has ended the operation as an abort does.
  void rethrow();

 private:
  // The answer, or nothing when there is none and the operation ends.
  v8::MaybeLocal<Value> call(EventField field, int argc, Local<Value>* argv);

  Isolate* m_isolate;
  Local<Object> m_object;
  LendableLock m_lendable;
  v8::Global<Value> m_thrown;
};

// The accessors of the three properties.
void getEventFunction(Local<v8::Name> name, const v8::PropertyCallbackInfo<Value>& info);
void putEventFunction(Local<v8::Name> name, Local<Value> value, const v8::PropertyCallbackInfo<void>& info);

}  // namespace tolvane::binding
