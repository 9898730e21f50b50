/*
 * Writes and reads gzip data piece by piece. The encoder puts a header before the deflate stream
 * and counts CRC and length of the plain bytes for the trailer. The decoder is a state machine:
 * advance hands the rest of a piece to the current stage, which reports how much it used and calls
 * enter when it is done. A member passes through Header, Data and Trailer, then Search looks for
 * the next one. State lives in members, so a piece may end at any byte.
 */
#include "compress/gzip_stream.h"

#include <algorithm>
#include <utility>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "io/output.h"

namespace tolvane {

// ---- GzipEncoder ----

bool GzipEncoder::begin(DataBuffer& out, LogBase& log) {
  m_crc.beginStream();
  m_length = 0;
  return TolvaneDeflate::writeDefaultGzipHeader(out, log) && m_deflate.beginDeflate(nullptr, 0, out, log, nullptr);
}

bool GzipEncoder::more(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  m_crc.moreData(bytes, n);
  m_length += n;
  return m_deflate.moreDeflate(bytes, n, out, log, monitor);
}

bool GzipEncoder::end(DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
  return m_deflate.endDeflate(out, log, monitor) && TolvaneDeflate::appendGzipTrailer(out, m_crc.endStream(), m_length);
}

// ---- GzipDecoder ----

constexpr uint8_t kCompressSignature = 0x9D;  // in the place of gzip's second byte

void GzipDecoder::begin(Options options) {
  m_options = options;
  m_header.reset();
  m_inDoubt = m_missedMember = false;
  enter(options.search ? Stage::Search : Stage::Header);
}

void GzipDecoder::enter(Stage stage) {
  m_stage = stage;
  // The count starts anew for each stage, and a signature is not pieced together across two
  // stages.
  m_stageBytes = m_previous = 0;
  if (stage == Stage::Header) m_parser = {};
}

// A signature of which one byte is damaged, and behind it the method and flags of a member.
static bool isDamagedHeader(const uint8_t* start) {
  constexpr uint8_t kDeflate = 8, kUnusedFlags = 0xE0;
  // Exactly one of the two bytes must be right: 1F 8A 08 00 is a damaged header, 1F 8B 08 00 is
  // not.
  return (start[0] == kGzipSignature[0]) != (start[1] == kGzipSignature[1]) && start[2] == kDeflate &&
         !(start[3] & kUnusedFlags);
}

size_t GzipDecoder::search(Bytes bytes, LogBase& log) {
  for (size_t used = 0; used < bytes.size();) {
    const uint8_t byte = bytes[used++], previous = std::exchange(m_previous, byte);
    if (m_stageBytes < sizeof m_start) m_start[m_stageBytes] = byte;
    // Tested once per search, at its fourth byte, so it concerns what stands at the very start,
    // where a member would follow directly.
    m_missedMember |= ++m_stageBytes == sizeof m_start && isDamagedHeader(m_start);
    if (previous == kGzipSignature[0] && byte == kGzipSignature[1]) {
      // Has to be worked out before enter clears the count. A signature right behind a trailer is
      // believed, with a count of 2; with one byte between, the count is 3 and it is in doubt. An
      // earlier doubt stays, because the search after a false signature counts from 0 again.
      m_inDoubt = m_header && (m_inDoubt || m_stageBytes > sizeof kGzipSignature);
      enter(Stage::Header);
      // The search has already used up these two bytes, perhaps in an earlier piece, but the
      // parser counts them in its fixed part.
      m_parser.feed(kGzipSignature, sizeof kGzipSignature);
    } else if (previous == kGzipSignature[0] && byte == kCompressSignature && m_options.search) {
      enter(Stage::CompressData);
    } else if (previous == 'P' && byte == 'K' && m_stageBytes == 2 && !m_header) {
      log.LogError("This is a zip archive, not a GZIP.");
      enter(Stage::Failed);
    }
    if (m_stage != Stage::Search) return used;
  }
  return bytes.size();
}

size_t GzipDecoder::readHeader(Bytes bytes, LogBase& log) {
  const size_t used = m_parser.feed(bytes.data(), bytes.size());
  if (m_parser.field() == GzipHeaderParser::kNoHeader) {
    // A doubtful signature was just other bytes, so the search goes on without an error.
    if (!m_inDoubt) m_parser.logFailure(kCutGzipHeader, log);
    enter(m_inDoubt ? Stage::Search : Stage::Failed);
  } else if (m_parser.field() == GzipHeaderParser::kDone) {
    m_inDoubt = false;
    const bool isFirst = !m_header;  // a file can have millions of members, which must not fill the log
    m_header = std::move(m_parser.header);
    if (isFirst || log.m_verboseLogging) {
      if (!m_header->filename.empty()) log.LogDataAnsi("Filename", m_header->filename.c_str());
      if (!m_header->comment.empty()) log.LogDataAnsi("Comment", m_header->comment.c_str());
      if (m_parser.storedCrc) log.LogHex("storedCrc", *m_parser.storedCrc);
    }
    // begin resets the report, so CRC and size are counted for each member by itself.
    enter(m_options.headerOnly                     ? Stage::Examined
          : m_inflater.begin({.computeCrc = true}) ? Stage::Data
                                                   : Stage::Failed);
  }
  return used;
}

size_t GzipDecoder::readTrailer(Bytes bytes, LogBase& log) {
  const size_t used = std::min<size_t>(bytes.size(), kGzipTrailerSize - m_stageBytes);
  std::copy_n(bytes.data(), used, m_trailer + m_stageBytes);
  m_stageBytes += used;
  if (m_stageBytes == kGzipTrailerSize)
    enter(checkGzipTrailer(m_trailer, m_inflater.report(), log) ? Stage::Search : Stage::Failed);
  return used;
}

template <class Inflate>
bool GzipDecoder::advance(Bytes bytes, LogBase& log, Inflate inflate) {
  const auto readData = [&] {
    // inflate does not say how much it took; the growth of bytesIn does.
    const uint64_t before = m_inflater.report().bytesIn;
    if (!inflate(bytes)) {
      log.LogError("Failed to inflate");
      enter(Stage::Failed);
    } else if (m_inflater.report().finished) {
      enter(Stage::Trailer);
    }
    return m_inflater.report().bytesIn - before;
  };
  while (!bytes.empty() && !hasStopped()) {
    bytes = bytes.subspan(m_stage == Stage::Search   ? search(bytes, log)
                          : m_stage == Stage::Header ? readHeader(bytes, log)
                          : m_stage == Stage::Data   ? readData()
                                                     : readTrailer(bytes, log));
  }
  m_unread = bytes.size();
  return m_stage != Stage::Failed;
}

bool GzipDecoder::more(const uint8_t* bytes, size_t n, _qxOutput& out, _qxIoParams& io, LogBase& log) {
  size_t leftOver = 0;
  return advance({bytes, n}, log,
                 [&](Bytes rest) { return m_inflater.inflateBlock(rest.data(), rest.size(), leftOver, out, io, log); });
}

bool GzipDecoder::all(const uint8_t* bytes, size_t n, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  // Each call of inflateMemory starts a new history, so a member must not be split over two calls.
  return advance({bytes, n}, log,
                 [&](Bytes rest) { return m_inflater.inflateMemory(rest.data(), rest.size(), out, io, log); });
}

bool GzipDecoder::end(LogBase& log) {
  m_inflater.end();
  switch (std::exchange(m_stage, Stage::Failed)) {
    case Stage::Search:
      if (!m_header) {
        log.LogError("Failed to get 1st gzip signature bytes");
        return refuse("This is no gzip data.", log);
      }
      if (m_missedMember) return refuse("The header of a gzip member is damaged, and its data is missing.", log);
      if (m_stageBytes) log.LogDataInt64("numTrailingBytesIgnored", int64_t(m_stageBytes));
      return true;
    case Stage::Header:
      m_parser.logFailure(kCutGzipHeader, log);
      return false;
    case Stage::Data:
      // A finished stream would have moved on to Trailer, so this logs the error and gives false.
      return m_inflater.report().checkFinished(log);
    case Stage::Trailer:
      if (m_stageBytes == 0) log.LogInfo("End of stream encountered prior to CRC32 and ISIZE.");
      return refuse("Failed to get CRC32 and ISIZE", "nReceived", int64_t(m_stageBytes), log);
    case Stage::Examined:
      return true;
    default:
      return false;
  }
}

}  // namespace tolvane
