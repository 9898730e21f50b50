// The frame between scripts and the public classes. The binding of a class is a table with one row for each member:
//
//   struct JsUrl : Bind<ClsUrl> {
//     static constexpr Row rows[] = {
//         prop<&ClsUrl::get_Host>("Host"),
//         method<&ClsUrl::ParseUrl>("ParseUrl"),
//     };
//   };
//   static const Register<JsUrl> registration("Url", Log::Hidden);
//
// The settings of connections, which many classes have, are rows of one table: see shared_settings.h.
//
// `tools/class-table Url` writes the first version, and `node test/js/surface.test.js Url` compares the class with what
// scripts expect. Members that are still to come stand in test/data/pending.txt.
//
// What a row does follows from the signature of the public method: inputs in the script's order, then at most one
// output, XString& or DataBuffer&, then ProgressEvent* if the method reports progress, which also gives it an Async
// twin. No overloads. A member that needs more gets a small function of its own in the place of the method:
//
//   method<[](ClsUrl& url, const XString& text) { return url.parse(text, true); }>("ParseUrl")
#pragma once
#include <algorithm>
#include <functional>
#include <span>
#include <tuple>

#include "binding/frame/convert.h"
#include "binding/frame/progress_bridge.h"
#include "core/call/call.h"

namespace tolvane::binding {

using v8::FunctionCallbackInfo;
using v8::PropertyCallbackInfo;

struct Row {
  const char* name;
  v8::FunctionCallback call = nullptr;
  v8::FunctionCallback twin = nullptr;  // of the Async method
  v8::AccessorNameGetterCallback get = nullptr;
  v8::AccessorNameSetterCallback put = nullptr;
  std::span<const Row> (*group)() = nullptr;  // stands for several rows: see shared_settings.h
};

struct ClassDef {
  const char* name;
  int id;
  v8::FunctionCallback construct;
  std::vector<Row> rows;
};
void registerClass(ClassDef def);
void stopTasks(void*);  // and all other threads of this environment, and waits for them
int newClassId();

// What a method's result says in LastMethodSuccess.
enum class Flag : uint8_t {
  Result,  // a bool that says whether the call succeeded; also a text, bytes or an object that did or did not come
  Answer,  // nothing: the call as such succeeded
  Count,   // success is 0 or more
  Lookup,  // nothing: -1 is an answer, also when the call could not be made, where 0 would be the first place
  None,    // nothing, and the script gets no result
  Only,    // a bool that says whether the call succeeded, of which the script gets nothing else
};

// The types in a method's signature.
template <class R, class... P>
struct Types {};
template <class C, class R, class... P>
Types<R, P...> typesOf(R (C::*)(P...));
template <class C, class R, class... P>
Types<R, P...> typesOf(R (C::*)(P...) const);
template <class C, class R, class... P>
Types<R, P...> typesOf(R (*)(C&, P...));
template <auto M>
constexpr auto callable() {
  if constexpr (std::is_class_v<decltype(M)>) {
    return +M;  // a lambda
  } else {
    return M;
  }
}
template <auto M>
using TypesOf = decltype(typesOf(callable<M>()));

template <class... P>
constexpr bool hasEvents = (std::is_same_v<P, ProgressEvent*> || ...);
template <class R, class... P>
constexpr bool hasEventsIn(Types<R, P...>) {
  return hasEvents<P...>;
}

// What works for long and gives a number has failed when that is below 0, as its task says too.
template <class R, class... P>
constexpr bool countsIn(Types<R, P...>) {
  return hasEvents<P...> && std::is_integral_v<R> && std::is_signed_v<R>;
}

std::string methodName(const FunctionCallbackInfo<Value>& info);

// Throw a TypeError that names the place, unless the script's own code has thrown. Always false.
bool refuseArguments(const FunctionCallbackInfo<Value>& info, int classId, int count);
bool refuseArgument(const FunctionCallbackInfo<Value>& info, int classId, int number);  // counted from 1
bool refuseValue(Local<v8::Name> property, const PropertyCallbackInfo<void>& info, int classId);

// Logs why a public method did not return.
void logException(const FunctionCallbackInfo<Value>& info, ClsBase* pub);
void logAsyncCall(const FunctionCallbackInfo<Value>& info, ClsBase* pub);
void logTooLong(const FunctionCallbackInfo<Value>& info, ClsBase* pub);  // the text of the result, for V8

// Deeper down, most texts end at their first NUL. A path, address, header or command with one would mean something else
// than it says, so only arguments that are data may hold one: see data_texts.h. Throws if this one, counted from 1, may
// not.
void checkNul(const FunctionCallbackInfo<Value>& info, int classId, int argument);
bool keepsMark(const FunctionCallbackInfo<Value>& info, int classId, int argument);  // else a U+FEFF in front goes

template <class Own>
struct Bind {
  using Public = Own;

