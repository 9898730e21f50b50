// Points in time. A UnixTimeRec is an instant in whole seconds; a TolvaneSysTime is a date and a time of day, in UTC or
// as local clocks show them. Both are plain values, guarded by the lock of whoever holds them. Texts are read and
// written by DateParser.
//
// The calendar is the Gregorian one, also before its time. Conversions drop the milliseconds and carry fields that are
// out of range: 31 April is 1 May.
#pragma once
#include <cstdint>

namespace tolvane {

class ClsDtObj;
class LogBase;
class StringBuffer;
class XString;

constexpr int32_t kSecondsPerMinute = 60;
constexpr int32_t kSecondsPerHour = 3600;
constexpr int32_t kSecondsPerDay = 86400;

// Days from 1970-01-01 to the date. The month and the day may lie outside their ranges.
int64_t daysSince1970(int64_t year, int64_t month, int64_t day);
// What local clocks show at an instant, counted as if it were UTC.
int64_t unixUtcToLocalSeconds(int64_t unixTime);

struct UnixTimeRec {
  int64_t seconds = 0;  // since 1970-01-01T00:00:00Z
  bool fromUnknownTimezone = false;

  void clear() { *this = {}; }
  void copyFrom(const UnixTimeRec& other) { *this = other; }
  void setToCurrentTime();
  uint32_t getLow32() const { return static_cast<uint32_t>(seconds); }
  static int compare(const UnixTimeRec& a, const UnixTimeRec& b) {
    return (a.seconds > b.seconds) - (a.seconds < b.seconds);
  }

  // Units of 100 ns: a file time counts them from 1601, ticks from the year 1.
  uint64_t toFileTime() const;
  void setFromFileTime(uint64_t fileTime);
  int64_t toDotNetTicks() const;
  void setFromTicks(int64_t ticks);

  void logTime(LogBase& log, const char* tag) const;
};

class TolvaneSysTime {
 public:
  uint16_t year = 0;
  uint16_t month = 0;      // 1 is January
  uint16_t dayOfWeek = 0;  // 0 is Sunday
  uint16_t day = 0;
  uint16_t hour = 0;
  uint16_t minute = 0;
  uint16_t second = 0;
  uint16_t milliseconds = 0;
  bool isLocal = false;
  bool fromUnknownTimezone = false;  // the source named no zone, as an MS-DOS time does not

  void clear() { *this = {}; }
  void copyFrom(const TolvaneSysTime& other) { *this = other; }
  void getCurrentGmt();  // these two set the value to now
  void getCurrentLocal();
  void setFromFields(bool local, int32_t year, int32_t month, int32_t day, int32_t hour, int32_t minute,
                     int32_t second);

  // Seconds since 1970. Of a local time that clocks show twice the first is meant, unless toLocalTime made the value.
  int64_t toUnixTime64() const;
  void toUnixTimeRec(UnixTimeRec& out) const { out = {toUnixTime64(), fromUnknownTimezone}; }
  void fromUnixTimeRec(const UnixTimeRec& time);
  // With `local` the seconds are a reading of local clocks: nothing is converted.
  void setFromUnixTime64(bool local, int64_t seconds);

  // The same instant in another form.
  void toUtc();
  void toLocalTime();
  void toForm(bool local) { local ? toLocalTime() : toUtc(); }
  int32_t getUtcOffsetSeconds() const;  // of the local zone at this instant, east of UTC
  int32_t isDst() const;                // 1 in summer time, else 0

  bool addDays(int32_t n);     // on local clocks, and the value stays local; false outside the years 100 to 9999
  bool addSeconds(int64_t n);  // the value becomes UTC; going back stops at 1970
  static bool isAfter(const TolvaneSysTime& a, const TolvaneSysTime& b) { return a.toUnixTime64() > b.toUnixTime64(); }
  int32_t ageInDays() const;  // local midnights since then; -9999 outside the years 100 to 9999
  int32_t daysInMonth() const;

  // OLE dates: days since 1899-12-30, with the time of day as their fraction.
  double getAsOleDate(bool local);               // converts the value; 2.0 for fields that are no date
  bool setFromOleDate(bool local, double date);  // false and unchanged outside the years 100 to 9999
  // The two words of MS-DOS: local time in steps of two seconds, written for the years 1980 to 2037.
  void setFromDosDateTime(uint16_t date, uint16_t time);  // now, when the date is none
  void toDosDateTime(bool toLocalFirst, uint16_t& date, uint16_t& time) const;
  void toDtObj(bool local, ClsDtObj& out) const;

  bool setFromUtcTimeDigits(const char* text);  // YYMMDDhhmmss, 1950 to 2049
  bool setFromRfc822(const char* text, LogBase& log);
  // "/Date(ms)/", ISO 8601, seconds since 1970, a day such as 20240331 (to which alone `local` applies), or RFC 822.
  bool setFromTimestampText(bool local, const char* text);
  void toRfc822Sb(StringBuffer& out) const;       // replaces
  void getRfc822String(XString& out) const;       // appends
  void getIso8601Basic(StringBuffer& out) const;  // appends 20190321T101500Z
  void logTime(LogBase& log, const char* tag) const;

 private:
  bool setFromDigits(bool local, const StringBuffer& digits);
  int64_t clockSeconds() const;  // the fields, counted as if they were UTC
  void setClockSeconds(int64_t seconds);

  static constexpr int32_t kNoOffset = INT32_MIN;
  int32_t m_offset = kNoOffset;  // the one that toLocalTime applied: tells the two readings of an hour apart
};

}  // namespace tolvane
