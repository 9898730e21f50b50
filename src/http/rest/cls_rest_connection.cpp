#include <algorithm>

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/url_object.h"
#include "http/rest/cls_rest.h"
#include "http/rest/rest_answer.h"
#include "http/socket/cls_socket.h"
#include "io/output.h"
#include "net/login/cls_auth_aws.h"
#include "net/socket/socket_wait.h"

namespace tolvane {

using std::string_view;

bool ClsRest::Connect(const XString& host, int32_t port, bool tls, bool autoReconnect, ProgressEvent* events) {
  CommandFrame frame(*this, "Connect", events);
  if (!frame.begun()) return false;
  const std::string name = UrlObject::hostOf(host.view());
  if (name.empty()) return frame.done(refuse("This is no host.", "host", host, frame.log));
  if (name != m_host.view()) m_tlsSession.clearSessionInfo();
  m_host.setFromUtf8N(name.data(), name.size());
  m_port = uint32_t(port);
  m_tls = tls;
  m_autoReconnect = autoReconnect;
  checkAwsHost(frame.log);
  m_header.removeField("Host", true);  // it was for the last server
  m_connection = {};
  m_lentSocket = {};
  m_viaHttpProxy = false;
  return frame.done(openConnection(false, frame.sp, frame.log));
}

bool ClsRest::openConnection(bool resume, SocketParams& sp, LogBase& log) {
  const Ref<Socket2> connection = Socket2::createNew();
  if (!connection) return refuse("Out of memory for a connection.", log);
  if (resume && m_tls && m_tlsSession.canResume()) sp.m_tlsSession = &m_tlsSession;
  const std::string host(m_host.view());
  const bool connected = connection->socket2Connect(host, m_port, m_tls, *this, m_idleTimeout, sp, log);
  sp.m_tlsSession = nullptr;
  m_connectFailReason = connected ? 0 : sp.m_failReason;
  if (!connected) {
    m_tlsSession.clearSessionInfo();  // which may be why
    return false;
  }
  if (m_tls) connection->getTlsSessionInfo(m_tlsSession);
  m_connection = connection;
  m_step = Step::Ready;
  m_ends = false;
  return true;
}

bool ClsRest::Disconnect(int32_t maxWaitMs, ProgressEvent* events) {
  endWaits();
  CommandFrame frame(*this, "Disconnect", events);
  if (!frame.begun()) return false;
  if (m_connection) disconnect(MaxWait::ms(maxWaitMs), frame.log);
  return frame.done(true);
}

void ClsRest::disconnect(MaxWait maxWait, LogBase& log) {
  const LogContextExitor context(log, "disconnect");
  if (const Ref<Socket2> connection = std::exchange(m_connection, {}))
    connection->sockClose(true, true, maxWait, nullptr, log);
}

void ClsRest::dropConnection(LogBase& log) {
  const Ref<Socket2> connection = std::exchange(m_connection, {});
  if (connection && m_step != Step::Upgraded) connection->sockClose(true, false, {}, nullptr, log, true);
}

bool ClsRest::UseConnection(ClsSocket* socket, bool autoReconnect) {
  CommandFrame frame(*this, "UseConnection", nullptr);
  if (!frame.begun()) return false;
  m_lentSocket = {};
  if (!takeFromSocket(*socket)) return frame.done(refuse("The socket is not connected.", frame.log));
  m_autoReconnect = autoReconnect;
  m_lentSocket = Ref(socket);
  frame.log.LogDataX("connectHostname", m_host);
  frame.log.LogDataUint32("connectPort", m_port);
  frame.log.LogDataBool("connectTls", m_tls);
  checkAwsHost(frame.log);
  return frame.done(true);
}

bool ClsRest::takeFromSocket(ClsSocket& socket) {
  const CritSecExitor lock(&socket);  // or another thread could connect it to another server in between
  m_connection = socket.getSocket2();
  m_step = Step::Ready;
  m_ends = false;
  const ClsSocket::Target target = socket.getLastTarget();
  m_host.setFromUtf8(UrlObject::hostOf(target.host).c_str());
  m_port = target.port;
  m_tls = m_connection && m_connection->isTls();
  // The proxy itself forwards requests. Through it, or past it, they reach the server.
  m_viaHttpProxy = socket.hasHttpProxy() && socket.m_httpProxyForHttp &&
                   int32_t(target.port) == socket.m_httpProxyPort &&
                   socket.m_httpProxyHostname.equalsIgnoreCaseUtf8(target.host.c_str());
  return bool(m_connection);
}

// What a script has left unread of the last answer.
bool ClsRest::dropUnreadAnswer(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "dropUnreadAnswer");
  constexpr uint64_t kWorthReading = 1 << 20;  // a new connection costs less than more of it
  class Nowhere : public _qxOutput {
    bool _writeBytes(const void* /*bytes*/, uint32_t n, _qxIoParams& /*io*/, LogBase& /*log*/) override {
      return (m_taken += n) <= kWorthReading;
    }
    uint64_t m_taken = 0;
  } nowhere;
  RestAnswer answer(m_connection, m_idleTimeout);
  if (m_step == Step::HeaderToCome && !readFinalHeader(answer, sp, log)) return false;
  if (m_step == Step::Ready) return true;
  if (getResponseContentLength() > kWorthReading) return false;
  return readBodyTo(answer, {nullptr, &nowhere, 0}, sp, log);
}

