#include "binding/frame/wrap.h"
#include "http/client/cls_upload.h"

namespace tolvane::binding {

struct JsUpload : Bind<ClsUpload> {
  static constexpr Row rows[] = {
      prop<&ClsUpload::get_AbortCurrent, &ClsUpload::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsUpload::get_BandwidthThrottleUp, &ClsUpload::put_BandwidthThrottleUp>("BandwidthThrottleUp"),
      prop<&ClsUpload::get_ChunkSize, &ClsUpload::put_ChunkSize>("ChunkSize"),
      prop<&ClsUpload::get_ClientIpAddress, &ClsUpload::put_ClientIpAddress>("ClientIpAddress"),
      prop<&ClsUpload::get_Expect100Continue, &ClsUpload::put_Expect100Continue>("Expect100Continue"),
      prop<&ClsUpload::get_HeartbeatMs, &ClsUpload::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsUpload::get_Hostname, &ClsUpload::put_Hostname>("Hostname"),
      prop<&ClsUpload::get_IdleTimeoutMs, &ClsUpload::put_IdleTimeoutMs>("IdleTimeoutMs"),
      prop<&ClsUpload::get_Login, &ClsUpload::put_Login>("Login"),
      prop<&ClsUpload::get_NumBytesSent>("NumBytesSent"),
      prop<&ClsUpload::get_Password, &ClsUpload::put_Password>("Password"),
      prop<&ClsUpload::get_Path, &ClsUpload::put_Path>("Path"),
      prop<&ClsUpload::get_PercentDoneScale, &ClsUpload::put_PercentDoneScale>("PercentDoneScale"),
      prop<&ClsUpload::get_PercentUploaded>("PercentUploaded"),
      prop<&ClsUpload::get_Port, &ClsUpload::put_Port>("Port"),
      prop<&ClsUpload::get_PreferIpv6, &ClsUpload::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsUpload::get_ProxyDomain, &ClsUpload::put_ProxyDomain>("ProxyDomain"),
      prop<&ClsUpload::get_ProxyLogin, &ClsUpload::put_ProxyLogin>("ProxyLogin"),
      prop<&ClsUpload::get_ProxyPassword, &ClsUpload::put_ProxyPassword>("ProxyPassword"),
      prop<&ClsUpload::get_ProxyPort, &ClsUpload::put_ProxyPort>("ProxyPort"),
      prop<&ClsUpload::get_ResponseBody>("ResponseBody"),
      prop<&ClsUpload::get_ResponseHeader>("ResponseHeader"),
      prop<&ClsUpload::get_ResponseStatus>("ResponseStatus"),
      prop<&ClsUpload::get_Ssl, &ClsUpload::put_Ssl>("Ssl"),
      prop<&ClsUpload::get_SslAllowedCiphers, &ClsUpload::put_SslAllowedCiphers>("SslAllowedCiphers"),
      prop<&ClsUpload::get_SslProtocol, &ClsUpload::put_SslProtocol>("SslProtocol"),
      prop<&ClsUpload::get_TlsPinSet, &ClsUpload::put_TlsPinSet>("TlsPinSet"),
      prop<&ClsUpload::get_TotalUploadSize>("TotalUploadSize"),
      prop<&ClsUpload::get_UploadInProgress>("UploadInProgress"),
      prop<&ClsUpload::get_UploadSuccess>("UploadSuccess"),
      call<&ClsUpload::AbortUpload>("AbortUpload"),
      call<&ClsUpload::AddCustomHeader>("AddCustomHeader"),
      call<&ClsUpload::AddFileReference>("AddFileReference"),
      call<&ClsUpload::AddParam>("AddParam"),
      method<&ClsUpload::BeginUpload>("BeginUpload"),
      method<&ClsUpload::BlockingUpload>("BlockingUpload"),
      call<&ClsUpload::ClearFileReferences>("ClearFileReferences"),
      call<&ClsUpload::ClearParams>("ClearParams"),
      call<&ClsUpload::SleepMs>("SleepMs"),
      method<&ClsUpload::UploadToMemory>("UploadToMemory"),
  };
};
static const Register<JsUpload> registration("Upload");

}  // namespace tolvane::binding
