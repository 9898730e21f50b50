// The public class Spider: a crawler that the script drives page by page through one domain. Each CrawlNext fetches the
// next URL of the queue and sorts the links of the page: into the queue, or among those that lead elsewhere. Any thread
// may call it; its requests go one after the other.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/lists/string_seen.h"
#include "http/client/cls_http_base.h"
#include "http/message/url_object.h"

namespace tolvane {

class ProgressEvent;
class RobotRules;

/// Walks through the pages of a website, link by link.
class ClsSpider : public _clsHttp {
 public:
  static ClsSpider* createNew() { return new ClsSpider; }

  /// Begins with a page, or with a host, whose first page you then give to `AddUnspidered`.
  void Initialize(const XString& domainOrUrl);
  /// Puts a page of the same host into the queue.
  void AddUnspidered(const XString& url);
  /// Fetches the next page of the queue and queues its links. False when the queue is empty.
  bool CrawlNext(ProgressEvent* events);
  /// Fetches the last page once more.
  bool RecrawlLast(ProgressEvent* events);
  /// The `robots.txt` of the host, with its rules for programs such as this one.
  bool FetchRobotsText(XString& out, ProgressEvent* events);
  /// Takes a page out of the queue.
  void SkipUnspidered(int32_t index);

  /// URLs that fit the pattern are passed over. `*` stands for any characters, and the pattern covers the whole URL.
  void AddAvoidPattern(const XString& pattern) { add(m_avoidPatterns, pattern); }
  /// Links to other hosts that fit the pattern are not listed.
  void AddAvoidOutboundLinkPattern(const XString& pattern) { add(m_avoidOutboundPatterns, pattern); }
  /// Only URLs that fit one of these patterns are fetched.
  void AddMustMatchPattern(const XString& pattern) { add(m_mustMatchPatterns, pattern); }

  /// A pattern of `AddAvoidPattern` by its index.
  bool GetAvoidPattern(int32_t index, XString& out) { return at(m_avoidPatterns, index, out); }
  /// A page that waits in the queue, by its index.
  bool GetUnspideredUrl(int32_t index, XString& out) { return at(m_unspidered, index, out); }
  /// A page that was fetched, by its index.
  bool GetSpideredUrl(int32_t index, XString& out) { return at(m_spidered, index, out); }
  /// A page that could not be fetched, by its index.
  bool GetFailedUrl(int32_t index, XString& out) { return at(m_failed, index, out); }
  /// A link to another host by its index.
  bool GetOutboundLink(int32_t index, XString& out) { return at(m_outbound, index, out); }
  /// Forgets the pages that were fetched.
  void ClearSpideredUrls();
  /// Forgets the pages that could not be fetched.
  void ClearFailedUrls();
  /// Forgets the links to other hosts.
  void ClearOutboundLinks();

  /// The host in a URL.
  bool GetUrlDomain(const XString& url, XString& out);
  /// The last two or three parts of a host name, such as `example.co.uk`.
  bool GetBaseDomain(const XString& domain, XString& out);
  /// A URL in the form in which the queue keeps it.
  bool CanonicalizeUrl(const XString& url, XString& out);

  /// Passes over pages that need TLS.
  bool get_AvoidHttps() { return read(m_avoidHttps); }
  void put_AvoidHttps(bool avoid) { write(m_avoidHttps, avoid); }
  /// Cuts URLs at `?`, so that a page counts once.
  bool get_ChopAtQuery() { return read(m_chopAtQuery); }
  void put_ChopAtQuery(bool chop) { write(m_chopAtQuery, chop); }
  /// After so many pages no new ones are queued; 0: no limit.
  int32_t get_WindDownCount() { return read(m_windDownCount); }
  void put_WindDownCount(int32_t pages) { write(m_windDownCount, pages); }
  /// A folder that keeps the pages for the next time.
  void get_CacheDir(XString& out);

  /// The host that is walked through.
  void get_Domain(XString& out) { textOf(m_domain, out); }
  /// The URL of the page that was fetched last.
  void get_LastUrl(XString& out) { textOf(m_lastUrl, out); }
  /// When the last page was changed, as the server says.
  void get_LastModDateStr(XString& out) { textOf(m_lastModDate, out); }
  /// The page that was fetched last.
  void get_LastHtml(XString& out);
  /// The title of the last page.
  void get_LastHtmlTitle(XString& out);
  /// The description in the head of the last page.
  void get_LastHtmlDescription(XString& out);
  /// The keywords in the head of the last page.
  void get_LastHtmlKeywords(XString& out);
  /// How many pages wait in the queue.
  int32_t get_NumUnspidered() { return count(m_unspidered); }
  /// How many pages were fetched.
  int32_t get_NumSpidered() { return count(m_spidered); }
  /// How many pages could not be fetched.
  int32_t get_NumFailed() { return count(m_failed); }
  /// How many links to other hosts were found.
  int32_t get_NumOutboundLinks() { return count(m_outbound); }
  /// The number of patterns of `AddAvoidPattern`.
  int32_t get_NumAvoidPatterns() { return count(m_avoidPatterns); }

  void setUserAgent(const char* name) override;
  void releaseResources() override;

 private:
  using Texts = std::vector<std::string>;
  ClsSpider();

  // For the lists, and the texts.
  void add(Texts& list, const XString& text);
  template <class List>
  bool at(const List& list, int32_t index, XString& out) {
    const CritSecExitor lock(this);
    if (index < 0 || size_t(index) >= list.size()) return false;
    textOf(list[size_t(index)], out);
    return true;
  }
  template <class List>
  int32_t count(const List& list) {
    const CritSecExitor lock(this);
    return int32_t(list.size());
  }
  void textOf(const std::string& text, XString& out);

  // These need the lock, which a request lends.
  bool queue(std::string_view url);
  bool crawl(size_t position, SocketParams& sp, LogBase& log);
  bool fetchRobots(SocketParams& sp, LogBase& log);
  void processPage(std::string url, std::string_view html, SocketParams& sp, LogBase& log);
  Texts collectLinks(std::string_view html, LogBase& log) const;
  void sortLink(const std::string& pageUrl, const std::string& link, RobotRules& robots, bool mayQueue, LogBase& log);
  bool isOutbound(std::string_view url) const;
  bool addSeen(std::string_view url);  // false when it was there
  bool wasSeen(std::string_view url) const;
  bool wasSeenWithOrWithoutWww(const std::string& url) const;

  std::unique_ptr<StringSeen> m_seen;
  std::deque<std::string> m_unspidered;
  Texts m_spidered, m_failed, m_outbound;
  Texts m_avoidPatterns, m_avoidOutboundPatterns, m_mustMatchPatterns;
  UrlObject m_start;  // the first URL
  std::string m_domain, m_lastUrl, m_lastModDate, m_robots;
  XString m_lastHtml;
  int32_t m_windDownCount = 0;
  bool m_chopAtQuery = false, m_avoidHttps = false, m_robotsFetched = false;
};

}  // namespace tolvane
