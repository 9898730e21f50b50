// Writes entries into a folder, and never outside it. An object serves one call, in its thread; all that it is given is
// lent.
#pragma once
#include "archive/entry_name.h"
#include "archive/target_folder.h"
#include "archive/zip/zip_system.h"

namespace tolvane {

struct ZipSelection {
  const char* pattern = nullptr;  // for the whole name, in any case; null: all
  bool onlyNewer = false;
  bool withoutPaths = false;  // all files go into the folder itself
};

class ZipExtractor {
 public:
  ZipExtractor(std::string_view directory, ZipSelection selection, const ZipSettings& settings,
               ProgressMonitor* monitor, LogBase& log)
      : m_folder(directory), m_selection(selection), m_settings(settings), m_monitor(monitor), m_log(log) {}

  // Those that the selection, the settings and the application let through. An entry that fails does not stop the rest.
  bool extractAll(const std::vector<ZipEntryPtr>& entries);
  bool inflateToDir(const ZipEntryBase& entry, bool clearReadOnly);  // whatever stands there
  int32_t numFiles() const { return m_numFiles; }

 private:
  bool aborted();
  bool isChosen(const ZipEntryBase& entry);
  const char* reasonToKeepTarget(const ZipEntryBase& entry, std::string_view name);
  bool announceDone(const ZipEntryBase& entry);
  bool placeOf(std::string_view name, std::string& place);
  bool extractDirectory(const ZipEntryBase& entry, const std::string& name);
  bool wouldReplaceArchive(const ZipEntryBase& entry, const std::string& place) const;
  bool extractFile(const ZipEntryBase& entry, const std::string& place, bool clearReadOnly);
  bool mayDoWithout(const ZipEntryBase& entry, const std::string& place);
  bool failDirectory(std::string_view place);
  bool failFile(const ZipEntryBase& entry, const std::string& path);

  TargetFolder m_folder;
  FlatNames m_flatNames;
  const ZipSelection m_selection;
  const ZipSettings& m_settings;
  ProgressMonitor* const m_monitor;
  LogBase& m_log;
  std::set<std::string, std::less<>> m_failedDirectories;
  int32_t m_numFiles = 0;
};

}  // namespace tolvane
