/*
 * Turns the text of a directory listing into entries, whichever of several server dialects it is
 * written in, and fits names to patterns. FtpListing::parse cuts the text into lines and feeds
 * them to one Parser, as facts, as bare names, or as free lines whose dialect listLine finds by
 * the first character and then by trial. A dialect method that returns false has appended nothing,
 * so the next one can try. The Parser carries state from line to line, for broken VMS names and
 * MVS headings, so lines must come in order. Numbers and dates that can't be read become -1, 0 or
 * kNoTime.
 */
#include <algorithm>
#include <array>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "ftp/ftp_entry.h"
#include "io/dir_walk.h"
#include "platform/large_pages.h"
#include "text/encoding_convert.h"
#include "text/sys_time.h"
#include "text/unicode.h"

namespace tolvane {

using std::string_view;

// ---- names ----

static bool isOneName(string_view name) {
  // A line end within a name would end the command early, hence no control characters but the tab.
  // The cast matters: where char is signed, bytes of UTF-8 above 0x7F would be negative and count
  // as below 0x20.
  return !name.empty() && name != "." && name != ".." && std::none_of(name.begin(), name.end(), [](char c) {
    return (uint8_t(c) < 0x20 && c != '\t') || c == 0x7F || c == '/';
  });
}

// Both spellings are tested, since the bytes go into commands and can differ from the converted
// name.
bool FtpEntry::isSafeInCommands() const { return isOneName(name) && (bytes.empty() || isOneName(bytes)); }
bool FtpEntry::isSafeLocally() const { return isSafeInCommands() && name.find('\\') == name.npos; }

// Goes back only to the latest star and lets it take one more character. "aab" with "*ab": the
// star first takes nothing, "a" fits, then "a" isn't "b"; the star takes the first "a", and "ab"
// fits the rest.
static bool fitsPattern(string_view name, string_view pattern) {
  size_t n = 0, p = 0, afterStar = string_view::npos, starEnd = 0;
  // Steps over the continuation bytes of UTF-8, so that "?" takes a whole "é" and not half of it.
  const auto next = [&](size_t i) {
    while (++i < name.size() && (name[i] & 0xC0) == 0x80) continue;
    return i;
  };
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == '*') {
      afterStar = ++p;
      starEnd = n;
    } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == name[n])) {
      n = pattern[p++] == '?' ? next(n) : n + 1;
    } else if (afterStar != string_view::npos) {
      p = afterStar;
      n = starEnd = next(starEnd);
    } else {
      return false;
    }
  }
  // The name is used up, so only stars may be left: "abc" fits "abc**" but not "abc?".
  return pattern.find_first_not_of('*', p) == string_view::npos;
}

bool FtpListing::matches(const FtpEntry& entry, string_view pattern) const {
  if (pattern.empty() || pattern == "*" || pattern == "*.*") return true;
  return ignoresCase ? NamePattern(pattern).matches(entry.name) : fitsPattern(entry.name, pattern);
}

// ---- the words of a line ----

// The value of a text that is nothing but digits, else -1.
static int64_t number(string_view text) {
  // 18 digits stay below 10^18, so the sum below can't overflow. Signs aren't digits, so a
  // negative number gives -1 as well.
  if (text.empty() || text.size() > 18) return -1;
  int64_t value = 0;
  for (const char c : text) {
    if (!isAsciiDigit(c)) return -1;
    value = value * 10 + (c - '0');
  }
  return value;
}

static int englishMonth(string_view name) {
  static constexpr string_view kNames = "janfebmaraprmayjunjulaugsepoctnovdec";
  if (name.size() != 3) return 0;
  const char small[] = {asciiLower(name[0]), asciiLower(name[1]), asciiLower(name[2])};
  // Steps by three, so matches across two months don't count. "mar" stands at 6, which gives 6 / 3
  // + 1 = 3.
  for (size_t p = 0; p < kNames.size(); p += 3) {
    if (kNames.substr(p, 3) == string_view(small, 3)) return int(p / 3) + 1;
  }
  return 0;
}

