/*
 * Reads and edits HTML as plain text, without building a tree: it finds charset, title, META
 * values and URLs, and it removes, adds or rewrites what declares a charset. The lookups give
 * offsets or views into the page, which hold only until the page changes; kNone means not found.
 * convertHtml joins the parts: it chooses the source charset, goes to UTF-8, replaces the
 * declarations there and goes on to the target charset.
 */
#include "docs/html/html_help.h"

#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/first_of.h"
#include "core/string/text_view.h"
#include "docs/html/html_entities.h"
#include "docs/html/html_tag.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/old_ansi.h"

namespace tolvane {

namespace {

constexpr size_t kNone = std::string_view::npos;

// The place of "<name" where it is the whole name.
size_t findTag(std::string_view html, std::string_view opening, size_t from = 0) {
  // The character behind the match must end the name, so "<head" passes over "<header>". A tag cut
  // off right behind its name by the end of the text isn't found.
  for (size_t at = from; (at = findNoCase(html, opening, at)) != kNone; ++at) {
    const size_t next = at + opening.size();
    if (next < html.size() && (isTextSpace(html[next]) || html[next] == '>' || html[next] == '/')) return at;
  }
  return kNone;
}

// The place behind that tag.
size_t behindTag(std::string_view html, std::string_view opening) {
  // For a missing tag the search starts at kNone, where find has nothing to find, so the result is
  // kNone as well.
  const size_t last = html.find('>', findTag(html, opening));
  return last == kNone ? kNone : last + 1;
}

// Goes through the META tags of a page, but not those in comments.
class MetaTags {
 public:
  // Keeps only a view, so the page must stay alive and unchanged while the object is in use. Call
  // next() before reading tag, start and end, and stop once it returns false.
  explicit MetaTags(std::string_view html) : m_html(html) {}

  bool next() {
    start = findTag(m_html, "<meta", end);
    while (start != kNone && isInComment()) start = findTag(m_html, "<meta", m_commentEnd);
    if (start == kNone) return false;
    const std::string_view rest = m_html.substr(start);
    // A length of 0 means that the tag's end wasn't found with regard to quotes; from then on the
    // first ">" ends each tag. If there is none, kNone + 1 wraps around to 0, and the walk ends
    // with false.
    size_t length = m_quotesPair ? htmlTagLength(rest) : 0;
    if (length == 0) {
      m_quotesPair = false;  // no further search to the end of the page
      length = rest.find('>') + 1;
    }
    end = start + length;
    tag.read(rest.substr(0, length));
    return length > 0;
  }

  // Empty unless the tag stands for this header.
  std::string_view contentOfHeader(std::string_view name) const {
    return sameNoCase(tag.valueOf("http-equiv"), name) ? tag.valueOf("content") : std::string_view();
  }

  HtmlTag tag;
  size_t start = 0, end = 0;

 private:
  bool isInComment() {
    // Steps from comment to comment until one ends behind the tag. Tags come in rising order, so
    // the search needn't go back. A comment that isn't closed hides nothing: its end is kNone, and
    // the tag counts.
    while (m_commentEnd < start) {
      m_comment = m_html.find("<!--", m_commentEnd);
      // Two characters on, not four, so that "<!-->" counts as closed.
      m_commentEnd = m_comment == kNone ? kNone : m_html.find("-->", m_comment + 2);
    }
    return m_comment < start && m_commentEnd != kNone;
  }

