// Data lines that need a text encoding.
#include <cstring>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// Converts a copy, because LogData expects UTF-8.
void LogBase::LogDataAnsi(const char* tag, const char* value) {
  if (m_nullLogging) return;
  StringBuffer text(value);
  text.ansiToUtf8();
  LogData(tag, text.getString());
}

void LogBase::LogDataBase64(const char* tag, const void* bytes, size_t size) {
  if (m_nullLogging) return;
  StringBuffer text;
  text.appendBase64(bytes, size);
  LogData(tag, text.getString());
}

// Brackets around the encoded text show where it begins and ends, and an empty one appears as
// "[]".
void LogBase::LogDataQP(const char* tag, const void* bytes, size_t size) {
  if (m_nullLogging) return;
  StringBuffer text;
  DataBuffer::encodeBytes("qp-2048", bytes, size, text);
  LogDataBracketed(tag, text.getString());
}

// A null text leaves no line at all. The length comes from strlen, so the text ends at its first
// zero byte, also when LogDataQPSb passes a whole buffer.
void LogBase::LogDataQPText(const char* tag, const char* text) {
  if (m_nullLogging || !text) return;
  StringBuffer encoded;
  DataBuffer::encodeBytes("qp", text, strlen(text), encoded);
  LogData(tag, encoded.getString());
}

void LogBase::LogDataQPSb(const char* tag, const StringBuffer& text) { LogDataQPText(tag, text.getString()); }

}  // namespace tolvane