// "Dez", "déc.", "12月": `ls` shortens months in the language of the server.
static int monthOf(string_view name) {
  static constexpr string_view kOthers[] = {" janv ene gen ian led sty oca янв ",
                                            " févr fév fev febr úno lut şub фев ",
                                            " mars mär märz mrt márc bře мар ",
                                            " april avril avr abr ápr dub kwi nis апр ",
                                            " mai maj mag mei máj kvě мая май ",
                                            " juni juin giu iun jún čen cze haz июн ",
                                            " juli juil jui lug iul júl čec lip tem июл ",
                                            " août aoû ago srp sie ağu авг ",
                                            " sept set szept zář wrz eyl сен ",
                                            " okt out ott říj paź eki окт ",
                                            " lis kas ноя ",
                                            " déc dez dic des pro gru ara дек "};
  if (name.ends_with('.')) name.remove_suffix(1);
  if (const int month = englishMonth(name)) return month;
  for (const string_view unit : {"月", "월"}) {
    if (!name.ends_with(unit)) continue;
    const int64_t month = number(name.substr(0, name.size() - unit.size()));
    // With such a unit the number alone decides: "12月" is 12, "13月" is 0, and the table isn't
    // asked.
    return month >= 1 && month <= 12 ? int(month) : 0;
  }
  XString word;
  word.setFromUtf8N(name.data(), name.size());
  word.toLowerCase();
  // Blanks on both sides make it a whole word: "ma" isn't found in " mai ". The row is the month,
  // so "dez" in the twelfth gives 12.
  const std::string whole = " " + std::string(word.view()) + " ";
  const auto found = std::find_if(std::begin(kOthers), std::end(kOthers),
                                  [&](string_view names) { return names.find(whole) != names.npos; });
  return found == std::end(kOthers) ? 0 : int(found - std::begin(kOthers)) + 1;
}

// The number before a word for "year" or "day", which some languages write behind it.
static int64_t numberBefore(string_view text, std::initializer_list<string_view> units) {
  for (const string_view unit : units)
    if (text.ends_with(unit)) return number(text.substr(0, text.size() - unit.size()));
  // Without a unit the whole text has to be the number.
  return number(text);
}

// "26", "26日", and "26." in German. 0: no day.
static int64_t dayOf(string_view text) {
  const int64_t day = numberBefore(text, {".", "日", "일"});
  return day >= 1 && day <= 31 ? day : 0;
}

namespace {

// Splits a line at blanks and tabs. The words are views into the line, which must outlive them,
// and offsets count from the start of the line even when splitting begins at `from`. Words beyond
// the 28th are dropped.
struct Words {
  explicit Words(string_view line, size_t from = 0) : m_line(line) {
    size_t p = from;
    while (count < words.size()) {
      while (p < line.size() && (line[p] == ' ' || line[p] == '\t')) ++p;
      if (p >= line.size()) break;
      const size_t start = p;
      while (p < line.size() && line[p] != ' ' && line[p] != '\t') ++p;
      words[count++] = line.substr(start, p - start);
    }
  }
  // Empty behind the last word, so callers may look ahead without counting. startOf and endOf
  // don't have this guard: they need an i below count.
  string_view operator[](size_t i) const { return i < count ? words[i] : string_view(); }
  size_t endOf(size_t i) const { return size_t(words[i].data() + words[i].size() - m_line.data()); }
  size_t startOf(size_t i) const { return size_t(words[i].data() - m_line.data()); }

  std::array<string_view, 28> words;  // owners and groups can have several
  size_t count = 0;

