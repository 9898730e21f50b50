/*
 * Builds a Debian package in memory and writes it to disk in one go. After the ar signature come
 * the members `debian-binary`, control and data, in this order. The first step that fails ends the
 * chain, so the target isn't touched before both archives have been read and appended.
 */
#include "archive/tar/deb.h"

#include <cinttypes>
#include <cstdio>

#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

static bool appendMember(DataBuffer& package, const std::string& name, int64_t time, std::string_view data,
                         LogBase& log) {
  char header[80];  // name, time, owner, group, mode, size
  std::snprintf(header, sizeof header, "%-16.16s%-12" PRId64 "0     0     100644  %-10zu`\n", name.c_str(), time,
                data.size());
  // Members start at even offsets: 5 bytes of data get a line feed as a sixth, which the size in
  // the header doesn't count.
  return (package.appendStr(header) && package.append(data) && (data.size() % 2 == 0 || package.appendChar('\n'))) ||
         refuse("The package is too large.", log);
}

bool writeDebianPackage(const XString& controlPath, const XString& dataPath, const XString& packagePath, LogBase& log) {
  const int64_t now = currentUnixTime();
  DataBuffer package;
  const auto appendArchive = [&](const std::string& name, const XString& path) {
    DataBuffer archive;
    return archive.loadFileUtf8(path.getUtf8(), &log) &&
           appendMember(package, name + (path.view().ends_with(".xz") ? ".xz" : ".gz"), now, archive.view(), log);
  };
  return package.appendStr("!<arch>\n") && appendMember(package, "debian-binary", now, "2.0\n", log) &&
         appendArchive("control.tar", controlPath) && appendArchive("data.tar", dataPath) &&
         FileSys::writeFileDb(packagePath.getUtf8(), package, &log);
}

}  // namespace tolvane
