// Remote directories.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/ssh_wire.h"
#include "io/limited_buffer.h"
#include "ssh/sftp/sftp_client.h"

namespace tolvane {

using std::string_view;

bool SftpClient::openDir(bool quiet, string_view path, std::string& handle, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "openDir", !quiet || log.m_verboseLogging);
  if (!quiet) log.LogData("path", textOf(path).c_str());
  // The server gets the path without trailing slashes, so "a/b//" goes out as "a/b". The root has
  // to keep one: "//" is stripped to nothing and then set to "/". An empty path stays empty.
  std::string adjusted(path);
  while (adjusted.ends_with('/')) adjusted.pop_back();
  if (adjusted.empty() && !path.empty()) adjusted.assign(1, '/');
  if (adjusted != path && !quiet) log.LogData("autoAdjustedPath", textOf(adjusted).c_str());
  if (m_serverLine == "SSH-2.0-mod_sftp/0.9.9") {
    SFtpFileAttr attr;
    if (!fetchAttributes(quiet, adjusted, false, false, true, attr, sp, log))
      return refuse("Directory does not exist.", log);
  }
  sshPutString(adjusted, m_stream.begin(kFxpOpendir));
  SftpAnswer answer;
  if (!ask(answer, sp, log)) return refuse("Failed to receive response to FXP_OPENDIR", log);
  if (answer.type == kFxpHandle) return takeHandle(answer, quiet, adjusted, handle, log);
  if (answer.type != kFxpStatus) return refuseAnswer("Unexpected response to FXP_OPENDIR", answer, log);
  // Even a status of OK ends in false here, because only a handle answer can fill in the handle.
  checkStatus("FXP_OPENDIR", quiet, answer, log);
  return false;
}

// Sends READDIR for the same handle until the server answers with the EOF status, and appends what
// passes the filter to out. Entries from earlier answers stay in out when a later one fails. The
// handle isn't closed here.
bool SftpClient::readDir(bool quiet, string_view handle, const FileMatchingSpec& filter, std::vector<SftpEntry>& out,
                         SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "readDir", !quiet || log.m_verboseLogging);
  const std::string text(handle);
  if (!quiet) log.LogData("handle", text.c_str());
  if (!findHandle(handle)) return refuse("Invalid handle.", "handle", text.c_str(), log);
  const auto request = [&] {
    putHandle(text, m_stream.begin(kFxpReaddir));
    // end() has to come before flush(), as it fills in the request's length. An id of 0 stands for
    // a failed send.
    const uint32_t id = m_stream.end();
    return m_stream.flush(sp, log) ? id : 0;
  };
  uint64_t size = 0;
  for (int numEmpty = 0; numEmpty < 4;) {
    const uint32_t id = request();
    SftpAnswer answer;
    if (id == 0) return refuse("Failed to send READDIR message.", log);
    if (!m_stream.readAnswer(id, answer, sp, log)) return refuse("Failed to read response to READDIR.", log);
    if (answer.type == kFxpStatus) {
      checkStatus("FXP_READDIR", true, answer, log);
      if (m_status.code == kFxEof) return true;
      logStatusReply("FXP_READDIR", log);
      return false;
    }
    if (answer.type != kFxpName) return refuseAnswer("Unexpected response.", answer, log);
    // The sum runs over the whole listing, so many answers of moderate size reach the limit too.
    size += answer.body.size();
    if (size > kLargeAnswer || out.size() > kMostEntries) return refuse("The listing is too large.", log);
    uint32_t count = 0;
    if (!loadSshFxpName(answer.body, out, count, &filter, log))
      return refuse("Failed to parse FXP_NAME response.", log);
    // Four answers in a row without names end the listing as a success. The count is taken before
    // filtering, so an answer whose names were all skipped still sets the counter back to 0.
    numEmpty = count == 0 ? numEmpty + 1 : 0;
  }
  return true;
}

// count receives the number the message claims, which may be more than is appended to out. Without
// a filter even "." and ".." are kept.
bool SftpClient::loadSshFxpName(string_view body, std::vector<SftpEntry>& out, uint32_t& count,
                                const FileMatchingSpec* filter, LogBase& log) {
  const LogContextExitor context(log, "loadSshFxpName", log.m_verboseLogging);
  SshFields fields(body);
  count = fields.number();
  if (!fields.ok()) return refuse("Failed to parse count in FXP Name message.", log);
  for (uint32_t i = 0; i < count; i++) {
    const auto refuseEntry = [&](const char* why) { return refuse(why, "index", i, log); };
    const StringBuffer name(fields.string());
    if (!fields.ok()) return refuseEntry("Failed to parse Nth filename in FXP Name message");
    if (m_version < 4) fields.string();  // as "ls -l" shows it
    if (!fields.ok()) return refuseEntry("Failed to parse Nth long filename in FXP Name message.");
    SftpEntry entry;
    // The attributes are unpacked before the entry can be skipped, since the next name starts
    // right behind them.
    if (!entry.attr.unpackFileAttr(m_version, fields, log))
      return refuseEntry("Failed to unpack Nth ATTRS in FXP Name message.");
    if (filter) {
      if (!settings.includeDotDirs && (name.view() == "." || name.view() == "..")) continue;
      if (filter->skipFile(name)) {
        if (log.m_verboseLogging) log.LogDataSb("skippedByPatterns", name);
        continue;
      }
    }
    entry.name = textOf(name.view());
    entry.bytes = name.view();
    out.push_back(std::move(entry));
  }
  return true;
}

}  // namespace tolvane
