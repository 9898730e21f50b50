// The public class Charset: converts bytes, strings, files and pages between character sets, decodes the entities of
// HTML, and checks that bytes are what a charset allows.
#pragma once
#include "core/string/xstring.h"
#include "io/cls_file_helpers.h"
#include "text/encoding_convert.h"

namespace tolvane {

/// Converts bytes, texts, files and pages from `FromCharset` to `ToCharset`.
class ClsCharset : public ClsFileHelpers {
 public:
  static ClsCharset* createNew() { return new ClsCharset; }

  /// The charset of what is converted, `utf-8` at first. An unknown name changes nothing.
  void get_FromCharset(XString& out);
  void put_FromCharset(const XString& name);
  /// The charset to convert to, `utf-8` at first. An unknown name changes nothing.
  void get_ToCharset(XString& out);
  void put_ToCharset(const XString& name);
  /// The charset for characters that `ToCharset` lacks, with `ErrorAction` 6.
  void get_AltToCharset(XString& out);
  void put_AltToCharset(const XString& name);
  /// What becomes of a character that the target lacks: 0 dropped, 1 replaced by the error bytes, 2 written as a
  /// reference, 6 written in `AltToCharset`, 7 its source bytes stay. 8: a byte that means nothing in the source is read
  /// as `iso-8859-1`.
  int32_t get_ErrorAction() { return m_errorAction; }
  void put_ErrorAction(int32_t action) { m_errorAction = action; }
  /// What stands for characters that the target lacks, with `ErrorAction` 1.
  void SetErrorBytes(const DataBuffer& bytes);
  /// What stands for characters that the target lacks, from a text.
  void SetErrorString(const XString& text, const XString& charset);

  /// Keeps a copy of what is converted, to look for faults.
  bool get_SaveLast() { return m_saveLast; }
  void put_SaveLast(bool save) { m_saveLast = save; }
  /// What was converted last, in hex: see `SaveLast`.
  void get_LastInputAsHex(XString& out) { showAsHex(m_lastInput, out); }
  /// What came of it, in hex: see `SaveLast`.
  void get_LastOutputAsHex(XString& out) { showAsHex(m_lastOutput, out); }
  /// What was converted last, in quoted-printable: see `SaveLast`.
  void get_LastInputAsQP(XString& out) { showAsQuotedPrintable(m_lastInput, out); }
  /// What came of it, in quoted-printable: see `SaveLast`.
  void get_LastOutputAsQP(XString& out) { showAsQuotedPrintable(m_lastOutput, out); }

  /// Converts bytes. A character that the target lacks is a failure; the result has the rest. Bytes that mean nothing in
  /// `FromCharset` fail nothing, and become U+FFFD if the target has it: `VerifyData` finds them.
  bool ConvertData(const DataBuffer& bytes, DataBuffer& out);
  /// The bytes of a text in `ToCharset`.
  bool ConvertFromUnicode(const XString& text, DataBuffer& out);
  /// Converts bytes in UTF-16 to `ToCharset`.
  bool ConvertFromUtf16(const DataBuffer& bytes, DataBuffer& out);
  /// The text that bytes in `FromCharset` mean.
  bool ConvertToUnicode(const DataBuffer& bytes, XString& out);
  /// Converts bytes in `FromCharset` to UTF-16.
  bool ConvertToUtf16(const DataBuffer& bytes, DataBuffer& out);
  /// Converts a file, with a byte-order mark where the target has one. A character that the target lacks is a failure,
  /// unless `ErrorAction` says what becomes of it; the rest is written.
  bool ConvertFile(const XString& inPath, const XString& outPath);
  /// The same as `ConvertFile`, without a byte-order mark.
  bool ConvertFileNoPreamble(const XString& inPath, const XString& outPath);
  /// Whether bytes are what a charset allows.
  bool VerifyData(const XString& charset, const DataBuffer& bytes);
  /// Whether a file has only what a charset allows.
  bool VerifyFile(const XString& charset, const XString& path);

