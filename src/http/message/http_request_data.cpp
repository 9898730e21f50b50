#include "http/message/http_request_data.h"

#include <algorithm>

#include "core/lists/pairs.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "docs/mime_type_table.h"
#include "http/message/header_line.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "mail/mime/mime_header.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {
namespace {

using std::string_view;

// UTF-8 in the charset of a request. An unknown charset is UTF-8. What a charset lacks is written as browsers do.
class CharsetText {
 public:
  explicit CharsetText(string_view charset) : m_codePage(uint32_t(codePageFromName(std::string(charset).c_str()))) {
    if (m_codePage == 0) m_codePage = CodePage::utf8;
  }
  string_view of(string_view utf8) {  // until the next call
    if (m_codePage == CodePage::utf8) return utf8;
    LogNull quiet;
    m_converted.clear();
    EncodingConvert converter;
    converter.writeReferences();  // for letters that the charset lacks
    converter.EncConvert(CodePage::utf8, m_codePage, utf8.data(), utf8.size(), m_converted, quiet).anyway();
    return m_converted.view();
  }

 private:
  uint32_t m_codePage;
  DataBuffer m_converted;
};

// Only what would end the name or change it: "a[b]" and "$filter" stay.
void appendParamName(string_view name, StringBuffer& out) {
  for (size_t i = 0; i < name.size(); ++i) {
    const char c = name[i];
    if (c == ' ') {
      out.appendChar('+');
    } else if (uint8_t(c) < 0x20 || uint8_t(c) >= 0x7F || c == '&' || c == '=' || c == '+' || c == '#' ||
               (c == '%' && !isEscape(name, i))) {
      out.appendChar3('%', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]);
    } else {
      out.appendChar(c);
    }
  }
}

string_view withoutFolder(string_view path) {
  const size_t slash = path.find_last_of("/\\");
  return slash == path.npos ? path : path.substr(slash + 1);
}

std::string contentTypeOf(const HttpRequestItem& item) {
  if (!item.m_contentType.empty() || item.m_fileName.empty()) return item.m_contentType;
  const size_t dot = item.m_fileName.rfind('.');
  const char* type = dot == std::string::npos ? nullptr : mimeTypeOfExtension(item.m_fileName.substr(dot + 1));
  return type ? type : "application/octet-stream";
}

}  // namespace

void HttpRequestItem::setData(string_view bytes) {
  auto data = std::make_shared<DataBuffer>();
  data->append(bytes);
  m_data = std::move(data);
}

// ---- Items ----

void HttpRequestData::addParam(string_view name, string_view value, bool bareName) {
  HttpRequestItem& item = m_items.emplace_back();
  item.m_name = name;
  item.setData(value);
  item.m_isText = true;
  item.m_bareName = bareName;
}

bool HttpRequestData::getParam(string_view name, StringBuffer& out, LogBase& log) const {
  const auto item = std::ranges::find_if(m_items, [=](const auto& each) { return sameNoCase(each.m_name, name); });
  return getParamValue(int(item - m_items.begin()), out, log);
}

bool HttpRequestData::getParamValue(int index, StringBuffer& out, LogBase& log) const {
  const HttpRequestItem* item = itemAt(index);
  if (!item) return false;
  return item->m_isFile ? out.loadFromFile(XString(item->m_fileName.c_str()), log) : out.append(item->data());
}

void HttpRequestData::removeParam(string_view name) {
  const auto item = std::ranges::find_if(m_items, [=](const auto& each) { return each.m_name == name; });
  if (item != m_items.end()) m_items.erase(item);
}

bool HttpRequestData::addSubHeader(int index, string_view name, const char* value, LogBase& log) {
  if (!itemAt(index) || index > 1000) return refuse("No HTTP request part at the specified index.", log);
  HttpRequestItem& item = m_items[size_t(index)];
  if (sameNoCase(trimmedView(name), "Content-Type")) {
    item.m_contentType = trimmedView(value);
    return true;
  }
  auto headers = std::make_shared<MimeHeader>();  // copies of the item share the old one
  headers->m_control.m_plainValues = true;
  if (item.m_headers) headers->copyFrom(*item.m_headers);
  headers->replaceFieldEx(name, value, false, true, log);
  item.m_headers = std::move(headers);
  return true;
}

void HttpRequestData::copyToParamSet(_qxParamSet& out) const {
  out.clearAllParams();
  for (const HttpRequestItem& item : m_items) out.addParam(item.m_name.c_str(), std::string(item.data()).c_str(), true);
}

