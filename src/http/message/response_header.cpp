/*
 * Parses the header of an HTTP response into a status, a Content-Length and a list of fields, and
 * answers questions about them. parseHeader() and setFromHeaderFields() both reset the object,
 * treat the first line in their own way and leave the rest to loadFields(). The public methods
 * here take the lock; reset(), loadFields(), listOf() and appendFields() expect it to be held,
 * since the mutex is not recursive.
 */
#include "http/message/response_header.h"

#include <charconv>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/cookie.h"
#include "text/encoding_convert.h"
#include "text/unicode.h"

namespace tolvane {
namespace {

using std::string_view;
using Guard = std::lock_guard<std::mutex>;

string_view takeLine(string_view& text) {
  const size_t end = text.find('\n');
  string_view line = text.substr(0, end);
  // Without a line end the whole rest is the line, and the text becomes empty.
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// Behind the last line before the first empty one.
size_t endOfHeader(string_view text) {
  // In "A: 1\n\nbody" the first "\n" is at 4 and another follows it, so 5 is returned and the last
  // field keeps its line end.
  for (size_t end = text.find('\n'); end != text.npos; end = text.find('\n', end + 1)) {
    if (text.substr(end + 1, 1) == "\n" || text.substr(end + 1, 2) == "\r\n") return end + 1;
  }
  return text.size();
}

// Compares whole items, so "close" is found in "Upgrade, Close" but not in "closed". Behind the
// last item there is no comma; the two minima then keep the cuts within the list.
bool isListed(string_view list, string_view word) {
  while (!list.empty()) {
    const size_t comma = std::min(list.find(','), list.size());
    if (sameNoCase(trimmedView(list.substr(0, comma)), word)) return true;
    list.remove_prefix(std::min(comma + 1, list.size()));
  }
  return false;
}

}  // namespace

void HttpResponseHeader::reset() {
  m_statusLine.clear();
  m_statusText.clear();
  m_statusCode = 0;
  // loadFields() compares a Content-Length with this one, so an old number left here would
  // contradict the next response.
  m_contentLength = -1;
  m_fields.clear();
}

void HttpResponseHeader::copyFrom(const HttpResponseHeader& other) {
  // scoped_lock takes both locks without a deadlock, even when two threads copy between the same
  // two objects in opposite directions.
  const std::scoped_lock guard(m_lock, other.m_lock);
  m_statusLine = other.m_statusLine;
  m_statusText = other.m_statusText;
  m_statusCode = other.m_statusCode;
  m_contentLength = other.m_contentLength;
  m_fields.copyFrom(other.m_fields);
  m_isLatin1 = other.m_isLatin1;
}

void HttpResponseHeader::clear() {
  const Guard guard(m_lock);
  reset();
}

bool HttpResponseHeader::parseHeader(string_view text, LogBase& log) {
  const Guard guard(m_lock);
  reset();
  if (!text.starts_with("HTTP")) return false;
  const string_view line = takeLine(text);
  m_statusLine = line;
  const size_t blank = std::min(line.find(' '), line.size());
  // For "HTTP/1.1 404 Not Found" the number is read from "404 Not Found", end stands behind the
  // "404", and the text from the next blank on gives "Not Found".
  const string_view status = line.substr(std::min(line.find_first_not_of(" \t", blank), line.size()));
  const auto [end, error] = std::from_chars(status.data(), status.data() + status.size(), m_statusCode);
  if (error != std::errc() || m_statusCode < 0) return false;
  const size_t reason = status.find(' ', size_t(end - status.data()));
  m_statusText = trimmedView(status.substr(std::min(reason, status.size())));  // some servers send none
  return loadFields(text, log);
}

bool HttpResponseHeader::setFromHeaderFields(string_view text, LogBase& log) {
  const Guard guard(m_lock);
  reset();
  // The status line is dropped and not stored, so keepsConnection() treats such a header by the
  // rule for versions other than 1.0.
  if (text.starts_with("HTTP/")) takeLine(text);
  m_statusCode = 200;
  m_statusText = "200 OK";
  return loadFields(text, log);
}

bool HttpResponseHeader::loadFields(string_view text, LogBase& log) {
  while (!text.empty() && isTextSpace(text.front())) text.remove_prefix(1);
  // A CR alone ends no line here, or it could smuggle a field into a value that the server passes on.
  std::string lines(text.substr(0, endOfHeader(text)));
  for (size_t cr = lines.find('\r'); cr != lines.npos; cr = lines.find('\r', cr + 1)) {
    if (lines.compare(cr, 2, "\r\n") != 0) lines[cr] = ' ';
  }
  m_fields.loadMimeHeaderText(lines, log);
  // One sequence that is no UTF-8 marks the whole header; restoreBytes() and getCookies() go by
  // this flag.
  m_isLatin1 = !isValidUtf8(reinterpret_cast<const uint8_t*>(lines.data()), lines.size());
  for (int i = 0; i < m_fields.getNumFields(); ++i) {
    const MimeField& field = *m_fields.fieldAt(i);
    if (!field.nameEquals("Content-Length")) continue;
    const string_view digits = trimmedView(field.value().view());
    int64_t length = -1;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), length);
    // Several fields are accepted when they repeat one number. The whole value must be digits:
    // "12, 12" and "12x" stop too early, "-5" is read but fails the test of its first digit, and
    // an empty value fails in from_chars before digits[0] is looked at.
    if (error == std::errc() && end == digits.data() + digits.size() && isAsciiDigit(digits[0]) &&
        (m_contentLength < 0 || m_contentLength == length)) {
      m_contentLength = length;
      continue;
    }
    return refuse("The Content-Length of the response is not one number.", "contentLength", field.value(), log);
  }
  return true;
}

