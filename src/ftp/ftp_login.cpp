// Logging in: directly, with one-time passwords, and through FTP proxies.
#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "core/string/text_view.h"
#include "crypto/password/one_time_password.h"
#include "ftp/ftp_engine.h"
#include "net/files/remote_name.h"
#include "text/encoding_convert.h"

namespace tolvane {

// "331 otp-md5 499 ke1234 ext", "331 s/key 99 ke1234": what the server wants in place of the password.
static bool answerChallenge(std::string_view reply, const XString& password, StringBuffer& answer) {
  static constexpr struct {
    std::string_view name;
    const char* hash;
  } kKinds[] = {{"otp-md5", "md5"}, {"otp-md4", "md4"}, {"otp-sha1", "sha1"}, {"s/key", "md4"}};
  for (const auto& kind : kKinds) {
    const size_t found = findNoCase(reply, kind.name);
    if (found == reply.npos) continue;
    std::string_view rest = reply.substr(found + kind.name.size());
    const auto word = [&] {
      rest.remove_prefix(std::min(rest.find_first_not_of(" :"), rest.size()));
      const std::string text(rest.substr(0, rest.find_first_of(" \r\n],")));
      rest.remove_prefix(text.size());
      return text;
    };
    const std::string count = word(), seed = word();
    if (count.empty() || count.find_first_not_of("0123456789") != count.npos || seed.empty()) return false;
    if (count.size() > 9) return true;  // a challenge all the same: the password itself must not go out
    computeOtpResponse(password.getUtf8(), seed.c_str(), parseDecimalInt(count.c_str()), kind.hash, answer);
    answer.trimWhitespace();
    return true;
  }
  return false;
}

bool _qxFtp2::sendSecret(const char* verb, const XString& secret, SocketParams& sp, LogBase& log) {
  DataBuffer line;
  line.setSecureFlag(true);
  return line.append(verb) && line.append(" ") && encodeRemoteName(secret.view(), commandCodePage(), line, log) &&
         command(line.view(), sp, log);
}

bool _qxFtp2::logInAs(std::string_view user, const XString& password, const XString& account, SocketParams& sp,
                      LogBase& log) {
  std::string name;
  if (!toServer(user, name, log) || !command("USER " + name, sp, log)) return false;
  if (m_lastReply.asksForMore() && m_lastReply.code != 332) {
    StringBuffer oneTime;
    oneTime.setSecureFlag(true);
    if (answerChallenge(m_lastReply.text, password, oneTime)) {
      if (oneTime.isEmpty()) return refuse("The server's one-time password challenge can't be answered.", log);
      XBurnAfterUsing answer;
      answer.setFromSbUtf8(oneTime);
      if (!sendSecret("PASS", answer, sp, log)) return false;
    } else if (!sendSecret("PASS", password, sp, log)) {
      return false;
    }
  }
  if (m_lastReply.code == 332) {
    if (account.isEmpty()) return refuse("The FTP server asks for an account, but the Account property is empty.", log);
    if (!sendSecret("ACCT", account, sp, log)) return false;
  }
  if (m_lastReply.ok()) return true;
  return refuse("The FTP server refuses the login.", "loginReply", m_lastReply.text.c_str(), log);
}

bool _qxFtp2::logInThroughProxy(const XString& password, SocketParams& sp, LogBase& log) {
  const std::string user(m_user.view()), proxyUser(m_proxyUser.view());
  const std::string host = std::string(m_host.view()) + (m_port == 21 ? "" : ":" + std::to_string(m_port));
  XBurnAfterUsing proxyPassword, account, both;
  m_proxyPassword.get(proxyPassword);
  account.copyFromX(m_account);
  const int32_t method = m_proxyMethod;
  log.LogDataLong("proxyMethod", method);
  const auto proxyLogin = [&] { return logInAs(proxyUser, proxyPassword, account, sp, log); };
  const auto goOn = [&](const std::string& line) {
    std::string bytes;
    return toServer(line, bytes, log) && command(bytes, sp, log) &&
           (m_lastReply.ok() || m_lastReply.asksForMore() || refuse("The FTP proxy refuses the server.", log));
  };
  switch (method) {
    case 1:
      return proxyLogin() && goOn("SITE " + host) && logInAs(user, password, account, sp, log);
    case 2:
      return proxyLogin() && logInAs(user + "@" + host, password, account, sp, log);
    case 3:
      return logInAs(user + "@" + host, password, account, sp, log);
    case 4:
      return proxyLogin() && goOn("OPEN " + host) && logInAs(user, password, account, sp, log);
    case 5:
      both.copyFromX(password);
      both.appendUtf8("@");
      both.appendX(proxyPassword);
      return logInAs(user + "@" + proxyUser + "@" + host, both, account, sp, log);
    case 6:
      return logInAs(proxyUser + "@" + host, proxyPassword, account, sp, log) &&
             logInAs(user, password, account, sp, log);
    case 7:
      return logInAs(user + "@" + host + " " + proxyUser, password, proxyPassword, sp, log);
    case 8:
      return goOn("OPEN " + host) && logInAs(user, password, account, sp, log);
  }
  return refuse("There is no such ProxyMethod.", log);
}

bool _qxFtp2::login(SocketParams& sp, LogBase& log) {
  m_loginVerified = false;
  m_doublesFF = false;  // before the login no server tells
  if (!m_control) return refuse("Not connected.", log);
  XBurnAfterUsing password, account;
  m_password.get(password);
  account.copyFromX(m_account);
  const std::string user(m_user.view());
  if (password.isEmpty() && sameNoCase(user, "anonymous")) password.setFromUtf8("anonymous@");
  log.LogData("username", user.c_str());
  const bool ok = usesFtpProxy() ? logInThroughProxy(password, sp, log) : logInAs(user, password, account, sp, log);
  if (!ok) return refuse("Login failed.", log);
  m_loginVerified = true;
  m_doublesFF.reset();
  forgetState();
  askFeatures(sp, log);
  if (m_control && commandCodePage() != CodePage::utf8) doublesFF(sp, log);
  return bool(m_control) || refuse("The FTP server has closed the connection.", log);
}

// Refusals do no harm here.
void _qxFtp2::askFeatures(SocketParams& sp, LogBase& log) {
  if (m_autoFeat && command("FEAT", sp, log) && m_lastReply.ok()) {
    Features found;
    for (std::string_view rest = m_lastReply.text; !rest.empty();) {
      std::string_view line = rest.substr(0, rest.find("\r\n"));
      rest.remove_prefix(std::min(line.size() + 2, rest.size()));
      if (!line.starts_with(' ')) continue;
      line = trimmedView(line);
      const std::string_view name = line.substr(0, line.find(' '));
      const auto is = [&](const char* feature) { return sameNoCase(name, feature); };
      found.utf8 |= is("UTF8");
      found.mlst |= is("MLST") || is("MLSD");
      found.mfmt |= is("MFMT");
      found.mdtm |= is("MDTM");
      found.size |= is("SIZE");
      found.epsv |= is("EPSV");
      found.xcrc |= is("XCRC");
      found.modeZ |= beginsNoCase(line, "MODE Z");
    }
    m_features = found;
    m_commandsAreUtf8 = m_listingsAreUtf8 = found.utf8;
    if (found.epsv && m_autoSetUseEpsv && !m_useEpsvIsSet) m_useEpsv = true;
  }
  if (m_autoOptsUtf8 && m_features.utf8 && m_control) command("OPTS UTF8 ON", sp, log);
  if (m_autoSyst && m_control && command("SYST", sp, log) && m_lastReply.ok()) m_system = m_lastReply.message();
}

}  // namespace tolvane
