/*
 * Requires four dotted numbers and nothing after them, or sscanf would return 5.
 */
#include "core/call/version.h"

#include <gtest/gtest.h>

TEST(Version, HasFourNumbers) {
  int a, b, c, d;
  char rest;
  EXPECT_EQ(sscanf(tolvane::moduleVersion(), "%d.%d.%d.%d%c", &a, &b, &c, &d, &rest), 4);
}
