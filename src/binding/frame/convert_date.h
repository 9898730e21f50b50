// A script's Date as an input and as a result of public methods. Milliseconds are dropped.
#pragma once
#include <cmath>

#include "binding/frame/convert.h"
#include "text/sys_time.h"

namespace tolvane::binding {

// Any value that V8 can turn into a number is taken, not only a Date. If that conversion throws,
// get returns false and V8's exception stands.
template <>
struct Arg<const TolvaneSysTime&> {
  TolvaneSysTime v;
  bool get(Isolate* isolate, Local<Value> value) {
    double ms;
    if (!value->NumberValue(isolate->GetCurrentContext()).To(&ms)) return false;
    const double seconds = ms / 1000;
    // The negated test also refuses NaN, the number of an invalid Date, and keeps the cast below
    // within int64_t.
    if (!(std::fabs(seconds) < 0x1p63)) return typeError(isolate, "Argument is not a valid Date");
    // The cast cuts toward zero: 1999 ms give second 1, -1500 ms give second -1.
    v.setFromUnixTime64(false, static_cast<int64_t>(seconds));
    return true;
  }
  const TolvaneSysTime& ref() { return v; }
};

template <>
struct Arg<TolvaneSysTime&> {
  TolvaneSysTime v;
  TolvaneSysTime& ref() { return v; }
  bool give(Isolate* isolate, Result result, bool ok) {
    Local<Value> date;
    // A failed call gives null, not an exception.
    if (ok && v8::Date::New(isolate->GetCurrentContext(), double(v.toUnixTime64()) * 1000).ToLocal(&date))
      result.Set(date);
    else
      result.SetNull();
    return true;
  }
};

}  // namespace tolvane::binding
