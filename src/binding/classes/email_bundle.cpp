#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "core/classes/cls_string_array.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"

namespace tolvane::binding {

struct JsEmailBundle : Bind<ClsEmailBundle> {
  static constexpr Row rows[] = {
      prop<&ClsEmailBundle::get_MessageCount>("MessageCount"),
      method<&ClsEmailBundle::AddEmail>("AddEmail"),
      method<&ClsEmailBundle::FindByHeader>("FindByHeader"),
      method<&ClsEmailBundle::GetEmail>("GetEmail"),
      method<&ClsEmailBundle::GetUidls>("GetUidls"),
      method<&ClsEmailBundle::GetXml>("GetXml"),
      loadTaskResult(),
      method<&ClsEmailBundle::LoadXml>("LoadXml"),
      method<&ClsEmailBundle::LoadXmlString>("LoadXmlString"),
      method<&ClsEmailBundle::RemoveEmail>("RemoveEmail"),
      method<&ClsEmailBundle::RemoveEmailByIndex>("RemoveEmailByIndex"),
      method<&ClsEmailBundle::SaveXml>("SaveXml"),
      call<&ClsEmailBundle::SortByDate>("SortByDate"),
      call<&ClsEmailBundle::SortByRecipient>("SortByRecipient"),
      call<&ClsEmailBundle::SortBySender>("SortBySender"),
      call<&ClsEmailBundle::SortBySubject>("SortBySubject"),
  };
};
static const Register<JsEmailBundle> registration("EmailBundle");

}  // namespace tolvane::binding
