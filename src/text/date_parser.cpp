// The half of DateParser that reads.
#include "text/date_parser.h"

#include <algorithm>
#include <optional>
#include <string>

#include "core/log/log_base.h"
#include "core/log/refuse.h"
#include "core/string/format.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"

namespace tolvane {
namespace {

// Longer text is cut here before it is read, not refused.
constexpr size_t kMaxRfc822Length = 199;
constexpr std::string_view kBlanks = " \t";
constexpr std::string_view kSeparators = " \t-,";
constexpr std::string_view kDigits = "0123456789";

// name is compared with one word, fullName with the whole rest of the text. Both are in small
// letters, because parseRfc822Date() lowers the text first.
struct Zone {
  std::string_view name, fullName;
  int hoursEast;
};
constexpr Zone kZones[] = {
    {"est", "eastern standard time", -5},
    {"edt", "eastern daylight time", -4},
    {"cst", "central standard time", -6},
    {"cdt", "central daylight time", -5},
    {"mst", "mountain standard time", -7},
    {"mdt", "mountain daylight time", -6},
    {"pst", "pacific standard time", -8},
    {"pdt", "pacific daylight time", -7},
    {"a", "a", -1},
    {"m", "m", -12},
    {"n", "n", 1},
    {"y", "y", 12},
};

// The place, from 1, of the word's first three letters in a row of such names; 0 when they are not there.
int findName(std::string_view word, std::string_view names) {
  // Names stand four characters apart, blank included, so "mar" at offset 8 gives 3. Just the
  // start of the word is compared: "march" fits too, and a word under three letters does not.
  for (size_t i = 0; i < names.size(); i += 4)
    if (word.starts_with(names.substr(i, 3))) return int(i / 4 + 1);
  return 0;
}

// "0100", "-01:00" or "1", as seconds east of UTC.
std::optional<int64_t> readOffset(std::string_view zone) {
  // A leading minus is taken off here, a plus by the callers. "-05:30" fails the first pattern at
  // the colon, fits the second, and gives -(5 * 3600 + 30 * 60) = -19800.
  const bool west = zone.starts_with('-');
  const std::string digits(zone.substr(west));
  int32_t hours = 0, minutes = 0;
  if (safeSscanf2(digits.c_str(), "%02d%02d", &hours, &minutes) != 2 &&
      safeSscanf2(digits.c_str(), "%02d:%02d", &hours, &minutes) != 2) {
    if (safeSscanf1(digits.c_str(), "%d", &hours) != 1) return std::nullopt;
    minutes = 0;
  }
  // A second sign cannot turn the direction round: "--100" leaves -1 hours, and the negative sum
  // becomes 0.
  const int64_t seconds = std::max<int64_t>(int64_t{hours} * kSecondsPerHour + minutes * kSecondsPerMinute, 0);
  return west ? -seconds : seconds;
}

// The numbers are int32_t because that is what the scanning calls fill in. Their starting values
// matter: a date without a time or a zone means midnight UTC.
struct Fields {
  int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
  int64_t offset = 0;  // seconds east of UTC

  void storeIn(TolvaneSysTime& value) const {
    value.setFromFields(false, year, month, day, hour, minute, second);
    // What is stored is UTC: 10:15 with an offset of 3600 becomes 09:15.
    if (offset != 0) value.setFromUnixTime64(false, value.toUnixTime64() - offset);
  }
};

// Reads "thu, 21 mar 2019 10:15:00 +0100", in small letters.
class Rfc822Reader {
 public:
  // m_rest is a view into the caller's text, which must outlive the reader. What is read gets cut
  // off its front, so the calls have to follow the order of the text: skipDayName(), then read().
  Rfc822Reader(std::string_view text, LogBase& log) : m_rest(text), m_log(log) {}

  // False when nothing follows.
  bool skipDayName() {
    takeAll(kBlanks);
    // In any language, where a comma follows
    const std::string_view word = m_rest.substr(0, m_rest.find_first_of(" \t,"));
    // "lundi, 21 mar" passes by its comma. A first word with digits is no day name, so "21, mar"
    // keeps its 21.
    const bool isNamed = m_rest.substr(word.size()).starts_with(',') && word.find_first_of(kDigits) == word.npos;
    if (isNamed || findName(m_rest, "sun mon tue wed thu fri sat")) {
      takeUntil(" \t,");
      takeAll(kBlanks);
      skipMark(',');
    }
    // readDate() looks at the first character without asking, so it must not be called when this
    // is false.
    return !m_rest.empty();
  }
  // A date with nothing behind it is complete.
  bool read(Fields& out) { return readDate(out) && (m_rest.empty() || (readTime(out) && readZone(out))); }

