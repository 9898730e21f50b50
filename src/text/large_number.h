// Bytes as one large number in digits of any kind, and back, as base58 has them. A megabyte takes about a second. Any
// thread.
#pragma once
#include <cstddef>
#include <string_view>

namespace tolvane {

class DataBuffer;
class StringBuffer;

// These append. Leading zeros are dropped, so 0 is nothing. The alphabet has 2 to 64 characters; those of the text all
// stand in it.
bool appendAsDigits(const void* bytes, size_t n, std::string_view alphabet, StringBuffer& out);
bool appendFromDigits(std::string_view text, std::string_view alphabet, DataBuffer& out);

bool encodeDecimal(const void* bytes, size_t n, StringBuffer& out);  // "0" for no bytes
bool decodeDecimal(std::string_view text, DataBuffer& out);          // the digits up to the first other character

}  // namespace tolvane
