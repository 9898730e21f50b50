// The public class ServerSentEvent: one event of a stream of type text/event-stream, taken apart. Any thread may call
// it.
#pragma once
#include <string_view>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

/// One event of a stream of type `text/event-stream`, taken apart.
class ClsServerSentEvent : public ClsBase {
 public:
  static ClsServerSentEvent* createNew();  // null when memory runs out

  /// Takes the lines of an event apart.
  bool LoadEvent(const XString& text);
  /// The name of the event.
  void get_EventName(XString& out) { read(m_eventName, out); }
  /// The data; each line ends with CR LF.
  void get_Data(XString& out) { read(m_data, out); }
  /// The id of the event.
  void get_LastEventId(XString& out) { read(m_lastEventId, out); }
  /// Milliseconds that a client shall wait before it connects again.
  int32_t get_Retry();

 private:
  void read(const XString& member, XString& out);
  void takeField(std::string_view name, std::string_view value);

  XString m_eventName, m_data, m_lastEventId;
  int32_t m_retry = 0;
};

}  // namespace tolvane
