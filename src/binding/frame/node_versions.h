// Where Node.js 20, 22, 24 and 26 differ. Nothing else in the binding asks for the version.
#pragma once
#include <node.h>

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

// The letters of a text, which are bytes of Latin-1 or units of UTF-16. V8 may do nothing else while this lives. A text
// that was joined from others is made whole first, else each piece would be searched for from the start.
class Letters {
 public:
#if NODE_MAJOR_VERSION >= 24
  static constexpr bool kInPlace = true;  // they can be read where V8 keeps them, and need no room
  Letters(v8::Isolate* isolate, v8::Local<v8::String> text) : m_view(isolate, text) {}
  size_t size() const { return m_view.length(); }
  bool areBytes() const { return m_view.is_one_byte(); }
  const uint8_t* read(size_t from, size_t, uint8_t*) const { return m_view.data8() + from; }
  const uint16_t* read(size_t from, size_t, uint16_t*) const { return m_view.data16() + from; }

 private:
  v8::String::ValueView m_view;
#else
  static constexpr bool kInPlace = false;
  Letters(v8::Isolate* isolate, v8::Local<v8::String> text) : m_isolate(isolate), m_text(text) {}
  size_t size() const { return size_t(m_text->Length()); }
  bool areBytes() const { return m_text->IsOneByte(); }
  const uint8_t* read(size_t from, size_t count, uint8_t* room) const {
    m_text->WriteOneByte(m_isolate, room, int(from), int(count), v8::String::NO_NULL_TERMINATION);
    return room;
  }
  const uint16_t* read(size_t from, size_t count, uint16_t* room) const {
    m_text->Write(m_isolate, room, int(from), int(count), v8::String::NO_NULL_TERMINATION);
    return room;
  }

 private:
  v8::Isolate* m_isolate;
  v8::Local<v8::String> m_text;
#endif
};

}  // namespace tolvane::binding
