/*
 * Turns files and directory trees into Tar entries and writes them, packed if asked for, to one
 * archive file. The inputs are walked by visitInputs, which calls a visitor for each entry that
 * the filter lets pass. A first walk may add up sizes for the progress, and the second gives each
 * entry to the Writer. The Writer makes headers and copies content into the Sink, which gathers a
 * window, runs it through the codec and writes it to a staged file. Only Sink::finish commits that
 * file, so each earlier return leaves it uncommitted.
 */
#include "archive/tar/tar_write.h"

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

#include "archive/entry_name.h"
#include "archive/tar/tar_header.h"
#include "compress/abort_check.h"
#include "compress/bzip2.h"
#include "compress/gzip_stream.h"
#include "core/log/refuse.h"
#include "io/dir_walk.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "platform/system.h"

namespace tolvane {
namespace {

// ---- what goes in ----

struct Input {
  // The filter and the open call use path, while the header and the choice of the mode use
  // pathInTar.
  std::string path, pathInTar;
  FileStatus status;
  int directory = kNoFile;  // open, when the file was found in one
};
using Visit = std::function<bool(const Input& input)>;

// Only in what the caller has written does "\" separate. In a name from the disk it is a character.
std::string asPrefix(const std::string& directory) { return FileSys::joinName(withSlashes(directory), ""); }

// The result is false in all cases, so that a caller can log and give up in one statement.
bool failedFor(const Input& input, LogBase& log) {
  log.LogError("Failed to write file to output.");
  log.LogData("fullFilePath", input.path.c_str());
  log.LogData("relFilePath", input.pathInTar.c_str());
  return false;
}

// The filter is asked about the local path, not about the name in the archive.
bool isExcluded(const std::string& path, const TarFilter& filter, LogBase& log) {
  if (!filter.isExcluded(path)) return false;
  if (log.m_verboseLogging) log.LogData("excludedByMatch", path.c_str());
  return true;
}

// Trailing slashes go first, or "a/b/" would give an empty name instead of "b". A path of slashes
// alone still gives an empty one.
std::string nameOf(std::string path) {
  path.erase(path.find_last_not_of('/') + 1);
  return path.substr(path.rfind('/') + 1);
}

// A directory in this list becomes one entry without its content; only roots are walked. The first
// input that cannot be used ends everything with false.
bool visitFiles(const TarInputs& inputs, const TarFilter& filter, const Visit& visit, LogBase& log) {
  for (const TarInputs::File& file : inputs.files) {
    Input input;
    input.path = nativePath(file.path.c_str());
    // A pathInTar stands as it is, without dirPrefix. If it ends in a slash and the input is a
    // file, the file's name is added below: "docs/" with /tmp/a.txt gives docs/a.txt.
    input.pathInTar = file.pathInTar ? withSlashes(*file.pathInTar) : asPrefix(inputs.dirPrefix) + nameOf(input.path);
    if (file.pathInTar && input.pathInTar.empty()) return refuse("pathInTar is empty.", log);
    // Excluded files are skipped before their status is read, so one that is missing does no harm.
    if (isExcluded(input.path, filter, log)) continue;
    const bool isDirectory = fileStatus(input.path.c_str(), input.status) && input.status.kind == FileKind::Directory;
    // The size goes into the header and decides whether content is copied, so a directory must
    // have 0 here.
    if (isDirectory) input.status.size = 0;
    // To others, a file with such a name is an empty folder.
    if (!isDirectory && input.pathInTar.ends_with('/')) input.pathInTar += nameOf(input.path);
    if (!(isDirectory || FileSys::checkRegularFile(input.path.c_str(), input.status, log)) || !visit(input))
      return failedFor(input, log);
  }
  return true;
}

// Stores what is below root, one directory after the other. A directory that cannot be listed
// makes the whole archive fail instead of being left out.
bool visitRoot(const std::string& root, const std::string& prefix, const TarFilter& filter, const Visit& visit,
               LogBase& log) {
  LogContextExitor context(log, "NextDirRoot", log.m_verboseLogging);
  if (log.m_verboseLogging) log.LogData("dirRoot", root.c_str());
  for (DirectoryWalk walk(root.c_str()); walk.nextDirectory();) {
    if (!walk.couldList()) {
      log.LogLastWindowsError();
      return refuse("Failed to read the directory.", "dirPath", walk.path().c_str(), log);
    }
    while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
      // This comes before the filter: an excluded directory gets no entry of its own, but what
      // lies in it is still walked and filtered path by path.
      if (entry->isDirectory()) walk.enterLater(*entry);
      // The descriptor is that of the directory being listed, so the visitor has to be done with
      // it when it returns.
      const Input input{walk.fullPath(*entry), prefix + walk.relativePath(*entry), entry->status, walk.descriptor()};
      if (!isExcluded(input.path, filter, log) && !visit(input)) return failedFor(input, log);
    }
  }
  return true;
}

// Single files come first, then the roots in their order. The first failure stops the rest.
bool visitInputs(const TarInputs& inputs, const TarFilter& filter, const Visit& visit, LogBase& log) {
  return visitFiles(inputs, filter, visit, log) &&
         std::all_of(inputs.roots.begin(), inputs.roots.end(), [&](const TarInputs::Root& root) {
           return visitRoot(root.path, asPrefix(inputs.dirPrefix) + asPrefix(root.prefix), filter, visit, log);
         });
}

// ---- where it goes ----

// Collects a window of the archive, into which files are read directly, and passes it through the codec to the file.
class Sink {
 public:
  Sink(TarCompression compression, ProgressMonitor* monitor, LogBase& log)
      : m_compression(compression), m_monitor(monitor), m_log(log) {}

