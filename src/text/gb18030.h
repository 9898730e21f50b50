// What GB 18030 has beyond the table of its pairs, up to all of Unicode: codes of four bytes, and a few pairs. In four
// bytes, the second and the fourth are digits, which never end a pair. Code page 936 is read with such codes, too. Any
// thread may call it.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/string/cstring.h"

namespace tolvane {

constexpr uint32_t kGb18030 = 54936;  // its code page
constexpr size_t kFourByteCode = 4;

inline bool beginsFourByteCode(const uint8_t* p) { return p[0] > 0x80 && p[0] < 0xFF && isAsciiDigit(char(p[1])); }

// The character of the code at p, or 0 when that is none.
uint32_t readFourByteCode(const uint8_t* p, const uint8_t* end);

// For GB 18030 itself: the character at p that its table lacks, with the size of its code, or 0.
uint32_t readGb18030Code(const uint8_t* p, const uint8_t* end, size_t& size);
// Writes the code of a character that the table lacks, up to 4 bytes, and gives its size; 0 for none.
size_t writeGb18030Code(uint32_t character, uint8_t* code);

}  // namespace tolvane