  /// Converts an HTML page, which says itself what charset it has.
  bool ConvertHtml(const DataBuffer& html, DataBuffer& out);
  /// Converts an HTML file, which says itself what charset it has.
  bool ConvertHtmlFile(const XString& inPath, const XString& outPath);
  /// The charset that an HTML page names.
  bool GetHtmlCharset(const DataBuffer& html, XString& out);
  /// The charset that an HTML file names.
  bool GetHtmlFileCharset(const XString& path, XString& out);
  /// A text with its HTML entities decoded.
  bool HtmlDecodeToStr(const XString& text, XString& out);
  /// Decodes the HTML entities in bytes.
  bool HtmlEntityDecode(const DataBuffer& html, DataBuffer& out);
  /// Decodes the HTML entities in a file.
  bool HtmlEntityDecodeFile(const XString& inPath, const XString& outPath);
  /// A text with references such as `&#233;` for all characters that are not ASCII.
  bool EntityEncodeDec(const XString& text, XString& out);
  /// A text with references such as `&#xe9;` for all characters that are not ASCII.
  bool EntityEncodeHex(const XString& text, XString& out);

  /// The number of a charset; 0: it is unknown.
  int32_t CharsetToCodePage(const XString& name);
  /// The name of a charset by its number.
  bool CodePageToCharset(int32_t codePage, XString& out);
  /// A text in small letters.
  bool LowerCase(const XString& text, XString& out);
  /// A text in capitals.
  bool UpperCase(const XString& text, XString& out);
  /// Decodes a percent-encoded text.
  bool UrlDecodeStr(const XString& text, XString& out);

 private:
  struct Choice {
    void set(const XString& charset);
    StringBuffer name{"utf-8"};  // as the script wrote it
    uint32_t codePage = CodePage::utf8;
  };

  EncodingConvert newConverter() const;
  // These keep their input and output where that is asked for.
  bool convert(uint32_t from, uint32_t to, std::string_view bytes, DataBuffer& out, LogBase& log);
  bool convertToUtf16(std::string_view bytes, DataBuffer& out, LogBase& log);
  bool convertPage(const DataBuffer& html, StringBuffer& charset, DataBuffer& out, LogBase& log);

  bool decodeEntities(const DataBuffer& utf8, DataBuffer& out, LogBase& log);
  bool convertFile(const XString& inPath, const XString& outPath, bool withMark, LogBase& log);
  bool isAsWished(bool isWhole) const;
  bool mustStay(const XString& inPath, const XString& outPath) const;
  bool streamFile(const XString& inPath, const XString& outPath, std::string_view mark, LogBase& log) const;
  bool canReplace(const XString& inPath, const XString& outPath, uint32_t from, const DataBuffer& bytes,
                  LogBase& log) const;
  bool verify(uint32_t codePage, const DataBuffer& bytes, LogBase& log) const;
  bool canConvert(uint32_t from, LogBase& log) const;
  void logLoss(LogBase& log) const;

  // Plain ASCII that came as UTF-16 although bytes were announced is narrowed into `narrowed`.
  static const DataBuffer& narrowWideAscii(const DataBuffer& bytes, DataBuffer& narrowed);
  bool isFromByteCharset() const;
  std::string_view byteOrderMark() const;
  static bool saveFile(const XString& path, std::string_view mark, const DataBuffer& bytes, LogBase& log);

  void keep(DataBuffer& last, std::string_view bytes);
  void showAsHex(const DataBuffer& bytes, XString& out);
  void showAsQuotedPrintable(const DataBuffer& bytes, XString& out);

  Choice m_from, m_to;
  uint32_t m_altToCodePage = 0;
  std::atomic<int32_t> m_errorAction = 0;
  DataBuffer m_errorBytes;
  std::atomic<bool> m_saveLast = false;
  DataBuffer m_lastInput, m_lastOutput;
};

}  // namespace tolvane
