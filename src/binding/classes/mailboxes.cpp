#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "mail/imap/cls_mailboxes.h"

namespace tolvane::binding {

struct JsMailboxes : Bind<ClsMailboxes> {
  static constexpr Row rows[] = {
      prop<&ClsMailboxes::get_Count>("Count"),
      method<&ClsMailboxes::GetFlags>("GetFlags"),
      lookup<&ClsMailboxes::GetMailboxIndex>("GetMailboxIndex"),
      method<&ClsMailboxes::GetName>("GetName"),
      method<&ClsMailboxes::GetNthFlag>("GetNthFlag"),
      method<&ClsMailboxes::GetNumFlags>("GetNumFlags"),
      answer<&ClsMailboxes::HasFlag>("HasFlag"),
      answer<&ClsMailboxes::HasInferiors>("HasInferiors"),
      answer<&ClsMailboxes::IsMarked>("IsMarked"),
      answer<&ClsMailboxes::IsSelectable>("IsSelectable"),
      loadTaskResult(),
  };
};
static const Register<JsMailboxes> registration("Mailboxes", Log::Hidden);

}  // namespace tolvane::binding
