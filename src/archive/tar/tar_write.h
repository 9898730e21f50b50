// Writes files and trees into a Tar archive. Links are stored as what they lead to, names in UTF-8, and owners come from
// the options, not from the disk. Any thread may call this.
#pragma once
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "archive/tar/tar_filter.h"

namespace tolvane {

class LogBase;
class ProgressMonitor;

enum class TarFormat : uint8_t { Gnu, Ustar, Pax };
enum class TarCompression : uint8_t { None, Gzip, Bzip2 };

struct TarInputs {
  struct File {
    std::string path;
    std::optional<std::string> pathInTar;  // else its name, behind dirPrefix
    auto operator<=>(const File&) const = default;
  };
  struct Root {  // what lies in it is stored, not the directory itself
    std::string prefix, path;
    auto operator<=>(const Root&) const = default;
  };
  void dropRepeated();

  std::vector<File> files;
  std::vector<Root> roots;
  std::string dirPrefix;
  bool mayBeEmpty = true;  // no directory was named, found or not
};

struct TarWriteOptions {
  TarFormat format;
  TarCompression compression;
  TarFilter filter;                                           // of local paths
  std::optional<uint32_t> dirMode, fileMode, scriptFileMode;  // else each has its own rights
  uint32_t userId, groupId;
  std::string userName, groupName;
};

// The monitor's total becomes the size of the files. An old archive is replaced only when all is written.
bool writeTar(const TarInputs& inputs, const TarWriteOptions& options, const char* archivePath,
              ProgressMonitor* monitor, LogBase& log);

}  // namespace tolvane
