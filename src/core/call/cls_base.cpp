/*
 * Gives public objects the log of their last call, their common settings and the frame around a
 * method. A MethodFrame locks the object, opens a log context, and closes it with the outcome
 * before it releases the lock. Properties that read the log or the options take the same lock but
 * open no context, so asking for the last error does not replace it. Frames can nest on one
 * thread, which needs a re-entrant lock.
 */
#include "core/call/cls_base.h"

#include <algorithm>

#include "core/call/progress.h"
#include "core/call/version.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "platform/system.h"

namespace tolvane {

ClsBase::~ClsBase() {
  // checkMagic compares with this mark and accepts the object only while it is set.
  m_magic = 0;
  delete m_waitingCalls.load(std::memory_order_relaxed);
}

void ClsBase::get_LastErrorText(XString& out) {
  CritSecExitor lock(this);
  StringBuffer text;
  m_log.getText(text);
  out.takeUtf8Sb(text);
}

void ClsBase::get_LastErrorXml(XString& out) {
  CritSecExitor lock(this);
  StringBuffer text;
  m_log.getXml(text);
  out.takeUtf8Sb(text);
}

void ClsBase::get_LastErrorHtml(XString& out) {
  CritSecExitor lock(this);
  StringBuffer text;
  m_log.getHtml(text);
  out.takeUtf8Sb(text);
}

bool ClsBase::SaveLastError(const XString& path) {
  CritSecExitor lock(this);
  StringBuffer trimmed(path.getUtf8());
  trimmed.trimWhitespace();
  return !trimmed.isEmpty() && m_log.saveXmlToFile(trimmed.getString());
}

bool ClsBase::get_VerboseLogging() {
  CritSecExitor lock(this);
  return m_log.m_verboseLogging;
}

void ClsBase::put_VerboseLogging(bool on) {
  CritSecExitor lock(this);
  m_log.m_verboseLogging = on;
}

void ClsBase::get_DebugLogFilePath(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_log.getDebugLogFilePath().c_str());
}

void ClsBase::put_DebugLogFilePath(const XString& path) {
  CritSecExitor lock(this);
  m_log.setDebugLogFilePath(path.getUtf8());
}

// Needs no lock, as it reads nothing of the object.
void ClsBase::get_Version(XString& out) { out.setFromUtf8(moduleVersion()); }

void ClsBase::get_UncommonOptions(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_uncommonOptions ? m_uncommonOptions->c_str() : "");
}

void ClsBase::put_UncommonOptions(const XString& options) {
  CritSecExitor lock(this);
  // Empty options are kept as null, which both readers test for.
  m_uncommonOptions = options.isEmpty() ? nullptr : std::make_unique<std::string>(options.getUtf8());
}

bool ClsBase::hasUncommonOption(const char* keyword) {
  CritSecExitor lock(this);
  return m_uncommonOptions && StringBuffer(m_uncommonOptions->c_str()).containsSubstringNoCase(keyword);
}

// Too small a scale falls back to 100 and not to 10: 5 gives 100, while 250000 gives 100000.
void ClsBase::put_PercentDoneScale(int32_t scale) { m_percentDoneScale = scale < 10 ? 100 : std::min(scale, 100000); }

void ClsBase::SleepMs(int32_t ms) {
  constexpr int64_t kMsBetweenLooks = 50;
  const int64_t end = monotonicMs() + ms;
  // Sleeps in slices, so that the end of the host is noticed after about 50 ms. The rest is
  // measured against a fixed end, so slices that run late do not add up: 120 ms become about 50,
  // 50 and 20.
  for (int64_t rest = ms; rest > 0 && !(hostIsEnding && hostIsEnding()); rest = end - monotonicMs())
    sleepMs(uint32_t(std::min(rest, kMsBetweenLooks)));
}

// The pointer converts to a TaskPlan with its defaults: in turn with the object's other tasks, and
// not listening.
TaskPlan ClsBase::planTask(std::string_view, int32_t) { return this; }

bool ClsBase::toXString(XString& out) {
  out.clear();
  return false;
}

void ClsBase::logSuccessFailedToLog(bool ok, LogBase& log) { ok ? log.LogInfo("Success.") : log.LogError("Failed."); }

void ClsBase::logContextSuccessFailed(const char* method, bool ok) {
  MethodFrame frame(*this, method);
  frame.done(ok);
}

void ClsBase::logContextError(const char* method, const char* message) {
  MethodFrame frame(*this, method);
  frame.log.LogError(message);
  frame.quiet();
}

void ClsBase::logVersion(LogBase& log) { log.LogData("TolvaneVersion", moduleVersion()); }

bool ClsBase::checkMagic(const ClsBase* object) {
  if (object && object->m_magic == kAlive) return true;
  // Runs for null as well as for an object without the mark.
  badObjectHook(0);
  return false;
}

bool ClsBase::checkObjectArg(const ClsBase* object, LogBase& log) {
  if (checkMagic(object)) return true;
  log.LogError("Invalid Tolvane object arg.");
  return false;
}

LogContextExitor::LogContextExitor(ClsBase& object, const char* name) : m_log(&object.m_log) {
  object.m_log.beginMethod(name);
}

MethodFrame::MethodFrame(ClsBase& object, const char* method) : log(object.m_log), m_object(object) {
  // Comes before the count of open frames, a plain number that this lock guards.
  object.enterCriticalSection();
  // A call from inside a call of the same object, as by a progress callback, is a part of the outer one's log.
  if (object.m_openFrames++ == 0)
    object.m_log.beginMethod(method);
  else
    object.m_log.EnterContext(method);
}

MethodFrame::~MethodFrame() {
  --m_object.m_openFrames;
  m_object.m_log.endMethod(m_outcome);
  // Comes last, because the count and the log above still need the lock.
  m_object.leaveCriticalSection();
}

}  // namespace tolvane
