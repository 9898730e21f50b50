// StringArray as lines of a text and in its serialized form.
#include <algorithm>
#include <deque>

#include "core/call/light_frame.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/lines.h"
#include "core/string/string_buffer.h"

namespace tolvane {

void ClsStringArray::addLines(std::string_view text) {
  forEachLine(text, [this](std::string_view line) { return add(line); });
}

bool ClsStringArray::LoadFromText(const XString& text) {
  MethodFrame frame(*this, "LoadFromText");
  addLines(text.view());
  return frame.done(true);
}

// Each text on a line of its own, without a line end after the last.
std::string ClsStringArray::joined() const {
  std::string all;
  const char* lineEnd = m_crlf ? "\r\n" : "\n";
  for (const std::string& text : m_texts) {
    all.append(text, 0, text.find_last_not_of("\r\n") + 1);
    all += lineEnd;
  }
  all.erase(all.find_last_not_of("\r\n") + 1);
  return all;
}

bool ClsStringArray::toXString(XString& out) {
  const CritSecExitor lock(this);
  const std::string text = joined();
  out.clear();
  return out.appendUtf8N(text.data(), text.size());
}

bool ClsStringArray::SaveToText(XString& out) {
  const LightFrame frame(*this, "SaveToText");
  return toXString(out);
}

// Each text in base64, with "," between them. A single empty one is a blank, since nothing means no text.
bool ClsStringArray::Serialize(XString& out) {
  const LightFrame frame(*this, "Serialize");
  StringBuffer all(m_texts.size() == 1 && m_texts[0].empty() ? " " : "");
  for (const std::string& text : m_texts) {
    if (&text != &m_texts.front()) all.appendChar(',');
    StringBuffer encoded;
    DataBuffer::encodeBytes("base64_mime", text.data(), text.size(), encoded);
    encoded.trimWhitespace();
    all.appendSb(encoded);
  }
  return out.takeUtf8Sb(all);
}

bool ClsStringArray::AppendSerialized(const XString& encoded) {
  const LightFrame frame(*this, "AppendSerialized");
  const std::string_view all = encoded.view();
  std::deque<DataBuffer> texts;  // all or none
  for (size_t start = 0; !all.empty() && start <= all.size();) {
    const size_t end = std::min(all.find(',', start), all.size());
    const std::string field(all.substr(start, end - start));
    if (!texts.emplace_back().appendEncoded(field.c_str(), "base64"))
      return refuse("The text is not base64.", "field", field.c_str(), frame.log);
    start = end + 1;
  }
  for (const DataBuffer& text : texts) add(text.view());
  return true;
}

}  // namespace tolvane
