/*
 * Turns an HTML page into plain text. The page is copied and mended, a parser configured for text
 * makes a tree of the copy, and the tree is laid out with the margin and link options. ToText adds
 * the log frame around toText, which is const and only reads the options.
 */
#include "docs/html/cls_html_to_text.h"

#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "docs/html/html_parse.h"

namespace tolvane {

bool ClsHtmlToText::ToText(const XString& html, XString& out) {
  MethodFrame frame(*this, "ToText");
  frame.log.LogDataLong("decodeHtmlEntities", m_decodeHtmlEntities);
  return frame.done(toText(html, out, frame.log));
}

bool ClsHtmlToText::toText(const XString& html, XString& out, LogBase& log) const {
  constexpr size_t kLoggedBytes = 512;
  const std::string_view input = html.view();
  if (log.m_verboseLogging) log.LogDataQP("inQP_utf8", input.data(), std::min(input.size(), kLoggedBytes));
  // The parser passes over what stands before the first tag.
  const size_t first = input.find_first_not_of(" \t\r");
  // Takes "Hi <b>you</b>" as "<html>Hi <b>you</b>", or "Hi" would be lost.
  StringBuffer page(first != input.npos && input[first] == '<' ? "" : "<html>");
  const bool isCopied = page.append(input);
  mendBareAnchors(page);
  // Cleared after the input was copied, so html and out may be one object. A failure leaves out
  // empty.
  out.clear();

  _qxHtmlParse parser;
  parser.dropTagType("br", false);
  parser.dropTagType("span", true);
  parser.dropTagType("wbr", true);
  parser.dropComments = true;  // one may stand within a word
  parser.nbspHandling = Nbsp::kCharacter;
  parser.decodesSymbols = m_decodeHtmlEntities;
  HtmlTree tree;
  if (!isCopied || !parser.parseHtml(page.view(), tree)) return refuse("HTML to text conversion failed.", log);

  const std::string text = layOutAsText(tree, {m_rightMargin, m_suppressLinks});
  return out.setFromUtf8N(text.data(), text.size());
}

}  // namespace tolvane
