// How values cross between scripts and public methods: one Arg for each type of parameter.
//
// An input has get(), which converts and may throw into the script; ref(), which hands the value over after all inputs
// were converted, since the toString of a later one can do anything; and push(), which copies it into a task.
// An output has ref() and give(), which makes the JavaScript value, and is false when V8 cannot hold it; the result is
// then null. A class with a type of its own adds an Arg for it.
#pragma once
#include <node_buffer.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>
#include <string_view>
#include <type_traits>

#include "binding/frame/environment.h"
#include "core/bytes/data_buffer.h"
#include "core/call/cls_task.h"
#include "core/call/progress.h"
#include "core/string/xstring.h"

namespace tolvane::binding {

using Result = v8::ReturnValue<Value>;

// A script's text as UTF-8, well-formed. Where V8 keeps it like that, it is only lent, and
// V8 may do nothing else until letGo().
class ScriptText {
 public:
  static constexpr std::string_view kMark = "\uFEFF";

  ScriptText() {}  // not "= default", which would clear the whole object first
  ScriptText(const ScriptText&) = delete;
  ScriptText& operator=(const ScriptText&) = delete;
  ~ScriptText() { letGo(); }
  bool read(Isolate* isolate, Local<Value> value);
  std::string_view view() const { return m_text; }
  bool holdsNul() const { return m_holdsNul; }
  bool hasMark() const { return m_text.starts_with(kMark); }  // a byte-order mark, or a letter of data
  void skipMark() { m_text.remove_prefix(kMark.size()); }
  bool moveTo(XString& out);
  void letGo() {
    m_lent ? m_lent.reset() : wipe();
    m_text = {};
  }

 private:
  bool reserve(size_t n);
  void wipe();

