// The public class HtmlToXml: holds one page and the parser's options, and gives the page as well-formed XML.
#pragma once
#include "core/string/xstring.h"
#include "docs/html/html_parse.h"
#include "io/cls_file_helpers.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;

/// Makes well-formed XML of any HTML, so that `Xml` can read it. Texts stand in elements of their own, named `text`.
class ClsHtmlToXml : public ClsFileHelpers {
 public:
  static ClsHtmlToXml* createNew() { return new ClsHtmlToXml; }

  /// Leaves out tags that HTML does not know.
  bool get_DropCustomTags();
  void put_DropCustomTags(bool drop);
  /// The HTML to convert.
  void get_Html(XString& out);
  void put_Html(const XString& html);
  /// What `&nbsp;` becomes: 0 a space, 1 the character itself, 2 nothing.
  int32_t get_Nbsp();
  void put_Nbsp(int32_t handling);
  /// The charset that the XML names; empty: that of the page, or `utf-8`.
  void get_XmlCharset(XString& out);
  void put_XmlCharset(const XString& charset);

  /// Leaves out a tag, such as `b`. Its content stays.
  void DropTagType(const XString& name);
  /// Takes back `DropTagType`.
  void UndropTagType(const XString& name);
  /// Leaves out tags such as `b`, `i` and `font`, as at first.
  void DropTextFormattingTags();
  /// Keeps tags such as `b`, `i` and `font`.
  void UndropTextFormattingTags();

  /// The HTML to convert, from a `BinData`.
  bool SetHtmlBd(ClsBinData* bytes);
  /// The HTML to convert, from bytes.
  void SetHtmlBytes(const DataBuffer& bytes);
  /// The HTML to convert, from a file.
  bool SetHtmlFromFile(const XString& path);

  /// The XML.
  bool ToXml(XString& out);
  /// Puts the XML into a `StringBuilder`.
  bool ToXmlSb(ClsStringBuilder* out);
  /// Converts an HTML file into an XML file, in `iso-8859-1` when neither `XmlCharset` nor the page names a charset.
  bool ConvertFile(const XString& htmlPath, const XString& xmlPath);

  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  bool setHtmlBytes(const DataBuffer& bytes, LogBase& log);
  bool parse(std::string_view html, HtmlTree& tree, LogBase& log) const;
  bool toXml(XString& out, LogBase& log);

  _qxHtmlParse m_parser;
  StringBuffer m_xmlCharset;
  XString m_html;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
