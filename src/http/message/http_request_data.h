// The body side of an HTTP request: its parameters, the parts of an upload, and a body of bytes or from a file. Copies
// are cheap, since they share the bytes. One thread at a time may use an object.
//
// A body is written in two steps. prepareBody works out its length, which the header tells; writeBody then writes
// exactly as many bytes, also when a file has changed meanwhile, or fails.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
class MimeHeader;
class _qxIoParams;
class _qxOutput;
class _qxParamSet;

enum class BodyKind : uint8_t {
  kNone = 0,
  kFormData = 1,   // multipart/form-data of the items
  kParams = 2,     // the items as one text
  kFile = 3,       // a file, or a stretch of it
  kBytes = 4,      //
  kMultipart = 5,  // any other multipart type
};

// A parameter, or a part of an upload.
struct HttpRequestItem {
  std::string m_name;
  std::shared_ptr<const DataBuffer> m_data;     // of a parameter: UTF-8; null when there is none
  std::string m_contentType;                    // empty: as the file name tells
  std::string m_fileName;                       // for the server; of a file that is read when it is sent: its path
  std::shared_ptr<const MimeHeader> m_headers;  // further fields of the part; may be null
  bool m_isFile = false;
  bool m_isText = false;    // sent in the charset of the request
  bool m_bareName = false;  // "a" in a query, and not "a="

  std::string_view data() const { return m_data ? m_data->view() : std::string_view(); }
  void setData(std::string_view bytes);
};

class HttpRequestData {
 public:
  // ---- items: parameters and parts share one list ----
  void addParam(std::string_view name, std::string_view value, bool bareName = false);
  void addItem(HttpRequestItem item) { m_items.push_back(std::move(item)); }
  int getNumParams() const { return int(m_items.size()); }
  const HttpRequestItem* itemAt(int index) const {  // null when there is none
    return size_t(index) < m_items.size() ? &m_items[size_t(index)] : nullptr;
  }
  // These append; the value of a file is what it holds. The first finds names in any letter case.
  bool getParam(std::string_view name, StringBuffer& out, LogBase& log) const;
  bool getParamValue(int index, StringBuffer& out, LogBase& log) const;
  void removeParam(std::string_view name);  // the first one of exactly that name
  void removeAllParams() { m_items.clear(); }
  bool addSubHeader(int index, std::string_view name, const char* value, LogBase& log);
  void copyToParamSet(_qxParamSet& out) const;  // replaces; files have no value there
  void logParams(LogBase& log) const;           // with secrets masked
  bool hasFiles() const;                        // among the items, as an upload has
  int64_t heapBytes() const;                    // of all bytes that are held

  // ---- a body that is no list of items. Setting one drops the other ----
  void setBody(DataBuffer& bytes);                                                    // takes them over
  void setBodyFile(std::string_view path, int64_t offset = 0, int64_t numBytes = 0);  // 0: to the end
  void clearBody();
  bool hasBodyBytes() const { return m_body && !m_body->isEmpty(); }
  bool hasBodyFile() const { return !m_bodyFile.empty(); }
  std::string_view bodyBytes() const { return m_body ? m_body->view() : std::string_view(); }
  // The number of bytes that would be sent of it; false when there is no such file.
  bool getBodyFileSize(int64_t& size, LogBase& log) const;

  // ---- the parameters as a text; these append. An empty or unknown charset is UTF-8 ----
  void genUrlEncodedParams(std::string_view charset, StringBuffer& out) const;                    // a=1&b=x%20y
  void genRawParams(std::string_view charset, StringBuffer& out) const;                           // nothing is encoded
  bool genParamText(int index, std::string_view charset, StringBuffer& out, LogBase& log) const;  // its value alone

  // ---- the body as it is sent ----
  struct Form {
    std::string charset;   // of the parameters
    std::string boundary;  // of multipart bodies
    std::string params;    // the text of kParams
  };
  bool prepareBody(BodyKind kind, Form form, int64_t& size, LogBase& log);
  bool writeBody(_qxOutput& out, _qxIoParams& io, LogBase& log) const;

 private:
  class Writer;
  bool writeParts(Writer& writer, std::vector<int64_t>& fileSizes, LogBase& log) const;

  std::vector<HttpRequestItem> m_items;
  std::shared_ptr<const DataBuffer> m_body;
  std::string m_bodyFile;
  int64_t m_fileOffset = 0, m_fileCount = 0;

  // What prepareBody found.
  BodyKind m_kind = BodyKind::kNone;
  Form m_form;
  int64_t m_size = 0;
  std::vector<int64_t> m_fileSizes;  // of the items
};

}  // namespace tolvane
