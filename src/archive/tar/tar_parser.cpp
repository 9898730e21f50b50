/*
 * Cuts a stream of bytes into headers, records and data with a small state machine, and tells the
 * derived class what it meets. feed() hands its bytes to step() until they are used up; step()
 * takes what the current stage still needs, and enter() and leaveStage() move on to the next one.
 * The stage, the length that is left and a half-filled block are members, so a piece may end
 * anywhere. Once the walk has ended or failed, no more bytes are looked at.
 */
#include "archive/tar/tar_parser.h"

#include <memory>

#include "core/log/refuse.h"
#include "io/data_source.h"

namespace tolvane {

constexpr int64_t kMaxRecordSize = 100000;
// Where the header of a sparse file, and each block of its map, say that another such block follows.
constexpr size_t kHeaderContinuesAt = 482, kMapContinuesAt = 504;

static std::string_view take(std::string_view& bytes, uint64_t n) {
  const std::string_view taken = bytes.substr(0, n);
  bytes.remove_prefix(taken.size());
  return taken;
}

bool TarParser::readAll(DataSource& source, int64_t size, ProgressMonitor* monitor) {
  constexpr uint32_t kAfterSeek = 16 << 10;  // behind a large file that was not wanted, the next may be another
  const auto window = std::make_unique_for_overwrite<char[]>(kTarWindowSize);
  source.m_progressByBytes = true;
  while (!isOver() && !source.endOfStream()) {
    uint32_t wanted = kTarWindowSize, n = 0;
    if (m_stage == Stage::Skipped && size > 0) {
      // Data that is said to reach past the end of the source is not skipped. The stage then stays
      // Skipped, and finish() reports the unexpected end.
      if (m_left > uint64_t(size - source.position()) || !source.skip(int64_t(m_left), m_log)) break;
      if (monitor) monitor->consumeProgressNoAbort(int64_t(m_left), m_log);
      leaveStage();
      wanted = kAfterSeek;
    }
    if (!source.readSource(window.get(), wanted, n, monitor, m_log) || !feed({window.get(), n})) return false;
  }
  return finish();
}

bool TarParser::feed(std::string_view bytes) {
  while (!bytes.empty() && !isOver())
    if (!step(bytes)) m_stage = Stage::Failed;
  return m_stage != Stage::Failed;
}

// Without an end mark the input may stop only between entries, and only in Stream mode. Padding
// counts as between entries, so missing fill bytes do no harm there, and an empty stream succeeds.
bool TarParser::finish() {
  if (isOver()) return m_stage == Stage::Ended;
  if (m_stage != Stage::Header && m_stage != Stage::Padding) {
    if (m_stage == Stage::Record)
      m_log.LogError(m_header.typeflag == TarType::kPax ? "Failed to read PAX extended header."
                                                        : "Failed to read long filename header.");
    m_log.LogError("Unexpected end of archive file.");
    m_log.LogData("entry", m_header.path.c_str());
    return false;
  }
  if (m_mode != Mode::Stream) {
    nameOtherFormat(m_block.bytes().substr(0, m_blockSize));
    return refuse("Failed to read TAR header.", m_log);
  }
  if (m_blockSize) m_log.LogError("Improperly terminated TAR archive.");
  return true;
}

bool TarParser::step(std::string_view& bytes) {
  if (m_stage == Stage::Header) return !takeBlock(bytes) || readHeader();
  // A nonzero byte at 504 means that another block of the map follows: the stage stays, and that
  // block overwrites this one.
  if (m_stage == Stage::SparseMap) return !takeBlock(bytes) || m_block.bytes()[kMapContinuesAt] || beginData();
  const std::string_view piece = take(bytes, m_left);
  m_left -= piece.size();
  if (m_stage == Stage::Record) m_record += piece;
  if (m_stage == Stage::Data && !entryData(piece)) return false;
  return m_left > 0 || leaveStage();
}

// True when the block is whole.
bool TarParser::takeBlock(std::string_view& bytes) {
  const std::string_view piece = take(bytes, kTarBlockSize - m_blockSize);
  m_blockSize += piece.copy(reinterpret_cast<char*>(&m_block) + m_blockSize, piece.size());
  // With 500 bytes held and 300 offered, 12 are taken and the count wraps from 512 to 0, the sign
  // of a whole block.
  m_blockSize %= kTarBlockSize;
  return m_blockSize == 0;
}

bool TarParser::enter(Stage stage, uint64_t length) {
  m_stage = stage;
  m_left = length;
  // A stage without length is left at once. Otherwise an empty file at the very end of the input
  // would stay in Data, and finish() would report an unexpected end.
  return m_left > 0 || leaveStage();
}

bool TarParser::leaveStage() {
  if (m_stage == Stage::Padding) {
    m_stage = Stage::Header;
    return true;
  }
  if (m_stage == Stage::Record && !endRecord()) return false;
  if (m_stage == Stage::Data && !endEntry(m_header)) return false;
  // endEntry() may have called stop(), and entering Padding would undo that. A size of 1000 needs
  // 24 bytes of padding, one of 1024 none.
  return isOver() || enter(Stage::Padding, tarPadding(m_header.size));
}

// What is taken for an archive most often.
void TarParser::nameOtherFormat(std::string_view start) {
  static constexpr std::pair<std::string_view, const char*> kFormats[] = {
      {"PK\3\4", "This is a .zip archive, not a TAR archive."},
      {"\x1f\x8b", "This is compressed by gzip: UntarGz extracts it."},
      {"\x1f\x9d", "This is compressed by compress: UntarZ extracts it."},
      {"BZh", "This is compressed by bzip2: UntarBz2 extracts it."},
  };
  for (const auto& [mark, what] : kFormats)
    if (start.starts_with(mark)) m_log.LogError(what);
}

bool TarParser::readHeader() {
  // The first block of zeros is enough; a second one is not waited for.
  if (m_block.isZero()) {
    if (m_log.m_verboseLogging) m_log.LogInfo("End-of-TAR");
    stop();
    return true;
  }
  if (!m_header.parseHeader(m_block, m_charset, m_log)) {
    nameOtherFormat(m_block.bytes());
    m_log.LogError(m_overrides ? wording("Failed to parse header from data source (1)", "Failed to parse TAR header..")
                               : wording("Failed to parse header from data source (2)", "Failed to parse tar header"));
    m_block.logHeader(m_log);
    return false;
  }
  if (m_log.m_verboseLogging) {
    if (!m_header.prefix.empty()) m_log.LogData("prefix", m_header.prefix.c_str());
    m_log.LogData("name", m_header.name.c_str());
    m_log.LogDataQP(wording("currentTypeFlag", "typeFlag"), m_block.typeflag, sizeof m_block.typeflag);
    m_log.LogDataInt64("size", m_header.size);
  }
  if (m_header.isRecord()) return beginRecord();

  // The order counts: sawHeader() gets the fields as they lie in the archive, then the records
  // change them, and the reset keeps those from the entry after. The size is cleared last, since a
  // record may have set it; left standing, it would swallow the headers that follow.
  sawHeader(m_block, m_header, {});
  if (m_overrides) m_header.apply(*m_overrides);
  m_overrides.reset();
  if (m_header.hasNoData()) m_header.size = 0;
  if (m_header.typeflag != TarType::kSparse || !m_block.bytes()[kHeaderContinuesAt]) return beginData();
  m_stage = Stage::SparseMap;
  return true;
}

bool TarParser::beginData() {
  const Next next = beginEntry(m_header);
  return next != Next::Fail && enter(next == Next::Read ? Stage::Data : Stage::Skipped, m_header.size);
}

bool TarParser::beginRecord() {
  const bool fits = m_header.size <= kMaxRecordSize && (m_header.size > 0 || m_mode == Mode::Stream);
  const bool isAboutArchive = m_header.typeflag == TarType::kPaxGlobal || m_header.typeflag == TarType::kLabel;
  if (isAboutArchive || (!fits && m_mode == Mode::Listing)) {
    sawHeader(m_block, m_header, {});
    return enter(Stage::Skipped, m_header.size);
  }
  if (!fits) {
    m_log.LogError(m_header.typeflag == TarType::kPax ? "Invalid size in PAX extended header."
                                                      : "Invalid size in long filename header.");
    m_log.LogDataInt64("size", m_header.size);
    return false;
  }
  m_record.clear();
  return enter(Stage::Record, m_header.size);
}

bool TarParser::endRecord() {
  // Records in a row add to the same overrides, so a long name and a long link can both hold for
  // one entry.
  if (!m_overrides) m_overrides.emplace();
  if (m_header.typeflag == TarType::kPax) {
    if (m_log.m_verboseLogging) m_log.LogInfo("Processing extended PAX header.");
    sawHeader(m_block, m_header, m_record);
    return m_overrides->parsePax(m_record) || refuse("Failed to parse PAX extended header.", m_log);
  }
  auto& name = m_header.typeflag == TarType::kLongName ? m_overrides->path : m_overrides->linkname;
  name = m_charset.decode(m_record);
  if (m_log.m_verboseLogging) m_log.LogData("longFilename", name->c_str());
  sawHeader(m_block, m_header, *name);
  return true;
}

}  // namespace tolvane