  std::string_view m_html;
  bool m_quotesPair = true;
  size_t m_comment = 0, m_commentEnd = 0;  // the last one that was looked at
};

// What follows "name=" in the content of a META tag.
std::string_view parameterOf(std::string_view content, std::string_view name) {
  // "text/html; charset=utf-8" gives "utf-8" for "charset". A match without "=" behind it, blanks
  // aside, is passed over and the search goes on.
  for (size_t at = 0; (at = findNoCase(content, name, at)) != kNone;) {
    at += name.size();
    std::string_view value = trimmedView(content.substr(at));
    if (!value.starts_with('=')) continue;
    value = trimmedView(value.substr(1));
    // Without a closing quote, kNone - 1 as the length takes the whole rest.
    if (value.starts_with('\'') || value.starts_with('"')) return value.substr(1, value.find(value[0], 1) - 1);
    // Tried in this order, not by place: "a b;c" ends at the ";" and gives "a b".
    for (const char stop : {'"', ';', ' '}) {
      if (const size_t end = value.find(stop); end != kNone) return value.substr(0, end);
    }
    return value;
  }
  return {};
}

// Finds only values in quotes directly behind "name=". The name may also be the tail of a longer
// one, so a caller who minds puts a space in front. The result is a view into the text, and empty
// if the quote isn't closed.
std::string_view quotedValue(std::string_view text, std::string name) {
  name += '=';
  for (size_t at = 0; (at = findNoCase(text, name, at)) != kNone;) {
    at += name.size();
    if (at == text.size() || (text[at] != '"' && text[at] != '\'')) continue;
    const size_t end = text.find(text[at], at + 1);
    return end == kNone ? std::string_view() : trimmedView(text.substr(at + 1, end - at - 1));
  }
  return {};
}

void setUrl(std::string_view text, StringBuffer& url) {
  url.setString(text);
  url.replaceChar('\\', '/');
}

// In these charsets even ASCII characters take more than one byte, so tags can't be read from the
// bytes as they are.
bool isWide(uint32_t codePage) {
  return codePage == CodePage::utf16le || codePage == CodePage::utf16be || codePage == CodePage::utf32le ||
         codePage == CodePage::utf32be || codePage == CodePage::utf32leAlias || codePage == CodePage::utf32beAlias;
}

// What the target lacks becomes references. False when there is no conversion.
bool convertPage(uint32_t from, uint32_t to, std::string_view html, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kWriteReferences = 2;
  EncodingConvert converter;
  if (from == CodePage::utf8) converter.setErrorAction(kWriteReferences);
  if (converter.EncConvert(readingCodePage(from), to, html.data(), html.size(), out, log)) return true;
  log.LogError(out.isEmpty() ? "There is no conversion between these charsets."
                             : "Characters that the charset lacks were written as references.");
  // EncConvert also returns false when characters were merely replaced. There is output then,
  // which counts as success; only an empty result is a failure.
  return !out.isEmpty();
}

void setDeclaredEncoding(StringBuffer& html, const char* charset) {
  const std::string_view text = html.view(), declaration = text.substr(0, text.find('>'));
  if (!trimmedView(declaration).starts_with("<?xml ")) return;
  const std::string_view name = quotedValue(declaration, "encoding");
  if (name.empty()) return;
  // Worked out while the view is still good, since the changes below may move the text. The old
  // name is cut out and the new one put in its place, between the same quotes.
  const auto at = uint32_t(name.data() - text.data());
  html.removeRange(at, uint32_t(name.size()));
  html.insertSbAt(StringBuffer(charset), at);
}

// The page's own word goes first, then the caller's default, which may be null or empty, then
// utf-8. The name comes out in lower case.
void chooseSourceCharset(const DataBuffer& html, const char* defaultCharset, StringBuffer& charset, LogBase& log) {
  _qxHtmlHelp::getCharsetOfBytes(html, charset);
  if (!charset.isEmpty()) {
    log.LogDataSb("charsetIndicatedInHtml", charset);
  } else if (defaultCharset && *defaultCharset) {
    log.LogData("defaultFromCharset", defaultCharset);
    charset.setString(trimmedView(defaultCharset));
  } else {
    log.LogInfo("Assuming the from charset is utf-8");
    charset.setString("utf-8");
  }
  charset.toLowerCase();
}

}  // namespace

// Gives the first usable charset, from META tags before the XML declaration, and returns whether a
// wide one was claimed on the way. A tag that could be read byte by byte can't be in UTF-16, so
// such a claim is noted and the search goes on. A page with nothing but charset=utf-16 gives an
// empty name and true.
bool _qxHtmlHelp::findCharset(std::string_view html, StringBuffer& charset) {
  bool sawWide = false;
  const auto accept = [&](std::string_view name) {
    if (name.ends_with('/')) name.remove_suffix(1);  // of <meta charset=utf-8/>
    charset.setString(trimmedView(name));
    if (!charset.isEmpty() && isWide(uint32_t(codePageFromName(charset.getString())))) {
      sawWide = true;
      charset.clear();
    }
    return !charset.isEmpty();
  };
  for (MetaTags meta(html); meta.next();) {
    const std::string_view name = meta.tag.valueOf("charset");
    if (accept(name.empty() ? parameterOf(meta.contentOfHeader("content-type"), "charset") : name)) return sawWide;
  }
  // substr throws for a start beyond the end, so a missing declaration becomes an empty view at
  // the end of the page.
  const std::string_view declaration = html.substr(std::min(html.find("<?xml "), html.size()));
  accept(quotedValue(declaration.substr(0, declaration.find('>')), "encoding"));
  return sawWide;
}

void _qxHtmlHelp::getCharsetOfBytes(const DataBuffer& html, StringBuffer& charset) {
  const int32_t codePage = html.detectObviousCodePage();
  // What the bytes show goes before what the page says. The declaration counts only if no code
  // page was detected or it has no name.
  if (codePage > 0 && codePageToName(codePage, charset)) return;
  getCharset(html.view(), charset);
  // What has other bytes isn't the ASCII that it claims to be.
  if (uint32_t(codePageFromName(charset.getString())) == CodePage::ascii && !html.is7bit())
    charset.setString(isUtf8Text(html.view()) ? "utf-8" : "windows-1252");
}

bool _qxHtmlHelp::ensureHtmlHeadBody(StringBuffer& html) {
  std::string text(html.view());
  // Searches afresh on every call, because each insertion shifts the places behind it. "<p>Hi</p>"
  // becomes "<html><head></head><body><p>Hi</p></body></html>".
  const auto lacks = [&](std::string_view opening) { return findTag(text, opening) == kNone; };
  // A place of kNone means the end of the text.
  const auto insert = [&](size_t at, const char* tag) { text.insert(std::min(at, text.size()), tag); };
  if (lacks("<html")) insert(0, "<html>");
  if (lacks("</html")) text += "</html>";
  if (lacks("<head")) {
    insert(behindTag(text, "<html"), "<head>");
    // Before an existing body, the head is closed right in front of it, so what stood between
    // falls into the head.
    insert(lacks("<body") ? behindTag(text, "<head") : findTag(text, "<body"), "</head>");
  }
  if (lacks("<body") && !lacks("</head")) insert(behindTag(text, "</head"), "<body>");
  if (lacks("</body") && !lacks("<body")) insert(findTag(text, "</html"), "</body>");
  // The text can only grow here, so an equal size means that nothing was missing, and the result
  // is false.
  return text.size() != html.getSize() && html.setString(text);
}

bool _qxHtmlHelp::addCharsetMetaTag(StringBuffer& html, const char* charset, LogBase& log) {
  LogContextExitor context(log, "addCharsetMetaTag");
  if (log.m_verboseLogging) log.LogData("charset", charset);
  ensureHtmlHeadBody(html);
  size_t at = behindTag(html.view(), "<head");
  // A head that closes itself has to be opened for the new tag. In "<head/>" the place goes from 7
  // to 6 and the slash at 5 is removed, after which 6 is again right behind the tag.
  if (at != kNone && html.view().substr(0, at).ends_with("/>")) html.removeRange(uint32_t(--at - 1), 1);
  StringBuffer tag;
  tag.append3("<META http-equiv=\"Content-Type\" content=\"text/html;charset=", charset, "\">");
  if (at != kNone && html.insertSbAt(tag, uint32_t(at))) return true;
  if (log.m_verboseLogging) log.LogError("Failed to replace HTML head tag.");
  return false;
}

void _qxHtmlHelp::removeCharsetMetaTags(StringBuffer& html) {
  std::string kept;
  size_t done = 0;
  for (MetaTags meta(html.view()); meta.next();) {
    // A content-type tag is removed whole, even if its content names no charset. Other META tags
    // are kept along with the text around them.
    if (meta.contentOfHeader("content-type").empty() && meta.tag.valueOf("charset").empty()) continue;
    kept += html.view().substr(done, meta.start - done);
    done = meta.end;
  }
  // Built apart from html, because the walk still reads it. If done is 0, no tag was removed and
  // html stays untouched.
  if (done) html.setString(kept.append(html.view().substr(done)));
}

bool _qxHtmlHelp::convertHtml(DataBuffer& html, const char* toCharset, const char* defaultFromCharset,
                              StringBuffer& fromCharset, LogBase& log) {
  LogContextExitor context(log, "convertHtml");
  chooseSourceCharset(html, defaultFromCharset, fromCharset, log);
  const uint32_t from = uint32_t(codePageFromName(fromCharset.getString())), to = uint32_t(codePageFromName(toCharset));
  if (!to) {
    log.LogError("ToCharset is not valid.");
    log.LogData("ToCharset", toCharset);
  }
  // Tags are changed in UTF-8, unless the bytes can stay as they are.
  const bool staysAsItIs = !isWide(to) && (from == to || !from);
  DataBuffer bytes;
  // When the bytes stay, this call and the last one both get code page 0. The two must agree, as
  // the last one takes the page back to where this one took it from. html itself is replaced only
  // at the very end, so a failure leaves it as it was.
  if (!convertPage(staysAsItIs ? 0 : from, CodePage::utf8, html.view(), bytes, log)) return false;
  bytes.replaceChar(0, ' ');
  StringBuffer text;
  // Without the byte order mark the text begins with its markup, which setDeclaredEncoding needs
  // to recognize an XML declaration.
  if (!text.append(withoutUtf8Mark(bytes.view()))) return false;
  setDeclaredEncoding(text, toCharset);
  // Must come before the new tag is added, or it would remove that one, too.
  removeCharsetMetaTags(text);
  addCharsetMetaTag(text, toCharset, log);
  // Reused as output, and convertPage tells failure by an empty output, so nothing may be left in
  // it.
  bytes.clear();
  return convertPage(CodePage::utf8, staysAsItIs ? 0 : to, text.view(), bytes, log) && html.takeData(bytes);
}

void _qxHtmlHelp::getTitle(std::string_view html, StringBuffer& out) {
  // The end is searched from behind the opening tag, so a stray closing tag before it doesn't
  // count. Without an end the title is empty.
  const size_t start = behindTag(html, "<title"), end = findTag(html, "</title", start);
  out.setString(end == kNone ? std::string_view() : trimmedView(html.substr(start, end - start)));
}

void _qxHtmlHelp::getMetaContent(std::string_view html, std::string_view name, StringBuffer& out) {
  std::string content;
  // The first value that isn't empty wins, whether the tag carries the name as "name" or as
  // "http-equiv".
  for (MetaTags meta(html); content.empty() && meta.next();) {
    const bool isNamed = sameNoCase(meta.tag.valueOf("name"), name);
    appendCleanHtmlValue(isNamed ? meta.tag.valueOf("content") : meta.contentOfHeader(name), content);
  }
  out.setString(content);
}

bool _qxHtmlHelp::getMetaRefreshUrl(std::string_view html, StringBuffer& url) {
  std::string_view content;
  for (MetaTags meta(html); content.empty() && meta.next();) content = meta.contentOfHeader("refresh");
  // A copy, since the content is a view into the page. From "5;url=/a?x=1&amp;y=2" comes
  // "/a?x=1&y=2".
  StringBuffer plain(content);
  plain.replaceAllOccurrences("&amp;", "&");  // its ";" does not end the URL
  setUrl(parameterOf(plain.view(), "url"), url);
  return !url.isEmpty();
}

bool _qxHtmlHelp::getBaseHref(std::string_view html, StringBuffer& url) {
  // Without the tag, rest is empty, and so is the URL, which makes the result false.
  const std::string_view rest = html.substr(std::min(findTag(html, "<base"), html.size()));
  setUrl(HtmlTag(rest.substr(0, htmlTagLength(rest))).valueOf("href"), url);
  return !url.isEmpty();
}

void _qxHtmlHelp::getSpacedAttrValue(std::string_view tag, std::string_view name, StringBuffer& out) {
  // The space keeps "src" from matching within "data-src".
  out.setString(quotedValue(tag, std::string(" ").append(name)));
}

void _qxHtmlHelp::cleanTagText(std::string_view tag, StringBuffer& out, LogBase& log) {
  log.LogData("cleaning_tag", std::string(tag).c_str());
  const size_t start = tag.find('<');
  if (start == kNone) return out.clear();
  tag.remove_prefix(start);
  // A tag whose end isn't found is taken up to the end of the text.
  const size_t length = htmlTagLength(tag);
  out.setString(HtmlTag(length ? tag.substr(0, length) : tag).cleanText());
}

void _qxHtmlHelp::stripTags(StringBuffer& text) {
  std::string kept;
  const char* const end = text.view().end();
  for (const char* p = text.getString(); p != end;) {
    const char* const markup = firstOf<'<'>(p, end);
    kept.append(p, markup);
    // Passes over markup up to a ">" outside quotes, so a<b title="x>y">c gives "ac". A backslash
    // takes the next character with it, which keeps an escaped quote from ending the value. Markup
    // that doesn't end takes the rest of the text along.
    char quote = 0;
    for (p = markup; p != end;) {
      const char c = *p++;
      if (c == '>' && !quote) break;
      if (c == '\\' && p != end) ++p;
      if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? 0 : c;
    }
  }
  text.setString(kept);
}

bool _qxHtmlHelp::decodeHtmlEntities(std::string_view text, DataBuffer& out, uint32_t codePage, LogBase& log) {
  std::string decoded;
  // Names such as "&amp;" stay; only numbers are decoded. For windows-1252, &#8364; becomes the
  // byte 0x80, while iso-8859-1 has no euro sign and gets a reference again.
  appendDecodedNumbers(text, decoded);
  if (codePage == CodePage::utf8) return out.append(decoded);
  EncodingConvert converter;
  converter.writeReferences();  // what the code page lacks stays one
  return converter.EncConvert(CodePage::utf8, codePage, decoded.data(), decoded.size(), out, log);
}

}  // namespace tolvane