  bool open(const char* path);
  bool isItself(const FileStatus& status) const { return m_file.isItself(status); }
  // The order matters: the rest of the window must reach the codec before the codec ends, and its
  // last output must be in the file before the commit.
  bool finish() { return flush() && endCodec() && m_file.commit(m_log); }

  // Adds n bytes, which `fill` puts into one span after the other.
  bool produce(uint64_t n, auto fill) {
    // A full window is flushed at once, so there is room at the start of each turn and the loop
    // advances. With 100 bytes left in the window and n = 512, fill gets a span of 100, then one
    // of 412. If fill fails, its span is not counted.
    while (n > 0) {
      const std::span<char> room(m_window.get() + m_used, std::min<uint64_t>(n, kTarWindowSize - m_used));
      if (!fill(room)) return false;
      n -= room.size();
      m_used += room.size();
      if (m_used == kTarWindowSize && !flush()) return false;
    }
    return true;
  }
  bool append(std::string_view bytes) {
    // The view is captured by reference and shortened by what was copied, so the next span goes on
    // where the last one ended.
    return produce(bytes.size(), [&](std::span<char> room) {
      bytes.remove_prefix(bytes.copy(room.data(), room.size()));
      return true;
    });
  }
  // The zeros must be written, since the window starts uninitialised and later holds bytes of
  // earlier data.
  bool appendZeros(uint64_t n) {
    return produce(n, [](std::span<char> room) {
      std::fill(room.begin(), room.end(), '\0');
      return true;
    });
  }

 private:
  bool flush();
  bool writePacked();
  bool endCodec();

  const TarCompression m_compression;
  ProgressMonitor* const m_monitor;
  LogBase& m_log;
  StagedFile m_file;
  // Only the first m_used bytes mean anything.
  const std::unique_ptr<char[]> m_window = std::make_unique_for_overwrite<char[]>(kTarWindowSize);
  size_t m_used = 0;
  // Counts the bytes before compression.
  int64_t m_total = 0;
  GzipEncoder m_gzip;
  TolvaneBzip2 m_bzip2;
  // Output of the codec on its way to the file. For gzip it holds the member's header from open
  // until the first flush.
  DataBuffer m_packed;
};

bool Sink::open(const char* path) {
  if (!m_file.begin(XString(path), XString(), m_log)) return false;
  if (m_compression == TarCompression::None) return true;
  if (m_compression == TarCompression::Bzip2) return m_bzip2.beginCompressDb(DataBuffer(), m_packed, m_log, m_monitor);
  constexpr std::string_view kBestCompressionOnUnix = "\x02\x03";  // the end of the member's header
  if (!m_gzip.begin(m_packed, m_log)) return false;
  // At this point the buffer ends with the header that begin has just put there, so its last two
  // bytes can be exchanged. After the first packed data this would damage the stream.
  m_packed.shorten(kBestCompressionOnUnix.size());
  return m_packed.append(kBestCompressionOnUnix);
}

// The buffer is emptied even after a failed write, so nothing in it can be written twice.
bool Sink::writePacked() {
  const bool ok = m_file.writeDbPM(m_packed, nullptr, m_log);
  m_packed.clear();
  return ok;
}

// Runs for each full window and once more at the end, possibly with nothing in it. An abort is
// therefore noticed at least once per window.
bool Sink::flush() {
  if (shallAbort(m_monitor, m_log)) return refuse("TAR aborted by application. (1)", m_log);
  DataBuffer window;
  // The buffer borrows the window without a copy, so it must be used up before produce fills the
  // window again. The count is reset right here, and the window's size must fit into 32 bits.
  window.borrowData(m_window.get(), uint32_t(std::exchange(m_used, 0)));
  m_total += window.getSize();
  switch (m_compression) {
    case TarCompression::Gzip:
      return m_gzip.more(window.getData(), window.getSize(), m_packed, m_log, m_monitor) && writePacked();
    case TarCompression::Bzip2:
      return m_bzip2.moreCompressDb(window, m_packed, m_log, m_monitor) && writePacked();
    default:
      return m_file.writeDbPM(window, nullptr, m_log);
  }
}

// A codec may hold data back until it is told to end, so the stream is complete only after this.
// Uncompressed archives have nothing to add.
bool Sink::endCodec() {
  if (m_compression == TarCompression::None) return true;
  if (m_compression == TarCompression::Bzip2) return m_bzip2.endCompressDb(m_packed, m_log, m_monitor) && writePacked();
  m_log.LogDataInt64("originalDataSize", m_total);
  return m_gzip.end(m_packed, m_log, m_monitor) && writePacked();
}

// ---- entries ----

class Writer {
 public:
  Writer(const TarWriteOptions& options, Sink& sink, ProgressMonitor* monitor, LogBase& log)
      : m_options(options), m_sink(sink), m_monitor(monitor), m_log(log) {}

