// Names of entries, in any kind of archive. They separate with "/", but applications and old archives also with "\".
// Any thread.
#pragma once
#include <algorithm>
#include <map>
#include <string>
#include <string_view>

namespace tolvane {

inline std::string withSlashes(std::string name) {
  std::replace(name.begin(), name.end(), '\\', '/');
  return name;
}

inline std::string_view finalPart(std::string_view name) { return name.substr(name.find_last_of("/\\") + 1); }

// As a path from Windows does.
inline bool beginsWithDrive(std::string_view name) {
  return name.size() > 2 && (name[0] | 32) >= 'a' && (name[0] | 32) <= 'z' && name[1] == ':' &&
         (name[2] == '/' || name[2] == '\\');
}

// Whether one of its parts is "..", also where that would stay inside.
inline bool climbs(std::string_view name) {
  return name.find("..") != name.npos && ('/' + withSlashes(std::string(name)) + '/').find("/../") != std::string::npos;
}

// Where files of several folders go into one, those of one name get numbers: a.txt, a_2.txt.
class FlatNames {
 public:
  std::string nameFor(std::string name, std::string_view wholePath);

 private:
  std::map<std::string, std::string> m_paths;  // to which names were given
};

// An archive may hold any bytes. What XML has no place for becomes the replacement character.
std::string asXmlText(std::string_view text);

}  // namespace tolvane
