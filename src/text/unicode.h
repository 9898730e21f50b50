// Small functions on UTF-8, UTF-16 and UTF-32 that the conversion engine and the strings share. They keep no state and
// may run on any thread. Units in memory are little-endian.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace tolvane {

std::string_view byteOrderMarkOf(uint32_t codePage);  // empty but for UTF-8, UTF-16 and UTF-32
bool hasUtf8Bom(const void* data, size_t size);

// Checks the structure of UTF-8 in the first `budget` bytes (0: 131072) behind a byte-order mark. Overlong forms and
// encoded surrogates pass, so this says what a text is, not that it is safe.
bool isValidUtf8(const void* data, size_t size, uint32_t budget = 0);

// Whether the bytes are one well-formed sequence of that length (1 to 4). Encoded surrogates pass.
bool isLegalUtf8(const uint8_t* sequence, int length);

// Writes up to 4 bytes and sets their count. False only without `out`.
bool utf8EncodeCodePoint(uint32_t codePoint, uint8_t* out, uint32_t& count);

// Upper and lower case of one UTF-16 unit, where that is a single unit too.
uint16_t toUpper16(uint16_t unit);
uint16_t toLower16(uint16_t unit);

}  // namespace tolvane
