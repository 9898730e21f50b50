// The channels of one connection (RFC 4254): their records, and the messages that open, feed and close them. One thread
// at a time; the transport guards it.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
class SshEngine;

// A channel as its opener wants it, and what has become of it.
struct SshChannel {
  // What to open.
  StringBuffer type{"session"};
  uint32_t window = 2097152;  // how much the server may send ahead
  uint32_t maxPacket = 32768;
  StringBuffer host;  // the target of "direct-tcpip", and for whom
  uint32_t port = 0;
  StringBuffer originHost{"127.0.0.1"};
  uint32_t originPort = 0;
  bool isBounded = false;        // no more data waits for a slow reader than the window allows
  bool mergeExtended = false;    // what the server marks as errors joins the rest, in order of arrival
  uint32_t maxExtended = 65536;  // else so much of it is kept; who lets a script read it wants all

  // What has come. Readers take the data from here.
  DataBuffer data, extended;
  bool receivedEof = false, receivedClose = false;
  bool hasExitStatus = false;
  uint32_t exitStatus = 0;  // 128 and the number of the signal for a program that was killed
  bool hasNews = false;     // a message has changed something; cleared by whoever asks for news

  // What the two sides told each other.
  uint32_t number = 0, serverNumber = 0;
  bool isOpening = true, isRefused = false;
  uint32_t refusalCode = 0;
  StringBuffer refusalReason;
  bool sentEof = false, sentClose = false;
  uint32_t serverMaxPacket = 0;
  uint32_t initialServerWindow = 0;  // 0: unknown, since some servers raise it later
  uint64_t serverWindow = 0;         // what we may still send

  // The rest is for the table.
  bool isReleased = false;    // nobody asks for it any more
  int64_t windowLeft = 0;     // what the server may still send
  uint64_t lastSize = 0;      // of the data, when some came
  uint32_t numRequests = 0;   // that asked for an answer
  std::vector<bool> answers;  // to them, in their order
  uint64_t numMessages = 0;   // from the server
};

class SshChannels {
 public:
  explicit SshChannels(SshEngine& engine, uint32_t lastNumber = 0) : m_engine(engine), m_lastNumber(lastNumber) {}

  SshChannel& open(std::unique_ptr<SshChannel> channel);  // asks the server; gives the record its number
  SshChannel* find(uint32_t number);                      // null for a released one too
  const std::map<uint32_t, std::unique_ptr<SshChannel>>& all() const { return m_channels; }
  void release(uint32_t number);
  uint32_t lastNumber() const { return m_lastNumber; }

  // The payload is what follows the flag. Gives the place of the answer in `answers`.
  size_t request(SshChannel& channel, std::string_view name, std::string_view payload, bool wantReply);
  size_t sendData(SshChannel& channel, const void* data, size_t n,
                  size_t maxPacket);  // what the window has let through
  void sendEof(SshChannel& channel);
  void sendClose(SshChannel& channel);
  void giveWindowBack(SshChannel& channel);  // for all that has come, since somebody takes care of it

  // Any message from 80 up. False: the server breaks the rules.
  bool handle(std::string_view message, LogBase& log);

 private:
  void sendShort(uint8_t type, uint32_t serverNumber);
  bool handleForChannel(uint8_t type, SshChannel& channel, std::string_view fields, LogBase& log);
  bool takeData(SshChannel& channel, std::string_view data, bool isExtended, LogBase& log);
  void takeRequest(SshChannel& channel, std::string_view fields);

  SshEngine& m_engine;
  std::map<uint32_t, std::unique_ptr<SshChannel>> m_channels;
  uint32_t m_lastNumber;
};

}  // namespace tolvane
