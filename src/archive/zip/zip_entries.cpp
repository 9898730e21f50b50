/*
 * Supplies the names, times and content of Zip entries. An entry of an opened archive decodes its
 * record again at each question, while a new one opens a file or looks at bytes in memory. What
 * the application has set takes precedence over the name, comment and times from the source.
 * Content is handed out as a ZipContent, whose null source marks failure.
 */
#include "archive/zip/zip_entries.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "io/file_list.h"
#include "platform/system.h"

namespace tolvane {

bool mayHoldData(std::string_view name, const DataBuffer& bytes, LogBase& log) {
  // Without data each name passes; "docs/" with even one byte is refused.
  return bytes.isEmpty() || !(name.ends_with('/') || name.ends_with('\\')) ||
         refuse("A name that ends in \"/\" is that of a folder, which holds no data.", log);
}

const ZipEntryMapped* ZipEntryBase::asMapped() const {
  return kind() == kMapped ? static_cast<const ZipEntryMapped*>(this) : nullptr;
}

const ZipEntryNew* ZipEntryBase::asNew() const {
  return kind() == kMapped ? nullptr : static_cast<const ZipEntryNew*>(this);
}

TolvaneSysTime ZipEntryBase::getLocalTime() const {
  const auto seconds = getUtcTime();
  // The time has no known zone here, so it is converted as it stands instead of being shifted by
  // toLocalTime.
  if (!seconds) return getLastModTime().toSysTime();
  TolvaneSysTime time;
  time.setFromUnixTime64(false, *seconds);
  time.toLocalTime();
  return time;
}

// Its 32 bits have a sign, and run over in 2038. The other time of the entry does not.
std::optional<int64_t> ZipEntryMapped::getFileUtcTime() const {
  const zip::Header header = this->header();
  const auto seconds = zip::findUtcTime(header.extra);
  // A stored -2147483648 beside a DOS time past INT32_MAX becomes 2147483648, one second after the
  // signed range ends. Without such a DOS time it stays negative, a date before 1970.
  const bool ranOver = seconds && *seconds < 0 && header.modified.toUnixTime() > INT32_MAX;
  return ranOver ? *seconds + (int64_t{1} << 32) : seconds;
}

std::string ZipEntryMapped::getFileName() const {
  return path ? *path : header().decodedName(m_archive->m_nameCodePage);
}

std::string ZipEntryMapped::getComment() const {
  return comment ? *comment : header().decodedComment(m_archive->m_nameCodePage);
}

ZipEntryNew::ZipEntryNew(std::string name) { path = withSlashes(std::move(name)); }

static ZipContent contentOf(std::string_view bytes) {
  auto source = std::make_unique<MemoryDataSource>();
  source->initializeMemSource(bytes.data(), bytes.size());
  ZipContent content;
  content.source = std::move(source);
  content.size = bytes.size();
  return content;
}

// ---- files and directories ----

ZipEntryFile::ZipEntryFile(std::string name, const qxFileInfo& file)
    : ZipEntryNew(std::move(name)),
      m_localPath(file.path),
      m_size(file.size),
      m_modified(file.lastWrite.seconds),
      m_attributes(file.attributes) {}

ZipEntryFile::ZipEntryFile(std::string name)
    : ZipEntryNew(std::move(name)), m_modified(currentUnixTime()), m_attributes(kAttributeDirectory) {}

ZipEntryBase::Kind ZipEntryFile::kind() const { return m_attributes & kAttributeDirectory ? kDirectory : kFile; }

ZipContent ZipEntryFile::openContent(LogBase& log) const {
  // An empty source and not a null one, because null would mean that opening failed.
  if (isDirectory()) return contentOf({});
  ZipContent content;
  FileStatus status;
  auto source = std::make_unique<FileDataSource>();
  // The file is looked up anew, since it may have changed after it was listed; the size handed on
  // is this one and not m_size.
  if (!FileSys::status(m_localPath.c_str(), status)) {
    // The error code is read before anything is logged, as a later system call could replace it.
    content.notFound = getLastError() == kErrorFileNotFound || getLastError() == kErrorPathNotFound;
    content.accessDenied = getLastError() == kErrorAccessDenied;
    log.LogLastWindowsError();
    log.LogData("path", m_localPath.c_str());
  } else if (status.kind != FileKind::File) {
    log.LogError("The path no longer names a regular file.");
    log.LogData("path", m_localPath.c_str());
  } else if (!source->openDataSourceFileUtf8(m_localPath.c_str(), log)) {
    content.notFound = source->m_fileNotFound;
    content.accessDenied = source->m_accessDenied;
  } else {
    content = {std::move(source), status.size, status};
  }
  return content;
}

// ---- bytes ----

bool ZipEntryData::take(DataBuffer& bytes) {
  // A new buffer and not the old one refilled: copies of this entry may still look into that.
  m_buffer = std::make_shared<DataBuffer>();
  const bool ok = m_buffer->takeData(bytes);
  m_bytes = m_buffer->view();
  return ok;
}

bool ZipEntryData::append(std::string_view bytes) {
  const size_t size = m_bytes.size();
  // Appending in place needs a view that reaches the buffer's end, and enough room that the bytes
  // don't move under other copies. If two copies see 10 bytes and one appends 5, the buffer holds
  // 15; the other still sees 10 and so must take a buffer of its own.
  if (!m_buffer || m_buffer->getSize() != size || m_buffer->getCapacity() - size < bytes.size()) {
    auto larger = std::make_shared<DataBuffer>();
    const size_t needed = size + bytes.size();
    // Doubling keeps repeated small appends cheap: 100 bytes plus 10 ask for 200, plus 150 for
    // 250. The doubling stops at UINT32_MAX, unless more is needed.
    if (!larger->ensureBuffer(std::max(needed, std::min<size_t>(2 * size, UINT32_MAX))) || !larger->append(m_bytes))
      return false;
    // Only now may the old buffer go, since m_bytes pointed into it during the copy. A failure
    // before this leaves the entry as it was.
    m_buffer = std::move(larger);
  }
  const bool ok = m_buffer->append(bytes);
  m_bytes = m_buffer->view();
  return ok;
}

ZipContent ZipEntryData::openContent(LogBase&) const { return contentOf(m_bytes); }

// Unless a time was set, this is the moment of the question, so two calls may differ.
zip::DosTime ZipEntryData::getFileTime() const { return zip::DosTime::fromUnixTime(currentUnixTime()); }
std::optional<int64_t> ZipEntryData::getFileUtcTime() const { return currentUnixTime(); }

}  // namespace tolvane
