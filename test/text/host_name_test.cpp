/*
 * Checks that comparableHostName gives one lower-case ASCII form without a final dot, or nothing
 * for a malformed name, and that sentHostName converts only names with non-ASCII characters.
 */
#include "text/host_name.h"

#include <gtest/gtest.h>

namespace tolvane {

TEST(HostName, HasOneComparableForm) {
  using namespace std::string_view_literals;
  // The sv suffix keeps the NUL inside the name; a plain literal would end there and look like the
  // valid "good.test".
  const std::pair<std::string_view, std::string_view> cases[] = {{"WWW.Example.test.", "www.example.test"},
                                                                 {"BÜCHER.Test", "xn--bcher-kva.test"},
                                                                 {"127.0.0.1", "127.0.0.1"},
                                                                 {"two..dots", ""},
                                                                 {"", ""},
                                                                 {"good.test\0.evil.test"sv, ""}};
  for (const auto& [given, comparable] : cases) EXPECT_EQ(comparableHostName(given), comparable) << given;
}

TEST(HostName, IsSentInAscii) {
  EXPECT_EQ(sentHostName("BÜCHER.Test"), "xn--bcher-kva.test");
  EXPECT_EQ(sentHostName(".日本.test"), ".xn--wgv71a.test");
  EXPECT_EQ(sentHostName("ｗｗｗ．日本。Ｘ.test\u200B"), "www.xn--wgv71a.x.test");
  EXPECT_EQ(sentHostName("a.test／b"), comparableHostName("a.test／b"));  // which is no "/"
  EXPECT_EQ(withoutBrackets("[::1]"), "::1");
  // ASCII names keep case and final dot; "ü..test" has an empty label and comes back unconverted.
  for (const char* asItIs : {"WWW.a.test.", "my host", "", "ü..test"}) EXPECT_EQ(sentHostName(asItIs), asItIs);
}

}  // namespace tolvane