 private:
  string_view m_line;
};

constexpr int64_t kNone = FtpEntry::kNoTime;

// 8:36, 08:36:10, 08:36AM. Below 0: no time of day.
int64_t timeOfDay(string_view text) {
  const size_t colon = text.find(':');
  if (colon == text.npos || colon == 0 || colon > 2) return -1;
  int64_t hour = number(text.substr(0, colon));
  string_view rest = text.substr(colon + 1);
  const int64_t minute = number(rest.substr(0, 2));
  // 24 is let through as an hour, and 60 below as a leap second.
  if (hour < 0 || hour > 24 || minute < 0 || minute > 59 || rest.size() < 2) return -1;
  rest.remove_prefix(2);
  int64_t second = 0;
  if (rest.size() >= 3 && rest[0] == ':') {
    second = number(rest.substr(1, 2));
    if (second < 0 || second > 60) return -1;
    rest.remove_prefix(3);
  }
  if (rest.size() == 2 && asciiLower(rest[1]) == 'm') {
    // "12:05AM" is 12 % 12 = 0, thus 00:05; "12:05PM" is 0 + 12, thus 12:05.
    hour = hour % 12 + (asciiLower(rest[0]) == 'p' ? 12 : 0);
  } else if (!rest.empty() && rest[0] != '.') {
    // A fraction behind a dot is accepted and ignored; anything else makes it no time of day.
    return -1;
  }
  return hour * kSecondsPerHour + minute * kSecondsPerMinute + second;
}

// +0100, in seconds.
int64_t zoneOf(string_view text) {
  const int64_t digits = text.size() == 5 && (text[0] == '+' || text[0] == '-') ? number(text.substr(1)) : -1;
  if (digits < 0) return kNone;
  // "+0130" is 130: 130 / 100 gives one hour and 130 % 100 thirty minutes, 5400 s. Failure is
  // kNone and not 0, because +0000 is a real zone.
  const int64_t seconds = digits / 100 * kSecondsPerHour + digits % 100 * kSecondsPerMinute;
  return text[0] == '-' ? -seconds : seconds;
}

int64_t moment(int64_t year, int64_t month, int64_t day, int64_t time) {
  // Takes the -1 of number and timeOfDay and the 0 of the month functions, so callers can pass
  // their results on unchecked.
  if (year < 0 || month < 1 || month > 12 || day < 1 || day > 31 || time < 0) return kNone;
  // Two digits: 69 is 2069, 70 is 1970.
  if (year < 100) year += year < 70 ? 2000 : 1900;
  return daysSince1970(year, month, day) * kSecondsPerDay + time;
}

// 12-26-26, 12/26/2026, 2026-12-26, 26.12.26, and 26/12/26 where it can be nothing else.
int64_t dateOf(string_view text, int64_t time) {
  const char between = text.find('/') != text.npos ? '/' : text.find('.') != text.npos ? '.' : '-';
  const size_t first = text.find(between), second = text.find(between, first + 1);
  if (first == text.npos || second == text.npos) return kNone;
  const int64_t a = number(text.substr(0, first)), b = number(text.substr(first + 1, second - first - 1)),
                c = number(text.substr(second + 1));
  if (a < 0 || b < 0 || c < 0) return kNone;
  // Four characters before the first separator are a year, so the order is year, month, day.
  if (first == 4) return moment(a, b, c, time);
  if (between == '.') return moment(c, b, a, time);
  // "26/12/26" can't begin with a month, so the day comes first. "05/06/26" could be either and is
  // read as May 6.
  return a > 12 && b <= 12 ? moment(c, b, a, time) : moment(c, a, b, time);
}

// Appends to the listing it was given and holds a reference to it, so the listing must outlive it.
class Parser {
 public:
  Parser(FtpListing& out, uint32_t codePage, int64_t now) : m_out(out), m_codePage(codePage), m_now(now) {
    TolvaneSysTime time;
    time.setFromUnixTime64(false, now);
    m_year = time.year;
  }

  void listLine(string_view line) {
    // Only an indented line continues the name. Otherwise the name is given up, and this line is
    // read as one of its own.
    if (!m_pending.empty()) {  // a VMS name that was too long for its line
      const std::string whole = m_pending + std::string(line);
      m_pending.clear();
      if (!line.empty() && (line[0] == ' ' || line[0] == '\t')) return void(vms(whole));
    }
    if (line.empty()) return;
    // Once a heading has been seen, all further lines are read in its form.
    if (m_isMvs) return mvs(line);
    if (m_isMvsMembers) return mvsMember(line);
    switch (line[0]) {
      case '+':
        return eplf(line);
      case 'd':
      case '-':
      case 'l':
      case 'b':
      case 'c':
      case 'p':
      case 's':
      case 'D':
      case 'n':
        // Has to come before unix, which begins with the same letters. Lines that neither of them
        // takes still get to vms and os400.
        if (line.size() > 10 && line[1] == ' ' && line[2] == '[' && netware(line)) return;
        if (unix(line)) return;
        break;
      default:
        if (isAsciiDigit(line[0]) && dos(line)) return;
    }
    if (vms(line) || os400(line)) return;
    // These two recognise headings, which make no entries themselves but set how the following
    // lines are read. findNoCase gives npos when there is nothing, which isn't <= 1.
    m_isMvs = beginsNoCase(line, "Volume") && findNoCase(line, "Dsname") != line.npos;
    m_isMvsMembers = findNoCase(line, "Name") <= 1 && findNoCase(line, "VV.MM") != line.npos;
    // Keeps only the first such line. One like "total 12" has no time of day and isn't noted.
    if (!m_out.unknownLine.empty()) return;
    const Words words(line);
    for (size_t i = 0; i < words.count; ++i)
      if (timeOfDay(words[i]) >= 0) m_out.unknownLine = line;
  }

