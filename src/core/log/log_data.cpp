// Data lines that show a value of the core.
#include <cstdio>
#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "platform/system.h"

namespace tolvane {

void LogBase::LogDataSb(const char* tag, const StringBuffer& value) {
  if (!m_nullLogging) LogData(tag, value.getString());
}

void LogBase::LogDataX(const char* tag, const XString& value) {
  if (!m_nullLogging && !value.isEmpty()) LogData(tag, value.getUtf8());
}

// Trims a copy, as the value belongs to the caller.
void LogBase::LogDataSbTrimmed(const char* tag, const StringBuffer& value) {
  if (m_nullLogging) return;
  StringBuffer text(value.view());
  text.trimWhitespace();
  LogData(tag, text.getString());
}

void LogBase::LogDataSbTrimEnd(const char* tag, const StringBuffer& value) {
  const char last = value.lastChar();
  // Only a text with white space at its end is worth the copy. Both branches look at m_nullLogging
  // themselves.
  if (last == ' ' || last == '\t' || last == '\r' || last == '\n')
    LogDataSbTrimmed(tag, value);
  else
    LogDataSb(tag, value);
}

void LogBase::LogDataSbMax(const char* tag, const StringBuffer& value, uint32_t maxBytes) {
  if (m_nullLogging) return;
  if (value.getSize() <= maxBytes) {
    LogData(tag, value.getString());
    return;
  }
  while (maxBytes && (value.charAt(maxBytes) & 0xC0) == 0x80) --maxBytes;  // never half a character
  // The dots come on top of maxBytes. With a limit of 2, "a" followed by a two-byte letter would
  // be cut inside the letter, so the limit falls to 1 and the line reads "a...".
  LogData(tag, (std::string(value.view().substr(0, maxBytes)) + "...").c_str());
}

void LogBase::LogDataXMax(const char* tag, const XString& value, uint32_t maxBytes) {
  if (!m_nullLogging) LogDataSbMax(tag, value.getUtf8Sb(), maxBytes);
}

void LogBase::LogDataHexDb(const char* tag, const DataBuffer& bytes) {
  LogDataHex(tag, bytes.getData(), bytes.getSize());
}

void LogBase::LogTimestamp(const char* tag) {
  if (m_nullLogging) return;
  // The remainder of a day in milliseconds: 3661005 is shown as 1:01:01.005, the hour without a
  // leading zero.
  const int64_t ms = currentTimeMs() % 86400000;
  char text[32];
  snprintf(text, sizeof text, "%d:%02d:%02d.%03d", int(ms / 3600000), int(ms / 60000 % 60), int(ms / 1000 % 60),
           int(ms % 1000));
  LogData(tag, text);
}

void LogBase::LogElapsedMs(const char* tag, uint32_t startTick) {
  const uint32_t now = getTickCount();
  // Writes nothing if the tick counter has wrapped since the start, or if 250 hours or more have
  // passed, which is no plausible duration.
  if (m_nullLogging || now < startTick || now - startTick >= 900000000) return;
  LogData(tag, ("Elapsed time: " + std::to_string(now - startTick) + " millisec").c_str());
}

void LogBase::LogLastWindowsError() {
  // Read before anything else, since later calls could replace the thread's last error. For code 0
  // LogWindowsError writes nothing, but the line with 0x0 still appears.
  const uint32_t code = getLastError();
  LogWindowsError(code);
  LogHex("WindowsErrorCode", code);
}

void LogBase::LogWindowsError(uint32_t code) {
  if (m_nullLogging || code == 0) return;
  StringBuffer text;
  text.appendErrorText(code);
  LogData("WindowsError", text.getString());
}

}  // namespace tolvane
