#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "mail/imap/cls_message_set.h"

namespace tolvane::binding {

struct JsMessageSet : Bind<ClsMessageSet> {
  static constexpr Row rows[] = {
      prop<&ClsMessageSet::get_Count>("Count"),
      prop<&ClsMessageSet::get_HasUids, &ClsMessageSet::put_HasUids>("HasUids"),
      answer<&ClsMessageSet::ContainsId>("ContainsId"),
      answer<&ClsMessageSet::FromCompactString>("FromCompactString"),
      method<&ClsMessageSet::GetId>("GetId"),
      call<&ClsMessageSet::InsertId>("InsertId"),
      loadTaskResult(),
      call<&ClsMessageSet::RemoveId>("RemoveId"),
      method<&ClsMessageSet::ToCommaSeparatedStr>("ToCommaSeparatedStr"),
      method<&ClsMessageSet::ToCompactString>("ToCompactString"),
  };
};
static const Register<JsMessageSet> registration("MessageSet", Log::Hidden);

}  // namespace tolvane::binding
