/*
 * Extracts files in two ways, both built on the walk of TarParser. TarExtractor writes into a
 * folder: beginEntry() decides on the place and fate of an entry, entryData() and endEntry() fill
 * and finish the file in m_file, and close() must come last, because symbolic links are only noted
 * during the walk and become copies of their targets there. m_place, the place of the current
 * entry, is shared by these steps. FileFinder gathers the first wanted file in memory, and
 * untarFirstMatching() runs a new one for each link that it follows.
 */
#include "archive/tar/tar_read.h"

#include <functional>
#include <memory>
#include <utility>

#include "archive/entry_name.h"
#include "archive/tar/tar_listing.h"
#include "compress/abort_check.h"
#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "io/file_sys.h"

namespace tolvane {

// A few kilobytes of compressed headers could otherwise fill memory with their listing. No script could take more.
constexpr size_t kMaxListingSize = 512 << 20;
// A hard link costs the archive a header and the disk a whole file, so a few megabytes could fill terabytes. Copies
// may hold so many times the data of the archive; those of a size that any file takes on the disk are not counted.
constexpr uint64_t kMaxCopiesPerByte = 1000, kUncountedCopySize = 4096;

constexpr uint64_t kMaxLogged = 100;  // entries of one kind that the log names
// Ends the search where links form a circle, such as a to b and b to a.
constexpr int kMostLinksInARow = 40;

// Null for an entry whose data is the content of a file.
static const char* whyNotWhole(const TarHeader& entry) {
  if (entry.isSparse) return "Sparse files cannot be extracted.";
  return entry.typeflag == TarType::kContinued ? "The file begins in another volume of the archive." : nullptr;
}

static std::string_view directoryOf(std::string_view path) { return path.substr(0, path.rfind('/') + 1); }
static std::string_view lastPartOf(std::string_view path) { return path.substr(directoryOf(path).size()); }

// A name from the archive as the filter and the log see it.
static std::string relativePath(std::string path, bool discardPaths, bool noAbsolutePaths) {
  const bool hasDrive = beginsWithDrive(path);
  if (hasDrive) path = withSlashes(std::move(path));
  if (noAbsolutePaths) path.erase(0, path.find_first_not_of('/', hasDrive ? 2 : 0));
  return discardPaths ? std::string(lastPartOf(path)) : path;
}

// One file can be spelled in several ways. What climbs out has no place, and keeps its name.
static std::string placeInArchive(const std::string& name) {
  std::string place;
  return TargetFolder::unixPlaceOf(name, place) ? place : name;
}

// ---- into a folder ----

TarExtractor::TarExtractor(Mode mode, const UntarOptions& options, ProgressMonitor* monitor, LogBase& log)
    : TarParser(mode, options.charset, log), m_options(options), m_monitor(monitor), m_folder(options.directory) {
  if (options.listing) *options.listing = kTarListingBegin;
}

// A file that a failed walk left open is closed first, because makeLinks() uses m_file for its
// copies. Links are made only when the walk succeeded. Entries that were given up turn the result
// to false; those left out for leading outside do not.
bool TarExtractor::close(bool walked) {
  m_file.closeHandle();
  walked = walked && makeLinks();
  if (m_options.listing) *m_options.listing += kTarListingEnd;
  if (m_numOutside) m_log.LogDataInt64("numEntriesLeftOut", int64_t(m_numOutside));
  if (m_numGivenUp) m_log.LogDataInt64("numEntriesNotExtracted", int64_t(m_numGivenUp));
  return walked && !m_numGivenUp;
}

bool TarExtractor::aborted() {
  if (!shallAbort(m_monitor, m_log)) return false;
  m_log.LogError("Untar aborted by application. (1)");
  return true;
}

bool TarExtractor::isListingFull() const { return m_options.listing && m_options.listing->size() > kMaxListingSize; }

void TarExtractor::debug(const char* tag, const std::string& path) {
  if (m_options.debugLog) m_log.LogData(wording(tag, "entry"), path.c_str());
}

// In Stream mode the listing also shows the records for long names and PAX, without their text.
// The entries themselves are added by beginEntry(), after the records have been applied to them.
void TarExtractor::sawHeader(const TarBlock&, const TarHeader& header, std::string_view) {
  const bool isPax = header.typeflag == TarType::kPax;
  if (m_mode != Mode::Stream || !(isPax || header.typeflag == TarType::kLongName)) return;
  if (m_options.listing && !isListingFull()) appendTarListingEntry(*m_options.listing, header);
  if (isPax && !std::exchange(m_sawPax, true)) m_log.LogInfo("PAX header in streaming untar!");
}

TarParser::Next TarExtractor::beginEntry(const TarHeader& entry) {
  if (aborted()) return Next::Fail;
  if (isListingFull()) {
    m_log.LogError("The XML listing has become too large.");
    return Next::Fail;
  }
  if (m_options.listing) appendTarListingEntry(*m_options.listing, entry);
  const std::string path = relativePath(entry.path, m_options.discardPaths, m_options.noAbsolutePaths);
  const bool isOutside = climbs(path), excluded = isOutside || m_options.filter.isExcluded(path);
  if (isOutside && m_numOutside++ < kMaxLogged) {
    m_log.LogInfo("An entry whose name leads out of the folder was left out.");
    m_log.LogData("entry", path.c_str());
  }
  // With suppressOutput an entry that passes the filter is counted although nothing is written; an
  // excluded one is not. The count stops at INT32_MAX instead of overflowing.
  if (excluded || m_options.suppressOutput) {
    if (excluded && m_log.m_verboseLogging) m_log.LogInfo("Skipping file because of match pattern.");
    debug("skipping", path);
    m_count += !excluded && m_count < INT32_MAX;
    return Next::Skip;
  }
  if (!TargetFolder::unixPlaceOf(path, m_place)) m_place.clear();  // such as "./", the folder itself
  if (entry.isDirectory()) return makeDirectory(entry, path);
  // A symbolic link takes no flat name here: it is noted under its last part, and makeLinks()
  // turns its target into a flat name later.
  if (m_options.discardPaths && !m_place.empty() && entry.typeflag != TarType::kSymbolicLink)
    m_place = flatPlaceOf(entry.path);
  return makeFile(entry, path);
}

// Where all files go into one folder. The whole name tells those apart whose last parts are the same.
std::string TarExtractor::flatPlaceOf(const std::string& name) {
  const std::string whole = placeInArchive(name);
  std::string place;
  return TargetFolder::unixPlaceOf(lastPartOf(whole), place) ? m_flatNames.nameFor(std::move(place), whole)
                                                             : std::string();
}

TarParser::Next TarExtractor::makeDirectory(const TarHeader& entry, const std::string& path) {
  if (m_options.discardPaths) return Next::Read;
  debug("dir", path);
  if (m_log.m_verboseLogging) m_log.LogData(wording("createDir", "creatingDir"), m_folder.pathOf(m_place).c_str());
  FileStatus made;
  // Asked before the folder is made, since afterwards a new one could not be told from one that
  // was there, which keeps its rights. If the umask has left 0755 and the entry says 0500, the
  // owner's 0700 is added to the latter, and the folder gets 0700.
  const bool isNew = !m_folder.status(m_place, made) || dropEarlier(made);
  if (m_folder.makeDirectory(m_place, entryLog())) {
    // What the umask has left of all rights. The owner keeps his, or nothing could be put into it.
    if (isNew && m_folder.status(m_place, made))
      setFileMode(m_folder.pathOf(m_place).c_str(), made.mode & (entry.mode | 0700));
    return Next::Read;
  }
  return giveUpEntry(wording("Unable to create directory", "Failed to ensure untar directory."), path);
}

// Of two entries with one name the later one holds, also where a file has become a folder or a link. An archive that
// was appended to has such.
bool TarExtractor::dropEarlier(const FileStatus& there) {
  return !there.isLink && !m_options.discardPaths && m_extracted.erase({there.device, there.inode}) &&
         deleteFile(m_folder.pathOf(m_place).c_str());
}

TarParser::Next TarExtractor::makeFile(const TarHeader& entry, const std::string& path) {
  debug("file", path);
  if (m_log.m_verboseLogging) m_log.LogData(wording("outputFile", "creatingFile"), m_folder.pathOf(m_place).c_str());
  if (m_place.empty()) return giveUpEntry("The entry has no usable name.", path);
  if (const char* reason = whyNotWhole(entry)) return giveUpEntry(reason, path);
  if (wouldReplaceArchive()) return giveUpEntry("The entry would replace the archive.", path);
  if (entry.isHardLink()) return copyLinkedFile(entry, path);
  if (entry.typeflag == TarType::kSymbolicLink) return keepLink(entry);
  // A file that comes after a link of the same name takes its place. Its size is added before any
  // data is written, and sets how much copyExtracted() may copy.
  m_links.erase(m_place);
  m_bytesExtracted += entry.size;
  return createFile(modeOf(entry.mode), path);
}

bool TarExtractor::wouldReplaceArchive() const {
  return finalPart(m_place) == finalPart(m_options.archivePath) &&
         FileSys::isSameFile(m_folder.pathOf(m_place).c_str(), m_options.archivePath.c_str());
}

// Skip lets the walk go on, but close() will report failure. The count runs on past the entries
// that are logged.
TarParser::Next TarExtractor::giveUpEntry(const char* why, const std::string& path) {
  if (m_numGivenUp++ < kMaxLogged) {
    m_log.LogError(why);
    m_log.LogData("entry", path.c_str());
  }
  return Next::Skip;
}

// Why an entry cannot be made stands in the log as long as that names such entries.
LogBase& TarExtractor::entryLog() { return m_numGivenUp < kMaxLogged ? m_log : m_quiet; }

TarParser::Next TarExtractor::createFile(uint32_t mode, const std::string& path) {
  if (!m_folder.makeParent(m_place, entryLog()))
    return giveUpEntry(
        wording("Failed to ensure directory exists.", "Failed to ensure ability to create output file for untar."),
        path);
  const auto create = [&] { return m_folder.createFile(m_place, m_file, entryLog(), mode); };
  if (!create() && !(removeDirectory(m_folder.pathOf(m_place).c_str()) && create()))  // an empty folder gives way
    return giveUpEntry(wording("Failed to create OutputFile", "Failed to create output file for untar."), path);
  // Links may copy only what stands in this set. A file whose status cannot be read is missing
  // from it, and links to it are refused.
  if (FileStatus made; fileStatus(m_file.descriptor(), made)) m_extracted.emplace(made.device, made.inode);
  return Next::Read;
}

// It is the open file that counts, not its name: somebody may have put a link to a secret in its place meanwhile.
bool TarExtractor::openExtracted(const std::string& name, TolvaneHandle& out, FileStatus& status) const {
  const auto isOurs = [&] {
    return status.kind == FileKind::File && m_extracted.contains({status.device, status.inode});
  };
  std::string place;
  // The look by name comes first, so that nothing is opened unless it is known as an extracted
  // regular file; the look at the descriptor then decides.
  if (climbs(name) || !TargetFolder::unixPlaceOf(name, place) || !m_folder.status(place, status) || !isOurs())
    return false;
  TolvaneHandle file(openFile(m_folder.pathOf(place).c_str(), {.read = true, .bare = true}));
  out.takeHandle(file);
  return fileStatus(out.descriptor(), status) && isOurs();
}

// A target is named from the directory of the link.
static std::string targetOf(const std::string& place, const std::string& linkname) {
  std::string target;
  // For the link a/b/l with the target ../c, the text a/b/../c goes to unixPlaceOf(). A target
  // that starts with a slash gives an empty text, which stands for no target in the folder.
  if (linkname.starts_with('/')) return {};
  return TargetFolder::unixPlaceOf(std::string(directoryOf(place)) + linkname, target) ? target : std::string();
}

// Nothing is linked on the disk here, as the target may still come later in the archive. Skip
// leaves the counting to makeLinks(). Where a link already stands on the disk, Read counts the
// entry as done, and nothing is noted for it.
TarParser::Next TarExtractor::keepLink(const TarHeader& entry) {
  FileStatus there;  // where another program has made the link, a file would wipe out what that leads to
  if (m_folder.status(m_place, there) && !dropEarlier(there) && there.isLink) return Next::Read;
  m_links.insert_or_assign(m_place, Link{targetOf(placeInArchive(entry.path), entry.linkname), entry.mtime});
  return Next::Skip;
}

bool TarExtractor::makeLinks() {
  uint64_t numLeftOut = 0;
  if (m_options.discardPaths)
    for (auto& [place, link] : m_links) link.target = flatPlaceOf(link.target);
  for (const auto& [place, link] : m_links) {
    if (m_options.maxCount > 0 && m_count >= m_options.maxCount && m_mode != Mode::Stream) break;
    const std::string* target = &link.target;
    // If a leads to b and b to the file c, a becomes a copy of c. The pointer stays good because
    // nothing is added to m_links during the loop.
    for (int i = 0; i < kMostLinksInARow && m_links.contains(*target); ++i)
      target = &m_links.find(*target)->second.target;
    TolvaneHandle source;
    FileStatus original, there;
    // A hard link copied to this place does not take the symbolic link out of m_links, so the disk
    // has to tell.
    if (m_folder.status(place, there) && m_extracted.contains({there.device, there.inode})) continue;  // a later entry
    if (!openExtracted(*target, source, original)) {
      if (numLeftOut++ < kMaxLogged) {
        m_log.LogInfo("A symbolic link that leads to no extracted file was left out.");
        m_log.LogData("link", place.c_str());
      }
      continue;
    }
    m_place = place;
    const Next outcome = aborted() ? Next::Fail : copyExtracted(source, original, place);
    if (outcome == Next::Fail) return false;
    if (outcome == Next::Skip) continue;
    // No endEntry() comes for these copies, so times, closing and counting are done here. The
    // times are those of the link, not of its target.
    m_file.setFileTimes(link.modified, link.modified, m_log);
    if (!endFile()) return false;
    m_count += m_count < INT32_MAX;
  }
  if (numLeftOut) m_log.LogDataInt64("numLinksLeftOut", int64_t(numLeftOut));
  return true;
}

TarParser::Next TarExtractor::copyLinkedFile(const TarHeader& entry, const std::string& path) {
  // A hard link names its target from the root of the archive, not from its own directory, so the
  // name is treated like that of an entry.
  const std::string name = m_options.discardPaths ? flatPlaceOf(entry.linkname)
                                                  : relativePath(entry.linkname, false, m_options.noAbsolutePaths);
  std::string place;
  if (const auto link = TargetFolder::unixPlaceOf(name, place) ? m_links.find(place) : m_links.end();
      link != m_links.end()) {
    m_links.insert_or_assign(m_place, Link(link->second));  // a second name of a symbolic link
    return Next::Skip;
  }
  TolvaneHandle source;
  FileStatus original;
  return openExtracted(name, source, original)
             ? copyExtracted(source, original, path)
             : giveUpEntry("The hard link names a file that was not extracted.", path);
}

TarParser::Next TarExtractor::copyExtracted(TolvaneHandle& source, const FileStatus& original,
                                            const std::string& path) {
  FileStatus there;
  // Both names lead to one file, which must not be created anew before it is read. Read with no
  // file open just lets the entry be counted.
  if (m_folder.status(m_place, there) && there.isSameFile(original)) return Next::Read;
  if (original.size > kUncountedCopySize) {
    // With 2000000 bytes extracted, the counted copies may come to 2000000000. Copies do not raise
    // m_bytesExtracted, so copying them again does not widen the limit. A refused copy adds
    // nothing, and a smaller one may still pass.
    if (m_bytesCopied + original.size > kMaxCopiesPerByte * m_bytesExtracted)
      return giveUpEntry("The copies for hard links are out of all proportion to the archive.", path);
    m_bytesCopied += original.size;
  }
  const Next created = createFile(modeOf(original.mode), path);
  return created == Next::Read && !copyFrom(source) ? Next::Fail : created;
}

bool TarExtractor::copyFrom(TolvaneHandle& source) {
  const auto window = std::make_unique_for_overwrite<char[]>(kTarWindowSize);
  uint32_t n = 0;
  for (bool ended = false; !ended;)
    if (aborted() || !source.readBytes(window.get(), kTarWindowSize, n, ended, m_log) || !entryData({window.get(), n}))
      return false;
  return true;
}

bool TarExtractor::entryData(std::string_view bytes) {
  // With no file open, as for a directory, the data is dropped and the walk goes on.
  if (!m_file.isHandleOpen() || m_file.writeBytes(bytes.data(), bytes.size(), m_log)) return true;
  m_log.LogError(wording("Failed to extract to file.", "Failed to write tar data to output. (1)"));
  m_log.LogData("filePath", m_folder.pathOf(m_place).c_str());
  return false;
}

bool TarExtractor::endFile() { return !m_file.isHandleOpen() || m_folder.endFile(m_place, m_file, true, m_log); }

bool TarExtractor::endEntry(const TarHeader& entry) {
  const bool isStream = m_mode == Mode::Stream;
  if (m_file.isHandleOpen())
    m_file.setFileTimes(isStream ? entry.mtime : entry.atime.value_or(entry.mtime), entry.mtime, m_log);
  if (!endFile()) return false;
  m_count += m_count < INT32_MAX;
  // The count is at least 1 here, so a maxCount of 0 never matches and sets no limit.
  if (!isStream && m_count == m_options.maxCount) {
    m_log.LogInfo("Reached untar maximum count");
    m_log.LogDataLong("UntarMaxCount", m_options.maxCount);
    stop();
  }
  return true;
}

// ---- into memory ----

namespace {

class FileFinder : public TarParser {
 public:
  using Wanted = std::function<bool(const std::string& path)>;
  FileFinder(const UntarOptions& options, Wanted wanted, DataBuffer& out, LogBase& log)
      : TarParser(Mode::Whole, options.charset, log), m_options(options), m_wanted(std::move(wanted)), m_out(out) {}

