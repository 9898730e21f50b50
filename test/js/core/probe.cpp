// A class for the tests of the binding alone: it reports progress, waits, throws and returns whatever it is asked to.
#include <new>

#include "binding/frame/shared_settings.h"
#include "core/call/waiting_frame.h"
#include "net/connection/cls_tls.h"
#include "net/socket/socket_wait.h"
#include "platform/system.h"

namespace tolvane {

class ClsProbe : public _clsTls {
 public:
  ClsProbe() {
    m_classCode = 23;
    ++s_live;
  }
  ~ClsProbe() override { --s_live; }
  static ClsProbe* createNew() { return new ClsProbe; }
  TaskPlan planTask(std::string_view method, int32_t) override {
    return method == "Wait" ? TaskPlan(this, TaskPlan::kAtOnce, true) : this;
  }

  int32_t get_Live() { return s_live; }  // all objects of the process
  int32_t get_Number() { return m_number; }
  void put_Number(int32_t number) { m_number = number; }

  // Works for so long, in steps of 5 ms.
  bool Work(int32_t ms, ProgressEvent* events) {
    MethodFrame frame(*this, "Work");
    ProgressMonitorPtr progress(events, 5, 100, ms);
    ProgressMonitor* pm = progress.getPm();
    for (int32_t done = 0; done < ms; done += 5) {
      sleepMs(5);
      if (!pm) continue;
      pm->progressInfo("step", "done");
      if (pm->consumeProgress(5, frame.log) || pm->abortCheck(frame.log)) return frame.done(false);
    }
    return frame.done(true);
  }

  // Waits for nobody. In turn: as for a peer to whom one talks in turn.
  bool Wait(int32_t ms, ProgressEvent* events) {
    WaitingFrame frame(*this, "Wait", events);
    frame.log.LogDataLong("ms", ms);
    return frame.done(sleepUnlessAborted(MaxWait::ms(ms), frame.sp, frame.log));
  }
  bool WaitInTurn(int32_t ms, ProgressEvent* events) {
    CommandFrame frame(*this, "WaitInTurn", events);
    if (!frame.begun()) return false;
    const bool alone = m_number++ == 0;
    const bool waited = sleepUnlessAborted(MaxWait::ms(ms), frame.sp, frame.log);
    m_number = 0;
    return frame.done(alone && waited);
  }
  bool Close(ProgressEvent* events) {
    endWaits();
    CommandFrame frame(*this, "Close", events);
    return frame.done(frame.begun());
  }

  // Asks the script first, and looks at the arguments then.
  bool Sum(const DataBuffer& bytes, ClsProbe* other, XString& out, ProgressEvent* events) {
    MethodFrame frame(*this, "Sum");
    bool abort = false;
    if (events) events->AbortCheck(abort);
    int32_t sum = m_number + other->m_number;
    for (const char byte : bytes.view()) sum += static_cast<uint8_t>(byte);
    return frame.done(out.appendInt(sum));
  }

  ClsProbe* Make(int32_t number, ProgressEvent*) {
    MethodFrame frame(*this, "Make");
    if (number < 0) return nullptr;
    ClsProbe* made = createNew();
    made->m_number = number;
    return frame.done(made);
  }

  bool Throw(ProgressEvent*) {
    MethodFrame frame(*this, "Throw");
    throw std::bad_alloc();
  }

  bool Bytes(int32_t size, DataBuffer& out, ProgressEvent*) {
    return size >= 0 && out.appendCharN('x', static_cast<size_t>(size));
  }
  uint32_t Unsigned(ProgressEvent*) { return 0x80000001; }
  int32_t Count(int32_t n, ProgressEvent*) { return n; }
  bool Any(ClsBase* object) { return object != nullptr; }

 private:
  static inline std::atomic<int32_t> s_live{0};
  int32_t m_number = 0;
};

namespace binding {

struct JsProbe : Bind<ClsProbe> {
  static constexpr Row rows[] = {
      tlsSettings(),
      prop<&ClsProbe::get_Live>("Live"),
      prop<&ClsProbe::get_Number, &ClsProbe::put_Number>("Number"),
      method<&ClsProbe::Work>("Work"),
      method<&ClsProbe::Wait>("Wait"),
      method<&ClsProbe::WaitInTurn>("WaitInTurn"),
      method<&ClsProbe::Close>("Close"),
      prop<&ClsProbe::get_AbortCurrent, &ClsProbe::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsProbe::get_HeartbeatMs, &ClsProbe::put_HeartbeatMs>("HeartbeatMs"),
      method<&ClsProbe::Sum>("Sum"),
      method<&ClsProbe::Make>("Make"),
      method<&ClsProbe::Throw>("Throw"),
      method<&ClsProbe::Bytes>("Bytes"),
      method<&ClsProbe::Unsigned>("Unsigned"),
      count<&ClsProbe::Count>("Count"),
      method<&ClsProbe::Any>("Any"),
      method<[](ClsProbe& probe, const XString& text) { return probe.get_Number() + text.intValue(); }>("ByHand"),
      loadTaskResult(),
  };
};
static const Register<JsProbe> registration("Probe");

}  // namespace binding
}  // namespace tolvane
