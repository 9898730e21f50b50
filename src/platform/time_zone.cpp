#include "platform/time_zone.h"

#include <time.h>

namespace tolvane {

int32_t utcOffsetAt(int64_t unixTime) {
  [[maybe_unused]] static const bool zoneLoaded = (tzset(), true);
  const time_t instant = unixTime;
  tm local{};
  return localtime_r(&instant, &local) ? static_cast<int32_t>(local.tm_gmtoff) : 0;
}

}  // namespace tolvane
