// The base64 core under ContentCoding: memory to memory, with the processor's vector instructions where it has them.
// Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane::base64 {

inline constexpr char kStandard[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
inline constexpr char kUrl[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// One line, padded. Writes encodedSize(n) bytes and returns their end.
constexpr size_t encodedSize(size_t n) { return (n + 2) / 3 * 4; }
uint8_t* encode(const uint8_t* p, size_t n, uint8_t* out, const char* alphabet = kStandard);

// Whole lines of `perLine` bytes, which is a multiple of 3, each with a CR LF. Moves p, returns the end of what it
// wrote.
uint8_t* encodeLines(const uint8_t*& p, const uint8_t* end, size_t perLine, uint8_t* out);

// Decodes up to the first "=" or NUL and passes over everything that is no base64 digit. Needs room for
// decodedRoom(n) bytes and returns the end of what it decoded.
constexpr size_t decodedRoom(size_t n) { return n / 4 * 3 + 3 + 32; }
uint8_t* decode(const uint8_t* text, size_t n, uint8_t* out);

}  // namespace tolvane::base64
