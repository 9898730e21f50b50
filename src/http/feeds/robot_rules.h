// What a robots.txt allows one program (RFC 9309). One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class RobotRules {
 public:
  // The program is known by its name in front of the first "/" or blank. One object serves one page: it compares as
  // much as a page with thousands of links needs, and from then on allows nothing.
  RobotRules(std::string_view robotsText, std::string_view userAgent);
  bool allows(std::string_view pathWithQuery);

 private:
  struct Rule {
    std::string pattern;  // "*" stands for anything, "$" at the end for the end
    bool isAllowed;
  };
  bool covers(std::string_view pattern, std::string_view path);

  std::vector<Rule> m_rules;
  int64_t m_stepsLeft = 500000000;  // about a second: a site could keep us busy for hours
};

}  // namespace tolvane
