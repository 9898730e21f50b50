// Requests with a body, and GetHead.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/json/cls_json_object.h"
#include "http/client/cls_http_frame.h"
#include "http/client/cls_http_response.h"
#include "http/client/http_body_text.h"
#include "http/client/http_client.h"
#include "http/message/cls_http_request.h"
#include "io/file_sys.h"

namespace tolvane {

using std::string_view;

// ---- The way of a whole request ----

void ClsHttp::finalizeRequestHeader(_qxHttpRequest& request, LogBase& log) {
  const LogContextExitor context(log, "finalizeRequestHeader");
  const MimeHeader& own = m_control.m_defaultHeaders;
  for (int i = 0; i < own.getNumFields(); ++i)
    request.addHeader(own.fieldAt(i)->name().view(), own.fieldAt(i)->value().view(), true, log);
  if (!request.fields().hasField("Accept-Encoding"))
    request.addHeader("Accept-Encoding", m_control.m_allowGzip ? "gzip" : "", true, log);
}

bool ClsHttp::fullRequest(const UrlObject& server, const _qxHttpRequest& request, HttpResult& result, DataBuffer& out,
                          SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fullRequest");
  out.clear();
  if (log.m_verboseLogging) {
    request.logRequest(log);
    m_control.logOptions(log);
  }
  const bool ok = HttpClient(*this, result, sp, log).synchronousRequest(server, request, out);
  if (ok && sp.m_monitor) sp.m_monitor->consumeRemaining(log);
  if (&result != &m_lastResult) m_lastResult.copyFrom(result);
  return ok;
}

ClsHttpResponse* ClsHttp::sendAndCreateResponse(const UrlObject& url, const _qxHttpRequest& request, SocketParams& sp,
                                                LogBase& log) {
  auto response = Ref<ClsHttpResponse>::adopt(ClsHttpResponse::createNew());
  DataBuffer body;
  if (!fullRequest(url, request, response->result(), body, sp, log)) return nullptr;
  response->takeBody(body);
  setDomain(*response, url.m_host.view());
  return response.release();
}

// ---- Bytes ----

bool ClsHttp::binaryRequest(const BodyRequest& request, const DataBuffer& body, HttpResult& result, DataBuffer& out,
                            SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "binaryRequest");
  UrlObject url;
  _qxHttpRequest whole;
  out.clear();
  if (!loadUrl(request.url, url, log) ||
      !whole.buildBinaryRequest(request.verb, url, request.filePath, body,
                                {request.contentType, request.md5, request.gzip}, log))
    return false;
  finalizeRequestHeader(whole, log);
  return fullRequest(url, whole, result, out, sp, log) && isStatusBelow400(result, log);
}

bool ClsHttp::binaryRequestX(const BodyRequest& request, const DataBuffer& body, XString& out, SocketParams& sp,
                             LogBase& log) {
  const LogContextExitor context(log, "binaryRequestX");
  out.clear();
  DataBuffer answer;
  const bool ok = binaryRequest(request, body, m_lastResult, answer, sp, log);
  XString text;
  takeBodyText(answer, text, log);
  if (keepsBodyOf(text.getSizeUtf8())) setLastBody(text);
  return ok && out.copyFromX(text);
}

bool ClsHttp::PostBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                         XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "PostBinary", events, HttpFrame::byBodySize(body.getSize()));
  return frame.done(frame.begun() &&
                    binaryRequestX({"POST", url, contentType.view(), md5, gzip}, body, out, frame.sp, frame.log));
}

bool ClsHttp::PutBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                        XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "PutBinary", events, HttpFrame::OfRequest);
  logMasked(frame.log, "url", url.view());
  return frame.done(frame.begun() &&
                    binaryRequestX({"PUT", url, contentType.view(), md5, gzip}, body, out, frame.sp, frame.log));
}

ClsHttpResponse* ClsHttp::sendBody(HttpFrame& frame, const BodyRequest& request, const DataBuffer& body) {
  auto response = Ref<ClsHttpResponse>::adopt(ClsHttpResponse::createNew());
  DataBuffer answer;
  const bool ok = frame.begun() && binaryRequest(request, body, response->result(), answer, frame.sp, frame.log);
  if (!ok && hasBrokenOff(response->result())) {
    response->result().clearResponse();
    answer.clear();
  }
  frame.done(ok);
  UrlObject url;
  url.crackUrl(trimmedView(request.url.view()));
  setDomain(*response, url.m_host.view());
  response->takeBody(answer);
  return response.release();
}

