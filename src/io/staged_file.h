// The way to replace a file whose content must not be lost: an output that counts only when it is complete. The file
// that stands in its place is replaced by commit and not before, so it may be the very file that is being read; without
// commit nothing is left of what was written. Owner, permissions and links of both kinds stay as they were. Devices and
// pipes are written to directly. One thread at a time.
//
// A plain OutputFile is for results that are of use even in part; it empties its target first.
#pragma once
#include <string>
#include <string_view>

#include "io/file_sys.h"
#include "io/output.h"

namespace tolvane {

class StagedFile : public OutputFile {
 public:
  ~StagedFile() override;

  // The input is never written over. Another file is, when its directory takes no second one. What comes of an input that
  // is for its owner alone is so too.
  bool begin(const XString& path, const XString& inputPath, LogBase& log);
  // For a file that is written like any other: it fails when the file is protected against writing, and doesn't wait for
  // the disk. Where no second file can be made, the old one is written over, if there is room for so many bytes.
  bool beginPermitted(const char* path, uint64_t size, OpenHow how, LogBase& log);
  // For a caller that chooses the unused name under which the replacement of a regular file is written.
  bool beginAs(const XString& stagingPath, const char* existing, LogBase& log);
  // For content that comes from afar, and may break off: a new file, too, gets its name only with commit. What is left
  // of an earlier call is replaced, or continued at its end.
  struct Arriving {
    uint32_t mode = 0666;  // of a new file, less the umask
    bool continues = false;
  };
  bool beginArriving(const XString& path, const Arriving& how, LogBase& log);
  void keepUnfinished();  // under unfinishedPath(), for a later call that continues it
  // For results that are of use even in part: a file that replaces none stays without commit.
  void keepPart() {
    if (m_replaced.isEmpty()) m_unfinished.clear();
  }
  bool commit(LogBase& log);

  // Whether that is the file which is being written or the one that it replaces: an archive does not hold itself.
  bool isItself(const FileStatus& file) const { return file.isSameFile(m_new) || file.isSameFile(m_old); }
  // Behind all links, with a final "/": from there, one step replaces the file. Empty when it is missing.
  static std::string realDirectoryOf(const char* path);

  // For a file that was read, changed in memory, and goes back.
  static bool saveEdited(const char* path, std::string_view content, LogBase& log);

 private:
  bool beginBeside(const char* existing);
  bool beginWith(TolvaneHandle& file, const char* stagingPath, const std::string& real);
  bool copyOverReplaced(LogBase& log);

  XString m_unfinished;       // the file that we made
  XString m_replaced;         // where it goes, if not where it is
  bool m_canStandIn = true;   // else only its content goes there
  bool m_isOnlyCopy = false;  // of what the old file held
  FileStatus m_new, m_old;
};

// A whole file in one step.
bool saveStaged(const DataBuffer& bytes, const XString& path, const XString& inputPath, LogBase& log);
// The same for keys and passwords: nobody but the owner can read the file, also when there was one that others could.
bool saveSecret(std::string_view bytes, const XString& path, LogBase& log);
// For a store of keys, which servers read with other rights: one that is there keeps its permissions, and a new one is
// for its owner alone.
bool saveKeyStore(const DataBuffer& bytes, const XString& path, LogBase& log);

}  // namespace tolvane