bool ClsRest::checkEstablishConnection(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "checkEstablishConnection");
  if (m_debugMode) {
    log.LogInfo("In REST debug mode.  No need to actually connect to a server...");
    return true;
  }
  if (m_connection) {
    const bool inStep = m_step == Step::Ready || (m_step != Step::Upgraded && m_connection->isConnected(true, log) &&
                                                  dropUnreadAnswer(sp, log) && m_connection);
    if (inStep && !m_ends && m_connection->isAtRest(log)) {
      log.LogInfo("The connection already exists, as far as we know..");
      sp.clearResults();
      return true;
    }
    dropConnection(log);
    sp.clearResults();
  }
  if (!m_autoReconnect) {
    log.LogError("There is no connection: call Connect first.");
    return refuse("Auto reconnect is not turned on.", log);
  }
  if (!m_lentSocket) {
    if (log.m_verboseLogging) log.LogDataX("reconnectingTo", m_host);
    return openConnection(true, sp, log);
  }
  // To the same server, wherever the socket was connected meanwhile, and never less safe than before.
  const Ref<ClsSocket> socket = m_lentSocket;
  XString host(m_host.getUtf8());
  if (log.m_verboseLogging) log.LogDataX("reconnectingTo", host);
  const bool connected = socket->clsSocketConnect(host, m_port, m_tls, m_idleTimeout, sp, log);
  m_connectFailReason = connected ? 0 : uint32_t(socket->get_ConnectFailReason());
  return connected && takeFromSocket(*socket);
}

// While a large body is on its way, the server may refuse it, or wait for us to take its answer.
bool ClsRest::send(string_view bytes, RestAnswer& early, SocketParams& sp, LogBase& log) {
  if (m_debugMode) return m_debugRequest.append(bytes);
  const Ref<Socket2> connection = m_connection;
  if (!connection) return refuse("No REST connection.", log);
  constexpr size_t kPiece = 1 << 18;
  constexpr uint32_t kStep = 65536;
  const MaxWait maxWait = m_idleTimeout.atLeast(MaxWait::ms(3000));
  const bool atOnce = !connection->isSshTunnel();
  for (bool isSent = bytes.empty(); !isSent;) {
    if (m_sentSome && connection->pollDataAvailable(sp, log)) {
      const bool received = early.reader.receiveEarly(sp, log);
      m_ends = early.reader.earlyStatus() >= 300;
      if (m_ends) return refuse("The server has answered before it got the whole request.", log);
      if (!received) return false;
    }
    uint32_t sent = 0;
    const auto size = uint32_t(std::min(bytes.size(), kPiece));
    const bool ok = connection->sendBytes2(bytes.data(), size, kStep, atOnce, maxWait, sent, sp, log);
    bytes.remove_prefix(sent);
    m_sentSome = m_sentSome || sent > 0;
    isSent = ok && bytes.empty();
    if (ok) continue;
    if (!sp.m_sendWouldBlock) return false;
    SocketWait wait{connection->getSocketHandle(), true, true};
    sp.clearResults();
    if (waitForSockets(&wait, 1, maxWait, sp, log) != WaitResult::Ready) return false;
  }
  return true;
}

bool ClsRest::isConnectedTo(const Origin& server) {
  const CritSecExitor lock(this);
  return m_connection && sameNoCase(m_host.view(), server.host) && int32_t(m_port) == server.port &&
         m_tls == server.tls;
}

Ref<Socket2> ClsRest::getConnectionForWebSocket() {
  const CritSecExitor lock(this);
  return m_connection || !m_lentSocket ? m_connection : m_lentSocket->getSocket2();
}

// ---- Amazon ----

// The name of a bucket may hold anything, also that of a region or a service.
static string_view withoutBucket(string_view host) {
  for (size_t dot = host.rfind('.'); dot != host.npos && dot > 0; dot = host.rfind('.', dot - 1)) {
    const string_view rest = host.substr(dot + 1);
    if (rest.starts_with("s3.") || rest.starts_with("s3-")) return rest;
  }
  return host;
}

static bool isInRegion(string_view host, string_view region) {
  const std::string label = std::string(region) + ".";
  return host.starts_with(label) || host.starts_with("s3-" + label) || host.find("." + label) != host.npos;
}

