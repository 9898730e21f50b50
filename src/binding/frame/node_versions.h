// Where Node.js 20, 22, 24 and 26 differ. Nothing else in the binding asks for the version.
#pragma once
#include <node.h>

#include <algorithm>

namespace tolvane::binding {

// The object that has the property, which the receiver may only inherit from.
template <class T>
v8::Local<v8::Object> holderOf(const v8::PropertyCallbackInfo<T>& info) {
#if NODE_MAJOR_VERSION >= 24
  return info.HolderV2();
#else
  return info.Holder();
#endif
}

// An aligned pointer in an internal field.
inline void* pointerIn(v8::Local<v8::Object> object, int field) {
#if NODE_MAJOR_VERSION >= 26
  return object->GetAlignedPointerFromInternalField(field, v8::kEmbedderDataTypeTagDefault);
#else
  return object->GetAlignedPointerFromInternalField(field);
#endif
}
inline void putPointer(v8::Local<v8::Object> object, int field, void* pointer) {
#if NODE_MAJOR_VERSION >= 26
  object->SetAlignedPointerInInternalField(field, pointer, v8::kEmbedderDataTypeTagDefault);
#else
  object->SetAlignedPointerInInternalField(field, pointer);
#endif
}

// V8 takes its time over objects from this size on, so it is lent such a text rather than given a copy. Since Node.js 26
// it keeps the memory of large texts that are gone for the next ones, and a lent text has to bring its own.
#if NODE_MAJOR_VERSION >= 26
constexpr size_t kWorthLending = 16 << 20;
#else
constexpr size_t kWorthLending = 128 << 10;
#endif

// What AsyncLocalStorage holds when this is made. To be restored within the scope of a callback, which has emptied it.
class AsyncStore {
 public:
#if NODE_MAJOR_VERSION >= 24
  explicit AsyncStore(v8::Isolate* isolate) : m_data(isolate, isolate->GetContinuationPreservedEmbedderData()) {}
  void restore(v8::Isolate* isolate) const { isolate->SetContinuationPreservedEmbedderData(m_data.Get(isolate)); }

 private:
  v8::Global<v8::Value> m_data;
#else
  explicit AsyncStore(v8::Isolate*) {}
  void restore(v8::Isolate*) const {}  // the resource of the callback carries it
#endif
};

// Reads the letters of a text piece by piece. A text that was joined from others is made whole first, else each piece
// would be searched for from the start. V8 may do nothing else meanwhile.
class Letters {
 public:
#if NODE_MAJOR_VERSION >= 24
  Letters(v8::Isolate* isolate, v8::Local<v8::String> text) : m_view(isolate, text) {}
  template <class Unit>
  void copy(size_t from, size_t count, Unit* out) const {
    if (m_view.is_one_byte()) {
      std::copy_n(m_view.data8() + from, count, out);
    } else {
      std::copy_n(m_view.data16() + from, count, out);
    }
  }

 private:
  v8::String::ValueView m_view;
#else
  Letters(v8::Isolate* isolate, v8::Local<v8::String> text) : m_isolate(isolate), m_text(text) {}
  void copy(size_t from, size_t count, uint8_t* out) const {
    m_text->WriteOneByte(m_isolate, out, int(from), int(count), v8::String::NO_NULL_TERMINATION);
  }
  void copy(size_t from, size_t count, uint16_t* out) const {
    m_text->Write(m_isolate, out, int(from), int(count), v8::String::NO_NULL_TERMINATION);
  }

 private:
  v8::Isolate* m_isolate;
  v8::Local<v8::String> m_text;
#endif
};

}  // namespace tolvane::binding
