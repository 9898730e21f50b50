// Converts text between code pages: every charset conversion of the module goes through EncodingConvert.
//
//   DataBuffer out;
//   EncodingConvert().EncConvert(CodePage::utf8, 1252, text, length, out, log);
//
// Make one on the stack for a conversion. One object serves one thread at a time; any number of them may run at once.
// Output is appended. The result is false when the code pages cannot be converted, and also when a character has no
// form in the target, which it names; the output then still holds everything else.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "core/bytes/kept.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;

// The code pages that the module treats by name. All others stand in tables.
namespace CodePage {
inline constexpr uint32_t utf16le = 1200, utf16be = 1201, utf32le = 12000, utf32be = 12001, ascii = 20127, utf7 = 65000,
                          utf8 = 65001, utf32leAlias = 65005, utf32beAlias = 65006;
}

class EncodingConvert {
 public:
  EncodingConvert() {}  // written out, since EncodingConvert() would else clear the error bytes each time

  // From 0 or to 0: no conversion, the data is appended as it is. So are PDF files, whatever the code pages.
  Kept EncConvert(uint32_t from, uint32_t to, const void* data, size_t size, DataBuffer& out, LogBase& log);

  // From and to the code page of the process. Bytes that are no valid text in a UTF-8 process are read as 1252.
  Kept EncConvertFromAnsi(uint32_t to, const void* data, size_t size, DataBuffer& out, LogBase& log);

  // By charset name. An unknown name means UTF-8; an unknown source is logged.
  Kept convertFromCharset(const char* name, uint32_t to, const void* data, size_t size, DataBuffer& out, LogBase& log);
  Kept convertFromCharset(const StringBuffer& name, uint32_t to, const void* data, size_t size, DataBuffer& out,
                          LogBase& log);
  Kept convertToCharset(uint32_t from, const char* name, const void* data, size_t size, DataBuffer& out, LogBase& log);
  Kept convertToCharset(uint32_t from, const StringBuffer& name, const void* data, size_t size, DataBuffer& out,
                        LogBase& log);

  // The same with the byte-order mark of the target in front, where it has one (UTF-8, UTF-16).
  Kept EncConvertWithPreamble(uint32_t from, uint32_t to, const void* data, size_t size, DataBuffer& out, LogBase& log);
  Kept convertToCharsetWithPreamble(uint32_t from, const char* name, const void* data, size_t size, DataBuffer& out,
                                    LogBase& log);
  Kept convertToCharsetWithPreamble(uint32_t from, const StringBuffer& name, const void* data, size_t size,
                                    DataBuffer& out, LogBase& log);

  // Bytes that cannot be decoded become U+FFFD where the target is Unicode, and characters that it lacks are left out and
  // told. Another choice holds for both:
  //   0 dropped; 1 replaced by the error bytes; 2 written as "&#x", the hexadecimal bytes and ";"; 6 a character is
  //   written in the alternative code page; 7 the source bytes stay; 8 a single byte becomes the character of its value
  void setErrorAction(uint32_t action) { m_errorAction = action; }
  // As browsers do it in forms and pages: "&#8364;". Nothing is lost then.
  void writeReferences() { m_errorAction = kReferences; }
  void setAltToCodePage(uint32_t codePage) { m_altToCodePage = codePage; }
  void setErrorBytes(const void* bytes, int length);  // keeps the first 100

  // Whether a code page has all characters of a text in UTF-8.
  static bool holds(uint32_t codePage, std::string_view utf8);

  // Whether the last conversion met bytes that cannot be decoded or characters that cannot be encoded.
  bool hasUnconvertible() const { return m_unconvertible; }

 private:
  friend class Conversion;
  friend class EncodingStream;
  static bool isPdf(const uint8_t* data, size_t size);
  Kept convertPlain(uint32_t from, uint32_t to, const uint8_t* data, size_t size, DataBuffer& out);

  static constexpr uint32_t kReferences = UINT32_MAX, kUsual = kReferences - 1;

  uint32_t m_errorAction = kUsual;
  uint32_t m_altToCodePage = 0;
  uint32_t m_errorLength = 0;
  uint8_t m_errorBytes[100];  // so many of them are set
  bool m_unconvertible = false;
  bool m_isLaterPiece = false;  // of a longer text: a byte-order mark or "%PDF-1" at the start means nothing
};

}  // namespace tolvane
