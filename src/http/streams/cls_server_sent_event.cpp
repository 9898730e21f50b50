/*
 * Splits the text of one server-sent event into lines, and each line into a name and a value,
 * which LoadEvent hands to takeField to fill the members that the getters copy out under the
 * object's lock.
 */
#include "http/streams/cls_server_sent_event.h"

#include "core/string/text_view.h"

namespace tolvane {

using std::string_view;

ClsServerSentEvent* ClsServerSentEvent::createNew() { return new (std::nothrow) ClsServerSentEvent; }

void ClsServerSentEvent::read(const XString& member, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(member);
}

int32_t ClsServerSentEvent::get_Retry() {
  const CritSecExitor lock(this);
  return m_retry;
}

bool ClsServerSentEvent::LoadEvent(const XString& text) {
  MethodFrame frame(*this, "LoadEvent");
  for (XString* const field : {&m_eventName, &m_data, &m_lastEventId}) field->clear();
  m_retry = 0;
  string_view rest = text.view();
  while (!rest.empty()) {
    const size_t end = std::min(rest.find_first_of("\r\n"), rest.size());
    const string_view line = trimmedView(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
    // An empty line, such as the gap between CR and LF, and a line that begins with a colon both
    // give 0 and are skipped. A line without a colon is all name, with an empty value.
    const size_t colon = std::min(line.find(':'), line.size());
    if (colon != 0) takeField(line.substr(0, colon), trimmedView(line.substr(std::min(colon + 1, line.size()))));
  }
  return frame.done(true);
}

void ClsServerSentEvent::takeField(string_view name, string_view value) {
  if (name == "data") {
    // Data lines add up, while the other fields keep their last value.
    m_data.appendUtf8N(value.data(), value.size());
    m_data.appendUtf8("\r\n");
  } else if (name == "event") {
    m_eventName.setFromUtf8N(value.data(), value.size());
  } else if (name == "id") {
    m_lastEventId.setFromUtf8N(value.data(), value.size());
  } else if (name == "retry") {
    m_retry = StringBuffer(value).intValue();
  }
}

}  // namespace tolvane
