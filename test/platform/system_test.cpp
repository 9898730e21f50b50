/*
 * Runs the platform layer against the real system: clocks, random bytes, file opening and the last
 * error. The file tests work in a fresh directory that goes away at the end of the test. Expected
 * errors are the kError codes that the layer makes of errno, held separately for each thread.
 */
#include "platform/system.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "platform/random.h"

using namespace tolvane;

namespace {

TEST(Clock, SleepGoesOnAfterASignal) {
  // The default action of SIGUSR1 would end the process; an empty handler only interrupts the
  // sleep.
  signal(SIGUSR1, [](int) {});
  pthread_t self = pthread_self();
  std::thread waker([&] {
    sleepMs(10);
    pthread_kill(self, SIGUSR1);
  });
  uint32_t start = getTickCount();
  sleepMs(60);
  // A sleep cut short by the signal would give about 10.
  EXPECT_GE(getTickCount() - start, 59u);
  waker.join();
  EXPECT_NEAR(static_cast<double>(currentTimeMs()) / 1000, static_cast<double>(currentUnixTime()), 2);
}

TEST(Random, FillsTheWholeBlock) {
  uint8_t block[1000] = {};
  ASSERT_TRUE(getEntropy(block, sizeof block));
  int zeros = 0;
  // About 4 of 1000 random bytes are zero (1000 / 256); an unfilled tail of 50 would fail.
  for (uint8_t b : block) zeros += b == 0;
  EXPECT_LT(zeros, 50);
}

struct Directory {
  char path[32] = "/tmp/tolvaneXXXXXX";
  // mkdtemp puts the real name into path itself.
  Directory() { (void)!mkdtemp(path); }
  ~Directory() { (void)!system((std::string("rm -rf ") + path).c_str()); }
  std::string operator/(const char* name) const { return std::string(path) + "/" + name; }
};

TEST(Files, OpenByTheNameThatWasMeant) {
  Directory dir;
  mkdir((dir / "sub").c_str(), 0700);
  fclose(fopenUtf8((dir / "sub/report.txt").c_str(), "w"));
  struct Case {
    const char* name;
    bool opens;
    uint32_t error;
  } cases[] = {
      {"sub/report.txt", true, 0},
      {"sub/report.txt\r\n", true, 0},
      {"sub/none.txt", false, kErrorFileNotFound},
      {"none/report.txt", false, kErrorPathNotFound},
      {"sub/report.txt/x", false, kErrorPathNotFound},
      {"sub", false, kErrorAccessDenied},
  };
  for (const Case& c : cases) {
    // A line end after the name is dropped, and a directory is refused even for reading.
    FILE* file = fopenUtf8((dir / c.name).c_str(), "r");
    EXPECT_EQ(file != nullptr, c.opens) << c.name;
    if (file)
      fclose(file);
    else
      EXPECT_EQ(getLastError(), c.error) << c.name;
  }
  EXPECT_EQ(fopenUtf8((dir / "sub/report.txt").c_str(), nullptr), nullptr);
}

TEST(Files, BackslashSeparatesOnlyWhereNothingElseIsMeant) {
  Directory dir;
  char before[4096];
  ASSERT_NE(getcwd(before, sizeof before), nullptr);
  // The names are relative, and a file that exists under its name with the backslash keeps it.
  ASSERT_EQ(chdir(dir.path), 0);
  fclose(fopen("odd\\name", "w"));
  const char* cases[][2] = {
      {"out\\x.zip", "out/x.zip"},
      {"odd\\name", "odd\\name"},
      {"./out\\x.zip", "./out\\x.zip"},
      {"C:\\temp\\x", "C:\\temp\\x"},
      {"\\\\host\\share", "\\\\host\\share"},
      {"plain", "plain"},
  };
  for (auto& c : cases) EXPECT_EQ(nativePath(c[0]), c[1]);
  // The working directory belongs to the whole process, so it is restored before the directory is
  // removed.
  ASSERT_EQ(chdir(before), 0);
}

TEST(LastError, IsKeptOverOtherCalls) {
  setLastErrorFromErrno(EACCES);
  {
    // Puts the earlier error back when the block ends.
    KeepLastError keep;
    EXPECT_EQ(fopenUtf8("/none/at/all", "r"), nullptr);
    EXPECT_EQ(getLastError(), kErrorPathNotFound);
  }
  EXPECT_EQ(getLastError(), kErrorAccessDenied);
  EXPECT_STREQ(getLastErrorText(), "Permission denied");
  std::thread([] { EXPECT_EQ(getLastError(), kErrorNone); }).join();
}

}  // namespace
