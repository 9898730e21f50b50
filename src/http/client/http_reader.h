// Reads the answers of an HTTP server off a connection: headers, and bodies of known length, in chunks or up to the end
// of the connection. Header lines and chunk sizes are cut out of one buffer, which lives as long as the connection;
// what is larger goes straight to its place. One thread at a time.
//
// Whatever a server sends, a header ends after 1 MB and a body at its limit. After a failure the connection is of no
// use any more.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"

namespace tolvane {

class ReadUntilMatchSrc;
class StringBuffer;
class _qxOutput;

// Where a body goes: to the end of a buffer, or to an output.
struct HttpBodyTarget {
  DataBuffer* memory = nullptr;
  _qxOutput* output = nullptr;
  uint64_t limit = 0;  // in bytes; 0: none
};

// With "Expect: 100-continue": how long a server may think before it gets the body unasked, as with all clients.
constexpr MaxWait kPatienceForContinue = MaxWait::ms(1000);

class HttpReader {
 public:
  explicit HttpReader(ReadUntilMatchSrc& source) : m_source(source) {}

  void reset() { m_buffer.clear(), m_at = 0; }  // for a new connection
  bool hasUnread() const { return m_at < m_buffer.getSize(); }
  void takeUnread(DataBuffer& out) { out.append(unread()), reset(); }  // for who reads the connection next
  void setMaxSilence(MaxWait time) { m_maxWait = time; }

  // While a request is still being sent: takes in what the server says already. False when that is nothing, or more
  // than fits into memory.
  bool receiveEarly(SocketParams& sp, LogBase& log);
  int earlyStatus() const;  // of the answer, as far as it is there; 0: none but interim ones

  // Each answer has 1 MB for all that is no body.
  void beginAnswer() { m_headerBytes = 0; }
  // From the status line to the empty line, in the place of what out holds. Without any byte the connection was lost
  // before the answer began.
  bool readHeader(StringBuffer& out, SocketParams& sp, LogBase& log);

  bool readCounted(uint64_t size, const HttpBodyTarget& target, SocketParams& sp, LogBase& log);
  bool readChunked(const HttpBodyTarget& target, SocketParams& sp, LogBase& log);
  bool readToEnd(const HttpBodyTarget& target, SocketParams& sp, LogBase& log);

 private:
  static size_t findHeaderEnd(std::string_view text, size_t& searched);
  std::string_view unread() const { return m_buffer.view().substr(m_at); }
  bool receive(SocketParams& sp, LogBase& log);
  bool readLine(std::string_view& line, size_t longest, SocketParams& sp, LogBase& log);
  bool copy(uint64_t n, const HttpBodyTarget& target, SocketParams& sp, LogBase& log);

  ReadUntilMatchSrc& m_source;
  DataBuffer m_buffer;
  uint32_t m_at = 0;  // the first byte that was not handed out yet
  size_t m_headerBytes = 0;
  MaxWait m_maxWait = MaxWait::ms(60000);
};

}  // namespace tolvane
