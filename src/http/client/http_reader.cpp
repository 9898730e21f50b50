/*
 * Takes the answers of a server out of a stream of bytes. receive() appends to m_buffer, and m_at
 * divides what was handed out from what was not. The readers of headers, lines and bodies take
 * from there first and move m_at on, so bytes that came too early wait for whoever reads next. The
 * three body methods differ in how they find the end and share copy() for the bytes. beginAnswer
 * has to come before the first header of an answer, since interim headers and trailers add to the
 * same m_headerBytes.
 */
#include "http/client/http_reader.h"

#include <algorithm>
#include <charconv>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "io/output.h"
#include "io/read_until_match.h"

namespace tolvane {
namespace {

using std::string_view;

constexpr size_t kMaxHeaderBytes = 1 << 20, kMaxChunkLine = 16384;
constexpr uint32_t kPiece = 32768;           // of one receive into the buffer
constexpr uint32_t kLargestPiece = 1 << 20;  // of one receive into memory
constexpr uint64_t kFirstReserve = 64 << 20;
constexpr uint32_t kMaxEarlyBytes = 64 << 20;
constexpr uint64_t kToTheEnd = UINT64_MAX;

// A size equal to the limit passes: with a limit of 1000, 1000 bytes are accepted and 1001 are
// not.
bool tooLarge(const HttpBodyTarget& target, uint64_t size, LogBase& log) {
  if (target.limit == 0 || size <= target.limit) return false;
  log.LogError("Response body larger than MaxResponseSize property set by application.");
  log.LogDataInt64("MaxResponseSize", int64_t(target.limit));
  return true;
}

}  // namespace

// Appends what comes next to the buffer.
bool HttpReader::receive(SocketParams& sp, LogBase& log) {
  // Room is made before reading, so a view from unread() does not outlive this call. Offsets
  // counted from unread() do, because m_at moves along with the head: at 40000 those bytes are
  // removed and it becomes 0, at 100 both stay as they are.
  if (!hasUnread()) {
    reset();
  } else if (m_at >= kPiece) {
    m_buffer.removeHead(m_at);
    m_at = 0;
  }
  // The growth of the buffer decides, so bytes that arrive together with the end of the connection
  // still count as success.
  const uint32_t before = m_buffer.getSize();
  bool ended = false;
  sp.clearResults();
  m_source.readMoreForMatch(m_buffer, kPiece, m_maxWait, ended, sp, log);
  return m_buffer.getSize() > before;
}

// The size of a header with its empty line, or 0 when there is more to come. The next search goes on from `searched`.
size_t HttpReader::findHeaderEnd(string_view text, size_t& searched) {
  // For "A\r\n\r\n" the first '\n' is at 2, the next two bytes are "\r\n", and the size is 5. When
  // the text stops right after a '\n' or at "\n\r", `searched` stays on that '\n', so that it is
  // judged again once more bytes are there.
  for (; (searched = std::min(text.find('\n', searched), text.size())) < text.size(); ++searched) {
    const string_view next = text.substr(searched + 1, 2);
    if (next.empty() || next == "\r") return 0;
    if (next[0] == '\n') return searched + 2;
    if (next == "\r\n") return searched + 3;
  }
  return 0;
}

bool HttpReader::receiveEarly(SocketParams& sp, LogBase& log) {
  return m_buffer.getSize() < kMaxEarlyBytes && receive(sp, log);
}

// Only looks and takes nothing, so readHeader still finds all of it. "HTTP/1.1 100 Continue", an
// empty line and a complete line "HTTP/1.1 417 No" give 417; a status line without its '\n' gives
// 0, as its number may be cut off.
int HttpReader::earlyStatus() const {
  for (string_view text = unread(); text.starts_with("HTTP/");) {
    const string_view line = text.substr(0, text.find('\n'));
    const size_t blank = line.find(' ');
    if (line.size() == text.size() || blank == line.npos) return 0;
    int status = 0;
    std::from_chars(line.data() + blank + 1, line.data() + line.size(), status);
    if (status >= 200) return status;
    size_t searched = 0;
    const size_t size = findHeaderEnd(text, searched);
    if (size == 0) return 0;
    text.remove_prefix(size);
  }
  return 0;
}

bool HttpReader::readHeader(StringBuffer& out, SocketParams& sp, LogBase& log) {
  out.clear();
  for (size_t searched = 0;;) {
    const string_view text = unread();
    // Compares only as much as is there: nothing or "HT" may still become an answer, "HTX" is
    // refused at once instead of waiting for more.
    if (!string_view("HTTP").starts_with(text.substr(0, 4))) {
      log.LogDataQP("receivedBytesQP", text.data(), std::min<size_t>(text.size(), 2000));
      return refuse("The server's answer is not HTTP.", log);
    }
    const size_t size = findHeaderEnd(text, searched);
    // While no end is found, `searched` stands for the bytes looked through so far, so an endless
    // header is stopped before it is complete.
    if (m_headerBytes + std::max(size, searched) > kMaxHeaderBytes)
      return refuse("The response header is too large.", log);
    if (size != 0) {
      m_headerBytes += size;
      m_at += uint32_t(size);
      return out.append(text.substr(0, size)) || refuse("Out of memory for the response header.", log);
    }
    if (receive(sp, log)) continue;
    out.append(unread());
    log.LogError("Failed to read response header.");
    if (!out.isEmpty()) log.LogDataQP("receivedBytesQP", out.getString(), std::min<size_t>(out.getSize(), 2000));
    return false;
  }
}

// A line without its end, valid until the next read.
bool HttpReader::readLine(string_view& line, size_t longest, SocketParams& sp, LogBase& log) {
  // The limit counts a '\r' but not the '\n'. A failure takes nothing from the buffer, and a line
  // that is handed out stays valid because only m_at moves.
  for (size_t searched = 0;;) {
    const string_view text = unread();
    const size_t end = text.find('\n', searched);
    searched = text.size();
    if (std::min(end, text.size()) > longest) return refuse("A line of the chunked response is too long.", log);
    if (end == text.npos) {
      if (!receive(sp, log)) return false;
      continue;
    }
    line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    m_at += uint32_t(end + 1);
    return true;
  }
}

// Large bodies grow in few steps, since a block that moves loses its large pages. What the server has announced is
// believed once a good part of it is there.
static void makeRoom(DataBuffer& memory, uint64_t expected) {
  constexpr uint64_t kLarge = 8 << 20, kGoodPart = 16;
  const uint64_t size = memory.getSize();
  if (size < kLarge || memory.getCapacity() - size > std::min<uint64_t>(expected, kLargestPiece)) return;
  // With 8 MB there and 100 MB to come, 100 / 16 is below 8, so room for all 108 MB is made at
  // once. With 1 GB to come it is not, and the size doubles to 16 MB. Reading to the end of the
  // connection always takes the second way.
  const uint64_t more = expected / kGoodPart < size ? std::max(expected, size) : size;
  memory.ensureBuffer(size_t(std::min<uint64_t>(size + more + 1, UINT32_MAX)));
}

bool HttpReader::copy(uint64_t n, const HttpBodyTarget& target, SocketParams& sp, LogBase& log) {
  while (n > 0) {
    if (target.memory) makeRoom(*target.memory, n);
    if (const string_view text = unread().substr(0, std::min<uint64_t>(n, UINT32_MAX)); !text.empty()) {
      if (!(target.memory ? target.memory->append(text)
                          : target.output->writeBytes(text.data(), text.size(), sp, log))) {
        // readToEnd takes a closed connection without another failure for a whole body; this mark
        // keeps a failed write from passing as one.
        sp.clearResults();
        sp.m_otherFailure = true;  // and not the end of the connection, whatever came with these bytes
        return refuse("Failed to write received bytes to output.", log);
      }
      m_at += uint32_t(text.size());
      n -= text.size();
      continue;
    }
    if (sp.abortCheck(log)) {
      sp.m_aborted = true;
      return refuse("Reading the response was aborted by the application.", log);
    }
    // An output, or a rest below 32768 bytes, goes through m_buffer; only larger pieces for memory
    // skip the copy.
    if (!target.memory || n < kPiece) {
      if (!receive(sp, log)) return false;
      continue;
    }
    // Straight into its place. A TLS record may bring more than was asked for: the rest belongs to the next answer.
    DataBuffer& memory = *target.memory;
    const uint32_t before = memory.getSize();
    bool ended = false;
    sp.clearResults();
    m_source.readMoreForMatch(memory, uint32_t(std::min<uint64_t>(n, kLargestPiece)), m_maxWait, ended, sp, log);
    const uint32_t received = memory.getSize() - before;
    if (received == 0) return false;
    // With 40000 bytes wanted and 40100 received, the last 100 move to m_buffer. All of it was
    // handed out by now, so m_at stands at its end and these become the next unread bytes.
    if (received > n) {
      m_buffer.append(memory.getDataAt(before + uint32_t(n)), received - n);
      memory.shorten(uint32_t(received - n));
    }
    n -= std::min<uint64_t>(n, received);
  }
  return true;
}

bool HttpReader::readCounted(uint64_t size, const HttpBodyTarget& target, SocketParams& sp, LogBase& log) {
  if (tooLarge(target, size, log)) return false;
  if (target.memory) {
    const uint64_t total = target.memory->getSize() + size;
    if (total >= UINT32_MAX) return refuse("Response is too large for memory.", "responseSize", int64_t(size), log);
    // The length is only a promise.
    if (!target.memory->ensureBuffer(std::min(total, kFirstReserve) + 1))
      return refuse("Failed to allocate memory for HTTP response data.", log);
  }
  return copy(size, target, sp, log) || refuse("Failed to read response body to output.", log);
}

bool HttpReader::readToEnd(const HttpBodyTarget& target, SocketParams& sp, LogBase& log) {
  // One byte more than allowed, to see that there is more.
  if (target.limit != 0 && copy(target.limit + 1, target, sp, log)) {
    tooLarge(target, target.limit + 1, log);
    return false;
  }
  // Here copy() is meant to fail, as that is how the end shows. The line below then tells an
  // orderly end from a body that was cut off.
  if (target.limit == 0) copy(kToTheEnd, target, sp, log);
  const bool isWhole = (sp.m_connectionClosed && !sp.m_otherFailure) || sp.isChannelEof();
  return isWhole || refuse("Failed to read response body to output.", log);
}

bool HttpReader::readChunked(const HttpBodyTarget& target, SocketParams& sp, LogBase& log) {
  if (sp.m_monitor) {
    sp.m_monitor->progressInfo("HttpInfo", "Reading chunked response.");
    if (ProgressEvent* events = sp.m_monitor->getProgressEvent()) events->HttpChunkedResponse();
  }
  for (uint64_t total = 0;;) {
    string_view line;
    if (!readLine(line, kMaxChunkLine, sp, log)) return refuse("Failed to get next chunk size.", log);
    line = trimmedView(line);
    uint64_t size = 0;
    const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), size, 16);
    const auto digits = size_t(end - line.data());
    // "1A;x=1" gives 26, with the parser stopping at ';'. "0x10" is refused, as it stops at 'x',
    // and so is an empty line.
    if (error != std::errc() || digits > 16 || size > INT64_MAX ||
        (digits < line.size() && line[digits] != ';' && !isTextSpace(line[digits]))) {
      log.LogDataQP("chunkSize", line.data(), std::min<size_t>(line.size(), 100));
      return refuse("The size of a chunk is not a number.", log);
    }
    if (sp.m_monitor) sp.m_monitor->progressInfoInt64("ChunkSize", int64_t(size));
    if (size == 0) break;
    // Neither part exceeds INT64_MAX, so the sum cannot overflow 64 bits. The limit is checked on
    // the announced size, before any of the chunk is copied.
    total += size;
    if (total > INT64_MAX || tooLarge(target, total, log)) return refuse("Chunked response is too large.", log);
    if (!copy(size, target, sp, log)) return refuse("Failed to read chunk data.", log);
    if (!readLine(line, kMaxChunkLine, sp, log)) return refuse("Failed to read trailing CRLF after chunk.", log);
    if (!line.empty()) return refuse("chunk response error 2", log);
  }
  // Trailers, up to an empty line.
  for (string_view line;;) {
    if (!readLine(line, kMaxHeaderBytes, sp, log)) return refuse("chunk response error 3", log);
    if (line.empty()) return true;
    // The 2 stands for the line end that readLine has cut off.
    m_headerBytes += line.size() + 2;
    if (m_headerBytes > kMaxHeaderBytes) return refuse("The response header is too large.", log);
  }
}

}  // namespace tolvane
