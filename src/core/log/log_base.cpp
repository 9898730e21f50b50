/*
 * Formats numbers, flags and bytes as text and hands them to the virtual LogData, so a derived log
 * that overrides it receives them all. The formatting is skipped while m_nullLogging is set. The
 * destructor gives back the reference to the JSON details.
 */
#include "core/log/log_base.h"

#include <charconv>
#include <cstdio>
#include <string>

#include "core/object/object.h"

namespace tolvane {

LogBase::~LogBase() { releaseLastJsonData(); }

// Clearing the pointer lets the destructor call this again without a second release.
void LogBase::releaseLastJsonData() {
  if (m_lastJsonData) m_lastJsonData->decRefCount();
  m_lastJsonData = nullptr;
}

void LogBase::LogDataInt64(const char* tag, int64_t value) {
  if (m_nullLogging) return;
  // The longest value, -9223372036854775808, has 20 characters; one byte is kept for the end.
  char text[24];
  *std::to_chars(text, text + sizeof text - 1, value).ptr = 0;
  LogData(tag, text);
}

void LogBase::LogHex(const char* tag, uint32_t value) {
  if (m_nullLogging) return;
  char text[16];
  snprintf(text, sizeof text, "0x%x", value);
  LogData(tag, text);
}

void LogBase::LogDataBool(const char* tag, bool value) {
  if (!m_nullLogging) LogData(tag, value ? "True" : "False");
}

void LogBase::LogDataBracketed(const char* tag, const char* value) {
  if (!m_nullLogging) LogData(tag, ("[" + std::string(value ? value : "") + "]").c_str());
}

void LogBase::LogDataHex(const char* tag, const void* bytes, size_t size) {
  if (m_nullLogging) return;
  if (!bytes || !size) {
    LogData(tag, "(empty)");
    return;
  }
  std::string text(size * 2, 0);
  for (size_t i = 0; i < size; ++i) {
    const uint8_t byte = static_cast<const uint8_t*>(bytes)[i];
    // High half first: 0x1f becomes "1F".
    text[2 * i] = "0123456789ABCDEF"[byte >> 4];
    text[2 * i + 1] = "0123456789ABCDEF"[byte & 15];
  }
  LogData(tag, text.c_str());
}

void LogBase::LogMemoryAllocFailed(uint32_t failurePoint, uint64_t numBytes) {
  LogError("Memory allocation failed.");
  LogDataUint32("failurePoint", failurePoint);
  LogDataUint32("numBytes", static_cast<uint32_t>(numBytes));
}

}  // namespace tolvane
