#include "http/message/cls_http_request.h"

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/lists/pairs.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/number_text.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "text/charset.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"

namespace tolvane {

using std::string_view;

static void logNameAndValue(const XString& name, const XString& value, LogBase& log) {
  log.LogDataX("name", name);
  log.LogData("value", maskSecretValue(name.view(), value.view()).c_str());
}

// ---- Properties ----

void ClsHttpRequest::show(const std::string& text, XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(text.c_str());
}

void ClsHttpRequest::set(std::string& text, const XString& value) {
  CritSecExitor lock(this);
  text = value.view();
}

void ClsHttpRequest::get_ContentType(XString& out) {
  CritSecExitor lock(this);
  const string_view type = m_request.m_contentType;
  const string_view alone = trimmedView(type.substr(0, type.find(';')));
  out.setFromUtf8N(alone.data(), alone.size());
}

void ClsHttpRequest::put_ContentType(const XString& type) {
  CritSecExitor lock(this);
  m_request.m_contentType = trimmedView(type.view());
}

void ClsHttpRequest::get_EntireHeader(XString& out) {
  MethodFrame frame(*this, "get_EntireHeader");
  frame.quiet();
  StringBuffer text;
  m_request.genHeaderSb(text, frame.log);
  out.takeUtf8Sb(text);
}

void ClsHttpRequest::put_EntireHeader(const XString& text) {
  MethodFrame frame(*this, "put_EntireHeader");
  frame.quiet();
  m_request.setEntireHeader(text.view(), frame.log);
}

void ClsHttpRequest::put_HttpVerb(const XString& verb) {
  CritSecExitor lock(this);
  m_request.setVerb(verb.view());
}

void ClsHttpRequest::put_Path(const XString& path) {
  MethodFrame frame(*this, "Path");
  frame.quiet();
  logMasked(frame.log, "path", path.view());
  m_request.setPath(path.view());
}

bool ClsHttpRequest::get_SendCharset() {
  CritSecExitor lock(this);
  return m_request.m_sendCharset;
}

void ClsHttpRequest::put_SendCharset(bool send) {
  CritSecExitor lock(this);
  m_request.m_sendCharset = send;
}

int32_t ClsHttpRequest::get_NumHeaderFields() {
  CritSecExitor lock(this);
  return m_request.fields().getNumFields();
}

int32_t ClsHttpRequest::get_NumParams() {
  CritSecExitor lock(this);
  return m_request.m_data.getNumParams();
}

// ---- Fields ----

void ClsHttpRequest::AddHeader(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddHeader");
  frame.quiet();
  logNameAndValue(name, value, frame.log);
  m_request.addHeader(name.view(), value.view(), true, frame.log);
}

bool ClsHttpRequest::RemoveHeader(const XString& name) {
  MethodFrame frame(*this, "RemoveHeader");
  frame.log.LogDataX("name", name);
  m_request.removeHeader(name.view());
  return frame.done(true);
}

bool ClsHttpRequest::GetHeaderField(const XString& name, XString& out) {
  MethodFrame frame(*this, "GetHeaderField");
  StringBuffer value;
  return frame.done(m_request.getHeaderField(name.view(), value) && out.takeUtf8Sb(value));
}

bool ClsHttpRequest::GetHeaderName(int32_t index, XString& out) {
  CritSecExitor lock(this);
  StringBuffer name;
  return m_request.fields().getFieldNameAt(index, name) && out.takeUtf8Sb(name);
}

bool ClsHttpRequest::GetHeaderValue(int32_t index, XString& out) {
  CritSecExitor lock(this);
  StringBuffer value;
  return m_request.fields().getFieldValueAt(index, value) && out.takeUtf8Sb(value);
}

// ---- Parameters ----

void ClsHttpRequest::AddParam(const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddParam");
  frame.quiet();
  logNameAndValue(name, value, frame.log);
  m_request.addParam(name.view(), value.view());
  m_heapBytes += int64_t(value.getSizeUtf8());
}

void ClsHttpRequest::RemoveParam(const XString& name) {
  CritSecExitor lock(this);
  m_request.removeParam(name.view());
  m_heapBytes = m_request.m_data.heapBytes();
}

void ClsHttpRequest::RemoveAllParams() {
  MethodFrame frame(*this, "RemoveAllParams");
  frame.quiet();
  m_request.m_data.removeAllParams();
  m_heapBytes = m_request.m_data.heapBytes();
}

bool ClsHttpRequest::GetParam(const XString& name, XString& out) {
  MethodFrame frame(*this, "GetParam");
  StringBuffer value;
  return frame.done(m_request.m_data.getParam(name.view(), value, frame.log) && out.setFromSbUtf8(value));
}

bool ClsHttpRequest::GetParamName(int32_t index, XString& out) {
  CritSecExitor lock(this);
  const HttpRequestItem* item = m_request.m_data.itemAt(index);
  return item && !item->m_name.empty() && out.setFromUtf8(item->m_name.c_str());
}

bool ClsHttpRequest::GetParamValue(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetParamValue");
  StringBuffer value;
  return frame.done(m_request.m_data.getParamValue(index, value, frame.log) && out.setFromSbUtf8(value));
}

bool ClsHttpRequest::GetUrlEncodedParams(XString& out) {
  MethodFrame frame(*this, "GetUrlEncodedParams");
  StringBuffer text;
  m_request.m_data.genUrlEncodedParams(m_request.m_charset, text);
  return frame.done(out.takeUtf8Sb(text));
}

void ClsHttpRequest::SetFromUrl(const XString& url) {
  MethodFrame frame(*this, "SetFromUrl");
  frame.quiet();
  logMasked(frame.log, "url", url.view());
  m_sourceUrl = url.view();
  m_request.setFromUrl(url.view(), true);
}

bool ClsHttpRequest::AddMwsSignature(const XString& domain, const XString& secretKey) {
  MethodFrame frame(*this, "AddMwsSignature");
  m_request.removeParam("Signature");
  m_request.removeParam("Timestamp");
  TolvaneSysTime now;
  StringBuffer timestamp;
  now.getCurrentGmt();
  DateParser::toIso8601Utc(now, timestamp);
  frame.log.LogDataSb("timestamp", timestamp);
  m_request.addParam("Timestamp", timestamp.view());

  _qxParamSet params;
  m_request.m_data.copyToParamSet(params);
  params.sortByName(true);
  StringBuffer toSign, name, value;
  toSign.append3(m_request.getVerb().c_str(), "\n", domain.getUtf8());
  toSign.append3("\n", m_request.getPath().c_str(), "\n");
  for (int i = 0; params.getParamByIndex(i, name, value); ++i, name.clear(), value.clear()) {
    name.percentEncodeUnreserved();
    value.percentEncodeUnreserved();
    if (i > 0) toSign.appendChar('&');
    toSign.append3(name.getString(), "=", value.getString());
  }
  logMasked(frame.log, "stringToSign", toSign.view());

  uint8_t mac[32];
  StringBuffer signature;
  if (!Hmac::doHMAC(toSign.getString(), toSign.getSize(), secretKey.getUtf8(), secretKey.getSizeUtf8(), kHashSha256,
                    mac))
    return false;
  signature.appendBase64(mac, sizeof mac);
  frame.log.LogDataSb("signature", signature);
  m_request.addParam("Signature", signature.view());
  return frame.done(true);
}

// ---- Parts of an upload ----

// Only a form of parts can hold one.
static void addItem(HttpRequestItem item, _qxHttpRequest& request) {
  if (request.m_contentType.empty()) request.m_contentType = "multipart/form-data";
  request.m_data.addItem(std::move(item));
}

bool ClsHttpRequest::addPart(const XString& name, const XString& fileName, string_view bytes, string_view contentType) {
  HttpRequestItem item;
  item.m_name = name.view();
  item.m_fileName = fileName.view();
  item.m_contentType = trimmedView(contentType);
  item.setData(bytes);
  addItem(std::move(item), m_request);
  m_heapBytes += int64_t(bytes.size());
  return true;
}

bool ClsHttpRequest::addTextPart(const XString& name, const XString& fileName, const XString& text,
                                 const XString& charset, const XString& contentType, LogBase& log) {
  DataBuffer bytes;
  if (!getStringBytesInCharsetName(charset, text, bytes, false, log)) return false;
  return addPart(name, fileName, bytes.view(), contentType.view());
}

bool ClsHttpRequest::addFilePart(const XString& name, const XString& path, const XString& contentType, LogBase& log) {
  log.LogDataX("name", name);
  log.LogDataX("localFilePath", path);
  HttpRequestItem item;
  item.m_name = name.view();
  item.m_fileName = path.view();
  item.m_contentType = trimmedView(contentType.view());
  item.m_isFile = true;
  addItem(std::move(item), m_request);
  return true;
}

bool ClsHttpRequest::AddBdForUpload(const XString& name, const XString& fileName, ClsBinData* bytes,
                                    const XString& contentType) {
  DataBuffer copy;
  const bool copied = checkMagic(bytes) && bytes->GetBinary(copy);
  MethodFrame frame(*this, "AddBdForUpload");
  return frame.done(checkObjectArg(bytes, frame.log) && copied &&
                    addPart(name, fileName, copy.view(), contentType.view()));
}

bool ClsHttpRequest::AddBytesForUpload(const XString& name, const XString& fileName, const DataBuffer& bytes) {
  MethodFrame frame(*this, "AddBytesForUpload");
  return frame.done(addPart(name, fileName, bytes.view(), {}));
}

bool ClsHttpRequest::AddBytesForUpload2(const XString& name, const XString& fileName, const DataBuffer& bytes,
                                        const XString& contentType) {
  MethodFrame frame(*this, "AddBytesForUpload2");
  return frame.done(addPart(name, fileName, bytes.view(), contentType.view()));
}

bool ClsHttpRequest::AddFileForUpload(const XString& name, const XString& path) {
  MethodFrame frame(*this, "AddFileForUpload");
  return frame.done(addFilePart(name, path, XString(), frame.log));
}

bool ClsHttpRequest::AddFileForUpload2(const XString& name, const XString& path, const XString& contentType) {
  MethodFrame frame(*this, "AddFileForUpload2");
  return frame.done(addFilePart(name, path, contentType, frame.log));
}

bool ClsHttpRequest::AddStringForUpload(const XString& name, const XString& fileName, const XString& text,
                                        const XString& charset) {
  MethodFrame frame(*this, "AddStringForUpload");
  return frame.done(addTextPart(name, fileName, text, charset, XString(), frame.log));
}

bool ClsHttpRequest::AddStringForUpload2(const XString& name, const XString& fileName, const XString& text,
                                         const XString& charset, const XString& contentType) {
  MethodFrame frame(*this, "AddStringForUpload2");
  return frame.done(addTextPart(name, fileName, text, charset, contentType, frame.log));
}

bool ClsHttpRequest::AddSubHeader(int32_t index, const XString& name, const XString& value) {
  MethodFrame frame(*this, "AddSubHeader");
  frame.log.LogDataLong("index", index);
  logNameAndValue(name, value, frame.log);
  return frame.done(m_request.m_data.addSubHeader(index, name.view(), value.getUtf8(), frame.log));
}

// ---- Bodies ----

bool ClsHttpRequest::loadBody(DataBuffer& bytes) {
  m_heapBytes += int64_t(bytes.getSize()) - int64_t(m_request.m_data.bodyBytes().size());
  m_request.m_data.setBody(bytes);
  return true;
}

bool ClsHttpRequest::loadText(const XString& text, const XString& charset, LogBase& log) {
  DataBuffer bytes;
  return getStringBytesInCharsetName(charset, text, bytes, false, log) && loadBody(bytes);
}

bool ClsHttpRequest::LoadBodyFromBd(ClsBinData* bytes) {
  DataBuffer copy;
  const bool copied = checkMagic(bytes) && bytes->GetBinary(copy);
  MethodFrame frame(*this, "LoadBodyFromBd");
  return frame.done(checkObjectArg(bytes, frame.log) && copied && loadBody(copy));
}

bool ClsHttpRequest::LoadBodyFromBytes(const DataBuffer& bytes) {
  MethodFrame frame(*this, "LoadBodyFromBytes");
  DataBuffer copy;
  return frame.done(copy.appendDb(bytes) && loadBody(copy));
}

bool ClsHttpRequest::LoadBodyFromFile(const XString& path) {
  MethodFrame frame(*this, "LoadBodyFromFile");
  DataBuffer bytes;
  return frame.done(bytes.loadFileX(path, frame.log) && loadBody(bytes));
}

bool ClsHttpRequest::LoadBodyFromString(const XString& text, const XString& charset) {
  MethodFrame frame(*this, "LoadBodyFromString");
  return frame.done(loadText(text, charset, frame.log));
}

bool ClsHttpRequest::LoadBodyFromSb(ClsStringBuilder* text, const XString& charset) {
  XString copy;
  const bool copied = checkMagic(text) && text->GetAsString(copy);
  MethodFrame frame(*this, "LoadBodyFromSb");
  return frame.done(checkObjectArg(text, frame.log) && copied && loadText(copy, charset, frame.log));
}

bool ClsHttpRequest::StreamBodyFromFile(const XString& path) {
  MethodFrame frame(*this, "StreamBodyFromFile");
  frame.log.LogDataX("path", path);
  m_request.m_data.setBodyFile(path.view());
  return frame.done(true);
}

bool ClsHttpRequest::StreamChunkFromFile(const XString& path, const XString& offset, const XString& numBytes) {
  MethodFrame frame(*this, "StreamChunkFromFile");
  frame.log.LogDataX("path", path);
  frame.log.LogDataX("offset", offset);
  frame.log.LogDataX("numBytes", numBytes);
  const int64_t count = parseInt64(numBytes.getUtf8());
  if (isOver32Bits(uint64_t(std::max<int64_t>(count, 0)))) return refuse("Max number of bytes is 4GB.", frame.log);
  m_request.m_data.setBodyFile(path.view(), parseInt64(offset.getUtf8()), count);
  return frame.done(true);
}

_qxHttpRequest ClsHttpRequest::copyRequest(std::string* sourceUrl) {
  CritSecExitor lock(this);
  if (sourceUrl) *sourceUrl = m_sourceUrl;
  return m_request;
}

}  // namespace tolvane