  std::optional<TarHeader> find(const DataBuffer& archive) {
    // The whole archive goes in as one piece. A match calls stop(), after which finish() succeeds
    // without the end mark. After a failure the buffer may already hold part of the data.
    if (!feed(archive.view()) || !finish()) m_found.reset();
    return m_found;
  }

 private:
  Next beginEntry(const TarHeader& entry) override {
    const std::string path = relativePath(entry.path, false, m_options.noAbsolutePaths);
    if (m_options.debugLog) m_log.LogData("entry", path.c_str());
    if (m_log.m_verboseLogging) m_log.LogData("entryFilepath", path.c_str());
    if (entry.isDirectory() || !m_wanted(path)) return Next::Skip;
    m_log.LogData("extractingFilename", path.c_str());
    const char* const reason = whyNotWhole(entry);
    if (reason) m_log.LogError(reason);
    return reason ? Next::Fail : Next::Read;
  }
  bool entryData(std::string_view bytes) override { return m_out.append(bytes); }
  bool endEntry(const TarHeader& entry) override {
    m_found = entry;
    stop();
    return true;
  }

  const UntarOptions& m_options;
  const Wanted m_wanted;
  DataBuffer& m_out;
  std::optional<TarHeader> m_found;
};

}  // namespace

bool untarFirstMatching(const DataBuffer& archive, const std::string& pattern, const UntarOptions& options,
                        DataBuffer& out, LogBase& log) {
  const auto find = [&](auto wanted) { return FileFinder(options, wanted, out, log).find(archive); };
  auto found = find([&](const std::string& path) {
    return (pattern.empty() || options.filter.matches(path, pattern)) && !options.filter.isExcluded(path);
  });
  const auto isLink = [&] { return found->isHardLink() || found->typeflag == TarType::kSymbolicLink; };
  // Each step walks the archive from its start again, since the target may lie before the link.
  // Pattern and filter apply to the first search; the later ones compare places, so that another
  // spelling of the name is found too.
  for (int links = 0; found && isLink() && links < kMostLinksInARow; ++links) {
    std::string linked, place;
    if (found->isHardLink())
      TargetFolder::unixPlaceOf(found->linkname, linked);
    else if (TargetFolder::unixPlaceOf(found->path, place))
      linked = targetOf(place, found->linkname);
    found = find([&](const std::string& path) { return TargetFolder::unixPlaceOf(path, place) && place == linked; });
  }
  return (found && !isLink()) || refuse("No match found to extract.", log);
}

}  // namespace tolvane
