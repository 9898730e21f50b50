#include "crypto/keys/ssh_wire.h"

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/hash/hash_engine.h"

namespace tolvane {

static constexpr uint32_t kMaxBinaryString = 99'000'000;
static constexpr uint32_t kMaxText = 65'000;

bool sshGetUint32(const DataBuffer& in, uint32_t& position, uint32_t& out) {
  return in.parseUint32(position, false, out);
}

// Null, or what is wrong.
static const char* readString(const DataBuffer& in, uint32_t& position, uint32_t limit, std::string_view& out) {
  uint32_t start = position, length;
  if (!sshGetUint32(in, start, length)) return "Error 1 parsing binary string";
  if (length > limit) return "Error 2 parsing binary string";
  if (length > in.getSize() - start) return "Error 3 parsing binary string";
  out = in.view().substr(start, length);
  position = start + length;
  return nullptr;
}

bool sshGetSlice(const DataBuffer& in, uint32_t& position, std::string_view& out) {
  return !readString(in, position, kMaxBinaryString, out);
}

bool sshGetBinaryString(const DataBuffer& in, uint32_t& position, DataBuffer& out, LogBase& log) {
  out.clear();
  std::string_view bytes;
  const char* fault = readString(in, position, kMaxBinaryString, bytes);
  if (!fault && !out.append(bytes)) fault = "Error 4 parsing binary string";
  if (fault) log.LogError(fault);
  return !fault;
}

bool sshGetString(const DataBuffer& in, uint32_t& position, StringBuffer& out) {
  out.clear();
  std::string_view text;
  return !readString(in, position, kMaxText, text) && out.append(text);
}

bool sshGetMpInt(const DataBuffer& in, uint32_t& position, mp_int& out) {
  std::string_view bytes;
  if (readString(in, position, kMaxText, bytes)) return false;
  mp_int::zero(out);
  return bytes.empty() || mp_int::loadUnsignedBytes(out, bytes.data(), bytes.size());
}

bool sshPutString(std::string_view bytes, DataBuffer& out) {
  return out.appendUint32_be(uint32_t(bytes.size())) && out.append(bytes);
}

bool sshPutMpInt(const mp_int& number, DataBuffer& out) {
  if (number.isZero()) return out.appendUint32_be(0);
  const uint32_t size = uint32_t(mp_int::countBits(number)) / 8 + 1;  // room for a sign bit
  return out.appendUint32_be(size) && mp_int::appendPaddedBytes(number, size, out);
}

bool sshFingerprintText(std::string_view type, uint32_t bits, std::string_view blob, StringBuffer& out) {
  uint8_t digest[16];
  hashOnce(kMd5Engine, blob.data(), blob.size(), digest);
  StringBuffer hex;
  DataBuffer::hexEncodeToSb(digest, sizeof digest, true, hex);
  hex.toLowerCase();
  out.setString(type);
  out.appendChar(' ');
  if (bits) out.appendUint32(bits);
  return out.appendChar(' ') && out.appendSb(hex);
}

}  // namespace tolvane
