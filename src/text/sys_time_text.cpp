// A point in time as text and in logs.
#include <cstdio>
#include <cstdlib>

#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "text/date_parser.h"

namespace tolvane {

bool TolvaneSysTime::setFromUtcTimeDigits(const char* text) {
  return DateParser::parseUtcTimeDigits(text, 1950, *this);
}

bool TolvaneSysTime::setFromRfc822(const char* text, LogBase& log) {
  return DateParser::parseRfc822Date(text, *this, log);
}

// Eight digits are tried as a day first. If setFromFields had to carry a field, as in 20240431,
// which becomes 1 May, or if the year is before 1900, the same digits are read as seconds.
bool TolvaneSysTime::setFromDigits(bool local, const StringBuffer& digits) {
  constexpr int64_t kEndOfYear9999 = 253402300800;  // milliseconds are far beyond
  // Stops at a dot, so fractions of a second are dropped. A number too long for 64 bits comes back
  // as the largest value, which the limit below refuses.
  const int64_t number = std::strtoll(digits.getString(), nullptr, 10);
  if (digits.getSize() == 8 && !digits.containsChar('.')) {
    const auto year = int32_t(number / 10000), month = int32_t(number / 100 % 100), day = int32_t(number % 100);
    TolvaneSysTime date;
    date.setFromFields(local, year, month, day, 0, 0, 0);
    if (year >= 1900 && date.month == month && date.day == day) {
      *this = date;
      return true;
    }
  }
  if (number >= kEndOfYear9999) return false;
  setFromUnixTime64(false, number);
  return true;
}

// The order of the attempts matters: text that looks like ISO 8601 but fails to parse goes on to
// the RFC 822 parser, since its colons keep it from being taken for digits.
bool TolvaneSysTime::setFromTimestampText(bool local, const char* text) {
  const StringBuffer stamp(text);
  if (const char* json = stamp.findSubstring("Date("); json && stamp.containsChar('/')) {
    // The milliseconds are UTC. An offset behind them only says where they were taken.
    setFromUnixTime64(false, std::strtoll(std::strchr(json, '(') + 1, nullptr, 10) / 1000);
    return true;
  }
  const bool likeIso = stamp.countChar(':') >= 2 && stamp.countChar('-') >= 2 && stamp.containsChar('T');
  if (likeIso && DateParser::parseIso8601(text, *this)) return true;
  if (stamp.isEmpty()) return false;
  if (stamp.view().find_first_not_of("0123456789.") == std::string_view::npos && stamp.countChar('.') <= 1)
    return setFromDigits(local, stamp);
  LogNull unheard;
  return setFromRfc822(text, unheard);
}

void TolvaneSysTime::toRfc822Sb(StringBuffer& out) const { DateParser::SysTimeToRfc822(*this, out); }

void TolvaneSysTime::getRfc822String(XString& out) const {
  StringBuffer text;
  toRfc822Sb(text);
  out.appendSbUtf8(text);
}

// Converts a copy, because the format ends in a literal Z and the value itself must stay as it is.
void TolvaneSysTime::getIso8601Basic(StringBuffer& out) const {
  TolvaneSysTime utc = *this;
  utc.toUtc();
  DateParser::appendFormatted(utc, "YYYYMMDDThhmmssZ", out);
}

void TolvaneSysTime::logTime(LogBase& log, const char* tag) const {
  LogContextExitor context(log, tag);
  // Six fields of at most 5 digits, 5 separators and the final zero need 36 characters.
  char text[48];
  snprintf(text, sizeof text, "%d/%d/%d %d:%02d:%02d", month, day, year, hour, minute, second);
  log.LogData(isLocal ? "localDateTime" : "gmtDateTime", text);
  if (fromUnknownTimezone) log.LogDataLong("fromUnknownTimezone", 1);
}

void UnixTimeRec::logTime(LogBase& log, const char* tag) const {
  TolvaneSysTime time;
  time.fromUnixTimeRec(*this);
  time.logTime(log, tag);
}

void LogBase::LogDataSysTime(const char* tag, const TolvaneSysTime& time) {
  // Returns before the text is built, so a silent log costs no formatting.
  if (m_nullLogging) return;
  StringBuffer text;
  time.toRfc822Sb(text);
  LogDataSb(tag, text);
}

void LogBase::LogDateTime(const char* tag, bool gmt) {
  if (m_nullLogging) return;
  StringBuffer text;
  if (gmt)
    DateParser::generateCurrentGmtDateRFC822(text);
  else
    DateParser::generateCurrentDateRFC822(text);
  LogDataSb(tag, text);
}

}  // namespace tolvane
