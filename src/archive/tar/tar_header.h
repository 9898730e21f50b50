// The Tar format: blocks of 512 bytes, in which each entry is a header and then its data. What does not fit into a
// header (a long name, a large size) comes in a record before it, which looks like an entry itself. Plain values.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tolvane {

class LogBase;

constexpr size_t kTarBlockSize = 512;
constexpr size_t kTarWindowSize = 256 << 10;  // how much of an archive is read or written at a time

constexpr uint64_t tarPadding(uint64_t size) { return -size % kTarBlockSize; }

namespace TarType {
constexpr char kOldFile = '\0', kFile = '0', kHardLink = '1', kSymbolicLink = '2', kDirectory = '5', kPipe = '6';
constexpr char kPax = 'x', kPaxGlobal = 'g', kSolarisPax = 'X';
// Of GNU tar. The label names a whole archive, and a continued file is the rest of one from the volume before.
constexpr char kLongName = 'L', kLongLink = 'K', kSparse = 'S', kListedDirectory = 'D', kLabel = 'V', kContinued = 'M';
}  // namespace TarType

// A header as it lies in the archive. Texts that fill their field have no NUL.
struct TarBlock {
  char name[100], mode[8], uid[8], gid[8], size[12], mtime[12], chksum[8], typeflag[1], linkname[100];
  char magic[6], version[2], uname[32], gname[32], devmajor[8], devminor[8], prefix[155], unused[12];

  std::string_view bytes() const { return {reinterpret_cast<const char*>(this), sizeof *this}; }
  bool isZero() const { return bytes().find_first_not_of('\0') == std::string_view::npos; }  // the archive ends here
  bool hasPrefix() const;
  void setMagic(bool gnu);
  bool checksumFits() const;
  void setChecksum();

  std::string toText() const;  // a line for each field, with every byte visible
  void logHeader(LogBase& log) const;

  static void putText(std::span<char> field, std::string_view text);  // the characters that fit
  static void putNumber(std::span<char> field, int64_t value);        // octal where it fits, else base-256
};
static_assert(sizeof(TarBlock) == kTarBlockSize);

// What records say about the entry that follows them. Texts are UTF-8.
struct TarOverrides {
  std::optional<std::string> path, linkname, uname, gname;
  std::optional<std::string> sparsePath;  // the path is then a made-up one
  std::optional<int64_t> size, mtime, atime, uid, gid;
  bool isSparse = false;

  bool parsePax(std::string_view records);  // false for a size that cannot be
};

std::string paxRecord(std::string_view key, std::string_view value);

// From the charset that the names of an archive are in to UTF-8.
class TarCharset {
 public:
  explicit TarCharset(const std::string& name);
  std::string decode(std::string_view bytes) const;  // up to the first NUL

 private:
  uint32_t m_codePage;
};

// A header that was read. Texts are UTF-8, times are seconds since 1970.
struct TarHeader {
  std::string path;  // of prefix and name, or from a record
  std::string name, prefix, linkname, uname, gname, magic, version;
  uint32_t mode = 0, uid = 0, gid = 0;
  int64_t size = 0, mtime = 0;
  std::optional<int64_t> atime;
  char typeflag = TarType::kFile;
  bool isSparse = false;  // the data is not the file's content, but its pieces between the holes

  bool parseHeader(const TarBlock& block, const TarCharset& charset, LogBase& log);
  void apply(const TarOverrides& overrides);

  bool isDirectory() const;
  bool hasNoData() const;  // whatever size it has
  bool isHardLink() const { return typeflag == TarType::kHardLink && size == 0; }
  bool isRecord() const;  // no entry
};

}  // namespace tolvane
