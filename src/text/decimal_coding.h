// Bytes as one large decimal number, and back. Output is appended. On its own because it needs crypto/, which stands
// above the rest of this folder.
#pragma once
#include <cstddef>

namespace tolvane {

class DataBuffer;
class StringBuffer;

bool encodeDecimal(const void* p, size_t n, StringBuffer& out);  // "0" for no bytes
bool decodeDecimal(const char* text, DataBuffer& out);           // the digits up to the first other character

}  // namespace tolvane
