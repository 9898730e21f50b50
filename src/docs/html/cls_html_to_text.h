// The public class HtmlToText: what a page says, as plain text.
#pragma once
#include "docs/html/html_text.h"
#include "io/cls_file_helpers.h"

namespace tolvane {

/// Makes plain text of HTML.
class ClsHtmlToText : public ClsFileHelpers {
 public:
  static ClsHtmlToText* createNew() { return new ClsHtmlToText; }

  /// Decodes symbols such as `&rarr;`, as at first. Letters and signs such as `&eacute;` and `&amp;` always are.
  bool get_DecodeHtmlEntities() { return m_decodeHtmlEntities; }
  void put_DecodeHtmlEntities(bool decode) { m_decodeHtmlEntities = decode; }
  /// After so many characters lines wrap; 0: nowhere.
  int32_t get_RightMargin() { return m_rightMargin; }
  void put_RightMargin(int32_t margin) { m_rightMargin = margin; }
  /// Leaves out the addresses of links.
  bool get_SuppressLinks() { return m_suppressLinks; }
  void put_SuppressLinks(bool suppress) { m_suppressLinks = suppress; }

  /// The text of an HTML page.
  bool ToText(const XString& html, XString& out);
  bool toText(const XString& html, XString& out, LogBase& log) const;  // for other classes

 private:
  std::atomic<bool> m_decodeHtmlEntities = true;
  std::atomic<int32_t> m_rightMargin = HtmlTextLayout().rightMargin;
  std::atomic<bool> m_suppressLinks = false;
};

}  // namespace tolvane
