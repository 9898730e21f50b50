// Who gets which login, and where redirects lead.
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/client/http_client.h"
#include "http/client/http_connection.h"
#include "http/client/http_control.h"
#include "http/client/http_job.h"
#include "http/client/request_head.h"
#include "http/message/http_result.h"

namespace tolvane {

using std::string_view;

// Of "DOMAIN\\joe" some servers want both parts apart.
void HttpClient::warnOfDomainInLogin() {
  const std::string login(m_options.m_login.view());
  const size_t slash = login.find('\\');
  if (slash == login.npos) return;
  const LogContextExitor context(m_log, "PossibleLoginDomainError");
  m_log.LogInfo("Warning: Your Login seems to contain a domain part.");
  m_log.LogData("loginValue", login.c_str());
  m_log.LogInfo(
      "If an NTLM authentication failure occurs, try setting the LoginDomain and Login properties as follows:");
  m_log.LogInfo(("Set http.LoginDomain = \"" + login.substr(0, slash) + "\"").c_str());
  m_log.LogInfo(("Set http.Login = \"" + login.substr(slash + 1) + "\"").c_str());
}

RequestTarget HttpClient::targetOf(const Job& job) {
  return {.host = job.url.m_host.view(),
          .port = uint32_t(job.url.m_port),
          .tls = job.url.m_ssl,
          .isRedirected = job.redirects > 0,
          .isStranger = job.isStranger,
          .login = job.login.view(),
          .password = job.password.view()};
}

void HttpClient::getAccount(const Job& job, HttpAccount& account) const {
  if (!job.login.isEmpty()) {
    account.login.setFromSbUtf8(job.login);
    account.password.setFromSbUtf8(job.password);
  } else if (!job.isStranger && !m_options.m_login.isEmpty()) {
    account.login.copyFromX(m_options.m_login);
    account.domain.copyFromX(m_options.m_loginDomain);
    m_options.getPassword(account.password, m_log);
  }
}

uint64_t HttpClient::accountNumber(const Job& job) const {
  HttpAccount account;
  getAccount(job, account);
  return account.login.isEmpty() ? 0 : account.number();
}

bool HttpClient::hasLogin(const Job& job) const {
  const bool hasOwn = !m_options.m_login.isEmpty() || !m_options.m_accessToken.isEmpty() ||
                      m_options.m_authMethod.equalsUtf8("oauth1") ||
                      m_options.m_defaultHeaders.hasField("Authorization");
  return !job.login.isEmpty() || (!job.isStranger && hasOwn);
}

bool HttpClient::answerChallenge(Job& job) {
  HttpAccount account;
  getAccount(job, account);
  if (job.isStranger && account.login.isEmpty())
    return refuse("The login is not for the server that a redirect has led to.", m_log);
  return m_login.answerChallenge(m_result.m_responseHeader, {job.verb, job.sentPath, job.url.m_ssl}, account,
                                 m_sp.m_monitor, m_log);
}

HttpClient::Next HttpClient::followRedirect(Job& job) {
  const int32_t status = m_result.m_responseHeader.getStatusCode();
  if (status != 301 && status != 302 && status != 303 && status != 307) return Next::Stop;
  StringBuffer location, target;
  const bool hasTarget = m_result.getRedirectUrl(job.url.m_url.view(), location, target, m_log);
  m_result.setFinalRedirectUrl(target.view());
  if (!m_options.m_followRedirects || sameNoCase(job.verb, "HEAD")) return Next::Stop;
  const auto fail = [this](const char* why) {
    m_log.LogError(why);
    return Next::Fail;
  };
  if (!hasTarget) return fail("Failed to get redirect URL.");
  if (!beginsNoCase(target.view(), "http:") && !beginsNoCase(target.view(), "https:"))
    return fail("Redirect URL is invalid.");  // it is for another program, such as "mailto:"
  if (job.redirects == job.maxRedirects) {
    m_log.LogInfo(
        ("Redirect count is greater than " + std::to_string(job.maxRedirects) + ", no longer following redirects.")
            .c_str());
    m_log.LogDataLong("redirectCount", job.redirects);
    return Next::Stop;
  }
  m_result.setWasRedirected(true);
  if (ProgressMonitor* const monitor = m_sp.m_monitor) {
    bool abort = false;
    monitor->progressInfo("HttpRedirect", location.getString());
    if (ProgressEvent* const events = monitor->getProgressEvent())
      events->HttpRedirect(job.url.m_url.getString(), target.getString(), abort);
    if (abort) return fail("Redirect aborted by application callback.");
  }

  // Where it goes.
  const std::string host(job.url.m_host.view());
  if (!job.url.loadUrl(target.view(), m_log)) return fail("Redirect URL is invalid.");
  logMasked(m_log, "redirectUrl", job.url.m_url.view());
  ++job.redirects;
  job.enterHost();
  if (!job.isDownload && !sameNoCase(job.url.m_host.view(), host)) {
    m_log.LogInfo("Redirecting to a different host...");
    if (m_options.m_defaultHeaders.hasField("Authorization")) {
      m_log.LogInfo("Removing Authorization header..");
      m_options.m_defaultHeaders.removeField("Authorization", true);
    }
    if (!m_options.m_accessToken.isEmpty()) {
      m_log.LogInfo("Clearing Auth Bearer Token..");
      m_options.m_accessToken.secureClear();
    }
  }
  m_connection.reset();

  // What is asked for there.
  const string_view redirectVerb = m_options.m_redirectVerb.view();
  if (status == 303 && !sameNoCase(job.verb, "GET")) {
    job.verb = "GET";
  } else if (status == 302 && job.request && !redirectVerb.empty()) {
    job.verb = sentVerb(redirectVerb);
  }
  if (_qxHttpRequest* const request = job.request.get()) {
    request->setPathOf(job.url);
    request->setVerb(job.verb);
    if (job.verb == "GET") {
      request->m_data.clearBody();
      request->m_contentType.clear();
      for (const char* name : {"Content-Encoding", "Content-MD5", "Expect"}) request->removeHeader(name);
    }
    if (job.verb == "GET" || job.hasItemsInUrl) request->m_data.removeAllParams();
  }
  return Next::Follow;
}

}  // namespace tolvane
