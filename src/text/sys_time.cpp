/*
 * Does its calendar work on seconds counted from 1970: clockSeconds turns the fields into such a
 * count as if they were UTC, and setClockSeconds turns a count back into fields. Going between UTC
 * and local time means adding or subtracting what utcOffsetAt gives. toLocalTime keeps the offset
 * it applied, and toUnixTime64 uses it when local clocks show the same hour twice.
 * setFromUnixTime64 clears the whole value first, so flags and milliseconds have to be set after
 * it.
 */
#include "text/sys_time.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "platform/system.h"
#include "platform/time_zone.h"

namespace tolvane {

static constexpr int64_t kTicksPerSecond = 10'000'000;
static constexpr int64_t kSecondsFrom1601 = 11'644'473'600;
static constexpr int64_t kSecondsFromYear1 = 62'135'596'800;
static constexpr int64_t kOleDayOf1970 = 25569;
static constexpr int64_t kFirstOleDay = -657434;  // 0100-01-01
static constexpr int64_t kLastOleDay = 2958465;   // 9999-12-31
static constexpr int kLastYear = 32767;           // that the calendar reaches
static constexpr int kFirstDosYear = 1980;
static constexpr int kLastDosYear = 2037;

// Rounds down where plain division rounds towards zero, for positive divisors: second -1 belongs
// to day -1, which is 1969-12-31, and not to day 0.
static int64_t divideDown(int64_t value, int64_t divisor) { return value / divisor - (value % divisor < 0); }
static int64_t dayOf(int64_t seconds) { return divideDown(seconds, kSecondsPerDay); }
static bool isOleDay(int64_t day) { return day + kOleDayOf1970 >= kFirstOleDay && day + kOleDayOf1970 <= kLastOleDay; }

int64_t daysSince1970(int64_t year, int64_t month, int64_t day) {
  using namespace std::chrono;
  // Month 13 carries 1 and becomes January of the next year; month 0 carries -1 and becomes
  // December of the year before. The day is added to the first of the month afterwards, so it
  // needs no check of its own.
  const int64_t carried = divideDown(month - 1, 12);
  const std::chrono::year wholeYear(static_cast<int>(std::clamp<int64_t>(year + carried, -kLastYear, kLastYear)));
  return sys_days(wholeYear / static_cast<int>(month - 12 * carried) / 1).time_since_epoch().count() + day - 1;
}

int64_t unixUtcToLocalSeconds(int64_t unixTime) { return unixTime + utcOffsetAt(unixTime); }

// ---- instants ----

void UnixTimeRec::setToCurrentTime() { *this = {currentUnixTime()}; }

// The sum is unsigned, so that seconds before 1970 wrap round to the right value: -1 becomes
// 11,644,473,599. This holds for instants from 1601 on.
uint64_t UnixTimeRec::toFileTime() const { return (uint64_t(seconds) + kSecondsFrom1601) * kTicksPerSecond; }
void UnixTimeRec::setFromFileTime(uint64_t fileTime) {
  seconds = int64_t(fileTime / kTicksPerSecond) - kSecondsFrom1601;
}
int64_t UnixTimeRec::toDotNetTicks() const {
  return int64_t((uint64_t(seconds) + kSecondsFromYear1) * kTicksPerSecond);
}
void UnixTimeRec::setFromTicks(int64_t ticks) { seconds = ticks / kTicksPerSecond - kSecondsFromYear1; }

// ---- fields and seconds ----

int64_t TolvaneSysTime::clockSeconds() const {
  return daysSince1970(year, month, day) * kSecondsPerDay + hour * kSecondsPerHour + minute * kSecondsPerMinute +
         second;
}

void TolvaneSysTime::setClockSeconds(int64_t seconds) {
  // Keeps the year within what both the unsigned field and std::chrono::year can hold. isLocal and
  // m_offset stay as they are, which toLocalTime and addDays rely on.
  seconds =
      std::clamp(seconds, daysSince1970(0, 1, 1) * kSecondsPerDay, daysSince1970(kLastYear, 12, 31) * kSecondsPerDay);
  const std::chrono::sys_days days{std::chrono::days(dayOf(seconds))};
  const std::chrono::year_month_day date(days);
  const int64_t time = seconds - dayOf(seconds) * kSecondsPerDay;
  year = uint16_t(int(date.year()));
  month = uint16_t(unsigned(date.month()));
  day = uint16_t(unsigned(date.day()));
  dayOfWeek = uint16_t(std::chrono::weekday(days).c_encoding());
  hour = uint16_t(time / kSecondsPerHour);
  minute = uint16_t(time / kSecondsPerMinute % 60);
  second = uint16_t(time % kSecondsPerMinute);
  milliseconds = 0;
}

void TolvaneSysTime::getCurrentGmt() {
  const int64_t now = currentTimeMs();
  setFromUnixTime64(false, now / 1000);
  milliseconds = uint16_t(now % 1000);
}

void TolvaneSysTime::getCurrentLocal() {
  getCurrentGmt();
  // toLocalTime sets the milliseconds to 0, so they are kept aside.
  const uint16_t fraction = milliseconds;
  toLocalTime();
  milliseconds = fraction;
}

void TolvaneSysTime::setFromFields(bool local, int32_t y, int32_t mon, int32_t d, int32_t h, int32_t min, int32_t s) {
  setFromUnixTime64(local, daysSince1970(y, mon, d) * kSecondsPerDay + int64_t{h} * kSecondsPerHour +
                               int64_t{min} * kSecondsPerMinute + s);
}

int64_t TolvaneSysTime::toUnixTime64() const {
  const int64_t clock = clockSeconds();
  if (!isLocal) return clock;
  const auto fits = [&](int32_t offset) { return utcOffsetAt(clock - offset) == offset; };
  // The fields are public and may have changed since toLocalTime, so the kept offset counts only
  // if the zone really has it at the resulting instant.
  if (m_offset != kNoOffset && fits(m_offset)) return clock - m_offset;
  // Clocks may change around this time. A time that they skip is read as if they had not changed yet.
  const int32_t before = utcOffsetAt(clock - kSecondsPerDay), after = utcOffsetAt(clock + kSecondsPerDay);
  // Say clocks go back from +2 h to +1 h at 01:00 UTC. 02:30 fits both offsets and is read with
  // the earlier one, as 00:30 UTC. When they go forward from +1 h to +2 h at 01:00 UTC, 02:30 fits
  // neither and becomes 01:30 UTC, which clocks show as 03:30.
  return clock - (before == after || fits(before) || !fits(after) ? before : after);
}

void TolvaneSysTime::fromUnixTimeRec(const UnixTimeRec& time) {
  setFromUnixTime64(false, time.seconds);
  fromUnknownTimezone = time.fromUnknownTimezone;
}

void TolvaneSysTime::setFromUnixTime64(bool local, int64_t seconds) {
  clear();
  setClockSeconds(seconds);
  isLocal = local;
}

// ---- zones ----

void TolvaneSysTime::toUtc() {
  // The instant and the flag are read before fromUnixTimeRec clears the value.
  if (isLocal) fromUnixTimeRec({toUnixTime64(), fromUnknownTimezone});
}

void TolvaneSysTime::toLocalTime() {
  if (isLocal) return;
  const int64_t instant = clockSeconds();
  m_offset = utcOffsetAt(instant);
  setClockSeconds(instant + m_offset);
  isLocal = true;
}

int32_t TolvaneSysTime::getUtcOffsetSeconds() const {
  return isLocal ? int32_t(clockSeconds() - toUnixTime64()) : utcOffsetAt(clockSeconds());
}

// Not the flag of the zone data, by which Ireland has its summer time in winter.
int32_t TolvaneSysTime::isDst() const {
  const auto offsetIn = [&](int monthOfYear) {
    return utcOffsetAt(daysSince1970(year, monthOfYear, 1) * kSecondsPerDay);
  };
  // Taking the smaller offset of January and July makes this work in both hemispheres; where the
  // two are equal, standard time gives 0.
  return utcOffsetAt(toUnixTime64()) > std::min(offsetIn(1), offsetIn(7));
}

// ---- arithmetic ----

bool TolvaneSysTime::addDays(int32_t n) {
  TolvaneSysTime local = *this;
  local.toLocalTime();
  // Moves the clock reading and not the instant, so the time of day stays the same across a clock
  // change. The range is checked before setClockSeconds, which would clamp silently, and on a
  // copy, so that a failure changes nothing.
  const int64_t moved = local.clockSeconds() + int64_t{n} * kSecondsPerDay;
  if (!isOleDay(dayOf(moved))) return false;
  local.setClockSeconds(moved);
  *this = local;
  return true;
}

bool TolvaneSysTime::addSeconds(int64_t n) {
  if (n == 0) return true;
  const int64_t now = toUnixTime64();
  setFromUnixTime64(false, now >= 0 ? std::max<int64_t>(now + n, 0) : now + n);
  return true;
}

int32_t TolvaneSysTime::ageInDays() const {
  constexpr int32_t kUnknownAge = -9999;
  const int64_t then = dayOf(unixUtcToLocalSeconds(toUnixTime64()));
  return isOleDay(then) ? int32_t(dayOf(unixUtcToLocalSeconds(currentUnixTime())) - then) : kUnknownAge;
}

int32_t TolvaneSysTime::daysInMonth() const {
  const int validMonth = std::clamp<int>(month, 1, 12);
  // Month 13 is carried, so December works too. February 2024 gives 29.
  return int32_t(daysSince1970(year, validMonth + 1, 1) - daysSince1970(year, validMonth, 1));
}

// ---- OLE and MS-DOS ----

// Before 1899-12-30 the days count down while the fraction still counts up: -1.25 is six in the morning.
double TolvaneSysTime::getAsOleDate(bool local) {
  constexpr double kNoDate = 2.0;
  toForm(local);
  // Fields out of range get here only if the value already had the wanted form; a conversion would
  // have carried them.
  if (year > 9999 || month < 1 || month > 12 || day < 1 || day > daysInMonth()) return kNoDate;
  const int64_t clock = clockSeconds();
  const double days = double(dayOf(clock) + kOleDayOf1970);
  const double fraction = double(clock - dayOf(clock) * kSecondsPerDay) / kSecondsPerDay;
  return days < 0 ? days - fraction : days + fraction;
}

bool TolvaneSysTime::setFromOleDate(bool local, double date) {
  // Truncates, because the fraction counts up even for negative dates: -1.25 is day -1 plus 0.25 *
  // 86400 = 21600 seconds. The negated test below also refuses NaN.
  const double days = std::trunc(date);
  if (!(days >= kFirstOleDay && days <= kLastOleDay)) return false;
  setFromUnixTime64(
      local, (int64_t(days) - kOleDayOf1970) * kSecondsPerDay + std::llround(std::fabs(date - days) * kSecondsPerDay));
  return true;
}

void TolvaneSysTime::setFromDosDateTime(uint16_t date, uint16_t time) {
  const int dosDay = date & 31, dosMonth = date >> 5 & 15;
  if (dosDay == 0 || dosMonth == 0 || dosMonth > 12) return getCurrentGmt();
  // A time field out of range becomes 0 and is not carried: hour 31 is read as midnight.
  const auto below = [](int value, int limit) { return value < limit ? value : 0; };
  setFromFields(true, kFirstDosYear + (date >> 9), dosMonth, dosDay, below(time >> 11, 24), below(time >> 5 & 63, 60),
                below((time & 31) * 2, 60));
  fromUnknownTimezone = true;
}

void TolvaneSysTime::toDosDateTime(bool toLocalFirst, uint16_t& date, uint16_t& time) const {
  TolvaneSysTime even = *this;
  if (toLocalFirst) even.toLocalTime();
  // An odd second is rounded up through the seconds count, so 23:59:59 becomes midnight of the
  // next day.
  even.setClockSeconds(even.clockSeconds() + even.second % 2);
  const int years = std::clamp<int>(even.year, kFirstDosYear, kLastDosYear) - kFirstDosYear;
  date = uint16_t(years << 9 | even.month << 5 | even.day);
  time = uint16_t(even.hour << 11 | even.minute << 5 | even.second / 2);
}

}  // namespace tolvane
