#include "http/client/cls_upload.h"

#include <algorithm>

#include "core/call/light_frame.h"
#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "core/string/text_view.h"
#include "crypto/random/random.h"
#include "http/client/http_body_text.h"
#include "http/client/http_reader.h"
#include "http/message/header_line.h"
#include "http/message/response_header.h"
#include "http/message/url_object.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "net/connection/socket2.h"

namespace tolvane {

struct ClsUpload::Request {
  std::string boundary;
  StringBuffer head;
  HttpRequestData body;
  int64_t bodySize = 0;
  bool waitsForContinue = false;
};

// Sends in pieces of ChunkSize, and counts. The head waits for the first piece of the body, unless the server is asked
// to agree first.
class ClsUpload::Sink : public _qxOutput {
 public:
  Sink(ClsUpload& upload, Socket2& connection)
      : m_upload(upload), m_connection(connection), m_piece(upload.m_chunkSize), m_maxWait(upload.m_idleTimeout) {
    m_progressByBytes = true;
  }
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    auto& sp = static_cast<SocketParams&>(io);
    std::string_view rest(static_cast<const char*>(bytes), n);
    for (; !rest.empty(); rest.remove_prefix(std::min<size_t>(m_piece, rest.size()))) {
      const std::string_view piece = rest.substr(0, m_piece);
      if (!m_connection.sendBytesChecked(piece.data(), uint32_t(piece.size()), m_maxWait, sp, log)) return false;
      m_upload.m_numSent += piece.size();
    }
    return true;
  }

 private:
  ClsUpload& m_upload;
  Socket2& m_connection;
  const uint32_t m_piece;
  const MaxWait m_maxWait;
};

ClsUpload::ClsUpload() = default;
ClsUpload::~ClsUpload() = default;

// ---- Settings ----

void ClsUpload::put_Hostname(const XString& host) {
  write(m_hostname, XString(UrlObject::hostOf(host.view()).c_str()));
}

void ClsUpload::put_ChunkSize(int32_t bytes) {
  write(m_chunkSize, bytes < 1 ? 65535 : uint32_t(std::clamp(bytes, 300, 3000000)));
}

void ClsUpload::put_BandwidthThrottleUp(int32_t bytesPerSecond) {
  const CritSecExitor lock(this);
  _clsTls::put_BandwidthThrottleUp(bytesPerSecond);
  if (m_connection) m_connection->setBandwidthThrottleUp(m_bandwidthThrottleUp);
}

void ClsUpload::AddParam(const XString& name, const XString& value) {
  const LightFrame frame(*this, "AddParam");
  m_params.emplace_back(name.view(), value.view());
  m_paramBytes += int64_t(value.getSizeUtf8());
}

void ClsUpload::AddFileReference(const XString& name, const XString& path) {
  const LightFrame frame(*this, "AddFileReference");
  frame.log.LogDataX("name", name);
  frame.log.LogDataX("path", path);
  m_files.emplace_back(name.view(), path.view());
}

void ClsUpload::AddCustomHeader(const XString& name, const XString& value) {
  const CritSecExitor lock(this);
  if (sameNoCase(name.view(), "Content-Length")) return;
  if (sameNoCase(name.view(), "User-Agent")) {
    m_userAgent.copyFromX(value);
    return;
  }
  std::erase_if(m_customHeaders, [&](const auto& header) { return sameNoCase(header.first, name.view()); });
  if (!value.isEmpty()) m_customHeaders.emplace_back(name.view(), value.view());
}

void ClsUpload::ClearParams() {
  const CritSecExitor lock(this);
  m_params.clear();
  m_paramBytes = 0;
}

void ClsUpload::ClearFileReferences() {
  const CritSecExitor lock(this);
  m_files.clear();
}

int32_t ClsUpload::get_PercentUploaded() const {
  const uint64_t total = m_totalSize;
  return total ? int32_t(double(m_numSent) * 100 / double(total)) : 0;
}

void ClsUpload::get_ResponseBody(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.append(m_responseBody.view());
}

// ---- The request ----

static void appendLogin(const char* name, const XString& login, const XString& password, StringBuffer& out) {
  if (login.isEmpty()) return;
  StringBuffer value;
  getBasicLogin(login.view(), password.view(), value);
  appendHeaderLine(name, value.view(), out);
}