  template <auto M>
  static constexpr Row method(const char* name) {
    return row<M, countsIn(TypesOf<M>()) ? Flag::Count : Flag::Result, Res::Status>(name);
  }
  template <auto M>  // the bool is an answer, not a success
  static constexpr Row answer(const char* name) {
    return row<M, Flag::Answer, Res::Answer>(name);
  }
  template <auto M>  // a number below 0 is a failure
  static constexpr Row count(const char* name) {
    return row<M, Flag::Count, Res::Status>(name);
  }
  template <auto M>  // a number that is -1 when there is none, or nobody knows
  static constexpr Row lookup(const char* name) {
    return row<M, Flag::Lookup, Res::Answer>(name);
  }
  template <auto M>  // the bool says whether the call succeeded, but only a task tells so
  static constexpr Row taskStatus(const char* name) {
    return row<M, Flag::Answer, Res::Status>(name);
  }
  template <auto M>  // the script gets no result
  static constexpr Row call(const char* name) {
    return {name, callMethod<M, Flag::None>};
  }
  template <auto M>  // the same, but LastMethodSuccess tells how it ended
  static constexpr Row told(const char* name) {
    return {name, callMethod<M, Flag::Only>};
  }
  template <auto M>  // reports progress, but has no Async twin
  static constexpr Row sync(const char* name) {
    return {name, callMethod<M, Flag::Result>};
  }
  template <auto Get>
  static constexpr Row prop(const char* name) {
    return {name, nullptr, nullptr, getProperty<Get>};
  }
  template <auto Get, auto Put>
  static constexpr Row prop(const char* name) {
    return {name, nullptr, nullptr, getProperty<Get>, putProperty<Put>};
  }
  static constexpr Row loadTaskResult() { return {"LoadTaskResult", takeTaskResult}; }

  // The constructor ignores its arguments. It also works without new.
  static void construct(const FunctionCallbackInfo<Value>& info) {
    Isolate* isolate = info.GetIsolate();
    if (info.IsConstructCall()) return tie(isolate, info.This(), Own::createNew(), sizeof(Own));
    Local<Object> object;
    if (adopt(isolate, classId<Own>, Own::createNew(), sizeof(Own)).ToLocal(&object)) info.GetReturnValue().Set(object);
  }

 private:
  template <auto M, Flag flag, Res res>
  static constexpr Row row(const char* name) {
    if constexpr (hasEventsIn(TypesOf<M>())) {
      return {name, callMethod<M, flag>, makeTask<M, res>};
    } else {
      return {name, callMethod<M, flag>};
    }
  }

