// What a robots.txt allows one program (RFC 9309). One thread at a time may use an object.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class RobotRules {
 public:
  // The program is known by its name in front of the first "/" or blank.
  RobotRules(std::string_view robotsText, std::string_view userAgent);
  bool allows(std::string_view pathWithQuery) const;

 private:
  struct Rule {
    std::string pattern;  // "*" stands for anything, "$" at the end for the end
    bool isAllowed;
  };
  std::vector<Rule> m_rules;
};

}  // namespace tolvane