static HttpFrame::Progress progressOf(string_view verb, size_t bodySize) {
  return sameNoCase(trimmedView(verb), "PUT") ? HttpFrame::OfRequest : HttpFrame::byBodySize(bodySize);
}

ClsHttpResponse* ClsHttp::PBinary(const XString& verb, const XString& url, const DataBuffer& body,
                                  const XString& contentType, bool md5, bool gzip, ProgressEvent* events) {
  HttpFrame frame(*this, "PBinary", events, progressOf(verb.view(), body.getSize()));
  return sendBody(frame, {verb.view(), url, contentType.view(), md5, gzip}, body);
}

ClsHttpResponse* ClsHttp::PBinaryBd(const XString& verb, const XString& url, ClsBinData* body,
                                    const XString& contentType, bool md5, bool gzip, ProgressEvent* events) {
  DataBuffer bytes;
  if (!checkMagic(body) || !body->GetBinary(bytes)) return nullptr;
  HttpFrame frame(*this, "PBinaryBd", events, progressOf(verb.view(), bytes.getSize()));
  return sendBody(frame, {verb.view(), url, contentType.view(), md5, gzip}, bytes);
}

// ---- Texts ----

ClsHttpResponse* ClsHttp::sendText(const char* method, const BodyRequest& request, const XString& text,
                                   const XString& charset, ProgressEvent* events) {
  HttpFrame frame(*this, method, events, progressOf(request.verb, text.getSizeUtf8()));
  DataBuffer body;
  if (!text.getConvertedMaybePreamble(charset.getUtf8(), false, body)) {
    refuse("The text cannot be written in this charset.", "charset", charset, frame.log);
    frame.done(false);
    return ClsHttpResponse::createNew();  // with the status 0, as when nobody answers
  }
  return sendBody(frame, request, body);
}

ClsHttpResponse* ClsHttp::PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                                const XString& contentType, bool md5, bool gzip, ProgressEvent* events) {
  return sendText("PText", {verb.view(), url, contentType.view(), md5, gzip}, text, charset, events);
}

ClsHttpResponse* ClsHttp::PTextSb(const XString& verb, const XString& url, ClsStringBuilder* text,
                                  const XString& charset, const XString& contentType, bool md5, bool gzip,
                                  ProgressEvent* events) {
  XString copy;
  if (!checkMagic(text) || !text->GetAsString(copy)) return nullptr;
  return sendText("PTextSb", {verb.view(), url, contentType.view(), md5, gzip}, copy, charset, events);
}

bool ClsHttp::textRequest(const BodyRequest& request, const XString& text, const XString& charset, XString& out,
                          SocketParams& sp, LogBase& log) {
  out.clear();
  UrlObject url;
  _qxHttpRequest whole;
  DataBuffer answer;
  if (!loadUrl(request.url, url, log) ||
      !whole.buildTextRequest(request.verb, url, text, charset, {request.contentType, request.md5, request.gzip}, log))
    return false;
  finalizeRequestHeader(whole, log);
  const bool ok = fullRequest(url, whole, m_lastResult, answer, sp, log);
  keepResponseBody(m_lastResult, answer);
  if (!ok || !isStatusBelow400(m_lastResult, log)) return false;
  takeBodyText(answer, out, log);
  return true;
}

bool ClsHttp::PutText(const XString& url, const XString& text, const XString& charset, const XString& contentType,
                      bool md5, bool gzip, XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "PutText", events, HttpFrame::OfRequest);
  logMasked(frame.log, "url", url.view());
  frame.log.LogDataX("charset", charset);
  frame.log.LogDataX("contentType", contentType);
  frame.log.LogDataBool("bMd5", md5);
  frame.log.LogDataBool("bGzip", gzip);
  return frame.done(frame.begun() &&
                    textRequest({"PUT", url, contentType.view(), md5, gzip}, text, charset, out, frame.sp, frame.log));
}

bool ClsHttp::xmlRpc(HttpFrame& frame, string_view verb, const XString& url, const XString& xml, XString& out) {
  logMasked(frame.log, "url", url.view());
  StringBuffer encoding;
  DataBuffer::getXmlEncoding(xml.getUtf8(), encoding);
  XString charset;
  charset.setFromUtf8(encoding.isEmpty() ? "utf-8" : encoding.getString());
  return frame.done(frame.begun() && textRequest({verb, url, "text/xml"}, xml, charset, out, frame.sp, frame.log));
}