  std::string_view m_text;
  std::optional<Letters> m_lent;
  bool m_holdsNul = false;
  char* m_bytes = m_small;
  size_t m_capacity = sizeof m_small;
  char m_small[4096];
};

// Empty when V8 cannot make the text, which may be too long for it.
Local<v8::String> makeText(Isolate* isolate, std::string_view utf8);
Local<v8::String> takeText(Isolate* isolate, XString& text);   // the same, but a long text may hand its memory over
inline bool giveText(Result result, Local<v8::String> text) {  // null for none
  if (text.IsEmpty())
    result.SetNull();
  else
    result.Set(text);
  return !text.IsEmpty();
}
void giveBytes(Isolate* isolate, Result result, DataBuffer& bytes);  // hands the memory over

template <class P>
struct Arg {
  static_assert(sizeof(P) == 0, "A public method has no parameters of this type: see Arg in binding/frame/convert.h");
};

template <>
struct Arg<const XString&> {
  XString v;
  bool holdsNul = false, hasMark = false;
  Arg() {}
  bool get(Isolate* isolate, Local<Value> value) {
    ScriptText text;
    if (!text.read(isolate, value)) return false;
    holdsNul = text.holdsNul();
    hasMark = text.hasMark();
    return text.moveTo(v);
  }
  void skipMark() { v.getUtf8Sb_rw().removeRange(0, ScriptText::kMark.size()); }
  const XString& ref() { return v; }
  void push(ClsTask& task) { task.pushStringArg(v); }
};

template <>
struct Arg<XString&&> : Arg<const XString&> {  // for a document that the method keeps, which saves a copy
  XString&& ref() { return std::move(v); }
};

template <>
struct Arg<std::string_view> {  // the quickest way in, for a text that is only read and the only argument
  ScriptText v;
  bool holdsNul = false, hasMark = false;
  Arg() {}
  bool get(Isolate* isolate, Local<Value> value) {
    if (!v.read(isolate, value)) return false;
    holdsNul = v.holdsNul();
    hasMark = v.hasMark();
    return true;
  }
  void skipMark() { v.skipMark(); }
  std::string_view ref() { return v.view(); }
  void letGo() { v.letGo(); }
};

template <>
struct Arg<int32_t> {
  int32_t v = 0;
  bool get(Isolate* isolate, Local<Value> value) {
    if (value->IsInt32()) {
      v = value.As<v8::Int32>()->Value();
      return true;
    }
    double number;
    if (!value->NumberValue(isolate->GetCurrentContext()).To(&number)) return false;
    if (number <= -0x1p31 - 1 || number >= 0x1p32) return complain("Argument is beyond 32 bits: %");
    v = std::isnan(number) ? 0 : int32_t(int64_t(number));
    return true;
  }
  int32_t ref() { return v; }
  void push(ClsTask& task) { task.pushIntArg(v); }
};

// What a property is set to. One that is too large for it becomes the largest that it can hold.
template <class P>
struct SettingArg : Arg<P> {};
template <>
struct SettingArg<int32_t> : Arg<int32_t> {
  bool get(Isolate* isolate, Local<Value> value) {
    double number;
    if (!value->NumberValue(isolate->GetCurrentContext()).To(&number)) return false;
    v = std::isnan(number) ? 0 : int32_t(std::clamp<double>(number, INT32_MIN, INT32_MAX));
    return true;
  }
};

template <>
struct Arg<uint32_t> : Arg<int32_t> {
  uint32_t ref() { return static_cast<uint32_t>(v); }
  void push(ClsTask& task) { task.pushULongArg(ref()); }
};

template <>
struct Arg<int64_t> {
  int64_t v = 0;
  bool get(Isolate* isolate, Local<Value> value) {
    double number;
    if (!value->NumberValue(isolate->GetCurrentContext()).To(&number)) return false;
    if (number < -0x1p63 || number >= 0x1p63) return complain("Argument is beyond 64 bits: %");
    v = std::isnan(number) ? 0 : int64_t(number);
    return true;
  }
  int64_t ref() { return v; }
};

template <>
struct Arg<double> {
  double v;
  bool get(Isolate* isolate, Local<Value> value) { return value->NumberValue(isolate->GetCurrentContext()).To(&v); }
  double ref() { return v; }
};

template <>
struct Arg<bool> {
  bool v;
  bool get(Isolate* isolate, Local<Value> value) {
    v = value->BooleanValue(isolate);
    return true;
  }
  bool ref() { return v; }
  void push(ClsTask& task) { task.pushBoolArg(v); }
};

template <>
struct Arg<const DataBuffer&> {  // a Buffer or another view, lent for the call
  Local<v8::ArrayBufferView> view;
  std::shared_ptr<v8::BackingStore> memory;  // stays although a callback may detach the Buffer
  DataBuffer v;
  bool get(Isolate* isolate, Local<Value> value);
  const DataBuffer& ref();
  void push(ClsTask& task) { task.pushBinaryArg(ref()); }
};

const char* className(int id);  // 0: of none in particular

struct ObjectArg {
  Wrap* wrap = nullptr;
  Ref<ClsBase> held;
  bool take(Local<Value> value, bool rightClass, int id);
  void hold() { held = Ref(wrap->pub); }
  void push(ClsTask& task) { task.pushObjectArg(wrap->pub); }
};

template <class T>
struct Arg<T*> : ObjectArg {
  bool get(Isolate*, Local<Value> value) { return take(value, isInstance(classId<T>, value), classId<T>); }
  T* ref() { return static_cast<T*>(wrap->pub); }
};

template <>
struct Arg<ClsBase*> : ObjectArg {  // an object of any class
  bool get(Isolate*, Local<Value> value) { return take(value, isInstanceOfAny(value), 0); }
  ClsBase* ref() { return wrap->pub; }
};

template <>
struct Arg<ProgressEvent*> {
  ProgressEvent* v = nullptr;
  ProgressEvent* ref() { return v; }
};

template <>
struct Arg<XString&> {
  XString v;
  Arg() {}
  XString& ref() { return v; }
  bool give(Isolate* isolate, Result result, bool ok) {
    return giveText(result, ok ? takeText(isolate, v) : Local<v8::String>()) || !ok;
  }
};

// An output for a text that the object lends while it is locked: it goes into V8 without a copy in between.
struct LentText {
  Local<v8::String> string;
  void set(std::string_view text) { string = makeText(environment->isolate, text); }
};
template <>
struct Arg<LentText&> {
  LentText v;
  LentText& ref() { return v; }
  bool give(Isolate*, Result result, bool ok) { return giveText(result, ok ? v.string : Local<v8::String>()) || !ok; }
};

template <>
struct Arg<DataBuffer&> {
  DataBuffer v;
  DataBuffer& ref() { return v; }
  bool give(Isolate* isolate, Result result, bool) {  // what there is, also on failure
    giveBytes(isolate, result, v);
    return true;
  }
};

template <class P>
concept Input = requires(Arg<P>& arg, Local<Value> value) {
  arg.get(nullptr, value);
};
template <class P>
concept Output = requires(Arg<P>& arg, Result result) {
  arg.give(nullptr, result, true);
};

}  // namespace tolvane::binding
