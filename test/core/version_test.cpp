#include "core/version.h"

#include <gtest/gtest.h>

TEST(Version, HasThreeNumbers) {
  int a, b, c;
  EXPECT_EQ(sscanf(tolvane::moduleVersion(), "%d.%d.%d", &a, &b, &c), 3);
}