void ClsUpload::buildHead(Request& request, LogBase& log) const {
  StringBuffer& head = request.head;
  head.setSecureFlag(true);
  const std::string host = hostFieldValue(m_hostname.view(), uint32_t(m_port), m_ssl);
  const auto isHost = [](const auto& header) { return sameNoCase(header.first, "Host"); };
  // With TLS the proxy only opens the way, and the request is for the server.
  appendRequestLine("POST", m_proxyHost.isEmpty() || m_ssl ? "" : "http://" + host, m_path.view(), "1.1", head);
  if (std::ranges::none_of(m_customHeaders, isHost)) appendHeaderLine("Host", host, head);
  appendHeaderLine("User-Agent",
                   m_userAgent.isEmpty() ? "TolvaneUpload/3.0 (https://tolvane.example/)" : m_userAgent.view(), head);
  appendHeaderLine("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8", head);
  appendHeaderLine("Connection", "keep-alive", head);
  if (m_expect100Continue) appendHeaderLine("Expect", "100-continue", head);
  appendLogin("Authorization", m_login, m_password, head);
  // With TLS the proxy only opens the way, and gets its login there. The server must not see it.
  if (!m_proxyHost.isEmpty() && !m_ssl) appendLogin("Proxy-Authorization", m_proxyLogin, m_proxyPassword, head);
  request.waitsForContinue = m_expect100Continue;
  for (const auto& [name, value] : m_customHeaders) {
    const bool isExpect = sameNoCase(name, "Expect");
    if ((isExpect && m_expect100Continue) || (!m_login.isEmpty() && sameNoCase(name, "Authorization"))) continue;
    if (!appendHeaderLine(name, value, head)) log.LogData("notAHeaderName", name.c_str());
    request.waitsForContinue |= isExpect && findNoCase(value, "100-continue") != value.npos;
  }
  appendHeaderLine("Content-Type", "multipart/form-data; boundary=" + request.boundary, head);
  appendHeaderLine("Content-Length", std::to_string(request.bodySize), head);
  head.appendCRLF();
  if (log.m_verboseLogging) logMasked(log, "requestHeader", head.view());
}

bool ClsUpload::buildRequest(Request& request, LogBase& log) {
  m_responseStatus = 0;
  m_responseHeader.clear();
  m_responseBody.clearWithDeallocate();
  m_responseBytes = 0;

  uint8_t random[8];
  fillGlobalRandomBytes(sizeof random, random);
  request.boundary = "---------------------------";
  for (const uint8_t byte : random) {
    request.boundary += kHexUpper[byte >> 4];
    request.boundary += kHexUpper[byte & 15];
  }

  for (const auto& [name, value] : m_params) request.body.addParam(name, value);
  bool filesAreThere = true;
  for (const auto& [name, path] : m_files) {
    bool ok = false;
    FileSys::fileSizeUtf8_64(path.c_str(), &log, ok);
    if (!ok) {
      log.LogError("Failed to get file size information");
      log.LogData("path", path.c_str());
    }
    filesAreThere &= ok;
    HttpRequestItem item;
    item.m_name = name;
    item.m_fileName = path;
    item.m_isFile = true;
    request.body.addItem(std::move(item));
  }
  if (!filesAreThere) {
    XString folder;
    FileSys::getCurrentDir(folder);
    log.LogDataX("currentDir", folder);
    return false;
  }
  BodyKind kind = BodyKind::kFormData;
  if (request.body.getNumParams() == 0) {
    DataBuffer end;
    end.append("--" + request.boundary + "--\r\n");
    request.body.setBody(end);
    kind = BodyKind::kBytes;
  }
  if (!request.body.prepareBody(kind, {.charset = "utf-8", .boundary = request.boundary, .params = {}},
                                request.bodySize, log))
    return false;
  buildHead(request, log);
  m_totalSize = request.head.getSize() + uint64_t(request.bodySize);
  return true;
}

bool ClsUpload::UploadToMemory(DataBuffer& out) {
  MethodFrame frame(*this, "UploadToMemory");
  Request request;
  if (!buildRequest(request, frame.log)) return frame.done(false);
  OutputDataBuffer memory(out);
  _qxIoParams io(nullptr);
  return frame.done(memory.writeSb(request.head, io, frame.log) && request.body.writeBody(memory, io, frame.log));
}

// ---- The upload ----

bool ClsUpload::BlockingUpload(ProgressEvent* events) {
  CommandFrame frame(*this, "BlockingUpload", events);
  return frame.done(frame.begun() && uploadToServer(frame.sp, frame.log));
}

bool ClsUpload::BeginUpload() {
  MethodFrame frame(*this, "BeginUpload");
  m_inProgress = true;
  m_success = m_abortWanted = false;
  m_totalSize = m_numSent = 0;
  const Ref<ClsUpload> self(this);
  const auto work = [self] {
    CommandFrame call(*self, "AsyncUpload", nullptr);
    // AbortUpload may have come before the upload began.
    call.done(call.begun() && !self->m_abortWanted && self->uploadToServer(call.sp, call.log));
    self->m_inProgress = false;
  };
  const bool started = startThread(ThreadKind::Helper, work, [self] { self->AbortUpload(); });
  if (!started) m_inProgress = false;
  return frame.done(started || refuse("The system gives no thread.", frame.log));
}

void ClsUpload::AbortUpload() {
  if (!m_inProgress) return;
  m_abortWanted = true;
  endWaits();
}

