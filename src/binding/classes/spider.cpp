#include "binding/frame/wrap.h"
#include "http/feeds/cls_spider.h"

namespace tolvane::binding {

struct JsSpider : Bind<ClsSpider> {
  static constexpr Row rows[] = {
      prop<&ClsSpider::get_AbortCurrent, &ClsSpider::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsSpider::get_AvoidHttps, &ClsSpider::put_AvoidHttps>("AvoidHttps"),
      prop<&ClsSpider::get_CacheDir, &ClsSpider::put_CacheDir>("CacheDir"),
      prop<&ClsSpider::get_ChopAtQuery, &ClsSpider::put_ChopAtQuery>("ChopAtQuery"),
      prop<&ClsSpider::get_ConnectTimeout, &ClsSpider::put_ConnectTimeout>("ConnectTimeout"),
      prop<&ClsSpider::get_Domain>("Domain"),
      prop<&ClsSpider::get_FetchFromCache, &ClsSpider::put_FetchFromCache>("FetchFromCache"),
      prop<&ClsSpider::get_HeartbeatMs, &ClsSpider::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsSpider::get_LastFromCache>("LastFromCache"),
      prop<&ClsSpider::get_LastHtml>("LastHtml"),
      prop<&ClsSpider::get_LastHtmlDescription>("LastHtmlDescription"),
      prop<&ClsSpider::get_LastHtmlKeywords>("LastHtmlKeywords"),
      prop<&ClsSpider::get_LastHtmlTitle>("LastHtmlTitle"),
      prop<&ClsSpider::get_LastModDateStr>("LastModDateStr"),
      prop<&ClsSpider::get_LastUrl>("LastUrl"),
      prop<&ClsSpider::get_MaxResponseSize, &ClsSpider::put_MaxResponseSize>("MaxResponseSize"),
      prop<&ClsSpider::get_MaxUrlLen, &ClsSpider::put_MaxUrlLen>("MaxUrlLen"),
      prop<&ClsSpider::get_NumAvoidPatterns>("NumAvoidPatterns"),
      prop<&ClsSpider::get_NumFailed>("NumFailed"),
      prop<&ClsSpider::get_NumOutboundLinks>("NumOutboundLinks"),
      prop<&ClsSpider::get_NumSpidered>("NumSpidered"),
      prop<&ClsSpider::get_NumUnspidered>("NumUnspidered"),
      prop<&ClsSpider::get_PreferIpv6, &ClsSpider::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsSpider::get_ProxyDomain, &ClsSpider::put_ProxyDomain>("ProxyDomain"),
      prop<&ClsSpider::get_ProxyLogin, &ClsSpider::put_ProxyLogin>("ProxyLogin"),
      prop<&ClsSpider::get_ProxyPassword, &ClsSpider::put_ProxyPassword>("ProxyPassword"),
      prop<&ClsSpider::get_ProxyPort, &ClsSpider::put_ProxyPort>("ProxyPort"),
      prop<&ClsSpider::get_ReadTimeout, &ClsSpider::put_ReadTimeout>("ReadTimeout"),
      prop<&ClsSpider::get_UpdateCache, &ClsSpider::put_UpdateCache>("UpdateCache"),
      prop<&ClsSpider::get_UserAgent, &ClsSpider::put_UserAgent>("UserAgent"),
      prop<&ClsSpider::get_WindDownCount, &ClsSpider::put_WindDownCount>("WindDownCount"),
      call<&ClsSpider::AddAvoidOutboundLinkPattern>("AddAvoidOutboundLinkPattern"),
      call<&ClsSpider::AddAvoidPattern>("AddAvoidPattern"),
      call<&ClsSpider::AddMustMatchPattern>("AddMustMatchPattern"),
      call<&ClsSpider::AddUnspidered>("AddUnspidered"),
      method<&ClsSpider::CanonicalizeUrl>("CanonicalizeUrl"),
      call<&ClsSpider::ClearFailedUrls>("ClearFailedUrls"),
      call<&ClsSpider::ClearOutboundLinks>("ClearOutboundLinks"),
      call<&ClsSpider::ClearSpideredUrls>("ClearSpideredUrls"),
      answer<&ClsSpider::CrawlNext>("CrawlNext"),
      method<&ClsSpider::FetchRobotsText>("FetchRobotsText"),
      method<&ClsSpider::GetAvoidPattern>("GetAvoidPattern"),
      method<&ClsSpider::GetBaseDomain>("GetBaseDomain"),
      method<&ClsSpider::GetFailedUrl>("GetFailedUrl"),
      method<&ClsSpider::GetOutboundLink>("GetOutboundLink"),
      method<&ClsSpider::GetSpideredUrl>("GetSpideredUrl"),
      method<&ClsSpider::GetUnspideredUrl>("GetUnspideredUrl"),
      method<&ClsSpider::GetUrlDomain>("GetUrlDomain"),
      call<&ClsSpider::Initialize>("Initialize"),
      taskStatus<&ClsSpider::RecrawlLast>("RecrawlLast"),
      call<&ClsSpider::SkipUnspidered>("SkipUnspidered"),
      call<&ClsSpider::SleepMs>("SleepMs"),
  };
};
static const Register<JsSpider> registration("Spider");

}  // namespace tolvane::binding
