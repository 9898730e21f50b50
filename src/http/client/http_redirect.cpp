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
#include "net/connection/cls_tls.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

// Of "DOMAIN\\joe" some servers want both parts apart.
void HttpClient::warnOfDomainInLogin() {
  // This only logs and leaves the settings as they are. The first backslash divides, so the login
  // "OFFICE\joe" yields the proposals "OFFICE" and "joe".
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

// ---- Who gets which login ----

static void takeAccount(const UrlObject& url, HttpAccount& account) {
  const auto decode = [](const StringBuffer& text, XString& out) {
    StringBuffer plain(text.view());
    plain.setSecureFlag(true);
    plain.replaceAllOccurrences("+", "%2B");  // it stands for no blank here
    ContentCoding::urlDecodeSb(plain);
    out.setFromSbUtf8(plain);
  };
  // Both parts are set even when the URL has no login, so an account left from an earlier hop is
  // replaced by an empty one.
  decode(url.m_login, account.login);
  decode(url.m_password, account.password);
}

// Without a given home, the first URL is the home. loginOrigin remembers where the login in that
// URL belongs and does not move later, while home may. The account has to be taken before
// enterHost(), which chooses from it.
HttpClient::Job::Job(string_view verb, UrlObject& url, DataBuffer& out, const std::optional<Origin>& home)
    : verb(sentVerb(verb)), url(url), out(out), home(home.value_or(url.origin())), loginOrigin(url.origin()) {
  takeAccount(url, urlAccount);
  enterHost();
}

// Has to run after each change of url, as it decides anew what the host may get. A stranger does
// not become the home, so a chain that leads back is still measured against the last trusted
// origin.
void HttpClient::Job::enterHost() {
  const Origin here = url.origin();
  isStranger = !home.trusts(here);
  if (!isStranger) home = here;  // and never back from https
  if (redirects > 0) takeAccount(url, hopAccount);
  // A login in the URL of the redirect itself comes first, then that of the first URL where its
  // origin trusts the host. With null, getAccount may still fall back on the settings.
  ownAccount = !hopAccount.login.isEmpty()                               ? &hopAccount
               : !urlAccount.login.isEmpty() && loginOrigin.trusts(here) ? &urlAccount
                                                                         : nullptr;
}

// The target points to the account of the caller, which has to live as long as the target is used.
RequestTarget HttpClient::targetOf(const Job& job, const HttpAccount& account) {
  return {.host = job.url.m_host.view(),
          .port = uint32_t(job.url.m_port),
          .tls = job.url.m_ssl,
          .isRedirected = job.redirects > 0,
          .isStranger = job.isStranger,
          .account = account.login.isEmpty() ? nullptr : &account};
}

// Fills in and does not clear, so it expects an empty account. ownAccount needs no check for
// strangers, because enterHost() has chosen it for this very host; domain and login of the
// settings do need it.
void HttpClient::getAccount(const Job& job, HttpAccount& account) const {
  if (!job.isStranger) account.domain.copyFromX(m_options.m_loginDomain);
  if (job.ownAccount) {
    account.login.copyFromX(job.ownAccount->login);
    account.password.copyFromX(job.ownAccount->password);
  } else if (!job.isStranger && !m_options.m_login.isEmpty()) {
    account.login.copyFromX(m_options.m_login);
    m_options.getPassword(account.password, m_log);
  }
}

// 0 stands for a request without login.
uint64_t HttpClient::accountNumber(const Job& job) const {
  HttpAccount account;
  getAccount(job, account);
  return account.login.isEmpty() ? 0 : account.number();
}

// A cookie or a certificate may be one as well: the server shows what is for one customer alone.
bool HttpClient::hasLogin(const Job& job) const {
  const MimeHeader& fields = m_options.m_defaultHeaders;
  const bool hasOwn = !m_options.m_login.isEmpty() || !m_options.m_accessToken.isEmpty() ||
                      m_options.m_authMethod.equalsUtf8("oauth1") || fields.hasField("Authorization") ||
                      fields.hasField("Cookie");
  // What the settings hold counts only where it would be sent, thus not for a stranger. A signer,
  // a login from a URL and, with TLS, a client certificate count for every host.
  if (m_signer || job.ownAccount || (!job.isStranger && hasOwn) ||
      (job.url.m_ssl && m_settings.getClientCertChain().get()))
    return true;
  // The stored cookies come last, since the jar has to be loaded for them. They are chosen by host
  // and path, so an empty account will do.
  HttpAccount none;
  StringBuffer cookies;
  LogNull quiet;
  getStoredCookies(m_options, targetOf(job, none), job.url.m_path.view(), cookies, quiet);
  return !cookies.isEmpty();
}

bool HttpClient::answerChallenge(Job& job) {
  HttpAccount account;
  getAccount(job, account);
  // A stranger may still be answered if its own URL brought a login; without this check the
  // challenge would go on with an empty one.
  if (job.isStranger && account.login.isEmpty())
    return refuse("The login is not for the server that a redirect has led to.", m_log);
  const string_view method = m_options.m_authMethod.view();
  const HttpLogin::Request request{.verb = job.verb,
                                   .path = job.sentPath,
                                   .tls = job.url.m_ssl,
                                   .hidesPassword = method == "digest" || method == "ntlm" || method == "negotiate"};
  return m_login.answerChallenge(m_result.m_responseHeader, request, account, m_sp.m_monitor, m_log);
}

// Stop leaves the present answer as the result, Fail ends the call with an error, and Follow means
// that job is ready for the next request. The steps that change job come after the checks that can
// end in Stop.
HttpClient::Next HttpClient::followRedirect(Job& job) {
  const int32_t status = m_result.m_responseHeader.getStatusCode();
  if (status != 301 && status != 302 && status != 303 && status != 307 && status != 308) return Next::Stop;
  StringBuffer location, target;
  const bool hasTarget = m_result.getRedirectUrl(job.url.m_url.view(), location, target, m_log);
  m_result.setFinalRedirectUrl(target.view());
  // A store that has moved wants the same request once more, and nothing else.
  const bool follows =
      m_signer ? status >= 307 || isGetOrHead(job.verb) : m_options.m_followRedirects && !sameNoCase(job.verb, "HEAD");
  // With a signer, 307 and 308 are followed with any verb, but 301 to 303 only for GET and HEAD.
  // Without one the option decides, and HEAD is not followed. The target was stored above in
  // either case.
  if (!follows) return Next::Stop;
  const auto fail = [this](const char* why) {
    m_log.LogError(why);
    return Next::Fail;
  };
  // Checked only now, so that a redirect without a usable target is no error for those who don't
  // follow.
  if (!hasTarget) return fail("Failed to get redirect URL.");
  if (!beginsNoCase(target.view(), "http:") && !beginsNoCase(target.view(), "https:"))
    return fail("Redirect URL is invalid.");  // it is for another program, such as "mailto:"
  // With a maximum of 2, the third redirect is not followed and its answer becomes the result,
  // without an error.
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
  if (!job.url.loadLocation(target.view(), m_log)) return fail("Redirect URL is invalid.");
  logMasked(m_log, "redirectUrl", job.url.m_url.view());
  // The signer judges the URL as loaded, before anything is prepared for the new host.
  if (m_signer && !m_signer->mayFollowTo(job.url)) return fail("The redirect leads to a host of somebody else.");
  // Counted before enterHost(), which takes a login from the new URL only when redirects is above
  // 0.
  ++job.redirects;
  job.enterHost();
  if (job.isStranger) m_log.LogInfo("Another server: it gets no login, token or cookie of the script.");
  m_connection.reset();

  // What is asked for there.
  const string_view redirectVerb = m_options.m_redirectVerb.view();
  // A POST becomes a GET after 303, and after 302 only what m_redirectVerb says, if it is set.
  // After 301, 307 and 308 the verb stays.
  if (status == 303 && !sameNoCase(job.verb, "GET")) {
    job.verb = "GET";
  } else if (status == 302 && job.request && !redirectVerb.empty()) {
    job.verb = sentVerb(redirectVerb);
  }
  if (_qxHttpRequest* const request = job.request.get()) {
    request->setPathOf(job.url);
    request->setVerb(job.verb);
    // Without the body, the fields that describe it must go too, or the server would be told of
    // content that does not come.
    if (job.verb == "GET") {
      request->m_data.clearBody();
      request->m_contentType.clear();
      for (const char* name : {"Content-Encoding", "Content-MD5", "Expect"}) request->removeHeader(name);
    }
    // The new URL has its own query; items left here could be appended to it when the next header
    // is generated.
    if (job.verb == "GET" || job.hasItemsInUrl) request->m_data.removeAllParams();
  }
  return Next::Follow;
}

}  // namespace tolvane