void HttpRequestData::logParams(LogBase& log) const {
  const LogContextExitor context(log, "requestParams");
  for (const HttpRequestItem& item : m_items) {
    const LogContextExitor itemContext(log, "requestItem");
    log.LogData("name", item.m_name.c_str());
    if (!item.m_contentType.empty()) log.LogData("contentType", item.m_contentType.c_str());
    if (!item.m_fileName.empty()) log.LogData("fileOnDisk", item.m_fileName.c_str());
    if (item.m_isFile) continue;
    if ((item.m_isText || item.m_contentType.starts_with("text")) && item.data().size() < 1024) {
      log.LogData("value", maskSecretValue(item.m_name, item.data()).c_str());
    } else {
      log.LogDataInt64("numValueBytes", int64_t(item.data().size()));
    }
  }
}

bool HttpRequestData::hasFiles() const {
  return std::ranges::any_of(m_items, [](const HttpRequestItem& item) { return item.m_isFile || !item.m_isText; });
}

int64_t HttpRequestData::heapBytes() const {
  auto total = int64_t(bodyBytes().size());
  for (const HttpRequestItem& item : m_items) total += int64_t(item.data().size());
  return total;
}

// ---- A body of bytes or from a file ----

void HttpRequestData::setBody(DataBuffer& bytes) {
  clearBody();
  auto body = std::make_shared<DataBuffer>();
  body->takeData(bytes);
  m_body = std::move(body);
}

void HttpRequestData::setBodyFile(string_view path, int64_t offset, int64_t numBytes) {
  clearBody();
  m_bodyFile = path;
  m_fileOffset = std::max<int64_t>(offset, 0);
  m_fileCount = std::max<int64_t>(numBytes, 0);
}

void HttpRequestData::clearBody() {
  m_body.reset();
  m_bodyFile.clear();
  m_fileOffset = m_fileCount = 0;
}

bool HttpRequestData::getBodyFileSize(int64_t& size, LogBase& log) const {
  bool ok = false;
  size = std::max<int64_t>(FileSys::fileSizeUtf8_64(m_bodyFile.c_str(), &log, ok) - m_fileOffset, 0);
  if (m_fileCount > 0) size = std::min(size, m_fileCount);
  return ok;
}

// ---- Parameters as a text ----

void HttpRequestData::genUrlEncodedParams(string_view charset, StringBuffer& out) const {
  CharsetText text(charset);
  bool isFirst = true;
  for (const HttpRequestItem& item : m_items) {
    if (item.m_name.empty()) continue;
    if (!isFirst) out.appendChar('&');
    isFirst = false;
    appendParamName(text.of(item.m_name), out);
    if (item.data().empty() && item.m_bareName) continue;
    out.appendChar('=');
    const string_view value = text.of(item.data());
    ContentCoding::urlEncode(value.data(), value.size(), out);
  }
}

void HttpRequestData::genRawParams(string_view charset, StringBuffer& out) const {
  CharsetText text(charset);
  bool isFirst = true;
  for (const HttpRequestItem& item : m_items) {
    if (item.m_name.empty()) continue;
    if (!isFirst) out.appendChar('&');
    isFirst = false;
    out.append(text.of(item.m_name));
    out.appendChar('=');
    out.append(text.of(item.data()));
  }
}

bool HttpRequestData::genParamText(int index, string_view charset, StringBuffer& out, LogBase& log) const {
  StringBuffer value;
  return getParamValue(index, value, log) && out.append(CharsetText(charset).of(value.view()));
}

// ---- The body as it is sent ----

// Counts what goes through it, and writes it when there is an output. Small pieces leave together.
class HttpRequestData::Writer {
 public:
  explicit Writer(LogBase& log) : m_log(log) {}
  Writer(_qxOutput& out, _qxIoParams& io, LogBase& log) : m_out(&out), m_io(&io), m_log(log) {}

  bool isCounting() const { return !m_out; }
  int64_t count() const { return m_count; }
  void report(const char* name, string_view value) const {
    if (m_io && m_io->m_monitor) m_io->m_monitor->progressInfo(name, std::string(value).c_str());
  }

  bool write(string_view bytes) {
    m_count += int64_t(bytes.size());
    if (!m_out) return true;
    if (m_pending.size() + bytes.size() <= kPiece) {
      m_pending += bytes;
      return true;
    }
    return flush() && m_out->writeBytes(bytes.data(), bytes.size(), *m_io, m_log);
  }
  bool writeFile(const std::string& path, int64_t offset, int64_t size) {
    m_count += size;
    if (!m_out || size == 0) return true;
    FileDataSource file;
    if (!flush()) return false;
    if (file.openDataSourceFileUtf8(path.c_str(), m_log) && (offset == 0 || file.seekSource(offset, m_log)) &&
        file.copyNToOutput(*m_out, size, *m_io, MaxWait::hours(), m_log))
      return true;
    return refuse("Failed to copy file data to output.", "filename", path.c_str(), m_log);
  }
  bool flush() {
    const bool ok = m_pending.empty() || m_out->writeBytes(m_pending.data(), m_pending.size(), *m_io, m_log);
    m_pending.clear();
    return ok;
  }