  template <class... P>
  static bool convert(const FunctionCallbackInfo<Value>& info, std::tuple<Arg<P>...>& args, int& withNul) {
    if (constexpr int count = (0 + ... + Input<P>); info.Length() != count) {
      return refuseArguments(info, classId<Own>, count);
    }
    int i = 0;
    const auto one = [&]<class A>(A& arg) {
      if constexpr (requires { arg.get(info.GetIsolate(), info[0]); }) {
        if (!arg.get(info.GetIsolate(), info[i++])) return refuseArgument(info, classId<Own>, i);
        if constexpr (requires { arg.holdsNul; }) {
          if (arg.holdsNul) withNul |= 1 << i;
          if (arg.hasMark && !keepsMark(info, classId<Own>, i)) arg.skipMark();
        }
        return true;
      } else {
        return true;
      }
    };
    return std::apply([&](auto&... arg) { return (one(arg) && ...); }, args);
  }

  static void checkTexts(const FunctionCallbackInfo<Value>& info, int withNul) {
    for (int i = 1; withNul >> i; ++i) {
      if (withNul >> i & 1) checkNul(info, classId<Own>, i);
    }
  }

  template <auto M, Flag flag>
  static void callMethod(const FunctionCallbackInfo<Value>& info) {
    run<M, flag>(info, TypesOf<M>());
  }

  template <auto M, Flag flag, class R, class... P>
  static void run(const FunctionCallbackInfo<Value>& info, Types<R, P...>) {
    static_assert(sizeof...(P) == 1 || !(std::is_same_v<P, std::string_view> || ...),
                  "V8 could move a text that it lends: the method has to take const XString&");
    Isolate* isolate = info.GetIsolate();
    Wrap* wrap = unwrap(info.This());
    if (!wrap->pub) return;
    environment->terminated = false;
    wrap->pub->put_LastMethodSuccess(false);
    std::tuple<Arg<P>...> args;
    int withNul = 0;
    if (!convert<P...>(info, args, withNul)) return;

    ClsBase* pub = wrap->pub;
    const auto invoke = [&]() -> R {
      checkTexts(info, withNul);
      return std::apply([&](auto&... arg) { return std::invoke(callable<M>(), *static_cast<Own*>(pub), arg.ref()...); },
                        args);
    };
    if constexpr (hasEvents<P...>) {
      // The script's functions can give the JavaScript objects of this call other public objects.
      const Ref hold(pub);
      std::apply([](auto&... arg) { (holdObject(arg), ...); }, args);
      ProgressBridge events(isolate, info.This());
      std::get<Arg<ProgressEvent*>>(args).v = &events;
      pub->put_LastMethodSuccess(finish<flag, R, P...>(info, pub, invoke, args));
      events.rethrow();
    } else {
      pub->put_LastMethodSuccess(finish<flag, R, P...>(info, pub, invoke, args));
    }
    std::apply([&](auto&... arg) { (settle(isolate, arg), ...); }, args);
    reportBytes(isolate, wrap);
  }

  // Calls the method, gives the result to the script and returns the value of the flag.
  template <Flag flag, class R, class... P, class Invoke>
  static bool finish(const FunctionCallbackInfo<Value>& info, ClsBase* pub, const Invoke& invoke,
                     std::tuple<Arg<P>...>& args) {
    Isolate* isolate = info.GetIsolate();
    const Result result = info.GetReturnValue();
    if constexpr (std::is_void_v<R>) {
      try {
        invoke();
        return true;
      } catch (...) {
        logException(info, pub);
        return false;
      }
    } else {
      R r{};
      if constexpr (flag == Flag::Count || flag == Flag::Lookup) r = -1;
      bool returned = false;
      try {
        r = invoke();
        returned = true;
      } catch (...) {
        logException(info, pub);
      }
      if constexpr (flag == Flag::None) {
        return returned;
      } else if constexpr (flag == Flag::Only) {
        return r;
      } else if constexpr ((Output<P> || ...)) {
        if (std::apply([&](auto&... arg) { return (giveOutput(isolate, result, arg, r) && ...); }, args)) return r;
        logTooLong(info, pub);
        return false;
      } else {
        // An object may tell of a failure itself.
        bool succeeded = true;
        if constexpr (requires { r->isFailure(); }) succeeded = r && !r->isFailure();
        giveValue(isolate, result, r);
        if constexpr (std::is_pointer_v<R>) return r != nullptr && succeeded && !pub->takeBrokeOff();
        if constexpr (flag == Flag::Count) return r >= 0;
        if constexpr (flag == Flag::Result && std::is_same_v<R, bool>) return r;
        return returned;
      }
    }
  }

