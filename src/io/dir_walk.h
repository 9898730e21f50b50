// A walk through a tree, breadth-first, and in each directory by the bytes of the names. It shows files and
// directories, links as what they lead to, and nothing else: no pipes, devices or broken links. The caller chooses the
// directories to enter; one that leads back above itself never is, so every walk ends. For one thread at a time.
//
//   for (DirectoryWalk walk(base); walk.nextDirectory();)
//     while (const DirectoryWalk::Entry* entry = walk.nextEntry())
//       if (entry->isDirectory()) walk.enterLater(*entry);
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "io/file_handle.h"

namespace tolvane {

// Whether a name fits a pattern, in any case: "*" is any run, "?" one character, and "*.*" also fits without a dot.
class NamePattern {
 public:
  explicit NamePattern(std::string_view pattern);  // an empty one fits all
  bool matches(std::string_view name) const;

 private:
  std::string m_pattern;
};

class DirectoryWalk {
 public:
  struct Entry {
    std::string name;
    FileStatus status;  // a directory has the size 0
    bool isDirectory() const { return status.kind == FileKind::Directory; }
  };

  // The system is asked about so many entries in a row. That is faster when the caller does other work in between, but
  // what an entry says is older.
  explicit DirectoryWalk(const char* base, size_t batchSize = 1);

  bool nextDirectory();                        // false when none is left
  bool couldList() const { return m_listed; }  // else it seems empty, and getLastError() tells why
  const Entry* nextEntry();                    // null after the last one of the directory; valid until the next call
  void enterLater(const Entry& directory);

  // Of the current directory, and of names in it.
  const std::string& path() const { return m_current.path; }
  int descriptor() const { return m_handle.descriptor(); }
  bool isAtBase() const { return !m_current.identity->above; }
  std::string fullPath(const Entry& entry) const;
  std::string relativePath(const Entry& entry) const;  // below the base

 private:
  struct Identity {  // of a directory, and of those through which the walk came to it
    uint64_t device, inode;
    std::shared_ptr<const Identity> above;
  };
  struct Directory {
    std::string path;
    std::shared_ptr<const Identity> identity;
  };
  void readBatch();
  bool leadsBack(const Entry& directory) const;

  const size_t m_batchSize;
  size_t m_baseLength;
  std::deque<Directory> m_pending;
  Directory m_current;
  TolvaneHandle m_handle;
  bool m_listed = false;
  std::vector<DirectoryEntry> m_names;
  std::vector<Entry> m_batch;
  size_t m_nextName = 0, m_nextEntry = 0;
};

}  // namespace tolvane