 private:
  static constexpr size_t kPiece = 65536;

  _qxOutput* m_out = nullptr;
  _qxIoParams* m_io = nullptr;
  LogBase& m_log;
  int64_t m_count = 0;
  std::string m_pending;
};

bool HttpRequestData::writeParts(Writer& writer, std::vector<int64_t>& fileSizes, LogBase& log) const {
  const LogContextExitor context(log, "genMultipartFormData", !writer.isCounting());
  CharsetText text(m_form.charset);
  // One carrier wants its headers written in a way of its own.
  const bool smallLetters = std::ranges::any_of(
      m_items, [](const HttpRequestItem& item) { return item.m_contentType == "application/x-ups-binary"; });
  StringBuffer header;
  for (size_t i = 0; i < m_items.size(); ++i) {
    const HttpRequestItem& item = m_items[i];
    header.clear();
    header.append3("--", m_form.boundary.c_str(), "\r\n");
    const bool hasDisposition = item.m_headers && item.m_headers->hasField("Content-Disposition");
    if (!hasDisposition) {
      header.append("Content-Disposition: form-data");
      if (!item.m_name.empty()) {
        header.append("; name=");
        appendFormName(item.m_name, header);
      }
      if (!item.m_fileName.empty()) {
        header.append("; filename=");
        appendFormName(withoutFolder(item.m_fileName), header);
        writer.report("UploadFilename", item.m_fileName);
      }
      header.appendCRLF();
    }
    if (const std::string type = contentTypeOf(item); !type.empty()) appendHeaderLine("Content-Type", type, header);
    if (item.m_headers) {
      const MimeHeader::HttpSkip skip{.contentLength = true, .expect = true, .transferEncoding = true};
      item.m_headers->getMimeHeaderHttp2(header, CodePage::utf8, skip, log);
    }

    if (item.m_isFile && writer.isCounting()) {
      bool ok = false;
      fileSizes[i] = FileSys::fileSizeUtf8_64(item.m_fileName.c_str(), &log, ok);
      if (!ok) return false;
    }
    const string_view data = item.m_isText ? text.of(item.data()) : item.data();
    if (item.m_headers && item.m_headers->hasField("Content-Length")) {
      const int64_t size = item.m_isFile ? fileSizes[i] : int64_t(data.size());
      appendHeaderLine("Content-Length", std::to_string(size), header);
    }
    header.appendCRLF();
    if (smallLetters) {
      header.replaceFirstOccurrence("Content-Length", "Content-length");
      header.replaceFirstOccurrence("Content-Type", "Content-type");
    }
    writer.report("SubPartHeader", header.view());
    if (!writer.write(header.view())) return refuse("Failed to send HTTP sub-header to output.", log);
    if (!(item.m_isFile ? writer.writeFile(item.m_fileName, 0, fileSizes[i]) : writer.write(data)))
      return refuse("Failed to write in-memory data to output.", log);
    if (!writer.write("\r\n")) return false;
  }
  return writer.write("--" + m_form.boundary + "--\r\n") ||
         refuse("Failed to send final boundary string to output.", log);
}

bool HttpRequestData::prepareBody(BodyKind kind, Form form, int64_t& size, LogBase& log) {
  m_kind = kind;
  m_form = std::move(form);
  m_size = 0;
  m_fileSizes.assign(m_items.size(), 0);
  bool ok = true;
  if ((kind == BodyKind::kFormData || kind == BodyKind::kMultipart) && !m_items.empty()) {
    Writer writer(log);
    ok = writeParts(writer, m_fileSizes, log);
    m_size = writer.count();
  } else if (kind == BodyKind::kParams) {
    m_size = int64_t(m_form.params.size());
  } else if (kind == BodyKind::kFile) {
    ok = getBodyFileSize(m_size, log);
  } else if (kind != BodyKind::kNone) {
    m_size = int64_t(bodyBytes().size());
  }
  size = m_size;
  return ok;
}

bool HttpRequestData::writeBody(_qxOutput& out, _qxIoParams& io, LogBase& log) const {
  Writer writer(out, io, log);
  bool ok = true;
  if ((m_kind == BodyKind::kFormData || m_kind == BodyKind::kMultipart) && !m_items.empty()) {
    std::vector<int64_t> fileSizes = m_fileSizes;
    ok = writeParts(writer, fileSizes, log);
  } else if (m_kind == BodyKind::kParams) {
    ok = writer.write(m_form.params);
  } else if (m_kind == BodyKind::kFile) {
    ok = writer.writeFile(m_bodyFile, m_fileOffset, m_size);
  } else if (m_kind != BodyKind::kNone) {
    ok = writer.write(bodyBytes());
  }
  return ok && writer.flush();
}

}  // namespace tolvane
