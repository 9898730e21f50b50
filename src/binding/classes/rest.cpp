#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_builder.h"
#include "http/message/cls_url.h"
#include "http/rest/cls_rest.h"
#include "http/socket/cls_socket.h"
#include "http/streams/cls_auth_azure_ad.h"
#include "http/streams/cls_auth_google.h"
#include "http/streams/cls_oauth2.h"
#include "io/cls_stream.h"
#include "net/login/cls_auth_aws.h"
#include "net/login/cls_auth_azure_sas.h"
#include "net/login/cls_auth_azure_storage.h"
#include "net/login/cls_oauth1.h"

namespace tolvane::binding {

struct JsRest : Bind<ClsRest> {
  static constexpr Row rows[] = {
      prop<&ClsRest::get_AllowHeaderFolding, &ClsRest::put_AllowHeaderFolding>("AllowHeaderFolding"),
      prop<&ClsRest::get_AllowHeaderQB, &ClsRest::put_AllowHeaderQB>("AllowHeaderQB"),
      prop<&ClsRest::get_Authorization, &ClsRest::put_Authorization>("Authorization"),
      prop<&ClsRest::get_ConnectFailReason>("ConnectFailReason"),
      prop<&ClsRest::get_ConnectTimeoutMs, &ClsRest::put_ConnectTimeoutMs>("ConnectTimeoutMs"),
      prop<&ClsRest::get_DebugMode, &ClsRest::put_DebugMode>("DebugMode"),
      prop<&ClsRest::get_HeartbeatMs, &ClsRest::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsRest::get_Host, &ClsRest::put_Host>("Host"),
      prop<&ClsRest::get_IdleTimeoutMs, &ClsRest::put_IdleTimeoutMs>("IdleTimeoutMs"),
      prop<&ClsRest::get_LastRequestHeader>("LastRequestHeader"),
      prop<&ClsRest::get_LastRequestStartLine>("LastRequestStartLine"),
      prop<&ClsRest::get_NumResponseHeaders>("NumResponseHeaders"),
      prop<&ClsRest::get_PartSelector, &ClsRest::put_PartSelector>("PartSelector"),
      prop<&ClsRest::get_PercentDoneOnSend, &ClsRest::put_PercentDoneOnSend>("PercentDoneOnSend"),
      prop<&ClsRest::get_ResponseHeader>("ResponseHeader"),
      prop<&ClsRest::get_ResponseStatusCode>("ResponseStatusCode"),
      prop<&ClsRest::get_ResponseStatusText>("ResponseStatusText"),
      prop<&ClsRest::get_StreamNonChunked, &ClsRest::put_StreamNonChunked>("StreamNonChunked"),
      method<&ClsRest::AddHeader>("AddHeader"),
      method<&ClsRest::AddMwsSignature>("AddMwsSignature"),
      method<&ClsRest::AddPathParam>("AddPathParam"),
      method<&ClsRest::AddQueryParam>("AddQueryParam"),
      method<&ClsRest::AddQueryParams>("AddQueryParams"),
      method<&ClsRest::AddQueryParamSb>("AddQueryParamSb"),
      method<&ClsRest::ClearAllHeaders>("ClearAllHeaders"),
      method<&ClsRest::ClearAllParts>("ClearAllParts"),
      method<&ClsRest::ClearAllPathParams>("ClearAllPathParams"),
      method<&ClsRest::ClearAllQueryParams>("ClearAllQueryParams"),
      method<&ClsRest::ClearAuth>("ClearAuth"),
      call<&ClsRest::ClearResponseBodyStream>("ClearResponseBodyStream"),
      method<&ClsRest::Connect>("Connect"),
      method<&ClsRest::Disconnect>("Disconnect"),
      method<&ClsRest::FullRequestBd>("FullRequestBd"),
      method<&ClsRest::FullRequestBinary>("FullRequestBinary"),
      method<&ClsRest::FullRequestFormUrlEncoded>("FullRequestFormUrlEncoded"),
      method<&ClsRest::FullRequestMultipart>("FullRequestMultipart"),
      method<&ClsRest::FullRequestNoBody>("FullRequestNoBody"),
      method<&ClsRest::FullRequestNoBodyBd>("FullRequestNoBodyBd"),
      method<&ClsRest::FullRequestNoBodySb>("FullRequestNoBodySb"),
      method<&ClsRest::FullRequestSb>("FullRequestSb"),
      method<&ClsRest::FullRequestStream>("FullRequestStream"),
      method<&ClsRest::FullRequestString>("FullRequestString"),
      method<&ClsRest::GetLastDebugRequest>("GetLastDebugRequest"),
      method<&ClsRest::ReadRespBd>("ReadRespBd"),
      method<&ClsRest::ReadRespBodyBinary>("ReadRespBodyBinary"),
      method<&ClsRest::ReadRespBodyStream>("ReadRespBodyStream"),
      method<&ClsRest::ReadRespBodyString>("ReadRespBodyString"),
      method<&ClsRest::ReadResponseHeader>("ReadResponseHeader"),
      method<&ClsRest::ReadRespSb>("ReadRespSb"),
      method<&ClsRest::RedirectUrl>("RedirectUrl"),
      method<&ClsRest::RemoveHeader>("RemoveHeader"),
      method<&ClsRest::RemoveQueryParam>("RemoveQueryParam"),
      method<&ClsRest::ResponseHdrByName>("ResponseHdrByName"),
      method<&ClsRest::ResponseHdrName>("ResponseHdrName"),
      method<&ClsRest::ResponseHdrValue>("ResponseHdrValue"),
      method<&ClsRest::SendReqBd>("SendReqBd"),
      method<&ClsRest::SendReqBinaryBody>("SendReqBinaryBody"),
      method<&ClsRest::SendReqFormUrlEncoded>("SendReqFormUrlEncoded"),
      method<&ClsRest::SendReqMultipart>("SendReqMultipart"),
      method<&ClsRest::SendReqNoBody>("SendReqNoBody"),
      method<&ClsRest::SendReqSb>("SendReqSb"),
      method<&ClsRest::SendReqStreamBody>("SendReqStreamBody"),
      method<&ClsRest::SendReqStringBody>("SendReqStringBody"),
      method<&ClsRest::SetAuthAws>("SetAuthAws"),
      method<&ClsRest::SetAuthAzureAD>("SetAuthAzureAD"),
      method<&ClsRest::SetAuthAzureSas>("SetAuthAzureSas"),
      method<&ClsRest::SetAuthAzureStorage>("SetAuthAzureStorage"),
      method<&ClsRest::SetAuthBasic>("SetAuthBasic"),
      method<&ClsRest::SetAuthBasicSecure>("SetAuthBasicSecure"),
      method<&ClsRest::SetAuthGoogle>("SetAuthGoogle"),
      method<&ClsRest::SetAuthOAuth1>("SetAuthOAuth1"),
      method<&ClsRest::SetAuthOAuth2>("SetAuthOAuth2"),
      method<&ClsRest::SetMultipartBodyBd>("SetMultipartBodyBd"),
      method<&ClsRest::SetMultipartBodyBinary>("SetMultipartBodyBinary"),
      method<&ClsRest::SetMultipartBodySb>("SetMultipartBodySb"),
      method<&ClsRest::SetMultipartBodyStream>("SetMultipartBodyStream"),
      method<&ClsRest::SetMultipartBodyString>("SetMultipartBodyString"),
      method<&ClsRest::SetResponseBodyStream>("SetResponseBodyStream"),
      method<&ClsRest::UseConnection>("UseConnection"),
  };
};
static const Register<JsRest> registration("Rest");

}  // namespace tolvane::binding
