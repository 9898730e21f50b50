// Messages from a mail queue: a block of fields tells the server, the login and the envelope. The message follows.
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/cipher/factory.h"
#include "crypto/hash/md.h"
#include "mail/mailman/smtp_frame.h"
#include "mail/mime/mime_header.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

constexpr string_view kLastField = "x-QUEVOR-Version";

bool ClsMailMan::isQueueMessage(string_view mime) { return mime.substr(0, 200000).find(kLastField) != mime.npos; }

// Secrets of the queue are encrypted with its passphrase, which this process finds in its environment.
static void decryptQueueHeader(XString& value, LogBase& log) {
  if (value.isEmpty()) return;
  SecretText passphrase;
  if (!getEnvVar("TOLVANE_QUEUE_PASSPHRASE", passphrase) || passphrase.isEmpty()) {
    log.LogError("TOLVANE_QUEUE_PASSPHRASE is not set: protected fields of the queue stay empty.");
    value.clear();
    return;
  }
  constexpr uint8_t kZeros[16] = {};
  _qxSymSettings settings;
  settings.setKeyLength(128, kCipherAes);
  settings.m_secretKey.append(kZeros, 16);
  _qxMd5::digestSb(passphrase, settings.m_secretKey.getData());
  settings.setIVBytes(kZeros, 16);
  DataBuffer encrypted;
  SecretBytes plain;
  const auto cipher = createNewCrypt(kCipherAes);
  const bool ok = ContentCoding::decodeBase64(value.getUtf8(), value.getSizeUtf8(), encrypted) && cipher &&
                  cipher->decryptAll(settings, encrypted, plain, log);
  value.clear();
  if (ok) value.setFromUtf8N(plain.view().data(), plain.getSize());
}

bool ClsMailMan::quevor_send(string_view mime, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "quevor_send");
  m_smtp.m_failReason = "Failed";
  const size_t lineEnd = mime.find('\n', mime.find(kLastField));
  if (lineEnd == mime.npos || mime.size() - lineEnd <= 20)
    return refuse("The message of the queue is incomplete.", log);
  MimeHeader fields;
  fields.loadMimeHeaderText(std::string(mime.substr(0, lineEnd + 1)) + "\r\n", log);
  const auto text = [&](const char* name) { return std::string(fields.valueOf(name)); };
  const auto take = [&](const char* name, XString& out) { out.setFromUtf8(text(name).c_str()); };
  const auto takeSecret = [&](const char* name, XString& out) {
    out.setSecureX(true);
    take(name, out);
    decryptQueueHeader(out, log);
  };
  const auto number = [&](const char* name) { return StringBuffer(fields.valueOf(name)).intValue(); };

  // They stay, for all that is sent later on.
  XString value;
  XBurnAfterUsing password;
  takeSecret("x-smtpHost", value);
  m_smtp.m_host = value.view();
  takeSecret("x-smtpPort", value);
  m_smtp.m_port = uint32_t(value.intValue());
  takeSecret("x-smtpUsername", m_smtp.m_userName);
  takeSecret("x-smtpDomain", m_smtp.m_loginDomain);
  takeSecret("x-smtpAuthMethod", value);
  put_SmtpAuthMethod(value);
  takeSecret("x-smtpPassword", password);
  m_smtp.setPassword(password);
  m_smtp.m_startTls = text("x-startTls") == "yes";
  m_smtp.m_ssl = text("x-ssl") == "yes";
  m_smtp.m_heloHostname = text("x-heloHostname");
  m_smtp.m_dsnNotify = text("x-dsnNotify");
  m_smtp.m_dsnEnvid = text("x-dsnEnvid");
  m_smtp.m_dsnRet = text("x-dsnRet");
  take("x-clientIpAddr", value);
  put_ClientIpAddress(value);

  const bool hasSocks = !text("x-socksVersion").empty();
  const auto takeSocks = [&](const char* name, XString& out) {
    out.clear();
    if (hasSocks) take(name, out);
  };
  put_SocksVersion(number("x-socksVersion"));
  m_socksPort = hasSocks ? number("x-socksPort") : 0;
  takeSocks("x-socksHostname", m_socksHostname);
  takeSocks("x-socksUsername", m_socksUsername);
  takeSocks("x-socksPassword", m_socksPassword);
  decryptQueueHeader(m_socksPassword, log);

  const bool hasProxy = !text("x-httpProxyHostname").empty();
  take("x-httpProxyHostname", value);
  put_HttpProxyHostname(value);
  m_httpProxyPort = hasProxy ? number("x-httpProxyPort") : 0;
  m_httpProxyAuthMethod.clear();
  m_httpProxyPassword.clear();
  if (hasProxy) {
    take("x-httpProxyAuthMethod", m_httpProxyAuthMethod);
    take("x-httpProxyUsername", m_httpProxyUsername);
    takeSecret("x-httpProxyPassword", m_httpProxyPassword);
  }
  log.LogData("sbHost", m_smtp.m_host.c_str());
  log.LogDataUint32("sbPort", m_smtp.m_port);
  log.LogDataX("sbLogin", m_smtp.m_userName);

  forgetRecipients();
  SmtpSend send;
  send.sender = text("x-bounceAddr");
  if (send.sender.empty()) send.sender = text("x-from");
  send.recipients = addressesOf(fields.valueOf("x-recipients"), log);
  if (send.recipients.empty()) {
    m_smtp.m_failReason = "NoRecipients";
    return refuse("No valid SMTP recipients", log);
  }
  send.takeFinished(mime.substr(lineEnd + 1));
  send.allOrNone = m_allOrNone;
  m_smtp.m_failReason = "Success";
  return sendMimeInner(send, true, sp, log);
}

}  // namespace tolvane
