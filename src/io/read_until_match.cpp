#include "io/read_until_match.h"

#include <algorithm>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/cls_stream.h"

namespace tolvane {

static constexpr uint32_t kLargestGrownRead = 65536;
static constexpr uint32_t kMaxLoggedBytes = 2000;
static constexpr size_t kNotFound = std::string_view::npos;

// Where the match ends that begins first, from `start` on.
static size_t findMatchEnd(std::string_view bytes, size_t start, std::string_view match1, std::string_view match2) {
  const size_t first = bytes.find(match1, start);
  if (!match2.empty()) {
    const std::string_view before = first == kNotFound ? bytes : bytes.substr(0, first + match2.size() - 1);
    if (const size_t second = before.find(match2, start); second != kNotFound) return second + match2.size();
  }
  return first == kNotFound ? kNotFound : first + match1.size();
}

static bool moveWaiting(DataBufferView& waiting, uint64_t maxBytes, DataBuffer& out) {
  CritSecExitor lock(&waiting);
  const auto n = static_cast<uint32_t>(std::min<uint64_t>(maxBytes, waiting.getViewSize()));
  if (!out.append(waiting.getViewData(), n)) return false;
  waiting.addToViewIdx(n);
  return true;
}

static bool keepTail(DataBuffer& bytes, uint32_t n, DataBufferView& waiting) {
  const bool ok = waiting.append(bytes.getDataAt(bytes.getSize() - n), n);
  bytes.shorten(n);
  return ok;
}

bool ReadUntilMatchSrc::canReceive(_qxIoParams& io, LogBase& log) {
  if (!isConnectedForMatch(log)) {
    if (log.m_verboseLogging) log.LogInfo("No longer connected.");
    io.setConnectionClosed();
    return false;
  }
  if (io.isChannelEof() && log.m_verboseLogging) log.LogInfo("The EOF has been received on this connection.");
  return !io.isChannelEof();
}

bool ReadUntilMatchSrc::readUntilMatchDb(std::string_view match1, std::string_view match2, DataBuffer& out,
                                         uint32_t readSize, MaxWait maxWait, bool& endOfData, _qxIoParams& io,
                                         LogBase& log) {
  out.clear();
  endOfData = false;
  DataBufferView* waiting = getReadAheadBuffer();
  if (!waiting) return refuse("No buffer for reading until match.", log);
  {
    CritSecExitor lock(waiting);
    const std::string_view bytes(reinterpret_cast<const char*>(waiting->getViewData()), waiting->getViewSize());
    const size_t end = findMatchEnd(bytes, 0, match1, match2);
    if (!moveWaiting(*waiting, end, out)) return refuse("dbReceived.append failed.", log);
    if (end != kNotFound) return true;
  }
  const size_t overlap = std::max(match1.size(), match2.size());
  while (canReceive(io, log)) {
    const size_t searched = out.getSize() - std::min<size_t>(out.getSize(), overlap);
    bool ended = false;
    const bool received = readMoreForMatch(out, readSize, maxWait, ended, io, log);
    if (io.hasAnyError()) {
      if (log.m_verboseLogging && !out.isEmpty()) {
        log.LogDataUint32("nReceived", out.getSize());
        log.LogDataQP("receivedData", out.getData(), std::min(out.getSize(), kMaxLoggedBytes));
      }
      break;
    }
    if (const size_t end = findMatchEnd(out.view(), searched, match1, match2); end != kNotFound)
      return keepTail(out, static_cast<uint32_t>(out.getSize() - end), *getReadAheadBuffer());
    if (!received) {
      log.LogError("Failed to receive more bytes.");
      break;
    }
    if (ended) {
      endOfData = true;
      return false;
    }
    readSize = std::max(readSize, std::min(out.getSize() / 10, kLargestGrownRead));
  }
  getReadAheadBuffer()->appendDb(out);
  return false;
}

// Appends n bytes to `out`, and calls `deliver` after each piece.
template <class Deliver>
bool ReadUntilMatchSrc::readCounted(uint64_t n, DataBuffer& out, uint32_t readSize, MaxWait maxWait, _qxIoParams& io,
                                    LogBase& log, Deliver deliver) {
  DataBufferView* waiting = getReadAheadBuffer();
  if (!waiting) return refuse("No buffer for reading N bytes.", log);
  const uint32_t atFirst = out.getSize();
  if (!moveWaiting(*waiting, n, out)) return false;
  const uint32_t moved = out.getSize() - atFirst;
  if (moved == n && io.m_monitor) io.m_monitor->consumeProgressNoAbort(moved, log);
  if (!deliver()) return false;
  n -= moved;
  for (bool ended = false; n > 0 && !ended;) {
    const uint32_t before = out.getSize();
    if (!readMoreForMatch(out, readSize, maxWait, ended, io, log)) return false;
    const uint32_t received = out.getSize() - before;
    if (received == 0) return refuse("NumRead = 0", log);
    if (received > n && !keepTail(out, static_cast<uint32_t>(received - n), *getReadAheadBuffer())) return false;
    n -= out.getSize() - before;
    if (!deliver()) return false;
  }
  return n == 0;
}

bool ReadUntilMatchSrc::readNBytesDb(uint32_t n, DataBuffer& out, uint32_t readSize, MaxWait maxWait, _qxIoParams& io,
                                     LogBase& log) {
  return readCounted(n, out, readSize, maxWait, io, log, [] { return true; });
}

bool ReadUntilMatchSrc::readAvailableDb(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, _qxIoParams& io,
                                        LogBase& log) {
  DataBufferView* waiting = getReadAheadBuffer();
  if (waiting && waiting->getViewSize() > 0) return moveWaiting(*waiting, UINT64_MAX, out);
  bool ended = false;
  return readMoreForMatch(out, maxBytes, maxWait, ended, io, log);
}

}  // namespace tolvane
