#include "core/log/logger.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <thread>

#include "core/string/string_buffer.h"
#include "platform/system.h"

using namespace tolvane;

static std::string text(_qxLogger& log) {
  StringBuffer out("old");
  log.getText(out);
  return std::string(out.view());
}

static std::string xml(_qxLogger& log) {
  StringBuffer out;
  log.getXml(out);
  return std::string(out.view());
}

static std::string html(_qxLogger& log) {
  StringBuffer out;
  log.getHtml(out);
  return std::string(out.view());
}

TEST(Logger, RendersAsTextXmlAndHtml) {
  const struct {
    std::function<void(_qxLogger&)> write;
    std::string text, xml, html;
  } cases[] = {
      {[](_qxLogger&) {}, "TolvaneLog:\r\n--TolvaneLog\r\n", "<TolvaneLog>\r\n</TolvaneLog>\r\n",
       "TolvaneLog:<blockquote>\r\n</blockquote>\r\n"},
      {[](_qxLogger& log) {
         log.setRootName("Main");
         log.clearLog();
         log.EnterContext("load");
         log.LogError("a < b & c");
         log.EnterContext("quiet");  // nothing happens in it: it leaves no trace
         log.EnterContext("quieter");
         log.LeaveContext();
         log.LeaveContext();
         log.LogInfo("done");
         log.LeaveContext();
         log.EnterContext("empty");  // directly under the root it stays
         log.LeaveContext();
       },
       "Main:\r\n  load:\r\n    a < b & c\r\n    done\r\n  --load\r\n  empty:\r\n  --empty\r\n--Main\r\n",
       "<Main>\r\n  <load>\r\n    <error><![CDATA[a < b & c]]></error>\r\n    <info>done</info>\r\n"
       "  </load>\r\n  <empty>\r\n  </empty>\r\n</Main>\r\n",
       "Main:<blockquote>\r\nload:<blockquote>\r\na &lt; b &amp; c<br>\r\ndone<br>\r\n"
       "</blockquote>\r\nempty:<blockquote>\r\n</blockquote>\r\n</blockquote>\r\n"},
      {[](_qxLogger& log) {
         EXPECT_TRUE(log.LogData(" my tag\t", "a\"b"));
         EXPECT_FALSE(log.LogData(" \r\n", "lost"));
         log.LogData("none", nullptr);
         log.LogData("end", "x]]>y");
         log.LogData("both", "<![CDATA[x]]>");
         log.LogData("odd", "\x01\u00e4\xe4");
       },
       "TolvaneLog:\r\n  my_tag: a\"b\r\n  none: (NULL)\r\n  end: x]]>y\r\n  both: <![CDATA[x]]>\r\n  odd: "
       "\\x01\u00e4\\xE4\r\n--TolvaneLog\r\n",
       "<TolvaneLog>\r\n  <my_tag>a\"b</my_tag>\r\n  <none>(NULL)</none>\r\n"
       "  <end><![CDATA[x]]]]><![CDATA[>y]]></end>\r\n  <both><![CDATA[<![CDATA[x]]]]><![CDATA[>]]></both>\r\n  "
       "<odd>\uFFFD\u00e4\uFFFD</odd>\r\n</TolvaneLog>\r\n",
       "TolvaneLog:<blockquote>\r\nmy_tag: a&quot;b<br>\r\nnone: (NULL)<br>\r\nend: x]]&gt;y<br>\r\n"
       "both: &lt;![CDATA[x]]&gt;<br>\r\nodd: \\x01\u00e4\\xE4<br>\r\n</blockquote>\r\n"},
  };
  for (const auto& c : cases) {
    _qxLogger log;
    c.write(log);
    EXPECT_EQ(text(log), c.text);
    EXPECT_EQ(xml(log), c.xml);
    EXPECT_EQ(html(log), c.html);
  }
}

