// Random bytes for the whole module, from one process-wide generator that the system's random source feeds.
// Any thread may call any of these functions, also in a child process after fork. They wait until the system can give
// random bytes and never fall back to anything weaker.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;

bool fillGlobalRandomBytes(size_t count, void* dest);  // false for a null destination only
bool appendGlobalRandomBytes(size_t count, DataBuffer& out);
bool appendGlobalRandomBytesLog(size_t count, DataBuffer& out, LogBase& log);
bool appendGlobalRandomNonZeroBytes(size_t count, DataBuffer& out, LogBase& log);  // no byte is 0

uint32_t globalRandomUint32();
uint32_t globalRandomIntInRange(uint32_t lo, uint32_t hi);  // both ends included, all values equally likely
// count bytes as text: "base64", "hex" or another encoding's name. Replaces nothing: the text is appended.
bool globalRandomEncoded(size_t count, const char* encoding, StringBuffer& out);

// Stirs bytes into the generator. They can only add to what the system gave.
void seedGlobalRandom(const void* entropy, size_t count);

}  // namespace tolvane
