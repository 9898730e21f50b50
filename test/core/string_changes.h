// Tables of changes to a StringBuffer. Each row: a text, a change, and the text and the number that come out.
#pragma once
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <span>

#include "core/string/string_buffer.h"

struct StringChange {
  int line;
  const char* text;
  std::function<int(tolvane::StringBuffer&)> change;
  const char* after;
  int result;
};

inline void expectChanges(std::span<const StringChange> cases) {
  for (const StringChange& c : cases) {
    tolvane::StringBuffer sb(c.text);
    EXPECT_EQ(c.change(sb), c.result) << "line " << c.line;
    EXPECT_STREQ(sb.getString(), c.after) << "line " << c.line;
    EXPECT_EQ(sb.getSize(), std::strlen(c.after)) << "line " << c.line;
  }
}