  template <class A>
  static bool giveOutput(Isolate* isolate, Result result, A& arg, bool ok) {
    if constexpr (requires { arg.give(isolate, result, ok); }) return arg.give(isolate, result, ok);
    return true;
  }
  template <class A>
  static void holdObject(A& arg) {
    if constexpr (std::is_base_of_v<ObjectArg, A>) arg.hold();
  }
  template <class A>
  static void settle(Isolate* isolate, A& arg) {
    if constexpr (std::is_base_of_v<ObjectArg, A>) reportBytes(isolate, arg.wrap);
    if constexpr (requires { arg.letGo(); }) arg.letGo();
  }

  template <class R>
  static void giveValue(Isolate* isolate, Result result, R r) {
    if constexpr (std::is_pointer_v<R>) {
      Local<Object> object;
      if (!r) {
        result.SetNull();
      } else if (adopt(isolate, classId<std::remove_pointer_t<R>>, r, sizeof *r).ToLocal(&object)) {
        result.Set(object);
      }
    } else if constexpr (std::is_same_v<R, int64_t>) {
      result.Set(static_cast<double>(r));
    } else if constexpr (std::is_same_v<R, uint32_t>) {
      result.Set(static_cast<int32_t>(r));
    } else {
      static_assert(std::is_same_v<R, bool> || std::is_same_v<R, int32_t> || std::is_same_v<R, double>,
                    "A public method has no results of this type");
      result.Set(r);
    }
  }

  // The Async twin: the same arguments, kept in a task that the script runs.
  template <auto M, Res res>
  static void makeTask(const FunctionCallbackInfo<Value>& info) {
    pack<M, res>(info, TypesOf<M>());
  }

  template <auto M, Res res, class R, class... P>
  static void pack(const FunctionCallbackInfo<Value>& info, Types<R, P...>) {
    Wrap* wrap = unwrap(info.This());
    if (!wrap->pub) return;
    wrap->pub->put_LastMethodSuccess(false);
    std::tuple<Arg<P>...> args;
    int withNul = 0;
    if (!convert<P...>(info, args, withNul)) return;
    auto task = Ref<ClsTask>::adopt(ClsTask::createNew());
    if (!task) return;
    try {
      checkTexts(info, withNul);
      std::apply([&](auto&... arg) { (pushInput(*task, arg), ...); }, args);
    } catch (...) {
      info.GetReturnValue().SetNull();
      return logException(info, wrap->pub);
    }
    task->setTaskFunction(wrap->pub->planTask(methodName(info), task->getIntArg(0)), taskFunction<M, res>);
    logAsyncCall(info, wrap->pub);
    giveValue(info.GetIsolate(), info.GetReturnValue(), task.release());
  }
  template <class A>
  static void pushInput(ClsTask& task, A& arg) {
    if constexpr (requires { arg.push(task); }) arg.push(task);
  }

  template <auto Get>
  static void getProperty(Local<v8::Name>, const PropertyCallbackInfo<Value>& info) {
    readProperty<Get>(info, TypesOf<Get>());
  }
  template <auto Get, class R, class... P>
  static void readProperty(const PropertyCallbackInfo<Value>& info, Types<R, P...>) {
    static_assert(sizeof...(P) == (Output<P> + ... + 0), "The getter of a property has no inputs");
    Wrap* wrap = unwrap(holderOf(info));
    if (!wrap->pub) return;
    Own& own = *static_cast<Own*>(wrap->pub);
    const _qxLogger::Untouched logs;  // console.log reads all properties
    try {
      if constexpr (sizeof...(P) == 0) {
        giveValue(info.GetIsolate(), info.GetReturnValue(), std::invoke(callable<Get>(), own));
      } else {
        std::tuple<Arg<P>...> out;
        std::invoke(callable<Get>(), own, std::get<0>(out).ref());
        std::get<0>(out).give(info.GetIsolate(), info.GetReturnValue(), true);
      }
    } catch (...) {  // out of memory: undefined
    }
  }

