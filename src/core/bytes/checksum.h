// CRC-32 (zip, gzip, PNG) and Adler-32 (zlib). The functions may be called from any thread; a ZipCRC belongs to one.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class LogBase;
class ProgressMonitor;
class XString;

// Feeds bytes into the bare CRC register: no inversion before or after. Every length is allowed, also above 4 GB.
uint32_t crc32Register(uint32_t crc, const uint8_t* data, size_t length);

// Continues an Adler-32 that began as 1. Null data starts anew: 1.
uint32_t adler32(uint32_t adler, const uint8_t* data, size_t length);

// The CRC-32 of a stream: beginStream, any number of moreData, endStream.
class ZipCRC {
 public:
  void beginStream() { crcValue = 0xFFFFFFFF; }
  void moreData(const uint8_t* data, size_t length);
  uint32_t endStream() const { return ~crcValue; }  // the stream can go on afterwards

  // The CRC-32 of these bytes alone.
  static uint32_t getCRC(const uint8_t* data, size_t length);
  // That of a file; 0 when it can't be read, and the log says why. Defined in io/file_crc.cpp.
  static uint32_t fileCRC(const XString& path, ProgressMonitor* monitor, LogBase& log);

  uint32_t crcValue = 0xFFFFFFFF;
};

}  // namespace tolvane
