// Small functions on UTF-8, UTF-16 and UTF-32 that the conversion engine and the strings share. They keep no state and
// may run on any thread. Units in memory are little-endian.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;

std::string_view byteOrderMarkOf(uint32_t codePage);  // empty but for UTF-8, UTF-16 and UTF-32
bool hasUtf8Bom(const void* data, size_t size);

// Checks the structure of UTF-8 in the first `budget` bytes (0: 131072) behind a byte-order mark. Overlong forms and
// encoded surrogates pass, so this says what a text is, not that it is safe.
bool isValidUtf8(const void* data, size_t size, uint32_t budget = 0);

// Whether the bytes are one well-formed sequence of that length (1 to 4). Encoded surrogates pass.
bool isLegalUtf8(const uint8_t* sequence, int length);

// How many bytes to take as one, possibly invalid, sequence: at least 1, at most `size`; 0 without data.
int utf8SequenceLength(const void* data, int size);

// Writes up to 4 bytes and sets their count. False only without `out`.
bool utf8EncodeCodePoint(uint32_t codePoint, uint8_t* out, uint32_t& count);

// Reads one sequence at data[index] and moves the index behind it. A character above U+FFFF comes as its two UTF-16
// units, the first one in the low half. 0 when a NUL byte breaks the sequence. The caller answers for up to four
// readable bytes, or a NUL before them.
uint32_t utf8DecodeSequence(const void* data, uint32_t& index);

bool utf32ToUtf8(const void* units, size_t unitCount, DataBuffer& out);
bool utf32ToUtf8Db(const DataBuffer& data, DataBuffer& out);

// False when bytes were left out because they are no UTF-8.
bool utf8ToUtf32(bool bigEndian, const void* data, size_t size, DataBuffer& out);
bool utf8ToUtf32Db(bool bigEndian, const DataBuffer& data, DataBuffer& out);

// Upper and lower case of one UTF-16 unit, where that is a single unit too.
uint16_t toUpper16(uint16_t unit);
uint16_t toLower16(uint16_t unit);

}  // namespace tolvane
