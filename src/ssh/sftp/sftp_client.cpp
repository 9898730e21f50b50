// The session, its requests and their answers, attributes.
#include "ssh/sftp/sftp_client.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/keys/ssh_wire.h"
#include "net/files/remote_name.h"
#include "text/encoding_convert.h"

namespace tolvane {

using std::string_view;

constexpr const char* kRecordsExtension = "user@example.com";  // of servers on mainframes

// --- Session --------------------------------------------------------------------------------------------------------

bool SftpClient::begin(std::unique_ptr<SftpLink> link, string_view serverLine, uint32_t serverWindow,
                       MaxWait maxSilence, SocketParams& sp, LogBase& log) {
  end();
  m_link = std::move(link);
  m_stream.setLink(m_link.get());
  m_stream.setMaxSilence(maxSilence);
  m_serverLine = serverLine;
  m_serverWindow = serverWindow;
  m_serverCharset.clear();
  m_renamesOver = false;
  m_opensWith = LikeLocal::Both;
  m_stagesUploads = true;
  uint32_t asked = 6;
  if (settings.forceV3) {
    log.LogInfo("Using SFTP v3 because of ForceV3 property.");
    asked = 3;
  } else if (serverIs("SSH-2.0-VShell_0") || serverIs("SSH-2.0-VShell_1") || serverIs("SSH-2.0-VShell_2") ||
             serverIs("mod_sftp") || serverIs("SSH-2.0-Maverick_SSHD")) {
    log.LogInfo("Using SFTP v3 for VShell, mod_sftp, and Maverick servers...");
    asked = 3;
  }
  if (!m_stream.sendInit(asked, sp, log)) return refuse("Failed to send FXP_INIT", log);
  log.LogInfo("Sent FXP_INIT");
  string_view body;
  if (!m_stream.readVersion(body, sp, log)) return refuse("Failed to receive FXP_INIT reply", log);

  SshFields fields(body);
  m_version = fields.number();
  if (m_version < 3) {
    log.LogDataUint32("protocolVersionFromServer", m_version);
    log.LogInfo("Server indicated a version less than 3.  Forcing version to 3.");
    m_version = 3;
  }
  log.LogDataUint32("fxpVersion", m_version);
  while (!fields.rest().empty()) {
    const StringBuffer name(fields.string());
    if (name.isEmpty()) {
      log.LogError(fields.ok() ? "Extension name is empty." : "Unable to parse extension name.");
      break;
    }
    const StringBuffer data(fields.string());
    if (!fields.ok()) break;
    if (name.containsSubstring(kRecordsExtension)) {
      isCoZServer = true;
      log.LogInfo("This server has the user@example.com and is therefore detected to be a Co:Z SFTP server.");
    }
    if (name.equals("posix-rename@openssh.com")) m_renamesOver = true;
    log.LogDataSb("extensionName", name);
    log.LogDataQPSb("extensionData", data);
    if (name.equalsIgnoreCase("filename-charset")) m_serverCharset.setFromSbUtf8(data);
  }
  m_isReady = true;
  return true;
}

void SftpClient::end() {
  m_isReady = false;
  m_stream.setLink(nullptr);
  m_link.reset();
  m_handles.clear();
  clearCache();
}

bool SftpClient::serverIs(const char* part) const { return findNoCase(m_serverLine, part) != string_view::npos; }

// --- Names and handles ----------------------------------------------------------------------------------------------

uint32_t SftpClient::filenameCodePage() const {
  const XString& charset = filenameCharset();
  const int codePage = charset.isEmpty() ? 0 : XString::codePageOfCharsetX(charset);
  return codePage > 0 ? uint32_t(codePage) : CodePage::utf8;
}

bool SftpClient::toServer(string_view text, std::string& out, LogBase& log) const {
  DataBuffer bytes;
  const bool ok = encodeRemoteName(text, filenameCodePage(), bytes, log);
  out = bytes.view();
  return ok;
}

std::string SftpClient::textOf(string_view name) const { return decodeRemoteName(name, filenameCodePage()); }

void SftpClient::putHandle(string_view handle, DataBuffer& body) {
  DataBuffer bytes;
  StringBuffer::hexDecode(handle.data(), handle.size() - std::min(handle.size(), kHandleNumberSize), bytes);
  sshPutString(bytes.view(), body);
}

void SftpClient::putPathOrHandle(string_view pathOrHandle, bool isHandle, DataBuffer& body) const {
  if (isHandle)
    putHandle(pathOrHandle, body);
  else
    sshPutString(pathOrHandle, body);
}

// --- Answers --------------------------------------------------------------------------------------------------------

bool SftpClient::ask(SftpAnswer& answer, SocketParams& sp, LogBase& log) {
  const uint32_t id = m_stream.end();
  return m_stream.flush(sp, log) && m_stream.readAnswer(id, answer, sp, log);
}

bool SftpClient::askStatus(const char* request, bool quiet, SocketParams& sp, LogBase& log) {
  m_status = {};
  clearCache();  // what gets no more than a status changes something
  SftpAnswer answer;
  return ask(answer, sp, log) ? checkStatus(request, quiet, answer, log)
                              : refuse("Failed to read expected status response.", log);
}

bool SftpClient::checkStatus(const char* request, bool quiet, const SftpAnswer& answer, LogBase& log) {
  if (answer.type != kFxpStatus) return refuseAnswer("Expected status response.", answer, log);
  SshFields fields(answer.body);
  m_status.code = fields.number();
  if (!fields.ok()) return refuse("Failed to parse the status code.", log);
  m_status.message = fields.string();
  if (m_status.code == kFxOk) return true;
  if (!quiet || log.m_verboseLogging) logStatusReply(request, log);
  return false;
}

void SftpClient::logStatusReply(const char* request, LogBase& log) const {
  const LogContextExitor context(log, "StatusResponseFromServer");
  log.LogData("Request", request);
  const LogContextExitor information(log, "InformationReceivedFromServer");
  log.LogDataUint32("StatusCode", m_status.code);
  log.LogData("StatusMessage", m_status.message.c_str());
}

bool SftpClient::refuseAnswer(const char* why, const SftpAnswer& answer, LogBase& log) const {
  log.LogError(why);
  log.LogData("fxpMsgType", sftpTypeName(answer.type));
  return false;
}

// --- Attributes -----------------------------------------------------------------------------------------------------

constexpr size_t kCacheSize = 20;

void SftpClient::putWantedAttributes(bool sizeOnly, DataBuffer& body) const {
  if (m_version >= 4) body.appendUint32_be(sizeOnly ? uint32_t(kAttrSize) : m_version == 4 ? 0xFD : 0x8000FFFD);
}

bool SftpClient::fetchAttributes(bool quiet, string_view pathOrHandle, bool followLinks, bool isHandle, bool sizeOnly,
                                 SFtpFileAttr& out, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchAttributes", !quiet || log.m_verboseLogging);
  const bool cached = settings.enableCache && !isHandle;
  if (cached) {
    for (auto entry = m_cache.rbegin(); entry != m_cache.rend(); ++entry) {
      if (entry->path != pathOrHandle || entry->followsLinks != followLinks) continue;
      log.LogInfo("Using cached file information.");
      out = entry->attr;
      return true;
    }
  }
  const SftpType type = isHandle ? kFxpFstat : followLinks ? kFxpStat : kFxpLstat;
  const bool tells = !quiet || log.m_verboseLogging;
  if (tells) log.LogInfo(isHandle ? "Using FXP_FSTAT" : followLinks ? "Using FXP_STAT" : "Using FXP_LSTAT");
  if (tells && sizeOnly && m_version >= 4) log.LogInfo("Fetching size-only.");
  DataBuffer& body = m_stream.begin(type);
  putPathOrHandle(pathOrHandle, isHandle, body);
  putWantedAttributes(sizeOnly, body);
  SftpAnswer answer;
  const uint32_t id = m_stream.end();
  if (!m_stream.flush(sp, log)) return false;
  if (tells) log.LogInfo("Sent message to fetch attributes.");
  if (!m_stream.readAnswer(id, answer, sp, log)) return refuse("Failed to read response to fetch attributes.", log);
  if (answer.type == kFxpStatus) {
    checkStatus(isHandle ? "FXP_FSTAT" : followLinks ? "FXP_STAT" : "FXP_LSTAT", quiet, answer, log);
    return false;
  }
  if (answer.type != kFxpAttrs) return refuseAnswer("Unexpected response.", answer, log);
  SshFields fields(answer.body);
  if (!out.unpackFileAttr(m_version, fields, log)) return refuse("Failed to unpack ATTRS", log);
  if (cached) {
    m_cache.push_back({std::string(pathOrHandle), followLinks, out});
    if (m_cache.size() > kCacheSize) m_cache.pop_front();
  }
  return true;
}

int64_t SftpClient::getFileSize(bool quiet, string_view pathOrHandle, bool followLinks, bool isHandle, SocketParams& sp,
                                LogBase& log) {
  SFtpFileAttr attr;
  if (!fetchAttributes(quiet, pathOrHandle, followLinks, isHandle, false, attr, sp, log)) return -1;
  if (!attr.hasSize) log.LogError("SFTP server did not provide the file size.");
  return attr.hasSize && attr.size <= INT64_MAX ? int64_t(attr.size) : -1;
}

bool SftpClient::setAttributes(bool quiet, const char* request, string_view pathOrHandle, bool isHandle,
                               const SFtpFileAttr& attr, SocketParams& sp, LogBase& log) {
  DataBuffer& body = m_stream.begin(isHandle ? kFxpFsetstat : kFxpSetstat);
  putPathOrHandle(pathOrHandle, isHandle, body);
  attr.packFileAttr(m_version, body);
  return askStatus(request, quiet, sp, log);
}

bool SftpClient::copyLocalAttributes(const XString& localPath, string_view pathOrHandle, bool isHandle,
                                     SocketParams& sp, LogBase& log) {
  DataBuffer attributes;
  if (!packLocalFileAttr(m_version, localPath, LikeLocal::Times, attributes, log)) return false;
  DataBuffer& body = m_stream.begin(isHandle ? kFxpFsetstat : kFxpSetstat);
  putPathOrHandle(pathOrHandle, isHandle, body);
  body.appendDb(attributes);
  return askStatus("copyFileAttr", false, sp, log);
}

bool SftpClient::setLastModifiedTime(bool quiet, string_view pathOrHandle, bool isHandle, int64_t seconds,
                                     SocketParams& sp, LogBase& log) {
  SFtpFileAttr attr;
  attr.fileType = kSftpUnknown;
  attr.validFlags = m_version < 4 ? kAttrAccessTime : kAttrModifyTime;
  attr.accessTime.seconds = attr.modifyTime.seconds = seconds;
  return setAttributes(quiet, "SetLastModifiedTime", pathOrHandle, isHandle, attr, sp, log);
}

}  // namespace tolvane
