// Reads up to a delimiter, a count or the end, for everything that receives in pieces of its own choosing: connections
// and streams. What arrives beyond the answer waits in the owner's read-ahead buffer for the next read.
//
// One thread at a time may read.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/data_buffer_view.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"

namespace tolvane {

class ReadUntilMatchSrc {
 public:
  virtual ~ReadUntilMatchSrc() = default;
  virtual DataBufferView* getReadAheadBuffer() = 0;  // may be another one after a receive
  // Appends what one receive brings.
  virtual bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& endOfData, _qxIoParams& io,
                                LogBase& log) = 0;
  virtual bool isConnectedForMatch(LogBase& log) = 0;

  // Replaces `out` by everything up to and including the match that begins first; the second may be empty. After a
  // failure `out` holds what came, and unless the peer's data have ended the next read gets these bytes again.
  bool readUntilMatchDb(std::string_view match1, std::string_view match2, DataBuffer& out, uint32_t readSize,
                        MaxWait maxWait, bool& endOfData, _qxIoParams& io, LogBase& log);

  // These append.
  bool readNBytesDb(uint32_t n, DataBuffer& out, uint32_t readSize, MaxWait maxWait, _qxIoParams& io, LogBase& log);
  bool readAvailableDb(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, _qxIoParams& io, LogBase& log);

 private:
  bool canReceive(_qxIoParams& io, LogBase& log);
  template <class Deliver>
  bool readCounted(uint64_t n, DataBuffer& out, uint32_t readSize, MaxWait maxWait, _qxIoParams& io, LogBase& log,
                   Deliver deliver);
};

}  // namespace tolvane
