// The end of a function that fails: `if (...) return refuse("The key is empty.", log);`
// A value that explains the failure gets a line of its own: `return refuse("No such host.", "hostname", host, log);`
#pragma once
#include <string_view>
#include <type_traits>

#include "core/bytes/kept.h"
#include "core/log/log_base.h"

namespace tolvane {

inline bool refuse(const char* why, LogBase& log) {
  log.LogError(why);
  return false;
}

inline bool refuse(const char* why, const char* tag, const char* value, LogBase& log) {
  log.LogData(tag, value);
  return refuse(why, log);
}
inline bool refuse(const char* why, const char* tag, const StringBuffer& value, LogBase& log) {
  log.LogDataSb(tag, value);
  return refuse(why, log);
}
inline bool refuse(const char* why, const char* tag, const XString& value, LogBase& log) {
  log.LogDataX(tag, value);
  return refuse(why, log);
}
template <class Number>
requires std::is_integral_v<Number>
bool refuse(const char* why, const char* tag, Number value, LogBase& log) {
  log.LogDataInt64(tag, int64_t(value));
  return refuse(why, log);
}

// For a text that a charset could not hold: names both, and the letter.
bool refuse(Kept kept, std::string_view charset, LogBase& log);

}  // namespace tolvane
