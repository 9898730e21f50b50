// What changes the remote tree without moving the content of files.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/ssh_wire.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

bool SftpClient::createDir(string_view path, bool quiet, SocketParams& sp, LogBase& log, uint32_t mode) {
  const LogContextExitor context(log, "createDir", !quiet || log.m_verboseLogging);
  if (!quiet) log.LogData("path", textOf(path).c_str());
  DataBuffer& body = m_stream.begin(kFxpMkdir);
  sshPutString(path, body);
  SFtpFileAttr attr;
  attr.fileType = kSftpDirectory;
  // A mode of 0777 stands for no particular wish: the flag stays clear, and the server chooses the
  // rights. With 0755 the flag is set, and the permissions count as given.
  if (mode != 0777) attr.validFlags = kAttrPermissions;
  attr.permissions = mode;
  attr.packFileAttr(m_version, body);
  return askStatus("FXP_MKDIR", quiet, sp, log);
}

bool SftpClient::removeDir(string_view path, bool quiet, SocketParams& sp, LogBase& log) {
  if (!quiet) log.LogData("path", textOf(path).c_str());
  sshPutString(path, m_stream.begin(kFxpRmdir));
  return askStatus("FXP_RMDIR", quiet, sp, log);
}

// One REMOVE request without a second attempt. quiet covers the context and the path only;
// askStatus is told to report in either case.
bool SftpClient::removeOnce(string_view path, bool quiet, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "removeFile", !quiet || log.m_verboseLogging);
  if (!quiet) log.LogData("remotePath", textOf(path).c_str());
  sshPutString(path, m_stream.begin(kFxpRemove));
  return askStatus("FXP_REMOVE", false, sp, log);
}

// Tries the path as given and then at most once more in another spelling. The choice of that
// spelling reads m_status, so no other request may come between the first attempt and the look at
// its message.
bool SftpClient::removeFile(string_view path, bool quiet, SocketParams& sp, LogBase& log) {
  if (removeOnce(path, quiet, sp, log)) return true;
  std::string other(path);
  if (serverIs("GlobalScape")) {
    // With this server "dir\a.txt" is tried again as "/dir/a.txt".
    for (char& c : other) c = c == '\\' ? '/' : c;
    if (other.starts_with('/')) return false;
    const LogContextExitor context(log, "retryWithLeadingSlash");
    return removeOnce("/" + other, quiet, sp, log);
  }
  const string_view message = m_status.message;
  // The text of the message decides here, not the status code. A refusal in other words ends the
  // matter.
  if (findNoCase(message, "not found") == message.npos && findNoCase(message, "No such file") == message.npos)
    return false;
  // Only a plain relative path has another spelling: "a.txt" is tried again as "./a.txt", while
  // "/a.txt" and "./a.txt" are given up.
  if (path.starts_with("./") || path.starts_with('/')) return false;
  other.insert(0, "./");
  log.LogData("retryFilepath", textOf(other).c_str());
  return removeOnce(other, quiet, sp, log);
}

bool SftpClient::rename(string_view from, string_view to, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(kFxpRename);
  sshPutString(from, body);
  sshPutString(to, body);
  // From version 5 on the request ends with a field of flags. The 0 doesn't ask for overwriting,
  // unlike the value that putReplace sends in this place.
  if (m_version >= 5) body.appendUint32_be(0);
  return askStatus("FXP_RENAME", false, sp, log);
}

bool SftpClient::readLink(string_view path, std::string& target, SocketParams& sp, LogBase& log) {
  sshPutString(path, m_stream.begin(kFxpReadlink));
  SftpAnswer answer;
  if (!ask(answer, sp, log)) return false;
  if (answer.type == kFxpStatus) {
    checkStatus("FXP_READLINK", false, answer, log);
    return false;
  }
  if (answer.type != kFxpName) return refuseAnswer("Unexpected response.", answer, log);
  SshFields fields(answer.body);
  // The count is read only to step past it. The first name behind it is the target, and whatever
  // follows that name is ignored.
  fields.number();
  if (!fields.ok()) return refuse("Failed to parse count in FXP Name message.", log);
  const string_view name = fields.string();
  if (!fields.ok()) return refuse("Failed to parse filename in FXP Name message", log);
  target = textOf(name);
  return true;
}

bool SftpClient::realPath(string_view path, string_view compose, std::string& out, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(kFxpRealpath);
  sshPutString(path, body);
  // Before version 5 the request has no place for a second path, so compose is then dropped
  // without a message.
  if (!compose.empty() && m_version >= 5) {
    body.appendChar(1);
    sshPutString(compose, body);
  }
  SftpAnswer answer;
  if (!ask(answer, sp, log)) return refuse("Failed to read response to RealPath.", log);
  if (answer.type == kFxpStatus) {
    checkStatus("FXP_REALPATH", false, answer, log);
    return false;
  }
  if (answer.type != kFxpName) return refuseAnswer("Unexpected response.", answer, log);
  log.LogInfo("Received FXP_NAME response.");
  std::vector<SftpEntry> names;
  uint32_t count = 0;
  // With no filter nothing is skipped, not even ".", so an empty list afterwards means that the
  // server sent no name at all.
  if (!loadSshFxpName(answer.body, names, count, nullptr, log))
    return refuse("Failed to parse FXP_NAME response..", log);
  if (names.empty()) return refuse("No filenames in response.", log);
  out = names[0].name;
  return true;
}

bool SftpClient::symLink(string_view from, string_view to, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(kFxpSymlink);
  sshPutString(from, body);
  sshPutString(to, body);
  if (askStatus("FXP_SYMLINK", false, sp, log)) return true;
  // Only a server of version 6 that doesn't support SYMLINK is asked again, with LINK. The paths
  // change places for it: LINK wants the new link first and then what it points at. The closing 1
  // asks for a symbolic link.
  if (m_version < 6 || m_status.code != kFxUnsupported) return false;
  DataBuffer& link = m_stream.begin(kFxpLink);
  sshPutString(to, link);
  sshPutString(from, link);
  link.appendChar(1);
  return askStatus("FXP_LINK", false, sp, log);
}

bool SftpClient::hardLink(string_view from, string_view to, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(kFxpExtended);
  // An EXTENDED request names the extension first, and the fields that belong to it follow. The
  // answer is handled as a plain status.
  sshPutString("hardlink@openssh.com", body);
  sshPutString(from, body);
  sshPutString(to, body);
  return askStatus("FXP_EXTENDED", false, sp, log);
}

bool SftpClient::fsync(string_view handle, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(kFxpExtended);
  sshPutString("fsync@openssh.com", body);
  putHandle(handle, body);
  return askStatus("FXP_EXTENDED", false, sp, log);
}

}  // namespace tolvane
