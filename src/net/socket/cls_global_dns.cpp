// The part of Global that needs the cache of names.
#include "core/classes/cls_global.h"
#include "net/socket/dns_cache.h"

namespace tolvane {

bool ClsGlobal::DnsClearCache() {
  clearDnsCache();
  return true;
}

}  // namespace tolvane
