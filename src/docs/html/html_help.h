// What mail, HTTP and the crawler want to know of a page, and the few changes that they make to it, without parsing it.
// The texts may be in any charset that extends ASCII. Outputs are replaced. Safe from any thread.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

class DataBuffer;
class ExtPtrArraySb;
class LogBase;

class _qxHtmlHelp {
 public:
  // The charset of the first META tag that names one, else of the XML declaration; empty for none. UTF-16 and UTF-32
  // are passed over, since a page in which the name can be read is in neither; the result tells that this happened.
  static bool findCharset(std::string_view html, StringBuffer& charset);
  static void getCharset(std::string_view html, StringBuffer& charset) { findCharset(html, charset); }
  // The charset that the bytes of a page are in. A byte-order mark, or the NULs of UTF-16, hold over what it declares.
  static void getCharsetOfBytes(const DataBuffer& html, StringBuffer& charset);

  static bool addCharsetMetaTag(StringBuffer& html, const char* charset, LogBase& log);  // first in the head
  static void removeCharsetMetaTags(StringBuffer& html);                                 // of both kinds
  static bool ensureHtmlHeadBody(StringBuffer& html);                                    // true when a tag was missing

  // Converts a page from the charset that it is in, else from the default (which may be null), else from UTF-8, and
  // makes it declare the new one. False, with the page unchanged, when one of the two has no table.
  static bool convertHtml(DataBuffer& html, const char* toCharset, const char* defaultFromCharset,
                          StringBuffer& fromCharset, LogBase& log);

  static void getTitle(std::string_view html, StringBuffer& out);
  static void getMetaContent(std::string_view html, std::string_view name, StringBuffer& out);  // name or http-equiv
  static void getDescription(std::string_view html, StringBuffer& out) { getMetaContent(html, "description", out); }
  static void getKeywords(std::string_view html, StringBuffer& out) { getMetaContent(html, "keywords", out); }
  static bool getMetaRefreshUrl(std::string_view html, StringBuffer& url);
  static bool getBaseHref(std::string_view html, StringBuffer& url);

  // The trimmed value behind the first name=" or name=' in a tag that has a space before it.
  static void getSpacedAttrValue(std::string_view tag, std::string_view name, StringBuffer& out);
  static void cleanTagText(std::string_view tag, StringBuffer& out, LogBase& log);  // every value in quotes
  static void stripTags(StringBuffer& text);

  // Appends UTF-8 text in a code page, with its numeric references decoded. False when the code page lacks a character.
  static bool decodeHtmlEntities(std::string_view text, DataBuffer& out, uint32_t codePage, LogBase& log);
};

// The HTML of a message, whose sender may have disguised its links. For one thread at a time.
class _qxHtml {
 public:
  void setHtml(std::string_view html) { m_html.setString(html); }
  const StringBuffer& getHtml() const { return m_html; }

  void unSpamify();                                 // removes comments, and decodes the escapes inside anchor tags
  void getLinkedDomains(ExtPtrArraySb& out) const;  // appends "http://host" for each link, then "https://host"

 private:
  StringBuffer m_html;
};

}  // namespace tolvane