  bool writeFileToOutput(const Input& input);

 private:
  bool writeTarHeaderToOutput(std::string path, const FileStatus& status);
  bool writeLongName(const std::string& path);
  bool writePaxPath(const std::string& path, const FileStatus& status);
  bool writeRecord(TarBlock& block, char type, std::string_view data);
  bool splitPath(std::string_view path, TarBlock& block);
  bool copyContent(const Input& input);
  TarBlock newBlock(std::string_view name, uint32_t mode, int64_t mtime) const;
  uint32_t modeOf(const std::string& path, const FileStatus& status) const;
  void putOwnerNames(TarBlock& block) const;

  const TarWriteOptions& m_options;
  Sink& m_sink;
  ProgressMonitor* const m_monitor;
  LogBase& m_log;
};

// Goes by the ending of the name in the archive, and case counts: "run.sh" is a script, "run.SH"
// is not.
bool isScript(std::string_view path) {
  return path.ends_with(".sh") || path.ends_with(".csh") || path.ends_with(".bash") || path.ends_with(".bsh");
}

// Makes a block with the fields that all headers share; the others stay zero. Type, size, magic
// and checksum are left to the caller.
TarBlock Writer::newBlock(std::string_view name, uint32_t mode, int64_t mtime) const {
  constexpr uint32_t kSevenDigits = 07777777;
  TarBlock block{};
  TarBlock::putText(block.name, name);
  // The field has eight bytes: seven octal digits and a terminator. Higher bits are cut off, while
  // a mode such as 0100644 fits.
  TarBlock::putNumber(block.mode, mode & kSevenDigits);
  TarBlock::putNumber(block.uid, m_options.userId);
  TarBlock::putNumber(block.gid, m_options.groupId);
  TarBlock::putNumber(block.mtime, mtime);
  return block;
}

// The last byte of each field is kept out of reach and stays zero, so even the longest name is
// terminated.
void Writer::putOwnerNames(TarBlock& block) const {
  TarBlock::putText({block.uname, sizeof block.uname - 1}, m_options.userName);
  TarBlock::putText({block.gname, sizeof block.gname - 1}, m_options.groupName);
}

// Writes a header whose data describes the entry that follows, so it has to come right before that
// entry's own header. The checksum covers the other fields and is set last. Data of 121 bytes is
// followed by 391 zeros to fill the block of 512.
bool Writer::writeRecord(TarBlock& block, char type, std::string_view data) {
  block.typeflag[0] = type;
  TarBlock::putNumber(block.size, int64_t(data.size()));
  block.setMagic(type == TarType::kLongName);
  block.setChecksum();
  return m_sink.append(block.bytes()) && m_sink.append(data) && m_sink.appendZeros(tarPadding(data.size()));
}

bool Writer::writeLongName(const std::string& path) {
  if (m_log.m_verboseLogging) m_log.LogInfo("Writing LongLink header..");
  TarBlock block = newBlock("././@LongLink", 0, 0);
  // Replaces the ids that newBlock took from the options.
  TarBlock::putNumber(block.uid, 0);
  TarBlock::putNumber(block.gid, 0);
  putOwnerNames(block);
  // The terminating zero belongs to the data, so a path of 120 bytes is stored as 121.
  return writeRecord(block, TarType::kLongName, {path.c_str(), path.size() + 1});
}

// Whoever may read a script may run it.
uint32_t Writer::modeOf(const std::string& path, const FileStatus& status) const {
  if (status.kind == FileKind::Directory) return m_options.dirMode.value_or(status.mode);
  if (!isScript(path)) return m_options.fileMode.value_or(status.mode);
  // Shifting the read bits by two gives the run bits of the same users: 0640 has 0440 of them,
  // which become 0110, and the result is 0750. A mode from the options is taken unchanged.
  return m_options.scriptFileMode.value_or(status.mode | (status.mode & 0444) >> 2);
}

// The record carries the whole path, and its own header the mode and time of the entry it belongs
// to.
bool Writer::writePaxPath(const std::string& path, const FileStatus& status) {
  if (m_log.m_verboseLogging) m_log.LogInfo("Writing PAX header..");
  TarBlock block = newBlock(path, modeOf(path, status), status.modified);
  return writeRecord(block, TarType::kPax, paxRecord("path", path));
}

// Needs a path longer than the name field, or the subtraction would wrap around. For 150 bytes the
// search starts at 49, so at most 100 bytes remain behind the slash. Starting at 1 or later keeps
// the prefix from being empty.
bool Writer::splitPath(std::string_view path, TarBlock& block) {
  const size_t slash = path.find('/', std::max<size_t>(path.size() - sizeof block.name - 1, 1));
  // The first condition also catches a search without result, as npos is larger than any prefix.
  // The second catches a directory whose only usable slash is the last one, which would leave no
  // name.
  if (slash > sizeof block.prefix || slash + 1 == path.size()) {
    m_log.LogError("Max lengths for ustar format are 100 bytes for the filename and 155 bytes for the prefix.");
    m_log.LogData("filePathTooLong", std::string(path).c_str());
    return false;
  }
  // newBlock has already put text from the whole path here, and a shorter name would leave some of
  // it behind.
  std::fill_n(block.name, sizeof block.name, '\0');
  TarBlock::putText(block.name, path.substr(slash + 1));
  TarBlock::putText(block.prefix, path.substr(0, slash));
  return true;
}

// The path is a copy because directories get a slash at the end. That slash counts: a directory
// name of 100 bytes becomes 101 and no longer fits into the name field.
bool Writer::writeTarHeaderToOutput(std::string path, const FileStatus& status) {
  const bool isDirectory = status.kind == FileKind::Directory;
  if (isDirectory && !path.ends_with('/')) path += '/';
  if (m_log.m_verboseLogging) m_log.LogData("filePathInTar", path.c_str());
  TarBlock block = newBlock(path, modeOf(path, status), status.modified);
  if (path.size() > sizeof block.name) {
    // A Ustar path of up to 255 bytes is split between the two fields. Above that it gets a long
    // name record, as in Gnu, while Pax writes a path record for each path over 100 bytes.
    const bool canSplit =
        m_options.format == TarFormat::Ustar && path.size() <= sizeof block.name + sizeof block.prefix;
    if (!(canSplit                             ? splitPath(path, block)
          : m_options.format == TarFormat::Pax ? writePaxPath(path, status)
                                               : writeLongName(path)))
      return false;
  }
  block.typeflag[0] = isDirectory ? TarType::kDirectory : TarType::kFile;
  TarBlock::putNumber(block.size, int64_t(status.size));
  putOwnerNames(block);
  block.setMagic(m_options.format == TarFormat::Gnu);
  // Must stay behind all changes to the block, because it sums them up.
  block.setChecksum();
  return m_sink.append(block.bytes());
}

// Exactly the size that the header has, whatever has become of the file since.
bool Writer::copyContent(const Input& input) {
  const char* const path = input.path.c_str();
  // Points into input.path. A path without a slash gives npos + 1, which is 0, and so the whole
  // path.
  const char* const name = path + (input.path.rfind('/') + 1);
  constexpr FileOpen kHow{.read = true, .bare = true};
  const TolvaneHandle file(input.directory == kNoFile ? openFile(path, kHow) : openFileAt(input.directory, name, kHow));
  if (!file.isHandleOpen()) {
    m_log.LogLastWindowsError();
    return refuse("Failed to open source file for TAR archive.", "fullPath", path, m_log);
  }
  // Once a read gives less than was asked for, the file counts as ended and is not read again, so
  // no data can follow the zeros.
  int64_t missing = 0;
  // If the header says 1000 and the file now has 700 bytes, 300 zeros are filled in here and 24
  // follow as padding. Of a file that has grown, only the first 1000 are taken.
  const bool copied = m_sink.produce(input.status.size, [&](std::span<char> room) {
    const int64_t n = missing ? 0 : readFile(file.descriptor(), room.data(), room.size());
    if (n < 0) {
      m_log.LogLastWindowsError();
      return false;
    }
    std::fill(room.begin() + n, room.end(), '\0');
    missing += std::ssize(room) - n;
    // Zeros count as progress too, so that the sum still reaches the total that was found before.
    return !(m_monitor && m_monitor->consumeProgress(std::ssize(room), m_log)) ||
           refuse("TAR aborted by application. (1)", m_log);
  });
  if (!copied) return refuse("Failed to copy file contents to TAR.", m_log);
  if (missing) m_log.LogData("filledUpWithZeros", path);
  return m_sink.appendZeros(tarPadding(input.status.size));
}

bool Writer::writeFileToOutput(const Input& input) {
  if (m_monitor) m_monitor->progressInfo("pathInTar", input.pathInTar.c_str());
  if (shallAbort(m_monitor, m_log)) return refuse("TAR aborted by application. (2)", m_log);
  if (!writeTarHeaderToOutput(input.pathInTar, input.status)) return refuse("Failed to write TAR header.", m_log);
  if (m_log.m_verboseLogging) m_log.LogDataInt64("fileSize", int64_t(input.status.size));
  // An empty file is not opened, so it is stored even when it could not be read.
  return input.status.size == 0 || copyContent(input);
}

// Uses the same walk and filter as the writing.
bool calcTotalProgressForWrite(const TarInputs& inputs, const TarFilter& filter, ProgressMonitor& monitor,
                               LogBase& log) {
  LogContextExitor context(log, "calcTotalProgressForWrite");
  int64_t total = 0;
  const auto add = [&](const Input& input) {
    total += int64_t(input.status.size);
    return !monitor.abortCheck(log) || refuse("Write TAR to output aborted by application.", log);
  };
  if (!visitInputs(inputs, filter, add, log)) return false;
  monitor.progressReset(total, log);
  return true;
}

}  // namespace

