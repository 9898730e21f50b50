// The end of a function that fails with one line in the log: `if (...) return refuse("The key is empty.", log);`
#pragma once
#include "core/log/log_base.h"

namespace tolvane {

inline bool refuse(const char* why, LogBase& log) {
  log.LogError(why);
  return false;
}

}  // namespace tolvane