  void facts(string_view line) {
    // The first blank ends the facts; further ones belong to the name.
    const size_t blank = line.find(' ');
    if (blank == line.npos) return;
    FtpEntry entry;
    bool known = false;
    string_view owner, ownerId, group, groupId, permissions, mode;
    for (string_view rest = line.substr(0, blank); !rest.empty();) {
      const string_view fact = rest.substr(0, rest.find(';'));
      // The last fact may lack its semicolon, hence the min.
      rest.remove_prefix(std::min(fact.size() + 1, rest.size()));
      const size_t equals = fact.find('=');
      if (equals == fact.npos) continue;
      known = true;
      const string_view name = fact.substr(0, equals), value = fact.substr(equals + 1);
      if (sameNoCase(name, "type")) {
        // The directory itself and its parent are no entries.
        if (sameNoCase(value, "cdir") || sameNoCase(value, "pdir")) return;
        entry.kind = sameNoCase(value, "file")  ? FtpEntry::File
                     : sameNoCase(value, "dir") ? FtpEntry::Directory
                     : beginsNoCase(value, "OS.unix=slink") || beginsNoCase(value, "OS.unix=symlink")
                         ? FtpEntry::Link
                         : FtpEntry::Special;
      } else if (sameNoCase(name, "size")) {
        entry.size = number(value);
      } else if (sameNoCase(name, "modify")) {
        entry.modified = parseFtpTime(value);
      } else if (sameNoCase(name, "create")) {
        entry.created = parseFtpTime(value);
      } else if (sameNoCase(name, "UNIX.mode")) {
        mode = value;
      } else if (sameNoCase(name, "perm")) {
        permissions = value;
      } else if (sameNoCase(name, "UNIX.ownername")) {
        owner = value;
      } else if (sameNoCase(name, "UNIX.owner") || sameNoCase(name, "UNIX.uid")) {
        // The first of the two numeric facts wins, and it serves only when no owner name is given.
        // Groups work likewise.
        if (ownerId.empty()) ownerId = value;
      } else if (sameNoCase(name, "UNIX.groupname")) {
        group = value;
      } else if (sameNoCase(name, "UNIX.group") || sameNoCase(name, "UNIX.gid")) {
        if (groupId.empty()) groupId = value;
      }
    }
    // Without a single "=" it isn't a line of facts but some other text with a blank in it.
    if (!known) return;
    entry.accessed = entry.modified;
    if (entry.created == kNone) entry.created = entry.modified;
    setOwner(entry, owner.empty() ? ownerId : owner, group.empty() ? groupId : group);
    entry.permissions = mode.empty() ? permissions : mode;
    if (!entry.permissions.empty()) entry.permissionType = mode.empty() ? "mlst" : "unix";
    // Just one blank is removed, so a name that begins with blanks keeps them.
    add(entry, line.substr(blank + 1));
  }

  void name(string_view line) {
    // Some servers put the path before each name; add passes over only the bare "." and "..".
    if (line.ends_with("/.") || line.ends_with("/..")) return;
    FtpEntry entry;
    add(entry, line);
  }

