// Opening and closing remote files.
#include <atomic>
#include <iterator>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/ssh_wire.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

// Finds the word anywhere and in any case, so option words may come in any order and with any
// separator.
static bool has(string_view text, string_view word) { return findNoCase(text, word) != text.npos; }

static bool isWordByte(char c) {
  // Made unsigned because char may be signed, and bytes from 0x80 up would then compare as
  // negative.
  const uint8_t b = uint8_t(c);
  return isAsciiAlnum(c) || c == '_' || (b >= 0xC0 && b != 0xD7 && b != 0xF7);
}

// Needed because "appendData" is also the start of "appendDataAtomic". In
// "appendDataAtomic,appendData" the first hit fails on the letter behind it and the search goes on
// to the second.
static bool hasWholeWord(string_view text, string_view word) {
  for (size_t at = 0; (at = findNoCase(text, word, at)) != text.npos; at++) {
    const size_t end = at + word.size();
    if ((at == 0 || !isWordByte(text[at - 1])) && (end == text.size() || !isWordByte(text[end]))) return true;
  }
  return false;
}

namespace {

struct OpenFlags {
  uint32_t access;       // from version 5
  uint32_t disposition;  // from version 5; before that all flags
  // True for createNew, createTruncate and truncateExisting, after which the open file has no old
  // content. openOnce resets the write position and the cache by it.
  bool startsEmpty;

  OpenFlags(uint32_t version, string_view accessWords, string_view words) {
    // The order matters: from version 5 the index itself is sent, so createNew is 0 and
    // truncateExisting is 4. The numbers beside the words are the flag bits for older versions. If
    // several words are given, the first in this table wins.
    static constexpr struct {
      const char* word;
      uint32_t old;
    } dispositions[] = {{"createNew", 0x28},
                        {"createTruncate", 0x18},
                        {"openExisting", 0},
                        {"openOrCreate", 0x08},
                        {"truncateExisting", 0x10}};
    // The order matters here too: entry i stands for the bit 0x10 << i, so textMode is 0x20 and
    // overrideOwner 0x8000.
    static constexpr const char* flags[] = {"appendDataAtomic",     "textMode",      "blockRead",    "blockWrite",
                                            "blockDelete",          "blockAdvisory", "noFollow",     "deleteOnClose",
                                            "accessAuditAlarmInfo", "accessBackup",  "backupStream", "overrideOwner"};
    // readOnly wins over writeOnly, and without either the file is opened for both.
    const bool reads = has(accessWords, "readOnly"), writes = !reads && has(accessWords, "writeOnly");
    const bool appends = hasWholeWord(words, "appendData");
    size_t chosen = 0;
    while (chosen < std::size(dispositions) && !has(words, dispositions[chosen].word)) ++chosen;
    const bool isKnown = chosen < std::size(dispositions);
    // The test of isKnown also keeps the index inside the table, since chosen equals its size when
    // no word matched.
    startsEmpty = isKnown && dispositions[chosen].old & 0x30;
    if (version < 5) {
      access = 0;
      // writeOnly with openOrCreate and appendData gives 2 | 8 | 6 = 0x0E. The 6 includes the
      // write bit, so appending implies writing.
      disposition = (reads ? 1 : writes ? 2 : 3) | (isKnown ? dispositions[chosen].old : 0) | (appends ? 6 : 0);
      return;
    }
    access = reads ? 0x81 : writes ? 0x102 : 0x183;
    // The low bits hold the table index and the flags are added above it: createTruncate with
    // textMode gives 1 | 0x20 = 0x21.
    disposition = (isKnown ? uint32_t(chosen) : 0) | (appends ? 8 : 0);
    for (size_t i = 0; i < std::size(flags); i++) {
      if (has(words, flags[i])) disposition |= 0x10u << i;
    }
  }
};

}  // namespace

// The pointer leads into m_handles, so it must not be used after the handle has been closed.
SftpLastRead* SftpClient::findHandle(string_view handle) {
  const auto found = m_handles.find(handle);
  return found == m_handles.end() ? nullptr : &found->second;
}

