#include "core/log/log_base.h"

#include <gtest/gtest.h>

#include <functional>
#include <regex>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "core/string/xstring.h"
#include "platform/system.h"

using namespace tolvane;

namespace {
struct Lines : LogBase {
  bool LogError(const char* line) override { return add("!", line); }
  bool LogData(const char* tag, const char* value) override { return add(tag, value); }
  bool add(const char* tag, const char* value) {
    text += std::string(tag) + "=" + value + ";";
    return true;
  }
  std::string text;
};
}  // namespace

TEST(LogBase, FormatsDataLines) {
  const StringBuffer spaced(" a b\r\n"), word("word"), umlaut("a\u00e4b");
  DataBuffer bytes;
  bytes.append("\x00\xff=", 3);
  const struct {
    std::function<void(LogBase&)> write;
    const char* expected;  // a regular expression
  } cases[] = {
      {[](LogBase& log) { log.LogDataLong("t", INT32_MIN); }, "t=-2147483648;"},
      {[](LogBase& log) { log.LogDataUint32("t", UINT32_MAX); }, "t=4294967295;"},
      {[](LogBase& log) { log.LogDataInt64("t", INT64_MIN); }, "t=-9223372036854775808;"},
      {[](LogBase& log) { log.LogHex("t", 0xBEEF); }, "t=0xbeef;"},
      {[](LogBase& log) { log.LogDataBool("t", true), log.LogDataBool("f", false); }, "t=True;f=False;"},
      {[](LogBase& log) { log.LogDataBracketed("t", "x "); }, "t=\\[x \\];"},
      {[&](LogBase& log) { log.LogDataSb("t", spaced); }, "t= a b\r\n;"},
      {[&](LogBase& log) { log.LogDataSbTrimmed("t", spaced); }, "t=a b;"},
      {[&](LogBase& log) { log.LogDataSbTrimEnd("t", spaced), log.LogDataSbTrimEnd("u", word); }, "t=a b;u=word;"},
      {[&](LogBase& log) { log.LogDataSbMax("t", word, 4), log.LogDataSbMax("u", word, 3); }, "t=word;u=wor\\.\\.\\.;"},
      {[&](LogBase& log) { log.LogDataSbMax("t", umlaut, 2); }, "t=a\\.\\.\\.;"},  // never half a character
      {[&](LogBase& log) { log.LogDataHexDb("t", bytes), log.LogDataHex("u", "", 0); }, "t=00FF3D;u=\\(empty\\);"},
      {[](LogBase& log) { log.LogTimestamp("t"); }, "t=\\d+:\\d\\d:\\d\\d\\.\\d\\d\\d;"},
      {[](LogBase& log) { log.LogElapsedMs("t", getTickCount()); }, "t=Elapsed time: \\d millisec;"},
      {[](LogBase& log) { log.LogElapsedMs("t", getTickCount() + 1000); }, ""},
      {[](LogBase& log) { log.LogMemoryAllocFailed(7, (int64_t(1) << 32) + 5); },
       "!=Memory allocation failed\\.;failurePoint=7;numBytes=5;"},
      {[](LogBase& log) {
         fopenUtf8("/no/such/file", "r");
         log.LogLastWindowsError();
       },
       "WindowsError=No such file or directory;WindowsErrorCode=0x3;"},
  };
  for (const auto& c : cases) {
    Lines log;
    c.write(log);
    EXPECT_TRUE(std::regex_match(log.text, std::regex(c.expected))) << log.text << " is not " << c.expected;
    log.text.clear();
    log.pushNullLogging(true);
    if (c.expected[0] != '!') c.write(log);
    EXPECT_EQ(log.text, "");
  }
}
