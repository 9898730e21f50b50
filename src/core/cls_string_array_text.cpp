// StringArray as lines of a text, as files, and in its serialized form.
#include <algorithm>

#include "core/cls_string_array.h"
#include "core/light_frame.h"
#include "core/string_buffer.h"
#include "text/charset.h"

namespace tolvane {

// A line end at the very end begins no further line.
void ClsStringArray::addLines(std::string_view text) {
  std::string lines(text);
  std::erase(lines, '\r');
  std::string_view rest = lines;
  while (!rest.empty()) {
    const size_t end = std::min(rest.find('\n'), rest.size());
    add(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
}

bool ClsStringArray::LoadFromText(const XString& text) {
  MethodFrame frame(*this, "LoadFromText");
  addLines(text.view());
  return frame.done(true);
}

bool ClsStringArray::LoadFromFile(const XString& path) {
  const LightFrame frame(this, m_log, "LoadFromFile");
  frame.log.LogDataX("path", path);
  StringBuffer text;
  const bool ok = text.loadFromFile(path, frame.log);
  if (ok) {
    if (!text.isValidUtf8()) text.ansiToUtf8();
    addLines(text.view());
  }
  logSuccessFailed(ok);
  return ok;
}

bool ClsStringArray::LoadFromFile2(const XString& path, const XString& charset) {
  const LightFrame frame(this, m_log, "LoadFromFile2");
  frame.log.LogDataX("path", path);
  frame.log.LogDataX("charset", charset);
  XString text;
  const bool ok = text.loadTextFile(path.getUtf8(), charset.getUtf8(), &frame.log);
  if (ok) addLines(text.view());
  logSuccessFailed(ok);
  return ok;
}

// Each text on a line of its own, without a line end after the last.
std::string ClsStringArray::joined() const {
  std::string all;
  const char* lineEnd = m_crlf ? "\r\n" : "\n";
  for (const std::string& text : m_texts) {
    all.append(text, 0, text.find_last_not_of("\r\n") + 1);
    all += lineEnd;
  }
  all.erase(all.find_last_not_of(" \t\r\n") + 1);
  all.erase(0, std::min(all.find_first_not_of(" \t\r\n"), all.size()));
  return all;
}

bool ClsStringArray::toXString(XString& out) {
  const CritSecExitor lock(this);
  const std::string text = joined();
  out.clear();
  return out.appendUtf8N(text.data(), text.size());
}

bool ClsStringArray::SaveToText(XString& out) {
  const LightFrame frame(this, m_log, "SaveToText");
  return toXString(out);
}

bool ClsStringArray::SaveNthToFile(int32_t index, const XString& path) {
  const LightFrame frame(this, m_log, "SaveNthToFile");
  return has(index) && StringBuffer(std::string_view(m_texts[index])).saveToFile(path.getUtf8(), frame.log);
}

bool ClsStringArray::SaveToFile2(const XString& path, const XString& charset) {
  const LightFrame frame(this, m_log, "SaveToFile2");
  const LogContextExitor context(frame.log, "saveToFile2");
  _qxCharset named;
  named.setByName(charset.getUtf8());
  XString text;
  const bool ok = toXString(text) &&
                  text.saveToFile(path.getUtf8(), charset.getUtf8(), named.getBomChoice() == _qxCharset::bomWanted);
  logSuccessFailed(ok);
  return ok;
}

}  // namespace tolvane
