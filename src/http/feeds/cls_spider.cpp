/*
 * Crawls a site one page per call: crawl takes a URL from m_unspidered and fetches it, then
 * processPage has collectLinks gather the links and sortLink put each into the queue, into
 * m_outbound or aside. m_seen remembers pages in the form that pageOf gives, so a link met again
 * is not queued twice. m_domain, set by Initialize or by the first URL queued, decides what lies
 * inside the site. The rules of robots.txt are fetched before the first page and again after
 * Initialize. A crawl needs a URL in the queue, from AddUnspidered or from Initialize with a URL.
 */
#include "http/feeds/cls_spider.h"

#include <algorithm>

#include "core/call/light_frame.h"
#include "core/call/waiting_frame.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "docs/html/html_entities.h"
#include "docs/html/html_help.h"
#include "docs/html/html_tag.h"
#include "http/feeds/robot_rules.h"
#include "http/message/canonical_url.h"
#include "http/message/header_line.h"
#include "http/message/url_object.h"
#include "text/content_coding.h"
#include "text/host_name.h"

namespace tolvane {
namespace {

bool contains(std::string_view text, std::string_view part) { return findNoCase(text, part) != text.npos; }

// An empty list matches nothing. That suits the avoid lists, but sortLink has to ask first whether
// m_mustMatchPatterns is empty, or it would drop every link.
bool matchesAny(const std::string& url, const std::vector<std::string>& patterns) {
  return std::ranges::any_of(patterns,
                             [&](const std::string& p) { return wildcardMatch(url.c_str(), p.c_str(), false); });
}

std::string hostOf(std::string_view url) {
  StringBuffer host;
  UrlObject::getDomain(url, host);
  return std::string(trimmedView(host.view()));
}

// The domain is as the script gave it, perhaps with a port.
bool isInside(const std::string& host, std::string_view domain) {
  const size_t colon = domain.find(':');
  // With one colon or none, both searches give the same position: "example.com:8080" becomes
  // "example.com", and a name without a colon stays whole.
  if (colon == domain.rfind(':')) domain = domain.substr(0, colon);  // else it is an IPv6 address
  const std::string name = sentHostName(domain);
  return !name.empty() && (sameNoCase(host, name) || (host.size() > name.size() && host.ends_with("." + name)));
}

// One page, however its address is written.
std::string pageOf(std::string_view url) {
  std::string page = requestLineText(url);
  const size_t host = page.find("//");
  const size_t path = host == page.npos ? 0 : page.find('/', host + 2);
  for (size_t i = 0; i < std::min(path, page.size()); ++i) page[i] = asciiLower(page[i]);
  return page;
}

// What is no page, or belongs to advertising.
bool isSkipped(std::string_view url) {
  for (const std::string_view start : {"mailto:", "ftp:", "javascript"})
    if (beginsNoCase(url, start)) return true;
  // These parts count wherever they stand in the link, in its path or query as well as in its
  // host.
  for (const std::string_view part : {"google", "overture", "doubleclick", "2o7.net"})
    if (contains(url, part)) return true;
  constexpr std::string_view kFiles[] = {".zip", ".exe", ".jpg", ".gif", ".jar", ".msi",
                                         ".doc", ".pdf", ".cab", ".psd", ".eps"};
  return std::ranges::any_of(kFiles, [&](std::string_view end) {
    // The test of the sizes must come first. For a link of 3 characters and ".zip", 3 - 4 wraps
    // round to npos, which is also what findNoCase gives for no match, so the link would pass for
    // a file.
    return url.size() > end.size() && findNoCase(url, end) == url.size() - end.size();
  });
}

// A page has hundreds of links: who wonders about one asks for a verbose log.
void logDropped(const std::string& url, const char* why, LogBase& log) {
  if (!log.m_verboseLogging) return;
  log.LogInfo(why);
  logMasked(log, "url", url);
}

// Where the tag of a link leads; empty for nowhere.
std::string targetOf(std::string_view tag) {
  std::string text;
  appendDecodedNumbers(HtmlTag(tag).valueOf("href"), text);
  std::erase_if(text, [](char c) { return c == '\n' || c == '\r' || c == '\t'; });  // an editor has broken a long one
  StringBuffer target(text);
  target.replaceAllOccurrences("&amp;", "&");
  target.replaceChar('\\', '/');
  return std::string(target.view());
}

// Links of a portal that lead through its counter of clicks.
std::string unwrapRedirectLink(const std::string& link) {
  const auto behind = [&](std::string_view mark) {
    const size_t at = link.find(mark);
    if (at == link.npos) return link;
    StringBuffer target(std::string_view(link).substr(at + mark.size()));
    ContentCoding::urlDecodeSb(target);
    return std::string(target.view());
  };
  for (const std::string_view portal : {"http://rds.yahoo.com/", "http://us.rd.yahoo.com/"})
    if (link.starts_with(portal)) return behind("/*");
  return link.starts_with("/redir.php?") ? behind("url=") : link;
}

// What the links of a page are relative to, if it says so.
std::string baseOf(std::string_view html) {
  // The step of 5 passes over "<base" itself, so that a tag which is refused, such as
  // "<basefont>", is not found again. The first tag with a target wins.
  for (size_t at; (at = findNoCase(html, "<base")) != html.npos; html.remove_prefix(5)) {
    html.remove_prefix(at);
    if (html.size() < 6 || !isTextSpace(html[5])) continue;
    // If the tag is never closed, npos + 1 wraps to 0, which the next line takes as no target.
    const size_t length = html.find('>') + 1;
    if (const std::string target = length ? targetOf(html.substr(0, length)) : ""; !target.empty()) return target;
  }
  return {};
}

}  // namespace

ClsSpider::ClsSpider() : m_seen(StringSeen::createNewObject(1000)) {
  put_ReadTimeout(10);
  put_ConnectTimeout(10);
  put_MimicFireFox(true);
  put_FollowRedirects(true);
  put_MaxResponseSize(300000);
  put_UpdateCache(true);
  put_FetchFromCache(true);
  put_MaxUrlLen(300);
}

// A name set here also ends the imitation of a browser, which the constructor turns on for
// Firefox.
void ClsSpider::setUserAgent(const char* name) {
  _clsHttp::setUserAgent(name);
  put_MimicFireFox(false);
  put_MimicIE(false);
}

// Empties the lists but leaves m_seen alone, so links to pages met before are still dropped
// afterwards; Initialize is what forgets them.
void ClsSpider::releaseResources() {
  const CritSecExitor lock(this);
  _clsHttp::releaseResources();
  for (Texts* list :
       {&m_spidered, &m_failed, &m_outbound, &m_avoidPatterns, &m_avoidOutboundPatterns, &m_mustMatchPatterns})
    list->clear();
  m_unspidered.clear();
}

// ---- Lists and properties ----

void ClsSpider::add(Texts& list, const XString& text) {
  const CritSecExitor lock(this);
  list.emplace_back(text.view());
}

void ClsSpider::textOf(const std::string& text, XString& out) {
  const CritSecExitor lock(this);
  out.setFromUtf8N(text.data(), text.size());
}

void ClsSpider::get_CacheDir(XString& out) { GetCacheRoot(0, out); }

void ClsSpider::get_LastHtml(XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(m_lastHtml);
}

static void takeText(const StringBuffer& html, XString& out) {
  std::string text;
  appendDecodedHtml(html.view(), Nbsp::kCharacter, text);
  out.setFromUtf8N(text.data(), text.size());
}

void ClsSpider::get_LastHtmlTitle(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer title;
  _qxHtmlHelp::getTitle(m_lastHtml.view(), title);
  takeText(title, out);
}

void ClsSpider::get_LastHtmlDescription(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer description;
  _qxHtmlHelp::getDescription(m_lastHtml.view(), description);
  takeText(description, out);
}

void ClsSpider::get_LastHtmlKeywords(XString& out) {
  const CritSecExitor lock(this);
  StringBuffer keywords;
  _qxHtmlHelp::getKeywords(m_lastHtml.view(), keywords);
  takeText(keywords, out);
}

// Pages cleared here stay in m_seen, so links to them are not queued again. The size of m_spidered
// is also what processPage compares with m_windDownCount, so that count starts anew.
void ClsSpider::ClearSpideredUrls() {
  const LightFrame frame(*this, "ClearSpideredUrls");
  m_spidered.clear();
}

void ClsSpider::ClearFailedUrls() {
  const LightFrame frame(*this, "ClearFailedUrls");
  m_failed.clear();
}

void ClsSpider::ClearOutboundLinks() {
  const CritSecExitor lock(this);
  m_outbound.clear();
}

void ClsSpider::SkipUnspidered(int32_t index) {
  const CritSecExitor lock(this);
  // An index out of range is ignored. The URL that is removed stays in m_seen, so a later link
  // does not bring it back.
  if (index >= 0 && size_t(index) < m_unspidered.size()) m_unspidered.erase(m_unspidered.begin() + index);
}

// ---- URLs ----

bool ClsSpider::GetUrlDomain(const XString& url, XString& out) {
  StringBuffer domain;
  UrlObject::getDomain(url.view(), domain);
  return !domain.isEmpty() && out.takeUtf8Sb(domain);
}

bool ClsSpider::GetBaseDomain(const XString& domain, XString& out) {
  StringBuffer base;
  UrlObject::getBaseDomain(domain.view(), base);
  return out.takeUtf8Sb(base);
}

bool ClsSpider::CanonicalizeUrl(const XString& url, XString& out) {
  WaitingFrame frame(*this, "CanonicalizeUrl", nullptr);
  StringBuffer canonical;
  canonicalizeUrl(url.view(), frame.sp, frame.log, canonical);
  return frame.done(out.takeUtf8Sb(canonical));
}

bool ClsSpider::isOutbound(std::string_view url) const {
  // What does not begin with "http" counts as inside, an empty text too. crawl relies on this when
  // there was no redirect and its target is empty.
  return beginsNoCase(url, "http") && !isInside(hostOf(url), m_domain);
}

// ---- The queue ----

void ClsSpider::Initialize(const XString& domainOrUrl) {
  const LightFrame frame(*this, "Initialize");
  frame.log.LogDataX("domain", domainOrUrl);
  m_unspidered.clear();
  for (Texts* list : {&m_outbound, &m_spidered, &m_failed}) list->clear();
  m_start.clear();
  // This must come before queue below, which marks the start URL as seen; otherwise the mark would
  // be lost and a link back to the start would queue it again.
  m_seen.reset(StringSeen::createNewObject(1000));
  // m_robots keeps its old text for now; the cleared flag makes the next crawl fetch it anew
  // before use.
  m_robotsFetched = false;
  const std::string_view text = domainOrUrl.view();
  const bool isUrl = beginsNoCase(text, "http");
  m_domain = isUrl ? hostOf(text) : std::string(text);
  // A bare domain queues nothing, so AddUnspidered has to supply the first URL.
  if (isUrl) queue(text);
}

void ClsSpider::AddUnspidered(const XString& url) {
  MethodFrame frame(*this, "AddUnspidered");
  logMasked(frame.log, "url", url.view());
  frame.done(queue(url.view()) || refuse("The URL leads out of the domain.", frame.log));
}

bool ClsSpider::queue(std::string_view url) {
  const std::string host = hostOf(url);
  // Without Initialize, the first URL that has a host sets the domain for those that follow.
  if (m_domain.empty()) m_domain = host;
  if (!host.empty() && !isInside(host, m_domain)) return false;
  // m_start keeps the first URL that begins with "http". It goes along with each request and gives
  // fetchRobots the place of robots.txt.
  if (LogNull quiet; m_start.m_host.isEmpty() && beginsNoCase(url, "http")) m_start.loadUrl(url, quiet);
  m_unspidered.emplace_back(url);
  // The result is ignored on purpose: a URL seen before is queued all the same, which RecrawlLast
  // needs.
  addSeen(url);
  return true;
}

// ---- Crawling ----

bool ClsSpider::CrawlNext(ProgressEvent* events) {
  CommandFrame frame(*this, "CrawlNext", events);
  return frame.done(frame.begun() && crawl(0, frame.sp, frame.log));
}

bool ClsSpider::RecrawlLast(ProgressEvent* events) {
  CommandFrame frame(*this, "RecrawlLast", events);
  if (!frame.begun()) return frame.done(false);
  if (m_lastUrl.empty()) return frame.done(refuse("No URL to re-crawl", frame.log));
  if (!queue(std::string(m_lastUrl))) return frame.done(refuse("The last URL leads out of the domain.", frame.log));
  // queue has put the URL at the end, so it is crawled from there, ahead of those waiting: with 3
  // waiting it becomes the fourth, at position 3. If it fails, the loop in crawl ends there and
  // does not go on to the others.
  return frame.done(crawl(m_unspidered.empty() ? 0 : m_unspidered.size() - 1, frame.sp, frame.log));
}

bool ClsSpider::crawl(size_t position, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "_crawl");
  m_lastHtml.clear();
  if (!m_robotsFetched) fetchRobots(sp, log);
  m_lastUrl.clear();
  while (position < m_unspidered.size()) {
    if (sp.m_aborted) return false;
    // Takes a copy, since the next statement erases the element from the queue.
    const std::string url = m_lastUrl = m_unspidered[position];
    m_unspidered.erase(m_unspidered.begin() + ptrdiff_t(position));
    m_lastModDate.clear();
    logMasked(log, "url", url);
    XString html;
    if (!httpRequestStr("GET", XString(url.c_str()), html, sp, log, &m_start)) {
      // m_seen no longer has the URL if Initialize ran during the request; it then belongs to an
      // earlier crawl and must not enter the new queue. The position is held within the size
      // because the queue may have become shorter meanwhile.
      if (sp.m_aborted && wasSeen(url)) {  // the next call goes on with it
        m_unspidered.insert(m_unspidered.begin() + ptrdiff_t(std::min(position, m_unspidered.size())), url);
        return false;
      }
      m_failed.push_back(url);
      // The failed URL has left the queue, so the next one now stands at the same position and is
      // tried within this call.
      continue;
    }
    // Must come before processPage, whose test of m_windDownCount counts the present page too.
    m_spidered.push_back(url);
    StringBuffer date, finalUrl;
    if (m_lastResult.m_responseHeader.getFieldValue("Last-Modified", date)) m_lastModDate = date.getString();
    if (m_lastResult.wasRedirected()) m_lastResult.getFinalRedirectUrl(finalUrl);
    if (const std::string target(finalUrl.view()); isOutbound(target)) {
      // A page that was redirected out of the domain counts as spidered, but its links are not
      // read; only its address is noted.
      if (!matchesAny(target, m_avoidOutboundPatterns)) m_outbound.push_back(target);
    } else {
      processPage(target.empty() ? url : target, html.view(), sp, log);
    }
    m_lastHtml.copyFromX(html);
    return true;
  }
  return refuse("No unspidered URLs remaining.", log);
}

