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

class ClsHttpResponse : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 10;
  ClsHttpResponse() { m_classCode = kClassCode; }
  static ClsHttpResponse* createNew() { return new ClsHttpResponse; }

  int32_t get_StatusCode() { return m_result.m_responseHeader.getStatusCode(); }  // 0: nobody has answered
  void get_StatusLine(XString& out);
  void get_StatusText(XString& out);
  void get_Domain(XString& out);  // the host that has answered
  void get_FinalRedirectUrl(XString& out);
  void get_DateStr(XString& out);  // now, when the server doesn't say

  // The body as bytes, and as a text by the charset that the header or the document itself names.
  void get_Body(DataBuffer& out);
  void get_BodyStr(XString& out);
  void get_BodyQP(XString& out);
  int32_t get_ContentLength();      // as announced; 2147483647 stands for more
  void get_Charset(XString& out);   // "us-ascii" when the header names none
  bool GetBodyBd(ClsBinData* out);  // these two replace
  bool GetBodySb(ClsStringBuilder* out);
  bool SaveBodyBinary(const XString& path);
  bool SaveBodyText(bool crlf, const XString& path);  // changes only the line ends

  // The header.
  void get_Header(XString& out);    // without the status line
  void get_FullMime(XString& out);  // with the body as a text
  int32_t get_NumHeaderFields() { return m_result.m_responseHeader.getNumFields(); }
  bool GetHeaderField(const XString& name, XString& out);
  bool GetHeaderFieldAttr(const XString& field, const XString& attribute, XString& out);
  bool GetHeaderName(int32_t index, XString& out);
  bool GetHeaderValue(int32_t index, XString& out);

  // The cookies that the response sets.
  int32_t get_NumCookies();
  bool GetCookieDomain(int32_t index, XString& out);
  bool GetCookieExpiresStr(int32_t index, XString& out);
  bool GetCookieName(int32_t index, XString& out);  // these two are false for an empty one
  bool GetCookiePath(int32_t index, XString& out);
  bool GetCookieValue(int32_t index, XString& out);

  bool UrlEncParamValue(const XString& encodedParams, const XString& name, XString& out);

  // ---- for engines, until a script has the object ----

  HttpResult& result() { return m_result; }
  void takeBody(DataBuffer& bytes);
  void setDomain(std::string_view host) { m_domain = host; }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  void getText(StringBuffer& out, LogBase& log);
  void appendHeader(StringBuffer& out, LogBase& log);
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
