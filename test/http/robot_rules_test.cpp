/*
 * Checks which paths a robots.txt text leaves open to a given agent. The first test parses one
 * text anew for every row; the second keeps a single RobotRules object to see that its matching
 * work has a limit.
 */
#include "http/feeds/robot_rules.h"

#include <gtest/gtest.h>

using namespace tolvane;

TEST(RobotRules, GroupsAndPatterns) {
  // A rule before the first User-agent binds nobody, and both groups for "two" add up and replace
  // the "*" group. The longer Allow beats /private. %7e equals "~", but %2f is not the same as
  // "/".
  const char* const text =
      "Disallow: /nobody\nUser-agent: one\nUser-agent: *  # all\nDisallow: /private\nAllow: /private/ok\r\n"
      "Disallow: /*.cgi\nDisallow: /end$\nDisallow: /%7ejoe/caf%c3%A9%2f\nDisallow:\n\n"
      "user-agent: Two/2.0\nCrawl-delay: 1\nDisallow: /two\n"
      "User-agent: two\nDisallow: /more*x*y$\n";
  const struct {
    const char *agent, *path;
    bool allowed;
  } cases[] = {
      {"Any/1.0 (x)", "/nobody", true}, {"Any", "/private/x", false}, {"Any", "/private/ok/x", true},
      {"Any", "/PRIVATE", true},        {"Any", "/a/b.cgi?c", false}, {"Any", "/end", false},
      {"Any", "/end?", true},           {"one", "/private", false},   {"TWO/3", "/private", true},
      {"two", "/two/x", false},         {"two", "/more/x/y", false},  {"two", "/more/x/y/z", true},
      {"two", "/more/xy/xyy", false},   {"", "/private", false},      {"Any", "/~joe/café%2F", false},
      {"Any", "/~joe/café/", true},
  };
  for (const auto& c : cases) EXPECT_EQ(RobotRules(text, c.agent).allows(c.path), c.allowed) << c.agent << c.path;
  EXPECT_TRUE(RobotRules("", "x").allows("/"));
  EXPECT_FALSE(RobotRules("User-agent: *\nDisallow: /", "x").allows("/"));
}

// Each rule goes through the whole path, in vain.
TEST(RobotRules, TakeNoLongerThanAPageIsWorth) {
  std::string text = "User-agent: *\nDisallow: /never\n";
  // The path has 150 times "a" and no "b", so each pattern can fail only after trying many
  // starting points.
  for (int i = 0; i < 2000; ++i) text += "Disallow: /*" + std::string(70, 'a') + "b\n";
  RobotRules rules(text, "x");
  const std::string path = "/" + std::string(150, 'a');
  EXPECT_TRUE(rules.allows(path));
  int compared = 1;
  while (compared < 1000 && rules.allows(path)) ++compared;
  // The work allowed is used up over the calls, and from then on even "/" is refused, though no
  // rule fits it.
  EXPECT_LT(compared, 1000);
  EXPECT_FALSE(rules.allows("/"));
}