void ClsSpider::processPage(std::string url, std::string_view html, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "processPage");
  // With a count of 10, the tenth page may still queue links and the eleventh may not; 0 means no
  // limit.
  const bool mayQueue = m_windDownCount == 0 || int64_t(m_spidered.size()) <= m_windDownCount;
  if (!m_robotsFetched) fetchRobots(sp, log);  // Initialize was called meanwhile
  XString ownName;
  get_UserAgent(ownName);
  RobotRules robots(m_robots, ownName.view());
  if (const std::string base = baseOf(html); !base.empty()) {
    StringBuffer whole;
    // A base may itself be relative, so it is joined to the address of the page before the links
    // are joined to it.
    UrlObject::combineUrl(url, base, whole);
    url = whole.getString();
  }
  for (const std::string& link : collectLinks(html, log)) sortLink(url, link, robots, mayQueue, log);
}

ClsSpider::Texts ClsSpider::collectLinks(std::string_view html, LogBase& log) const {
  const LogContextExitor context(log, "collectHyperlinks");
  Texts links;
  const std::unique_ptr<StringSeen> found(StringSeen::createNewObject(100));
  bool quotesPair = true, commentsEnd = true;
  for (size_t at; (at = findNoCase(html, "<a")) != html.npos;) {
    // Skips a comment that begins before the next "<a", so links inside it are not found. If it
    // has no end, commentsEnd turns false and the text is read as though no comment had begun;
    // without that flag the loop would stay at this place for ever.
    if (const size_t comment = commentsEnd ? html.substr(0, at).find("<!--") : html.npos; comment != html.npos) {
      const size_t end = html.find("-->", comment);
      commentsEnd = end != html.npos;
      if (commentsEnd) html.remove_prefix(end + 3);
      continue;
    }
    html.remove_prefix(at);
    // Tags such as "<abbr" are no links; stepping over two characters keeps the search moving.
    if (html.size() < 3 || !isTextSpace(html[2])) {
      html.remove_prefix(2);
      continue;
    }
    size_t length = quotesPair ? htmlTagLength(html) : 0;
    if (length == 0) {
      quotesPair = false;  // no further search to the end of the page
      length = html.find('>') + 1;
    }
    // No ">" is left (npos + 1 is 0), so no later tag can be complete either.
    if (length == 0) break;
    std::string link = targetOf(html.substr(0, length));
    html.remove_prefix(length);
    if (link.starts_with('#')) continue;
    // Tested before the link is cut below, so a pattern can match a query that m_chopAtQuery is
    // about to remove.
    const char* why = matchesAny(link, m_avoidPatterns) ? "Excluded by avoid pattern."
                      : contains(link, "ftp:")          ? "Skipping FTP links."
                                                        : nullptr;
    // "a.html?x=1#top" becomes "a.html" with m_chopAtQuery and "a.html?x=1" without it. If neither
    // sign occurs, npos is held to the size and nothing is cut.
    link.resize(std::min(link.find_first_of(m_chopAtQuery ? "#?" : "#"), link.size()));
    if (!why && m_avoidHttps && contains(link, "https:")) why = "Skipping because of AvoidHttps property.";
    if (why) {
      logDropped(link, why, log);
      continue;
    }
    link = unwrapRedirectLink(std::string(trimmedView(link)));
    // Keeps the first of equal links, in the order of the page.
    if (!link.empty() && found->addString(StringBuffer(link))) links.push_back(std::move(link));
  }
  return links;
}

