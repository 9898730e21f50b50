#include "binding/frame/environment.h"

#include <algorithm>
#include <utility>

#include "core/call/progress.h"
#include "platform/system.h"

namespace tolvane::binding {

thread_local constinit Environment* environment = nullptr;

static void release(Wrap* wrap) {
  wrap->self.Reset();
  wrap->prev->next = wrap->next;
  if (wrap->next) wrap->next->prev = wrap->prev;
  if (wrap->pub) wrap->pub->decRefCount();
  delete wrap;
}

// Many small objects take as much as a few large ones, so the changes of all are added up. V8 hears of them in steps.
static void reportChange(Isolate* isolate, int64_t change) {
  constexpr int64_t kStep = 65536;
  int64_t& unreported = environment->unreportedBytes;
  unreported += change;
  if (unreported < kStep && unreported > -kStep) return;
  isolate->AdjustAmountOfExternalAllocatedMemory(std::exchange(unreported, 0));
}

static void collected(const v8::WeakCallbackInfo<Wrap>& info) {
  Wrap* wrap = info.GetParameter();
  if (wrap->reportedBytes) reportChange(info.GetIsolate(), -wrap->reportedBytes);
  release(wrap);
}

// V8 forgets the objects of a worker that ends without a word, so their public objects are released here.
Environment::~Environment() {
  while (live.next) release(live.next);
}

bool isInstance(int id, Local<Value> value) {
  return id != 0 && environment->templates[id].Get(environment->isolate)->HasInstance(value);
}

bool isInstanceOfAny(Local<Value> value) {
  for (size_t id = 1; id < environment->templates.size(); ++id) {
    if (isInstance(static_cast<int>(id), value)) return true;
  }
  return false;
}

void tie(Isolate* isolate, Local<Object> object, ClsBase* pub, size_t size) {
  constexpr size_t kSmall = 4096;  // such objects may come by the million, and are no reason to collect any sooner
  Wrap* wrap = new Wrap;
  Wrap& head = environment->live;
  wrap->pub = pub;
  if (size >= kSmall) wrap->ownBytes = int64_t(size);
  wrap->prev = &head;
  wrap->next = head.next;
  if (head.next) head.next->prev = wrap;
  head.next = wrap;
  putPointer(object, 0, wrap);
  wrap->self.Reset(isolate, object);
  wrap->self.SetWeak(wrap, collected, v8::WeakCallbackType::kParameter);
  if (pub) reportBytes(isolate, wrap);
}

v8::MaybeLocal<Object> adopt(Isolate* isolate, int id, ClsBase* pub, size_t size) {
  Local<Object> object;
  if (id == 0 || !environment->templates[id]
                      .Get(isolate)
                      ->InstanceTemplate()
                      ->NewInstance(isolate->GetCurrentContext())
                      .ToLocal(&object)) {
    pub->decRefCount();
    return {};
  }
  tie(isolate, object, pub, size);
  return object;
}

void replacePublicObject(Isolate* isolate, Wrap* wrap, ClsBase* pub) {
  ClsBase* old = wrap->pub;
  wrap->pub = pub;
  old->decRefCount();
  reportBytes(isolate, wrap);
}

void noteValue(Wrap* wrap, Local<v8::Name> property, Local<Value> value) {
  constexpr int64_t kLong = 4096;
  const int64_t size = value->IsString()            ? value.As<v8::String>()->Length()
                       : value->IsArrayBufferView() ? int64_t(value.As<v8::ArrayBufferView>()->ByteLength())
                                                    : 0;
  if (size < kLong && !wrap->longValues) return;
  if (!wrap->longValues) wrap->longValues = std::make_unique<std::map<int, int64_t>>();
  int64_t& known = (*wrap->longValues)[property->GetIdentityHash()];
  wrap->valueBytes += size - std::exchange(known, size);
}

void reportBytes(Isolate* isolate, Wrap* wrap) {
  // Connections that a script drops stay open until their objects are collected, and the process and the servers have
  // only so many. Nothing but memory hurries the collector. Other threads open and close sockets too, so nothing is given
  // back here that was not taken here: V8 ends the process when its sum falls below zero.
  constexpr int64_t kBytesOfSocket = 256 * 1024;
  const int sockets = numOpenSockets.load(std::memory_order_relaxed);
  const int opened = sockets - std::exchange(environment->seenSockets, sockets);
  const int newSockets = std::max(opened, -environment->reportedSockets);
  const int64_t change = wrap->ownBytes + std::max(wrap->pub->heapBytes(), wrap->valueBytes) - wrap->reportedBytes;
  if (change == 0 && newSockets == 0) return;
  environment->reportedSockets += newSockets;
  wrap->reportedBytes += change;
  reportChange(isolate, change + newSockets * kBytesOfSocket);
}

bool isTerminating() {
  constexpr int64_t kMsBetweenLooks = 50;
  const int64_t now = monotonicMs();
  if (!environment || environment->terminated || now - environment->lastLook < kMsBetweenLooks)
    return environment && environment->terminated;
  environment->lastLook = now;
  Isolate* const isolate = environment->isolate;
  const v8::HandleScope scope(isolate);
  const Local<v8::Context> context = isolate->GetCurrentContext();
  const v8::TryCatch caught(isolate);
  Local<v8::Script> script;
  if (v8::Script::Compile(context, v8::String::Empty(isolate)).ToLocal(&script)) {
    [[maybe_unused]] const v8::MaybeLocal<Value> ignored = script->Run(context);
  }
  return environment->terminated = caught.HasTerminated();
}

bool complain(std::string about) {
  environment->complaint = std::move(about);
  return false;
}

bool typeError(Isolate* isolate, const char* message) {
  isolate->ThrowException(v8::Exception::TypeError(v8::String::NewFromUtf8(isolate, message).ToLocalChecked()));
  return false;
}

}  // namespace tolvane::binding
