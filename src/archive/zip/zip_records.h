// The byte format of Zip archives: the two headers of an entry, their extra fields, the records at the end, times and
// names. Plain values and functions; any thread.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "archive/entry_name.h"
#include "core/bytes/byte_order.h"
#include "text/sys_time.h"

namespace tolvane {
enum ZipEncryption : int32_t { kZipPlain = 0, kZipAes = 4, kZipTraditional = 5 };  // as the application numbers them
}

namespace tolvane::zip {

enum Signature : uint32_t {
  kLocalSignature = 0x04034B50,
  kCentralSignature = 0x02014B50,
  kDescriptorSignature = 0x08074B50,
  kEndSignature = 0x06054B50,
  kEnd64Signature = 0x06064B50,
  kLocatorSignature = 0x07064B50,
};
constexpr uint32_t kLocalSize = 30, kCentralSize = 46, kEndSize = 22, kEnd64Size = 56, kLocatorSize = 20;
// Also what a field holds whose value stands in a ZIP64 record.
constexpr uint32_t kMax16 = 0xFFFF, kMax32 = 0xFFFFFFFF;

enum Flag : uint16_t {
  kEncrypted = 1 << 0,
  kImplodeLargeDictionary = 1 << 1,
  kImplodeLiteralTree = 1 << 2,
  kHasDescriptor = 1 << 3,  // CRC and sizes follow the data
  kStrongEncryption = 1 << 6,
  kUtf8 = 1 << 11,
};

enum Method : uint16_t {
  kStored = 0,
  kShrunk = 1,
  kImploded = 6,
  kDeflated = 8,
  kDeflated64 = 9,
  kBzip2 = 12,
  kLzma = 14,
  kPpmd = 98,
  kAesMarker = 99,  // the real method stands in the AES field
};

enum Version : uint16_t {
  kVersionDirectory = 10,
  kVersionDeflate = 20,
  kVersionZip64 = 45,
  kVersionBzip2 = 46,
  kVersionLzma = 63,
};

enum FieldId : uint16_t {
  kZip64Field = 0x0001,
  kNtfsTimesField = 0x000A,
  kTimeField = 0x5455,
  kOldTimeField = 0x5855,
  kUnicodePathField = 0x7075,
  kAesField = 0x9901,
};

// Takes numbers from the front of bytes that the caller has measured.
class FieldReader {
 public:
  explicit FieldReader(const void* bytes) : m_next(static_cast<const char*>(bytes)) {}
  uint16_t u16() { return readUint16(true, text(2).data()); }
  uint32_t u32() { return readUint32(true, text(4).data()); }
  uint64_t u64() { return readUint64(true, text(8).data()); }
  std::string_view text(size_t n) {
    m_next += n;
    return {m_next - n, n};
  }

 private:
  const char* m_next;
};

// What local clocks showed, in steps of two seconds, from 1980 to 2107.
struct DosTime {
  uint16_t time = 0, date = 0;

  static DosTime fromUnixTime(int64_t seconds);  // the nearest one for what lies outside
  TolvaneSysTime toSysTime() const;              // no date at all is the first of 1980
  int64_t toUnixTime() const { return toSysTime().toUnixTime64(); }
};

struct Protection {
  int32_t encryption = kZipPlain;
  int32_t keyBits = 0;  // of AES
};

// Access rights and the like, as the system writes them that an entry comes from.
struct FileAttributes {
  static constexpr uint8_t kUnix = 3;
  uint32_t bits = 0;
  uint8_t system = 0;

  bool isLink() const { return system == kUnix && bits >> 28 == 0xA; }
};

struct AesField {
  static constexpr uint16_t kWithoutCrc = 2;
  uint16_t vendorVersion = kWithoutCrc;
  int32_t keyBits = 128;
  uint16_t method = kStored;
};

// An entry as its local header or its central record describes it. The texts lie elsewhere.
struct Header {
  uint16_t versionNeeded = 0, flags = 0, method = kStored;
  DosTime modified;
  uint32_t crc = 0;
  uint64_t compressedSize = 0, size = 0;
  std::string_view name, extra;
  // The central record alone has these.
  uint16_t versionMadeBy = 0, internalAttributes = 0;
  uint32_t externalAttributes = 0;
  uint64_t localOffset = 0;
  std::string_view comment;

  std::optional<AesField> aes() const;
  uint16_t actualMethod() const;
  bool isEncrypted() const { return (flags & kEncrypted) || method == kAesMarker; }
  bool hasZipCrypto() const { return (flags & (kEncrypted | kStrongEncryption)) == kEncrypted && method != kAesMarker; }
  Protection protection() const;
  FileAttributes attributes() const { return {externalAttributes, uint8_t(versionMadeBy >> 8)}; }
  bool isDirectory() const;
  // In UTF-8. The code page is that of names which do not say what they are.
  std::string decodedName(int32_t codePage) const;
  std::string decodedComment(int32_t codePage) const;
};

// The comment of the whole archive, in UTF-8: nothing tells its code page.
std::string decodedArchiveComment(std::string_view comment, int32_t codePage);

// The length of a whole header, from its fixed part; then the header, from that many bytes.
uint32_t localLength(const uint8_t* fixedPart);
uint32_t centralLength(const uint8_t* fixedPart);
Header parseLocal(const uint8_t* bytes);  // sizes that stand in a ZIP64 field are 0
Header parseCentral(const uint8_t* bytes);

// These add the ZIP64 field themselves. False when a text is too long for its 16 bits.
bool appendLocal(const Header& header, bool zip64, std::string& out);
bool appendCentral(const Header& header, std::string& out);
void appendDescriptor(const Header& header, bool zip64, std::string& out);

std::optional<std::string_view> findField(std::string_view extra, FieldId id);  // its data
void removeField(std::string& extra, FieldId id);
std::optional<int64_t> findUtcTime(std::string_view extra);  // of the last change, in seconds since 1970
void appendUtcTime(int64_t time, std::string& extra);        // nothing for times that the field cannot hold
void appendAesField(const AesField& field, std::string& extra);
// What a name in UTF-8 needs so that every reader takes it as such: its field is appended, its flags are returned.
uint16_t markName(std::string_view name, std::string& extra);

// What the records at the end of an archive say.
struct EndRecords {
  uint64_t count = 0, directorySize = 0, directoryOffset = 0;
  std::string comment;
  bool zip64 = false;
  bool countIn64 = false, sizeIn64 = false, offsetIn64 = false;  // the plain record leaves it to the ZIP64 one
  uint16_t version = kVersionZip64;
  std::string extensibleData;  // behind the ZIP64 record
};
void appendEndRecords(const EndRecords& end, std::string& out);  // for the place right behind the directory

}  // namespace tolvane::zip