bool ClsUpload::uploadToServer(SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "uploadToServer");
  m_inProgress = true;
  m_success = false;
  m_totalSize = m_numSent = 0;
  struct Ended {
    ClsUpload& upload;
    ~Ended() {
      upload.m_connection = {};
      upload.m_inProgress = false;
    }
  } const ended{*this};

  if (m_hostname.isEmpty()) return refuse("Hostname is empty", log);
  Request request;
  if (!buildRequest(request, log)) return false;
  if (sp.m_monitor) sp.m_monitor->progressReset(request.bodySize, log);

  // Through a proxy a TLS connection needs a way of its own; a plain request is the proxy's to pass on.
  const bool asksProxy = !m_proxyHost.isEmpty() && !m_ssl;
  m_httpProxyHostname.clear();
  if (m_ssl) m_httpProxyHostname.copyFromX(m_proxyHost);
  m_httpProxyPort = m_proxyPort;
  m_httpProxyUsername.copyFromX(m_proxyLogin);
  m_httpProxyPassword.copyFromX(m_proxyPassword);
  const std::string host((asksProxy ? m_proxyHost : m_hostname).view());
  const int32_t port = asksProxy ? m_proxyPort : m_port;
  log.LogDataBool("usingTls", m_ssl);
  log.LogInfo(m_proxyHost.isEmpty() ? "Connecting directly to HTTP server" : "Connecting to HTTP proxy server");
  log.LogData(asksProxy ? "proxyDomain" : "domain", host.c_str());
  log.LogDataLong(asksProxy ? "proxyPort" : "port", port);

  const Ref<Socket2> connection = m_connection = Socket2::createNew();
  if (!connection->socket2Connect(host, uint32_t(port), m_ssl, *this, m_idleTimeout, sp, log)) return false;
  const bool ok = sendAndReceive(*connection, request, sp, log);
  connection->sockCloseNoLog(true, true, MaxWait::ms(100), nullptr);
  m_success = ok;
  return ok;
}

bool ClsUpload::sendAndReceive(Socket2& connection, Request& request, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "uploadOnConnection");
  HttpReader reader(connection);
  reader.setMaxSilence(m_idleTimeout);
  Sink sink(*this, connection);
  if (!sink.writeSb(request.head, sp, log)) return refuse("Failed to write HTTP header to output", log);
  if (request.waitsForContinue) {
    log.LogInfo("Fetching the 100 Continue response...");
    if (connection.waitReadable(kPatienceForContinue, sp, log)) {
      if (!readAnswer(reader, true, sp, log)) return false;
    } else if (sp.m_aborted) {
      return refuse("Aborted by application", log);
    } else {
      sp.clearResults();
    }
  }
  log.LogDataLong("numFilesToUpload", int32_t(m_files.size()));
  const bool sent = request.body.writeBody(sink, sp, log);
  log.LogDataInt64("numBytesSent", int64_t(m_numSent));
  if (!sent) {
    if (sp.m_aborted) return refuse("Aborted by application", log);
    sp.logSocketResults("sendFileData", log);
    // Who refuses an upload says so and closes: then there is an answer to read.
    sp.clearResults();
    if (connection.pollDataAvailable(sp, log)) readAnswer(reader, false, sp, log);
    return refuse("Failed to send file data.", log);
  }
  log.LogInfo("Upload sent, fetching HTTP response...");
  return readAnswer(reader, false, sp, log);
}

// While the interim answer is expected, any other one ends the upload.
bool ClsUpload::readAnswer(HttpReader& reader, bool isInterimExpected, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, isInterimExpected ? "fetch100Continue" : "fetchHttpResponse");
  HttpResponseHeader header;
  StringBuffer text;
  reader.beginAnswer();
  do {
    if (!reader.readHeader(text, sp, log)) {
      sp.logSocketResults("readResponseHeader", log);
      if (!isInterimExpected) return refuse("Failed to receive until double-CRLF", log);
      return refuse("Failed to fetch 100 Continue response.", log);
    }
    if (!header.parseHeader(text.view(), log)) return refuse("Received unexpected HTTP response", log);
    if (isInterimExpected && header.getStatusCode() == 100) return true;
  } while (header.getStatusCode() / 100 == 1);
  if (log.m_verboseLogging) logMasked(log, "responseHeader", text.view());
  m_responseStatus = header.getStatusCode();
  m_responseHeader.setFromUtf8N(text.getString(), text.getSize());
  log.LogDataLong("responseStatusCode", m_responseStatus);

  DataBuffer body;
  constexpr uint64_t kMostBytes = uint64_t{1} << 31;
  const HttpBodyTarget target{.memory = &body, .output = nullptr, .limit = kMostBytes};
  const bool hasBody = m_responseStatus != 204 && m_responseStatus != 304;
  bool received = !hasBody                                                   ? true
                  : header.hasFieldMatching("Transfer-Encoding", "*chunked") ? reader.readChunked(target, sp, log)
                  : header.hasContentLength() ? reader.readCounted(uint64_t(header.getContentLength()), target, sp, log)
                                              : reader.readToEnd(target, sp, log);
  if (!received) sp.logSocketResults("readResponseBody", log);
  received = received && checkUngzipResponse(header, kMostBytes, body, nullptr, log);
  m_responseBody.takeData(body);
  m_responseBytes = m_responseBody.getSize();
  if (!received) return refuse("Failed to fetch response data.", log);
  if (isInterimExpected) return refuse("Server responded with a failed status for the Continue response.", log);
  return m_responseStatus / 100 == 2 || refuse("Failed because of the response status code.", log);
}

}  // namespace tolvane