// Turns the server's raw handle into the text that callers use: its bytes in hex, then a running
// number of eight hex digits. Bytes 00 01 with the number 3 give "000100000003". The number keeps
// two opens apart even if the server hands out the same bytes again.
bool SftpClient::takeHandle(const SftpAnswer& answer, bool quiet, string_view dirPath, std::string& handle,
                            LogBase& log) {
  SshFields fields(answer.body);
  const string_view bytes = fields.string();
  if (!fields.ok() || bytes.empty()) return refuse("Failed to parse HANDLE message.", log);
  // Shared by all clients in the process and atomic, since they may run in different threads.
  static std::atomic<uint32_t> lastNumber{0};
  StringBuffer text;
  DataBuffer::hexEncodeToSb(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), false, text);
  char number[kHandleNumberSize + 1];
  snprintf(number, sizeof number, "%08x", ++lastNumber);
  text.append(number);
  if (!quiet) log.LogDataSb("handle", text);
  handle = text.view();
  m_handles[handle] = {.m_dirPath = std::string(dirPath)};
  return true;
}

// Makes one attempt. The path is changed in place, so the caller later asks for attributes or
// retries with the name that was really sent. If the server refuses, m_status tells why.
bool SftpClient::openOnce(bool quiet, std::string& path, string_view access, string_view disposition,
                          const XString& likeLocal, std::string& handle, SocketParams& sp, LogBase& log) {
  if (path.size() >= 4 && path[1] == ':' && (path[2] == '/' || path[2] == '\\') &&
      (m_serverLine.find("WinSSHD") != string_view::npos || m_serverLine.find("WeOnlyDo") != string_view::npos)) {
    // "C:/data/a.txt" becomes "/C/data/a.txt".
    path = std::string{'/', path[0], '/'} + path.substr(3);
    log.LogData("UpdatedFilename", textOf(path).c_str());
  }
  if (has(disposition, "readOnly") || has(disposition, "writeOnly") || has(disposition, "readWrite")) {
    log.LogInfo("Looks like the access and disposition args were passed in the wrong order...");
    std::swap(access, disposition);
  }
  if (!quiet) {
    log.LogData("remotePath", textOf(path).c_str());
    log.LogData("access", std::string(access).c_str());
    log.LogData("createDisposition", std::string(disposition).c_str());
  }
  DataBuffer attributes;
  // Packed before the message is begun, so that a failure here leaves no half-written request in
  // the stream.
  if (!packLocalFileAttr(m_version, likeLocal, m_opensWith, attributes, log)) return false;
  const OpenFlags flags(m_version, access, disposition);
  DataBuffer& body = m_stream.begin(kFxpOpen);
  sshPutString(path, body);
  if (m_version >= 5) {
    body.appendUint32_be(flags.access);
    if (!quiet) log.LogHex("access", flags.access);
  }
  body.appendUint32_be(flags.disposition);
  if (!quiet) log.LogHex(m_version < 5 ? "v3Flags" : "flags", flags.disposition);
  body.appendDb(attributes);

  // Cleared so that sftpOpenFile does not judge this attempt by the status of an earlier one.
  m_status = {};
  const uint32_t id = m_stream.end();
  if (!m_stream.flush(sp, log)) return refuse("Failed to send SSH_FXP_OPEN message.", log);
  if (!quiet) log.LogInfo("Sent FXP_OPEN");
  // A good status or attributes may come before the handle under the same id, so reading goes on
  // until the handle, a failure or an unexpected type arrives.
  for (;;) {
    SftpAnswer answer;
    if (!m_stream.readAnswer(id, answer, sp, log)) return refuse("Failed to receive response to FXP_OPEN", log);
    if (answer.type == kFxpHandle) {
      if (!takeHandle(answer, quiet, {}, handle, log)) return false;
      if (flags.startsEmpty) {
        findHandle(handle)->m_nextWriteIdx = 0;
        clearCache();
      }
      return true;
    }
    if (answer.type == kFxpStatus) {
      if (!checkStatus("FXP_OPEN", false, answer, log)) return false;
    } else if (answer.type != kFxpAttrs) {
      return refuseAnswer("Unexpected response to FXP_OPEN", answer, log);
    }
    log.LogInfo(answer.type == kFxpStatus ? "Received OK status.  Continuing to read for FXP_HANDLE response..."
                                          : "Received SSH_FXP_ATTRS.  Continuing to read for FXP_HANDLE response...");
  }
}

