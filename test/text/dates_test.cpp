/*
 * Tests how dates are read from mail headers, ISO 8601, JSON and plain seconds, and how they
 * convert to and from other clocks. Texts are parsed into a TolvaneSysTime, which iso() writes
 * back in UTC, so forms with different zones can be compared as strings.
 */
#include <gtest/gtest.h>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "text/date_parser.h"

using namespace tolvane;

static std::string iso(TolvaneSysTime time) {
  StringBuffer text;
  DateParser::toIso8601Utc(time, text);
  return text.getString();
}

TEST(Dates, TextsInEveryForm) {
  const std::pair<const char*, const char*> cases[] = {
      {"Thu, 21 Mar 2019 10:15:00 GMT", "2019-03-21T10:15:00Z"},
      {"Thu,21 Mar 19 10:15", "2019-03-21T10:15:00Z"},
      {"\"Thursday, 21-Mar-99 10:15:00 GMT\"", "1999-03-21T10:15:00Z"},
      {"Mar 21 2019 05:15:00 -0500 (EST)", "2019-03-21T10:15:00Z"},
      {"21 Okt 2019 10:00:00 +02:30", "2019-10-21T07:30:00Z"},
      {"21 Mar 2019 10:15:00 PM EST", "2019-03-22T03:15:00Z"},
      {"21 Mar 2019 12:30:00 am Pacific Daylight Time", "2019-03-21T07:30:00Z"},
      {"31 Dec 2016 23:59:60 z", "2017-01-01T00:00:00Z"},
      {"Do, 21 Mar 2019 10:15:00 +0000", "2019-03-21T10:15:00Z"},
      {"Thursday, March 21, 2019 10:15 AM", "2019-03-21T10:15:00Z"},
      {"Thu Mar 21 2019 08:15:00 GMT-0200 (x)", "2019-03-21T10:15:00Z"},
      {"Thu, 21 Mar 2019 10.15.00 GMT", "2019-03-21T10:15:00Z"},
      {"2019-03-21 12:15:00 +0200", "2019-03-21T10:15:00Z"},
      {"2019-03-21T12:15+02:00", "2019-03-21T10:15:00Z"},
      {"2019-03-21T10:15Z", "2019-03-21T10:15:00Z"},
      {"2019-03-21t10:15:00z", "2019-03-21T10:15:00Z"},
      {"2019-03-21T10:15", "2019-03-21T10:15:00Z"},
      {"Thu, 21 Mar 2019 19:15:00+0900", "2019-03-21T10:15:00Z"},
      {"Thu, 21 Mar 2019 05:15-0500", "2019-03-21T10:15:00Z"},
      {"2019-03-01T01:00:00.250+02", "2019-02-28T23:00:00Z"},
      {"9999-12-31T23:59:59Z", "9999-12-31T23:59:59Z"},
      {"/Date(1553163300000+0100)/", "2019-03-21T10:15:00Z"},
      {"/Date(-62135596800000)/", "0001-01-01T00:00:00Z"},
      {"1553163300.9", "2019-03-21T10:15:00Z"},
      {"21 Foo 2019 10:00:00", nullptr},
      {"Mar 32 2019 10:00:00", nullptr},
      {"21 Mar 2019", "2019-03-21T00:00:00Z"},
      {"2019-03-21 10:15:00 PM", nullptr},
      {"21 Mar 2019 10:00 -x", nullptr},
      {"Thu, ", nullptr},
  };
  // The offset is subtracted to reach UTC: 10:00 at +02:30 is 07:30. 10:15 PM EST is 22:15 plus
  // five hours, so the date moves to the next day. Fractions of a second are dropped.
  for (const auto& [text, expected] : cases) {
    TolvaneSysTime time;
    const bool understood = time.setFromTimestampText(false, text);
    // A null expectation means that the text must be refused; both sides then become the same
    // word.
    EXPECT_EQ(understood ? iso(time) : "refused", expected ? expected : "refused") << text;
  }
}

TEST(Dates, Iso8601TellsWhatIsMissing) {
  const std::pair<const char*, int> cases[] = {
      {"20190321T101500Z", 0}, {"March", 1}, {"2019-03-21", 2}, {"2019-03-21T10", 3}, {"2019-03-21T10:15:00+x", 4}};
  for (const auto& [text, expected] : cases) {
    TolvaneSysTime time;
    // Starts at a value that no row expects, so success has to store 0 as well.
    int error = -1;
    EXPECT_EQ(DateParser::parseIso8601(text, time, &error), expected == 0) << text;
    EXPECT_EQ(error, expected) << text;
    // A date that was read stays in place even when the time or zone after it is missing or wrong;
    // only error 1 leaves the day at 0.
    EXPECT_EQ(time.day, expected == 1 ? 0 : 21) << text;
  }
}

TEST(Dates, FileTimesAndCertificateYears) {
  UnixTimeRec instant;
  // File times count steps of 100 nanoseconds from 1601. This is the start of 1970, the same
  // number that is written in decimal below.
  instant.setFromFileTime(0x019DB1DED53E8000);
  EXPECT_EQ(instant.seconds, 0);
  EXPECT_EQ(instant.toFileTime(), 116444736000000000u);
  TolvaneSysTime time;
  // Certificates write the year with two digits, where 50 to 99 mean 1950 to 1999.
  EXPECT_TRUE(time.setFromUtcTimeDigits("500101000000Z"));
  EXPECT_EQ(time.year, 1950);
  time.year = 9999;
  time.month = 2;
  time.day = 29;
  // 9999 is not a leap year. The impossible day becomes the first of the same month instead of
  // running over into March.
  DateParser::fixupSysTime(time);
  EXPECT_EQ(iso(time), "9999-02-01T00:00:00Z");
}
