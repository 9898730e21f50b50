// The codes of four bytes by which GB 18030 goes beyond code page 936, up to all of Unicode. The second and the fourth
// byte are digits, which never end a pair of 936. Any thread may call it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/string/cstring.h"

namespace tolvane {

constexpr size_t kFourByteCode = 4;

inline bool beginsFourByteCode(const uint8_t* p) { return p[0] > 0x80 && p[0] < 0xFF && isAsciiDigit(char(p[1])); }

// The character of the code at p, or 0 when that is none.
uint32_t readFourByteCode(const uint8_t* p, const uint8_t* end);

}  // namespace tolvane
