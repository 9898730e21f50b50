#include "http/client/http_file.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/response_header.h"
#include "io/limited_buffer.h"

namespace tolvane {

static bool endsNoCase(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && sameNoCase(text.substr(text.size() - end.size()), end);
}

bool HttpFile::staysPacked() const { return endsNoCase(m_path, ".gz") || endsNoCase(m_path, ".tgz"); }

bool HttpFile::open(const HttpResponseHeader& response, LogBase& log) {
  m_file.closeFile();
  m_added = m_numPacked = 0;
  m_start.clear();
  const bool isPacked = response.hasFieldWithValue("Content-Encoding", "gzip") ||
                        response.hasFieldWithValue("Content-Encoding", "x-gzip");
  m_packing = isPacked && !staysPacked() ? Packing::Unknown : Packing::Plain;
  if (isPacked && staysPacked()) log.LogInfo("Skipped ungzip because the file downloaded is a .gz/.tgz");
  if (m_mode == Mode::Append) log.LogInfo("opening for append.");
  if (m_mode == Mode::Whole) return m_file.begin(XString(m_path.c_str()), XString(), log);
  uint32_t error = 0;
  return m_file.open(m_path.c_str(), m_mode == Mode::Append ? OutputFile::kAppend : OutputFile::kReplace, error, log);
}

// ---- writing ----

bool HttpFile::store(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  const uint64_t limit = m_limit != 0                 ? m_limit
                         : m_packing == Packing::Gzip ? mostUnpacked(uint64_t(m_numPacked), kLargeFile)
                                                      : UINT64_MAX;
  if (uint64_t(m_added) + n > limit) return refuse("The unpacked response body is too large.", log);
  m_added += n;
  return m_file.writeBytes(bytes, n, io, log);
}

class HttpFile::Unpacked : public _qxOutput {
 public:
  explicit Unpacked(HttpFile& file) : m_target(file) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return m_target.store(bytes, n, io, log);
  }

 private:
  HttpFile& m_target;
};

bool HttpFile::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (m_packing == Packing::Unknown) {
    m_start.append(static_cast<const char*>(bytes), n);
    if (m_start.size() < 2) return true;
    m_packing = m_start.starts_with("\x1F\x8B") ? Packing::Gzip : Packing::Plain;
    if (m_packing == Packing::Gzip) m_gzip.begin({});
    const std::string start = std::exchange(m_start, {});
    return _writeBytes(start.data(), uint32_t(start.size()), io, log);
  }
  if (m_packing == Packing::Plain) return store(bytes, n, io, log);
  Unpacked out(*this);
  m_numPacked += n;
  return m_gzip.more(static_cast<const uint8_t*>(bytes), n, out, io, log);
}

bool HttpFile::finish(bool isWhole, _qxIoParams& io, LogBase& log) {
  const bool ok = (m_start.empty() || store(m_start.data(), uint32_t(m_start.size()), io, log)) &&
                  (m_packing != Packing::Gzip || m_gzip.end(log));
  const bool isKept = m_mode != Mode::Whole || !ok || !isWhole || m_file.commit(log);
  m_file.closeFile();
  return isKept && (ok || refuse("Failed to ungzip response data.", log));
}

}  // namespace tolvane
