// The public class HtmlToXml: holds one page and the parser's options, and gives the page as well-formed XML.
#pragma once
#include "core/string/xstring.h"
#include "docs/html/html_parse.h"
#include "io/cls_file_helpers.h"

namespace tolvane {

class ClsBinData;
class ClsStringBuilder;

class ClsHtmlToXml : public ClsFileHelpers {
 public:
  static ClsHtmlToXml* createNew() { return new ClsHtmlToXml; }

  bool get_DropCustomTags();  // those that HTML does not know
  void put_DropCustomTags(bool drop);
  void get_Html(XString& out);
  void put_Html(const XString& html);
  int32_t get_Nbsp();  // "&nbsp;" becomes 0 a space, 1 U+00A0, 2 nothing; else it stays
  void put_Nbsp(int32_t handling);
  void get_XmlCharset(XString& out);
  void put_XmlCharset(const XString& charset);

  void DropTagType(const XString& name);  // the tags go, their content stays
  void UndropTagType(const XString& name);
  void DropTextFormattingTags();  // b, i, font and the like
  void UndropTextFormattingTags();

  bool SetHtmlBd(ClsBinData* bytes);
  void SetHtmlBytes(const DataBuffer& bytes);
  bool SetHtmlFromFile(const XString& path);

  bool ToXml(XString& out);
  bool ToXmlSb(ClsStringBuilder* out);
  bool ConvertFile(const XString& htmlPath, const XString& xmlPath);

 private:
  bool setHtmlBytes(const DataBuffer& bytes, LogBase& log);
  bool parse(std::string_view html, HtmlTree& tree, LogBase& log) const;
  bool toXml(XString& out, LogBase& log);

  _qxHtmlParse m_parser;
  StringBuffer m_xmlCharset;
  XString m_html;
};

}  // namespace tolvane
