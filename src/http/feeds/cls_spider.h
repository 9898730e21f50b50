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

namespace tolvane {

class ProgressEvent;

class ClsSpider : public _clsHttp {
 public:
  static ClsSpider* createNew() { return new ClsSpider; }

  void Initialize(const XString& domainOrUrl);
  void AddUnspidered(const XString& url);  // refused when it leads out of the domain
  // Goes on through the queue until a page came; false when the queue is empty.
  bool CrawlNext(ProgressEvent* events);
  bool RecrawlLast(ProgressEvent* events);
  bool FetchRobotsText(XString& out, ProgressEvent* events);
  void SkipUnspidered(int32_t index);

  // Patterns have "*" for any characters, and cover a whole URL.
  void AddAvoidPattern(const XString& pattern) { add(m_avoidPatterns, pattern); }
  void AddAvoidOutboundLinkPattern(const XString& pattern) { add(m_avoidOutboundPatterns, pattern); }
  void AddMustMatchPattern(const XString& pattern) { add(m_mustMatchPatterns, pattern); }

  bool GetAvoidPattern(int32_t index, XString& out) { return at(m_avoidPatterns, index, out); }
  bool GetUnspideredUrl(int32_t index, XString& out) { return at(m_unspidered, index, out); }
  bool GetSpideredUrl(int32_t index, XString& out) { return at(m_spidered, index, out); }
  bool GetFailedUrl(int32_t index, XString& out) { return at(m_failed, index, out); }
  bool GetOutboundLink(int32_t index, XString& out) { return at(m_outbound, index, out); }
  void ClearSpideredUrls();
  void ClearFailedUrls();
  void ClearOutboundLinks();

  bool GetUrlDomain(const XString& url, XString& out);
  bool GetBaseDomain(const XString& domain, XString& out);
  bool CanonicalizeUrl(const XString& url, XString& out);

  bool get_AvoidHttps() { return read(m_avoidHttps); }
  void put_AvoidHttps(bool avoid) { write(m_avoidHttps, avoid); }
  bool get_ChopAtQuery() { return read(m_chopAtQuery); }
  void put_ChopAtQuery(bool chop) { write(m_chopAtQuery, chop); }
  int32_t get_WindDownCount() { return read(m_windDownCount); }  // after so many pages nothing is queued any more
  void put_WindDownCount(int32_t pages) { write(m_windDownCount, pages); }
  void get_CacheDir(XString& out);

  void get_Domain(XString& out) { textOf(m_domain, out); }
  void get_LastUrl(XString& out) { textOf(m_lastUrl, out); }
  void get_LastModDateStr(XString& out) { textOf(m_lastModDate, out); }
  void get_LastHtml(XString& out);
  void get_LastHtmlTitle(XString& out);
  void get_LastHtmlDescription(XString& out);
  void get_LastHtmlKeywords(XString& out);
  int32_t get_NumUnspidered() { return count(m_unspidered); }
  int32_t get_NumSpidered() { return count(m_spidered); }
  int32_t get_NumFailed() { return count(m_failed); }
  int32_t get_NumOutboundLinks() { return count(m_outbound); }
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
  void processPage(const std::string& url, std::string_view html, SocketParams& sp, LogBase& log);
  Texts collectLinks(std::string_view html, LogBase& log) const;
  void sortLink(const std::string& pageUrl, const std::string& link, bool mayQueue, LogBase& log);
  bool isOutbound(std::string_view url) const;
  bool isDisallowed(const std::string& url);
  bool wasSeen(const std::string& url) const { return m_seen->has(url); }
  bool wasSeenWithOrWithoutWww(const std::string& url) const;

  std::unique_ptr<StringSeen> m_seen;
  std::deque<std::string> m_unspidered;
  Texts m_spidered, m_failed, m_outbound;
  Texts m_avoidPatterns, m_avoidOutboundPatterns, m_mustMatchPatterns;
  std::string m_domain, m_lastUrl, m_lastModDate, m_robots;
  XString m_lastHtml;
  int32_t m_windDownCount = 0;
  bool m_chopAtQuery = false, m_avoidHttps = false, m_robotsFetched = false;
};

}  // namespace tolvane
