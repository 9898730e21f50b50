/*
 * Checks what ClsBase and its relatives show to a caller after a call: log texts, clamped
 * properties, saved XML and converted bytes. The methods of Thing open a MethodFrame, and the
 * tests read back what it left in the object. Log texts are compared whole, so indentation and
 * line ends count too. The settings of ClsGlobal are shared by the process, so its test expects
 * that no log path was set before.
 */
#include "core/call/cls_base.h"

#include <gtest/gtest.h>

#include <climits>
#include <filesystem>

#include "core/bytes/data_buffer.h"
#include "core/call/version.h"
#include "core/classes/cls_global.h"
#include "core/classes/cls_log.h"
#include "core/string/xstring.h"
#include "platform/system.h"

using namespace tolvane;

namespace {
struct Thing : ClsBase {
  bool Work(bool ok) {
    MethodFrame frame(*this, "Work");
    frame.log.LogInfo("working");
    return frame.done(ok);
  }
  bool Outer() {
    MethodFrame frame(*this, "Outer");
    Work(true);
    return frame.done(false);
  }
  // Reads the flag after the frame is open, so it shows what the frame did to an earlier abort.
  bool abortSeen() {
    MethodFrame frame(*this, "abortSeen");
    frame.quiet();
    return frame.log.m_abortCurrent;
  }
  using ClsBase::hasUncommonOption;
};
}  // namespace

static std::string lastError(ClsBase& object) {
  XString text;
  object.get_LastErrorText(text);
  return text.getUtf8();
}

TEST(ClsBase, AMethodWritesItsFrame) {
  Thing thing;
  EXPECT_EQ(lastError(thing), "TolvaneLog:\r\n--TolvaneLog\r\n");
  thing.put_VerboseLogging(true);
  // This call must leave no trace: the text below holds just the later one, with VerboseLogging
  // back at 0.
  thing.Work(false);
  thing.put_VerboseLogging(false);
  thing.Work(true);
  const std::string header =
      std::string("    DllDate: ") + moduleBuildDate() + "\r\n    TolvaneVersion: " + moduleVersion() +
      "\r\n    Architecture: Little Endian; 64-bit\r\n" + "    Language: Windows Node.js\r\n    VerboseLogging: 0\r\n";
  EXPECT_EQ(lastError(thing),
            "TolvaneLog:\r\n  Work:\r\n" + header + "    working\r\n    Success.\r\n  --Work\r\n--TolvaneLog\r\n");
  // Work runs inside Outer here, so its frame is nested in the text and brings no header of its
  // own.
  thing.Outer();
  EXPECT_EQ(lastError(thing), "TolvaneLog:\r\n  Outer:\r\n" + header +
                                  "    Work:\r\n      working\r\n      Success.\r\n    --Work\r\n"
                                  "    Failed.\r\n  --Outer\r\n--TolvaneLog\r\n");
}

TEST(ClsBase, ACallForgetsAnEarlierAbort) {
  Thing thing;
  thing.put_AbortCurrent(true);
  EXPECT_FALSE(thing.abortSeen());
}

TEST(ClsBase, PercentDoneScaleStaysInItsRange) {
  // Values below 10 fall back to 100, and those above 100000 are cut to 100000.
  const int cases[][2] = {{9, 100}, {10, 10}, {100000, 100000}, {100001, 100000}, {-5, 100}, {INT_MIN, 100}};
  for (const auto& c : cases) {
    Thing thing;
    thing.put_PercentDoneScale(c[0]);
    EXPECT_EQ(thing.get_PercentDoneScale(), c[1]);
  }
}

TEST(ClsBase, SavesTheLastErrorAsXml) {
  Thing thing;
  thing.Work(true);
  const std::string path = testing::TempDir() + "last_error.xml";
  EXPECT_FALSE(thing.SaveLastError(XString("  ")));
  // The blanks and the line end around the path have to be trimmed, or the file would not be found
  // under path below.
  EXPECT_TRUE(thing.SaveLastError(XString((" " + path + "\r\n").c_str())));
  XString xml;
  thing.get_LastErrorXml(xml);
  EXPECT_EQ(std::filesystem::file_size(path), xml.getSizeUtf8());
}

