#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "http/message/cls_http_request.h"

namespace tolvane::binding {

struct JsHttpRequest : Bind<ClsHttpRequest> {
  static constexpr Row rows[] = {
      prop<&ClsHttpRequest::get_Boundary, &ClsHttpRequest::put_Boundary>("Boundary"),
      prop<&ClsHttpRequest::get_Charset, &ClsHttpRequest::put_Charset>("Charset"),
      prop<&ClsHttpRequest::get_ContentType, &ClsHttpRequest::put_ContentType>("ContentType"),
      prop<&ClsHttpRequest::get_EntireHeader, &ClsHttpRequest::put_EntireHeader>("EntireHeader"),
      prop<&ClsHttpRequest::get_HttpVerb, &ClsHttpRequest::put_HttpVerb>("HttpVerb"),
      prop<&ClsHttpRequest::get_HttpVersion, &ClsHttpRequest::put_HttpVersion>("HttpVersion"),
      prop<&ClsHttpRequest::get_NumHeaderFields>("NumHeaderFields"),
      prop<&ClsHttpRequest::get_NumParams>("NumParams"),
      prop<&ClsHttpRequest::get_Path, &ClsHttpRequest::put_Path>("Path"),
      prop<&ClsHttpRequest::get_SendCharset, &ClsHttpRequest::put_SendCharset>("SendCharset"),
      method<&ClsHttpRequest::AddBdForUpload>("AddBdForUpload"),
      method<&ClsHttpRequest::AddBytesForUpload>("AddBytesForUpload"),
      method<&ClsHttpRequest::AddBytesForUpload2>("AddBytesForUpload2"),
      method<&ClsHttpRequest::AddFileForUpload>("AddFileForUpload"),
      method<&ClsHttpRequest::AddFileForUpload2>("AddFileForUpload2"),
      call<&ClsHttpRequest::AddHeader>("AddHeader"),
      method<&ClsHttpRequest::AddMwsSignature>("AddMwsSignature"),
      call<&ClsHttpRequest::AddParam>("AddParam"),
      method<&ClsHttpRequest::AddStringForUpload>("AddStringForUpload"),
      method<&ClsHttpRequest::AddStringForUpload2>("AddStringForUpload2"),
      method<&ClsHttpRequest::AddSubHeader>("AddSubHeader"),
      method<&ClsHttpRequest::GenerateRequestFile>("GenerateRequestFile"),
      method<&ClsHttpRequest::GenerateRequestText>("GenerateRequestText"),
      method<&ClsHttpRequest::GetHeaderField>("GetHeaderField"),
      method<&ClsHttpRequest::GetHeaderName>("GetHeaderName"),
      method<&ClsHttpRequest::GetHeaderValue>("GetHeaderValue"),
      method<&ClsHttpRequest::GetParam>("GetParam"),
      method<&ClsHttpRequest::GetParamName>("GetParamName"),
      method<&ClsHttpRequest::GetParamValue>("GetParamValue"),
      method<&ClsHttpRequest::GetUrlEncodedParams>("GetUrlEncodedParams"),
      method<&ClsHttpRequest::LoadBodyFromBd>("LoadBodyFromBd"),
      method<&ClsHttpRequest::LoadBodyFromBytes>("LoadBodyFromBytes"),
      method<&ClsHttpRequest::LoadBodyFromFile>("LoadBodyFromFile"),
      method<&ClsHttpRequest::LoadBodyFromSb>("LoadBodyFromSb"),
      method<&ClsHttpRequest::LoadBodyFromString>("LoadBodyFromString"),
      call<&ClsHttpRequest::RemoveAllParams>("RemoveAllParams"),
      method<&ClsHttpRequest::RemoveHeader>("RemoveHeader"),
      call<&ClsHttpRequest::RemoveParam>("RemoveParam"),
      call<&ClsHttpRequest::SetFromUrl>("SetFromUrl"),
      method<&ClsHttpRequest::StreamBodyFromFile>("StreamBodyFromFile"),
      method<&ClsHttpRequest::StreamChunkFromFile>("StreamChunkFromFile"),
  };
};
static const Register<JsHttpRequest> registration("HttpRequest");

}  // namespace tolvane::binding
