// The folder that an archive is extracted into. Nothing is made outside it, whatever the names in the archive say, and
// never a link; so the links that lie in it already are the owner's own, and are followed. For one thread at a time.
//
//   TargetFolder folder(directory);
//   std::string place;
//   if (TargetFolder::placeOf(name, place) && folder.makeParent(place, log) && folder.createFile(place, file, log))
//     ok = folder.endFile(place, file, write(file), log);
#pragma once
#include <string>
#include <string_view>

#include "io/file_handle.h"

namespace tolvane {

class TargetFolder {
 public:
  explicit TargetFolder(std::string_view directory);  // empty: the current one. It is made with the first entry
  TargetFolder(const TargetFolder&) = delete;
  TargetFolder& operator=(const TargetFolder&) = delete;
  ~TargetFolder() { dropReplacement(); }

  // Where a name from an archive belongs: a relative path without "." and "..". False when it climbs out or names
  // nothing. Everything below takes such a place.
  static bool placeOf(std::string_view name, std::string& place);
  // The same for archives from Unix, where "\" is a letter like others unless the name begins with a drive.
  static bool unixPlaceOf(std::string_view name, std::string& place);
  std::string pathOf(std::string_view place) const;
  bool status(std::string_view place, FileStatus& out) const;

  // With the directories above it. The empty place is the folder itself.
  bool makeDirectory(std::string_view place, LogBase& log);
  bool makeParent(std::string_view place, LogBase& log);
  // An empty file; its directory must exist. What stands there is replaced by endFile and not before, also while somebody
  // has it open. The mode is that of the new file less the umask; 0: as usual, or that of the old file. getLastError()
  // tells why it failed.
  bool createFile(const std::string& place, TolvaneHandle& out, LogBase& log, uint32_t mode = 0);
  // After the last write. Unless all went well, nothing is left of the file.
  bool endFile(const std::string& place, TolvaneHandle& file, bool ok, LogBase& log);

 private:
  bool enter(std::string_view place);
  bool createReplacement(const std::string& place, TolvaneHandle& out, uint32_t mode, LogBase& log);
  void dropReplacement();

  std::string m_path;
  // The directory that was made last. Archives keep the files of one together, so they need no path to be looked up.
  std::string m_openPlace;
  TolvaneHandle m_open;
  // The file that is being written, and the one whose place it is to take.
  std::string m_replacement, m_replaced;
  bool m_keepsMode = false;
};

}  // namespace tolvane
