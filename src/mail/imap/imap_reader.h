// Cuts the answers of an IMAP server out of what the connection has received. An answer is one element, with all its
// lines and literals, so that nothing in a message can look like an answer or end one.
//
// What isn't complete stays in the connection. After a false result `failure` or the connection's own outcome says why.
// One thread at a time.
#pragma once
#include <cstdint>

#include "io/read_until_match.h"
#include "mail/imap/imap_items.h"

namespace tolvane {

class ImapReader {
 public:
  // Time-outs as in ReadUntilMatchSrc. The room for what arrives is lent by the caller, who may lend it again.
  ImapReader(ReadUntilMatchSrc& source, MaxWait maxWait, DataBuffer& room, _qxIoParams& io, LogBase& log)
      : m_source(source), m_maxWait(maxWait), m_firstWait(maxWait), m_piece(room), m_io(io), m_log(log) {}

  // Replaces out. With `apart`, the bytes of literals go there and not into the text.
  bool readAnswer(StringBuffer& out, ImapLiterals* apart = nullptr);
  // Another time-out for the first line of an answer. Without an answer nothing is lost, and more can be read later.
  void setFirstWait(MaxWait time) { m_firstWait = time; }

  void setMaxLine(uint32_t bytes) { m_maxLine = bytes; }

  const char* failure = nullptr;  // what the server has done wrong

 private:
  // What a server can make us keep. A list of eight million UIDs is a line of this length.
  static constexpr uint32_t kMaxLine = 64 << 20;
  static constexpr uint32_t kMaxLiteral = 2147483647;
  static constexpr size_t kMostApart = 1000;          // literals
  static constexpr uint32_t kMaxReserved = 16 << 20;  // before the bytes are there

  bool fail(const char* why) {
    if (!failure) failure = why;
    return false;
  }
  bool receive(MaxWait maxWait);
  bool appendLine(StringBuffer& out, MaxWait maxWait);
  bool appendLiteral(uint32_t n, StringBuffer& out, ImapLiterals* apart);

  ReadUntilMatchSrc& m_source;
  MaxWait m_maxWait, m_firstWait;
  uint32_t m_maxLine = kMaxLine;
  DataBuffer& m_piece;
  _qxIoParams& m_io;
  LogBase& m_log;
};

}  // namespace tolvane
