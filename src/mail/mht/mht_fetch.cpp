/*
 * Gets pages and what they show, over HTTP or from files, and gives each result a source that says
 * what its references are relative to. The home has to be set, as getPage() does first, before
 * getResource() asks for the parts, because its login is lent to requests that go to the same
 * server. The function request() does the HTTP work for both and leaves it to its callers which
 * status counts as success. The free functions take addresses apart and expand server-side
 * includes.
 */
#include "mail/mht/mht_fetch.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/call/io_params.h"
#include "core/log/mask.h"
#include "core/log/refuse.h"
#include "core/object/lent_locks.h"
#include "core/string/finder.h"
#include "core/string/replace.h"
#include "core/string/text_view.h"
#include "docs/html/html_help.h"
#include "http/client/cls_cache.h"
#include "http/client/cls_http_base.h"
#include "http/client/http_client.h"
#include "http/message/url_object.h"
#include "io/file_sys.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

using std::string_view;

namespace {

// Escapes blanks, control characters and bytes from 127 on: a space becomes %20. A "%" stays, so
// escapes in the URL are not escaped twice.
std::string forRequest(string_view url) {
  std::string out;
  for (const char c : url) {
    if (uint8_t(c) > 32 && uint8_t(c) < 127) {
      out += c;
    } else {
      out.append({'%', kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]});
    }
  }
  return out;
}

constexpr int kMostIncludes = 20;  // inside each other

// The list holds the files that are being expanded right now, so a file can't include itself,
// directly or through others, but may come twice in a row. Paths in included files are relative to
// the same folder too. A file that can't be loaded leaves nothing in its place.
std::string expandIncludes(string_view html, const std::string& folder, std::vector<std::string>& open, LogBase& log) {
  constexpr string_view kStart = "<!--#include";
  std::string out;
  for (size_t at; (at = findNoCase(html, kStart)) != html.npos;) {
    out += html.substr(0, at);
    html.remove_prefix(at);
    const size_t end = html.find("-->");
    if (end == html.npos) {
      html.remove_prefix(kStart.size());
      break;
    }
    // The directive is turned into a tag so that the tag functions can read its file attribute.
    std::string directive("<include");
    directive.append(html.substr(kStart.size(), end - kStart.size())).append(">");
    html.remove_prefix(end + 3);
    log.LogData("ssinclude", directive.c_str());
    StringBuffer tag, name, text;
    _qxHtmlHelp::cleanTagText(directive, tag, log);
    _qxHtmlHelp::getSpacedAttrValue(tag.view(), "file", name);
    XString path;
    FileSys::resolveAgainstDir(XString(folder.c_str()), XString(name.getString()), path);
    log.LogDataX("loadingIncludeFile", path);
    const std::string file(path.view());
    if (name.isEmpty() || open.size() == kMostIncludes || std::ranges::count(open, file) ||
        !text.loadFromFile(path, log))
      continue;
    open.push_back(file);
    out += expandIncludes(text.view(), folder, open, log);
    open.pop_back();
  }
  return out.append(html);
}

}  // namespace

bool isWebUrl(string_view address) { return beginsNoCase(address, "http:") || beginsNoCase(address, "https:"); }

std::string withoutFileScheme(string_view address) {
  if (!beginsNoCase(address, "file:")) return std::string(address);
  address.remove_prefix(5);
  while (address.starts_with("//")) address.remove_prefix(1);
  return std::string(address);
}

namespace {

// The login in a URL, with the "@" behind it.
string_view loginIn(string_view url) {
  // Without "://" the sum wraps around to 2, which the next line catches.
  const size_t start = isWebUrl(url) ? url.find("://") + 3 : url.npos;
  if (start < 3 || start >= url.size()) return {};
  // The host ends at the first "/", "?" or "#", so an "@" in the path doesn't count. Without an
  // "@", npos + 1 is 0 and the result is empty.
  const string_view host = url.substr(start, url.find_first_of("/?#", start) - start);
  return host.substr(0, host.rfind('@') + 1);
}

}  // namespace