 private:
  // In "thu mar 21 10:15:00 2019", which web servers may send, the year is the last word.
  bool readYear(Fields& out) {
    // In "10:15:00 2019" the digits end at a colon, so the text up to the last blank is set aside,
    // the year is read, and "10:15:00" is put back for readTime(). A zone before the year is set
    // aside along with the time.
    const size_t afterDigits = m_rest.find_first_not_of(kDigits), lastBlank = trimmedView(m_rest).find_last_of(kBlanks);
    const bool timeFirst = afterDigits != m_rest.npos && m_rest[afterDigits] == ':';
    const std::string_view timeAndZone = timeFirst ? take(lastBlank) : "";
    takeAll(kBlanks);
    if (!readNumber(6, out.year)) return refuse("parseRfc822Date: year string is too long", m_log);
    // The last word may be a zone or part of the time instead, so a short number is not accepted
    // as a year here.
    if (timeFirst && out.year < 1000) return refuse("parseRfc822Date: year not found", m_log);
    if (timeFirst) m_rest = timeAndZone;
    // 19 becomes 2019 and 99 becomes 1999; three digits work as years since 1900, so 119 is 2019
    // as well.
    if (out.year < 1000) out.year += out.year < 50 ? 2000 : 1900;  // four digits mean what they say
    takeAll(kBlanks);
    return true;
  }

  bool readDate(Fields& out) {
    std::string_view month;
    // Both "21 mar" and "mar 21" are accepted; the first character decides.
    const bool dayFirst = kDigits.find(m_rest.front()) != kDigits.npos;
    if (!(dayFirst ? readDay(out) && readMonthName(month) : readMonthName(month) && readDay(out))) return false;
    if (!readYear(out)) return false;

    out.month = findName(month, "jan feb mar apr may jun jul aug sep oct nov dec");
    // Spellings from other languages are tried when the English ones fail: "okt" stands tenth and
    // gives 10.
    if (!out.month) out.month = findName(month, "ian fev mar apr mai jun jul aug set okt nov dez");
    if (out.month) return true;
    m_log.LogError("parseRfc822Date: invalid month abbreviation");
    m_log.LogData("monthAbbrev", std::string(month).c_str());
    return false;
  }

  bool readDay(Fields& out) {
    // Without digits the day stays 0 and fails the range check below. The separators taken next
    // include "-" and ",", for "21-mar-2019" and "mar 21, 2019".
    if (!readNumber(3, out.day)) return refuse("parseRfc822Date: day part contains non-numeric chars", m_log);
    takeAll(kSeparators);
    return (out.day >= 1 && out.day <= 31) || refuse("parseRfc822Date: day out of range (1-31)", m_log);
  }

  bool readMonthName(std::string_view& name) {
    name = takeUntil(" \t\n-");
    takeAll(kSeparators);
    // "september" has nine letters.
    return name.size() <= 9 || refuse("parseRfc822Date: month string is too long", m_log);
  }

  bool readTime(Fields& out) {
    // The sign stays in m_rest, where readZone() needs it. Dots become colons next, so "10.15"
    // reads like "10:15", and missing seconds stay 0.
    std::string time(takeUntil(" \t+-"));  // some writers leave out the blank before the zone
    std::replace(time.begin(), time.end(), '.', ':');
    takeAll(kBlanks);
    return safeSscanf3(time.c_str(), "%d:%d:%d", &out.hour, &out.minute, &out.second) >= 2 ||
           refuse("parseRfc822Date: HH:MM:SS not found", m_log);
  }

  bool readZone(Fields& out) {
    std::string_view zone = takeZoneWord(), fullName;
    // "1:05 pm eastern standard time" makes the hour 13 and matches the full name, so 18:05 UTC is
    // stored. 12 pm stays 12, and 12 am becomes 0. Full names are recognized just behind am or pm,
    // as fullName is empty otherwise.
    if (zone == "am" || zone == "pm") {
      if (zone == "pm" && out.hour < 12) out.hour += 12;
      if (zone == "am" && out.hour == 12) out.hour = 0;
      takeAll(kBlanks);
      fullName = m_rest;
      zone = takeZoneWord();
    }
    // "gmt+1" leaves "1" and "gmt-0500" leaves "-0500": the minus must remain for readOffset().
    if (zone.starts_with("gmt+") || zone.starts_with("gmt-")) zone.remove_prefix(zone[3] == '+' ? 4 : 3);
    if (zone.empty() || (zone.front() != '-' && kDigits.find(zone.front()) == kDigits.npos)) {
      // A name that is not in the table leaves the offset at 0, which is how "gmt" and "z" come
      // out as UTC.
      for (const Zone& known : kZones)
        if (zone == known.name || fullName == known.fullName) out.offset = known.hoursEast * kSecondsPerHour;
      return true;
    }
    const std::optional<int64_t> offset = readOffset(zone);
    out.offset = offset.value_or(0);
    return offset || refuse("parseRfc822Date: invalid timezone", m_log);
  }

