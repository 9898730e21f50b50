// The packets of SFTP, over a channel or whatever else carries bytes. One thread at a time.
//
// Several requests can be on their way. Answers that nobody took, since a call was aborted or ran out of time, are
// passed over when they come, and so are second ones. No call ever reads the answer to an earlier one.
//
//   DataBuffer& body = stream.begin(kFxpStat);
//   sshPutString(path, body);
//   const uint32_t id = stream.end();
//   if (stream.flush(sp, log) && stream.readAnswer(id, answer, sp, log)) ...
#pragma once
#include <cstdint>
#include <set>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/io_params.h"
#include "core/call/max_wait.h"

namespace tolvane {

enum SftpType : uint8_t {
  kFxpInit = 1,
  kFxpVersion = 2,
  kFxpOpen = 3,
  kFxpClose = 4,
  kFxpRead = 5,
  kFxpWrite = 6,
  kFxpLstat = 7,
  kFxpFstat = 8,
  kFxpSetstat = 9,
  kFxpFsetstat = 10,
  kFxpOpendir = 11,
  kFxpReaddir = 12,
  kFxpRemove = 13,
  kFxpMkdir = 14,
  kFxpRmdir = 15,
  kFxpRealpath = 16,
  kFxpStat = 17,
  kFxpRename = 18,
  kFxpReadlink = 19,
  kFxpSymlink = 20,  // until version 5
  kFxpLink = 21,
  kFxpStatus = 101,
  kFxpHandle = 102,
  kFxpData = 103,
  kFxpName = 104,
  kFxpAttrs = 105,
  kFxpExtended = 200,
};

enum SftpCode : uint32_t {
  kFxOk = 0,
  kFxEof = 1,
  kFxNoSuchFile = 2,
  kFxPermissionDenied = 3,
  kFxBadMessage = 5,
  kFxUnsupported = 8,
  kFxNoSuchPath = 10,
};

const char* sftpTypeName(uint32_t type);              // "SSH_FXP_INIT"; "UNKNOWN"
void logSftpStatusName(uint32_t code, LogBase& log);  // "fx_status"
constexpr uint32_t kMaxSftpPacket = 4000000;

// What carries the bytes.
class SftpLink {
 public:
  virtual ~SftpLink() = default;
  virtual bool send(const void* bytes, uint32_t n, SocketParams& sp, LogBase& log) = 0;
  // Appends what comes first. With 0 ms only what is there already.
  virtual bool receive(DataBuffer& out, MaxWait maxSilence, SocketParams& sp, LogBase& log) = 0;
  virtual void note(const char* /*prefix*/, const char* /*text*/) {}  // a line of the session log
};

struct SftpAnswer {
  uint8_t type = 0;
  uint32_t id = 0;
  std::string_view body;  // valid until the next read
};

class SftpStream {
 public:
  void setLink(SftpLink* link);  // a new session begins; the numbers of requests go on
  void setMaxSilence(MaxWait time) { m_maxSilence = time; }
  MaxWait maxSilence() const { return m_maxSilence; }
  // A request was sent in part, or the server broke the rules: nothing more can be said.
  bool isBroken() const { return m_isBroken; }

  // A request begins with its type; the caller appends the rest.
  DataBuffer& begin(SftpType type);
  uint32_t end();  // gives its number
  bool flush(SocketParams& sp, LogBase& log);
  bool sendInit(uint32_t version, SocketParams& sp, LogBase& log);
  void note(const char* prefix, const char* text) {
    if (m_link) m_link->note(prefix, text);
  }

  // The next answer, whole. The number is that of the earliest request that still waits; later ones may come first.
  bool readAnswer(uint32_t id, SftpAnswer& answer, SocketParams& sp, LogBase& log);
  bool readVersion(std::string_view& body, SocketParams& sp, LogBase& log);
  void forget(uint32_t id) { m_forgotten.insert(id); }  // nobody will ask for the answer

  // The same in pieces: first type and number, with the size of the rest, then the bytes as they come. What the caller
  // leaves is passed over.
  struct Head {
    uint8_t type = 0;
    uint32_t id = 0;
  };
  bool readHead(uint32_t id, Head& head, SocketParams& sp, LogBase& log);
  bool readNumber(uint32_t& number, SocketParams& sp, LogBase& log);
  bool readSome(std::string_view& bytes, uint32_t atMost, SocketParams& sp, LogBase& log);
  bool readRest(std::string_view& bytes, SocketParams& sp, LogBase& log);
  uint32_t sizeOfRest() const { return m_left; }
  // Whether an answer has begun to arrive. Takes in what is there, without waiting.
  bool hasAnswer(SocketParams& sp);
  bool hasBufferedAnswer() const { return m_in.getSize() - m_at >= m_left + uint64_t(kHeadSize); }

 private:
  static constexpr uint32_t kHeadSize = 9;
  bool need(uint32_t n, SocketParams& sp, LogBase& log);  // so many bytes, in one piece
  std::string_view take(uint32_t n);
  bool skipRest(SocketParams& sp, LogBase& log);
  bool readLength(uint32_t least, SocketParams& sp, LogBase& log);

  SftpLink* m_link = nullptr;
  uint32_t m_nextRequestId = 1;
  MaxWait m_maxSilence = MaxWait::ms(30000);
  bool m_isBroken = false;
  DataBuffer m_out, m_in;
  uint32_t m_begun = 0;  // where the request that is being written lies in m_out
  uint32_t m_at = 0;     // how much of m_in has been read
  uint32_t m_left = 0;   // what is left of the current packet
  std::set<uint32_t> m_forgotten;
};

}  // namespace tolvane