std::string withoutLogin(string_view url) {
  std::string out(url);
  if (const string_view login = loginIn(url); !login.empty())
    out.erase(size_t(login.data() - url.data()), login.size());
  return out;
}

// Addresses come as the HTML writes them: "a?x=1&amp;y=2" stands for "a?x=1&y=2".
std::string withoutEscapes(string_view address) {
  std::string out(address);
  for (const string_view escape : {"&amp;", "&#38;", "&#038;"}) replaceAll(out, escape, "&");
  return out;
}

// The slash stays, so that a name can be appended. A path without one gives an empty folder.
std::string folderOf(string_view path) { return std::string(path.substr(0, path.rfind('/') + 1)); }

// ---- References ----

bool MhtSource::mayEmbed(string_view address) const {
  // A page from the web gets nothing from the local disk. For other pages, fragments and schemes
  // such as "mailto:" are ruled out.
  if (isWebUrl(address)) return true;
  return !isFromWeb && !address.empty() && address[0] != '#' &&
         (!UrlObject::hasScheme(address) || beginsNoCase(address, "file:"));
}

std::string MhtSource::resolveAgainst(string_view from, string_view reference) const {
  if (reference.starts_with('#') || UrlObject::hasScheme(reference)) return std::string(reference);
  if (isWebUrl(from)) {
    StringBuffer url;
    UrlObject::combineUrl(from, reference.empty() ? "./" : reference, url);
    return std::string(url.view());
  }
  if (reference.starts_with("//")) return "http:" + std::string(reference);
  std::string path(reference);
  if (isFile) std::replace(path.begin(), path.end(), '\\', '/');
  if (isFile && path.starts_with('/') && !beginsNoCase(from, "file:")) return "file://" + path;
  if (!from.empty() && path.starts_with('/')) path.erase(0, 1);
  return std::string(from) + path;
}

// ---- Over HTTP ----

void MhtFetcher::setHome(string_view url) {
  if (isWebUrl(url)) m_home.loadUrl(url, m_log);
  m_homeLogin = loginIn(url);
}

// What belongs to the page lies on its server, mostly, and wants the same login.
std::string MhtFetcher::withHomeLogin(string_view url) const {
  std::string out(url);
  UrlObject parts;
  // A URL that can't be parsed is reported by request(), which parses it again.
  LogNull quiet;
  if (m_homeLogin.empty() || !loginIn(url).empty() || !parts.loadUrl(url, quiet)) return out;
  return m_home.origin().trusts(parts.origin()) ? out.insert(out.find("://") + 3, m_homeLogin) : out;
}

bool MhtFetcher::request(string_view url, bool isPage, int32_t& status, bool& isFromCache, Fetched& out) {
  const LogContextExitor context(m_log, "quickRequest");
  if (m_sp.m_monitor) m_sp.m_monitor->progressInfo("DownloadingUrl", std::string(url).c_str());
  const std::string text = forRequest(withHomeLogin(url));
  HttpResult result;
  UrlObject parts;
  if (!parts.loadUrl(text, m_log)) return false;
  parts.takeLoginOf(m_home);

  CacheControl& cache = m_http.m_control.m_cacheControl;
  // The cache settings of m_http are changed just while the client is built, and put back before
  // the request runs. A page is not taken from the cache, but if there is a cache root, storing is
  // switched on for it as for the rest.
  const CacheControl kept = cache;
  if (isPage) cache.m_fetchFromCache = cache.m_updateCache = false;
  if (m_http.m_control.m_cache->get_NumRoots() > 0) cache.m_updateCache = true;
  HttpClient client(m_http, result, m_sp, m_log);
  cache = kept;
  if (!isPage) client.keepLoginsFor(m_home.origin());
  const bool ok = client.quickRequest("GET", parts, out.bytes);

  status = result.m_responseHeader.getStatusCode();
  isFromCache = result.isFromCache();
  if (status) m_log.LogDataLong("HttpResponseCode", status);
  out.type.clear();
  result.m_responseHeader.getFieldValue("Content-Type", out.type);
  // The copy is needed because the view points into out.type itself. "Text/HTML; charset=utf-8"
  // ends up as "text/html".
  out.type.setString(std::string(trimmedView(out.type.view().substr(0, out.type.view().find(';')))));
  out.type.toLowerCase();
  out.charset.clear();
  result.m_responseHeader.getCharset(out.charset);
  // The login is left out, so that it doesn't get into addresses made from this base.
  std::string base = withoutLogin(url);
  if (result.wasRedirected()) {
    m_log.LogInfo("Resetting root and base URLs because of redirection.");
    base = parts.m_url.view();
  }
  out.source = {.base = base, .linkBase = base, .isFromWeb = true};
  return ok;
}

