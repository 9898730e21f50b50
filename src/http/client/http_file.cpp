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
  m_added = 0;
  m_unpacker.reset();
  const BodyCoding coding = bodyCodingOf(response);
  const bool isKeptPacked = coding == BodyCoding::Gzip && staysPacked();
  if (coding != BodyCoding::None && !isKeptPacked) m_unpacker.emplace(coding, m_store, kLargeFile);
  if (isKeptPacked) log.LogInfo("Skipped ungzip because the file downloaded is a .gz/.tgz");
  if (m_mode == Mode::Append) log.LogInfo("opening for append.");
  if (m_mode == Mode::Whole) return m_file.begin(XString(m_path.c_str()), XString(), log);
  uint32_t error = 0;
  return m_file.open(m_path.c_str(), m_mode == Mode::Append ? OutputFile::kAppend : OutputFile::kReplace, error, log);
}

// ---- writing ----

bool HttpFile::Store::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (file.m_limit != 0 && uint64_t(file.m_added) + n > file.m_limit)
    return refuse("The unpacked response body is too large.", log);
  file.m_added += n;
  return file.m_file.writeBytes(bytes, n, io, log);
}

bool HttpFile::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  return m_unpacker ? m_unpacker->writeBytes(bytes, n, io, log) : m_store.writeBytes(bytes, n, io, log);
}

bool HttpFile::finish(bool isWhole, _qxIoParams& io, LogBase& log) {
  const bool ok = !m_unpacker || m_unpacker->end(io, log);
  const bool isKept = m_mode != Mode::Whole || !ok || !isWhole || m_file.commit(log);
  const bool isClosed = m_file.finish(log);
  return isKept && isClosed && (ok || refuse("Failed to ungzip response data.", log));
}

}  // namespace tolvane
