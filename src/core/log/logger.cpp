/*
 * Feeds the events of an object into its tree under a lock and, if a debug path is set, also
 * appends them to that file. A public method calls beginMethod, which empties the tree, and ends
 * with endMethod. A light method only stores its name in an atomic; whoever next takes a Guard
 * turns that name into a real context first. When the outermost context closes, a Capture of the
 * same thread can receive a copy of the tree.
 */
#include "core/log/logger.h"

#include <thread>

#include "core/lists/line_file.h"
#include "core/log/visible.h"
#include "core/string/string_buffer.h"
#include "platform/system.h"

namespace tolvane {

using namespace std::string_view_literals;

// The innermost Capture of this thread; each one remembers the one around it.
static thread_local constinit _qxLogger::Capture* capture = nullptr;

// The start or end of a timed context. 0 stands for "not timed".
static uint32_t tickIf(bool verbose) {
  if (!verbose) return 0;
  const uint32_t now = getTickCount();
  // A real tick of 0 would read as "not timed", so it becomes 1.
  return now ? now : 1;
}

// The holder is mostly done at once, but may be writing to the debug file or rendering a long log.
void _qxLogger::Lock::wait() {
  constexpr int kTriesBeforeSleeping = 100;
  // Gives way 100 times, then sleeps a millisecond between tries.
  for (int tries = 0; !try_lock(); ++tries) tries < kTriesBeforeSleeping ? std::this_thread::yield() : sleepMs(1);
}

// Holds the lock, with the tree up to date.
class _qxLogger::Guard {
 public:
  // The lock is taken before the body runs, so the noted method is entered under it.
  explicit Guard(_qxLogger& logger) : m_guard(logger.m_lock) { logger.enterNotedMethod(); }

