// Dates as text: RFC 822 with the variants found in real mail, and ISO 8601. What is read is UTC, and fields that are
// out of range are carried. Nothing is kept between calls; any thread may call.
#pragma once
#include <string_view>

#include "text/sys_time.h"

namespace tolvane {

class DateParser {
 public:
  enum IsoError { kIsoOk, kIsoNoDate, kIsoNoT, kIsoNoTime, kIsoBadZone };

  // A blank text, or the name of a day alone, leaves the value as it was. Other failures log their reason and set it to
  // the local time now, so that a caller who goes on holds a plausible date.
  static bool parseRfc822Date(const char* text, TolvaneSysTime& value, LogBase& log);
  // With or without separators; UTC where no zone is named. The date stays in the value when only the rest is bad.
  static bool parseIso8601(const char* text, TolvaneSysTime& value, int* errorCode = nullptr);
  // YYMMDDhhmmss, in the hundred years that begin with firstYear.
  static bool parseUtcTimeDigits(const char* text, int firstYear, TolvaneSysTime& value);

  // These replace what `out` holds.
  static void SysTimeToRfc822(const TolvaneSysTime& value, StringBuffer& out);  // Thu, 21 Mar 2019 10:15:00 GMT
  static void generateCurrentGmtDateRFC822(StringBuffer& out);
  static void generateCurrentDateRFC822(StringBuffer& out);            // local, always with a numeric zone
  static void toIso8601Utc(TolvaneSysTime& value, StringBuffer& out);  // 2019-03-21T10:15:00Z; converts the value
  // The same, or 2019-03-21T11:15:00+01:00. Only local times show milliseconds.
  static void getTimestamp(TolvaneSysTime& value, bool local, bool withMilliseconds, StringBuffer& out);

  // The format with YYYY, MM, DD, hh, mm, ss and TZD (Z or +0100) replaced.
  static void appendFormatted(const TolvaneSysTime& value, std::string_view format, StringBuffer& out);
  static void appendZoneOffset(int32_t minutes, StringBuffer& out, const char* separator = "");  // -0130

  static void fixupSysTime(TolvaneSysTime& value);  // implausible fields become those of now
  static int dayOfWeek(int year, int month, int day);
  static const char* monthAbbrev(int month);  // "Jan" to "Dec", the nearest for other numbers
};

}  // namespace tolvane
