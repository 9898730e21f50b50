// Unpacks the body of an HTTP response while it passes, as its Content-Encoding says: gzip, or deflate with or without
// the header of zlib. Bytes that are not packed, whatever the header says, pass as they are. One thread at a time.
#pragma once
#include <string_view>

#include "compress/gzip_stream.h"
#include "io/output.h"

namespace tolvane {

class HttpResponseHeader;

enum class BodyCoding : uint8_t { None, Gzip, Deflate };
BodyCoding bodyCodingOf(const HttpResponseHeader& response);

class BodyUnpacker : public _qxOutput {
 public:
  // A small answer must not fill all of the memory, or of the disk: see mostUnpacked in io/limited_buffer.h.
  BodyUnpacker(BodyCoding coding, _qxOutput& out, uint64_t alwaysAllowed)
      : m_isGzip(coding == BodyCoding::Gzip), m_out(out, alwaysAllowed) {}

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
  // After the last byte; also after a failure, for what has come. False when the packed data broke off.
  bool end(_qxIoParams& io, LogBase& log);

 private:
  enum class Stage : uint8_t { Begin, Packed, AsItIs };
  struct Counted : public _qxOutput {
    Counted(_qxOutput& target, uint64_t allowed) : out(target), alwaysAllowed(allowed) {}
    bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override;
    _qxOutput& out;
    const uint64_t alwaysAllowed;
    uint64_t packed = 0, unpacked = 0;
  };

  bool begin(std::string_view start, bool isAll, LogBase& log);
  bool write(const uint8_t* bytes, size_t n, _qxIoParams& io, LogBase& log);

  const bool m_isGzip;
  Counted m_out;
  Stage m_stage = Stage::Begin;
  DataBuffer m_start;
  GzipDecoder m_gzip;
  TolvaneDeflate m_deflate;
};

}  // namespace tolvane
