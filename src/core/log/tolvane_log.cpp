#include "core/log/tolvane_log.h"

#include "core/lists/line_file.h"
#include "core/log/session_log.h"
#include "core/log/visible.h"

namespace tolvane {

using Guard = std::lock_guard<std::mutex>;

static std::string_view trimmed(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r\n");
  return first == text.npos ? "" : text.substr(first, text.find_last_not_of(" \t\r\n") + 1 - first);
}

bool TolvaneLog::LogData(const char* tag, const char* value) {
  return writeLine((std::string(tag ? tag : "") + ": " + (value ? value : "(NULL)")).c_str());
}

bool TolvaneLog::EnterContext(const char* name) {
  Guard guard(m_lock);
  m_pending.push_back(visible(name ? name : ""));
  return true;
}

bool TolvaneLog::LeaveContext() {
  Guard guard(m_lock);
  if (!m_pending.empty())
    m_pending.pop_back();
  else if (m_depth)
    --m_depth;
  return true;
}

void TolvaneLog::getText(StringBuffer& out) {
  Guard guard(m_lock);
  out.appendSb(m_text);
}

void TolvaneLog::setText(const char* value) {
  Guard guard(m_lock);
  m_text.clear();
  m_pending.clear();
  m_depth = 0;
  const std::string_view text = trimmed(value ? value : "");
  if (!text.empty()) write(text);
}

void TolvaneLog::getFilePath(StringBuffer& out) {
  Guard guard(m_lock);
  out.setString(m_filePath);
}

void TolvaneLog::setFilePath(const char* path) {
  Guard guard(m_lock);
  m_filePath = path ? path : "";
}

bool TolvaneLog::writeLine(const char* text) {
  if (!text) return true;
  const std::string line = visible(text);
  Guard guard(m_lock);
  write(line);
  return true;
}

void TolvaneLog::write(std::string_view text) {
  if (!m_keep && m_filePath.empty()) return;
  for (const std::string& name : m_pending) {
    emit(name + ": ");
    ++m_depth;
  }
  m_pending.clear();
  emit(text);
}

void TolvaneLog::emit(std::string_view text) {
  std::string line = localTimestamp("%Y-%m-%dT%H:%M:%S%z") + ' ';
  line.append(4 * std::min(m_depth, 50u), ' ').append(text);
  if (m_keep) appendToSessionLog(line + "\r\n", m_text);
  if (!m_filePath.empty()) appendLineToFile(m_filePath.c_str(), trimmed(line));
}

}  // namespace tolvane
