/*
 * Checks name patterns, directory listings and file facts against small trees made in a temporary
 * directory. The listing test changes one list's settings step by step, and each listing works on
 * a copy of it.
 */
#include "io/file_list.h"

#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "temp_dir.h"

using namespace tolvane;

TEST(NamePattern, Matches) {
  const struct {
    // "*.*" also fits a name without a dot, "?" stands for one character and not one byte of "ä",
    // and brackets have no special meaning.
    const char *pattern, *name;
    bool fits;
  } cases[] = {{"*.*", "README", true},  {"*.HTM", "a.htm", true},   {"*.htm", "a.html", false},
               {"?.txt", "ä.txt", true}, {"??.txt", "ä.txt", false}, {"Ä*b*c", "äbcbc", true},
               {"a*b", "abc", false},    {"[a]", "a", false}};
  for (const auto& c : cases) EXPECT_EQ(NamePattern(c.pattern).matches(c.name), c.fits) << c.pattern << ' ' << c.name;
}

TEST(FileList, FiltersAndOrder) {
  TempDir dir;
  for (const char* name : {"src/src", "Skip", "lib"}) std::filesystem::create_directories(dir / name);
  for (const char* name : {"z.c", "Z.h", ".hidden", "src/src/x.c", "Skip/s.c", "lib/l.o"}) dir.write(name, "123");
  FileMatchingSpec filter;
  filter.m_mustNotMatchFiles.setFromUtf8("*.o");
  filter.rebuildPatternLists();
  ExtPtrArraySb excluded;
  excluded.ownsObjects = true;
  // Also keeps out "Skip", as case does not count.
  excluded.appendString("skip");
  LogNull log;
  // The list is taken by value, so entries never pile up from one call to the next. A maximum of 0
  // sets no limit.
  const auto listed = [&](_qxFileList2 list, int maximum = 0) {
    list.baseDir = dir.path;
    EXPECT_TRUE(list.addFilesMax(maximum, filter, &excluded, nullptr, log));
    std::string names;
    for (const auto& entry : list.entries) names += entry.relativePath + (entry.isDirectory ? "/ " : " ");
    return names;
  };
  _qxFileList2 list;
  EXPECT_EQ(listed(list), ".hidden Z.h z.c ");
  EXPECT_EQ(listed(list, 2), ".hidden Z.h ");
  list.recurse = true;
  list.includeHidden = false;
  // Files come before directories. lib/ is listed although the filter drops its only file.
  EXPECT_EQ(listed(list), "Z.h z.c lib/ src/ src/src/ src/src/x.c ");
  list.pattern = "*.C";
  EXPECT_EQ(listed(list), "z.c src/src/x.c ");

  TreeSize size;
  EXPECT_TRUE(treeSize(dir.path.c_str(), true, filter, size, nullptr, nullptr, 0, log));
  // The excluded names are not passed here, so Skip counts: five files of 3 bytes without l.o, and
  // the directories Skip, lib, src and src/src.
  EXPECT_EQ(std::tuple(size.bytes, size.numFiles, size.numDirs), std::tuple(15u, 5u, 4u));
}

TEST(FileInfo, OnlyAMissingNameDoesNotExist) {
  TempDir dir;
  std::filesystem::create_symlink("nowhere", dir / "broken");
  qxFileInfo info;
  EXPECT_TRUE(!info.loadFileInfo((dir / "missing").c_str()) && info.doesNotExist);
  // The link itself is there, so a missing target is a failure but not a missing name.
  EXPECT_TRUE(!info.loadFileInfo((dir / "broken").c_str()) && !info.doesNotExist);
  EXPECT_TRUE(info.loadFileInfo(dir.path.c_str()) && info.isDirectory && info.size == 0);
}
