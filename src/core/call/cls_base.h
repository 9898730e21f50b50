// The base of every public class: lock, reference count, log and the settings that all of them show to scripts.
//
// A public method begins with a frame. It takes the object's lock and begins a new log with a context named after the
// method:
//
//   bool ClsCsv::LoadFile(const XString& path) {
//     MethodFrame frame(*this, "LoadFile");
//     return frame.done(load(path, frame.log));
//   }
//
// | frame         | for                                                         | last line of the log    |
// |---------------|-------------------------------------------------------------|-------------------------|
// | MethodFrame   | methods that can fail; the usual one                        | "Success." or "Failed." |
// | WaitingFrame  | those that wait for somebody (waiting_frame.h)              | the same                |
// | CommandFrame  | those that wait for a peer to whom one talks in turn        | the same                |
// | LightFrame    | the small, quick methods of small classes                   | none                    |
// | CritSecExitor | properties, and the methods of classes that show no log     | the log stays as it is  |
//
// A class whose methods share more than that derives a frame of its own from one of these and names it after
// itself: XmlFrame, JsonFrame, Crypt2Frame. All are made from the object and the method's name.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "core/bytes/kept.h"
#include "core/log/logger.h"
#include "core/object/object.h"
#include "core/object/ref.h"

namespace tolvane {

class _qxCharset;
struct TaskPlan;

class ClsBase : public RefCountedObject {
 public:
  ClsBase() { incRefCount(); }  // one reference, the creator's
  ~ClsBase() override;

  /// The log of the last call, as text: the reason of a failure stands in its innermost part. Read it at once.
  virtual void get_LastErrorText(XString& out);
  /// The log of the last call, as XML.
  virtual void get_LastErrorXml(XString& out);
  /// The log of the last call, as HTML.
  virtual void get_LastErrorHtml(XString& out);
  /// Writes the log of the last call to a file, as XML.
  virtual bool SaveLastError(const XString& path);
  /// Adds details to the logs of all calls from now on.
  bool get_VerboseLogging();
  void put_VerboseLogging(bool on);
  /// A file to which the logs of all calls are appended; empty: none.
  void get_DebugLogFilePath(XString& out);
  void put_DebugLogFilePath(const XString& path);
  /// The version of this module.
  void get_Version(XString& out);
  /// Keywords that change rare details of this object; empty at first.
  void get_UncommonOptions(XString& out);
  void put_UncommonOptions(const XString& options);
  /// Details about the last call as JSON, where it has some.
  ClsJsonObject* LastJsonData();
  /// Waits that many milliseconds and blocks the script meanwhile.
  void SleepMs(int32_t ms);  // without the lock; nothing below 1

  // These take no lock, so that they work while a call is running.
  /// Whether the last call succeeded: the way to ask after methods that give a `Buffer` or nothing.
  bool get_LastMethodSuccess() const { return m_lastMethodSuccess; }
  void put_LastMethodSuccess(bool ok) { m_lastMethodSuccess.store(ok, std::memory_order_relaxed); }
  /// Milliseconds between two calls of `AbortCheck`; 0: it is never called.
  int32_t get_HeartbeatMs() const { return static_cast<int32_t>(m_heartbeatMs); }
  void put_HeartbeatMs(int32_t ms) { m_heartbeatMs = ms; }
  /// What `PercentDone` counts to: 100, or up to 100000 for finer steps.
  int32_t get_PercentDoneScale() const { return m_percentDoneScale; }
  void put_PercentDoneScale(int32_t scale);  // 10 to 100000
  /// Set it to true to end the call that runs on this object now, for example in a task.
  bool get_AbortCurrent() const { return m_log.m_abortCurrent; }
  void put_AbortCurrent(bool abort);
  void endWaits();  // of all calls that run on this object now, as Close does before anything else

  // Whether the method that has just run gave a list which broke off (WaitingFrame::doneInPart). Forgets it.
  bool takeBrokeOff() { return m_brokeOff.exchange(false, std::memory_order_relaxed); }

  virtual bool toXString(XString& out);            // the text form of the object, if it has one
  virtual int64_t heapBytes() const { return 0; }  // for the garbage collector, which may ask at any time
  virtual void releaseResources() {}               // closes connections and drops loaded content
  // How a task is to run that makes this call. The number is the first argument, if that is one.
  virtual TaskPlan planTask(std::string_view method, int32_t number);
  uint32_t getClassCode() const { return m_classCode; }

