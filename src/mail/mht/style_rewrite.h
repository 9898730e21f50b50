// Rewrites the styles of a page for a web archive: imported sheets take the places of their @import rules, and
// backgrounds become parts of the archive. One object serves one page.
#pragma once
#include <set>
#include <string>
#include <string_view>

namespace tolvane {

class LogBase;
class MhtFetcher;
class MhtResources;
struct MhtSource;

class StyleRewriter {
 public:
  StyleRewriter(bool embedsBackgrounds, MhtResources& resources, MhtFetcher& fetcher, LogBase& log)
      : m_embedsBackgrounds(embedsBackgrounds), m_resources(resources), m_fetcher(fetcher), m_log(log) {}

  // The content of a style element of the page.
  std::string rewrite(std::string_view css, const MhtSource& page) { return rewriteSheet(css, page, false, 0); }
  // A sheet that the page names, as the content of such an element: nothing in it ends the element.
  bool download(const std::string& url, std::string& css);

 private:
  class Pass;
  // One that has moved into the page takes the addresses of everything that it names along.
  std::string rewriteSheet(std::string_view css, const MhtSource& source, bool hasMoved, int level);
  bool load(std::string_view url, int level, std::string& css);

  const bool m_embedsBackgrounds;
  MhtResources& m_resources;
  MhtFetcher& m_fetcher;
  LogBase& m_log;
  std::set<std::string> m_imported;
};

}  // namespace tolvane
