// Gzip data (RFC 1952) in pieces of any size: begin, any number of more, end. One thread at a time.
#pragma once
#include "compress/deflate.h"
#include "compress/gzip_format.h"
#include "core/bytes/checksum.h"

namespace tolvane {

// Writes one member without name or time. Output is appended.
class GzipEncoder {
 public:
  bool begin(DataBuffer& out, LogBase& log);
  bool more(const uint8_t* bytes, size_t n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
  bool end(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);

 private:
  TolvaneDeflate m_deflate;
  ZipCRC m_crc;
  uint64_t m_length = 0;
};

// Reads any number of members and checks their trailers. Other bytes between and behind them are passed over. What
// can be decoded is handed over also when the call fails.
class GzipDecoder {
 public:
  struct Options {
    bool search = false;      // other bytes may come first, and the decoder stops at data of Unix compress
    bool headerOnly = false;  // it stops behind the first header
  };

  void begin(Options options);
  bool more(const uint8_t* bytes, size_t n, _qxOutput& out, _qxIoParams& io, LogBase& log);
  // Instead of more, for input that is there as a whole: it is decoded straight onto the end of the buffer.
  bool all(const uint8_t* bytes, size_t n, DataBuffer& out, _qxIoParams& io, LogBase& log);
  bool end(LogBase& log);  // whether the data was whole; HTTP and the like may do without asking

  bool hasStopped() const { return m_stage >= Stage::CompressData; }
  bool foundCompressData() const { return m_stage == Stage::CompressData; }
  size_t unread() const { return m_unread; }                            // of the last piece, when it has stopped
  const std::optional<GzipHeader>& header() const { return m_header; }  // the last one

 private:
  enum class Stage : uint8_t { Search, Header, Data, Trailer, CompressData, Examined, Failed };
  using Bytes = std::span<const uint8_t>;

  template <class Inflate>
  bool advance(Bytes bytes, LogBase& log, Inflate inflate);
  // Each gives the number of bytes that it has used.
  size_t search(Bytes bytes, LogBase& log);
  size_t readHeader(Bytes bytes, LogBase& log);
  size_t readTrailer(Bytes bytes, LogBase& log);
  void enter(Stage stage);

  Options m_options;
  Stage m_stage = Stage::Failed;
  uint64_t m_stageBytes = 0;
  size_t m_unread = 0;
  uint8_t m_previous = 0;
  uint8_t m_start[4];  // of what is searched
  bool m_missedMember = false;
  bool m_inDoubt = false;  // whether a member has begun: among other bytes behind one, some may look like a signature
  uint8_t m_trailer[kGzipTrailerSize];
  GzipHeaderParser m_parser;
  std::optional<GzipHeader> m_header;
  InflateState m_inflater;
};

}  // namespace tolvane
