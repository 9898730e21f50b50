// The entry of the module: builds the classes of an environment from their tables and exports them.
#include <algorithm>
#include <exception>
#include <mutex>
#include <stdexcept>
#include <string>

#include "binding/frame/data_texts.h"
#include "binding/frame/wrap.h"
#include "core/object/threads.h"

namespace tolvane::binding {

using v8::FunctionTemplate;
using v8::String;

// A static inside a function is there at the first call, even if that comes from a static object
// of another source file. It is never deleted, so it stays valid while the process ends.
static std::vector<ClassDef>& classes() {
  static auto* all = new std::vector<ClassDef>;
  return *all;
}

// Starts at 1, as 0 means no class. The number follows from the count of registered classes, so
// each class must be registered before the next number is asked for.
int newClassId() { return static_cast<int>(classes().size()) + 1; }
void registerClass(ClassDef def) { classes().push_back(std::move(def)); }

// Folds ASCII letters only. A name that is the start of another comes first: for "Get" and
// "getAll" the loop stops at the end of "Get", and 0 is less than 'a'. Equal names give false, as
// std::sort requires.
static bool nameBefore(const char* a, const char* b) {  // without regard to case
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
  while (*a && lower(*a) == lower(*b)) ++a, ++b;
  return lower(*a) < lower(*b);
}

// Classes by name, upper-case letters first; members by name without regard to case.
static void sortTables() {
  // Sorting moves the definitions, so afterwards a class is found by its id and not by its
  // position.
  std::sort(classes().begin(), classes().end(), [](auto& a, auto& b) { return strcmp(a.name, b.name) < 0; });
  for (ClassDef& def : classes()) {
    std::sort(def.rows.begin(), def.rows.end(), [](auto& a, auto& b) { return nameBefore(a.name, b.name); });
  }
}

static Local<String> symbol(Isolate* isolate, const std::string& text) {
  return String::NewFromUtf8(isolate, text.c_str(), v8::NewStringType::kInternalized).ToLocalChecked();
}

// What console.log, JSON.stringify and copies of an object leave out. Scripts read it by its name.
static bool isSecret(std::string_view property) {
  static constexpr std::string_view ends[] = {
      "Password", "PasswordBase64", "Secret",        "SecretKey",     "AccessKey",          "JsonKey",
      "HmacKey",  "Token",          "TokenResponse", "Authorization", "AuthorizationHeader"};
  // Only the ending counts, and its case: SmtpPassword is matched, PasswordHint is not.
  return std::ranges::any_of(ends, [=](std::string_view end) { return property.ends_with(end); });
}

// Without a setter, a write would put a plain property in the place of a read-only one.
static void ignoreWrite(Local<v8::Name>, Local<Value>, const PropertyCallbackInfo<void>&) {}

static Local<FunctionTemplate> makeClass(Isolate* isolate, const ClassDef& def) {
  const Local<FunctionTemplate> type = FunctionTemplate::New(isolate, def.construct);
  type->SetClassName(symbol(isolate, def.name));
  const Local<v8::ObjectTemplate> instance = type->InstanceTemplate();
  // With this signature V8 throws if a method is called on an object of another kind. So the
  // callbacks can rely on finding a Wrap in internal field 0.
  const Local<v8::Signature> receiver = v8::Signature::New(isolate, type);

  // One method with an Async twin is enough to give the class progress events. Its objects then
  // have four internal fields, field 0 for the Wrap and 1 to 3 for the script's functions. Others
  // have just field 0.
  const bool events = std::any_of(def.rows.begin(), def.rows.end(), [](auto& row) { return row.twin != nullptr; });
  instance->SetInternalFieldCount(events ? kNumFields : 1);
  if (events) {
    const auto addFunction = [&](const char* name, EventField field) {
      // The field number goes along as data, so one getter and one setter serve all three
      // properties.
      instance->SetNativeDataProperty(symbol(isolate, name), getEventFunction, putEventFunction,
                                      v8::Integer::New(isolate, field));
    };
    addFunction("AbortCheck", kAbortCheck);
    addFunction("PercentDone", kPercentDone);
    addFunction("ProgressInfo", kProgressInfo);
  }

  for (const Row& row : def.rows) {
    if (row.get) {
      // DontEnum only hides the property from enumeration; reading and writing work as before.
      instance->SetNativeDataProperty(symbol(isolate, row.name), row.get, row.put ? row.put : ignoreWrite, {},
                                      isSecret(row.name) ? v8::DontEnum : v8::None);
      continue;
    }
    // The name of the method goes with both callbacks, for the log.
    const Local<String> methodName = symbol(isolate, row.name);
    const auto addMethod = [&](const std::string& name, v8::FunctionCallback callback) {
      // kThrow makes "new" on a method an error.
      const Local<FunctionTemplate> method =
          FunctionTemplate::New(isolate, callback, methodName, receiver, 0, v8::ConstructorBehavior::kThrow);
      method->SetClassName(symbol(isolate, name));
      type->PrototypeTemplate()->Set(symbol(isolate, name), method);
    };
    addMethod(row.name, row.call);
    // The twin's data is the plain name too, so messages and the tables of data_texts.cpp see it
    // without "Async".
    if (row.twin) addMethod(std::string(row.name) + "Async", row.twin);
  }
  return type;
}

// Works only in callbacks that makeClass gave the name as data.
std::string methodName(const FunctionCallbackInfo<Value>& info) {
  return *String::Utf8Value(info.GetIsolate(), info.Data());
}

// A base that several classes share has no name of its own.
const char* className(int id) {
  const auto def = std::ranges::find(classes(), id, &ClassDef::id);
  return def == classes().end() ? "" : def->name;
}

// Gives "Task.Run", or just "Run" if the class has no name.
static std::string placeOf(int classId, const std::string& member) {
  const std::string name = className(classId);
  return name.empty() ? member : name + "." + member;
}

bool refuseArguments(const FunctionCallbackInfo<Value>& info, int classId, int count) {
  return typeError(info.GetIsolate(), ("Wrong number of arguments: " + placeOf(classId, methodName(info)) + " takes " +
                                       std::to_string(count) + ", not " + std::to_string(info.Length()))
                                          .c_str());
}

static bool refuse(Isolate* isolate, const std::string& place) {
  // Taken out and emptied at once, so that an old complaint cannot turn up with a later failure.
  const std::string complaint = std::exchange(environment->complaint, {});
  const char* const mark = strchr(complaint.c_str(), '%');
  // A converter may have thrown by itself, as that for dates does, and left no complaint. Then
  // nothing more is thrown, and false still tells the caller to stop.
  if (!mark) return false;
  std::string message(complaint.c_str(), mark);
  // The place replaces the first "%": "No text in %." becomes "No text in argument 2 of
  // Zip.AppendString."
  return typeError(isolate, message.append(place).append(mark + 1).c_str());
}

bool refuseArgument(const FunctionCallbackInfo<Value>& info, int classId, int number) {
  return refuse(info.GetIsolate(), "argument " + std::to_string(number) + " of " + placeOf(classId, methodName(info)));
}

bool refuseValue(Local<v8::Name> property, const PropertyCallbackInfo<void>& info, int classId) {
  // A setter gets its name from V8, not from the data as a method does.
  return refuse(info.GetIsolate(), placeOf(classId, *String::Utf8Value(info.GetIsolate(), property)));
}

bool keepsMark(const FunctionCallbackInfo<Value>& info, int classId, int argument) {
  return mayBeginWithMark(className(classId), methodName(info), argument);
}

// Does not look at the text: the caller must have found a NUL already. It throws a C++ exception,
// which has to be caught before control returns to V8.
void checkNul(const FunctionCallbackInfo<Value>& info, int classId, int argument) {
  if (!mayHoldNul(className(classId), methodName(info), argument)) {
    throw std::invalid_argument("Argument " + std::to_string(argument) + " holds a NUL character.");
  }
}

// To be called only inside a catch block, since a bare throw with no exception in flight ends the
// process. Throwing again lets one function sort the kinds for all callers.
void logException(const FunctionCallbackInfo<Value>& info, ClsBase* pub) {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    pub->logContextError(methodName(info).c_str(), "Out of memory.");
  } catch (const std::exception& e) {
    pub->logContextError(methodName(info).c_str(), e.what());
  } catch (...) {
    pub->logContextError(methodName(info).c_str(), "Unexpected exception.");
  }
}

