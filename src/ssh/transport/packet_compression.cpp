/*
 * Packs and unpacks packet payloads as pieces of one continuing zlib stream. Later pieces may
 * refer back to earlier ones, so payloads must go through in the order of the packets, none left
 * out. The compressor also watches whether its work pays and for a while merely stores what
 * doesn't shrink.
 */
#include "ssh/transport/packet_compression.h"

#include "core/log/log_base.h"
#include "io/limited_buffer.h"
#include "ssh/transport/packet_codec.h"

namespace tolvane {
namespace {

constexpr uint16_t kZlibHeader = 0x789C;
constexpr int kLevel = 3;
constexpr uint32_t kPatience = 16, kRest = 256;  // so many packets that didn't shrink, and so many stored after them
constexpr uint32_t kWorthJudging = 256;          // bytes

}  // namespace

bool SshCompressor::begin() {
  m_headerIsDue = true;
  return m_stream.begin(kLevel);
}

bool SshCompressor::add(std::string_view payload, DataBuffer& out) {
  if (m_headerIsDue && !out.appendUint16_be(kZlibHeader)) return false;
  m_headerIsDue = false;
  const bool isStored = m_toStore > 0;
  // Measured after the header, so its two bytes don't count against the first packet.
  const uint32_t before = out.getSize();
  if (!m_stream.addPiece(reinterpret_cast<const uint8_t*>(payload.data()), payload.size(), isStored, out)) return false;
  if (isStored) {
    --m_toStore;
  } else if (payload.size() >= kWorthJudging) {
    // Packets below 256 bytes neither add to the run nor break it. After 16 larger ones in a row
    // that didn't shrink, the next 256 of whatever size are stored, then judging starts again.
    const bool hasShrunk = out.getSize() - before < payload.size();
    m_inVain = hasShrunk ? 0 : m_inVain + 1;
    if (m_inVain >= kPatience) m_inVain = 0, m_toStore = kRest;
  }
  return true;
}

bool SshDecompressor::begin() { return m_stream.begin({.zlib = true}); }

bool SshDecompressor::add(std::string_view packed, DataBuffer& out) {
  // The bound counts from what the buffer already holds, so a small packet can't unpack into an
  // unlimited amount of memory.
  LimitedBuffer limited(out, out.getSize() + uint64_t{kSshMaxPacket});
  _qxIoParams io;
  LogNull log;
  size_t leftOver = 0;
  return m_stream.inflateBlock(reinterpret_cast<const uint8_t*>(packed.data()), packed.size(), leftOver, limited, io,
                               log) &&
         leftOver == 0;
}

}  // namespace tolvane
