#include "http/message/body_unpacker.h"

#include "core/log/refuse.h"
#include "http/message/response_header.h"
#include "io/limited_buffer.h"

namespace tolvane {

BodyCoding bodyCodingOf(const HttpResponseHeader& response) {
  return response.hasFieldMatching("Content-Encoding", "*gzip*")      ? BodyCoding::Gzip
         : response.hasFieldMatching("Content-Encoding", "*deflate*") ? BodyCoding::Deflate
                                                                      : BodyCoding::None;
}

bool BodyUnpacker::Counted::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if ((unpacked += n) > mostUnpacked(packed, alwaysAllowed)) return refuse("The unpacked data are too large.", log);
  return out.writeBytes(bytes, n, io, log);
}

// Whether the bytes begin a deflated body without the header of zlib, as some servers send it.
static bool isRawDeflate(std::string_view start, LogBase& log) {
  TolvaneDeflate inflate;
  DataBuffer none, out;
  LimitedBuffer limited(out, 1 << 20);
  LogNull quiet;
  return inflate.beginInflate(false, nullptr, 0, none, log, nullptr) &&
         inflate.moreInflate(reinterpret_cast<const uint8_t*>(start.data()), start.size(), limited, quiet, nullptr) &&
         (!out.isEmpty() || inflate.inflatedCompletely(quiet));
}

constexpr uint32_t kTells = 512;  // of text that is not packed at all

// False: there is too little to tell how the body is packed.
bool BodyUnpacker::begin(std::string_view start, bool isAll, LogBase& log) {
  if (start.size() < 2 && !isAll) return false;
  const auto byteAt = [=](size_t i) { return i < start.size() ? uint8_t(start[i]) : 0u; };
  const uint32_t first = byteAt(0), second = byteAt(1);
  const bool hasHeader = m_isGzip ? first == 0x1F && second == 0x8B
                                  : (first & 15) == 8 && (first * 256 + second) % 31 == 0;  // that of zlib
  if (!hasHeader && !m_isGzip && start.size() < kTells && !isAll) return false;
  const bool isPacked = hasHeader || (!m_isGzip && isRawDeflate(start, log));
  m_stage = isPacked ? Stage::Packed : Stage::AsItIs;
  DataBuffer none;
  if (isPacked && m_isGzip) m_gzip.begin({});
  if (isPacked && !m_isGzip) m_deflate.beginInflate(hasHeader, nullptr, 0, none, log, nullptr);
  return true;
}

bool BodyUnpacker::write(const uint8_t* bytes, size_t n, _qxIoParams& io, LogBase& log) {
  if (m_stage == Stage::AsItIs) return m_out.out.writeBytes(bytes, uint32_t(n), io, log);
  return m_isGzip ? m_gzip.more(bytes, n, m_out, io, log) : m_deflate.moreInflate(bytes, n, m_out, log, io.m_monitor);
}

bool BodyUnpacker::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  m_out.packed += n;
  if (m_stage != Stage::Begin) return write(static_cast<const uint8_t*>(bytes), n, io, log);
  std::string_view start(static_cast<const char*>(bytes), n);
  if (n < kTells || !m_start.isEmpty()) {
    if (!m_start.append(bytes, n)) return false;
    start = m_start.view();
  }
  if (!begin(start, false, log)) return true;
  const bool ok = write(reinterpret_cast<const uint8_t*>(start.data()), start.size(), io, log);
  m_start.clear();
  return ok;
}

bool BodyUnpacker::end(_qxIoParams& io, LogBase& log) {
  if (m_stage == Stage::Begin && !(m_start.isEmpty() || (begin(m_start.view(), true, log) &&
                                                         write(m_start.getData(), m_start.getSize(), io, log))))
    return false;
  if (m_stage != Stage::Packed) return true;
  return (m_isGzip ? m_gzip.end(log) : m_deflate.inflatedCompletely(log)) ||
         refuse("The compressed response body is damaged.", log);
}

}  // namespace tolvane