  std::string_view takeZoneWord() {
    skipMark('+');
    std::string_view word = takeUntil(" \t\r\n");
    // A missing zone counts as GMT, so the callers need no case of their own for it.
    if (word.empty()) word = "gmt";
    if (m_log.m_verboseLogging) m_log.LogData("zoneStr", std::string(word).c_str());
    return word;
  }

  // No digits at all count as success and leave value as it was, so callers must check the range.
  // The limits they pass, 3 and 6, keep the sum well within int32_t.
  bool readNumber(size_t maxDigits, int32_t& value) {
    const std::string_view digits = takeAll(kDigits);
    if (digits.size() > maxDigits) return false;
    for (char digit : digits) value = value * 10 + (digit - '0');
    return true;
  }

  void skipMark(char mark) {
    if (!m_rest.starts_with(mark)) return;
    take(1);
    takeAll(kBlanks);
  }
  std::string_view takeAll(std::string_view set) { return take(m_rest.find_first_not_of(set)); }
  std::string_view takeUntil(std::string_view set) { return take(m_rest.find_first_of(set)); }
  // n may be npos, as the searches above return it when nothing is found; then the whole rest is
  // taken.
  std::string_view take(size_t n) {
    const std::string_view taken = m_rest.substr(0, n);
    m_rest.remove_prefix(taken.size());
    return taken;
  }

