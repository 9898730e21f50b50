// The fraction of pi in words of 32 bits: the constants of Blowfish and HAVAL.
#pragma once
#include <cstdint>

namespace tolvane {

extern const uint32_t kPiWords[18 + 4 * 256];

}  // namespace tolvane
