#include "binding/frame/convert_date.h"
#include "binding/frame/wrap.h"
#include "text/cls_date_time.h"
#include "text/cls_dt_obj.h"

namespace tolvane::binding {

struct JsQxDateTime : Bind<ClsDateTime> {
  static constexpr Row rows[] = {
      prop<&ClsDateTime::get_IsDst>("IsDst"),
      prop<&ClsDateTime::get_UtcOffset>("UtcOffset"),
      method<&ClsDateTime::AddDays>("AddDays"),
      method<&ClsDateTime::AddSeconds>("AddSeconds"),
      call<&ClsDateTime::DeSerialize>("DeSerialize"),
      method<&ClsDateTime::DiffSeconds>("DiffSeconds"),
      answer<&ClsDateTime::ExpiresWithin>("ExpiresWithin"),
      method<&ClsDateTime::GetAsDateTime>("GetAsDateTime"),
      method<&ClsDateTime::GetAsDateTimeTicks>("GetAsDateTimeTicks"),
      method<&ClsDateTime::GetAsDosDate>("GetAsDosDate"),
      method<&ClsDateTime::GetAsIso8601>("GetAsIso8601"),
      method<&ClsDateTime::GetAsOleDate>("GetAsOleDate"),
      method<&ClsDateTime::GetAsRfc822>("GetAsRfc822"),
      method<&ClsDateTime::GetAsTimestamp>("GetAsTimestamp"),
      method<&ClsDateTime::GetAsUnixTime>("GetAsUnixTime"),
      method<&ClsDateTime::GetAsUnixTime64>("GetAsUnixTime64"),
      method<&ClsDateTime::GetAsUnixTimeStr>("GetAsUnixTimeStr"),
      method<&ClsDateTime::GetDtObj>("GetDtObj"),
      answer<&ClsDateTime::OlderThan>("OlderThan"),
      method<&ClsDateTime::Serialize>("Serialize"),
      answer<&ClsDateTime::SetFromCurrentSystemTime>("SetFromCurrentSystemTime"),
      answer<&ClsDateTime::SetFromDateTime>("SetFromDateTime"),
      answer<&ClsDateTime::SetFromDateTimeTicks>("SetFromDateTimeTicks"),
      answer<&ClsDateTime::SetFromDosDate>("SetFromDosDate"),
      method<&ClsDateTime::SetFromDtObj>("SetFromDtObj"),
      answer<&ClsDateTime::SetFromNtpTime>("SetFromNtpTime"),
      answer<&ClsDateTime::SetFromOleDate>("SetFromOleDate"),
      method<&ClsDateTime::SetFromRfc822>("SetFromRfc822"),
      method<&ClsDateTime::SetFromTimestamp>("SetFromTimestamp"),
      answer<&ClsDateTime::SetFromUnixTime>("SetFromUnixTime"),
      answer<&ClsDateTime::SetFromUnixTime64>("SetFromUnixTime64"),
      loadTaskResult(),
  };
};
static const Register<JsQxDateTime> registration("QxDateTime");

}  // namespace tolvane::binding
