// The names of the machine and the user, and the environment.
#include <pwd.h>
#include <stdlib.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "core/string/string_buffer.h"
#include "platform/system.h"

namespace tolvane {

static std::string readComputerName() {
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0) return "Win32";
  std::string host(name);
  return host.substr(0, host.find('.'));
}

static std::string readUserName() {
  std::vector<char> buffer(16384);
  passwd entry{}, *found = nullptr;
  if (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found) return "";
  return found->pw_name;
}

// The names are read once and live as long as the process.
void getComputerName(StringBuffer& out) {
  static const std::string& name = *new std::string(readComputerName());
  out.clear();
  out.append(name.c_str());
}

void getUserName(StringBuffer& out) {
  static const std::string& name = *new std::string(readUserName());
  out.append(name.c_str());
}

bool getEnvVar(const char* name, StringBuffer& out) {
  if (!name) return false;
  const char* value = getenv(name);
  return !value || out.append(value);
}

}  // namespace tolvane