void logTooLong(const FunctionCallbackInfo<Value>& info, ClsBase* pub) {
  pub->logContextError(methodName(info).c_str(), "The resulting text is too long for JavaScript.");
}

void logAsyncCall(const FunctionCallbackInfo<Value>& info, ClsBase* pub) {
  if (!pub->tryEnter()) return;  // a task of this object is running: neither wait for it nor disturb its log
  pub->logContextSuccessFailed(methodName(info).c_str(), true);
  pub->leaveCriticalSection();
}

// Deleting the environment releases the public objects that are still tied. The pointer is then
// cleared because isTerminating tests it.
static void endEnvironment(void*) {
  delete environment;
  environment = nullptr;
}

// Also called when a script loads the module once more. The classes stay the same, so that older objects remain valid.
static void load(Local<Object> exports, Local<v8::Context> context) {
  Isolate* isolate = Isolate::GetCurrent();
  static std::once_flag sorted;
  // The list belongs to the whole process, while each worker loads the module for itself. So it is
  // sorted once, and other threads wait until that is done.
  std::call_once(sorted, sortTables);
  if (!environment) {
    environment = new Environment(isolate);
    ownThreads();
    hostIsEnding = isTerminating;
    // One more than there are classes, since numbers begin at 1 and place 0 stays empty.
    environment->templates.resize(classes().size() + 1);
    for (const ClassDef& def : classes()) environment->templates[def.id].Reset(isolate, makeClass(isolate, def));
    node::AddEnvironmentCleanupHook(isolate, endEnvironment, nullptr);
    node::AtExit(node::GetCurrentEnvironment(context), stopTasks, nullptr);
  }
  for (const ClassDef& def : classes()) {
    Local<v8::Function> constructor;
    // If either step fails, V8 has an exception pending, which the script sees once this returns.
    if (!environment->templates[def.id].Get(isolate)->GetFunction(context).ToLocal(&constructor) ||
        exports->Set(context, symbol(isolate, def.name), constructor).IsNothing()) {
      return;
    }
  }
}

}  // namespace tolvane::binding

// This form of entry lets Node load the module again in each worker and context, not just once per
// process.
NODE_MODULE_INIT() {
  (void)module;
  tolvane::binding::load(exports.As<v8::Object>(), context);
}
