#include "http/streams/cls_oauth2.h"

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "http/message/url_object.h"
#include "http/streams/oauth2_flow.h"
#include "net/jose/jose.h"
#include "platform/ip_address.h"
#include "platform/socket_api.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

ClsOAuth2::ClsOAuth2() {
  m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  for (XString* const secret : {&m_clientSecret, &m_accessToken, &m_refreshToken, &m_accessTokenResponse})
    secret->setSecureX(true);
  const auto page = [](XString& out, const char* target, const char* text) {
    out.appendUtf8("<html><head><meta http-equiv=\"refresh\" content=\"0;URL='");
    out.appendUtf8(target);
    out.appendUtf8("'\"></head><body><p>");
    out.appendUtf8(text);
    out.appendUtf8("</p></body></html>");
  };
  page(m_redirectAllowHtml, "#allowed", "Thank you for allowing access.");
  page(m_redirectDenyHtml, "#denied", "The app will not have access.");
}

ClsOAuth2::~ClsOAuth2() = default;
ClsOAuth2* ClsOAuth2::createNew() { return new (std::nothrow) ClsOAuth2; }

void ClsOAuth2::read(const XString& member, XString& out) {
  const CritSecExitor lock(this);
  if (member.isSecureX()) out.setSecureX(true);
  out.copyFromX(member);
}

void ClsOAuth2::write(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
}

void ClsOAuth2::writeTrimmed(XString& member, const XString& value) {
  const CritSecExitor lock(this);
  member.copyFromX(value);
  member.trim2();
}

// ---- starting ----

static std::string randomText() {
  char bytes[32];
  StringBuffer text;
  fillGlobalRandomBytes(sizeof bytes, bytes);
  appendBase64Url({bytes, sizeof bytes}, text);
  return std::string(text.view());
}

static std::string urlEncoded(string_view text) {
  StringBuffer out;
  ContentCoding::urlEncode(text.data(), text.size(), out);
  return std::string(out.view());
}

void ClsOAuth2::cancelFlow() {
  {
    const CritSecExitor lock(this);
    if (m_flow) m_flow->events.requestAbort();
  }
  WakeUpHandle never;
  for (int i = 0; i < 100 && (m_state == kWaiting || m_state == kExchanging); ++i) never.sleep(20);
}

// The address that only the browsers of this machine reach, unless the script names a host with another one.
static void chooseAddress(const XString& localHost, XString& out, LogBase& log) {
  const string_view host = localHost.view();
  if (host == "::1" || host == "[::1]") {
    out.setFromUtf8("::1");
    return;
  }
  out.setFromUtf8("127.0.0.1");
  if (host.empty() || host == "127.0.0.1" || sameNoCase(host, "localhost") || sameNoCase(host, "none")) return;
  SocketParams sp;
  const auto probe = Ref<ClsSocket>::adopt(ClsSocket::createNew());
  uint32_t port = 0;
  LogNull noLog;
  constexpr MaxWait kMaxWait = MaxWait::ms(5000);
  if (Socket2::dnsLookup(host, kMaxWait, sp, log, out)) {
    probe->put_ClientIpAddress(out);
    if (probe->bindAndListen(port, 1, sp, noLog)) return;
  }
  log.LogInfo("LocalHost is no address of this machine: listening on all addresses.");
  out.clear();
}

Ref<ClsSocket> ClsOAuth2::listen(LogBase& log) {
  auto listener = Ref<ClsSocket>::adopt(ClsSocket::createNew());
  if (!listener) return {};
  XString address;
  chooseAddress(m_localHost, address, log);
  listener->put_ClientIpAddress(address);
  listener->put_PreferIpv6(address.view().find(':') != string_view::npos);
  listener->put_HeartbeatMs(100);
  SocketParams sp;
  constexpr int kBacklog = 5;
  const int32_t first = m_listenPort, last = m_listenPortRangeEnd;
  if (first < 1 || last <= first) {
    auto port = uint32_t(std::max(first, 0));
    if (!listener->bindAndListen(port, kBacklog, sp, log)) return {};
  } else {
    const int32_t port = listener->bindAndListenPortRange(uint32_t(first), uint32_t(last), kBacklog, log);
    if (port < 1) return {};
    log.LogDataLong("boundPort", port);
    log.LogInfo("Successfully bound to a port, continuing...");
  }
  return listener;
}

void ClsOAuth2::appendChallenge(Flow& flow, std::string& url) {
  flow.verifier = randomText();
  const bool isHashed = m_codeChallengeMethod.equalsIgnoreCaseUtf8("S256");
  StringBuffer challenge;
  if (isHashed) {
    char digest[32];
    hashBytes(flow.verifier.data(), flow.verifier.size(), kHashSha256, reinterpret_cast<uint8_t*>(digest));
    appendBase64Url({digest, sizeof digest}, challenge);
  } else {
    challenge.append(flow.verifier);
  }
  url.append("&code_challenge=").append(challenge.view());
  url.append("&code_challenge_method=").append(isHashed ? "S256" : m_codeChallengeMethod.view());
}

