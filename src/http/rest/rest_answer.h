// Reads one answer off a connection that others may read, too: what came beyond it goes back to them at the end.
#pragma once
#include "http/client/http_reader.h"
#include "net/connection/socket2.h"

namespace tolvane {

class RestAnswer : private ReadUntilMatchSrc {
 public:
  RestAnswer(const Ref<Socket2>& connection, MaxWait maxWait) : m_connection(connection) {
    reader.setMaxSilence(maxWait);
  }
  RestAnswer(const RestAnswer&) = delete;
  RestAnswer& operator=(const RestAnswer&) = delete;
  ~RestAnswer() override { giveBack(); }

  void giveBack() {
    DataBuffer rest;
    reader.takeUnread(rest);
    if (m_connection && !rest.isEmpty()) m_connection->pushBackReadAhead(rest.getData(), rest.getSize());
  }

  HttpReader reader{*this};

 private:
  DataBufferView* getReadAheadBuffer() override { return m_connection->getReadAheadBuffer(); }
  bool readMoreForMatch(DataBuffer& out, uint32_t maxBytes, MaxWait maxWait, bool& ended, _qxIoParams& io,
                        LogBase& log) override {
    const uint32_t before = out.getSize();
    m_connection->takeReadAhead(out);
    return out.getSize() > before || m_connection->readMoreForMatch(out, maxBytes, maxWait, ended, io, log);
  }
  bool isConnectedForMatch(LogBase& log) override { return m_connection->isConnectedForMatch(log); }

  const Ref<Socket2> m_connection;
};

}  // namespace tolvane
