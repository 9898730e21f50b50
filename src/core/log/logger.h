// The log of a public object, which keeps the last call until the next one begins. Any thread may call everything here:
// the engines of one call may run on several.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "core/log/error_log.h"
#include "core/log/log_base.h"

namespace tolvane {

class _qxLogger : public LogBase {
 public:
  void getXml(StringBuffer& out) override;
  void getHtml(StringBuffer& out) override;
  void getText(StringBuffer& out) override;
  bool saveXmlToFile(const char* path) override;
  bool LogError(const char* text) override;
  bool LogInfo(const char* text) override;
  bool clearLog() override;
  bool EnterContext(const char* name) override;
  bool LeaveContext() override;
  bool LogData(const char* tag, const char* value) override;

  // The frame of a public method: empties the log and opens the method's context with its header lines.
  void beginMethod(const char* name);
  void beginLightMethod(const char* name);  // with the version alone
  enum class Outcome : uint8_t { Silent, Failed, Success };
  void endMethod(Outcome outcome);  // the last line of the method, then LeaveContext

  // A light method whose caller holds the object's lock. Most log nothing, so the name, a literal, is only noted; the
  // tree gets it when somebody writes or reads.
  void noteLightMethod(const char* name);
  void endNotedMethod();

  // For a scope in which this thread reads properties: they leave all logs, and a pending abort, as they are.
  class Untouched {
   public:
    Untouched() : m_before(std::exchange(s_untouched, true)) {}
    Untouched(const Untouched&) = delete;
    Untouched& operator=(const Untouched&) = delete;
    ~Untouched() { s_untouched = m_before; }

   private:
    const bool m_before;
  };

  void setRootName(const char* name);  // before clearLog
  std::string getDebugLogFilePath();
  void setDebugLogFilePath(const char* path);  // empty: no debug file

  static void moveTree(_qxLogger& destination, _qxLogger& source);
  // The log of a call that runs beside others on the same object. Who captures that object's log gets this one, too.
  void standFor(const _qxLogger& objectLog) { m_stoodFor = &objectLog; }

  // Keeps the tree of the calls that this thread makes on one object. With several tasks on an object, its log is
  // soon that of the next call.
  class Capture {
   public:
    Capture(const _qxLogger& logger, _qxErrorLog& into, std::mutex& intoLock);
    Capture(const Capture&) = delete;
    Capture& operator=(const Capture&) = delete;
    ~Capture();
    bool taken() const { return m_taken; }

   private:
    friend class _qxLogger;
    const _qxLogger& m_logger;
    _qxErrorLog& m_into;
    std::mutex& m_intoLock;
    Capture* m_outer;
    bool m_taken = false;
  };

 private:
  // Hardly ever contended, and taken twice by every public method: a mutex would be a fifth of a small call.
  class Lock {
   public:
    void lock() {
      if (!try_lock()) wait();
    }
    bool try_lock() { return !m_taken.exchange(true, std::memory_order_acquire); }
    void unlock() { m_taken.store(false, std::memory_order_release); }

   private:
    void wait();
    std::atomic<bool> m_taken{false};
  };
  class Guard;

  static inline thread_local constinit bool s_untouched = false;
  bool isOff() const { return m_nullLogging || s_untouched; }
  void enterNotedMethod();
  void begin(const char* name, LogHeader header);
  void leave();
  void writeDebugLine(std::string_view text, bool keepLineEnds = false);

  Lock m_lock;
  _qxErrorLog m_tree;
  std::atomic<const char*> m_notedMethod{nullptr};
  std::atomic<bool> m_notedMethodEnded{false};
  const _qxLogger* m_stoodFor = this;
  uint32_t m_debugDepth = 0;
  std::unique_ptr<std::string> m_debugPath;
};

}  // namespace tolvane