 private:
  // Texts are UTF-8 from here on. What isn't, is read in the charset of the listing.
  std::string textOf(string_view raw) const {
    // Decided for each text by itself, so a listing can mix UTF-8 names with others.
    const bool utf8 = m_codePage == CodePage::utf8;
    if (utf8 && isValidUtf8(raw.data(), raw.size())) return std::string(raw);
    DataBuffer converted;
    LogNull noLog;
    EncodingConvert()
        .EncConvert(utf8 ? 1252 : m_codePage, CodePage::utf8, raw.data(), raw.size(), converted, noLog)
        .anyway();
    return std::string(converted.view());
  }
  void add(FtpEntry& entry, string_view raw) {
    if (raw.empty() || raw == "." || raw == "..") return;
    entry.name = textOf(raw);
    // Later commands must use the server's own bytes, so they are kept wherever conversion changed
    // them. Empty bytes mean that the name is already what the server wrote.
    if (entry.name != raw) entry.bytes = raw;
    m_out.entries.push_back(std::move(entry));
  }
  void setOwner(FtpEntry& entry, string_view owner, string_view group) {
    entry.owner = textOf(owner);
    entry.group = textOf(group);
  }
  static void setTime(FtpEntry& entry, int64_t time) { entry.created = entry.accessed = entry.modified = time; }

  // The latest year that puts it at most one day into the future.
  int64_t momentOfThisYear(int64_t month, int64_t day, int64_t time) const {
    // Goes from next year down to seven years back. On 2 January 2026 "Dec 26 08:36" is too late
    // in 2027 and in 2026, so it becomes 2025. On 31 December 2026 "Jan 1 08:36" is less than a
    // day or so ahead only if the clock allows it, else it becomes 2026.
    for (int64_t year = m_year + 1; year > m_year - 8; --year) {
      // February 29 counts only in years where February has 29 days. The range spans eight years
      // because leap years can lie that far apart, as around 2100.
      if (month == 2 && day == 29 && daysSince1970(year, 3, 1) - daysSince1970(year, 2, 1) != 29) continue;
      const int64_t at = moment(year, month, day, time);
      if (at == kNone || at <= m_now + kSecondsPerDay) return at;
    }
    return kNone;
  }

  // Size, month, day and time or year in a row; day and month may change places, or be one date.
  bool findDate(const Words& words, size_t from, size_t& sizeAt, size_t& lastAt, int64_t& time) const {
    // Tries each number as the size until a date follows it. In "-rw-r--r-- 1 joe users 1234 Dec
    // 26 08:36 a.txt" the "1" fails, as "joe" is no month, and "1234" fits. Failed tries also
    // write to sizeAt and lastAt, so these hold only when the result is true.
    for (size_t i = from; i + 2 < words.count; ++i) {
      if (number(words[i]) < 0) continue;
      sizeAt = i;
      if (words[i + 1].size() == 10 && words[i + 1][4] == '-') {
        time = dateOf(words[i + 1], timeOfDay(words[i + 2]));
        lastAt = i + 2;
        // With fractions of the second comes the time zone: "2026-12-26 08:36:10.000000000 +0100".
        const int64_t zone = words[i + 2].find('.') == string_view::npos ? kNone : zoneOf(words[i + 3]);
        if (time != kNone && zone != kNone) {
          // Brings local time to UTC: 08:36 at +0100 is 07:36.
          time -= zone;
          ++lastAt;
        }
        if (time != kNone) return true;
      }
      if (i + 3 >= words.count) continue;
      const std::string lastWord = textOf(words[i + 3]), firstWord = textOf(words[i + 1]);
      lastAt = i + 3;
      if (firstWord.ends_with("年") || firstWord.ends_with("년")) {
        time = moment(numberBefore(firstWord, {"年", "년"}), monthOf(textOf(words[i + 2])), dayOf(lastWord), 0);
        if (time != kNone) return true;
      }
      const int64_t clock = timeOfDay(lastWord), year = numberBefore(lastWord, {"年", "년"});
      // Bounds the year so that another number, such as a size, doesn't pass for one.
      if (clock < 0 && (year < 1900 || year > 9999)) continue;
      const std::string secondWord = textOf(words[i + 2]);
      int month = monthOf(firstWord);
      int64_t day = dayOf(secondWord);
      // No month in front: try the other order, "26 Dec".
      if (month == 0) {
        month = monthOf(secondWord);
        day = dayOf(firstWord);
      }
      if (month == 0 || day == 0) continue;
      time = clock >= 0 ? momentOfThisYear(month, day, clock) : moment(year, month, day, 0);
      // Behind the seconds comes the year: "Dec 26 08:36:10 2026".
      const int64_t yearBehind = clock >= 0 && lastWord.size() == 8 ? number(words[i + 4]) : -1;
      // A word must remain behind the year to be the name. In "Dec 26 08:36:10 2026" at the end of
      // a line, 2026 is the name of the file.
      if (yearBehind >= 1900 && yearBehind <= 9999 && i + 5 < words.count) {
        time = moment(yearBehind, month, day, clock);
        ++lastAt;
      }
      return true;
    }
    return false;
  }

