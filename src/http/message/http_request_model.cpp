#include "http/message/http_request_model.h"

#include <algorithm>

#include "compress/deflate.h"
#include "core/lists/arrays.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "http/message/header_line.h"
#include "http/message/url_object.h"
#include "mail/mime/mime_boundary.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

using std::string_view;

_qxHttpRequest::_qxHttpRequest() { m_fields.m_control.m_plainValues = true; }

_qxHttpRequest::_qxHttpRequest(const _qxHttpRequest& other)
    : m_httpVersion(other.m_httpVersion),
      m_boundary(other.m_boundary),
      m_charset(other.m_charset),
      m_sendCharset(other.m_sendCharset),
      m_contentType(other.m_contentType),
      m_host(other.m_host),
      m_isHostOfHeader(other.m_isHostOfHeader),
      m_data(other.m_data),
      m_verb(other.m_verb),
      m_path(other.m_path),
      m_isPathOfUrl(other.m_isPathOfUrl) {
  m_fields.copyFrom(other.m_fields);
}

std::string _qxHttpRequest::withoutBlanks(string_view name) {
  std::string compact(name);
  std::erase_if(compact, isTextSpace);
  return compact;
}

// ---- Start line ----

void _qxHttpRequest::setVerb(string_view verb) {
  m_verb = trimmedView(verb);
  if (m_verb.empty()) m_verb = "GET";
}

void _qxHttpRequest::setPath(string_view path) {
  m_path = trimmedView(path);
  if (m_path.starts_with('\\')) std::ranges::replace(m_path, '\\', '/');
  if (!m_path.starts_with('/')) m_path.insert(0, "/");
  m_isPathOfUrl = false;
}

void _qxHttpRequest::setPathOf(const UrlObject& url) {
  StringBuffer path;
  url.getPathWithQuery(path);
  setPath(path.view());
  m_isPathOfUrl = true;
}

std::string _qxHttpRequest::sentPath() const {
  const size_t mark = std::min(m_path.find('?'), m_path.size());
  if (m_isPathOfUrl || mark == m_path.size()) return m_path;
  StringBuffer query(string_view(m_path).substr(mark));  // in plain text
  query.formEncode();
  return m_path.substr(0, mark) + query.getString();
}

void _qxHttpRequest::setFromUrl(string_view url, bool clearParams) {
  UrlObject parts;
  parts.crackUrl(trimmedView(url));
  if (clearParams) m_data.removeAllParams();
  m_path = parts.m_path.view();
  ExtPtrArraySb pieces;
  pieces.ownsObjects = true;
  parts.m_query.split(pieces, '&', true, true);
  const auto decoded = [](string_view text) {
    DataBuffer bytes;
    ContentCoding::urlDecodeToDb(std::string(text).c_str(), bytes);
    return std::string(bytes.view());
  };
  for (int i = 0; i < pieces.getSize(); ++i) {
    const string_view piece = pieces.sbAt(i)->view();
    const size_t equals = piece.find('=');
    const string_view value = equals == piece.npos ? string_view() : piece.substr(equals + 1);
    if (!piece.empty()) m_data.addParam(decoded(piece.substr(0, equals)), decoded(value), equals == piece.npos);
  }
}

// ---- Fields ----

void _qxHttpRequest::addHeader(string_view name, string_view value, bool keepEmpty, LogBase& log) {
  name = trimmedView(name);
  if (sameNoCase(name, "Host")) {
    m_host = value;
    m_isHostOfHeader = false;
  } else if (sameNoCase(name, "Content-Type")) {
    m_contentType = value;
  } else if (!sameNoCase(name, "Content-Length")) {
    m_fields.replaceFieldEx(name, std::string(value).c_str(), false, keepEmpty, log);
  }
}

bool _qxHttpRequest::getHeaderField(string_view name, StringBuffer& out) const {
  name = trimmedView(name);
  out.setString(sameNoCase(name, "Host")           ? string_view(m_host)
                : sameNoCase(name, "Content-Type") ? string_view(m_contentType)
                                                   : m_fields.valueOf(name));
  return !out.isEmpty();
}

void _qxHttpRequest::setEntireHeader(string_view text, LogBase& log) {
  m_fields.loadMimeHeaderText(text, log);
  // It has a place of its own, and goes with the header that has brought it.
  const string_view host = m_fields.valueOf("Host");
  if (!host.empty() || m_isHostOfHeader) m_host = host;
  m_isHostOfHeader = !host.empty();
  m_fields.removeField("Host", true);
}

// ---- Bodies ----

BodyKind _qxHttpRequest::bodyKind() const {
  const bool hasQueryOnly = sameNoCase(m_verb, "GET") || sameNoCase(m_verb, "HEAD") || sameNoCase(m_verb, "DELETE");
  const bool isUpload = !hasQueryOnly && beginsNoCase(m_contentType, "multipart/") && m_data.getNumParams() > 0;
  if (isUpload && findNoCase(m_contentType, "multipart/form-data") != string_view::npos) return BodyKind::kFormData;
  if (isUpload && !m_data.hasBodyBytes() && !m_data.hasBodyFile()) return BodyKind::kMultipart;
  if (m_data.hasBodyBytes()) return BodyKind::kBytes;
  if (m_data.hasBodyFile()) return BodyKind::kFile;
  return hasQueryOnly || m_data.getNumParams() == 0 ? BodyKind::kNone : BodyKind::kParams;
}

