// The fields that SSH packets and key files are made of (RFC 4251, section 5). Any thread may call this.
//
// Readers take the field at `position` and move behind it; after a failure the position is where it was. They replace
// their output. Writers append, and fail only when memory runs out.
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;
class mp_int;

bool sshGetUint32(const DataBuffer& in, uint32_t& position, uint32_t& out);
bool sshGetSlice(const DataBuffer& in, uint32_t& position, std::string_view& out);  // a string, where it lies
bool sshGetBinaryString(const DataBuffer& in, uint32_t& position, DataBuffer& out, LogBase& log);  // up to 99 MB
bool sshGetString(const DataBuffer& in, uint32_t& position, StringBuffer& out);                    // up to 65,000 bytes
bool sshGetMpInt(const DataBuffer& in, uint32_t& position, mp_int& out);  // as an unsigned number

bool sshPutString(std::string_view bytes, DataBuffer& out);
bool sshPutMpInt(const mp_int& number, DataBuffer& out);

// Replaces out by "ssh-rsa 2048 0a:1b:...": the MD5 digest of a public key's blob. A count of 0 bits is left out.
bool sshFingerprintText(std::string_view type, uint32_t bits, std::string_view blob, StringBuffer& out);

}  // namespace tolvane
