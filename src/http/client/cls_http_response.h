// The public class HttpResponse: what a server has answered. Http makes and fills it; after that nothing changes it,
// and any thread may call it.
#pragma once
#include <atomic>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "http/message/cookie.h"
#include "http/message/http_result.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;

/// What a web server has answered: status, header, cookies and body.
class ClsHttpResponse : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 10;
  ClsHttpResponse() { m_classCode = kClassCode; }
  static ClsHttpResponse* createNew() { return new ClsHttpResponse; }

  /// The status, such as 200 or 404; 0: nobody has answered.
  int32_t get_StatusCode() { return m_result.m_responseHeader.getStatusCode(); }
  bool isFailure() { return get_StatusCode() == 0; }  // for who has made the request: nobody has answered it
  /// The first line of the response, such as `HTTP/1.1 200 OK`.
  void get_StatusLine(XString& out);
  /// The words beside the status, such as `Not Found`.
  void get_StatusText(XString& out);
  /// The host that has answered.
  void get_Domain(XString& out);
  /// The URL that the last redirect led to; empty: there was none.
  void get_FinalRedirectUrl(XString& out);
  /// The date that the server gives, or now.
  void get_DateStr(XString& out);

  /// The body as bytes.
  void get_Body(DataBuffer& out);
  /// The body as text, by the charset that the header or the document itself names.
  void get_BodyStr(XString& out);
  /// The body in the encoding quoted-printable.
  void get_BodyQP(XString& out);
  /// The length of the body that the server has announced; 2147483647 stands for more.
  int32_t get_ContentLength();
  /// The charset that the header names, or `us-ascii`.
  void get_Charset(XString& out);
  /// Puts the body into a `BinData`, in place of what it holds.
  bool GetBodyBd(ClsBinData* out);
  /// Puts the text of the body into a `StringBuilder`, in place of what it holds.
  bool GetBodySb(ClsStringBuilder* out);
  /// Writes the body to a file as it came.
  bool SaveBodyBinary(const XString& path);
  /// Writes the body to a file with line ends of one kind: CR LF, or LF alone.
  bool SaveBodyText(bool crlf, const XString& path);

  // The header.
  /// The header fields, without the status line.
  void get_Header(XString& out);
  /// The header and the body as text.
  void get_FullMime(XString& out);
  /// The number of header fields.
  int32_t get_NumHeaderFields() { return m_result.m_responseHeader.getNumFields(); }
  /// The value of a header field.
  bool GetHeaderField(const XString& name, XString& out);
  /// An attribute in a header field, such as `charset` in `Content-Type`.
  bool GetHeaderFieldAttr(const XString& field, const XString& attribute, XString& out);
  /// The name of a header field by its index.
  bool GetHeaderName(int32_t index, XString& out);
  /// The value of a header field by its index.
  bool GetHeaderValue(int32_t index, XString& out);

  // The cookies that the response sets.
  /// The number of cookies that the response sets.
  int32_t get_NumCookies();
  /// The hosts that a cookie is for.
  bool GetCookieDomain(int32_t index, XString& out);
  /// When a cookie ends.
  bool GetCookieExpiresStr(int32_t index, XString& out);
  /// The name of a cookie by its index.
  bool GetCookieName(int32_t index, XString& out);
  /// The paths that a cookie is for.
  bool GetCookiePath(int32_t index, XString& out);
  /// The value of a cookie by its index.
  bool GetCookieValue(int32_t index, XString& out);

  /// The value of a parameter in a text such as `a=1&b=2`.
  bool UrlEncParamValue(const XString& encodedParams, const XString& name, XString& out);

  // ---- for engines, until a script has the object ----

  HttpResult& result() { return m_result; }
  void takeBody(DataBuffer& bytes);
  void setDomain(std::string_view host) { m_domain = host; }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  void getText(StringBuffer& out, LogBase& log);
  void appendHeader(StringBuffer& out);
  bool getOfCookie(int32_t index, std::string_view (*part)(const _qxCookie&), XString& out);
  const _qxCookieJar& cookies(LogBase& log);

  HttpResult m_result;  // has its own lock
  DataBuffer m_body;
  std::string m_domain;
  bool m_hasCookies = false;  // the next member is filled
  _qxCookieJar m_cookies;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