bool MhtFetcher::getPage(string_view url, Fetched& out) {
  constexpr string_view kAtOnce = "<META HTTP-EQUIV=\"Refresh\" CONTENT=\"0.1\">";
  setHome(url);
  if (!getPageOnce(url, out)) return false;
  // A page with this refresh is fetched once more, after 100 ms. The second answer is taken as it
  // comes, so a page that keeps refreshing can't cause a loop.
  if (findText(out.bytes.view(), kAtOnce) == string_view::npos) return true;
  {
    const LocksLent lent;
    sleepMs(100);
  }
  m_log.LogInfo("Getting web page from META refresh...");
  return getPageOnce(url, out);
}

bool MhtFetcher::getPageOnce(string_view url, Fetched& out) {
  int32_t status = 0;
  bool isFromCache = false, ok = request(url, true, status, isFromCache, out);
  const HttpControl& options = m_http.m_control;
  // A 401 is tried again once, provided that a login is set or NTLM is chosen.
  if (status == 401 && (options.m_authMethod.equalsUtf8("ntlm") || !options.m_login.isEmpty())) {
    m_log.LogInfo("Retrying after 401 response because application indicates authentication may be needed.");
    ok = request(url, true, status, isFromCache, out);
  }
  return ok && status >= 200 && status < 300;
}

bool MhtFetcher::getFromWeb(string_view url, Fetched& out) {
  int32_t status = 0;
  bool isFromCache = false;
  // A cached response counts without a look at its status.
  return request(url, false, status, isFromCache, out) && (isFromCache || (status >= 200 && status < 300));
}

// ---- From files ----

bool MhtFetcher::getFile(string_view address, Fetched& out) {
  const std::string path = withoutFileScheme(address);
  // As it is written, then as browsers read it.
  StringBuffer decoded(string_view(path).substr(0, path.find_first_of("?#")));
  ContentCoding::urlDecodeSb(decoded);
  // The name as written goes first, because "?", "#" and "%" may be part of a file name. For
  // "a%20b.htm?x=1" the second try is "a b.htm".
  std::vector<std::string> candidates{path};
  if (decoded.view() != path) candidates.emplace_back(decoded.view());
  out.type.clear();
  out.charset.clear();
  for (const std::string& name : candidates) {
    XString file(name.c_str());
    if (!m_folder.empty() && !FileSys::isAbsolutePath(name.c_str()))
      FileSys::resolveAgainstDir(XString(m_folder.c_str()), XString(name.c_str()), file);
    m_log.LogDataX("loadingFile", file);
    out.bytes.clear();
    if (!out.bytes.loadFileX(file, m_log)) continue;
    // This comes from the address rather than from the path that was found, so a "file:" stays in
    // the base.
    const std::string folder = folderOf(address);
    out.source = {.base = folder, .linkBase = folder, .isFile = true};
    return true;
  }
  return false;
}

bool MhtFetcher::getResource(string_view written, Fetched& out) {
  const std::string address = withoutEscapes(written);
  // After an abort nothing more is fetched, and the caller gets false as for a missing part.
  return !m_sp.m_aborted && (isWebUrl(address) ? getFromWeb(address, out) : getFile(address, out));
}

std::string withIncludes(string_view html, const std::string& folder, LogBase& log) {
  std::vector<std::string> open;
  return expandIncludes(html, folder, open, log);
}

}  // namespace tolvane
