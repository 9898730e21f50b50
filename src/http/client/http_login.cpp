#include "http/client/http_login.h"

#include "core/call/progress.h"
#include "core/lists/hash_slots.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/header_line.h"
#include "http/message/response_header.h"
#include "net/login/digest_parts.h"
#include "net/login/http_digest.h"
#include "net/login/ntlm.h"
#include "net/login/sspi.h"
#include "text/content_coding.h"

namespace tolvane {
namespace {

using std::string_view;

void report(ProgressMonitor* monitor, const char* text) {
  if (monitor) monitor->progressInfo("HttpAuth", text);
}

// A piece of a WWW-Authenticate field either begins the challenge of a scheme, or is a parameter of one.
bool beginsChallenge(string_view piece, string_view scheme) {
  return beginsNoCase(piece, scheme) && (piece.size() == scheme.size() || isTextSpace(piece[scheme.size()]));
}
bool isParameter(string_view piece) {
  const size_t end = piece.find_first_of(" \t=");
  return end != piece.npos && trimmedView(piece.substr(end)).starts_with('=');
}

// What the server says to the scheme, without its name. One field may hold the challenges of several schemes, with
// commas between them as between their parameters. Of several for one scheme, the first counts that is fit.
template <class IsFit>
bool findChallenge(const HttpResponseHeader& response, string_view scheme, std::string& out, IsFit isFit) {
  StringBuffer name, value;
  for (int i = 0; i < response.getNumFields(); ++i) {
    name.clear();
    value.clear();
    response.getFieldNameAt(i, name);
    if (!name.equalsIgnoreCase("WWW-Authenticate")) continue;
    response.getFieldValueAt(i, value);
    bool quoted = false, found = false;
    out.clear();
    for (size_t start = 0, end; start <= value.getSize(); start = end + 1) {
      const string_view text = value.view();
      for (end = start; end < text.size() && (quoted || text[end] != ','); ++end) {
        if (text[end] == '"' && (end == 0 || text[end - 1] != '\\')) quoted = !quoted;
      }
      const string_view piece = trimmedView(text.substr(start, end - start));
      if (piece.empty()) continue;
      if (found && isParameter(piece)) {
        out.append(", ").append(piece);
        continue;
      }
      if (found && isFit(out)) return true;  // here begins the next one
      found = false;
      if (beginsChallenge(piece, scheme)) {
        found = true;
        out = trimmedView(piece.substr(scheme.size()));
      }
    }
    if (found && isFit(out)) return true;
  }
  return false;
}

bool findChallenge(const HttpResponseHeader& response, string_view scheme, std::string& out) {
  return findChallenge(response, scheme, out, [](const std::string&) { return true; });
}

// Servers list what they like best first. One that names only others gets MD5.
bool findDigest(const HttpResponseHeader& response, std::string& out) {
  const auto isKnown = [](const std::string& challenge) {
    const std::string algorithm = AuthParams(challenge).valueOf("algorithm");
    for (const string_view known : {"", "MD5", "MD5-sess", "SHA-256", "SHA-256-sess"})
      if (sameNoCase(trimmedView(algorithm), known)) return true;
    return false;
  };
  return findChallenge(response, "Digest", out, isKnown) || findChallenge(response, "Digest", out);
}

}  // namespace

uint64_t HttpAccount::number() const {
  const uint64_t names = hashText(login.view()) * 31 ^ hashText(domain.view());
  return (names * 0x9E3779B97F4A7C15 ^ hashText(password.view())) | 1;
}

HttpLogin::HttpLogin() { m_value.setSecureFlag(true); }
HttpLogin::~HttpLogin() = default;

void HttpLogin::startAgain() {
  m_value.clear();
  m_step = Step::None;
  m_finished = m_wasStale = false;
  m_ntlm = {};
  m_negotiate.reset();
}

bool HttpLogin::answerChallenge(const HttpResponseHeader& response, const Request& request, const HttpAccount& account,
                                ProgressMonitor* monitor, LogBase& log) {
  m_value.clear();
  std::string challenge;
  const bool wantsDigest = findDigest(response, challenge);
  // The server knows the login, but wants it with a newer number.
  const bool isStale =
      m_step == Step::None && wantsDigest && !m_wasStale && sameNoCase(AuthParams(challenge).valueOf("stale"), "true");
  if (m_finished && !isStale) return false;
  m_wasStale = m_finished;
  const LogContextExitor context(log, "computeAuthorization");
  if (account.password.isEmpty()) return refuse("Password is empty.", log);
  if (wantsDigest) {
    report(monitor, "Starting Digest Authentication");
    m_finished = true;
    response.restoreBytes(challenge);
    return calcDigestAuthHeader(account.login.view(), account.password.view(), request.verb, request.path,
                                "Digest " + challenge, m_value, log);
  }
  if (findChallenge(response, "NTLM", challenge)) return answerNtlm(challenge, account, log);
  if (findChallenge(response, "Negotiate", challenge)) return answerNegotiate(challenge, account, log);
  if (!findChallenge(response, "Basic", challenge))
    return refuse("No useful WWW-Authenticate response header was found.", log);
  if (request.hidesPassword)
    return refuse("The server wants the password itself, which it does not get with the chosen login method.", log);
  if (!request.tls) {
    log.LogError("Cannot automatically choose non-secure Basic authentication for non-SSL/TLS connections.");
    return refuse(
        "The password would travel in the clear. Use https, or set BasicAuth where the object has that property.", log);
  }
  report(monitor, "Server requests Basic Authentication");
  m_finished = true;
  getBasicLogin(account.login.view(), account.password.view(), m_value);
  return true;
}

// Both begin with a message of their own, and answer what the server says to it.
bool HttpLogin::answerNtlm(string_view challenge, const HttpAccount& account, LogBase& log) {
  XString message;
  if (m_step == Step::None) {
    if (account.login.isEmpty()) return refuse("NTLM needs a login.", log);
    m_ntlm = newNtlmLogin(account.login, account.password, account.domain);
    if (!m_ntlm) return false;
    m_ntlm->put_Flags(XString("ABCHMQU"));  // some servers want to see a version
    if (!m_ntlm->genType1(message, log)) return false;
    m_step = Step::Begun;
  } else {
    m_step = Step::Proven;
    m_finished = true;
    if (challenge.empty()) return refuse("The server does not go on with the NTLM login.", log);
    if (!m_ntlm || !m_ntlm->genType3(XString(std::string(challenge).c_str()), message, log)) return false;
  }
  return m_value.append2("NTLM ", message.getUtf8());
}

bool HttpLogin::answerNegotiate(string_view challenge, const HttpAccount& account, LogBase& log) {
  DataBuffer token;
  if (m_step == Step::None) {
    m_negotiate = std::make_unique<TolvaneSSPI>();
    if (!m_negotiate->sspiBegin("Negotiate", account.domain, account.login, account.password, token, log)) return false;
    m_step = Step::Begun;
  } else {
    if (challenge.empty()) return refuse("The server does not go on with the login.", log);
    DataBuffer theirs;
    ContentCoding::decodeBase64(challenge.data(), challenge.size(), theirs);
    bool authenticated = false;
    if (!m_negotiate || !m_negotiate->sspiNext(theirs, token, m_finished, authenticated, log)) return false;
    m_step = Step::Proven;
  }
  m_value.setString("Negotiate ");
  return m_value.appendBase64(token.getData(), token.getSize());
}

}  // namespace tolvane
