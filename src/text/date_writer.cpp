// The half of DateParser that writes.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "text/date_parser.h"

namespace tolvane {

// The width is a minimum and zeros fill it: 7 in width 2 gives "07", while 12345 in width 4 is
// written whole. The longest int takes 11 characters, so with the widths of 2 to 4 used here the
// text fits and the result of snprintf is its true length.
static void appendDigits(int value, int width, StringBuffer& out) {
  char digits[16];
  out.appendN(digits, snprintf(digits, sizeof digits, "%0*d", width, value));
}

// Whole minutes; seconds of the offset are cut off. A value that is not local counts as 0,
// whatever the zone of the machine.
static int32_t offsetMinutes(const TolvaneSysTime& value) {
  return value.isLocal ? value.getUtcOffsetSeconds() / kSecondsPerMinute : 0;
}

// A local time with offset 0 also gets the name. generateCurrentDateRFC822 needs a number even
// then, so it calls appendZoneOffset itself.
static void appendZone(const TolvaneSysTime& value, const char* nameOfUtc, StringBuffer& out) {
  if (const int32_t minutes = offsetMinutes(value))
    DateParser::appendZoneOffset(minutes, out);
  else
    out.append(nameOfUtc);
}

static void setRfc822WithoutZone(const TolvaneSysTime& value, StringBuffer& out) {
  static constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  char text[64];
  // The day and month are brought into range before they index a table: a dayOfWeek of 7 or more
  // reads "Sun", a month above 12 reads "Jan". The text ends in a blank, ready for the zone.
  snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d ", kDays[value.dayOfWeek < 7 ? value.dayOfWeek : 0],
           value.day, DateParser::monthAbbrev(value.month <= 12 ? value.month : 1), value.year, value.hour,
           value.minute, value.second);
  out.setString(text);
}

void DateParser::SysTimeToRfc822(const TolvaneSysTime& value, StringBuffer& out) {
  setRfc822WithoutZone(value, out);
  appendZone(value, "GMT", out);
}

void DateParser::generateCurrentGmtDateRFC822(StringBuffer& out) {
  TolvaneSysTime now;
  now.getCurrentGmt();
  SysTimeToRfc822(now, out);
}

void DateParser::generateCurrentDateRFC822(StringBuffer& out) {
  TolvaneSysTime now;
  now.getCurrentLocal();
  setRfc822WithoutZone(now, out);
  appendZoneOffset(offsetMinutes(now), out);
}

void DateParser::toIso8601Utc(TolvaneSysTime& value, StringBuffer& out) { getTimestamp(value, false, false, out); }

void DateParser::getTimestamp(TolvaneSysTime& value, bool local, bool withMilliseconds, StringBuffer& out) {
  const int milliseconds = value.milliseconds;  // which the conversion drops
  value.toForm(local);
  out.clear();
  // The "T" before "hh" and the last "Z" match no field, so they are copied as they stand.
  appendFormatted(value, local ? "YYYY-MM-DDThh:mm:ss" : "YYYY-MM-DDThh:mm:ssZ", out);
  if (!local) return;
  if (withMilliseconds) {
    out.appendChar('.');
    appendDigits(milliseconds, 3, out);
  }
  appendZoneOffset(offsetMinutes(value), out, ":");
}

// At each position a field name is replaced, or else one character is copied. Case matters: "MM"
// is the month, "mm" the minute. A shorter run such as "YY" is no field and stays as text.
void DateParser::appendFormatted(const TolvaneSysTime& value, std::string_view format, StringBuffer& out) {
  const std::pair<std::string_view, int> fields[] = {{"YYYY", value.year}, {"MM", value.month},  {"DD", value.day},
                                                     {"hh", value.hour},   {"mm", value.minute}, {"ss", value.second}};
  constexpr std::string_view kZone = "TZD";
  while (!format.empty()) {
    const auto* field = std::ranges::find_if(fields, [&](const auto& f) { return format.starts_with(f.first); });
    if (field != std::end(fields)) {
      appendDigits(field->second, int(field->first.size()), out);
      format.remove_prefix(field->first.size());
    } else if (format.starts_with(kZone)) {
      appendZone(value, "Z", out);
      format.remove_prefix(kZone.size());
    } else {
      out.appendChar(format.front());
      format.remove_prefix(1);
    }
  }
}

void DateParser::appendZoneOffset(int32_t minutes, StringBuffer& out, const char* separator) {
  // The sign is written apart because the hours can lose it: -30 / 60 is 0. So -30 gives "-",
  // "00", "30", and -90 gives "-", "01", "30".
  out.appendChar(minutes < 0 ? '-' : '+');
  appendDigits(std::abs(minutes / 60), 2, out);
  out.append(separator);
  appendDigits(std::abs(minutes % 60), 2, out);
}

const char* DateParser::monthAbbrev(int month) {
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  return kMonths[std::clamp(month, 1, 12) - 1];
}

}  // namespace tolvane