bool ClsHttp::XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "XmlRpcPost", events, HttpFrame::byBodySize(xml.getSizeUtf8()));
  return xmlRpc(frame, "POST", url, xml, out);
}

bool ClsHttp::XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* events) {
  HttpFrame frame(*this, "XmlRpcPut", events, HttpFrame::OfRequest);
  return xmlRpc(frame, "PUT", url, xml, out);
}

// ---- Documents ----

ClsHttpResponse* ClsHttp::postDocument(const XString& url, _qxHttpRequest& request, DataBuffer& body, SocketParams& sp,
                                       LogBase& log) {
  logMasked(log, "url", url.view());
  log.LogDataX("HttpLogin", m_control.m_login);
  UrlObject parts;
  if (!loadUrl(url, parts, log)) return nullptr;
  request.setVerb("POST");
  request.setPathOf(parts);
  request.m_data.setBody(body);
  finalizeRequestHeader(request, log);
  return sendAndCreateResponse(parts, request, sp, log);
}

ClsHttpResponse* ClsHttp::postBody(const XString& url, const XString& body, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "postBody");
  _qxHttpRequest request;
  DataBuffer bytes;
  bytes.append(body.view());
  m_control.m_progressOnResponse = HttpFrame::byBodySize(bytes.getSize());
  return postDocument(url, request, bytes, sp, log);
}

ClsHttpResponse* ClsHttp::PostJson(const XString& url, const XString& json, ProgressEvent* events) {
  XString type;
  type.setFromUtf8("application/json");
  return PostJson2(url, type, json, events);
}

ClsHttpResponse* ClsHttp::PostJson2(const XString& url, const XString& contentType, const XString& json,
                                    ProgressEvent* events) {
  HttpFrame frame(*this, "PostJson", events, HttpFrame::byBodySize(json.getSizeUtf8()));
  if (!frame.begun()) return nullptr;
  frame.log.LogDataX("contentType", contentType);
  frame.log.LogDataUint32("jsonUtf8Size", json.getSizeUtf8());
  _qxHttpRequest request;
  request.addHeader("Accept", contentType.view(), true, frame.log);
  request.addHeader("Content-Encoding", "identity", true, frame.log);
  request.m_contentType = contentType.view();
  DataBuffer body;
  body.append(json.view());
  return frame.done(postDocument(url, request, body, frame.sp, frame.log));
}

ClsHttpResponse* ClsHttp::PostJson3(const XString& url, const XString& contentType, ClsJsonObject* json,
                                    ProgressEvent* events) {
  XString text;
  if (!checkMagic(json) || !json->Emit(text)) return nullptr;
  return PostJson2(url, contentType, text, events);
}

ClsHttpResponse* ClsHttp::PostXml(const XString& url, const XString& xml, const XString& charset,
                                  ProgressEvent* events) {
  HttpFrame frame(*this, "PostXml", events, HttpFrame::byBodySize(xml.getSizeUtf8()));
  if (!frame.begun()) return nullptr;
  frame.log.LogDataX("charset", charset);
  _qxHttpRequest request;
  request.m_contentType = "text/xml";
  StringBuffer declared;
  DataBuffer::getXmlEncoding(xml.getUtf8(), declared);
  const std::string used(charset.isEmpty() ? "utf-8" : charset.view());
  if (!declared.isEmpty() && !sameNoCase(declared.view(), used))
    request.m_contentType += "; charset=" + used;  // which goes before the document's own word
  DataBuffer body;
  if (!xml.getConvertedMaybePreamble(charset.getUtf8(), false, body)) {
    refuse("The text cannot be written in this charset.", frame.log);
    return nullptr;
  }
  return frame.done(postDocument(url, request, body, frame.sp, frame.log));
}

// ---- Requests that a script has put together ----

// The fields of the object don't go along: the request has its own.
ClsHttpResponse* ClsHttp::postUrlEncodedUtf8(const XString& url, _qxHttpRequest& request, SocketParams& sp,
                                             LogBase& log) {
  const LogContextExitor context(log, "postUrlEncodedUtf8");
  logMasked(log, "url", url.view());
  request.logRequest(log);
  m_control.m_progressOnResponse = true;
  UrlObject parts;
  if (!loadUrl(url, parts, log)) return nullptr;
  request.setFromUrl(parts.m_url.view(), false);
  request.m_data.clearBody();  // the parameters are the body
  request.setVerb("POST");
  request.m_contentType = "application/x-www-form-urlencoded";
  return sendAndCreateResponse(parts, request, sp, log);
}

