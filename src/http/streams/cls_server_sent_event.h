// The public class ServerSentEvent: one event of a stream of type text/event-stream, taken apart. Any thread may call
// it.
#pragma once
#include <string_view>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsServerSentEvent : public ClsBase {
 public:
  static ClsServerSentEvent* createNew();  // null when memory runs out

  bool LoadEvent(const XString& text);  // its lines, perhaps with the blank one at the end
  void get_EventName(XString& out) { read(m_eventName, out); }
  void get_Data(XString& out) { read(m_data, out); }  // each line ends with CR LF
  void get_LastEventId(XString& out) { read(m_lastEventId, out); }
  int32_t get_Retry();

 private:
  void read(const XString& member, XString& out);
  void takeField(std::string_view name, std::string_view value);

  XString m_eventName, m_data, m_lastEventId;
  int32_t m_retry = 0;
};

}  // namespace tolvane
