// Finds and fetches what a page refers to, over HTTP or from files. One thread at a time may use an object.
//
// Pages from the web are written by strangers: they may name nothing but http and https, and the login of the script
// goes to the host that it has asked for, not to those that a page names.
#pragma once
#include <string>
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "http/message/url_object.h"

namespace tolvane {

class LogBase;
class SocketParams;
class _clsHttp;

bool isWebUrl(std::string_view address);  // http or https
// "file:///home/a" and "file:/home/a" are /home/a.
std::string withoutFileScheme(std::string_view address);
// A URL may bring a login, which is for its server only.
std::string withoutLogin(std::string_view url);
// As an attribute of a page writes it, with "&amp;" for "&".
std::string withoutEscapes(std::string_view address);
// Up to the last "/" of a path; empty when there is none.
std::string folderOf(std::string_view path);

// Where a text with references, such as a page or a style sheet, comes from.
struct MhtSource {
  std::string base;      // a URL, or a folder with "/" at its end; empty: references stay relative
  std::string linkBase;  // the same for links that lead away from the page
  bool isFile = false;   // references are paths
  bool isFromWeb = false;

  std::string resolve(std::string_view reference) const { return resolveAgainst(base, reference); }
  std::string resolveLink(std::string_view reference) const { return resolveAgainst(linkBase, reference); }
  bool mayEmbed(std::string_view address) const;

 private:
  std::string resolveAgainst(std::string_view from, std::string_view reference) const;
};

struct Fetched {
  DataBuffer bytes;
  StringBuffer type, charset;  // as the server says
  MhtSource source;            // for the references in it
};

class MhtFetcher {
 public:
  MhtFetcher(_clsHttp& http, SocketParams& sp, LogBase& log) : m_http(http), m_sp(sp), m_log(log) {}

  // The host of this URL may see the login.
  void setHome(std::string_view url);
  // Relative paths are looked up there.
  void setFolder(std::string_view folder) { m_folder = folder; }

  // The page that the script asks for: never from the cache.
  bool getPage(std::string_view url, Fetched& out);
  // What a page names: a URL, or a path.
  bool getResource(std::string_view address, Fetched& out);

 private:
  bool request(std::string_view url, bool isPage, int32_t& status, bool& isFromCache, Fetched& out);
  bool getPageOnce(std::string_view url, Fetched& out);
  bool getFromWeb(std::string_view url, Fetched& out);
  bool getFile(std::string_view address, Fetched& out);

  _clsHttp& m_http;
  SocketParams& m_sp;
  LogBase& m_log;
  std::string withHomeLogin(std::string_view url) const;

  std::string m_folder, m_homeLogin;  // the last one as it stands in a URL, with its "@"
  UrlObject m_home;                   // the script's URL
};

// Puts the files that a local page includes in the places of its "#include" directives.
std::string withIncludes(std::string_view html, const std::string& folder, LogBase& log);

}  // namespace tolvane