  std::string_view m_rest;
  LogBase& m_log;
};

// "2019-03-21 10:15:00 +0200" has only a blank where the standard wants a "T". What has "PM" or "EST" is no such date.
bool isIso8601(std::string_view date) {
  // Eleven characters are needed before date[10] may be read.
  if (date.size() < 11 || date[4] != '-' || date[7] != '-') return false;
  const std::string_view zone = trimmedView(date.substr(date.find_last_of(kDigits) + 1));
  return date[10] == 'T' || date[10] == 't' || (date[10] == ' ' && (zone.empty() || zone == "Z" || zone == "UTC" || zone == "GMT"));
}

// The caller gets false together with a usable value, the current local time.
bool giveUp(TolvaneSysTime& value, LogBase& log) {
  log.LogError("Returning current date/time");
  value.getCurrentLocal();
  return false;
}

// Three numbers with the separator between them, or of fixed widths without one.
bool readTriple(std::string_view text, char separator, const char* fixedWidths, int32_t& a, int32_t& b, int32_t& c) {
  std::string numbers(text);
  std::ranges::replace(numbers, separator, ' ');
  // "2019-03-21" gives three numbers once the dashes are blanks. "20190321" gives one, and the
  // fixed widths then split it into 2019, 3 and 21. Two numbers are an incomplete text and fail.
  const int found = safeSscanf3(numbers.c_str(), "%d%d%d", &a, &b, &c);
  return found == 3 || (found == 1 && safeSscanf3(numbers.c_str(), fixedWidths, &a, &b, &c) == 3);
}

DateParser::IsoError readIso8601(std::string_view text, TolvaneSysTime& value) {
  Fields fields;
  // In the basic form "20190321T101500" the "T" has no fixed place and is searched for.
  const size_t t = isIso8601(text) ? 10 : text.find('T');
  if (!readTriple(text.substr(0, t), '-', "%04d%02d%02d", fields.year, fields.month, fields.day))
    return DateParser::kIsoNoDate;
  // The date is stored before the time is looked at, together with the time that value already
  // held. A caller that gets one of the later errors still has the new date.
  Fields{fields.year, fields.month, fields.day, value.hour, value.minute, value.second}.storeIn(value);
  if (t == text.npos) return DateParser::kIsoNoT;

  const std::string_view time = text.substr(t + 1);
  const size_t sign = time.find_first_of("+-");
  std::string clock(time.substr(0, sign));
  // "10:15" and "10:15Z": calendars and web forms leave out the seconds.
  const size_t size = clock.size() - clock.ends_with('Z');
  // "10:15Z" has size 5 without its Z and becomes "10:15:00Z". With two numbers alone readTriple()
  // would fail.
  if (size == 5 && clock[2] == ':') clock.insert(size, ":00");
  if (!readTriple(clock, ':', "%02d%02d%02d", fields.hour, fields.minute, fields.second)) return DateParser::kIsoNoTime;
  if (sign != time.npos) {
    // The plus is cut off and the minus handed on, as readOffset() expects. Without a sign the
    // time is taken as UTC.
    const std::optional<int64_t> offset = readOffset(time.substr(sign + (time[sign] == '+')));
    if (!offset) return DateParser::kIsoBadZone;
    fields.offset = *offset;
  }
  fields.storeIn(value);
  return DateParser::kIsoOk;
}

}  // namespace

bool DateParser::parseRfc822Date(const char* text, TolvaneSysTime& value, LogBase& log) {
  if (!text) {
    log.LogError("parseRfc822Date: empty string");
    return giveUp(value, log);
  }
  if (log.m_verboseLogging) log.LogData("parseRfc822Date", text);
  StringBuffer date(text);
  if (*text == '"') date.removeChar('"');
  // This must come before toLowerCase(), since the ISO reader looks for a capital "T" and "Z". An
  // ISO date that fails does not go through giveUp().
  if (isIso8601(date.view())) return parseIso8601(date.getString(), value);

  date.truncateTo(kMaxRfc822Length);
  date.toLowerCase();
  Rfc822Reader reader(date.view(), log);
  // Blank text or a day name alone returns false with value untouched, unlike a date that cannot
  // be read, which yields the current time.
  if (!reader.skipDayName()) return false;
  Fields fields;
  if (!reader.read(fields)) return giveUp(value, log);
  fields.storeIn(value);
  return true;
}

bool DateParser::parseIso8601(const char* text, TolvaneSysTime& value, int* errorCode) {
  // Null is read as empty text and ends in kIsoNoDate. errorCode may be null too.
  const IsoError error = readIso8601(text ? text : "", value);
  if (errorCode) *errorCode = error;
  return error == kIsoOk;
}

bool DateParser::parseUtcTimeDigits(const char* text, int firstYear, TolvaneSysTime& value) {
  Fields f;
  if (safeSscanf6(text, "%02d%02d%02d%02d%02d%02d", &f.year, &f.month, &f.day, &f.hour, &f.minute, &f.second) != 6)
    return false;
  // firstYear opens a window of a hundred years: with 1950, "49" becomes 2049 and "50" stays 1950.
  // All six numbers must be there, or value is left alone.
  f.year += f.year + 1900 < firstYear ? 2000 : 1900;
  f.storeIn(value);
  return true;
}

void DateParser::fixupSysTime(TolvaneSysTime& value) {
  TolvaneSysTime now;
  now.getCurrentGmt();
  const auto keepWithin = [&](uint16_t TolvaneSysTime::*field, int lowest, int highest) {
    // A field out of range takes its value from the current GMT time, so a year of 1959 becomes
    // this year.
    if (value.*field < lowest || value.*field > highest) value.*field = now.*field;
  };
  keepWithin(&TolvaneSysTime::year, 1960, 9999);
  keepWithin(&TolvaneSysTime::month, 1, 12);
  keepWithin(&TolvaneSysTime::hour, 0, 23);
  keepWithin(&TolvaneSysTime::minute, 0, 59);
  keepWithin(&TolvaneSysTime::second, 0, 59);
  keepWithin(&TolvaneSysTime::milliseconds, 0, 9999);
  // Year and month must be settled by now, because the length of the month depends on them. A day
  // that does not exist becomes the 1st, not today's: 30 February turns into 1 February.
  if (value.day == 0 || value.day > value.daysInMonth()) value.day = 1;
  // Computed last, from the corrected date; whatever weekday the caller had is overwritten.
  value.dayOfWeek = uint16_t(dayOfWeek(value.year, value.month, value.day));
}

int DateParser::dayOfWeek(int year, int month, int day) {
  TolvaneSysTime date;
  // setFromFields() works out the weekday on the way; the time of day plays no part and is set to
  // midnight.
  date.setFromFields(false, year, month, day, 0, 0, 0);
  return date.dayOfWeek;
}

}  // namespace tolvane
