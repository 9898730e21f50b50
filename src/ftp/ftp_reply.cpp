#include <algorithm>
#include <charconv>

#include "core/string/text_view.h"
#include "ftp/ftp_entry.h"
#include "text/sys_time.h"

namespace tolvane {

static int replyCode(std::string_view line) {
  if (line.size() < 3 || line[0] < '1' || line[0] > '5' || !isAsciiDigit(line[1]) || !isAsciiDigit(line[2])) return 0;
  return (line[0] - '0') * 100 + (line[1] - '0') * 10 + (line[2] - '0');
}

FtpReply::State FtpReply::addLine(std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  const int found = replyCode(line);
  const char behind = line.size() > 3 ? line[3] : ' ';
  const bool isFirst = code == 0;
  if (!isFirst) text.append("\r\n");
  text.append(line);
  if (isFirst) {
    if (found == 0 || (behind != ' ' && behind != '-')) return State::Malformed;
    code = found;
    return behind == '-' ? State::Unfinished : State::Whole;
  }
  return found == code && behind == ' ' ? State::Whole : State::Unfinished;
}

std::string_view FtpReply::message() const {
  const std::string_view line = std::string_view(text).substr(0, text.find("\r\n"));
  return line.substr(std::min<size_t>(4, line.size()));
}

uint32_t parseExtendedPassive(std::string_view message) {
  const size_t open = message.find('(');
  if (open == message.npos || open + 1 >= message.size()) return 0;
  const char delimiter = message[open + 1];
  const std::string_view inside = message.substr(open + 1, message.find(')', open) - open - 1);
  const size_t last = inside.rfind(delimiter);
  const size_t before = last == 0 || last == inside.npos ? inside.npos : inside.rfind(delimiter, last - 1);
  if (before == inside.npos || isAsciiDigit(delimiter)) return 0;
  uint32_t port = 0;
  for (const char c : inside.substr(before + 1, last - before - 1)) {
    if (!isAsciiDigit(c) || (port = port * 10 + uint32_t(c - '0')) > 65535) return 0;
  }
  return port;
}

bool parsePassive(std::string_view message, std::string& address, uint32_t& port) {
  // The first six numbers that are joined by commas.
  for (size_t start = 0; start < message.size(); ++start) {
    if (!isAsciiDigit(message[start]) || (start > 0 && isAsciiDigit(message[start - 1]))) continue;
    uint32_t numbers[6] = {};
    int count = 0;
    size_t p = start;
    for (; count < 6; ++count, ++p) {
      const size_t first = p;
      while (p < message.size() && isAsciiDigit(message[p]) && numbers[count] <= 255) {
        numbers[count] = numbers[count] * 10 + uint32_t(message[p++] - '0');
      }
      if (p == first || numbers[count] > 255) break;
      if (count < 5 && (p >= message.size() || message[p] != ',')) break;
    }
    if (count != 6) continue;
    address.clear();
    for (int i = 0; i < 4; ++i) address.append(i ? "." : "").append(std::to_string(numbers[i]));
    port = numbers[4] * 256 + numbers[5];
    return port != 0;
  }
  return false;
}

int64_t parseAnnouncedSize(std::string_view message) {
  const size_t open = message.rfind('(');
  if (open == message.npos) return -1;
  const std::string_view inside = message.substr(open + 1);
  int64_t size = -1;
  const auto [end, error] = std::from_chars(inside.data(), inside.data() + inside.size(), size);
  const bool isSize = error == std::errc() && inside.substr(size_t(end - inside.data())).starts_with(" byte");
  return isSize && size >= 0 ? size : -1;
}

bool parseQuotedPath(std::string_view message, std::string& path) {
  const size_t open = message.find('"'), close = message.rfind('"');
  if (open == message.npos || close == open) return false;
  path.clear();
  for (size_t p = open + 1; p < close; ++p) {
    path.push_back(message[p]);
    if (message[p] == '"' && p + 1 < close && message[p + 1] == '"') ++p;
  }
  return !path.empty();
}

int64_t parseFtpTime(std::string_view text) {
  const std::string_view digits = text.substr(0, text.find('.'));
  if (digits.size() != 14 || !std::all_of(digits.begin(), digits.end(), isAsciiDigit)) return FtpEntry::kNoTime;
  const auto number = [&](size_t from, size_t n) {
    int64_t value = 0;
    for (const char c : digits.substr(from, n)) value = value * 10 + (c - '0');
    return value;
  };
  const int64_t month = number(4, 2), day = number(6, 2), hour = number(8, 2), minute = number(10, 2);
  if (month < 1 || month > 12 || day < 1 || day > 31 || hour > 23 || minute > 59 || number(12, 2) > 60) {
    return FtpEntry::kNoTime;
  }
  return daysSince1970(number(0, 4), month, day) * kSecondsPerDay + hour * kSecondsPerHour +
         minute * kSecondsPerMinute + number(12, 2);
}

std::string formatFtpTime(int64_t seconds) {
  TolvaneSysTime time;
  time.setFromUnixTime64(false, seconds);
  char text[40];
  snprintf(text, sizeof text, "%04u%02u%02u%02u%02u%02u", time.year, time.month, time.day, time.hour, time.minute,
           time.second);
  return text;
}

}  // namespace tolvane