  static FtpEntry::Kind kindOf(char letter) {
    return letter == '-' || letter == 'n'   ? FtpEntry::File
           : letter == 'd' || letter == 'D' ? FtpEntry::Directory
           : letter == 'l'                  ? FtpEntry::Link
                                            : FtpEntry::Special;
  }

  bool unix(string_view line) {
    // Only the nine characters behind the type are tested; a further mark such as "+" may follow
    // them.
    if (line.size() < 10 || line.substr(1, 9).find_first_not_of("rwxsStTl-") != line.npos) return false;
    const Words words(line);
    size_t sizeAt, last;
    int64_t time;
    if (!findDate(words, 1, sizeAt, last, time)) return false;
    FtpEntry entry;
    entry.kind = kindOf(line[0]);
    if (entry.kind != FtpEntry::Directory) entry.size = number(words[sizeAt]);
    setTime(entry, time);
    entry.permissions = words[0];
    entry.permissionType = "unix";
    // In "8, 1 Dec 26" findDate took the 1 as the size; stepping back keeps "8," out of the group.
    if (words[sizeAt - 1].ends_with(',')) --sizeAt;                // a device has two numbers in place of the size
    // If the first number is itself the size, there is no link count, and no owner either.
    size_t ownerAt = number(words[1]) >= 0 && sizeAt > 1 ? 2 : 1;  // behind the number of links
    if (ownerAt < sizeAt) {
      const size_t groupAt = ownerAt + 1;
      // The group runs up to the size, blanks included: "joe domain users 1234" gives owner "joe"
      // and group "domain users".
      setOwner(entry, words[ownerAt],
               groupAt < sizeAt ? line.substr(words.startOf(groupAt), words.endOf(sizeAt - 1) - words.startOf(groupAt))
                                : string_view());
    }
    // Skips one blank only, since more of them are part of the name.
    string_view name = line.substr(std::min(words.endOf(last) + 1, line.size()));
    if (entry.kind == FtpEntry::Link) name = name.substr(0, name.find(" -> "));
    add(entry, name);
    return true;
  }

  bool netware(string_view line) {
    const size_t close = line.find(']');
    if (close == line.npos) return false;
    const Words words(line, close + 1);
    size_t sizeAt, last;
    int64_t time;
    if (!findDate(words, 0, sizeAt, last, time)) return false;
    FtpEntry entry;
    entry.kind = kindOf(line[0]);
    if (entry.kind != FtpEntry::Directory) entry.size = number(words[sizeAt]);
    setTime(entry, time);
    // Both brackets stay: in "d [RWCEAFMS]" the closing one is at 11, so 10 characters are taken
    // from 2 on.
    entry.permissions = line.substr(2, close - 1);
    entry.permissionType = "netware";
    if (sizeAt > 0) setOwner(entry, words[0], {});
    if (last + 1 < words.count) add(entry, line.substr(words.startOf(last + 1)));
    return true;
  }

