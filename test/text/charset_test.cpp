/*
 * Checks the lookup of code pages by charset name, the way back to a preferred name, and the
 * holder that keeps a code page together with a choice about the byte order mark. Each test walks
 * a table, so a new case is a new row.
 */
#include "text/charset.h"

#include <gtest/gtest.h>

#include "platform/system.h"

using namespace tolvane;

TEST(Charset, Names) {
  const struct {
    const char* name;
    int codePage;
  } cases[] = {
      {"windows-1252", 1252},
      {" 'Shift_JIS' ", 932},
      {"UTF8", 65001},
      {"\"ISO-8859-1\"", 28591},
      {"ISO8859_15", 28605},
      {"gb18030", 54936},
      {"cp932", 932},
      {"x-gbk", 936},
      {"cp-850", 850},
      {"windows-949", 949},
      {"UHC", 949},
      {"x-mac-roman", 10000},
      {"x-iscii-pa", 57011},
      {"iso-8859-8 visual", 28598},
      {"no-bom-utf-16", 1200},
      {"bom:utf-8", 0},
      {"us", 65001},
      {"", 65001},
      {"ansi", 65001},
      {"hexidecimal", 3},
      {"HexLower", 25},
      {"quoted-xyz", 2},
      {"base64_mime", 24},
      {"zz-no-such", 0},
      {"x-user-defined", 50000},
      {"utf-8x", 0},
  };
  for (const auto& c : cases) EXPECT_EQ(codePageFromName(c.name), c.codePage) << c.name;
  // A null name counts as an empty one and gives UTF-8.
  EXPECT_EQ(codePageFromName(nullptr), 65001);

  // The check also rewrites its argument: blanks and quotes go, capitals become small and the
  // underscore becomes a hyphen.
  StringBuffer name(" 'Shift_JIS' ");
  EXPECT_TRUE(isKnownCharset(name));
  EXPECT_EQ(name.view(), "shift-jis");
}

TEST(Charset, PreferredNames) {
  const struct {
    int codePage;
    const char* name;
  } cases[] = {{1252, "windows-1252"}, {37, "ibm037"},          {5, "base64"}, {20, "base64url"}, {20932, "euc-jp"},
               {65005, "utf-32"},      {949, "ks_c_5601-1987"}, {100, ""},     {709, ""}};
  StringBuffer name;
  for (const auto& c : cases) {
    // An empty name in the table means that the call must fail. The buffer is shared by the rows,
    // so 100 also shows that the name left by 949 is cleared.
    EXPECT_EQ(codePageToName(c.codePage, name), *c.name != 0) << c.codePage;
    EXPECT_EQ(name.view(), c.name);
  }
}

TEST(Charset, Holder) {
  const struct {
    const char* name;
    bool known;
    int codePage;
    const char* preferred;
    int bom;
  } cases[] = {
      {"bom-utf-8", true, 65001, "utf-8", 1}, {"no-bom:UTF_16BE", true, 1201, "unicodefffe", 2},
      {"BOM-utf-8", true, 65001, "utf-8", 0}, {nullptr, true, 65001, "utf-8", 0},
      {"OEM", true, 437, "ibm437", 0},        {"default", true, 0, "", 0},
      {"Default", false, 0, "", 0},
  };
  for (const auto& c : cases) {
    _qxCharset charset;
    // Case matters here: "default" is known but "Default" is not, and "BOM-utf-8" gives UTF-8
    // without the mark choice 1 that "bom-utf-8" sets.
    EXPECT_EQ(charset.setByName(c.name), c.known) << c.name;
    EXPECT_EQ(charset.getCodePage(), c.codePage) << c.name;
    EXPECT_STRCASEEQ(charset.getName(), c.preferred) << c.name;
    EXPECT_EQ(charset.getBomChoice(), c.bom) << c.name;
  }
}
