/*
 * Splits URLs into login, host, port, path, query and fragment, and uses these parts to resolve
 * relative links, write hosts, find base domains and build URLs for signatures. stretchesOf()
 * finds the rough borders, crackUrl() refines them into the members, and loadUrl() adds the text
 * without its login, the TLS flag and the check for a host. crackUrl() reports no error itself: an
 * empty host is the sign that host or port could not be used.
 */
#include "http/message/url_object.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "core/log/mask.h"
#include "core/string/text_view.h"
#include "platform/ip_address.h"
#include "text/host_name.h"

namespace tolvane {
namespace {

using std::string_view;

struct Scheme {
  string_view prefix;
  int32_t port;
};
constexpr Scheme kSchemes[] = {{"http://", 80}, {"https://", 443}, {"ftp://", 80}, {"ws://", 80}, {"wss://", 443}};

// The three stretches of a URL behind its scheme, all within its text.
struct Stretches {
  string_view login;  // with its "@"
  string_view host;   // with the port
  string_view rest;   // from the first "/", "\\", "?" or "#" on
  int32_t port = 80;
};

Stretches stretchesOf(string_view url) {
  Stretches found;
  const auto scheme = std::find_if(std::begin(kSchemes), std::end(kSchemes),
                                   [&](const Scheme& s) { return beginsNoCase(url, s.prefix); });
  if (scheme != std::end(kSchemes)) {
    url.remove_prefix(scheme->prefix.size());
    found.port = scheme->port;
  } else if (beginsNoCase(url, "file:///")) {
    found.rest = url.substr(7);
    return found;
  } else if (url.size() > 2 && url[1] == ':' && isAsciiAlpha(url[0]) && (url[2] == '/' || url[2] == '\\')) {
    found.rest = url.substr(2);  // a path with a drive letter has no host
    return found;
  }
  const size_t end = std::min(url.find_first_of("/\\?#"), url.size());
  found.host = url.substr(0, end);
  found.rest = url.substr(end);
  // The last "@" counts, since a password may hold one: "u:a@b@h" has the host "h". One behind the
  // first "/" is already in rest and starts no login.
  if (const size_t at = found.host.rfind('@'); at != string_view::npos) {
    found.login = found.host.substr(0, at + 1);
    found.host.remove_prefix(at + 1);
  }
  return found;
}

string_view upTo(string_view text, string_view ends) { return text.substr(0, text.find_first_of(ends)); }

// Removes "." and ".." from a path that begins with "/".
std::string foldDotSegments(string_view path) {
  std::string folded;
  while (!path.empty()) {
    // Each segment begins with its "/": "/a/b/../c" is read as "/a", "/b", "/..", "/c" and becomes
    // "/a/c". A ".." above the root removes nothing, and empty segments stay.
    const string_view segment = path.substr(0, path.find('/', 1));
    path.remove_prefix(segment.size());
    if (segment != "/." && segment != "/..") {
      folded += segment;
      continue;
    }
    if (const size_t parent = folded.rfind('/'); segment == "/.." && parent != std::string::npos) folded.resize(parent);
    // A last "." or ".." names a folder, so "/a/b/.." becomes "/a/" and not "/a".
    if (path.empty()) folded += '/';
  }
  return folded;
}

// What nobody's host has. Some programs cut a name there, and others don't.
bool isHostByte(char c) {
  // The cast lets bytes above 0x7F pass, as names in other scripts have them; as signed char they
  // would be below the blank.
  return uint8_t(c) > ' ' && c != 0x7F && string_view("%&=<>^|\"[]").find(c) == string_view::npos;
}

template <size_t N>
bool isOneOf(string_view text, const string_view (&list)[N]) {
  return std::find(list, list + N, text) != list + N;
}

}  // namespace

bool Origin::trusts(const Origin& next) const {
  // Besides an equal origin, the step from port 80 without TLS to port 443 with it is accepted on
  // the same host, but not the way back.
  return *this == next || (host == next.host && !tls && port == 80 && next.tls && next.port == 443);
}

void UrlObject::clear() {
  for (StringBuffer* text : {&m_host, &m_login, &m_password, &m_path, &m_query, &m_fragment, &m_url}) text->clear();
  m_port = 80;
  m_ssl = m_ipv6 = m_hasQuery = false;
}

void UrlObject::crackUrl(string_view url) {
  // The members are emptied first, so url must not be a view of one of them.
  clear();
  const Stretches found = stretchesOf(url);

  if (const size_t colon = found.login.find(':'); colon != string_view::npos) {
    m_login.append(found.login.substr(0, colon));
    m_password.append(found.login.substr(colon + 1, found.login.size() - colon - 2));
  }

  m_ipv6 = found.host.starts_with('[');
  const size_t bracket = m_ipv6 ? found.host.find(']') : 0;
  const size_t colon = found.host.find(':', bracket == string_view::npos ? 0 : bracket);
  m_port = found.port;
  bool hasPort = true;
  if (colon != string_view::npos) {
    const string_view digits = found.host.substr(colon + 1);
    int32_t port = 0;
    // A port that is empty, no number or 0 leaves that of the scheme. One above 65535 clears
    // hasPort, and the host then stays empty: loadUrl() refuses "h:70000", but not "h:".
    hasPort =
        std::from_chars(digits.data(), digits.data() + digits.size(), port).ec != std::errc::result_out_of_range &&
        port <= 65535;
    if (port > 0 && hasPort) m_port = port;
  }
  const string_view host = trimmedView(found.host.substr(0, colon));
  // "[fe80::1%eth0]:8080" gives "fe80::1". Without the closing bracket the "[" stays in the name
  // and fails isHostByte().
  const string_view name =
      m_ipv6 && host.ends_with(']') ? upTo(host.substr(1, host.size() - 2), "%") : host;  // a zone is for this machine
  if (hasPort && std::ranges::all_of(name, isHostByte)) m_host.append(name);
  m_host.toLowerCase();
  if (!m_host.isEmpty()) m_host.setString(sentHostName(m_host.view()));

  string_view path = found.rest, query;
  const size_t mark = path.find('?');
  size_t hash = path.find('#');
  if (mark < hash) {
    // A "#" with an "&" behind it is taken for a part of the query that nobody encoded.
    hash = path.rfind('#');
    if (hash != path.npos && path.find('&', hash) != path.npos) hash = path.npos;
    // "/a?x=1#top" gives "x=1", which is 6 - 2 - 1 characters from 3 on, and the fragment "top".
    // "/a?x=1#y&z=2" has no fragment and keeps "x=1#y&z=2" as its query.
    query = path.substr(mark + 1, hash == path.npos ? hash : hash - mark - 1);
    m_hasQuery = true;
  }
  if (hash != path.npos) m_fragment.append(path.substr(hash + 1));
  m_query.append(query);
  path = trimmedView(path.substr(0, std::min(mark, hash)));
  m_path.append(path.empty() ? "/" : path);
  if (path.starts_with('\\')) m_path.replaceChar('\\', '/');
}

bool UrlObject::loadUrl(string_view url, LogBase& log) {
  LogContextExitor context(log, "urlObject_loadUrl");
  StringBuffer text(trimmedView(url));
  text.setSecureFlag(true);
  text.replaceAllOccurrences(" ", "%20");
  // Must run before the login is cut from the text, and before m_url and m_ssl are set, since it
  // clears both.
  crackUrl(text.view());
  if (const string_view login = stretchesOf(text.view()).login; !login.empty())
    text.removeRange(uint32_t(login.data() - text.getString()), uint32_t(login.size()));
  m_url.setString(text.view());
  m_ssl = m_url.beginsWithIgnoreCase("https") || m_url.beginsWithIgnoreCase("wss:");
  if (!m_host.isEmpty()) return true;
  log.LogError("No domain in URL, or one that no host can have.");
  logMasked(log, "url", m_url.view());
  return false;
}

bool UrlObject::loadLocation(string_view url, LogBase& log) {
  // The first "#" ends the URL here, even with an "&" behind it, unlike in crackUrl(). The
  // fragment is set last because loadUrl() clears it.
  const size_t end = std::min(url.find('#'), url.size());
  const bool ok = loadUrl(url.substr(0, end), log);
  m_fragment.setString(url.substr(std::min(end + 1, url.size())));
  return ok;
}

void UrlObject::getPathWithQuery(StringBuffer& out) const {
  out.appendSb(m_path);
  // The flag decides and not the text, so "/a?" keeps its "?".
  if (m_hasQuery) out.append2("?", m_query.getString());
}

std::string UrlObject::hostOf(string_view text) {
  text = trimmedView(text);
  // More than one colon without brackets or "//" can't be host and port: "::1" is returned whole,
  // while "h:80" goes on and gives "h".
  if (std::ranges::count(text, ':') > 1 && !text.starts_with('[') && text.find("//") == text.npos)
    return std::string(text);  // an IPv6 address
  UrlObject url;
  url.crackUrl(text);
  return std::string(url.m_host.view());
}

void UrlObject::appendHost(string_view host, int32_t port, int32_t defaultPort, StringBuffer& out) {
  const bool ipv6 = host.find(':') != string_view::npos && !host.starts_with('[');
  if (ipv6) out.appendChar('[');
  out.append(sentHostName(host));
  if (ipv6) out.appendChar(']');
  if (port == defaultPort) return;
  out.appendChar(':');
  out.appendInt(port);
}

void UrlObject::takeLoginOf(const UrlObject& start) {
  // This object must be loaded before the call: a login of its own wins, and its origin is
  // compared. A redirect to another host gets no login.
  if (!m_login.isEmpty() || !start.origin().trusts(origin())) return;
  m_login.setStringSb(start.m_login);
  m_password.setStringSb(start.m_password);
}

void UrlObject::combineUrl(string_view base, string_view relative, StringBuffer& out) {
  relative = trimmedView(relative);
  const bool https = beginsNoCase(base, "https:");
  std::string result;
  if (base.empty() || hasScheme(relative)) {
    result = relative;
  } else if (relative.empty()) {
    result = base;
  } else if (relative.starts_with("//")) {
    result.append(https ? "https:" : "http:").append(relative);
  } else {
    UrlObject page;
    page.crackUrl(base);
    std::string path(upTo(relative, "?#"));
    std::ranges::replace(path, '\\', '/');  // as some servers write it
    const string_view pagePath = page.m_path.view();
    const string_view folder = pagePath.substr(0, pagePath.rfind('/') + 1);
    StringBuffer host;
    appendHost(page.m_host.view(), page.m_port, https ? 443 : 80, host);
    result.append(https ? "https://" : "http://").append(host.view());
    if (path.empty()) {
      result += pagePath;
      if (relative.starts_with('#') && !page.m_query.isEmpty()) result.append("?").append(page.m_query.view());
    } else {
      result += foldDotSegments(path.starts_with('/') ? path : std::string(folder) + path);
    }
    // Replacing the backslashes kept the length of path, so its size still marks where the query
    // or fragment begins in relative.
    result += relative.substr(path.size());
  }
  out.setString(result);
}

// Expects two labels in lower case, such as "ac.uk". The blanks around the kind and around the
// words of the table make it match whole words: "a.uk" is not found in " ac ". Kinds such as "co"
// and "com" are not in the table; getBaseDomain() tests them itself.
bool UrlObject::isOfManyOwners(string_view domain) {
  struct Country {
    string_view top, kinds;
  };
  static constexpr Country kCountries[] = {
      {"ar", " gob int mil tur "},
      {"at", " ac gv or "},
      {"au", " asn id "},
      {"br", " adv art blog eco eng ind inf jus leg med mil mus nom psi tur tv "},
      {"cl", " gob mil "},
      {"cn", " ac mil "},
      {"cr", " ac ed fi go or sa "},
      {"es", " gob nom "},
      {"fr", " asso gouv nom prd tm "},
      {"id", " ac biz desa go mil my or sch web "},
      {"il", " ac idf k12 muni "},
      {"in", " ac firm gen ind mil nic res "},
      {"jp", " ac ad ed go gr lg ne or "},
      {"ke", " ac go info me mobi ne or sc "},
      {"kr", " ac es go hs kg mil ms ne or pe re sc "},
      {"mx", " gob "},
      {"nz", " ac cri geek gen govt health iwi kiwi maori mil parliament school "},
      {"pe", " gob mil nom "},
      {"th", " ac go in mi or "},
      {"tr", " av bbs bel biz dr gen info k12 kep mil name pol tel tv web "},
      {"tw", " club ebiz game idv mil "},
      {"uk", " ac ltd me nhs plc police sch "},
      {"uy", " gub mil "},
      {"za", " ac alt law mil ngo nis nom school web "},
  };
  const size_t dot = domain.find('.');
  if (dot == domain.npos) return false;
  const std::string kind = " " + std::string(domain.substr(0, dot)) + " ";
  return std::ranges::any_of(kCountries, [&](const Country& country) {
    return domain.substr(dot + 1) == country.top && country.kinds.find(kind) != string_view::npos;
  });
}

void UrlObject::getBaseDomain(string_view host, StringBuffer& out) {
  static constexpr string_view kGeneric[] = {"com",  "org",  "edu",  "net",  "mil",   "biz",
                                             "info", "coop", "name", "aero", "museum"};
  static constexpr string_view kSecondLevel[] = {"co", "com", "edu", "org", "net"};
  static constexpr string_view kHostedPages[] = {"blogspot", "typepad",   "blogs",     "weblogs",    "tripod",
                                                 "f2s",      "geocities", "wordpress", "lockergnome"};
  const std::string name(trimmedView(upTo(trimmedView(host), "%&?= ")));
  std::vector<string_view> labels;
  for (string_view rest = name; !rest.empty();) {
    const string_view label = upTo(rest, ".");
    if (!label.empty()) labels.push_back(label);
    rest.remove_prefix(std::min(label.size() + 1, rest.size()));
  }
  const size_t n = labels.size();
  if (n < 2 || !ipAddressBytes(name.c_str()).empty()) {
    out.setString(name);
    return;
  }
  const string_view top = labels[n - 1], second = labels[n - 2];
  size_t kept = 2;
  if (n > 2 && !isOneOf(top, kGeneric)) {
    if (top == "us") {
      if (second.size() == 2 || second == "dni" || second == "fed") kept = labels[0] == "www" ? n - 1 : n;
    } else if (isOneOf(second, kSecondLevel) || (second == "gov" && top.size() == 2) ||
               isOfManyOwners(std::string(second).append(".").append(top))) {
      kept = 3;
    }
  } else if (n == 3 && (top == "com" || top == "net") && isOneOf(second, kHostedPages)) {
    kept = 3;
  }
  std::string domain;
  for (size_t i = n - kept; i < n; ++i) domain.append(domain.empty() ? "" : ".").append(labels[i]);
  out.setString(domain);
}

void UrlObject::getDomain(string_view url, StringBuffer& out) {
  UrlObject parts;
  parts.crackUrl(url);
  out.takeSb(parts.m_host);
}

void UrlObject::getUrlPath(string_view url, StringBuffer& out) {
  UrlObject parts;
  parts.crackUrl(url);
  out.takeSb(parts.m_path);
}

bool UrlObject::buildSignatureBaseUrl(string_view url, StringBuffer& out) {
  const bool https = beginsNoCase(url, "https:");
  std::string result;
  if (https || beginsNoCase(url, "http:")) {
    UrlObject parts;
    parts.crackUrl(url);
    StringBuffer host;
    appendHost(parts.m_host.view(), parts.m_port, https ? 443 : 80, host);
    result.append(https ? "https://" : "http://").append(host.view()).append(parts.m_path.view());
  }
  out.setString(result);
  return !result.empty();
}

// Only what stands before the first ":" is tested: "mailto:x" has a scheme, "a/b:c" has none
// because of the "/".
bool UrlObject::hasScheme(string_view text) {
  const size_t end = std::min(text.find(':'), text.size());
  return end > 0 && end < text.size() && isAsciiAlpha(text[0]) &&
         std::all_of(text.begin(), text.begin() + ptrdiff_t(end),
                     [](char c) { return isAsciiAlnum(c) || c == '+' || c == '-' || c == '.'; });
}

// An empty text counts as having none, too.
bool UrlObject::hasNoLetters(string_view text) { return std::none_of(text.begin(), text.end(), isAsciiAlpha); }

}  // namespace tolvane
