// What stands before and behind the deflate data of a gzip member (RFC 1952). One thread at a time.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "core/call/max_wait.h"

namespace tolvane {

class DataSource;
class LogBase;
class _qxIoParams;
struct InflateReport;

constexpr uint8_t kGzipSignature[] = {0x1F, 0x8B};
constexpr uint32_t kGzipTrailerSize = 8;

// What is empty is left out.
struct GzipHeader {
  std::string filename, comment, extra;
  std::optional<uint32_t> time;  // seconds since 1970
  static uint32_t timeOf(int64_t seconds) {
    return seconds < 0 || seconds > UINT32_MAX ? 0 : uint32_t(seconds);
  }  // 0: none

  bool appendTo(std::string& out, LogBase& log) const;  // false when the extra field is too long
};

// Reads a header from pieces of any size.
class GzipHeaderParser {
 public:
  enum Field : uint8_t { kFixedPart, kExtraLength, kExtra, kFilename, kComment, kCrc, kDone, kNoHeader };
  using Messages = std::array<const char*, kDone>;  // for input that ends within each field
  static constexpr uint32_t kFixedSize = 10;

  size_t feed(const uint8_t* bytes, size_t n);  // how many belong to the header
  // Reads the rest of the header and no byte more. Every error in the log begins with the prefix.
  bool read(DataSource& source, MaxWait maxWait, _qxIoParams& io, const Messages& messages, LogBase& log,
            const char* prefix = "");
  void logFailure(const Messages& messages, LogBase& log, const char* prefix = "") const;

  Field field() const { return m_field; }  // the one that comes next

  GzipHeader header;
  std::optional<uint16_t> storedCrc;

 private:
  size_t wanted() const;
  bool isText() const { return m_field == kFilename || m_field == kComment; }
  void endField();

  Field m_field = kFixedPart;
  uint8_t m_flags = 0;
  uint16_t m_extraLength = 0;
  std::string m_bytes;  // of the field so far
};

constexpr GzipHeaderParser::Messages kCutGzipHeader = {"Failed to get gzip signature", "Failed to get extra length",
                                                       "Failed to get extra data",     "Failed to get filename",
                                                       "Failed to get comment",        "Failed to get CRC"};

// False, with both values in the log, unless the trailer fits what was decoded.
bool checkGzipTrailer(const uint8_t* trailer, const InflateReport& report, LogBase& log);

}  // namespace tolvane
