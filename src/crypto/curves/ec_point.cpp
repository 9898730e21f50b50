#include "crypto/curves/ec_point.h"

#include "core/log/refuse.h"

namespace tolvane {

static constexpr uint8_t kUncompressed = 4, kHybridEven = 6, kHybridOdd = 7;

void _qxEccPoint::copyFrom(const _qxEccPoint& other) { *this = other; }

void _qxEccPoint::clear() { *this = _qxEccPoint(); }

bool _qxEccPoint::exportEccPoint(uint32_t size, DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "exportEccPoint");
  if (size && out.appendChar(kUncompressed) && mp_int::appendPaddedBytes(m_x, size, out) &&
      mp_int::appendPaddedBytes(m_y, size, out)) {
    return true;
  }
  return refuse("The ECC point does not fit its curve.", log);
}

bool _qxEccPoint::loadEccPoint(const DataBuffer& encoded, LogBase& log) {
  const LogContextExitor context(log, "loadEccPoint");
  clear();
  std::string_view bytes = encoded.view();
  if (bytes.empty()) {
    if (encoded.getData()) log.LogError("dbX963 is empty.");
    return false;
  }
  if (bytes.size() % 2 == 0 && bytes[0] == 0) bytes.remove_prefix(1);  // the first octet of a BIT STRING
  const uint8_t format = uint8_t(bytes[0]);
  const size_t size = bytes.size() / 2;
  const bool isOdd = bytes.size() % 2,
             isKnown = format == kUncompressed || format == kHybridEven || format == kHybridOdd;
  if (isOdd && !isKnown) log.LogError("First byte of ECC point is invalid.");
  if (!isOdd || !isKnown || size == 0) {
    log.LogDataHexDb("eccPoint", encoded);
    return refuse("Invalid ANSI X9.63 ECC point.", log);
  }
  m_format = format;
  m_z = mp_int(1);
  return mp_int::loadUnsignedBytes(m_x, &bytes[1], size) && mp_int::loadUnsignedBytes(m_y, &bytes[1 + size], size);
}

}  // namespace tolvane