void ClsSpider::sortLink(const std::string& pageUrl, const std::string& link, RobotRules& robots, bool mayQueue,
                         LogBase& log) {
  if (isSkipped(link)) return logDropped(link, "Skipping this URL..", log);
  std::string url = link;
  if (!beginsNoCase(link, "http:") && !beginsNoCase(link, "https:")) {
    StringBuffer whole;
    UrlObject::combineUrl(pageUrl, link, whole);
    if (whole.isEmpty()) {
      refuse("Failed to get the full URL.", log);
      return;
    }
    url = whole.getString();
    if (!beginsNoCase(url, "http")) return logDropped(link, "Skipping this URL..", log);  // "tel:", "data:"
  }
  // collectLinks tested the link as it was written; a pattern that names the host can match a
  // relative link only now that it is whole.
  if (matchesAny(url, m_avoidPatterns)) return logDropped(url, "Excluded by avoid pattern.", log);
  if (!m_mustMatchPatterns.empty() && !matchesAny(url, m_mustMatchPatterns))
    return logDropped(url, "Excluded by must-match pattern.", log);
  // Cut once more, because decoding the target of a redirecting link can bring in a new "#".
  url.resize(std::min(url.find('#'), url.size()));
  // From here on the URL counts as seen, even if robots.txt or the wind-down drops it below. One
  // dropped by the patterns above is not marked, so it gets another chance once the patterns
  // change.
  if (!addSeen(url)) return logDropped(url, "Already visited. Skipping...", log);
  // Outbound links leave before the robots check, since those rules hold for the crawled site
  // only.
  if (isOutbound(url)) {
    if (matchesAny(url, m_avoidOutboundPatterns)) return logDropped(url, "Excluded by avoid-out pattern", log);
    m_outbound.push_back(url);
    return;
  }
  UrlObject parts;
  StringBuffer path;
  parts.crackUrl(url);
  parts.getPathWithQuery(path);
  const char* const why = !robots.allows(path.view()) ? "Excluded by robots.txt"
                          : !mayQueue ? "No new pages are queued, because of the WindDownCount property."
                          : wasSeenWithOrWithoutWww(url) ? "Already visited. Skipping..."
                                                         : nullptr;
  if (why) return logDropped(url, why, log);
  m_unspidered.push_back(url);
}

