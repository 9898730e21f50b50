// The compression of packet contents: one zlib stream for each direction and set of keys, which never ends (RFC 4253,
// section 6.2). One thread at a time.
#pragma once
#include <string_view>

#include "compress/deflate/deflate_stream.h"
#include "compress/inflate.h"

namespace tolvane {

class DataBuffer;

class SshCompressor {
 public:
  bool begin();
  bool add(std::string_view payload, DataBuffer& out);  // appends what the other side can unpack at once

 private:
  ZeeStream m_stream;
  bool m_headerIsDue = true;
  uint32_t m_inVain = 0, m_toStore = 0;  // packets
};

class SshDecompressor {
 public:
  bool begin();
  bool add(std::string_view packed, DataBuffer& out);  // appends; false for damage and for more than a packet may hold

 private:
  InflateState m_stream;
};

}  // namespace tolvane
