#include "binding/frame/shared_settings.h"
#include "binding/frame/wrap.h"
#include "mail/mht/cls_mht.h"

namespace tolvane::binding {

struct JsMht : Bind<ClsMht> {
  static constexpr Row rows[] = {
      socksSettings(),
      prop<&ClsMht::get_AbortCurrent, &ClsMht::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsMht::get_BaseUrl, &ClsMht::put_BaseUrl>("BaseUrl"),
      prop<&ClsMht::get_ConnectTimeout, &ClsMht::put_ConnectTimeout>("ConnectTimeout"),
      prop<&ClsMht::get_DebugHtmlAfter, &ClsMht::put_DebugHtmlAfter>("DebugHtmlAfter"),
      prop<&ClsMht::get_DebugHtmlBefore, &ClsMht::put_DebugHtmlBefore>("DebugHtmlBefore"),
      prop<&ClsMht::get_DebugTagCleaning, &ClsMht::put_DebugTagCleaning>("DebugTagCleaning"),
      prop<&ClsMht::get_EmbedImages, &ClsMht::put_EmbedImages>("EmbedImages"),
      prop<&ClsMht::get_EmbedLocalOnly, &ClsMht::put_EmbedLocalOnly>("EmbedLocalOnly"),
      prop<&ClsMht::get_FetchFromCache, &ClsMht::put_FetchFromCache>("FetchFromCache"),
      prop<&ClsMht::get_HeartbeatMs, &ClsMht::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsMht::get_IgnoreMustRevalidate, &ClsMht::put_IgnoreMustRevalidate>("IgnoreMustRevalidate"),
      prop<&ClsMht::get_IgnoreNoCache, &ClsMht::put_IgnoreNoCache>("IgnoreNoCache"),
      prop<&ClsMht::get_NoScripts, &ClsMht::put_NoScripts>("NoScripts"),
      prop<&ClsMht::get_NtlmAuth, &ClsMht::put_NtlmAuth>("NtlmAuth"),
      prop<&ClsMht::get_NumCacheLevels, &ClsMht::put_NumCacheLevels>("NumCacheLevels"),
      prop<&ClsMht::get_NumCacheRoots>("NumCacheRoots"),
      prop<&ClsMht::get_PreferIpv6, &ClsMht::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsMht::get_PreferMHTScripts, &ClsMht::put_PreferMHTScripts>("PreferMHTScripts"),
      prop<&ClsMht::get_Proxy, &ClsMht::put_Proxy>("Proxy"),
      prop<&ClsMht::get_ProxyLogin, &ClsMht::put_ProxyLogin>("ProxyLogin"),
      prop<&ClsMht::get_ProxyPassword, &ClsMht::put_ProxyPassword>("ProxyPassword"),
      prop<&ClsMht::get_ReadTimeout, &ClsMht::put_ReadTimeout>("ReadTimeout"),
      prop<&ClsMht::get_RequireSslCertVerify, &ClsMht::put_RequireSslCertVerify>("RequireSslCertVerify"),
      prop<&ClsMht::get_UnpackDirect, &ClsMht::put_UnpackDirect>("UnpackDirect"),
      prop<&ClsMht::get_UnpackUseRelPaths, &ClsMht::put_UnpackUseRelPaths>("UnpackUseRelPaths"),
      prop<&ClsMht::get_UpdateCache, &ClsMht::put_UpdateCache>("UpdateCache"),
      prop<&ClsMht::get_UseCids, &ClsMht::put_UseCids>("UseCids"),
      prop<&ClsMht::get_UseFilename, &ClsMht::put_UseFilename>("UseFilename"),
      prop<&ClsMht::get_UseIEProxy, &ClsMht::put_UseIEProxy>("UseIEProxy"),
      prop<&ClsMht::get_UseInline, &ClsMht::put_UseInline>("UseInline"),
      prop<&ClsMht::get_WebSiteLogin, &ClsMht::put_WebSiteLogin>("WebSiteLogin"),
      prop<&ClsMht::get_WebSiteLoginDomain, &ClsMht::put_WebSiteLoginDomain>("WebSiteLoginDomain"),
      prop<&ClsMht::get_WebSitePassword, &ClsMht::put_WebSitePassword>("WebSitePassword"),
      call<&ClsMht::AddCacheRoot>("AddCacheRoot"),
      call<&ClsMht::AddCustomHeader>("AddCustomHeader"),
      call<&ClsMht::AddExternalStyleSheet>("AddExternalStyleSheet"),
      call<&ClsMht::ClearCustomHeaders>("ClearCustomHeaders"),
      call<&ClsMht::ExcludeImagesMatching>("ExcludeImagesMatching"),
      method<&ClsMht::GetAndSaveEML>("GetAndSaveEML"),
      method<&ClsMht::GetAndSaveMHT>("GetAndSaveMHT"),
      method<&ClsMht::GetAndZipEML>("GetAndZipEML"),
      method<&ClsMht::GetAndZipMHT>("GetAndZipMHT"),
      method<&ClsMht::GetCacheRoot>("GetCacheRoot"),
      method<&ClsMht::GetEML>("GetEML"),
      method<&ClsMht::GetMHT>("GetMHT"),
      method<&ClsMht::HtmlToEML>("HtmlToEML"),
      method<&ClsMht::HtmlToEMLFile>("HtmlToEMLFile"),
      method<&ClsMht::HtmlToMHT>("HtmlToMHT"),
      method<&ClsMht::HtmlToMHTFile>("HtmlToMHTFile"),
      call<&ClsMht::RemoveCustomHeader>("RemoveCustomHeader"),
      call<&ClsMht::RestoreDefaults>("RestoreDefaults"),
      method<&ClsMht::UnpackMHT>("UnpackMHT"),
      method<&ClsMht::UnpackMHTString>("UnpackMHTString"),
  };
};
static const Register<JsMht> registration("Mht");

}  // namespace tolvane::binding
