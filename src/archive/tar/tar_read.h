// Takes the entries out of a Tar archive: into a folder, or one of them into memory. An object serves one archive, on
// one thread.
//
// Nothing is written outside the folder: a name with ".." in it is left out, and no entry becomes a link. A link gives
// a copy of a file from the same archive, and a device or a pipe an empty file. Modes and owners are not applied.
#pragma once
#include <map>
#include <set>

#include "archive/entry_name.h"
#include "archive/tar/tar_filter.h"
#include "archive/tar/tar_parser.h"
#include "archive/target_folder.h"
#include "core/log/log_base.h"

namespace tolvane {

class DataBuffer;

struct UntarOptions {
  std::string directory = ".";
  std::string charset = "utf-8";  // of the names
  std::string archivePath{};      // no entry replaces this file
  TarFilter filter{};
  bool noAbsolutePaths = true;  // the filter and the log see names without their root
  bool discardPaths = false;
  bool suppressOutput = false;
  bool debugLog = false;
  int32_t maxCount = 0;            // stops after so many entries, unless it is 0 or the archive is a stream
  std::string* listing = nullptr;  // is replaced by the XML of the entries
};

class TarExtractor : public TarParser {
 public:
  TarExtractor(Mode mode, const UntarOptions& options, ProgressMonitor* monitor, LogBase& log);

  // Takes what the walk gave. An entry that could not be made did not stop the walk, but makes this false.
  bool close(bool walked);
  int32_t count() const { return m_count; }

 private:
  void sawHeader(const TarBlock& block, const TarHeader& header, std::string_view recordText) override;
  Next beginEntry(const TarHeader& entry) override;
  bool entryData(std::string_view bytes) override;
  bool endEntry(const TarHeader& entry) override;

  std::string flatPlaceOf(const std::string& name);
  Next makeDirectory(const TarHeader& entry, const std::string& path);
  bool dropEarlier(const FileStatus& there);
  Next makeFile(const TarHeader& entry, const std::string& path);
  Next keepLink(const TarHeader& entry);
  bool makeLinks();
  Next copyLinkedFile(const TarHeader& entry, const std::string& path);
  static uint32_t modeOf(uint32_t mode) { return (mode & 0777) | 0600; }
  Next copyExtracted(TolvaneHandle& source, const FileStatus& original, const std::string& path);
  Next giveUpEntry(const char* why, const std::string& path);
  Next createFile(uint32_t mode, const std::string& path);
  LogBase& entryLog();
  bool endFile();
  bool openExtracted(const std::string& name, TolvaneHandle& out, FileStatus& status) const;
  bool copyFrom(TolvaneHandle& source);
  bool isListingFull() const;
  bool wouldReplaceArchive() const;
  bool aborted();
  void debug(const char* tag, const std::string& path);

  const UntarOptions& m_options;
  ProgressMonitor* const m_monitor;
  TargetFolder m_folder;
  FlatNames m_flatNames;
  std::string m_place;  // of the current entry
  TolvaneHandle m_file;
  std::set<std::pair<uint64_t, uint64_t>> m_extracted;  // device and inode of the files, which hard links may name
  // Symbolic links by their place. They may lead to files that come later, so they are made at the end.
  struct Link {
    std::string target;  // a place; empty: outside
    int64_t modified;
  };
  std::map<std::string, Link> m_links;
  uint64_t m_bytesExtracted = 0, m_bytesCopied = 0;  // out of the archive, and for its hard links
  int32_t m_count = 0;
  uint64_t m_numGivenUp = 0;
  LogNull m_quiet;
  uint64_t m_numOutside = 0;
  bool m_sawPax = false;
};

// Appends the content of the first file that fits the pattern, if there is one, and passes the filter.
bool untarFirstMatching(const DataBuffer& archive, const std::string& pattern, const UntarOptions& options,
                        DataBuffer& out, LogBase& log);

}  // namespace tolvane
