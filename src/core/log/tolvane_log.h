// A log of plain lines with the time in front, kept in memory or added to a file, for work that goes on in the
// background, such as a tunnel. Of many lines in memory only the last stay. The names of contexts are written only when
// something is logged inside them. Any thread may call everything here.
#pragma once
#include <atomic>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class TolvaneLog : public LogBase {
 public:
  bool LogError(const char* text) override { return writeLine(text); }
  bool LogInfo(const char* text) override { return writeLine(text); }
  bool LogData(const char* tag, const char* value) override;
  bool EnterContext(const char* name) override;
  bool LeaveContext() override;

  void getText(StringBuffer& out) override;  // appends the lines that were kept
  void setText(const char* value);           // begins anew; a text becomes the first line
  void getFilePath(StringBuffer& out);
  void setFilePath(const char* path);  // empty: no file

  std::atomic<bool> m_keep{false};  // keep lines in memory

 private:
  bool writeLine(const char* text);
  void write(std::string_view text);
  void emit(std::string_view text);

  std::mutex m_lock;
  uint32_t m_depth = 0;                // contexts that were written and are open
  std::vector<std::string> m_pending;  // contexts that were not written yet
  StringBuffer m_text;
  std::string m_filePath;
};

}  // namespace tolvane
