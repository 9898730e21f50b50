#include "archive/zip/zip_archive.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/handle_cost.h"
#include "io/output.h"

namespace tolvane {

using namespace zip;

static bool hasSignature(const uint8_t* bytes, Signature signature) { return readUint32(true, bytes) == signature; }

// ---- opening ----

std::shared_ptr<ZipArchive> ZipArchive::openFile(const char* path, LogBase& log) {
  auto archive = std::make_shared<ZipArchive>();
  return archive->m_data.setDataFromFileUtf8(path, log) && archive->read(log) ? archive : nullptr;
}

std::shared_ptr<ZipArchive> ZipArchive::openBytes(DataBuffer& bytes, LogBase& log) {
  auto archive = std::make_shared<ZipArchive>();
  return archive->m_data.takeDataBuffer(bytes) && archive->read(log) ? archive : nullptr;
}

bool ZipArchive::read(LogBase& log) {
  LogContextExitor context(log, "openFromMemData");
  if (!readEndRecords(log)) return refuse("Failed to get central dir locations.", log);
  log.LogDataInt64(m_end.countIn64 ? "numCentralDirEntries64" : "numCentralDirEntries", m_end.count);
  log.LogDataInt64(m_end.sizeIn64 ? "szCentralDir64" : "szCentralDir", m_end.directorySize);
  log.LogDataInt64(m_end.offsetIn64 ? "posCentralDir64" : "posCentralDir", m_end.directoryOffset);
  if (!m_end.comment.empty()) {
    log.LogDataInt64("commentLen", m_end.comment.size());
    log.LogData("comment", m_end.comment.c_str());
  }
  return readDirectory(log);
}

// The last one that ends within the archive, its comment included.
static const uint8_t* findEndRecord(const uint8_t* tail, uint32_t size) {
  for (uint32_t room = kEndSize; room <= size; ++room) {
    const uint8_t* record = tail + size - room;
    if (hasSignature(record, kEndSignature) && readUint16(true, record + kEndSize - 2) <= room - kEndSize)
      return record;
  }
  return nullptr;
}

bool ZipArchive::readEndRecords(LogBase& log) {
  constexpr int64_t kSearched = 0x10400;  // the longest comment, and a little more
  const uint32_t size = uint32_t(std::min(m_data.getSize64(), kSearched));
  const int64_t start = m_data.getSize64() - size;
  const uint8_t* tail = size ? m_data.getBytesAtExact(start, size, log) : nullptr;
  if (size && !tail) return refuse("Failed to read end chunk.", log);
  const uint8_t* record = findEndRecord(tail, size);
  if (!record) return refuse("Failed to find end-of-central-directory-record.", log);

  FieldReader in(record + 8);  // behind the signature and the numbers of disks
  m_end.count = in.u16();
  in.u16();  // the count for all disks
  m_end.directorySize = in.u32();
  m_end.directoryOffset = in.u32();
  m_end.comment = in.text(in.u16());
  m_endOffset = start + (record - tail);
  return readZip64End(m_endOffset, log);
}

bool ZipArchive::readZip64End(uint64_t endPosition, LogBase& log) {
  uint8_t locator[kLocatorSize], record[kEnd64Size];
  if (endPosition < kLocatorSize + kEnd64Size) return true;
  if (!m_data.readAt(endPosition - kLocatorSize, locator, kLocatorSize, log)) return false;
  if (!hasSignature(locator, kLocatorSignature)) return true;
  log.LogInfo("Found Zip64 end-of-central-dir-locator.");
  const uint64_t position = readUint64(true, locator + 8);
  if (!m_data.readAt(position, record, kEnd64Size, log))
    return refuse("Failed to read the Zip64 end-of-central-dir-record.", log);
  if (!hasSignature(record, kEnd64Signature)) return true;
  log.LogInfo("Found Zip64 end-of-central-dir-record.");

  FieldReader in(record + sizeof kEnd64Signature);
  const uint64_t extensibleSize = in.u64() - (kEnd64Size - 12);
  in.u16();  // made by
  m_end.version = in.u16();
  in.text(16);  // disks, and the count for this one
  const auto widen = [&](uint64_t& value, uint32_t mark) {
    const uint64_t wide = in.u64();
    if (value != mark) return false;
    value = wide;
    return true;
  };
  m_endOffset = position;
  m_end.zip64 = true;
  m_end.countIn64 = widen(m_end.count, kMax16);
  m_end.sizeIn64 = widen(m_end.directorySize, kMax32);
  m_end.offsetIn64 = widen(m_end.directoryOffset, kMax32);
  if (extensibleSize == 0 || extensibleSize > kMax16 || position + kEnd64Size + extensibleSize > endPosition)
    return true;
  m_end.extensibleData.resize(extensibleSize);
  return m_data.readAt(position + kEnd64Size, m_end.extensibleData.data(), uint32_t(extensibleSize), log);
}

bool ZipArchive::readDirectory(LogBase& log) {
  const uint64_t archiveSize = m_data.getSize64(), offset = m_end.directoryOffset;
  const uint64_t size = std::min(m_end.directorySize, archiveSize - std::min(offset, archiveSize));
  uint8_t* bytes = size < kMax32 ? m_directory.getAppendPtr(size) : nullptr;
  if (size && !bytes) return refuse("The central directory is too large.", log);
  if (size && !m_data.readAt(offset, bytes, uint32_t(size), log)) return false;

  m_records.reserve(std::min(m_end.count, size / kCentralSize));
  uint32_t at = 0;
  const auto stop = [&](const char* why) {
    log.LogError(why);
    log.LogDataInt64("index", count());
    log.LogDataInt64("filePos", offset + at);
    return false;
  };
  // Writers without ZIP64 let the count run over, and it can be damaged. Whoever believed it would lose entries at the
  // next write.
  const auto hasRecord = [&] { return size - at >= kCentralSize && hasSignature(bytes + at, kCentralSignature); };
  for (; count() < m_end.count || hasRecord(); at += centralLength(bytes + at)) {
    if (!hasRecord()) return stop("Did not find central file header signature.");
    if (size - at < centralLength(bytes + at)) return stop("Failed to access Nth central directory header.");
    m_records.push_back(at);
  }
  m_end.count = count();
  m_directory.addToSize(at);
  return true;
}

bool ZipArchive::findFront(uint64_t& size, LogBase& log) const {
  constexpr char kMark[] = {'P', 'K'};  // the marks of split archives, and what is left of a removed entry
  size = count() ? m_end.directoryOffset : m_endOffset;
  for (uint32_t i = 0; i < count(); ++i) size = std::min(size, header(i).localOffset);
  char start[sizeof kMark];
  if (size < sizeof start) return true;
  if (!m_data.readAt(0, start, sizeof start, log)) return false;
  if (std::ranges::equal(start, kMark)) size = 0;
  return true;
}

int64_t ZipArchive::heapBytes() const {
  return int64_t(m_directory.getCapacity() + m_records.capacity() * sizeof m_records[0]) +
         (m_data.isFileBacked() ? kHeapBytesOfHandle : m_data.getSize64());
}

// ---- where entries end ----

void ZipArchive::findLimits() const {
  std::vector<std::pair<uint64_t, uint32_t>> starts(count());
  for (uint32_t i = 0; i < count(); ++i) starts[i] = {header(i).localOffset, i};
  if (!std::is_sorted(starts.begin(), starts.end())) std::sort(starts.begin(), starts.end());
  m_limits.resize(count());
  for (size_t i = 0; i < starts.size(); ++i)
    m_limits[starts[i].second] =
        std::min(m_end.directoryOffset, i + 1 < starts.size() ? starts[i + 1].first : UINT64_MAX);
}

uint64_t ZipArchive::limitOf(uint32_t index) const {
  std::call_once(m_limitsFound, [this] { findLimits(); });
  return m_limits[index];
}

// ---- the bytes of an entry ----

constexpr uint32_t kWindowSize = 1 << 18;
static_assert(kWindowSize >= kLocalSize + 2 * kMax16, "a local header fits into the first window");

bool ZipStoredData::fillWindow(uint64_t available, LogBase& log) {
  const uint32_t n = uint32_t(std::min<uint64_t>(available, kWindowSize));
  uint8_t* bytes = m_window.getAppendPtr(n);
  if (!bytes || !m_archive->data().readAt(m_nextOffset, bytes, n, log)) return false;
  m_unread = {bytes, n};
  m_nextOffset += n;
  return true;
}

bool ZipStoredData::open(const ZipArchive& archive, uint32_t index, LogBase& log) {
  m_archive = &archive;
  m_central = archive.header(index);
  const auto stop = [&](const char* why) {
    log.LogError(why);
    log.LogDataInt64("filePosition", m_central.localOffset);
    return false;
  };
  constexpr const char* kOverlap = "The entry runs into another one, or into the central directory.";
  const uint64_t limit = archive.limitOf(index), room = limit - std::min(m_central.localOffset, limit);
  if (room < kLocalSize) return stop(kOverlap);
  m_nextOffset = m_central.localOffset;
  if (!fillWindow(room, log) || !hasSignature(m_unread.data(), kLocalSignature))
    return stop("Failed to access local file header");
  const uint32_t length = localLength(m_unread.data());
  if (length > room || m_central.compressedSize > room - length) return stop(kOverlap);
  m_localBytes.assign(reinterpret_cast<const char*>(m_unread.data()), length);
  m_local = parseLocal(reinterpret_cast<const uint8_t*>(m_localBytes.data()));
  m_unread = m_unread.subspan(length);
  m_remaining = m_central.compressedSize;
  return true;
}

// Some writers leave a file that grew under their hands with its old size in the directory. But that is the size which
// an application looks at before it extracts an entry, so the local header is not believed far beyond it.
uint64_t ZipStoredData::statedSize() const {
  constexpr uint64_t kAlwaysBelieved = 1 << 20;
  const bool grew =
      m_local.size > m_central.size && m_local.size - m_central.size <= std::max(m_central.size, kAlwaysBelieved);
  return grew ? m_local.size : m_central.size;
}

bool ZipStoredData::nextPiece(std::span<uint8_t>& piece, LogBase& log, uint64_t maxBytes) {
  if (m_unread.empty() && m_remaining && !fillWindow(m_remaining, log)) return false;
  piece = m_unread.first(std::min<uint64_t>({m_unread.size(), m_remaining, maxBytes}));
  m_unread = m_unread.subspan(piece.size());
  m_remaining -= piece.size();
  return !m_cipher || m_cipher->decodeInPlace(piece.data(), uint32_t(piece.size()));
}

bool ZipStoredData::readExactly(uint8_t* out, uint32_t n, LogBase& log) {
  if (n > m_remaining) return false;
  for (std::span<uint8_t> piece; n; n -= uint32_t(piece.size())) {
    if (!nextPiece(piece, log, n)) return false;
    out = std::copy(piece.begin(), piece.end(), out);
  }
  return true;
}

bool ZipStoredData::copyRest(_qxOutput& out, _qxIoParams& io, LogBase& log) {
  for (std::span<uint8_t> piece; m_remaining;) {
    if (!nextPiece(piece, log) || !out.writeBytes(piece.data(), piece.size(), io, log)) return false;
    if (!reportRead(uint32_t(piece.size()), io, "aborted by application", log)) return false;
  }
  return true;
}

void ZipStoredData::beginDecrypting(DataTransform& cipher, uint32_t trailerSize) {
  m_cipher = &cipher;
  m_trailerSize = uint32_t(std::min<uint64_t>(trailerSize, m_remaining));
  m_remaining -= m_trailerSize;
}

bool ZipStoredData::readTrailer(uint8_t* out, LogBase& log) {
  for (std::span<uint8_t> piece; m_remaining;)
    if (!nextPiece(piece, log)) return false;
  m_cipher = nullptr;
  m_remaining = m_trailerSize;
  return readExactly(out, m_trailerSize, log);
}

bool ZipStoredData::readSource(void* out, uint32_t maxBytes, uint32_t& numRead, bool& ended, _qxIoParams&, MaxWait,
                               LogBase& log) {
  numRead = uint32_t(std::min<uint64_t>(maxBytes, m_remaining));
  ended = numRead == m_remaining;
  return readExactly(static_cast<uint8_t*>(out), numRead, log);
}

}  // namespace tolvane
