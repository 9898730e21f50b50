/*
 * Goes once through a page from front to back and copies it into m_out, changing tags on the way.
 * Text is copied as it stands; at a "<" the reading functions take a comment or a tag from m_html
 * and move m_at behind it. A tag is parsed into a Tag, changed and written, and then the content
 * of scripts, styles and inline frames is dealt with. References are resolved against m_page, and
 * those that are embedded are replaced by what m_resources gives for them. Whether scripts stay is
 * settled before the first tag, since many later choices depend on it.
 */
#include "mail/mht/html_rewrite.h"

#include <algorithm>
#include <deque>

#include "core/log/mask.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "docs/html/html_tag.h"
#include "mail/mht/mht_fetch.h"
#include "mail/mht/mht_parts.h"

namespace tolvane {

using std::string_view;

namespace {

template <size_t n>
bool isOneOf(string_view name, const string_view (&list)[n]) {
  return std::ranges::find(list, name) != std::end(list);
}
template <size_t n>
bool containsAny(string_view text, const string_view (&parts)[n]) {
  return std::ranges::any_of(parts, [&](string_view part) { return findNoCase(text, part) != text.npos; });
}

// In small letters, whatever the page writes.
constexpr string_view kLowered[] = {"body", "frame",    "iframe", "image", "img", "input",
                                    "link", "noscript", "script", "table", "td",  "title"};

std::string lowered(string_view text) {
  std::string out(text);
  std::transform(out.begin(), out.end(), out.begin(), asciiLower);
  return out;
}

// A page, where somebody has asked for a picture.
bool isHtmlPageUrl(string_view url) {
  if (isWebUrl(url)) url.remove_prefix(std::min(url.find('/', url.find("//") + 2), url.size()));
  return containsAny(url, {".htm", ".asp", ".cfm", ".jsp", ".php"});
}

}  // namespace

// A tag, and what becomes of it.
class HtmlRewriter::Tag {
 public:
  // The name is set in the body because it is declared before m_tag and so is built first.
  explicit Tag(string_view raw) : m_raw(raw), m_tag(raw) { name = lowered(m_tag.name); }

  std::string name;

  bool isEnd() const { return m_tag.kind == HtmlTag::kEnd; }
  string_view valueOf(string_view attribute) const { return m_tag.valueOf(attribute); }

  // Changes an attribute that is there and never adds one. A value with a double quote goes
  // between single quotes, and its own single quotes become double ones so that they can't end it:
  // font:'A';src:"b" becomes font:"A";src:"b".
  void set(string_view attribute, string_view value) {
    const auto found =
        std::ranges::find_if(m_tag.attributes, [&](const auto& a) { return sameNoCase(a.name, attribute); });
    if (found == m_tag.attributes.end()) return;
    std::string& kept = m_values.emplace_back(value);
    found->quote = kept.find('"') == kept.npos ? '"' : '\'';
    if (found->quote == '\'') std::replace(kept.begin(), kept.end(), '\'', '"');
    found->value = kept;
    m_isChanged = true;
  }
  void rename(string_view attribute, string_view newName) {
    for (HtmlTag::Attribute& each : m_tag.attributes) {
      if (!sameNoCase(each.name, attribute)) continue;
      each.name = newName;
      m_isChanged = true;
    }
  }
  // Hands out a copy of each value and takes it over when the function returns true. A function
  // that returns false can thus look without marking the tag as changed.
  template <class Change>
  void changeEach(Change change) {
    for (HtmlTag::Attribute& attribute : m_tag.attributes) {
      std::string value(attribute.value);
      if (!change(attribute.name, value)) continue;
      attribute.value = m_values.emplace_back(value);
      m_isChanged = true;
    }
  }
  template <class Goes>
  void removeIf(Goes goes) {
    m_isChanged |= 0 < std::erase_if(m_tag.attributes, [=](const auto& attribute) { return goes(attribute.name); });
  }
  void removeEvents() {
    removeIf([](string_view name) { return beginsNoCase(name, "on"); });  // as no other attributes do
  }

