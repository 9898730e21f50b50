// The log that an operation writes into. Engines take a LogBase&; LogNull is for callers who want no record.
// A message is one line of text, a data line has a tag and a value, and contexts nest. Texts are UTF-8.
// A log is used by the thread that runs the operation; only m_abortCurrent is set by other threads.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace tolvane {

class ClsBase;
class ClsJsonObject;
class DataBuffer;
class RefCountedObject;
class StringBuffer;
class TolvaneSysTime;
class XString;

class LogBase {
 public:
  LogBase() = default;
  LogBase(const LogBase&) = delete;
  LogBase& operator=(const LogBase&) = delete;
  virtual ~LogBase();

  virtual void getXml(StringBuffer&) {}
  virtual void getHtml(StringBuffer&) {}
  virtual void getText(StringBuffer&) {}
  virtual bool saveXmlToFile(const char* /*path*/) { return true; }
  virtual bool LogError(const char* /*text*/) { return true; }
  virtual bool LogInfo(const char* /*text*/) { return true; }
  virtual bool clearLog() { return true; }
  virtual bool EnterContext(const char* /*name*/) { return true; }
  virtual bool LeaveContext() { return true; }
  virtual bool LogData(const char* /*tag*/, const char* /*value*/) { return true; }

  // Data lines. Each formats its value and hands it to LogData, or does nothing while m_nullLogging is set.
  void LogDataLong(const char* tag, int32_t value) { LogDataInt64(tag, value); }
  void LogDataUint32(const char* tag, uint32_t value) { LogDataInt64(tag, value); }
  void LogDataInt64(const char* tag, int64_t value);
  void LogHex(const char* tag, uint32_t value);   // 0x1f
  void LogDataBool(const char* tag, bool value);  // True, False
  void LogDataSb(const char* tag, const StringBuffer& value);
  void LogDataX(const char* tag, const XString& value);  // nothing for an empty text
  void LogDataAnsi(const char* tag, const char* value);
  void LogDataBracketed(const char* tag, const char* value);
  void LogDataSbTrimmed(const char* tag, const StringBuffer& value);
  void LogDataSbTrimEnd(const char* tag, const StringBuffer& value);  // trimmed when it ends with white space
  void LogDataSbMax(const char* tag, const StringBuffer& value, uint32_t maxBytes);  // "..." stands for the rest
  void LogDataXMax(const char* tag, const XString& value, uint32_t maxBytes);
  void LogDataBase64(const char* tag, const void* bytes, size_t size);
  void LogDataHex(const char* tag, const void* bytes, size_t size);  // upper case; "(empty)" for none
  void LogDataHexDb(const char* tag, const DataBuffer& bytes);
  void LogDataQP(const char* tag, const void* bytes, size_t size);
  void LogDataQPText(const char* tag, const char* text);
  void LogDataQPSb(const char* tag, const StringBuffer& text);
  void LogDataSysTime(const char* tag, const TolvaneSysTime& time);
  void LogDateTime(const char* tag, bool gmt);  // now
  void LogTimestamp(const char* tag);           // the time of day, UTC
  void LogElapsedMs(const char* tag, uint32_t startTick);
  void LogLastWindowsError();  // what the platform layer kept of this thread's last failure
  void LogWindowsError(uint32_t code);
  void LogMemoryAllocFailed(uint32_t failurePoint, uint64_t numBytes);

  // Recording can stop for a while, 64 deep.
  void pushNullLogging(bool on) { m_nullStack.push(m_nullLogging, on); }
  void popNullLogging() { m_nullStack.pop(m_nullLogging); }

  // Details of the last operation that some engines collect. The log keeps the object; a clone is the caller's.
  ClsJsonObject* getLastJsonData();
  ClsJsonObject* cloneLastJsonData();
  void releaseLastJsonData();
  void takeLastJsonData(LogBase& from) { std::swap(m_lastJsonData, from.m_lastJsonData); }  // which has the old ones

  bool m_nullLogging = false;               // nothing is recorded while set
  bool m_verboseLogging = false;            // engines write extra details, and contexts show their milliseconds
  std::atomic<bool> m_abortCurrent{false};  // the running call is asked to stop

 private:
  struct FlagStack {
    uint64_t saved = 0;
    uint32_t depth = 0;
    void push(bool& flag, bool value) {
      if (depth == 64) return;
      saved = saved << 1 | flag;
      ++depth;
      flag = value;
    }
    void pop(bool& flag) {
      if (depth == 0) return;
      flag = saved & 1;
      saved >>= 1;
      --depth;
    }
  };
  FlagStack m_nullStack;
  RefCountedObject* m_lastJsonData = nullptr;
};

class LogNull : public LogBase {};

// Opens a context and closes it at the end of the scope.
class LogContextExitor {
 public:
  // The object's own log, emptied first, with the header lines of a public method. The caller holds its lock.
  LogContextExitor(ClsBase& object, const char* name);
  LogContextExitor(LogBase& log, const char* name, bool enabled = true) : m_log(enabled ? &log : nullptr) {
    if (m_log) m_log->EnterContext(name);
  }
  LogContextExitor(const LogContextExitor&) = delete;
  LogContextExitor& operator=(const LogContextExitor&) = delete;
  ~LogContextExitor() {
    if (m_log) m_log->LeaveContext();
  }

 private:
  LogBase* m_log;
};

}  // namespace tolvane
