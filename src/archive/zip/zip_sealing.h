// The sink for the compressed data of one entry: it encrypts what passes, and puts around it what the encryption needs.
// An object serves one entry, in one thread; all that it is given is lent.
#pragma once
#include <string_view>

#include "archive/zip/zip_records.h"
#include "io/output.h"

namespace tolvane {

class WinZipAes;

class ZipSealingOutput : public _qxOutput {
 public:
  ZipSealingOutput(_qxOutput& next, zip::Protection protection, _qxIoParams& io, LogBase& log)
      : m_next(next), m_protection(protection), m_io(io), m_log(log) {}

  // Makes the header of plain data say that it is encrypted. The extra fields stay the caller's to hand to it.
  static void mark(zip::Protection protection, zip::Header& header, std::string& extra);
  static uint32_t overhead(zip::Protection protection);  // by how many bytes the data grows

  bool begin(std::string_view password, uint32_t crc);  // only the traditional encryption needs the CRC
  bool end();

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return m_next._writeBytes(bytes, n, io, log);
  }

 private:
  bool beginTraditional(std::string_view password, uint32_t crc);
  bool beginAes(std::string_view password);

  _qxOutput& m_next;
  const zip::Protection m_protection;
  _qxIoParams& m_io;
  LogBase& m_log;
  WinZipAes* m_aes = nullptr;  // the transform, where it is that
};

}  // namespace tolvane
