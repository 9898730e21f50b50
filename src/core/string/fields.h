// The fields of a record whose delimiter may be a character of any size, counted from 0. Between double quotes or after a
// backslash it does not count where these are heeded.
#pragma once
#include "core/string/string_buffer.h"

namespace tolvane {

struct FieldsBetween {
  std::string_view delimiter;
  bool quoteAware = false, escapeAware = false;

  bool get(const StringBuffer& record, uint32_t index, StringBuffer& out) const;
  bool set(StringBuffer& record, uint32_t index, const StringBuffer& value) const;  // adds the fields that are missing
};

}  // namespace tolvane
