// The public class Charset: converts bytes, strings, files and pages between character sets, decodes the entities of
// HTML, and checks that bytes are what a charset allows.
#pragma once
#include "core/string/xstring.h"
#include "io/cls_file_helpers.h"
#include "text/encoding_convert.h"

namespace tolvane {

class ClsCharset : public ClsFileHelpers {
 public:
  static ClsCharset* createNew() { return new ClsCharset; }

  // A name that is no charset changes nothing.
  void get_FromCharset(XString& out);
  void put_FromCharset(const XString& name);
  void get_ToCharset(XString& out);
  void put_ToCharset(const XString& name);
  void get_AltToCharset(XString& out);
  void put_AltToCharset(const XString& name);
  // What becomes of a character that the target lacks: 0 dropped, 1 replaced by the error bytes, 2 its bytes
  // written as "&#xC3A9;", 6 written in AltToCharset, 7 its source bytes stay.
  int32_t get_ErrorAction() { return m_errorAction; }
  void put_ErrorAction(int32_t action) { m_errorAction = action; }
  void SetErrorBytes(const DataBuffer& bytes);
  void SetErrorString(const XString& text, const XString& charset);

  bool get_SaveLast() { return m_saveLast; }  // keeps what the four properties below show
  void put_SaveLast(bool save) { m_saveLast = save; }
  void get_LastInputAsHex(XString& out) { showAsHex(m_lastInput, out); }
  void get_LastOutputAsHex(XString& out) { showAsHex(m_lastOutput, out); }
  void get_LastInputAsQP(XString& out) { showAsQuotedPrintable(m_lastInput, out); }
  void get_LastOutputAsQP(XString& out) { showAsQuotedPrintable(m_lastOutput, out); }

  // False when a character has no form in the target; the output holds the rest.
  bool ConvertData(const DataBuffer& bytes, DataBuffer& out);
  bool ConvertFromUnicode(const XString& text, DataBuffer& out);
  bool ConvertFromUtf16(const DataBuffer& bytes, DataBuffer& out);
  bool ConvertToUnicode(const DataBuffer& bytes, XString& out);
  bool ConvertToUtf16(const DataBuffer& bytes, DataBuffer& out);
  bool ConvertFile(const XString& inPath, const XString& outPath);  // with a byte-order mark, where the target has one
  bool ConvertFileNoPreamble(const XString& inPath, const XString& outPath);
  bool VerifyData(const XString& charset, const DataBuffer& bytes);
  bool VerifyFile(const XString& charset, const XString& path);

  bool ConvertHtml(const DataBuffer& html, DataBuffer& out);
  bool ConvertHtmlFile(const XString& inPath, const XString& outPath);
  bool GetHtmlCharset(const DataBuffer& html, XString& out);
  bool GetHtmlFileCharset(const XString& path, XString& out);
  bool HtmlDecodeToStr(const XString& text, XString& out);
  bool HtmlEntityDecode(const DataBuffer& html, DataBuffer& out);
  bool HtmlEntityDecodeFile(const XString& inPath, const XString& outPath);
  bool EntityEncodeDec(const XString& text, XString& out);
  bool EntityEncodeHex(const XString& text, XString& out);

  int32_t CharsetToCodePage(const XString& name);
  bool CodePageToCharset(int32_t codePage, XString& out);
  bool LowerCase(const XString& text, XString& out);
  bool UpperCase(const XString& text, XString& out);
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
  bool convertPage(const DataBuffer& html, DataBuffer& out, LogBase& log);

  bool decodeEntities(const DataBuffer& utf8, DataBuffer& out, LogBase& log);
  bool convertFile(const XString& inPath, const XString& outPath, bool withMark, LogBase& log);
  bool streamFile(const XString& inPath, const XString& outPath, std::string_view mark, LogBase& log) const;
  bool verify(const XString& charset, const DataBuffer& bytes, LogBase& log) const;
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
