#include "binding/frame/wrap.h"
#include "http/streams/cls_server_sent_event.h"

namespace tolvane::binding {

struct JsServerSentEvent : Bind<ClsServerSentEvent> {
  static constexpr Row rows[] = {
      prop<&ClsServerSentEvent::get_Data>("Data"),
      prop<&ClsServerSentEvent::get_EventName>("EventName"),
      prop<&ClsServerSentEvent::get_LastEventId>("LastEventId"),
      prop<&ClsServerSentEvent::get_Retry>("Retry"),
      method<&ClsServerSentEvent::LoadEvent>("LoadEvent"),
  };
};
static const Register<JsServerSentEvent> registration("ServerSentEvent", Log::Hidden);

}  // namespace tolvane::binding