  // An unchanged tag comes back as the page wrote it, apart from the case of some names: IMG
  // SRC=a.gif becomes img SRC=a.gif. A changed tag is put together anew from its attributes.
  std::string text(bool logs, LogBase& log) {
    if (isOneOf(name, kLowered) || name.starts_with("v:")) {
      if (!m_isChanged) {
        // This offset holds while m_tag.name still points into m_raw, so the new name is assigned
        // only after this branch.
        const size_t at = size_t(m_tag.name.data() - m_raw.data());
        return std::string(m_raw.substr(0, at)).append(name).append(m_raw.substr(at + m_tag.name.size()));
      }
      m_tag.name = name;
    }
    if (!m_isChanged) return std::string(m_raw);
    if (logs) log.LogData("cleaning_tag", std::string(m_raw).c_str());
    return m_tag.cleanText();
  }

 private:
  const string_view m_raw;
  HtmlTag m_tag;
  // Backs the changed attribute values. A deque doesn't move its elements when it grows at the
  // end, as a vector would.
  std::deque<std::string> m_values;
  bool m_isChanged = false;
};

HtmlRewriter::HtmlRewriter(const MhtOptions& options, bool isMail, const MhtSource& page, MhtResources& resources,
                           MhtFetcher& fetcher, LogBase& log)
    : m_options(options),
      m_isMail(isMail),
      m_page(page),
      m_resources(resources),
      m_log(log),
      m_styles(!isMail, resources, fetcher, log) {}

std::string HtmlRewriter::rewrite(string_view html) {
  // In mail m_html points into this copy, so it has to live until the function returns.
  std::string text;
  if (m_isMail) {
    text = html;
    std::replace(text.begin(), text.end(), '\r', ' ');
    html = text;
  }
  m_html = trimmedView(html);
  const bool canDoWithout = !m_options.preferMhtScripts && findNoCase(m_html, "<noscript>") != m_html.npos;
  m_keepsScripts = !m_isMail && !m_options.noScripts && !canDoWithout;
  if (m_isMail && !beginsNoCase(m_html, "<!DOCTYPE"))
    m_out = "<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">";
  // Each call has to move m_at on by at least one character, or the loop would not end.
  for (size_t tag; (tag = m_html.find('<', m_at)) != m_html.npos;) {
    m_out += m_html.substr(m_at, tag - m_at);
    m_at = tag;
    rewriteMarkup();
  }
  return m_out.append(m_html.substr(m_at));
}

// ---- Reading ----

void HtmlRewriter::rewriteMarkup() {
  const string_view rest = m_html.substr(m_at);
  if (rest.starts_with("<!--")) return rewriteComment();
  const size_t letter = rest.starts_with("</") ? 2 : 1;
  // A "<" that no letter follows is text, as in "a < b". A DOCTYPE passes this way too.
  if (letter >= rest.size() || !isAsciiAlpha(rest[letter])) {
    m_out += '<';
    ++m_at;
    return;
  }
  Tag tag(takeTag());
  // Changes come before the tag is written, and its content after it. rewriteElement() also runs
  // for a tag that is not written, because the content of a dropped script or inline frame has to
  // go with it.
  const bool isWritten = tag.isEnd() ? rewriteEndTag(tag) : rewriteTag(tag);
  if (!m_keepsScripts) tag.removeEvents();
  if (isWritten) m_out += tag.text(m_options.debugTagCleaning, m_log);
  if (!tag.isEnd()) rewriteElement(tag);
}

// Some hide markup from some readers; that is rewritten like all other.
void HtmlRewriter::rewriteComment() {
  const string_view rest = m_html.substr(m_at);
  constexpr string_view kMarkers[] = {"<!--[if", "<!-->", "<!-- -->", "<!--<![endif]"};
  const bool isMarker = std::ranges::any_of(kMarkers, [&](string_view marker) { return rest.starts_with(marker); });
  const size_t start = m_at;
  string_view content, end;
  // Of a marker, or of a comment without an end, just the first four characters are copied, so the
  // loop reads what follows as markup. Other comments are copied whole for an archive and dropped
  // for mail.
  if (isMarker || !takeThrough("-->", content, end)) {
    m_out += "<!--";
    m_at += 4;
  } else if (!m_isMail) {
    m_out += m_html.substr(start, m_at - start);
  }
}

string_view HtmlRewriter::takeTag() {
  constexpr int kMostSearches = 100;  // to the end of the page
  const string_view rest = m_html.substr(m_at);
  // A failed search may run through the rest of the page. After 100 of them every further tag is
  // cut at its first ">", even one inside a quote, which bounds the cost of a broken page.
  size_t length = m_openQuotes < kMostSearches ? htmlTagLength(rest) : 0;
  if (length == 0) {
    ++m_openQuotes;
    // Without any ">" the tag takes the rest of the page: npos is capped at size - 1, and 1 is
    // added.
    length = std::min(rest.find('>'), rest.size() - 1) + 1;
  }
  m_at += length;
  return rest.substr(0, length);
}

// False, and nothing is taken, when it does not come any more.
bool HtmlRewriter::takeThrough(string_view closingTag, string_view& content, string_view& end) {
  // m_at only moves forward, so an end that was missing once can't turn up later and need not be
  // searched again.
  if (m_notFound.contains(closingTag)) return false;
  const size_t at = findNoCase(m_html, closingTag, m_at);
  // The closing tag is passed without its ">", so spaces before that do no harm. One that the page
  // breaks off before its ">" counts as missing.
  const size_t last = at == m_html.npos ? at : m_html.find('>', at);
  if (last == m_html.npos) {
    m_notFound.insert(closingTag);
    return false;
  }
  content = m_html.substr(m_at, at - m_at);
  end = m_html.substr(at, last + 1 - at);
  m_at = last + 1;
  return true;
}

// What stands between the tags of those elements that hold no markup, or don't stay.
void HtmlRewriter::rewriteElement(const Tag& tag) {
  string_view content, end;
  if (tag.name == "script") {
    // A kept script is copied unread, so a "<" in its code is not taken for a tag. A dropped one
    // without a closing tag is skipped up to the next "-->"; if that is missing too, reading goes
    // on right behind the script tag.
    if (m_keepsScripts) {
      if (takeThrough("</script", content, end)) m_out.append(content).append(end);
    } else if (!takeThrough("</script", content, end)) {
      takeThrough("-->", content, end);
    }
  } else if (tag.name == "style") {
    if (takeThrough("</style", content, end)) m_out.append(m_styles.rewrite(content, m_page)).append(end);
  } else if (tag.name == "iframe" && m_isMail) {
    if (!takeThrough("</iframe", content, end)) m_log.LogError("Unclosed IFRAME!");
  }
}

// ---- Tags ----

bool HtmlRewriter::rewriteEndTag(const Tag& tag) {
  if (tag.name == "svg") m_inSvg = false;
  // The sheets go into m_out before the end tag of the head is written, so they stand inside it.
  if (tag.name == "head") addStyleSheets();
  // Without scripts the noscript tags go, but what they enclose stays and becomes a normal part of
  // the page.
  return tag.name != "noscript" || m_keepsScripts;
}

bool HtmlRewriter::rewriteTag(Tag& tag) {
  // Browsers read image as img outside SVG. This has to come first, because the name below is a
  // view of tag.name.
  if (tag.name == "image" && !m_inSvg) tag.name = "img";
  const string_view name = tag.name;
  if (name == "svg") m_inSvg = true;
  rewriteStyleOf(tag);
  // Browsers would take one of these in the place of the picture that is in the archive.
  if (name == "source" && !tag.valueOf("srcset").empty()) return false;
  if (name == "noscript") return m_keepsScripts;
  if (name == "script") return rewriteScript(tag);
  if (name == "frame" || name == "iframe") return rewriteFrame(tag);
  if (name == "img" || name.starts_with("v:")) return rewriteImage(tag);
  if (name == "link") return rewriteLinkTag(tag);
  if (name == "input") rewriteSource(tag);
  if (name == "a" || name == "area") rewriteLink(tag, "href");
  if (name == "a" && m_keepsScripts) rewriteMouseOvers(tag);
  if (name == "embed") rewriteLink(tag, "src");
  if (name == "form") rewriteLink(tag, "action");
  if (name == "body" || name == "table" || name == "td") rewriteBackground(tag);
  return true;
}

// A script is embedded if its URL contains one of these endings anywhere, so "app.js?v=3" comes
// along. Others keep the src that they have.
bool HtmlRewriter::rewriteScript(Tag& tag) {
  if (!m_keepsScripts) return false;
  const string_view reference = tag.valueOf("src");
  const std::string url = m_page.resolve(reference);
  if (!reference.empty() && m_page.mayEmbed(url) && containsAny(url, {".js", ".cfm", ".htm", ".vbs", ".asp"})) {
    logMasked(m_log, "srcUrl", url);
    tag.set("src", m_resources.refer(url));
  }
  return true;
}

// Mail drops inline frames, and frames without a source; an archive keeps both. A source that is a
// single backslash drops the tag in either.
bool HtmlRewriter::rewriteFrame(Tag& tag) {
  const string_view reference = tag.valueOf("src");
  if (tag.name == "iframe" && m_isMail) return false;
  if (reference.empty()) return !m_isMail;
  if (reference == "\\") return false;
  const std::string url = m_page.resolve(reference);
  if (!m_page.mayEmbed(url)) return true;
  logMasked(m_log, "frameUrl", url);
  tag.set("src", m_resources.refer(url, true));
  return true;
}

void HtmlRewriter::rewriteStyleOf(Tag& tag) {
  if (findNoCase(tag.valueOf("style"), "url(") == string_view::npos) return;
  std::string style(tag.valueOf("style"));
  // The quotes are decoded so that m_styles gets url("a.gif") where the page writes them as
  // entities. The result is compared with the decoded text, so decoding by itself doesn't change
  // the tag.
  for (const string_view quote : {"&quot;", "&#34;"}) replaceAll(style, quote, "\"");
  for (const string_view quote : {"&apos;", "&#39;"}) replaceAll(style, quote, "'");
  if (const std::string rewritten = m_styles.rewrite(style, m_page); rewritten != style) tag.set("style", rewritten);
}

// Of a picture in several sizes, one is kept.
bool HtmlRewriter::rewriteImage(Tag& tag) {
  string_view reference = tag.valueOf("src");
  const string_view sizes = trimmedView(tag.valueOf("srcset"));
  // From "a.jpg 480w, b.jpg 800w" the first address, "a.jpg", is taken.
  if (reference.empty() && !sizes.empty()) {
    reference = sizes.substr(0, sizes.find_first_of(", \t\r\n"));
  }
  if (reference.empty()) return tag.name != "img" || !m_isMail;
  if (reference == "\\") return false;
  const std::string url = m_page.resolve(reference);
  if (!m_page.mayEmbed(url) || !m_resources.wantsImage(url)) return true;
  logMasked(m_log, "imageUrl", url);
  // As set() can't add an attribute, srcset is renamed to give it a src to fill.
  if (tag.valueOf("src").empty()) tag.rename("srcset", "src");
  tag.set("src", m_resources.refer(url));
  // Browsers would choose from srcset before src, and so pass over the embedded picture.
  tag.removeIf([](string_view name) { return sameNoCase(name, "srcset") || sameNoCase(name, "sizes"); });
  return true;
}

void HtmlRewriter::rewriteSource(Tag& tag) {
  const string_view reference = tag.valueOf("src");
  const std::string url = m_page.resolve(reference);
  if (!reference.empty() && m_page.mayEmbed(url)) tag.set("src", m_resources.refer(url));
}

void HtmlRewriter::rewriteBackground(Tag& tag) {
  const string_view reference = tag.valueOf("background");
  const std::string url = m_page.resolve(reference);
  if (reference.empty() || !m_page.mayEmbed(url) || isHtmlPageUrl(url)) return;
  logMasked(m_log, "bgUrl", url);
  tag.set("background", m_resources.wantsImage(url) ? m_resources.refer(url) : url);
}

// Links that lead away from the page.
void HtmlRewriter::rewriteLink(Tag& tag, string_view attribute) {
  string_view reference = tag.valueOf(attribute);
  const bool isScript = beginsNoCase(reference, "javascript:");
  if (reference.empty() || (isScript && m_keepsScripts)) return;
  // A script link in a page without scripts is resolved like an empty one, and written even if
  // that gives nothing, so the script does go. For "#" an empty result equals the emptied
  // reference, and the tag keeps its "#".
  if (isScript || reference == "#") reference = {};
  const std::string url = m_page.resolveLink(reference);
  if (url != reference || isScript) tag.set(attribute, url);
}

// Pictures that a link shows under the mouse.
void HtmlRewriter::rewriteMouseOvers(Tag& tag) {
  bool hasMouseOver = false;
  const auto change = [&](string_view name, std::string& value) {
    if (!hasMouseOver || !beginsNoCase(name, "on")) return false;
    std::string out;
    string_view rest = value;
    // Looks at the texts between single quotes: in swap('a','over.gif') the "a" is copied, and
    // "over.gif" is replaced if it may be embedded. A quote without a partner is copied with the
    // rest.
    for (size_t open, close;
         (open = rest.find('\'')) != rest.npos && (close = rest.find('\'', open + 1)) != rest.npos;) {
      const string_view text = rest.substr(open + 1, close - open - 1);
      const std::string end = lowered(text.substr(text.size() - std::min<size_t>(text.size(), 4)));
      const std::string url = m_page.resolve(text);
      const bool isImage = text.size() > 4 && isOneOf(end, {".gif", ".jpg", ".bmp", ".png"}) && m_page.mayEmbed(url);
      out.append(rest.substr(0, open + 1)).append(isImage ? m_resources.refer(url) : std::string(text)).append("'");
      rest.remove_prefix(close + 1);
    }
    value = out.append(rest);
    return true;
  };
  // This pass only looks, so that handlers that stand before onmouseover are rewritten too.
  tag.changeEach([&](string_view name, std::string&) {
    hasMouseOver = hasMouseOver || sameNoCase(name, "onmouseover");
    return false;
  });
  if (hasMouseOver) tag.changeEach(change);
}

// ---- Style sheets ----

bool HtmlRewriter::rewriteLinkTag(Tag& tag) {
  // The type decides if there is one, otherwise rel does.
  const string_view type = tag.valueOf("type"), kind = type.empty() ? tag.valueOf("rel") : type;
  const string_view reference = tag.valueOf("href");
  if (!sameNoCase(kind, "text/css") && !sameNoCase(kind, "stylesheet")) {
    rewriteLink(tag, "href");
    return true;
  }
  if (reference.empty()) {
    m_log.LogError("Cannot find href in link tag");
    return true;
  }
  const std::string media = lowered(tag.valueOf("media"));
  // A sheet for "print" alone is left out together with its tag; "screen, print" stays. A query
  // that starts with "(" names no medium and is let through.
  if (!media.empty() && media[0] != '(' && !containsAny(media, {"screen", "all"})) {
    if (m_log.m_verboseLogging) m_log.LogInfo("Skipping this link tag..");
    return false;
  }
  const std::string url = m_page.resolve(reference);
  std::string attributes;
  for (const char* const name : {"media", "scoped", "title"}) {
    std::string value = lowered(tag.valueOf(name));
    std::replace(value.begin(), value.end(), '"', '\'');
    if (!value.empty()) attributes.append(" ").append(name).append("=\"").append(value).append("\"");
  }
  // The link tag goes if its sheet has been written in its place. If the sheet may not be embedded
  // or can't be downloaded, the tag stays.
  return !m_page.mayEmbed(url) || !writeStyleBlock(url, attributes);
}

// Writes nothing to the page until the download has succeeded, so the caller can still keep the
// link. The block goes straight into m_out and isn't read as markup again.
bool HtmlRewriter::writeStyleBlock(const std::string& url, string_view attributes) {
  const LogContextExitor context(m_log, "external_content");
  m_log.LogData("contentLocation1", url.c_str());
  std::string css;
  if (!m_styles.download(url, css)) {
    m_log.LogError("Failed to download style sheet");
    logMasked(m_log, "style_sheet_url", url);
    return false;
  }
  m_log.LogInfo("Successfully added content (1)");
  m_out.append("\n<style type=\"text/css\"").append(attributes).append(">\n<!--\n");
  m_out.append(css).append("\n-->\n</style>\n");
  return true;
}

// At the end of the head, so that they hold over the page's own.
void HtmlRewriter::addStyleSheets() {
  // The flag is set at the first end of a head; later ones add nothing.
  if (std::exchange(m_hasSheets, true)) return;
  for (const std::string& url : m_options.extraStyleSheets) writeStyleBlock(url, "");
}

}  // namespace tolvane
