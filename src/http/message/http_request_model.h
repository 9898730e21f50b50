// One HTTP request without its server: verb, path, fields and body. client/request_head.h makes of it what is sent.
// Copies are cheap. One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>

#include "http/message/http_request_data.h"
#include "mail/mime/mime_header.h"

namespace tolvane {

class UrlObject;
class XString;

class _qxHttpRequest {
 public:
  _qxHttpRequest();
  _qxHttpRequest(const _qxHttpRequest& other);
  _qxHttpRequest& operator=(const _qxHttpRequest&) = delete;

  const std::string& getVerb() const { return m_verb; }
  void setVerb(std::string_view verb);  // as written; blanks alone mean GET
  const std::string& getPath() const { return m_path; }
  void setPath(std::string_view path);  // gets a "/" in front when it has none
  // Path and query of a URL. The query goes out as it stands there, where a "+" may be a blank.
  void setPathOf(const UrlObject& url);
  std::string sentPath() const;  // as it is written into the request
  // Path and query of a URL: the query becomes parameters, behind those that are there or in their place.
  void setFromUrl(std::string_view url, bool clearParams);

  // The fields Host, Content-Type and Content-Length are no part of the list: the first two are kept apart, the last
  // one is always computed.
  void addHeader(std::string_view name, std::string_view value, bool keepEmpty, LogBase& log);
  bool getHeaderField(std::string_view name, StringBuffer& out) const;  // replaces; false when absent or empty
  void removeHeader(std::string_view name) { m_fields.removeField(name, true); }
  void setEntireHeader(std::string_view text, LogBase& log);
  const MimeHeader& fields() const { return m_fields; }
  MimeHeader& fieldsToSign() { return m_fields; }

  // Blanks and line ends are taken out of the name.
  void addParam(std::string_view name, std::string_view value) { m_data.addParam(withoutBlanks(name), value); }
  void removeParam(std::string_view name) { m_data.removeParam(withoutBlanks(name)); }

  // Make a request for a URL out of a text or bytes, which are sent as the body, or out of a file, when it has a path.
  struct BodyOptions {
    std::string_view contentType;
    bool md5 = false;  // adds a Content-MD5 field
    bool gzip = false;
  };
  bool buildBinaryRequest(std::string_view verb, const UrlObject& url, std::string_view filePath,
                          const DataBuffer& body, const BodyOptions& options, LogBase& log);
  bool buildTextRequest(std::string_view verb, const UrlObject& url, const XString& text, const XString& charset,
                        const BodyOptions& options, LogBase& log);

  // The one place that decides what is sent as the body. Parameters that are no part of it go into the URL.
  BodyKind bodyKind() const;
  bool hasFormBody() const;  // parameters, as a form of a page sends them
  // The Content-Type line of a request with a body, or nothing; and the boundary of its parts, new unless it was
  // chosen.
  void genContentTypeHdrLine(StringBuffer& line, std::string& boundary) const;
  void genHeaderSb(StringBuffer& out, LogBase& log) const;  // the fields, as scripts see them; appends
  void logRequest(LogBase& log) const;                      // with secrets masked

  std::string m_httpVersion = "1.1";
  std::string m_boundary;  // empty: each request gets a new one
  std::string m_charset = "utf-8";
  bool m_sendCharset = false;  // in the Content-Type field
  std::string m_contentType;
  std::string m_host;             // instead of the server's name
  bool m_isHostOfHeader = false;  // set by setEntireHeader
  HttpRequestData m_data;

 private:
  std::string sentContentType() const;
  static std::string withoutBlanks(std::string_view name);
  bool takeBody(DataBuffer& body, const BodyOptions& options, LogBase& log);

  std::string m_verb = "GET", m_path = "/";
  bool m_isPathOfUrl = false;
  MimeHeader m_fields;
};

}  // namespace tolvane