// Settings that don't fit the host would only make signatures that the service refuses.
void ClsRest::checkAwsHost(LogBase& log) {
  if (!m_login.aws) return;
  m_login.aws->beginToFollowHost();
  if (!m_host.containsSubstringNoCaseUtf8("amazonaws.com")) return;
  StringBuffer host(trimmedView(m_host.view()));
  host.toLowerCase();
  const auto correct = [&](const char* what, const char* error, const char* correction, string_view found, auto get,
                           auto put) {
    XString set;
    (m_login.aws.get()->*get)(set);
    set.trim2();
    set.toLowerCase();
    if (set.view() == found || (set.isEmpty() && found == "us-east-1")) return;
    log.LogError(error);
    log.LogDataX(what, set);
    log.LogDataSb("domain", host);
    log.LogError(correction);
    XString value;
    value.setFromUtf8N(found.data(), found.size());
    (m_login.aws.get()->*put)(value);
  };
  const string_view service = withoutBucket(host.view());
  if (!host.containsSubstring("dualstack")) {
    const LogContextExitor context(log, "validateAwsRegionConsistency");
    static constexpr string_view kRegions[] = {"us-east-1",      "us-east-2",      "us-west-1",      "us-west-2",
                                               "ap-northeast-1", "ap-northeast-2", "ap-northeast-3", "ap-south-1",
                                               "ap-southeast-1", "ap-southeast-2", "ca-central-1",   "eu-central-1",
                                               "eu-west-1",      "eu-west-2",      "eu-west-3",      "eu-north-1",
                                               "sa-east-1",      "us-gov-west-1",  "cn-north-1",     "cn-northwest-1"};
    for (const string_view region : kRegions) {
      if (!isInRegion(service, region)) continue;
      correct("AwsAuth.Region", "Inconsistency between AwsAuth.Region and region in domain.",
              "Auto-correcting AwsAuth.Region to match domain.", region, &ClsAuthAws::get_Region,
              &ClsAuthAws::correctRegion);
      break;
    }
  }
  const LogContextExitor context(log, "validateAwsServiceConsistency");
  if (service.starts_with("email.")) return m_login.aws->correctServiceName(XString("ses"));
  static constexpr string_view kServices[] = {"apigateway.",
                                              "autoscaling.",
                                              "appstream.",
                                              "appstream2.",
                                              "athena.",
                                              "awis.",
                                              "batch.",
                                              "acm.",
                                              "clouddirectory.",
                                              "cloudformation.",
                                              "cloudhsmv2.",
                                              "cloudhsm.",
                                              "cloudsearch.",
                                              "cloudtrail.",
                                              "monitoring.",
                                              "events.",
                                              "logs.",
                                              "codebuild.",
                                              "codecommit.",
                                              "codedeploy.",
                                              "codepipeline.",
                                              "codestar.",
                                              "cognito-identity.",
                                              "cognito-sync.",
                                              "cognito.",
                                              "config.",
                                              "datapipeline.",
                                              "dms.",
                                              "devicefarm.",
                                              "directconnect.",
                                              "ds.",
                                              "dynamodb.",
                                              "streams.",
                                              "ecr.",
                                              "ecs.",
                                              "ssm.",
                                              "elasticbeanstalk-health.",
                                              "elasticbeanstalk.",
                                              "ec2.",
                                              "elasticfilesystem.",
                                              "elasticloadbalancing.",
                                              "elasticcloudbalancing.",
                                              "elastictranscoder.",
                                              "elasticcache.",
                                              "es.",
                                              "elasticmaproduce.",
                                              "gamelift.",
                                              "glacier.",
                                              "glue.",
                                              "greengrass.",
                                              "health.",
                                              "iam.",
                                              "importexport.",
                                              "inspector.",
                                              "iot.",
                                              "kms.",
                                              "kinesisanalytics.",
                                              "firehose.",
                                              "kinesis.",
                                              "lambda.",
                                              "lightsail.",
                                              "machinelearning.",
                                              "mturk.",
                                              "mgh.",
                                              "mobilityanalytics.",
                                              "opsworks-cm.",
                                              "opsworks.",
                                              "pinpoint.",
                                              "polly.",
                                              "quicksight.",
                                              "redshift.",
                                              "rekognition.",
                                              "rds.",
                                              "route53.",
                                              "route53domains.",
                                              "sts.",
                                              "servicecatalog.",
                                              "sns.",
                                              "sqs.",
                                              "s3.",
                                              "swf.",
                                              "sdb.",
                                              "snowball.",
                                              "states.",
                                              "storagegateway.",
                                              "support.",
                                              "waf.",
                                              "workdocs.",
                                              "workspaces.",
                                              "xray."};
  for (const string_view name : kServices) {
    if (!service.starts_with(name)) continue;
    correct("AwsAuth.ServiceName", "AwsAuth.ServiceName does not match the service sub-domain of the AWS host.",
            "Auto-correcting AwsAuth.ServiceName to match domain.", name.substr(0, name.size() - 1),
            &ClsAuthAws::get_ServiceName, &ClsAuthAws::correctServiceName);
    break;
  }
}

}  // namespace tolvane