  bool dos(string_view line) {
    const Words words(line);
    const bool isApart = sameNoCase(words[2], "AM") || sameNoCase(words[2], "PM");  // "08:36 PM"
    const size_t sizeAt = isApart ? 3 : 2;
    // "08:36 PM" is joined to "08:36PM", the form that timeOfDay reads.
    const int64_t time = dateOf(words[0], timeOfDay(std::string(words[1]).append(isApart ? words[2] : "")));
    if (time == kNone || words.count < sizeAt + 2) return false;
    const string_view size = words[sizeAt];
    FtpEntry entry;
    setTime(entry, time);
    size_t start = words.endOf(sizeAt) + 1;
    if (size.starts_with('<')) {
      entry.kind = sameNoCase(size, "<DIR>") ? FtpEntry::Directory : FtpEntry::Link;
      // At most ten blanks are skipped, the one behind the word and nine more; any beyond that
      // belong to the name.
      const size_t column = std::min(start + 9, line.size());  // names stand in a column behind it
      while (start < column && line[start] == ' ') ++start;
    } else {
      entry.kind = FtpEntry::File;
      std::string digits(size);
      // Sizes can have separators: "1,234" is 1234.
      std::erase(digits, ',');
      entry.size = number(digits);
      if (entry.size < 0) return false;
    }
    m_out.ignoresCase = true;
    add(entry, line.substr(std::min(start, line.size())));
    return true;
  }

  void eplf(string_view line) {
    const size_t tab = line.find('\t');
    if (tab == line.npos) return;
    FtpEntry entry;
    // "+m1000000000,s1234,r,", a tab and "a.txt" give a file of 1234 bytes with that time. Facts
    // that aren't known are passed over.
    for (string_view rest = line.substr(1, tab - 1); !rest.empty();) {
      const string_view fact = rest.substr(0, rest.find(','));
      rest.remove_prefix(std::min(fact.size() + 1, rest.size()));
      if (fact == "/") entry.kind = FtpEntry::Directory;
      if (fact == "r") entry.kind = FtpEntry::File;
      if (fact.starts_with('s')) entry.size = number(fact.substr(1));
      if (fact.starts_with('m') && number(fact.substr(1)) >= 0) setTime(entry, number(fact.substr(1)));
      if (fact.starts_with("up")) {
        entry.permissions = fact.substr(2);
        entry.permissionType = "unix";
      }
    }
    add(entry, line.substr(tab + 1));
  }

  bool vms(string_view line) {
    const Words words(line);
    const size_t version = words[0].rfind(';');
    // A version number behind the last semicolon is what marks this dialect: "A.TXT;3".
    if (version == string_view::npos || version == 0 || number(words[0].substr(version + 1)) < 0) return false;
    if (words.count == 1) {
      // A name alone on its line: listLine joins it with the next one and calls this method again.
      m_pending = line;
      return true;
    }
    // "12/15" is blocks used and allocated; the first number counts.
    const string_view used = words[1].substr(0, words[1].find('/')), date = words[2];
    const size_t first = date.find('-'), second = date.find('-', first + 1);
    if (number(used) < 0 || second == date.npos) return false;
    FtpEntry entry;
    setTime(entry, moment(number(date.substr(second + 1)), englishMonth(date.substr(first + 1, second - first - 1)),
                          number(date.substr(0, first)), timeOfDay(words[3])));
    string_view name = words[0].substr(0, version);
    entry.kind = FtpEntry::File;
    if (name.size() > 4 && sameNoCase(name.substr(name.size() - 4), ".DIR")) {
      entry.kind = FtpEntry::Directory;
      name.remove_suffix(4);
    } else {
      // Blocks have 512 bytes, so 12 of them give 6144, an upper bound for the real length. The
      // comparison keeps the product from overflowing.
      entry.size = number(used) > INT64_MAX / 512 ? -1 : number(used) * 512;
    }
    // Without "[" the search for "]" starts at the end of the line and finds nothing.
    const size_t open = line.find('['), close = line.find(']', std::min(open, line.size()));
    if (close != line.npos) {
      const string_view owner = line.substr(open + 1, close - open - 1);
      const size_t comma = owner.find(',');
      if (comma == owner.npos)
        setOwner(entry, owner, {});
      else
        setOwner(entry, owner.substr(comma + 1), owner.substr(0, comma));
    }
    const size_t rights = line.rfind('(');
    if (rights != line.npos && line.back() == ')') {
      entry.permissions = line.substr(rights);
      entry.permissionType = "vms";
    }
    m_out.ignoresCase = true;
    add(entry, name);
    return true;
  }