int32_t HttpResponseHeader::getStatusCode() const {
  const Guard guard(m_lock);
  return m_statusCode;
}

void HttpResponseHeader::getStatusLine(StringBuffer& out) const {
  const Guard guard(m_lock);
  out.append(m_statusLine);
}

void HttpResponseHeader::getStatusText(StringBuffer& out) const {
  const Guard guard(m_lock);
  out.append(m_statusText);
}

bool HttpResponseHeader::hasContentLength() const {
  const Guard guard(m_lock);
  return m_contentLength >= 0;
}

int64_t HttpResponseHeader::getContentLength() const {
  const Guard guard(m_lock);
  // A length that was not announced reads as 0 here; hasContentLength() tells it from an announced
  // 0.
  return std::max<int64_t>(m_contentLength, 0);
}

bool HttpResponseHeader::keepsConnection() const {
  const Guard guard(m_lock);
  std::string wish = listOf("Connection");
  // Proxy-Connection counts only when Connection is absent or empty. Under HTTP/1.0 the connection
  // stays open only with "keep-alive", otherwise unless "close" is listed.
  if (wish.empty()) wish = listOf("Proxy-Connection");
  return m_statusLine.starts_with("HTTP/1.0") ? isListed(wish, "keep-alive") : !isListed(wish, "close");
}

int HttpResponseHeader::getNumFields() const {
  const Guard guard(m_lock);
  return m_fields.getNumFields();
}

bool HttpResponseHeader::getFieldNameAt(int index, StringBuffer& out) const {
  const Guard guard(m_lock);
  return m_fields.getFieldNameAt(index, out);
}

bool HttpResponseHeader::getFieldValueAt(int index, StringBuffer& out) const {
  const Guard guard(m_lock);
  return m_fields.getFieldValueAt(index, out);
}

bool HttpResponseHeader::hasField(string_view name) const {
  const Guard guard(m_lock);
  return m_fields.hasField(name);
}

bool HttpResponseHeader::getFieldValue(string_view name, StringBuffer& out) const {
  const Guard guard(m_lock);
  return m_fields.getFieldValue(name, out);
}

std::string HttpResponseHeader::listOf(string_view name) const {
  std::string list;
  for (int i = 0; i < m_fields.getNumFields(); ++i) {
    const MimeField& field = *m_fields.fieldAt(i);
    // Two fields "a" and "b, c" give "a,b, c"; an absent field gives an empty text.
    if (field.nameEquals(name)) list.append(list.empty() ? "" : ",").append(field.value().view());
  }
  return list;
}

std::string HttpResponseHeader::getFieldList(string_view name) const {
  const Guard guard(m_lock);
  return listOf(name);
}

bool HttpResponseHeader::getFieldAttribute(string_view name, string_view attribute, StringBuffer& out) const {
  const Guard guard(m_lock);
  return m_fields.getFieldAttribute(name, attribute, out);
}

bool HttpResponseHeader::hasFieldWithValue(string_view name, string_view value) const {
  const Guard guard(m_lock);
  return m_fields.hasFieldWithValue(name, value);
}

bool HttpResponseHeader::hasFieldMatching(string_view name, const char* pattern) const {
  const Guard guard(m_lock);
  return m_fields.hasFieldMatching(name, pattern, false);
}

void HttpResponseHeader::restoreBytes(std::string& text) const {
  const Guard guard(m_lock);
  if (!m_isLatin1) return;
  LogNull quiet;
  StringBuffer bytes(text);
  bytes.convertEncoding(CodePage::utf8, kLatin1CodePage, quiet).anyway();  // as it came
  text = bytes.view();
}

void HttpResponseHeader::getHeaderText(StringBuffer& out) const {
  const Guard guard(m_lock);
  out.append(m_statusLine);
  out.appendCRLF();
  appendFields(out);
}

void HttpResponseHeader::getFieldsText(StringBuffer& out) const {
  const Guard guard(m_lock);
  appendFields(out);
}

void HttpResponseHeader::appendFields(StringBuffer& out) const {
  for (int i = 0; i < m_fields.getNumFields(); ++i) {
    const MimeField& field = *m_fields.fieldAt(i);
    out.appendSb(field.name());
    out.append(": ");
    out.appendSb(field.value());
    out.appendCRLF();
  }
}

void HttpResponseHeader::getCookies(_qxCookieJar& out, string_view defaultDomain, LogBase& log) const {
  const Guard guard(m_lock);
  out.appendFromHeader(m_fields, defaultDomain, m_isLatin1, log);
}

bool HttpResponseHeader::getProxyAuthMethod(StringBuffer& out) const {
  const Guard guard(m_lock);
  constexpr const char* kField = "Proxy-Authenticate";
  out.clear();
  if (!m_fields.getFieldValue(kField, out)) return false;
  // The first field decides, unless it is "Negotiate" or "Kerberos". Then NTLM is taken if a field
  // offers it, else Basic, whatever their order: "Negotiate", "Basic", "NTLM" gives "NTLM". With
  // neither on offer the first value stays.
  if (out.equalsIgnoreCase("Negotiate") || out.equalsIgnoreCase("Kerberos")) {
    for (const char* simpler : {"NTLM", "Basic"}) {
      if (!m_fields.hasFieldWithValue(kField, simpler)) continue;
      out.setString(simpler);
      break;
    }
  }
  return true;
}

}  // namespace tolvane
