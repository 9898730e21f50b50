// What the entries of protocols share that read from a server through a channel.
#pragma once
#include <algorithm>
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"

namespace tolvane {

// Gives the input in pieces, and then the end of the connection.
class PeerBytes {
 public:
  PeerBytes(const uint8_t* data, size_t size) : m_data(data), m_left(size) {}
  bool receive(DataBuffer& out, SocketParams& sp) {
    const size_t n = std::min<size_t>(m_left, 1 + m_left % 100);
    if (n == 0) sp.m_connectionClosed = true;
    out.append(m_data, n);
    m_data += n;
    m_left -= n;
    return n > 0;
  }

 private:
  const uint8_t* m_data;
  size_t m_left;
};

}  // namespace tolvane