TEST(Logger, AContextHoldsTenThousandEntriesAndStaysBalanced) {
  _qxLogger log;
  log.EnterContext("full");
  for (int i = 0; i < 10001; ++i) log.LogDataLong("n", i);
  log.EnterContext("late");
  log.LogInfo("lost");
  log.LeaveContext();
  log.LeaveContext();
  log.LogInfo("after");
  const std::string all = text(log);
  EXPECT_NE(all.find("n: 9999\r\n  --full\r\n  after\r\n"), all.npos) << all.substr(all.size() - 200);
  EXPECT_EQ(all.find("late"), all.npos);
}

TEST(Logger, ShowsMillisecondsOfContextsThatWereVerboseFromStartToEnd) {
  const struct {
    bool atStart, atEnd, shown;
  } cases[] = {{true, true, true}, {true, false, false}, {false, true, false}};
  for (const auto& c : cases) {
    _qxLogger log;
    log.m_verboseLogging = c.atStart;
    log.EnterContext("slow");
    log.LogInfo("x");
    sleepMs(3);
    log.m_verboseLogging = c.atEnd;
    log.LeaveContext();
    EXPECT_EQ(text(log).find("slow(") != std::string::npos, c.shown);
    EXPECT_EQ(xml(log).find("<slow ms=\"") != std::string::npos, c.shown);
  }
}

TEST(Logger, RecordsNothingWhileNullLoggingIsPushed) {
  _qxLogger log;
  log.LogInfo("before");
  log.pushNullLogging(true);
  log.EnterContext("x");
  log.LogError("x");
  log.LogDataHex("x", "x", 1);
  log.LeaveContext();
  log.popNullLogging();
  log.LogInfo("after");
  EXPECT_EQ(text(log), "TolvaneLog:\r\n  before\r\n  after\r\n--TolvaneLog\r\n");

  for (int i = 0; i < 65; ++i) log.pushNullLogging(i % 2 == 0);  // the 65th is ignored
  EXPECT_FALSE(log.m_nullLogging);
  log.popNullLogging();
  EXPECT_TRUE(log.m_nullLogging);
  for (int i = 0; i < 70; ++i) log.popNullLogging();
  EXPECT_FALSE(log.m_nullLogging);
}

TEST(Logger, NestsWithoutLimit) {
  _qxLogger log;
  for (int i = 0; i < 20000; ++i) log.EnterContext("x");
  EXPECT_GT(text(log).size(), 80000u);
}

TEST(Logger, MovesItsTree) {
  _qxLogger from, to;
  to.LogInfo("old");
  from.LogInfo(std::string(1000, 'n').c_str());
  const std::string before = text(from);
  _qxLogger::moveTree(to, from);
  EXPECT_EQ(text(to), before);
  EXPECT_EQ(text(from), "TolvaneLog:\r\n--TolvaneLog\r\n");
}

TEST(Logger, WritesEachEventToTheDebugFile) {
  const std::string path = testing::TempDir() + "debug.log";
  std::filesystem::remove(path);
  _qxLogger log;
  log.setDebugLogFilePath(path.c_str());
  log.beginMethod("Load");
  log.EnterContext("inner");
  log.LogInfo("two\nlines");
  log.LogData("raw value", "two\nlines");
  log.LeaveContext();
  log.endMethod(_qxLogger::Outcome::Failed);
  log.setDebugLogFilePath("");
  log.LogInfo("not there");
  std::stringstream file;
  file << std::ifstream(path, std::ios::binary).rdbuf();
  const std::string lines = file.str();
  EXPECT_EQ(lines.rfind("Load:\r\n    DllDate: ", 0), 0u) << lines;
  EXPECT_NE(
      lines.find("\r\n    VerboseLogging: 0\r\n    inner:\r\n        two\\nlines\r\n        raw_value: two\\nlines\r\n"
                 "        (leaveContext)\r\n    Failed.\r\n    (leaveContext)\r\n"),
      lines.npos)
      << lines;
  EXPECT_EQ(lines.find("not there"), lines.npos);
}

TEST(Logger, TakesLinesFromSeveralThreads) {
  _qxLogger log;
  std::thread threads[4];
  for (auto& thread : threads)
    thread = std::thread([&log] {
      for (int i = 0; i < 1000; ++i) log.LogDataLong("n", i);
    });
  for (auto& thread : threads) thread.join();
  const std::string all = text(log);
  EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), 4002);
}
