// Where relative paths begin for one thread, if not in the directory of the process: a task goes on from where its script
// was when it made the task.
#pragma once
#include <string>
#include <utility>

namespace tolvane {

inline thread_local constinit const std::string* ownDirectory = nullptr;

class OwnDirectory {
 public:
  explicit OwnDirectory(const std::string& path) : m_before(std::exchange(ownDirectory, &path)) {}
  OwnDirectory(const OwnDirectory&) = delete;
  OwnDirectory& operator=(const OwnDirectory&) = delete;
  ~OwnDirectory() { ownDirectory = m_before; }

 private:
  const std::string* const m_before;
};

}  // namespace tolvane
