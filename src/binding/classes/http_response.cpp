#include "binding/frame/wrap.h"
#include "core/call/cls_task.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "http/client/cls_http_response.h"

namespace tolvane::binding {

struct JsHttpResponse : Bind<ClsHttpResponse> {
  static constexpr Row rows[] = {
      prop<&ClsHttpResponse::get_Body>("Body"),
      prop<&ClsHttpResponse::get_BodyQP>("BodyQP"),
      prop<&ClsHttpResponse::get_BodyStr>("BodyStr"),
      prop<&ClsHttpResponse::get_Charset>("Charset"),
      prop<&ClsHttpResponse::get_ContentLength>("ContentLength"),
      prop<&ClsHttpResponse::get_DateStr>("DateStr"),
      prop<&ClsHttpResponse::get_Domain>("Domain"),
      prop<&ClsHttpResponse::get_FinalRedirectUrl>("FinalRedirectUrl"),
      prop<&ClsHttpResponse::get_FullMime>("FullMime"),
      prop<&ClsHttpResponse::get_Header>("Header"),
      prop<&ClsHttpResponse::get_NumCookies>("NumCookies"),
      prop<&ClsHttpResponse::get_NumHeaderFields>("NumHeaderFields"),
      prop<&ClsHttpResponse::get_StatusCode>("StatusCode"),
      prop<&ClsHttpResponse::get_StatusLine>("StatusLine"),
      prop<&ClsHttpResponse::get_StatusText>("StatusText"),
      method<&ClsHttpResponse::GetBodyBd>("GetBodyBd"),
      method<&ClsHttpResponse::GetBodySb>("GetBodySb"),
      method<&ClsHttpResponse::GetCookieDomain>("GetCookieDomain"),
      method<&ClsHttpResponse::GetCookieExpiresStr>("GetCookieExpiresStr"),
      method<&ClsHttpResponse::GetCookieName>("GetCookieName"),
      method<&ClsHttpResponse::GetCookiePath>("GetCookiePath"),
      method<&ClsHttpResponse::GetCookieValue>("GetCookieValue"),
      method<&ClsHttpResponse::GetHeaderField>("GetHeaderField"),
      method<&ClsHttpResponse::GetHeaderFieldAttr>("GetHeaderFieldAttr"),
      method<&ClsHttpResponse::GetHeaderName>("GetHeaderName"),
      method<&ClsHttpResponse::GetHeaderValue>("GetHeaderValue"),
      loadTaskResult(),
      method<&ClsHttpResponse::SaveBodyBinary>("SaveBodyBinary"),
      method<&ClsHttpResponse::SaveBodyText>("SaveBodyText"),
      method<&ClsHttpResponse::UrlEncParamValue>("UrlEncParamValue"),
  };
};
static const Register<JsHttpResponse> registration("HttpResponse");

}  // namespace tolvane::binding
