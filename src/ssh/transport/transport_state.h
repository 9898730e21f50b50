// The inner parts of SshTransport, for its own sources: what all its calls share, and how they wait for the server.
//
// One lock guards the state, and nobody holds it while he waits. Whoever waits for something and finds no reader
// becomes the reader: he receives for all, hands the messages to their channels and wakes the others. In the same way
// one thread at a time is the writer and sends what all have to say, in order. A writer whom the server keeps waiting
// reads meanwhile, since the server may be waiting for the same.
//
// No reference to a channel outlives the lock.
#pragma once
#include <condition_variable>
#include <functional>
#include <mutex>

#include "core/string/string_buffer_ts.h"
#include "net/tls/tls_endpoint.h"
#include "ssh/transport/engine.h"
#include "ssh/transport/transport.h"

namespace tolvane {

struct SshTransport::State {
  using Guard = std::unique_lock<std::mutex>;

  mutable std::mutex lock;
  std::condition_variable changed;  // roles, and whatever messages have changed

  // Settings.
  std::string host;
  uint32_t port = 22;
  SshOffer offer;
  MaxWait idleTimeout = MaxWait::ms(30000), readTimeout = MaxWait::ms(30000);
  uint32_t keepAliveMs = 0;
  bool keepsSessionLog = false;
  mutable _tsStringBuffer sessionLog;  // has a lock of its own

  // The connection. There is no engine before the first connect.
  TlsEndpoint endpoint;  // has locks of its own
  std::unique_ptr<SshEngine> engine;
  std::unique_ptr<SshUserauth> login;
  std::unique_ptr<SshChannels> channels;
  uint32_t lastChannel = 0;  // of all connections before
  bool isLost = true, isHungUp = true;
  bool hasReader = false, hasWriter = false;
  DataBuffer sending;  // belongs to the writer
  uint32_t sendingAt = 0;
  int64_t lastSent = 0;
  int64_t numUnread = 0;                      // bytes from the server, at the last look between calls
  uint64_t numMessages = 0, numRejected = 0;  // from the server; those of ours that it doesn't know
  bool closedDuringKex = false, lostAfterSetup = false;

  bool isUp() const { return !isLost && engine && !engine->isOver(); }
  uint32_t outputSize() const { return sending.getSize() - sendingAt + engine->output().getSize(); }
  SshChannel* find(uint32_t channel) const { return channels ? channels->find(channel) : nullptr; }
  void forget(Guard& guard);  // the last connection
  void begin();               // a new engine, over what the endpoint has
  void hangUp(Guard& guard, LogBase& log);

  struct Limits {
    MaxWait silence;
    MaxWait total = MaxWait::hours();
    uint32_t channel = kNoSshChannel;  // whose silence; or that of all
  };
  // Until the condition holds, which is asked under the lock. False: sp tells why. What the condition had to say to the
  // server is sent.
  bool waitUntil(Guard& guard, const std::function<bool()>& isDone, const Limits& limits, SocketParams& sp,
                 LogBase& log);
  // The same for an answer that the server owes. The log tells when it doesn't come.
  bool awaitAnswer(Guard& guard, const std::function<bool()>& isDone, const Limits& limits, SocketParams& sp,
                   LogBase& log);
  void look(Guard& guard, LogBase& log);  // takes in what has come
  bool flush(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log);
  // Until another thread has sent so much that less than this is left.
  bool waitForWriter(Guard& guard, uint32_t size, MaxWait silence, SocketParams& sp, LogBase& log);

 private:
  enum class Step : uint8_t { Done, Nothing, Failed };

  Step receive(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log);
  Step sleep(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log);
  bool sendSome(Guard& guard, MaxWait maxWait, SocketParams& sp, LogBase& log);
  void take(LogBase& log);  // the messages that have come
  void handle(std::string_view message, LogBase& log);
  uint64_t countMessages(uint32_t channel) const;
};

}  // namespace tolvane
