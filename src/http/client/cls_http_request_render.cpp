// What HttpRequest would send, without a server.
#include "core/log/refuse.h"
#include "http/client/http_control.h"
#include "http/client/request_head.h"
#include "http/message/cls_http_request.h"
#include "io/output.h"
#include "net/connection/cls_tcp.h"

namespace tolvane {

bool ClsHttpRequest::generateHead(_qxHttpRequest& request, RequestHead& head, LogBase& log) {
  HttpControl options;
  return generateRequestHeader(request, {.host = "DOMAIN"}, false, {}, options, _clsHttpProxyClient(), head, nullptr,
                               log);
}

bool ClsHttpRequest::GenerateRequestText(XString& out) {
  MethodFrame frame(*this, "GenerateRequestText");
  _qxHttpRequest request(m_request);
  RequestHead head;
  if (!generateHead(request, head, frame.log)) return false;
  DataBuffer body;
  OutputDataBuffer output(body);
  _qxIoParams io;
  if (!request.m_data.writeBody(output, io, frame.log)) return false;
  body.replaceChar(0, ' ');
  out.setFromSbUtf8(head.startLine);
  return frame.done(out.appendSbUtf8(head.fields) &&
                    out.appendFromCharsetDb(body, request.m_charset.empty() ? "utf-8" : request.m_charset.c_str()));
}

bool ClsHttpRequest::GenerateRequestFile(const XString& path) {
  MethodFrame frame(*this, "GenerateRequestFile");
  _qxHttpRequest request(m_request);
  RequestHead head;
  if (!generateHead(request, head, frame.log)) return false;
  OutputFile file;
  uint32_t error = 0;
  _qxIoParams io;
  return frame.done(file.open(path.getUtf8(), OutputFile::kReplace, error, frame.log) &&
                    file.writeSb(head.startLine, io, frame.log) && file.writeSb(head.fields, io, frame.log) &&
                    request.m_data.writeBody(file, io, frame.log) && file.finish(frame.log));
}

}  // namespace tolvane