  // A call's log where a MethodFrame does not fit. The caller holds the lock.
  void enterContext(const char* method) { m_log.beginMethod(method); }
  void logSuccessFailed(bool ok) { logSuccessFailedToLog(ok, m_log); }
  static void logSuccessFailedToLog(bool ok, LogBase& log);
  void logContextSuccessFailed(const char* method, bool ok);
  void logContextError(const char* method, const char* message);
  static void logVersion(LogBase& log);

  // An object that a caller passed in, which may be null or gone.
  static bool checkMagic(const ClsBase* object);
  static bool checkObjectArg(const ClsBase* object, LogBase& log);  // logs the error

  // Text and bytes in a charset that the caller named. A name may ask for a byte-order mark: "bom:utf-8".
  static Kept appendBytesInCharsetName(const XString& charsetName, const DataBuffer& bytes, XString& out, LogBase& log);
  static Kept appendBytesInCodePage(int codePage, const DataBuffer& bytes, XString& out, LogBase& log);
  // With the hint, a failure tells which property to set.
  static Kept getStringBytesInCharset(const _qxCharset& charset, const XString& text, DataBuffer& out, bool bom,
                                      bool hint, LogBase& log);
  static Kept getStringBytesInCharsetName(const XString& charsetName, const XString& text, DataBuffer& out, bool hint,
                                          LogBase& log);
  static Kept convertStringToCharsetName(const XString& charsetName, const XString& text, DataBuffer& out,
                                         LogBase& log);
  static Kept convertStringToCodePage(int codePage, bool bom, const XString& text, DataBuffer& out, LogBase& log);

 protected:
  bool hasUncommonOption(const char* keyword);  // anywhere in the text, in any case

  _qxLogger m_log;
  std::atomic<uint32_t> m_heartbeatMs{0};
  std::atomic<uint32_t> m_percentDoneScale{100};
  std::atomic<bool> m_busy{false};  // set by methods that refuse to run twice at once, before they take the lock
  uint32_t m_classCode = 0;         // tells the classes apart whose objects a task can return

 private:
  friend class LogContextExitor;
  friend class LightFrame;
  friend class MethodFrame;
  friend class WaitingFrame;
  friend class ClsTask;
  static constexpr uint32_t kAlive = 0x991144AA;
  volatile uint32_t m_magic = kAlive;
  std::atomic<bool> m_lastMethodSuccess{true}, m_brokeOff{false};
  uint32_t m_openFrames = 0;
  std::unique_ptr<std::string> m_uncommonOptions;
  std::atomic<TolvaneObject*> m_waitingCalls{nullptr};  // made by the first WaitingFrame
};

// Tasks of one object run one after the other, in the order in which the script has run them. What can go on beside each
// other has lines of its own, or none.
struct TaskPlan {
  static constexpr int64_t kAtOnce = 0, kInTurn = 1, kSending = 2, kReceiving = 3;  // and higher ones

  TaskPlan(ClsBase* of = nullptr, int64_t in = kInTurn, bool forSomebody = false)
      : object(of), line(in), listens(forSomebody) {}

  Ref<ClsBase> object;
  int64_t line;
  bool listens;  // waits for somebody to speak, perhaps for days
};

class MethodFrame {
 public:
  MethodFrame(ClsBase& object, const char* method);
  MethodFrame(const MethodFrame&) = delete;
  MethodFrame& operator=(const MethodFrame&) = delete;
  ~MethodFrame();

  // The method's result, which the last line of the log tells. Without it the method has failed.
  bool done(bool ok) {
    m_outcome = ok ? _qxLogger::Outcome::Success : _qxLogger::Outcome::Failed;
    return ok;
  }
  template <class Public>
  Public* done(Public* result) {
    done(result != nullptr);
    return result;
  }
  void quiet() { m_outcome = _qxLogger::Outcome::Silent; }  // for a method that cannot fail: no last line

  LogBase& log;

 private:
  ClsBase& m_object;
  _qxLogger::Outcome m_outcome = _qxLogger::Outcome::Failed;
};

}  // namespace tolvane