ClsHttpResponse* ClsHttp::PostUrlEncoded(const XString& url, ClsHttpRequest* request, ProgressEvent* events) {
  if (!checkMagic(request)) return nullptr;
  _qxHttpRequest copy = request->copyRequest();
  HttpFrame frame(*this, "PostUrlEncoded", events);
  if (!frame.begun()) return nullptr;
  ClsHttpResponse* const response = frame.done(postUrlEncodedUtf8(url, copy, frame.sp, frame.log));
  // What the request has become, the script sees, too. The parameters of the URL would be sent twice the next time.
  XString text;
  text.setFromUtf8(copy.getPath().c_str());
  request->put_Path(text);
  text.setFromUtf8(copy.getVerb().c_str());
  request->put_HttpVerb(text);
  text.setFromUtf8(copy.m_contentType.c_str());
  request->put_ContentType(text);
  return response;
}

static int64_t approxBodySize(const HttpRequestData& data) {
  LogNull quiet;
  int64_t size = 0;
  if (data.hasBodyFile()) data.getBodyFileSize(size, quiet);
  for (int i = 0; i < data.getNumParams(); ++i) {
    bool ok = false;
    const HttpRequestItem& item = *data.itemAt(i);
    if (item.m_isFile) size += std::max<int64_t>(FileSys::fileSizeUtf8_64(item.m_fileName.c_str(), &quiet, ok), 0);
  }
  return size + data.heapBytes();
}

ClsHttpResponse* ClsHttp::SynchronousRequest(const XString& domain, int32_t port, bool ssl, ClsHttpRequest* request,
                                             ProgressEvent* events) {
  if (!checkMagic(request)) return nullptr;
  std::string sourceUrl;
  const _qxHttpRequest copy = request->copyRequest(&sourceUrl);
  const int64_t size = approxBodySize(copy.m_data);
  const bool sends = sameNoCase(copy.getVerb(), "POST") || sameNoCase(copy.getVerb(), "PUT");
  HttpFrame frame(*this, "SynchronousRequest", events,
                  sends ? HttpFrame::byBodySize(size_t(size)) : HttpFrame::OfAnswer);
  if (!frame.begun()) return nullptr;
  LogBase& log = frame.log;
  UrlObject server, source;
  const string_view given = trimmedView(domain.view());
  if (findNoCase(given, "http://") != given.npos || findNoCase(given, "https://") != given.npos) {
    log.LogError(
        "The 1st argument to the SynchronousRequest method should contain just the domain, NOT the entire URL.");
    return nullptr;
  }
  server.crackUrl(given);  // it may hold a login
  server.m_host.setString(UrlObject::hostOf(given));
  server.m_port = port;
  server.m_ssl = ssl;
  if (LogNull quiet; source.loadUrl(sourceUrl, quiet)) server.takeLoginOf(source);
  log.LogDataSb("domain", server.m_host);
  log.LogDataLong("port", port);
  log.LogDataBool("ssl", ssl);
  if (!sourceUrl.empty()) logMasked(log, "originallySetFromUrl", sourceUrl);
  copy.logRequest(log);
  if (server.m_host.containsChar(':')) log.LogInfo("Assuming an ipv6 address because the domain contains a ':' char.");
  return frame.done(sendAndCreateResponse(server, copy, frame.sp, log));
}

ClsHttpResponse* ClsHttp::GetHead(const XString& url, ProgressEvent* events) {
  HttpFrame frame(*this, "GetHead", events);
  if (!frame.begun()) return nullptr;
  UrlObject parts;
  if (!loadUrl(url, parts, frame.log)) return nullptr;
  _qxHttpRequest request;
  request.setPathOf(parts);
  request.setVerb("HEAD");
  const MimeHeader& own = m_control.m_defaultHeaders;
  for (int i = 0; i < own.getNumFields(); ++i)
    request.addHeader(own.fieldAt(i)->name().view(), own.fieldAt(i)->value().view(), true, frame.log);
  for (const char* name : {"User-Agent", "Accept", "Accept-Language"}) request.removeHeader(name);
  request.m_contentType.clear();
  return frame.done(sendAndCreateResponse(parts, request, frame.sp, frame.log));
}

}  // namespace tolvane