 private:
  const std::lock_guard<Lock> m_guard;
};

void _qxLogger::getText(StringBuffer& out) {
  Guard guard(*this);
  m_tree.renderText(out);
}

void _qxLogger::getXml(StringBuffer& out) {
  Guard guard(*this);
  m_tree.renderXml(out);
}

void _qxLogger::getHtml(StringBuffer& out) {
  Guard guard(*this);
  m_tree.renderHtml(out);
}

bool _qxLogger::saveXmlToFile(const char* path) {
  StringBuffer xml;
  // Takes and releases the lock itself, so the slow writing of the file blocks nobody who logs.
  getXml(xml);
  return replaceFile(path, xml.view());
}

bool _qxLogger::LogError(const char* text) {
  if (isOff() || !text) return true;
  Guard guard(*this);
  m_tree.addError(text);
  if (m_debugPath) writeDebugLine(text);
  return true;
}

bool _qxLogger::LogInfo(const char* text) {
  if (isOff() || !text) return true;
  Guard guard(*this);
  m_tree.addInfo(text);
  if (m_debugPath) writeDebugLine(text);
  return true;
}

bool _qxLogger::clearLog() {
  if (s_untouched) return true;
  Guard guard(*this);
  m_tree.reset();
  m_debugDepth = 0;
  return true;
}

bool _qxLogger::EnterContext(const char* name) {
  if (isOff()) return true;
  if (!name) name = "";
  Guard guard(*this);
  m_tree.enterContext(name, tickIf(m_verboseLogging));
  if (m_debugPath) writeDebugLine(std::string(name) + ":");
  // Raised after the name is written, so the name stands at the outer level and the entries one
  // step further in.
  ++m_debugDepth;
  return true;
}

bool _qxLogger::LeaveContext() {
  if (isOff()) return true;
  Guard guard(*this);
  leave();
  return true;
}

// The caller holds the lock. The capture's lock is taken inside it, so code that holds that one
// must not call into this logger.
void _qxLogger::leave() {
  const uint32_t ms = m_tree.leaveContext(tickIf(m_verboseLogging));
  if (m_debugPath) writeDebugLine(ms ? "(leaveContext " + std::to_string(ms) + "ms)" : "(leaveContext)");
  if (m_debugDepth) --m_debugDepth;
  if (m_tree.atRoot() && capture && &capture->m_logger == m_stoodFor) {
    const std::lock_guard guard(capture->m_intoLock);
    capture->m_into.copyFrom(m_tree);
    capture->m_taken = true;
  }
}

bool _qxLogger::LogData(const char* tag, const char* value) {
  if (isOff()) return true;
  if (!value) value = "(NULL)";
  std::string_view name = tag ? tag : "";
  const size_t first = name.find_first_not_of(" \t\r\n");
  // A tag of nothing but white space writes no line; this is the only case that returns false.
  if (first == name.npos) return false;
  name = name.substr(first, name.find_last_not_of(" \t\r\n") + 1 - first);
  std::string withoutSpaces;
  if (name.find(' ') != name.npos) {
    withoutSpaces = name;
    for (char& c : withoutSpaces) c = c == ' ' ? '_' : c;
    // A view of withoutSpaces, which lives until the return: " my tag " is logged as "my_tag".
    name = withoutSpaces;
  }
  Guard guard(*this);
  m_tree.addData(name, value);
  if (m_debugPath) writeDebugLine(std::string(name) + ": " + value);
  return true;
}

void _qxLogger::beginMethod(const char* name) {
  if (s_untouched) return;
  // A stop asked of an earlier call must not end this one. Light methods leave the flag alone.
  m_abortCurrent.store(false, std::memory_order_relaxed);
  begin(name, m_verboseLogging ? LogHeader::Verbose : LogHeader::Full);
}

void _qxLogger::beginLightMethod(const char* name) { begin(name, LogHeader::Version); }

void _qxLogger::begin(const char* name, LogHeader header) {
  if (s_untouched) return;
  // The Guard also uses up a name noted earlier. If it stayed pending, the next event would enter
  // it and wipe out this method's log.
  Guard guard(*this);
  m_tree.reset();
  m_debugDepth = 0;
  // Comes after the reset, so that even a silenced method does not leave the log of the previous
  // one.
  if (m_nullLogging) return;
  m_tree.enterContext(name, tickIf(m_verboseLogging), header);
  if (m_debugPath) writeDebugLine(std::string(name) + ":");
  ++m_debugDepth;
  if (m_debugPath)
    for (const auto& line : headerLines(header)) writeDebugLine(line.tag + std::string(": ") + line.value);
}

void _qxLogger::endMethod(Outcome outcome) {
  if (isOff()) return;
  Guard guard(*this);
  if (outcome != Outcome::Silent) {
    const std::string_view text = outcome == Outcome::Success ? "Success."sv : "Failed."sv;
    outcome == Outcome::Success ? m_tree.addInfo(text) : m_tree.addError(text);
    if (m_debugPath) writeDebugLine(text);
  }
  leave();
}

void _qxLogger::noteLightMethod(const char* name) {
  if (s_untouched) return;
  // A start tick, a debug line or a reset without a record cannot wait until somebody looks, so
  // these cases begin at once.
  if (m_verboseLogging || m_nullLogging || m_debugPath) return beginLightMethod(name);
  // Cleared before the name is published, so that whoever takes the new name does not see the end
  // of an older method. Only the pointer is kept: name must stay valid until it is entered.
  m_notedMethodEnded.store(false, std::memory_order_relaxed);
  m_notedMethod.store(name, std::memory_order_release);
}

void _qxLogger::endNotedMethod() {
  if (s_untouched) return;
  // No name is left if something was logged meanwhile and the context is already open. A capture
  // needs leave to run, so then too the method is ended in full.
  if (!m_notedMethod.load(std::memory_order_relaxed) || capture) return endMethod(Outcome::Silent);
  m_notedMethodEnded.store(true, std::memory_order_relaxed);
}

void _qxLogger::enterNotedMethod() {
  if (!m_notedMethod.load(std::memory_order_relaxed)) return;
  m_tree.reset();
  m_tree.enterContext(m_notedMethod.exchange(nullptr), 0, LogHeader::Version);
  m_debugDepth = m_notedMethodEnded ? 0 : 1;
  // The method is already over, so its context closes at once; its version line keeps it from
  // being empty.
  if (m_debugDepth == 0) m_tree.leaveContext(0);
}

void _qxLogger::writeDebugLine(std::string_view text, bool) {
  // At most 200 spaces. The caller holds the lock and has checked m_debugPath.
  std::string line(4 * std::min(m_debugDepth, 50u), ' ');
  line += visible(text);
  appendLineToFile(m_debugPath->c_str(), line);
}

void _qxLogger::setRootName(const char* name) {
  Guard guard(*this);
  m_tree.setRootName(name ? name : "");
}

std::string _qxLogger::getDebugLogFilePath() {
  Guard guard(*this);
  return m_debugPath ? *m_debugPath : "";
}

void _qxLogger::setDebugLogFilePath(const char* path) {
  Guard guard(*this);
  m_debugPath = path && *path ? std::make_unique<std::string>(path) : nullptr;
}

void _qxLogger::moveTree(_qxLogger& destination, _qxLogger& source) {
  // One logger given twice would lock the same mutex twice. Two different ones are locked together
  // without deadlock, whatever the order.
  if (&destination == &source || s_untouched) return;
  std::scoped_lock guard(destination.m_lock, source.m_lock);
  // Otherwise a name still noted in the destination would later erase the tree moved into it.
  destination.enterNotedMethod();
  source.enterNotedMethod();
  destination.m_tree.takeFrom(source.m_tree);
  destination.m_debugDepth = source.m_debugDepth;
}

_qxLogger::Capture::Capture(const _qxLogger& logger, _qxErrorLog& into, std::mutex& intoLock)
    : m_logger(logger), m_into(into), m_intoLock(intoLock), m_outer(capture) {
  capture = this;
}

// Captures must end on their own thread, the last one first, for the chain to be restored.
_qxLogger::Capture::~Capture() { capture = m_outer; }

}  // namespace tolvane