TEST(ClsBase, FindsUncommonOptions) {
  Thing thing;
  EXPECT_FALSE(thing.hasUncommonOption("QuickDisconnect"));
  thing.put_UncommonOptions(XString("x,quickdisconnect"));
  EXPECT_TRUE(thing.hasUncommonOption("QuickDisconnect"));
}

TEST(ClsBase, ConvertsTextToANamedCharset) {
  // In the fourth row the literal is split because the letter a would otherwise count as a further
  // digit of the hex escape. The last row shows that a failed conversion still delivers what could
  // be converted.
  const struct {
    const char *charset, *text, *bytes;
    bool ok;
  } cases[] = {
      {"utf-8", "\u00e4", "\u00e4", true},
      {"BOM:utf-8", "\u00e4", "\xEF\xBB\xBF\u00e4", true},
      {"bom:no-bom-utf-8", "\u00e4", "\u00e4", true},
      {"bom-utf-8", "a",
       "\xEF\xBB\xBF"
       "a",
       true},
      {"iso-8859-1", "\u20ac", "\x80", true},  // written as Windows-1252, which has the euro
      {"us-ascii", "a\u20ac", "a", false},
  };
  for (const auto& c : cases) {
    LogNull log;
    DataBuffer bytes;
    EXPECT_EQ(ClsBase::getStringBytesInCharsetName(XString(c.charset), XString(c.text), bytes, true, log), c.ok)
        << c.charset;
    EXPECT_EQ(bytes.view(), c.bytes) << c.charset;
    DataBuffer again;
    EXPECT_EQ(ClsBase::convertStringToCharsetName(XString(c.charset), XString(c.text), again, log), c.ok);
    EXPECT_EQ(again.view(), c.bytes) << c.charset;
  }
}

TEST(ClsBase, ReadsBytesInANamedCharset) {
  const struct {
    // With hex as the charset the bytes are written as digits: 0x80 and z, which is 0x7A, become
    // 807A.
    const char *charset, *bytes, *text;
  } cases[] = {{"windows-1252", "\x80", "\u20ac"}, {"utf-8", "\u20ac", "\u20ac"}, {"hex", "\x80z", "807A"}};
  for (const auto& c : cases) {
    LogNull log;
    DataBuffer bytes;
    bytes.appendStr(c.bytes);
    XString text("> ");
    EXPECT_TRUE(ClsBase::appendBytesInCharsetName(XString(c.charset), bytes, text, log));
    EXPECT_EQ(std::string(text.getUtf8()), std::string("> ") + c.text);
  }
}

TEST(ClsLog, GrowsUntilCleared) {
  ClsLog log;
  log.Clear(XString("Main"));
  log.EnterContext(XString("step"));
  log.LogInfo(XString("hello"));
  log.LogDataMax(XString("max"), XString("1234567890"), 5);
  log.LogInt64(XString("big"), INT64_MAX);
  log.LeaveContext();
  EXPECT_EQ(
      lastError(log),
      "Main:\r\n  step:\r\n    hello\r\n    max: 12345...\r\n    big: 9223372036854775807\r\n  --step\r\n--Main\r\n");
}

TEST(ClsGlobal, SettingsBelongToTheProcess) {
  ClsGlobal one, other;
  // Each pair is a value set on one object and the value read from the other, held between 1 and
  // 500.
  for (const auto& [set, get] : {std::pair(0, 1), {1000, 500}, {-5, 1}, {100, 100}}) {
    one.put_MaxThreads(set);
    EXPECT_EQ(other.get_MaxThreads(), get);
  }
  EXPECT_FALSE(one.ThreadPoolLogLine(XString("x")));
  const std::string path = testing::TempDir() + "pool.log";
  // A log left by an earlier run would add to the size checked at the end.
  std::filesystem::remove(path);
  one.put_ThreadPoolLogPath(XString(("  " + path + " \r\n").c_str()));
  EXPECT_TRUE(other.ThreadPoolLogLine(XString("hello")));
  one.put_ThreadPoolLogPath(XString(" "));
  EXPECT_FALSE(other.ThreadPoolLogLine(XString("x")));
  // The time stamp has a fixed width, so the length of a sample line is enough, whatever the time.
  EXPECT_EQ(std::filesystem::file_size(path), strlen("2021-07-04T09:15:30.250 ThreadPool: Info: hello\r\n"));
}
