// The encodings that turn bytes into text and back: base64, base32, base58, base43 and quoted-printable, the encoded
// words of mail headers, and the percent-encodings of URLs. Encoders append one line unless they say otherwise, and
// write nothing for no bytes. Malformed text never fails unless a function says so. False: memory ran out.
//
// Most functions are static. An object holds the settings of those that have any, for one thread at a time.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;
class StringBuffer;
class _qxIoParams;
class _qxOutput;

class ContentCoding {
 public:
  void setLineLength(uint32_t n) { m_lineLength = n > 10 ? n : 10; }  // base64 and quoted-printable; 76 at first
  void setEncodeCommas(bool on) { m_encodeCommas = on; }              // in Q words

  // Base64. The first one writes lines that end in CR LF, the last one too; a full last line is followed by an empty
  // one. PEM text must not have that.
  bool encodeBase64(const void* p, size_t n, StringBuffer& out) const;
  static bool encodePemLines(const void* p, size_t n, StringBuffer& out);  // 64 characters each, no empty one
  bool encodeBase64ToOutput(const void* p, size_t n, _qxOutput& out, _qxIoParams& io, LogBase& log) const;
  static bool encodeBase64NoCrlf(const void* p, size_t n, StringBuffer& out);
  static bool encodeBase64Url(const void* p, size_t n, StringBuffer& out);  // "-" and "_", with padding
  static bool encodeBase64WithAlphabet(const void* p, size_t n, const char* alphabet, StringBuffer& out);

  // Reads up to the first "=" and passes over what is no base64. Ask isBase64Text first where that matters.
  static bool decodeBase64(const char* text, size_t n, DataBuffer& out);  // replaces what out holds
  static bool isBase64Text(const void* p, size_t n);                      // digits, "=" and white space only
  static bool isUtf16LeBase64Text(const void* p, size_t n);

  static bool encodeBase32(const void* p, size_t n, StringBuffer& out);
  static bool decodeBase32(const char* text, size_t n,
                           DataBuffer& out);  // without white space; it may lack its padding
  static bool encodeBase58(const void* p, size_t n, StringBuffer& out, LogBase& log);
  static bool decodeBase58(const char* text, DataBuffer& out, LogBase& log);  // false for text that is no base58
  static bool encodeEda(const void* p, size_t n, StringBuffer& out);          // base43: three characters for two bytes
  static bool decodeEda(const char* text, size_t n, DataBuffer& out);

  bool encodeQuotedPrintable(const void* p, size_t n, StringBuffer& out) const;
  bool encodeQuotedPrintableToOutput(const void* p, size_t n, _qxOutput& out, _qxIoParams& io, LogBase& log) const;
  bool decodeQuotedPrintable(const void* p, size_t n, DataBuffer& out) const;  // false for no text

  // Encoded words of mail headers, =?charset?B?...?=. The folded ones cut long texts into several words on lines of
  // their own, and leave alone what needs no encoding.
  static bool encodeBEncodedWord(const void* p, size_t n, const char* charset, StringBuffer& out);
  bool encodeQEncodedWords(const void* p, size_t n, const char* charset, StringBuffer& out) const;
  bool encodeBEncodedWordsFolded(const void* p, size_t n, bool fold, int32_t codePage, const char* charset,
                                 StringBuffer& out, LogBase& log) const;
  bool encodeQEncodedWordsFolded(const void* p, size_t n, bool fold, int32_t codePage, const char* charset,
                                 StringBuffer& out) const;
  static bool QB_DecodeToUtf8(StringBuffer& text, LogBase& log);                 // in place; always true
  static bool decodeEncodedWordsRaw(const StringBuffer& text, DataBuffer& out);  // bytes stay in their charsets
  // A parameter value such as utf-8'en'a%20b; charset is empty when the value names none.
  static bool decodeStarEncoded(const StringBuffer& value, const char* defaultCharset, StringBuffer& out,
                                StringBuffer& charset, LogBase& log);

  // Percent-encodings. All keep letters and digits, and beside them:
  static bool urlEncode(const void* p, size_t n, StringBuffer& out);                        // , - . _ ~
  static bool percentEncodeRfc3986(const void* p, size_t n, StringBuffer& out);             // - . _ ~
  static bool urlEncodeRfc1738(const void* p, size_t n, StringBuffer& out);                 // ! $ ' ( ) * + , - . _
  static bool urlEncodeRfc2396(const void* p, size_t n, StringBuffer& out);                 // ! ' ( ) * - . _ ~
  static bool percentEncode(StringBuffer& text, const char* keptSigns, bool plusForSpace);  // in place
  static bool urlEncodeSb(StringBuffer& text);                                              // in place
  static bool urlDecodeToDb(const char* text, DataBuffer& out);
  static bool urlDecodeSb(StringBuffer& text);  // in place

 private:
  uint32_t m_lineLength = 76;
  bool m_encodeCommas = false;
};

}  // namespace tolvane