// Without a type no server finds the fields of a form.
std::string _qxHttpRequest::sentContentType() const {
  return m_contentType.empty() && bodyKind() == BodyKind::kParams ? "application/x-www-form-urlencoded" : m_contentType;
}

bool _qxHttpRequest::hasFormBody() const {
  return bodyKind() == BodyKind::kParams && beginsNoCase(sentContentType(), "application/x-www-form-urlencoded");
}

void _qxHttpRequest::genContentTypeHdrLine(StringBuffer& line, std::string& boundary) const {
  line.clear();
  boundary = m_boundary;
  const std::string type = sentContentType();
  const size_t given = findNoCase(type, "boundary=");
  if (given != type.npos) {
    const string_view rest = string_view(type).substr(given + 9);
    boundary = rest.starts_with('"') ? rest.substr(1, rest.find('"', 1) - 1) : rest.substr(0, rest.find_first_of("; "));
  }
  std::erase_if(boundary, [](char c) { return uint8_t(c) < ' ' || c == 0x7F; });
  if (boundary.empty()) {
    StringBuffer generated;
    generateMimeBoundary(generated);
    boundary = generated.view();
  }
  if (type.empty() || bodyKind() == BodyKind::kNone) return;
  std::string value(type);
  if (beginsNoCase(type, "multipart/")) {
    if (given == type.npos) value += "; boundary=" + boundary;
  } else if (m_sendCharset && !m_charset.empty()) {
    value += "; charset=" + m_charset;
  }
  appendHeaderLine("Content-Type", value, line);
}

void _qxHttpRequest::genHeaderSb(StringBuffer& out, LogBase& log) const {
  StringBuffer contentType;
  std::string boundary;
  genContentTypeHdrLine(contentType, boundary);
  if (m_isHostOfHeader) appendHeaderLine("Host", m_host, out);
  m_fields.getMimeHeaderHttp3(out, CodePage::utf8, nullptr, contentType.getString(), nullptr, log);
}

bool _qxHttpRequest::takeBody(DataBuffer& body, const BodyOptions& options, LogBase& log) {
  m_contentType = options.contentType;
  if (options.gzip && !body.isEmpty()) {
    DataBuffer compressed;
    if (!TolvaneDeflate::gzipDb(body, TolvaneDeflate::kDefaultLevel, compressed, log, nullptr))
      return refuse("Gzip of HTTP body failed.", log);
    addHeader("Content-Encoding", "gzip", false, log);
    body.takeData(compressed);
  }
  if (options.md5) {  // of what is sent
    uint8_t digest[16];
    StringBuffer md5;
    hashBytes(body.getData(), body.getSize(), kHashMd5, digest);
    md5.appendBase64(digest, sizeof digest);
    addHeader("Content-MD5", md5.view(), false, log);
  }
  m_data.setBody(body);
  return true;
}

bool _qxHttpRequest::buildBinaryRequest(string_view verb, const UrlObject& url, string_view filePath,
                                        const DataBuffer& body, const BodyOptions& options, LogBase& log) {
  const LogContextExitor context(log, "buildBinaryRequest");
  setVerb(verb);
  setPathOf(url);
  if (!filePath.empty()) {
    m_contentType = options.contentType;
    m_data.setBodyFile(filePath);
    return true;
  }
  DataBuffer copy;
  if (copy.appendDb(body)) return takeBody(copy, options, log);
  return refuse("Failed to copy request body into HTTP request.", "requestBodySize", body.getSize(), log);
}

bool _qxHttpRequest::buildTextRequest(string_view verb, const UrlObject& url, const XString& text,
                                      const XString& charset, const BodyOptions& options, LogBase& log) {
  const LogContextExitor context(log, "buildTextRequest");
  setVerb(verb);
  setPathOf(url);
  m_charset = charset.view();
  DataBuffer body;
  if (text.getConverted(charset.getUtf8(), body)) return takeBody(body, options, log);
  return refuse("Character encoding conversion failed.", "charset", charset, log);
}

void _qxHttpRequest::logRequest(LogBase& log) const {
  const LogContextExitor context(log, "httpRequest");
  log.LogData("httpVersion", m_httpVersion.c_str());
  log.LogData("verb", m_verb.c_str());
  logMasked(log, "path", m_path);
  log.LogData("contentType", m_contentType.c_str());
  log.LogData("charset", m_charset.c_str());
  log.LogDataBool("sendCharset", m_sendCharset);
  StringBuffer fields;
  m_fields.getMimeHeader(fields, {.codePage = CodePage::utf8}, log);
  logMasked(log, "mimeHeader", fields.view());
  m_data.logParams(log);
}

}  // namespace tolvane
