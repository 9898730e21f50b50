// The core of the code-page conversion: between any two code pages whose text is a row of characters. UTF-7, the
// ISO-2022 family and Mac Arabic are brought into that form by encoding_convert.cpp, which is what callers use.
#pragma once
#include <cstddef>
#include <cstdint>

#include "core/bytes/appender.h"
#include "core/bytes/data_buffer.h"
#include "text/code_pages.h"
#include "text/encoding_convert.h"

namespace tolvane {

class Conversion {
 public:
  enum class Form { utf8, utf16le, utf16be, utf32le, utf32be, table };

  // Output is appended. The result is false when a code page has no table, and when a character could not be encoded.
  // With a table the target is encoded by that one instead of its own.
  static Kept convert(EncodingConvert& settings, uint32_t from, uint32_t to, const uint8_t* data, size_t size,
                      DataBuffer& out, const CodePageTable* targetTable = nullptr) {
    return Conversion(settings, from, to, out).run(data, size, targetTable);
  }

  // Moves p behind a byte-order mark. Returns the code page for the text behind it, which the mark may have changed.
  static uint32_t readByteOrderMark(uint32_t codePage, const uint8_t*& p, const uint8_t* end);

 private:
  Conversion(EncodingConvert& settings, uint32_t from, uint32_t to, DataBuffer& out)
      : m_settings(settings), m_fromPage(from), m_toPage(to), m_from(formOf(from)), m_to(formOf(to)), m_out(out) {}

  static Form formOf(uint32_t codePage);
  Kept run(const uint8_t* p, size_t size, const CodePageTable* targetTable);

  static constexpr size_t kBlock = 8192;  // bytes of UTF-16 between the two halves

  uint8_t* read(const uint8_t*& p, const uint8_t* end, uint8_t* out, const uint8_t* outEnd, int& bad);
  bool decodeInto(const uint8_t* p, const uint8_t* end);
  bool tableToUtf8(const uint8_t* p, const uint8_t* end);
  bool throughBlocks(const uint8_t* p, const uint8_t* end);
  bool write(const uint8_t* units, const uint8_t* end);
  bool writeUnits(const uint8_t* units, const uint8_t* end);  // also into UTF-16 as it is
  bool writeUtf8(const uint8_t* units, const uint8_t* end);
  bool writeUtf16be(const uint8_t* units, const uint8_t* end);
  bool writeUtf32(const uint8_t* units, const uint8_t* end);
  bool writeCodes(const uint8_t* units, const uint8_t* end);

  uint32_t action() const { return m_settings.m_errorAction; }
  // What no table has. Both give how many of the bytes to leave behind, or -1 without memory.
  int readOdd(const uint8_t* p, const uint8_t* end, int bad);
  int undecodable(const uint8_t* p, int bad);
  bool unencodable(const uint8_t* units, int bytes);
  bool writeReplacement(const uint8_t* bytes, size_t size, bool asText);
  bool writeReference(uint32_t c);  // as in HTML and XML

  EncodingConvert& m_settings;
  uint32_t m_fromPage, m_toPage;
  Form m_from, m_to;
  const CodePageTable* m_source = nullptr;
  const CodePageTable* m_target = nullptr;
  Appender<DataBuffer> m_out;
  Kept m_kept = true;
};

}  // namespace tolvane