  bool os400(string_view line) {
    const Words words(line);
    size_t type = 1;
    while (type < words.count && type < 5 && !words[type].starts_with('*')) ++type;
    // The type stands second, as in "JOE *MEM A.MBR", or fifth, behind size, date and time: "JOE
    // 1234 12/26/26 08:36:10 *FILE A.FILE". In any other place the line isn't of this form.
    if (type >= 5 || type + 1 >= words.count || (type != 1 && type != 4)) return false;
    FtpEntry entry;
    if (type == 4) {
      entry.size = number(words[1]);
      const int64_t time = dateOf(words[2], timeOfDay(words[3]));
      if (entry.size < 0 || time == kNone) return false;
      setTime(entry, time);
    }
    string_view name = line.substr(words.startOf(type + 1));
    const string_view kind = words[type];
    const bool isDirectory = name.ends_with('/') || kind == "*DIR" || kind == "*LIB" || kind == "*FLR";
    if (name.ends_with('/')) name.remove_suffix(1);
    entry.kind = isDirectory ? FtpEntry::Directory : FtpEntry::File;
    if (isDirectory) entry.size = -1;
    setOwner(entry, words[0], {});
    add(entry, name);
    return true;
  }

  // "MEMBER1 01.03 2020/01/02 2020/01/05 12:34 100 100 0 JOE"; some have only a name.
  void mvsMember(string_view line) {
    const Words words(line);
    if (words.count == 0) return;
    FtpEntry entry;
    entry.kind = FtpEntry::File;
    // The time of day belongs to the second date, so that pair is taken.
    if (words.count > 4) setTime(entry, dateOf(words[3], timeOfDay(words[4])));
    if (words.count > 8) setOwner(entry, words[8], {});
    add(entry, words[0]);
  }

  void mvs(string_view line) {
    const Words words(line);
    // Such a line has no columns but the name, so it must be caught before the test for three
    // words.
    if (words.count == 2 && (sameNoCase(words[0], "Migrated") || beginsNoCase(words[0], "ARC"))) {  // on a tape
      FtpEntry entry;
      entry.kind = FtpEntry::File;
      return add(entry, words[1]);
    }
    if (words.count < 3) return;
    // Counted from the end, because columns in the middle can be missing. "PO" data sets have
    // members and so act as directories; "PS", "VS" and "DA" are files.
    const string_view organisation = words[words.count - 2];
    FtpEntry entry;
    if (organisation == "PO" || organisation == "PO-E") {
      entry.kind = FtpEntry::Directory;
    } else if (organisation == "PS" || organisation == "VS" || organisation == "DA") {
      entry.kind = FtpEntry::File;
    } else {
      return;
    }
    setTime(entry, dateOf(words[2], 0));
    add(entry, words[words.count - 1]);
  }

  FtpListing& m_out;
  const uint32_t m_codePage;
  const int64_t m_now;
  int64_t m_year;
  std::string m_pending;
  // Set by a heading and not cleared again, as listLine returns before the assignments once either
  // is true.
  bool m_isMvs = false, m_isMvsMembers = false;
};

}  // namespace

void FtpListing::parse(string_view text, FtpListForm form, uint32_t codePage, int64_t now) {
  // One Parser for the whole text, since its state must last from line to line.
  Parser parser(*this, codePage, now);
  exactTimes = form == FtpListForm::Facts;
  constexpr size_t kShortLine = 20;  // nobody gets memory for empty ones
  const size_t numLines = size_t(std::count(text.begin(), text.end(), '\n')) + 1;
  // Reserves for the smaller of two guesses: 1000 bare line feeds count as 1001 lines but reserve
  // only 1000 / 20 + 1 = 51 entries.
  reserveLarge(entries, entries.size() + std::min(numLines, text.size() / kShortLine + 1));
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    string_view line = text.substr(0, end);
    // The last line may lack its line feed; the min then leaves the text empty and ends the loop.
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (form == FtpListForm::List) parser.listLine(line);
    if (form == FtpListForm::Facts) parser.facts(line);
    if (form == FtpListForm::Names) parser.name(line);
  }
}

}  // namespace tolvane
