// The parsed header of an HTTP response. Names of fields are compared in any letter case. Any thread may call
// everything here; each call holds a lock of the object's own.
#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "core/string/string_buffer.h"
#include "mail/mime/mime_header.h"

namespace tolvane {

class LogBase;
class _qxCookieJar;

class HttpResponseHeader {
 public:
  HttpResponseHeader() { m_fields.m_control.m_plainValues = true; }

  // From the status line to the empty line; line ends may lack their CR. False when it is no response header, or when
  // its Content-Length is not one number: nobody could tell then where the body ends.
  bool parseHeader(std::string_view text, LogBase& log);
  // A header that was kept without its status line, or with it: the status is 200 in any case.
  bool setFromHeaderFields(std::string_view text, LogBase& log);
  void copyFrom(const HttpResponseHeader& other);  // another one
  void clear();

  int32_t getStatusCode() const;                // 0 without a response
  void getStatusLine(StringBuffer& out) const;  // these two append
  void getStatusText(StringBuffer& out) const;
  bool hasContentLength() const;
  int64_t getContentLength() const;
  // Whether the server keeps the connection open behind this response.
  bool keepsConnection() const;

  int getNumFields() const;
  bool getFieldNameAt(int index, StringBuffer& out) const;  // what gives a text appends it
  bool getFieldValueAt(int index, StringBuffer& out) const;
  bool hasField(std::string_view name) const;
  bool getFieldValue(std::string_view name, StringBuffer& out) const;  // of the first one
  // A list may come in several fields, since servers on the way add their own. With commas between.
  std::string getFieldList(std::string_view name) const;
  // A parameter such as "charset" of Content-Type, without quotes; replaces what out holds.
  bool getFieldAttribute(std::string_view name, std::string_view attribute, StringBuffer& out) const;
  void getCharset(StringBuffer& out) const { getFieldAttribute("Content-Type", "charset", out); }  // or empty
  bool hasFieldWithValue(std::string_view name, std::string_view value) const;                     // in any letter case
  bool hasFieldMatching(std::string_view name, const char* pattern) const;

  // Who signs a text of the header needs it as the server has sent it, and not as it is shown.
  void restoreBytes(std::string& text) const;

  // These append lines that end in CR LF, without an empty one at the end.
  void getHeaderText(StringBuffer& out) const;
  void getFieldsText(StringBuffer& out) const;

  // The cookies that the response sets, in their order. Those without a domain get the default one, or are left out
  // when there is none.
  void getCookies(_qxCookieJar& out, std::string_view defaultDomain, LogBase& log) const;
  // How to log in to the proxy that has sent this 407; false when it doesn't say.
  bool getProxyAuthMethod(StringBuffer& out) const;

 private:
  void reset();
  std::string listOf(std::string_view name) const;
  bool loadFields(std::string_view text, LogBase& log);
  void appendFields(StringBuffer& out) const;

  mutable std::mutex m_lock;
  std::string m_statusLine, m_statusText;
  int32_t m_statusCode = 0;
  int64_t m_contentLength = -1;  // -1: none was announced
  MimeHeader m_fields;
  bool m_isLatin1 = false;  // the bytes were no UTF-8
};

}  // namespace tolvane