bool ClsSpider::addSeen(std::string_view url) { return m_seen->addString(StringBuffer(pageOf(url))); }
bool ClsSpider::wasSeen(std::string_view url) const { return m_seen->has(pageOf(url)); }

bool ClsSpider::wasSeenWithOrWithoutWww(const std::string& url) const {
  std::string other = url;
  if (const size_t www = url.find("//www."); www != url.npos)
    other.erase(www + 2, 4);
  else if (const size_t slashes = url.find("//"); slashes != url.npos)
    other.insert(slashes + 2, "www.");
  else
    return false;
  return wasSeen(other);
}

// ---- robots.txt ----

bool ClsSpider::FetchRobotsText(XString& out, ProgressEvent* events) {
  CommandFrame frame(*this, "FetchRobotsText", events);
  const bool ok = frame.begun() && fetchRobots(frame.sp, frame.log);
  // out is written only on success; a missing or blank robots.txt counts as failure.
  if (ok) textOf(m_robots, out);
  return frame.done(ok);
}

bool ClsSpider::fetchRobots(SocketParams& sp, LogBase& log) {
  if (m_robotsFetched) {
    log.LogInfo("Returning cached-in-memory robots.txt");
    return !m_robots.empty();
  }
  // Set before the request, so a failed fetch is not repeated for each page. If Initialize clears
  // the flag while the request runs, it stays cleared, and processPage fetches again.
  m_robotsFetched = true;
  StringBuffer url;
  const bool hasStart = !m_start.m_host.isEmpty();
  UrlObject::combineUrl(hasStart ? m_start.m_url.view() : "http://" + m_domain, "/robots.txt", url);
  logMasked(log, "robotsUrl", url.view());
  const CacheControl kept = m_control.m_cacheControl;
  // The constructor turns the cache on for pages; for this request it is neither read nor written.
  m_control.m_cacheControl.m_fetchFromCache = m_control.m_cacheControl.m_updateCache = false;
  XString text;
  const bool ok = httpRequestStr("GET", XString(url.getString()), text, sp, log, &m_start);
  // Only the two flags are put back, so a change made to other cache settings during the request
  // is not undone.
  m_control.m_cacheControl.m_fetchFromCache = kept.m_fetchFromCache;
  m_control.m_cacheControl.m_updateCache = kept.m_updateCache;
  m_robots = ok ? trimmedView(text.view()) : "";
  log.LogInfo(ok ? "Fetched robots.txt" : "No robots.txt found");
  return !m_robots.empty();
}

}  // namespace tolvane