// The first of equal items stays and the order is kept. The same path under two names in the
// archive is not a repetition.
void TarInputs::dropRepeated() {
  const auto dropFrom = [](auto& list) {
    std::set<typename std::decay_t<decltype(list)>::value_type> seen;
    std::erase_if(list, [&](const auto& item) { return !seen.insert(item).second; });
  };
  dropFrom(files);
  dropFrom(roots);
}

bool writeTar(const TarInputs& inputs, const TarWriteOptions& options, const char* archivePath,
              ProgressMonitor* monitor, LogBase& log) {
  // The extra walk over all inputs is made only if somebody wants percentages, and before the sink
  // is opened, so that failing here leaves no file begun.
  const bool needsTotal = monitor && monitor->getProgressEvent()->wantsPercent();
  if (needsTotal && !calcTotalProgressForWrite(inputs, options.filter, *monitor, log)) return false;
  Sink sink(options.compression, monitor, log);
  if (!sink.open(archivePath)) return false;
  LogContextExitor context(log, "writeTarToOutput");
  Writer writer(options, sink, monitor, log);
  bool foundNothing = true, foundItself = false;
  const auto write = [&](const Input& input) {
    if (sink.isItself(input.status)) {
      log.LogData("skippingTheArchiveItself", input.path.c_str());
      // The assignment is also the result: true lets the walk go on after the archive was skipped.
      return foundItself = true;
    }
    foundNothing = false;
    return writer.writeFileToOutput(input);
  };
  if (!visitInputs(inputs, options.filter, write, log)) return false;
  // A backup of a disk that is not there would replace the last good one by nothing. So would a file that is to be
  // packed into itself.
  if (foundNothing && (foundItself || !inputs.mayBeEmpty)) return refuse("There is nothing to archive.", log);
  // Two blocks of zeros mark the end of a Tar archive.
  return sink.appendZeros(2 * kTarBlockSize) && sink.finish();
}

}  // namespace tolvane
