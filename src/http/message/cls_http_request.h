// The public class HttpRequest: a request that a script puts together and hands to Http. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "http/message/http_request_model.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
struct RequestHead;

class ClsHttpRequest : public ClsBase {
 public:
  static ClsHttpRequest* createNew() { return new ClsHttpRequest; }

  void get_Boundary(XString& out) { show(m_request.m_boundary, out); }
  void put_Boundary(const XString& boundary) { set(m_request.m_boundary, boundary); }
  void get_Charset(XString& out) { show(m_request.m_charset, out); }
  void put_Charset(const XString& charset) { set(m_request.m_charset, charset); }
  void get_ContentType(XString& out);  // without its parameters
  void put_ContentType(const XString& type);
  void get_EntireHeader(XString& out);
  void put_EntireHeader(const XString& text);
  void get_HttpVerb(XString& out) { show(m_request.getVerb(), out); }
  void put_HttpVerb(const XString& verb);
  void get_HttpVersion(XString& out) { show(m_request.m_httpVersion, out); }
  void put_HttpVersion(const XString& version) { set(m_request.m_httpVersion, version); }
  void get_Path(XString& out) { show(m_request.getPath(), out); }
  void put_Path(const XString& path);
  bool get_SendCharset();
  void put_SendCharset(bool send);
  int32_t get_NumHeaderFields();
  int32_t get_NumParams();  // with the parts of an upload

  // Fields.
  void AddHeader(const XString& name, const XString& value);
  bool RemoveHeader(const XString& name);
  bool GetHeaderField(const XString& name, XString& out);
  bool GetHeaderName(int32_t index, XString& out);
  bool GetHeaderValue(int32_t index, XString& out);

  // Parameters.
  void AddParam(const XString& name, const XString& value);
  void RemoveParam(const XString& name);
  void RemoveAllParams();
  bool GetParam(const XString& name, XString& out);
  bool GetParamName(int32_t index, XString& out);
  bool GetParamValue(int32_t index, XString& out);
  bool GetUrlEncodedParams(XString& out);
  void SetFromUrl(const XString& url);  // path and parameters, in place of those that are there
  // Adds the parameters Timestamp and Signature (HMAC-SHA256) that a marketplace asks for.
  bool AddMwsSignature(const XString& domain, const XString& secretKey);

  // Parts of an upload.
  bool AddBdForUpload(const XString& name, const XString& fileName, ClsBinData* bytes, const XString& contentType);
  bool AddBytesForUpload(const XString& name, const XString& fileName, const DataBuffer& bytes);
  bool AddBytesForUpload2(const XString& name, const XString& fileName, const DataBuffer& bytes,
                          const XString& contentType);
  bool AddFileForUpload(const XString& name, const XString& path);  // read when the request is sent
  bool AddFileForUpload2(const XString& name, const XString& path, const XString& contentType);
  bool AddStringForUpload(const XString& name, const XString& fileName, const XString& text, const XString& charset);
  bool AddStringForUpload2(const XString& name, const XString& fileName, const XString& text, const XString& charset,
                           const XString& contentType);
  bool AddSubHeader(int32_t index, const XString& name, const XString& value);

  // A body that is no list of parts. A failure leaves the old one.
  bool LoadBodyFromBd(ClsBinData* bytes);
  bool LoadBodyFromBytes(const DataBuffer& bytes);
  bool LoadBodyFromFile(const XString& path);
  bool LoadBodyFromString(const XString& text, const XString& charset);
  bool LoadBodyFromSb(ClsStringBuilder* text, const XString& charset);
  bool StreamBodyFromFile(const XString& path);  // read when the request is sent
  bool StreamChunkFromFile(const XString& path, const XString& offset, const XString& numBytes);

  // The request as it would be sent: client/cls_http_request_render.cpp.
  bool GenerateRequestText(XString& out);
  bool GenerateRequestFile(const XString& path);

  // For engines: what is there now, and the URL that SetFromUrl got last.
  _qxHttpRequest copyRequest(std::string* sourceUrl = nullptr);
  void addParamNoLog(std::string_view name, std::string_view value);
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  void show(const std::string& text, XString& out);
  void set(std::string& text, const XString& value);
  bool addPart(const XString& name, const XString& fileName, std::string_view bytes, std::string_view contentType);
  bool addTextPart(const XString& name, const XString& fileName, const XString& text, const XString& charset,
                   const XString& contentType, LogBase& log);
  bool addFilePart(const XString& name, const XString& path, const XString& contentType, LogBase& log);
  bool loadBody(DataBuffer& bytes);
  bool loadText(const XString& text, const XString& charset, LogBase& log);
  bool generateHead(_qxHttpRequest& request, RequestHead& head, LogBase& log);

  _qxHttpRequest m_request;
  std::string m_sourceUrl;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
