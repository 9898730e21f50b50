// Pages: the parser with both of its outputs, and the helpers that read a page without it.
#include "core/bytes/data_buffer.h"
#include "core/lists/arrays.h"
#include "core/log/log_base.h"
#include "docs/html/html_help.h"
#include "docs/html/html_parse.h"
#include "docs/html/html_text.h"
#include "fuzz.h"
#include "text/xml_charset.h"

using namespace tolvane;

FUZZ(html, const uint8_t* data, size_t size) {
  const std::string_view page(reinterpret_cast<const char*>(data), size);
  _qxHtmlParse parser;
  // The settings come from the size, so that every byte belongs to the page. With 21 bytes,
  // formatting tags are dropped, the XML is written with the us-ascii letters, and the layout gets
  // 5.
  parser.dropTextFormattingTags(size % 2);
  HtmlTree tree;
  StringBuffer out;
  parser.parseHtml(page, tree);
  XmlLetters ascii("us-ascii");
  tree.writeXml("utf-8", size % 3 == 0 ? &ascii : nullptr, out);
  layOutAsText(tree, {int32_t(size % 16), false});

  LogNull log;
  _qxHtmlHelp::getTitle(page, out);
  _qxHtmlHelp::getKeywords(page, out);
  _qxHtmlHelp::getMetaRefreshUrl(page, out);
  _qxHtmlHelp::getBaseHref(page, out);
  _qxHtmlHelp::getSpacedAttrValue(page, "a", out);
  _qxHtmlHelp::cleanTagText(page, out, log);
  DataBuffer bytes;
  _qxHtmlHelp::decodeHtmlEntities(page, bytes, 1252, log);
  // Works on the bytes that decodeHtmlEntities has just produced, not on the page itself.
  _qxHtmlHelp::convertHtml(bytes, "utf-16", nullptr, out, log);
  // stripTags edits its argument in place, so the buffer has to hold the page again.
  out.setString(page);
  _qxHtmlHelp::stripTags(out);

  _qxHtml message;
  ExtPtrArraySb domains;
  domains.ownsObjects = true;
  message.setHtml(page);
  // The domains are collected from the message as this call leaves it, so the order matters.
  message.unSpamify();
  message.getLinkedDomains(domains);
}
