// For containers that report a lack of memory as a false result.
#pragma once
#include <new>
#include <stdexcept>

namespace tolvane {

// Runs an action that may need memory. False when there was none, or when the size would pass the container's limit.
template <class Action>
bool tryToGrow(Action&& action) {
  try {
    action();
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  } catch (const std::length_error&) {
    return false;
  }
}

}  // namespace tolvane
