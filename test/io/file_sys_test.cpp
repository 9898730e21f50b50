/*
 * Checks path arithmetic, opening, deleting, moving and the making of directories, with the weight
 * on what must not happen. Path functions are tested on text alone, the others on real files in a
 * TempDir, whose content is read again afterwards. Where an operation is refused, the tests also
 * look at the files or the error code it leaves.
 */
#include "io/file_sys.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/log/log_base.h"
#include "platform/system.h"
#include "temp_dir.h"

using namespace tolvane;
namespace fs = std::filesystem;

// Lets a UTF-8 text be passed directly where an XString is expected.
struct Text : XString {
  explicit Text(const std::string& text) { setFromUtf8(text.c_str()); }
};

TEST(FileSys, JoinsNamesFromOutsideBelowTheirDirectory) {
  const struct {
    // Both slashes separate, and a root, drive or share prefix is dropped; "a:1" has no slash
    // after the colon and stays a name. ".." may only undo what the name itself entered: "x/../y"
    // gives "out/y", "x/../../y" is refused. A null path means refused, as for names with nothing
    // left.
    const char *name, *path;
  } cases[] = {
      {"a.txt", "out/a.txt"},
      {"x/y.txt", "out/x/y.txt"},
      {"x\\y.txt", "out/x/y.txt"},
      {"/etc/passwd", "out/etc/passwd"},
      {"c:\\d\\e", "out/d/e"},
      {"\\\\srv\\share\\f", "out/f"},
      {"a:1", "out/a:1"},
      {"./a//b", "out/a/b"},
      {"x/../y", "out/y"},
      {"../y", nullptr},
      {"x/../../y", nullptr},
      {"..", nullptr},
      {"", nullptr},
      {"/", nullptr},
      {"c:\\..\\..\\y", nullptr},
  };
  for (const auto& c : cases) {
    XString path;
    const bool inside = FileSys::combineInside(Text("out"), Text(c.name), path);
    EXPECT_EQ(inside, c.path != nullptr) << c.name;
    // EXPECT_STREQ takes two null pointers as equal, so refused rows never look at the path.
    EXPECT_STREQ(inside ? path.getUtf8() : nullptr, c.path) << c.name;
  }
}

TEST(FileSys, PathArithmetic) {
  const auto combined = [](const char* dir, const char* name) {
    XString out;
    FileSys::combineDirAndFilename(Text(dir), Text(name), out);
    return std::string(out.getUtf8());
  };
  EXPECT_EQ(combined("/a/", "/x/y.txt"), "/a/x/y.txt");
  // ".." takes away the last part and leaves the slash, while "." changes nothing.
  EXPECT_EQ(combined("/a/b", ".."), "/a/");
  EXPECT_EQ(combined("", "y.txt"), "y.txt");
  EXPECT_EQ(combined("/a", "."), "/a");
  XString out;
  FileSys::getFullPath(Text("/a/./b//../c"), out);
  EXPECT_STREQ(out.getUtf8(), "/a/c");
  // The first ".." removes "a", and the second finds nothing more and stops at the drive.
  Text shortcut("C:\\a\\..\\..\\x\\.\\y.txt");
  FileSys::canonicalizePath(shortcut);
  EXPECT_STREQ(shortcut.getUtf8(), "C:\\x\\y.txt");
}

TEST(FileSys, TellsWhyAFileDoesNotOpen) {
  TempDir dir;
  LogNull log;
  dir.write("file", "x");
  const struct {
    std::string path;
    // A missing file in an existing directory differs from a path that breaks off earlier, be it
    // at a missing directory or at a plain file.
    uint32_t error;
  } cases[] = {
      {dir / "file", kOpenOk},
      {dir / "missing", kOpenOtherError},
      {dir / "no/file", kOpenNoDirectory},
      {dir / "file/x", kOpenNoDirectory},
      {dir.path, kOpenDenied},
  };
  for (const auto& c : cases) {
    TolvaneHandle file;
    // Starting from 99 shows that the code is set on success as well.
    uint32_t error = 99;
    EXPECT_EQ(FileSys::openForReadInto(file, c.path.c_str(), error, log), c.error == kOpenOk) << c.path;
    EXPECT_EQ(error, c.error) << c.path;
  }
}