// Tries as asked, then with fewer attributes, then once more with "./" in front of the path.
// Between attempts it goes by the m_status that the last one left.
bool SftpClient::sftpOpenFile(bool quiet, string_view path, string_view access, string_view disposition,
                              const XString& likeLocal, Opened& out, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sftpOpenFile", !quiet || log.m_verboseLogging);
  out.path = path;
  const auto attempt = [&] {
    const bool ok = openOnce(quiet, out.path, access, disposition, likeLocal, out.handle, sp, log);
    out.statusCode = ok ? 0 : m_status.code;
    return ok;
  };
  if (attempt()) return true;
  // Some servers refuse the times of a new file, and perhaps its rights, each in its own words.
  const auto refusesAttributes = [&] {
    return (m_version >= 4 && (m_status.code == kFxBadMessage || m_status.code == kFxUnsupported)) ||
           (has(m_status.message, "denied") && m_serverLine.find("mod_sftp") != string_view::npos);
  };
  const LikeLocal before = m_opensWith;
  // Goes from both to rights and then to nothing, so at most two more attempts. Without a local
  // file to take attributes from, as in downloads, it is skipped.
  while (!likeLocal.isEmpty() && m_opensWith != LikeLocal::Nothing && refusesAttributes()) {
    // On success the reduced value stays in the client, so later opens start with what this server
    // accepted.
    m_opensWith = m_opensWith == LikeLocal::Both ? LikeLocal::Rights : LikeLocal::Nothing;
    if (attempt()) return true;
  }
  // Fewer attributes did not help, so they were not the cause, and the attempt with "./" sends the
  // full set again.
  m_opensWith = before;
  const std::string& message = m_status.message;
  if (log.m_verboseLogging && has(message, "Bad message")) {
    log.LogError(
        "Some SFTP servers, such as Connect:Enterprise, give a misleading error message (\"Bad message\") when the "
        "error is actually an \"access denied\" for the remote directory.");
  }
  // Worked out before the next attempt, which clears m_status and with it the text that message
  // refers to.
  const bool retries = has(message, "not found") || has(message, "bad message") || has(message, "denied") ||
                       has(message, "No such file");
  if (!retries || out.path.starts_with("./") || out.path.starts_with('/')) return false;
  // "a/b.txt" becomes "./a/b.txt". Paths that already start with "./" or "/" have returned above.
  out.path.insert(0, "./");
  log.LogData("retryFilepath", textOf(out.path).c_str());
  return attempt();
}

// The result of the close is dropped, since the download has already succeeded or failed by
// itself. After an abort the close is queued without waiting.
void SftpClient::closeAfterDownload(bool quiet, string_view handle, SocketParams& sp, LogBase& log) {
  if (!isReady()) return;
  if (!sp.m_aborted && !sp.abortCheck(log)) {
    sftpCloseHandle(quiet, handle, sp, log);
    return;
  }
  putHandle(handle, m_stream.begin(kFxpClose));  // goes out with the next request, since nobody may wait now
  // Nobody will read the answer to this close, so its id is forgotten at once.
  m_stream.forget(m_stream.end());
  m_handles.erase(std::string(handle));
}

bool SftpClient::sftpCloseHandle(bool quiet, string_view handle, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sftpCloseHandle", !quiet || log.m_verboseLogging);
  if (handle.empty()) return refuse("handle is empty.", log);
  if (!quiet) log.LogData("handle", std::string(handle).c_str());
  const auto found = m_handles.find(handle);
  if (found == m_handles.end()) return refuse("Invalid handle.", log);
  putHandle(handle, m_stream.begin(kFxpClose));
  // Removed before the request is sent, so the handle is gone here even if sending fails or the
  // server refuses; closing it again gives "Invalid handle."
  m_handles.erase(found);
  SftpAnswer answer;
  const uint32_t id = m_stream.end();
  if (!m_stream.flush(sp, log)) return false;
  if (!quiet) log.LogInfo("Sent FXP_CLOSE");
  if (!m_stream.readAnswer(id, answer, sp, log)) return refuse("Failed to receive response to FXP_CLOSE", log);
  if (answer.type != kFxpStatus) return refuseAnswer("Unexpected response to FXP_CLOSE", answer, log);
  return checkStatus("FXP_CLOSE", quiet, answer, log) || refuse("Received a failed status response.", log);
}

}  // namespace tolvane