bool ClsOAuth2::StartAuth(XString& out) {
  out.clear();
  const int32_t before = m_state;
  const bool wasRunning = before == kWaiting || before == kExchanging;
  if (wasRunning) cancelFlow();
  MethodFrame frame(*this, "StartAuth");
  LogBase& log = frame.log;
  log.LogDataLong("initialAuthFlowState", before);
  if (wasRunning) {
    log.LogInfo("A listener background thread was already running.  Canceled it..");
    log.LogDataLong("afterWaitAuthFlowState", m_state);
  }
  for (XString* const old : {&m_accessToken, &m_refreshToken, &m_tokenType, &m_accessTokenResponse, &m_failureInfo})
    old->clearOrWipe();
  m_redirectParams.clearAllParams();
  m_state = kNotStarted;
  const auto flow = m_flow = std::make_shared<Flow>();
  flow->state = randomText();
  flow->listener = listen(log);
  if (!flow->listener) return frame.done(false);

  const int32_t port = flow->listener->get_ListenPort();
  log.LogDataLong("listenPort", port);
  if (!m_appCallbackUrl.isEmpty()) {
    flow->redirectUri = m_appCallbackUrl.view();
  } else if (!m_localHost.isEmpty() && !m_localHost.equalsIgnoreCaseUtf8("none")) {
    const bool isBare = m_localHost.view().find(':') != string_view::npos && !m_localHost.beginsWithUtf8("[", false);
    flow->redirectUri = (isBare ? "http://[" : "http://") + std::string(m_localHost.view()) + (isBare ? "]:" : ":") +
                        std::to_string(port) + "/";
  }
  log.LogData("m_redirectUri", flow->redirectUri.c_str());

  const string_view endpoint = m_authorizationEndpoint.view();
  std::string url(endpoint);
  url += endpoint.find('?') == endpoint.npos ? "?response_type=code" : "&response_type=code";
  if (findNoCase(endpoint, "google") != endpoint.npos) url += "&access_type=offline&prompt=consent";
  if (!m_scope.isEmpty()) url += "&scope=" + urlEncoded(m_scope.view());
  if (!flow->redirectUri.empty()) url += "&redirect_uri=" + urlEncoded(flow->redirectUri);
  url += "&client_id=" + urlEncoded(m_clientId.view());
  log.LogData("url", (url + "&state=***").c_str());  // who reads the log can't take part in the flow
  url += "&state=" + flow->state;
  if (m_codeChallenge) appendChallenge(*flow, url);

  m_state = kWaiting;
  const auto self = std::make_shared<Ref<ClsOAuth2>>(this);  // one reference, however often the work is copied
  if (!startThread(
          ThreadKind::Helper, [self, flow] { (*self)->run(flow); }, [flow] { flow->events.requestAbort(); })) {
    m_state = kFailed;
    return frame.done(refuse("Failed to start accept thread", log));
  }
  return frame.done(out.setFromUtf8N(url.data(), url.size()));
}

// ---- the thread that waits for the browser ----

static std::string withReason(const char* text, int32_t reason) { return text + std::to_string(reason); }

namespace {
struct Visitor {  // a connection of a browser, and what it has sent
  Ref<ClsSocket> socket;
  std::string header;
  int64_t lastMs;
};
}  // namespace

// Browsers also open connections that they may never use, and other programs knock at every port. The first one counts
// that brings a whole request.
Ref<ClsSocket> ClsOAuth2::acceptBrowser(Flow& flow, std::string& header, std::string& failure) {
  constexpr size_t kMaxHeader = 65536, kMaxVisitors = 50;
  constexpr uint32_t kLookMs = 100, kMaxSilenceMs = 30000;
  const Ref<Socket2> listener = flow.listener->getSocket2();
  std::vector<Visitor> visitors;
  for (;;) {
    if (flow.events.abortRequested())
      failure = "Application cancelled the OAuth2 authorization.";
    else if (getRefCount() == 1)  // this thread's
      failure = "Application reference is gone.";
    if (!failure.empty()) return {};

    std::vector<SocketWait> waits{{listener->getSocketHandle(), true}};
    for (const Visitor& visitor : visitors) waits.push_back({visitor.socket->getSocket2()->getSocketHandle(), true});
    waitForSockets(waits.data(), waits.size(), kLookMs);

    for (size_t i = visitors.size(); i-- > 0;) {
      Visitor& visitor = visitors[i];
      const bool isSilent = !waits[i + 1].canRead;
      if (isSilent && (visitor.header.empty() || monotonicMs() - visitor.lastMs < kMaxSilenceMs)) continue;
      DataBuffer bytes;
      const bool received = !isSilent && visitor.socket->ReceiveBytes(bytes, &flow.events);
      visitor.header += bytes.view();
      visitor.lastMs = monotonicMs();
      if (visitor.header.find("\r\n\r\n") != std::string::npos) {
        header = std::move(visitor.header);
        return visitor.socket;
      }
      if (received && visitor.header.size() < kMaxHeader) continue;
      visitors.erase(visitors.begin() + ptrdiff_t(i));
    }

    if (!waits[0].canRead) continue;
    if (auto socket = Ref<ClsSocket>::adopt(flow.listener->AcceptNextConnection(kLookMs, &flow.events))) {
      socket->put_MaxReadIdleMs(kMaxSilenceMs);
      if (visitors.size() == kMaxVisitors) visitors.erase(visitors.begin());
      visitors.push_back({std::move(socket), {}, monotonicMs()});
    } else if (const int32_t reason = flow.listener->get_AcceptFailReason();
               reason != ClsSocket::kTimedOut && reason != ClsSocket::kAborted) {
      failure = withReason("Socket accept failed, reason = ", reason);
    }
  }
}

