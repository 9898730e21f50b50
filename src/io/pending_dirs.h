// The directories that a walk on a server has still to enter, the last one found first. The server decides how many
// there are and how deep they lie, so both have limits. One thread at a time.
#pragma once
#include <string>
#include <vector>

#include "io/limited_buffer.h"

namespace tolvane {

struct RemoteDir {      // below the start
  std::string path{};   // UTF-8, "" or "sub/deeper/"
  std::string bytes{};  // the same for commands, where they need another form
  int depth = 0;
};

class PendingDirs {
 public:
  static constexpr int kMaxDepth = 200;
  bool isEmpty() const { return m_dirs.empty(); }
  bool add(RemoteDir dir, LogBase& log) {
    m_size += sizeOf(dir);
    if (dir.depth > kMaxDepth) return refuse("The directories on the server are nested too deeply.", log);
    if (m_size > kLargeAnswer) return refuse("There are too many directories on the server.", log);
    m_dirs.push_back(std::move(dir));
    return true;
  }
  RemoteDir take() {
    RemoteDir dir = std::move(m_dirs.back());
    m_dirs.pop_back();
    m_size -= sizeOf(dir);
    return dir;
  }

 private:
  static uint64_t sizeOf(const RemoteDir& dir) { return sizeof dir + dir.path.size() + dir.bytes.size(); }

  std::vector<RemoteDir> m_dirs;
  uint64_t m_size = 0;
};

}  // namespace tolvane
