#include "http/feeds/robot_rules.h"

#include <algorithm>

#include "core/string/cstring.h"
#include "core/string/text_view.h"
#include "http/message/header_line.h"

namespace tolvane {

using std::string_view;

// A path and a pattern can be written in several ways, with escapes and without.
static std::string inOneForm(string_view text) {
  const std::string escaped = requestLineText(text);
  std::string form;
  for (size_t i = 0; i < escaped.size(); ++i) {
    if (!isEscape(escaped, i)) {
      form += escaped[i];
      continue;
    }
    const char c = char(hexDigitValue(escaped[i + 1]) * 16 + hexDigitValue(escaped[i + 2]));
    if (isAsciiAlnum(c) || string_view("-._~").find(c) != string_view::npos) {
      form += c;
    } else {
      appendEscaped(c, form);
    }
    i += 2;
  }
  return form;
}

// A group begins with one or more names. The rules of all groups with our own name count, or else those for "*".
RobotRules::RobotRules(string_view text, string_view userAgent) {
  const string_view name = userAgent.substr(0, userAgent.find_first_of("/ "));
  std::vector<Rule> forAll;
  bool isOurs = false, isForAll = false, isNamed = false, hasOurs = false;
  while (!text.empty()) {
    string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    line = trimmedView(line.substr(0, line.find('#')));
    const size_t colon = line.find(':');
    if (colon == line.npos) continue;
    const string_view key = trimmedView(line.substr(0, colon)), value = trimmedView(line.substr(colon + 1));
    if (sameNoCase(key, "user-agent")) {
      if (!isNamed) isOurs = isForAll = false;
      isNamed = true;
      isForAll = isForAll || value == "*";
      isOurs = isOurs || (!name.empty() && sameNoCase(value.substr(0, value.find('/')), name)) ||
               sameNoCase(value, userAgent);
      hasOurs = hasOurs || isOurs;
      continue;
    }
    const bool isAllowed = sameNoCase(key, "allow");
    if (!isAllowed && !sameNoCase(key, "disallow")) continue;
    isNamed = false;
    if (value.empty()) continue;
    if (isOurs) m_rules.push_back({inOneForm(value), isAllowed});
    if (isForAll) forAll.push_back({inOneForm(value), isAllowed});
  }
  if (!hasOurs) m_rules = std::move(forAll);
}

// Goes back to the last "*" only, so that no pattern takes long.
bool RobotRules::covers(string_view pattern, string_view path) {
  const bool isWhole = pattern.ends_with('$');
  if (isWhole) pattern.remove_suffix(1);
  size_t p = 0, at = 0, star = pattern.npos, from = 0;
  while (p < pattern.size() || (isWhole && at < path.size())) {
    if (--m_stepsLeft < 0) return false;
    if (p < pattern.size() && pattern[p] == '*') {
      star = p++;
      from = at;
    } else if (p < pattern.size() && at < path.size() && pattern[p] == path[at]) {
      ++p;
      ++at;
    } else if (star != pattern.npos && from < path.size()) {
      p = star + 1;
      at = ++from;
    } else {
      return false;
    }
  }
  return true;
}

// The longest pattern decides, and of two as long the one that allows.
bool RobotRules::allows(string_view pathWithQuery) {
  const std::string path = inOneForm(pathWithQuery);
  const Rule* decisive = nullptr;
  for (const Rule& rule : m_rules) {
    const bool isCovered = covers(rule.pattern, path);
    if (m_stepsLeft < 0) return false;
    if (!isCovered) continue;
    if (!decisive || rule.pattern.size() > decisive->pattern.size() ||
        (rule.pattern.size() == decisive->pattern.size() && rule.isAllowed))
      decisive = &rule;
  }
  return !decisive || decisive->isAllowed;
}

}  // namespace tolvane
