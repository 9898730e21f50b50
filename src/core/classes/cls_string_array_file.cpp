// StringArray in files, one text a line.
#include "core/call/light_frame.h"
#include "core/classes/cls_string_array.h"
#include "core/string/string_buffer.h"
#include "io/file_sys.h"
#include "text/charset.h"
#include "text/old_ansi.h"

namespace tolvane {

bool ClsStringArray::LoadFromFile(const XString& path) {
  const LightFrame frame(*this, "LoadFromFile");
  frame.log.LogDataX("path", path);
  StringBuffer text;
  const bool ok = text.loadFromFile(path, frame.log);
  if (ok) {
    if (!isUtf8Text(text.view())) text.ansiToUtf8();
    addLines(text.view());
  }
  logSuccessFailed(ok);
  return ok;
}

bool ClsStringArray::LoadFromFile2(const XString& path, const XString& charset) {
  const LightFrame frame(*this, "LoadFromFile2");
  frame.log.LogDataX("path", path);
  frame.log.LogDataX("charset", charset);
  XString text;
  const bool ok = text.loadTextFile(path.getUtf8(), charset.getUtf8(), &frame.log);
  if (ok) addLines(text.view());
  logSuccessFailed(ok);
  return ok;
}

bool ClsStringArray::SaveNthToFile(int32_t index, const XString& path) {
  const LightFrame frame(*this, "SaveNthToFile");
  return has(index) && StringBuffer(std::string_view(m_texts[index])).saveToFile(path.getUtf8(), frame.log);
}

// Here the last text has its line end, too.
static std::string asLines(const std::deque<std::string>& texts, bool crlf) {
  std::string all;
  for (const std::string& text : texts) all.append(text).append(crlf ? "\r\n" : "\n");
  return all;
}

bool ClsStringArray::SaveToFile(const XString& path) {
  const LightFrame frame(*this, "SaveToFile");
  const std::string all = asLines(m_texts, m_crlf);
  const bool ok = FileSys::ensureFileUtf8(path.getUtf8(), frame.log) &&
                  FileSys::writeFileUtf8(path.getUtf8(), all.data(), all.size(), &frame.log);
  logSuccessFailed(ok);
  return ok;
}

bool ClsStringArray::SaveToFile2(const XString& path, const XString& charset) {
  const LightFrame frame(*this, "SaveToFile2");
  const LogContextExitor context(frame.log, "saveToFile2");
  _qxCharset named;
  named.setByName(charset.getUtf8());
  // Without their line ends, empty texts at the end would be lost.
  const std::string all = !m_texts.empty() && m_texts.back().empty() ? asLines(m_texts, m_crlf) : joined();
  XString text;
  const bool ok = text.setFromUtf8N(all.data(), all.size()) &&
                  text.saveToFile(path.getUtf8(), charset.getUtf8(), named.getBomChoice() == _qxCharset::bomWanted);
  if (!ok) {
    frame.log.LogError("The file cannot be written, or not in this charset.");
    frame.log.LogDataX("path", path);
    frame.log.LogDataX("charset", charset);
  }
  logSuccessFailed(ok);
  return ok;
}

}  // namespace tolvane
