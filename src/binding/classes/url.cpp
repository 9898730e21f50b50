#include "binding/frame/wrap.h"
#include "http/message/cls_url.h"

namespace tolvane::binding {

struct JsUrl : Bind<ClsUrl> {
  static constexpr Row rows[] = {
      prop<&ClsUrl::get_Frag>("Frag"),
      prop<&ClsUrl::get_Host>("Host"),
      prop<&ClsUrl::get_HostType>("HostType"),
      prop<&ClsUrl::get_Login>("Login"),
      prop<&ClsUrl::get_Password>("Password"),
      prop<&ClsUrl::get_Path>("Path"),
      prop<&ClsUrl::get_PathWithQueryParams>("PathWithQueryParams"),
      prop<&ClsUrl::get_Port>("Port"),
      prop<&ClsUrl::get_Query>("Query"),
      prop<&ClsUrl::get_Ssl>("Ssl"),
      method<&ClsUrl::ParseUrl>("ParseUrl"),
  };
};
static const Register<JsUrl> registration("Url", Log::Hidden);

}  // namespace tolvane::binding