  template <auto Put>
  static void putProperty(Local<v8::Name> name, Local<Value> value, const PropertyCallbackInfo<void>& info) {
    writeProperty<Put>(name, value, info, TypesOf<Put>());
  }
  template <auto Put, class R, class P>
  static void writeProperty(Local<v8::Name> name, Local<Value> value, const PropertyCallbackInfo<void>& info,
                            Types<R, P>) {
    Wrap* wrap = unwrap(holderOf(info));
    if (!wrap->pub) return;
    SettingArg<P> arg;
    if (!arg.get(info.GetIsolate(), value)) return void(refuseValue(name, info, classId<Own>));
    if constexpr (requires { arg.holdsNul; }) {
      if (arg.holdsNul) return void(typeError(info.GetIsolate(), "A text with a NUL character cannot be set here"));
      if (arg.hasMark) arg.skipMark();
    }
    try {
      std::invoke(callable<Put>(), *static_cast<Own*>(wrap->pub), arg.ref());
    } catch (...) {  // out of memory: the property keeps its value
    }
    noteValue(wrap, name, value);
    reportBytes(info.GetIsolate(), wrap);
  }

  // The JavaScript object goes on with the object that a task made, which the task keeps as well.
  static void takeTaskResult(const FunctionCallbackInfo<Value>& info) {
    Wrap* wrap = unwrap(info.This());
    if (!wrap->pub) return;
    wrap->pub->put_LastMethodSuccess(false);
    std::tuple<Arg<ClsTask*>> args;
    int withNul = 0;
    if (!convert<ClsTask*>(info, args, withNul)) return;
    Ref<ClsBase> made = std::get<0>(args).ref()->GetResultObject(wrap->pub->getClassCode());
    if (!made) return;
    // Whoever wants safe connections still gets them, by the same road.
    if constexpr (requires(Own& own) { own.copyTlsSettingsFrom(own); }) {
      static_cast<Own&>(*made).copyTlsSettingsFrom(static_cast<Own&>(*wrap->pub));
      static_cast<Own&>(*made).copyRoadFrom(static_cast<Own&>(*wrap->pub));
    }
    replacePublicObject(info.GetIsolate(), wrap, made.release());
  }
};

enum class Log : bool { Hidden, Shown };  // whether scripts can read the class's log

template <class Js>
struct Register {
  explicit Register(const char* name, Log log = Log::Shown) {
    using Own = typename Js::Public;
    ClassDef def{name, classId<Own> = newClassId(), Js::construct, {}};
    const auto add = [&](const Row& row) { def.rows.push_back(row); };
    for (const Row& row : Js::rows) std::ranges::for_each(row.group ? row.group() : std::span(&row, 1), add);
    add(Js::template prop<&Own::get_LastMethodSuccess, &Own::put_LastMethodSuccess>("LastMethodSuccess"));
    if (log == Log::Shown) {
      add(Js::template prop<&Own::get_LastErrorText>("LastErrorText"));
      add(Js::template prop<&Own::get_LastErrorXml>("LastErrorXml"));
      add(Js::template prop<&Own::get_LastErrorHtml>("LastErrorHtml"));
      add(Js::template prop<&Own::get_Version>("Version"));
      add(Js::template prop<&Own::get_VerboseLogging, &Own::put_VerboseLogging>("VerboseLogging"));
      add(Js::template prop<&Own::get_DebugLogFilePath, &Own::put_DebugLogFilePath>("DebugLogFilePath"));
      add(Js::template method<&Own::SaveLastError>("SaveLastError"));
    }
    registerClass(std::move(def));
  }
};

}  // namespace tolvane::binding