TEST(FileSys, AFileThatIsBeingReadIsNotReplaced) {
  TempDir dir;
  LogNull log;
  dir.write("file", "precious");
  TolvaneHandle reader, writer;
  uint32_t error = 0;
  ASSERT_TRUE(FileSys::openForReadInto(reader, (dir / "file").c_str(), error, log));
  // The reader is still open. The refusal has to come before the file is emptied, which the last
  // check confirms.
  EXPECT_FALSE(FileSys::openReplacingInto(writer, (dir / "file").c_str(), {}, error, log));
  EXPECT_EQ(error, kOpenDenied);
  EXPECT_EQ(dir.read("file"), "precious");
}

TEST(FileSys, DeletesATreeButNothingBehindItsLinks) {
  TempDir dir;
  LogNull log;
  fs::create_directories(dir / "tree/a/b/c");
  fs::create_directories(dir / "outside");
  dir.write("outside/kept", "x");
  // On POSIX this is a single file name. Taking its backslashes for separators would lead out of
  // the directory.
  dir.write("tree/a/..\\..\\x", "a name with backslashes");
  fs::create_directory_symlink(dir / "outside", dir / "tree/a/link");
  fs::create_directory_symlink(dir / "outside", dir / "top");
  EXPECT_TRUE(FileSys::deleteTree((dir / "tree").c_str(), log));
  // Even with a slash at the end, the link is removed and not followed.
  EXPECT_TRUE(FileSys::deleteTree((dir / "top/").c_str(), log));
  EXPECT_FALSE(fs::exists(dir / "tree") || fs::is_symlink(dir / "top"));
  EXPECT_EQ(dir.read("outside/kept"), "x");
  // An empty path and the root in either spelling must be refused before anything is touched.
  EXPECT_FALSE(FileSys::deleteTree("", log) || FileSys::deleteTree("/", log) || FileSys::deleteTree("//", log));
}

TEST(FileSys, MovesAndCopiesWithoutLosingAnything) {
  TempDir dir;
  dir.write("a", "new");
  dir.write("b", "old");
  const Text a(dir / "a"), b(dir / "b"), c(dir / "c");
  // A plain rename does not overwrite. Copying a file onto itself fails even with false, since
  // opening the target would empty the source. With true, an existing target is refused.
  EXPECT_FALSE(FileSys::renameFileX(a, b));
  EXPECT_FALSE(FileSys::copyFileX(a, a, false));
  EXPECT_FALSE(FileSys::copyFileX(a, b, true));
  EXPECT_EQ(dir.read("a") + dir.read("b"), "newold");
  // The replaced file's permissions must pass to the new content, as checked below.
  chmod(b.getUtf8(), 0600);
  EXPECT_TRUE(FileSys::moveFileReplacing(a, b));
  EXPECT_EQ(dir.read("b"), "new");
  EXPECT_EQ(fs::status(dir / "b").permissions(), fs::perms(0600));
  EXPECT_TRUE(FileSys::copyFileX(b, c, true));
  EXPECT_EQ(dir.read("c"), "new");
  EXPECT_FALSE(fs::exists(dir / "a"));
}

TEST(FileSys, MakesMissingDirectories) {
  TempDir dir;
  LogNull log;
  // Makes the directories above the last name but not the file itself.
  EXPECT_TRUE(FileSys::ensureFileUtf8((dir / "x/y/z/file").c_str(), log));
  EXPECT_TRUE(FileSys::ensureDirUtf8((dir / "x/y/").c_str(), log));
  EXPECT_TRUE(fs::is_directory(dir / "x/y/z") && !fs::exists(dir / "x/y/z/file"));
  dir.write("file", "");
  // A plain file in the middle of the path cannot become a directory.
  EXPECT_FALSE(FileSys::ensureDirUtf8((dir / "file/below").c_str(), log));
}

TEST(FileSys, TemporaryNamesAreFree) {
  TempDir dir;
  LogNull log;
  XString path;
  // The directory part of the wish is dropped, so "../" does not lead out of dir.
  EXPECT_TRUE(FileSys::getTempFilenameX(Text(dir.path), Text("../report.v2.pdf"), path, log));
  const std::string name = path.getUtf8();
  EXPECT_TRUE(name.starts_with(dir / "report.v2_") && name.ends_with(".pdf")) << name;
  // Exactly four characters follow the underscore, placed before the last extension, so ".v2"
  // stays in the stem.
  EXPECT_EQ(name.size(), (dir / "report.v2_XXXX.pdf").size());
}
