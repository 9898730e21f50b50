#include "binding/frame/wrap.h"
#include "http/client/cls_cache.h"
#include "text/cls_date_time.h"

namespace tolvane::binding {

struct JsCache : Bind<ClsCache> {
  static constexpr Row rows[] = {
      prop<&ClsCache::get_LastEtagFetched>("LastEtagFetched"),
      prop<&ClsCache::get_LastExpirationFetchedStr>("LastExpirationFetchedStr"),
      prop<&ClsCache::get_LastHitExpired>("LastHitExpired"),
      prop<&ClsCache::get_LastKeyFetched>("LastKeyFetched"),
      prop<&ClsCache::get_Level, &ClsCache::put_Level>("Level"),
      prop<&ClsCache::get_NumRoots>("NumRoots"),
      call<&ClsCache::AddRoot>("AddRoot"),
      method<&ClsCache::DeleteAll>("DeleteAll"),
      method<&ClsCache::DeleteAllExpired>("DeleteAllExpired"),
      method<&ClsCache::DeleteFromCache>("DeleteFromCache"),
      method<&ClsCache::DeleteOlderDt>("DeleteOlderDt"),
      method<&ClsCache::DeleteOlderStr>("DeleteOlderStr"),
      method<&ClsCache::FetchFromCache>("FetchFromCache"),
      method<&ClsCache::FetchText>("FetchText"),
      method<&ClsCache::GetEtag>("GetEtag"),
      method<&ClsCache::GetExpirationDt>("GetExpirationDt"),
      method<&ClsCache::GetExpirationStr>("GetExpirationStr"),
      method<&ClsCache::GetFilename>("GetFilename"),
      method<&ClsCache::GetRoot>("GetRoot"),
      answer<&ClsCache::IsCached>("IsCached"),
      method<&ClsCache::SaveTextDt>("SaveTextDt"),
      method<&ClsCache::SaveTextNoExpire>("SaveTextNoExpire"),
      method<&ClsCache::SaveTextStr>("SaveTextStr"),
      method<&ClsCache::SaveToCacheDt>("SaveToCacheDt"),
      method<&ClsCache::SaveToCacheNoExpire>("SaveToCacheNoExpire"),
      method<&ClsCache::SaveToCacheStr>("SaveToCacheStr"),
      method<&ClsCache::UpdateExpirationDt>("UpdateExpirationDt"),
      method<&ClsCache::UpdateExpirationStr>("UpdateExpirationStr"),
  };
};
static const Register<JsCache> registration("Cache");

}  // namespace tolvane::binding
