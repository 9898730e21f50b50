// What an FTP server says in text: replies to commands, and directory listings in the many forms that servers use.
// Plain values; any thread may parse.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

struct FtpReply {
  int code = 0;      // 0: there is none yet
  std::string text;  // all lines, codes included, joined by CR LF

  bool isProvisional() const { return code / 100 == 1; }
  bool ok() const { return code / 100 == 2; }
  bool asksForMore() const { return code / 100 == 3; }
  std::string_view message() const;  // the first line, behind the code

  enum class State : uint8_t { Unfinished, Whole, Malformed };
  State addLine(std::string_view line);  // without its line end
};

// Servers take "~" for somebody's home.
inline std::string ftpNameInCommand(std::string_view name) {
  return (name.starts_with('~') ? "./" : "") + std::string(name);
}

struct FtpEntry {
  enum Kind : uint8_t { Open, File, Directory, Link, Special };  // Open: the listing doesn't tell
  static constexpr int64_t kNoTime = INT64_MIN;

  std::string name;   // UTF-8
  std::string bytes;  // as the server wrote it, where that is something else
  Kind kind = Open;
  enum Target : uint8_t { Unknown, ToFile, ToDirectory } target = Unknown;  // of a link, once somebody has asked
  int64_t size = -1;                                                        // -1: not told
  int64_t created = kNoTime, accessed = kNoTime, modified = kNoTime;        // seconds since 1970, UTC
  std::string owner, group;
  std::string permissions;          // as listed
  const char* permissionType = "";  // "unix", "netware", "vms", "mlst"

  std::string_view sent() const { return bytes.empty() ? name : bytes; }  // as the server has it
  std::string inCommand() const { return ftpNameInCommand(sent()); }
  // Whether the name means one entry of its directory, and nothing else: for commands, and for local files.
  bool isSafeInCommands() const;
  bool isSafeLocally() const;
};

enum class FtpListForm : uint8_t { List, Facts, Names };  // as LIST, MLSD and NLST answer

struct FtpListing {
  std::vector<FtpEntry> entries;
  bool ignoresCase = false;  // it came in the form of a system whose names have no case
  bool exactTimes = false;   // to the second, and surely in UTC
  bool isCut = false;        // the server has more entries than it lists
  std::string unknownLine;   // the first that has a time of day, as entries do, in a form that nobody knows

  // Appends. What is no entry is passed over. The code page is that of the names; UTF-8 also takes windows-1252.
  // A time without a year lies at most one day after `now`.
  void parse(std::string_view text, FtpListForm form, uint32_t codePage, int64_t now);
  // "*" is any run, "?" one character; "*.*" and an empty pattern fit all.
  bool matches(const FtpEntry& entry, std::string_view pattern) const;
};

// YYYYMMDDhhmmss and perhaps a fraction, as MDTM and MLSD write it. FtpEntry::kNoTime for anything else.
int64_t parseFtpTime(std::string_view digits);
std::string formatFtpTime(int64_t seconds);

// The port in the answer to EPSV; 0 when there is none.
uint32_t parseExtendedPassive(std::string_view message);
// Address and port in the answer to PASV.
bool parsePassive(std::string_view message, std::string& address, uint32_t& port);
// The number of bytes that a server announces before it sends them, "(1234 bytes)"; -1 when it doesn't.
int64_t parseAnnouncedSize(std::string_view message);
// The path in the answer to PWD.
bool parseQuotedPath(std::string_view message, std::string& path);

}  // namespace tolvane
