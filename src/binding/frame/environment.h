// The JavaScript environment of this thread, the main one or a worker's: its class templates and its live objects.
// Everything here belongs to that thread. Threads without JavaScript have no environment.
#pragma once
#include <node.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "binding/frame/node_versions.h"
#include "core/call/cls_base.h"
#include "platform/open_sockets.h"

namespace tolvane::binding {

using v8::Isolate;
using v8::Local;
using v8::Object;
using v8::Value;

// What ties a JavaScript object to its public object, in internal field 0. It lives as long as the JavaScript object.
struct Wrap {
  ClsBase* pub = nullptr;  // with a reference; null if it could not be made
  v8::Persistent<Object> self;
  Wrap *prev = nullptr, *next = nullptr;
  int64_t ownBytes = 0, reportedBytes = 0;
  int64_t valueBytes = 0;  // of the long ones, which few objects have
  std::unique_ptr<std::map<int, int64_t>> longValues;
};

// The further internal fields of a class with progress events hold the script's functions.
enum EventField { kAbortCheck = 1, kPercentDone, kProgressInfo, kNumFields };

class TaskRuns;

struct Environment {
  explicit Environment(Isolate* of) : isolate(of) {}
  ~Environment();

  Isolate* isolate;
  std::vector<v8::Global<v8::FunctionTemplate>> templates;  // by class number
  Wrap live;                                                // head of the list
  int64_t unreportedBytes = 0;                              // by which all has grown since V8 last heard
  int seenSockets = numOpenSockets;                         // of the whole process
  int reportedSockets = 0;                                  // those that V8 knows of here
  TaskRuns* runs = nullptr;                                 // of tasks, if there were any
  bool terminated = false;  // the call that runs now; a script that was interrupted may be followed by others
  int64_t lastLook = 0;     // of isTerminating
  std::string complaint;    // why a value cannot be taken; "%" stands for its place, which the caller knows
};
extern thread_local constinit Environment* environment;

// The number of the class whose objects wrap a T. It is given when the class registers; 0: no such class.
template <class T>
inline int classId = 0;

inline Wrap* unwrap(Local<Object> object) { return static_cast<Wrap*>(pointerIn(object, 0)); }
bool isInstance(int id, Local<Value> value);
bool isInstanceOfAny(Local<Value> value);

// Ties a new JavaScript object to a public object of that size and takes over the caller's reference.
void tie(Isolate* isolate, Local<Object> object, ClsBase* pub, size_t size);
// A new JavaScript object for a public object, whose reference it takes over; empty if V8 cannot make one.
v8::MaybeLocal<Object> adopt(Isolate* isolate, int id, ClsBase* pub, size_t size);
// Puts another public object, whose reference it takes over, in the place of the present one.
void replacePublicObject(Isolate* isolate, Wrap* wrap, ClsBase* pub);

// Tells the garbage collector how much hangs on a small JavaScript object, in memory and in connections.
void reportBytes(Isolate* isolate, Wrap* wrap);
// After the script has set a property. Few public objects count their texts themselves.
void noteValue(Wrap* wrap, Local<v8::Name> property, Local<Value> value);

// V8 tells a thread of its termination only when that runs a script, which a call may not do for hours. So this runs an
// empty one from time to time.
bool isTerminating();

bool complain(std::string about);                       // always false
bool typeError(Isolate* isolate, const char* message);  // always false

}  // namespace tolvane::binding
