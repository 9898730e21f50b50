// The end of an operation that fails, in one statement:   if (!key) return failWith(log, "No key has been set.");
#pragma once
#include "core/log_base.h"

namespace tolvane {

inline bool failWith(LogBase& log, const char* error) {
  log.LogError(error);
  return false;
}

}  // namespace tolvane
