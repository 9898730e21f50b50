// The public class HttpRequest: a request that a script puts together and hands to Http. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "http/message/http_request_model.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;
struct RequestHead;

/// A request with a verb, header fields, parameters, a body or an upload, which `Http` sends. Its parameters go into
/// the URL for GET, HEAD and DELETE, and whenever there is also a body; else they are the body.
class ClsHttpRequest : public ClsBase {
 public:
  static ClsHttpRequest* createNew() { return new ClsHttpRequest; }

  /// The line that parts the pieces of a `multipart` body; empty: one is made.
  void get_Boundary(XString& out) { show(m_request.m_boundary, out); }
  void put_Boundary(const XString& boundary) { set(m_request.m_boundary, boundary); }
  /// The charset of parameters and texts, `utf-8` for most services.
  void get_Charset(XString& out) { show(m_request.m_charset, out); }
  void put_Charset(const XString& charset) { set(m_request.m_charset, charset); }
  /// The content type of the body, empty at first: then parameters go out as a form, and files make it
  /// `multipart/form-data`.
  void get_ContentType(XString& out);
  void put_ContentType(const XString& type);
  /// All header fields at once, but for the content type.
  void get_EntireHeader(XString& out);
  void put_EntireHeader(const XString& text);
  /// The method of the request, such as `GET` or `POST`.
  void get_HttpVerb(XString& out) { show(m_request.getVerb(), out); }
  void put_HttpVerb(const XString& verb);
  /// `1.1`, or `1.0` for old servers.
  void get_HttpVersion(XString& out) { show(m_request.m_httpVersion, out); }
  void put_HttpVersion(const XString& version) { set(m_request.m_httpVersion, version); }
  /// The path that the request asks for, with or without a query.
  void get_Path(XString& out) { show(m_request.getPath(), out); }
  void put_Path(const XString& path);
  /// Names the charset in the field `Content-Type`.
  bool get_SendCharset();
  void put_SendCharset(bool send);
  /// The number of header fields.
  int32_t get_NumHeaderFields();
  /// The number of parameters, with the parts of an upload.
  int32_t get_NumParams();

  // Fields.
  /// Sets a header field.
  void AddHeader(const XString& name, const XString& value);
  /// Removes a header field.
  bool RemoveHeader(const XString& name);
  /// The value of a header field.
  bool GetHeaderField(const XString& name, XString& out);
  /// The name of a header field by its index.
  bool GetHeaderName(int32_t index, XString& out);
  /// The value of a header field by its index.
  bool GetHeaderValue(int32_t index, XString& out);

  // Parameters.
  /// Adds a parameter. Give it plain text: it is encoded on its way.
  void AddParam(const XString& name, const XString& value);
  /// Removes a parameter.
  void RemoveParam(const XString& name);
  /// Removes all parameters.
  void RemoveAllParams();
  /// The value of a parameter.
  bool GetParam(const XString& name, XString& out);
  /// The name of a parameter by its index.
  bool GetParamName(int32_t index, XString& out);
  /// The value of a parameter by its index.
  bool GetParamValue(int32_t index, XString& out);
  /// All parameters as they stand in a URL: `a=1&b=2`.
  bool GetUrlEncodedParams(XString& out);
  /// Takes path and parameters from a URL, in place of those that are there.
  void SetFromUrl(const XString& url);
  /// Adds the parameters `Timestamp` and `Signature` (HMAC-SHA256) that a marketplace asks for.
  bool AddMwsSignature(const XString& domain, const XString& secretKey);

  // Parts of an upload.
  /// Adds the bytes of a `BinData` as a file to an upload.
  bool AddBdForUpload(const XString& name, const XString& fileName, ClsBinData* bytes, const XString& contentType);
  /// Adds bytes as a file to an upload.
  bool AddBytesForUpload(const XString& name, const XString& fileName, const DataBuffer& bytes);
  /// Adds bytes as a file with a content type to an upload.
  bool AddBytesForUpload2(const XString& name, const XString& fileName, const DataBuffer& bytes,
                          const XString& contentType);
  /// Adds a file to an upload, which needs the verb `POST`. It is read when the request is sent.
  bool AddFileForUpload(const XString& name, const XString& path);
  /// Adds a file with a content type to an upload. It is read when the request is sent.
  bool AddFileForUpload2(const XString& name, const XString& path, const XString& contentType);
  /// Adds a text as a file to an upload, in the given charset.
  bool AddStringForUpload(const XString& name, const XString& fileName, const XString& text, const XString& charset);
  /// Adds a text as a file with a content type to an upload, in the given charset.
  bool AddStringForUpload2(const XString& name, const XString& fileName, const XString& text, const XString& charset,
                           const XString& contentType);
  /// Sets a header field of a part of an upload.
  bool AddSubHeader(int32_t index, const XString& name, const XString& value);

  /// The bytes of a `BinData` become the body.
  bool LoadBodyFromBd(ClsBinData* bytes);
  /// Bytes become the body.
  bool LoadBodyFromBytes(const DataBuffer& bytes);
  /// The content of a file becomes the body. It is read now.
  bool LoadBodyFromFile(const XString& path);
  /// A text becomes the body, in the given charset.
  bool LoadBodyFromString(const XString& text, const XString& charset);
  /// The text of a `StringBuilder` becomes the body, in the given charset.
  bool LoadBodyFromSb(ClsStringBuilder* text, const XString& charset);
  /// A file becomes the body. It is read when the request is sent, so it may be larger than the memory.
  bool StreamBodyFromFile(const XString& path);
  /// A piece of a file becomes the body. The numbers are texts, since they may be large.
  bool StreamChunkFromFile(const XString& path, const XString& offset, const XString& numBytes);

  // The request as it would be sent: client/cls_http_request_render.cpp.
  /// The request as it would be sent, to a server called "domain".
  bool GenerateRequestText(XString& out);
  /// Writes the request, as it would be sent, to a file.
  bool GenerateRequestFile(const XString& path);

  // For engines: what is there now, and the URL that SetFromUrl got last.
  _qxHttpRequest copyRequest(std::string* sourceUrl = nullptr);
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
