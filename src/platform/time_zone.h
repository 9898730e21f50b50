// The local time zone, as the system's own data describe it. Any thread may ask.
#pragma once
#include <cstdint>

namespace tolvane {

// Seconds that local clocks are ahead of UTC at this instant (seconds since 1970).
int32_t utcOffsetAt(int64_t unixTime);

}  // namespace tolvane
