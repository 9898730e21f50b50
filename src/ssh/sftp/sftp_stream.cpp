/*
 * Packs SFTP requests into packets, sends them over a link and takes the answers apart again.
 * Requests gather in m_out, each opened by begin() and closed by end(), until flush() sends them
 * together. Incoming bytes gather in m_in, where m_at marks how far they are used and m_left how
 * much of the current packet is still to come. Views handed out point into m_in and hold only
 * until the next read. Ids link answers to requests, and once m_isBroken is set, only setLink()
 * clears it.
 */
#include "ssh/sftp/sftp_stream.h"

#include <algorithm>
#include <iterator>

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"

namespace tolvane {

// Each table is indexed from its first code: type 3 gives requests[2], which is SSH_FXP_OPEN. New
// names have to keep to that order.
const char* sftpTypeName(uint32_t type) {
  static constexpr const char* requests[] = {
      "SSH_FXP_INIT",     "SSH_FXP_VERSION", "SSH_FXP_OPEN",   "SSH_FXP_CLOSE",    "SSH_FXP_READ",
      "SSH_FXP_WRITE",    "SSH_FXP_LSTAT",   "SSH_FXP_FSTAT",  "SSH_FXP_SETSTAT",  "SSH_FXP_FSETSTAT",
      "SSH_FXP_OPENDIR",  "SSH_FXP_READDIR", "SSH_FXP_REMOVE", "SSH_FXP_MKDIR",    "SSH_FXP_RMDIR",
      "SSH_FXP_REALPATH", "SSH_FXP_STAT",    "SSH_FXP_RENAME", "SSH_FXP_READLINK", "UNKNOWN",
      "SSH_FXP_LINK",     "SSH_FXP_BLOCK",   "SSH_FXP_UNBLOCK"};
  static constexpr const char* answers[] = {"SSH_FXP_STATUS", "SSH_FXP_HANDLE", "SSH_FXP_DATA", "SSH_FXP_NAME",
                                            "SSH_FXP_ATTRS"};
  if (type >= 1 && type <= std::size(requests)) return requests[type - 1];
  if (type >= kFxpStatus && type <= kFxpAttrs) return answers[type - kFxpStatus];
  return type == kFxpExtended ? "SSH_FXP_EXTENDED" : type == 201 ? "SSH_FXP_EXTENDED_REPLY" : "UNKNOWN";
}

// The code is the index: 2 is logged as SSH_FX_NO_SUCH_FILE. The table ends at 31, and higher
// codes are logged as bare numbers.
void logSftpStatusName(uint32_t code, LogBase& log) {
  static constexpr const char* names[] = {"OK",
                                          "EOF",
                                          "NO_SUCH_FILE",
                                          "PERMISSION_DENIED",
                                          "FAILURE",
                                          "BAD_MESSAGE",
                                          "NO_CONNECTION",
                                          "CONNECTION_LOST",
                                          "OP_UNSUPPORTED",
                                          "INVALID_HANDLE",
                                          "NO_SUCH_PATH",
                                          "FILE_ALREADY_EXISTS",
                                          "WRITE_PROTECT",
                                          "NO_MEDIA",
                                          "NO_SPACE_ON_FILESYSTEM",
                                          "QUOTA_EXCEEDED",
                                          "UNKNOWN_PRINCIPAL",
                                          "LOCK_CONFLICT",
                                          "DIR_NOT_EMPTY",
                                          "NOT_A_DIRECTORY",
                                          "INVALID_FILENAME",
                                          "LINK_LOOP",
                                          "CANNOT_DELETE",
                                          "INVALID_PARAMETER",
                                          "FILE_IS_A_DIRECTORY",
                                          "BYTE_RANGE_LOCK_CONFLICT",
                                          "BYTE_RANGE_LOCK_REFUSED",
                                          "DELETE_PENDING",
                                          "FILE_CORRUPT",
                                          "OWNER_INVALID",
                                          "GROUP_INVALID",
                                          "NO_MATCHING_BYTE_RANGE_LOCK"};
  if (code >= std::size(names)) return log.LogDataUint32("fx_status", code);
  StringBuffer name("SSH_FX_");
  name.append(names[code]);
  log.LogDataSb("fx_status", name);
}

// Bytes and forgotten ids of the old link mean nothing on the new one. The request ids simply go
// on counting.
void SftpStream::setLink(SftpLink* link) {
  m_link = link;
  m_isBroken = false;
  m_out.clear();
  m_in.clear();
  m_at = m_left = 0;
  m_forgotten.clear();
}

// --- Requests -------------------------------------------------------------------------------------------------------

DataBuffer& SftpStream::begin(SftpType type) {
  if (type != kFxpRead) note("SFTP> Sending ", sftpTypeName(type));
  // Remembers where the length belongs, and a 0 holds the place until end(). There is one such
  // mark, so a request must be ended before the next begins.
  m_begun = m_out.getSize();
  m_out.appendUint32_be(0);
  m_out.appendChar(type);
  m_out.appendUint32_be(m_nextRequestId);
  return m_out;
}

uint32_t SftpStream::end() {
  // The length doesn't count its own four bytes. A request without a body takes 9 bytes and gets
  // the length 5.
  writeUint32(false, m_out.getSize() - m_begun - 4, m_out.getDataAt(m_begun));
  return m_nextRequestId++;
}

// The buffer is emptied whether or not the sending works, so no request goes out twice. After a
// failure the other side may have got part of a packet, and nothing more is sent on this link.
bool SftpStream::flush(SocketParams& sp, LogBase& log) {
  if (m_out.isEmpty()) return true;
  const bool sent = !m_isBroken && m_link->send(m_out.getData(), m_out.getSize(), sp, log);
  m_out.clear();
  if (sent) return true;
  m_isBroken = true;
  note("SFTP! ", "Send Failed.");
  return false;
}

bool SftpStream::sendInit(uint32_t version, SocketParams& sp, LogBase& log) {
  note("SFTP> Sending ", sftpTypeName(kFxpInit));
  m_out.clear();
  // INIT has no id, so begin() can't be used. The length 5 is one byte of type and four of
  // version.
  m_out.appendUint32_be(5);
  m_out.appendChar(kFxpInit);
  m_out.appendUint32_be(version);
  return flush(sp, log);
}

// --- Answers --------------------------------------------------------------------------------------------------------

bool SftpStream::need(uint32_t n, SocketParams& sp, LogBase& log) {
  while (m_in.getSize() - m_at < n) {
    if (m_isBroken) return false;
    // Used bytes are dropped only when more are needed. This shifts the buffer and ends the life
    // of earlier views.
    m_in.removeHead(m_at);
    m_at = 0;
    // A failed receive keeps what has arrived and doesn't mark the stream as broken, so reading
    // can go on after a timeout.
    if (!m_link->receive(m_in, m_maxSilence, sp, log)) return false;
  }
  return true;
}

// need() must have made sure of the n bytes. m_left stops at 0, because the four bytes of a length
// are taken while no packet is open.
std::string_view SftpStream::take(uint32_t n) {
  const std::string_view bytes = m_in.view().substr(m_at, n);
  m_at += n;
  m_left -= std::min(m_left, n);
  return bytes;
}

// Drops the rest piece by piece as it arrives, so a large packet needn't be held whole.
bool SftpStream::skipRest(SocketParams& sp, LogBase& log) {
  while (m_left > 0) {
    if (!need(1, sp, log)) return false;
    take(std::min(m_left, m_in.getSize() - m_at));
  }
  return true;
}

bool SftpStream::readLength(uint32_t least, SocketParams& sp, LogBase& log) {
  if (!skipRest(sp, log) || !need(4, sp, log)) return false;
  const uint32_t length = readUint32(false, m_in.getDataAt(m_at));
  if (length < least || length > kMaxSftpPacket) {
    // With a wrong length there is no telling where the next packet starts, so the stream can't be
    // used further.
    m_isBroken = true;
    log.LogDataUint32("fxpMsgLen", length);
    log.LogDataQP("receivedText", m_in.getDataAt(m_at), std::min(m_in.getSize() - m_at, 200u));
    return refuse("Invalid FXP message length", log);
  }
  // m_left is set after the length has been taken, or those four bytes would be counted as part of
  // the packet.
  take(4);
  m_left = length;
  return true;
}

bool SftpStream::readHead(uint32_t id, Head& head, SocketParams& sp, LogBase& log) {
  constexpr int kMostRepeated = 1000;
  for (int numRepeated = 0; numRepeated < kMostRepeated;) {
    // The whole head is waited for before any of it is used. A timeout in between leaves the
    // position at the start of the packet.
    if (!skipRest(sp, log) || !need(kHeadSize, sp, log) || !readLength(5, sp, log)) return false;
    const std::string_view bytes = take(5);
    head = {uint8_t(bytes[0]), readUint32(false, bytes.data() + 1)};
    if (m_forgotten.erase(head.id)) continue;
    // The signed difference also works when the ids wrap around. If 7 is wanted, 5 gives -2 and is
    // dropped as old, while 9 gives 2 and is returned for the caller to sort out.
    if (int32_t(head.id - id) >= 0) return true;
    ++numRepeated;
  }
  m_isBroken = true;
  return refuse("The SFTP server repeats old answers.", log);
}

bool SftpStream::readNumber(uint32_t& number, SocketParams& sp, LogBase& log) {
  if (m_left < 4) return refuse("Incoming message size is too small.", log);
  if (!need(4, sp, log)) return false;
  number = readUint32(false, take(4).data());
  return true;
}

// Gives what is there without waiting for the full amount. With 600 bytes left in the packet and
// 200 of them buffered, a call for 1000 returns 200. An empty result with true means that the
// packet is used up or atMost was 0.
bool SftpStream::readSome(std::string_view& bytes, uint32_t atMost, SocketParams& sp, LogBase& log) {
  const uint32_t wanted = std::min(atMost, m_left);
  if (wanted > 0 && !need(1, sp, log)) return false;
  bytes = take(std::min(wanted, m_in.getSize() - m_at));
  return true;
}

bool SftpStream::readRest(std::string_view& bytes, SocketParams& sp, LogBase& log) {
  if (!need(m_left, sp, log)) return false;
  bytes = take(m_left);
  return true;
}

// The answer may carry a later id than the one asked for, so callers with several requests under
// way must compare answer.id.
bool SftpStream::readAnswer(uint32_t id, SftpAnswer& answer, SocketParams& sp, LogBase& log) {
  Head head;
  if (readHead(id, head, sp, log)) {
    if (readRest(answer.body, sp, log)) {
      answer.type = head.type;
      answer.id = head.id;
      note("SFTP< Received ", sftpTypeName(head.type));
      return true;
    }
  } else {
    // Without a head the answer may still come later, and is then to be skipped. If only the body
    // failed, the next read skips the rest of it.
    forget(id);
  }
  if (sp.isTimeoutOnly()) log.LogError("SSH read timed out (IdleTimeoutMs).");
  note("SFTP! ", "Failed to read expected SFTP packet.");
  return refuse("Failed to read expected SFTP packet.", log);
}

bool SftpStream::readVersion(std::string_view& body, SocketParams& sp, LogBase& log) {
  // At least one byte of type and four of version must be there. The body is returned without the
  // type.
  if (!readLength(5, sp, log) || !need(m_left, sp, log))
    return sp.isTimeoutOnly() && refuse("SSH read timed out (IdleTimeoutMs).", log);
  take(1);
  body = take(m_left);
  note("SFTP< Received ", sftpTypeName(kFxpVersion));
  return true;
}

bool SftpStream::hasAnswer(SocketParams& sp) {
  if (hasBufferedAnswer()) return true;
  if (m_isBroken) return false;
  m_in.removeHead(m_at);
  m_at = 0;
  LogNull quiet;
  // Polls with parameters of its own, so that finding nothing doesn't leave a timeout in the
  // caller's.
  SocketParams look(sp.m_monitor);
  m_link->receive(m_in, MaxWait::none(), look, quiet);
  return hasBufferedAnswer();
}

}  // namespace tolvane