// Takes the parameters, and answers with a page. A redirect counts only if the flow's own state came with it: others,
// and what browsers ask for besides, such as an icon, end nothing.
ClsOAuth2::Visit ClsOAuth2::answerBrowser(Flow& flow, ClsSocket& browser, string_view header, std::string& failure) {
  browser.put_HeartbeatMs(100);
  browser.put_MaxSendIdleMs(30000);
  browser.put_StringCharset(XString("utf-8"));
  string_view target = header.substr(0, header.find("\r\n"));
  target = target.substr(0, target.rfind(' '));
  const size_t query = target.find('?');
  _qxParamSet params;
  if (query != target.npos) params.loadUrlEncodedPairs(StringBuffer(target.substr(query + 1)), false);

  int numStates = 0;
  StringBuffer code, error, state;
  for (int i = 0; i < params.getNumParams(); ++i) {
    StringBuffer name, value;
    params.getParamByIndex(i, name, value);
    if (name.view() != "state") continue;
    ++numStates;
    state.setString(value.view());
  }
  params.getParamValue("code", code);
  params.getParamValue("error", error);
  const bool isOurs = numStates == 1 && state.view() == flow.state;
  const Visit visit = isOurs && !code.isEmpty()                        ? Visit::HasCode
                      : isOurs || (numStates == 0 && !error.isEmpty()) ? Visit::Denied
                                                                       : Visit::Other;
  if (visit == Visit::HasCode) flow.code = code.view();

  XString page;
  {
    const CritSecExitor lock(this);
    if (m_flow.get() == &flow && visit != Visit::Other) m_redirectParams.copyFrom(params);
    page.copyFromX(visit == Visit::HasCode ? m_redirectAllowHtml : m_redirectDenyHtml);
  }
  const std::string status = visit == Visit::Other && code.isEmpty() ? "404 Not Found" : "200 OK";
  const std::string answer =
      "HTTP/1.1 " + status + "\r\nContent-Type: text/html; charset=utf-8\r\nConnection: close\r\n" +
      "Content-Length: " + std::to_string(page.view().size()) + "\r\n\r\n" + std::string(page.view());
  const bool sent = browser.SendString(XString(answer.c_str()), &flow.events);
  browser.Close(200, nullptr);
  if (sent || visit == Visit::Other) return visit;
  failure += withReason("Socket send response header failed, reason = ", browser.get_SendFailReason());
  return Visit::Failed;
}

void ClsOAuth2::run(const std::shared_ptr<Flow>& flow) {
  std::string info;
  Visit visit = Visit::Other;
  while (visit == Visit::Other) {
    std::string header;
    const Ref<ClsSocket> browser = acceptBrowser(*flow, header, info);
    visit = browser ? answerBrowser(*flow, *browser, header, info) : Visit::Failed;
  }
  flow->listener->Close(10, nullptr);
  FlowState state = visit == Visit::Denied ? kDenied : kFailed;
  if (visit == Visit::HasCode) {
    {
      const CritSecExitor lock(this);
      if (m_flow == flow) m_state = kExchanging;
    }
    if (exchangeCode(*flow, info)) state = kHasTokens;
  }
  endFlow(flow, state, info);
}

void ClsOAuth2::endFlow(const std::shared_ptr<Flow>& flow, FlowState state, string_view info) {
  const CritSecExitor lock(this);
  if (m_flow != flow) return;
  m_failureInfo.setFromUtf8N(info.data(), info.size());
  m_state = state;
}

// ---- watching ----

bool ClsOAuth2::Monitor(ProgressEvent* events) {
  WaitingFrame frame(*this, "Monitor", events);
  frame.log.LogDataLong("authFlowState", m_state);
  while (m_state == kWaiting || m_state == kExchanging) {
    if (frame.sp.abortCheck(frame.log)) return frame.done(refuse("Aborted by application callback.", frame.log));
    const LocksLent lent;
    frame.sp.m_wakeUp->sleep(50);
  }
  frame.log.LogDataLong("finalAuthFlowState", m_state);
  return frame.done(true);
}

bool ClsOAuth2::Cancel() {
  MethodFrame frame(*this, "Cancel");
  frame.log.LogDataLong("authFlowState", m_state);
  if (m_flow) m_flow->events.requestAbort();
  return frame.done(true);
}

bool ClsOAuth2::GetRedirectRequestParam(const XString& name, XString& out) {
  MethodFrame frame(*this, "GetRedirectRequestParam");
  out.clear();
  return frame.done(m_redirectParams.getParamValue(name.getUtf8(), out.getUtf8Sb_rw()));
}

}  // namespace tolvane
