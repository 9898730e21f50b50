// Rewrites one page for a web archive, or for an e-mail: what it shows is pointed at the parts of the message, links
// get whole addresses, and style sheets move into the page. Mail has no scripts, inline frames and comments. An object
// serves one page.
#pragma once
#include <set>
#include <string>
#include <string_view>

#include "mail/mht/style_rewrite.h"

namespace tolvane {

struct MhtOptions;

class HtmlRewriter {
 public:
  HtmlRewriter(const MhtOptions& options, bool isMail, const MhtSource& page, MhtResources& resources,
               MhtFetcher& fetcher, LogBase& log);

  std::string rewrite(std::string_view html);
  bool keepsScripts() const { return m_keepsScripts; }

 private:
  class Tag;

  // Each of these goes on behind what it has read.
  void rewriteMarkup();
  void rewriteComment();
  std::string_view takeTag();
  bool takeThrough(std::string_view closingTag, std::string_view& content, std::string_view& end);
  void rewriteElement(const Tag& tag);

  // False: the tag is not written.
  bool rewriteEndTag(const Tag& tag);
  bool rewriteTag(Tag& tag);
  bool rewriteScript(Tag& tag);
  bool rewriteFrame(Tag& tag);
  bool rewriteImage(Tag& tag);
  bool rewriteLinkTag(Tag& tag);
  void rewriteStyleOf(Tag& tag);
  void rewriteSource(Tag& tag);
  void rewriteBackground(Tag& tag);
  void rewriteLink(Tag& tag, std::string_view attribute);
  void rewriteMouseOvers(Tag& tag);

  void addStyleSheets();
  bool writeStyleBlock(const std::string& url, std::string_view attributes);

  const MhtOptions& m_options;
  const bool m_isMail;
  const MhtSource& m_page;
  MhtResources& m_resources;
  LogBase& m_log;
  StyleRewriter m_styles;
  bool m_keepsScripts = false;
  bool m_inSvg = false;      // where <image> is another element
  bool m_hasSheets = false;  // those that the script has added

  std::string_view m_html;
  size_t m_at = 0;
  int m_openQuotes = 0;                   // tags in which a quote has no end
  std::set<std::string_view> m_notFound;  // ends that don't come any more
  std::string m_out;
};

}  // namespace tolvane
