/*
 * Turns Set-Cookie fields into cookies, decides which hosts may set or get them, and writes the
 * Cookie field of a request. A response header goes through appendFromHeader, which lets
 * loadFromField read each field and fills in the domain where the server named none.
 * buildCookieHeader then picks the cookies that fit a request and takes the first of each name, so
 * putInnerPathsFirst has to run before it if the longest path is to win. Domains are compared as
 * plain text, which works because both sides have passed through normalizeDomain.
 */
#include "http/message/cookie.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>

#include "core/call/progress.h"
#include "core/log/log_base.h"
#include "core/log/mask.h"
#include "core/string/text_view.h"
#include "http/message/url_object.h"
#include "mail/mime/mime_header.h"
#include "platform/ip_address.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"
#include "text/host_name.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

using std::string_view;

bool isAddress(string_view host) { return !ipAddressBytes(std::string(host).c_str()).empty(); }

// The next part of a field, up to a ";" that stands neither between quotes nor behind a backslash.
string_view nextPart(string_view& rest) {
  // For a="x;y"; Path=/ the first call returns a="x;y" and the second one Path=/, since the search
  // jumps from a quote to its partner. A quote without a partner counts as an ordinary character.
  size_t end = 0;
  for (; end < rest.size() && rest[end] != ';'; ++end) {
    if (rest[end] == '\\') {
      ++end;
    } else if (rest[end] == '"') {
      const size_t closing = rest.find('"', end + 1);
      if (closing != rest.npos) end = closing;
    }
  }
  // A backslash at the very end moves the index one past the text.
  end = std::min(end, rest.size());
  const string_view part = rest.substr(0, end);
  rest.remove_prefix(std::min(end + 1, rest.size()));
  return trimmedView(part);
}

std::string withoutQuotes(string_view text) {
  std::string plain(text);
  std::erase(plain, '"');
  return plain;
}

bool readInt(const std::string& text, int32_t& value) {
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, value);
  // from_chars leaves value alone on overflow, so it is set to the nearest limit: 99999999999
  // becomes INT32_MAX and counts as read. A text with a tail, such as 10x, gives false although
  // value is then already 10, so callers must go by the result.
  if (error == std::errc::result_out_of_range) value = text[0] == '-' ? INT32_MIN : INT32_MAX;
  return error != std::errc::invalid_argument && stop == end;
}

}  // namespace

std::string _qxCookie::normalizeDomain(string_view domain) {
  domain = trimmedView(domain);
  for (const string_view scheme : {"http://", "https://"}) {
    if (beginsNoCase(domain, scheme)) domain.remove_prefix(scheme.size());
  }
  // [::1]:8080 becomes ::1. An address without brackets is kept whole, because cutting at the
  // first colon would destroy an IPv6 one; only other names lose their port that way.
  const size_t bracket = domain.starts_with('[') ? domain.find(']') : domain.npos;
  if (bracket != domain.npos) {
    domain = domain.substr(1, bracket - 1);
  } else if (!isAddress(domain)) {
    domain = domain.substr(0, domain.find(':'));
  }
  std::string normalized(beginsNoCase(domain, ".www.") ? domain.substr(4) : domain);
  for (char& c : normalized) c = asciiLower(c);
  return sentHostName(normalized);
}

void _qxCookie::loadFromField(string_view field, uint32_t version, LogBase& log) {
  const LogContextExitor context(log, "loadCookieFromMimeField");
  m_version = version;
  bool isFirst = true;
  while (!field.empty()) {
    const string_view part = nextPart(field);
    // Stray semicolons, as in a=1;;Path=/, make empty parts. Skipping them also keeps an empty
    // part at the start from being taken for the name.
    if (part.empty()) continue;
    const size_t equals = part.find('=');
    const string_view name = trimmedView(part.substr(0, equals));
    const string_view value = equals == part.npos ? string_view() : trimmedView(part.substr(equals + 1));
    const auto is = [name](string_view attribute) { return sameNoCase(name, attribute); };
    if (isFirst) {  // whatever its name
      m_name = name;
      // The value keeps its quotes, unlike the attributes below, so that the server gets back what
      // it sent.
      m_value.setString(value);
      isFirst = false;
    } else if (is("secure")) {  // whatever stands behind it
      m_secure = true;
    } else if (is("discard")) {
      m_discard = true;
    } else if (is("httponly")) {
      m_httpOnly = true;
    } else if (is("domain")) {
      setDomain(withoutQuotes(value));
    } else if (is("path")) {
      m_path = withoutQuotes(value);
    } else if (is("expires")) {
      m_expires = withoutQuotes(value);
    } else if (is("priority")) {
      m_priority = withoutQuotes(value);
    } else if (is("max-age")) {
      // An unreadable number switches the flag off again, and then Expires decides.
      m_hasMaxAge = readInt(withoutQuotes(value), m_maxAge);
    } else if (int32_t number = 0; is("version") && readInt(withoutQuotes(value), number)) {
      // Other numbers leave the version that the caller derived from the name of the field.
      if (number == 0 || number == 1) m_version = uint32_t(number);
    }
  }
}

bool _qxCookie::isExpired(LogBase& log) const {
  // Max-Age goes before Expires, and zero or less is how a server deletes a cookie at once. A
  // cookie with neither never expires here.
  if (m_hasMaxAge) return m_maxAge <= 0;
  if (trimmedView(m_expires).empty()) return false;
  TolvaneSysTime expires, now;
  if (!DateParser::parseRfc822Date(m_expires.c_str(), expires, log)) return false;  // as if it named no date
  now.getCurrentGmt();
  return TolvaneSysTime::isAfter(now, expires);
}

bool _qxCookie::mayBeSetBy(string_view host) const {
  const std::string name = normalizeDomain(host);
  string_view domain = m_domain;
  if (domain.starts_with('.')) domain.remove_prefix(1);
  if (domain == name) return !domain.empty();
  StringBuffer own;
  UrlObject::getBaseDomain(name, own);
  return !isAddress(name) && domain.size() >= own.getSize() && name.ends_with("." + std::string(domain));
}

bool _qxCookie::replaces(const _qxCookie& older) const {
  const auto pathOf = [](const _qxCookie& cookie) {
    return string_view(cookie.m_path).starts_with('/') ? string_view(cookie.m_path) : "/";
  };
  const auto domainOf = [](const _qxCookie& cookie) {
    // The bool serves as the offset: 1 drops a leading dot, 0 keeps the text whole.
    return string_view(cookie.m_domain).substr(cookie.m_domain.starts_with('.'));
  };
  return m_name == older.m_name && pathOf(*this) == pathOf(older) && domainOf(*this) == domainOf(older);
}

bool _qxCookie::matchesHostAndPath(string_view host, const char* path) const {
  const std::string name = normalizeDomain(host);
  string_view domain = m_domain;
  if (domain.starts_with('.')) domain.remove_prefix(1);
  if (domain.empty()) return false;
  // The dot in front of the domain makes the match end at a label: example.com fits a.example.com,
  // but not badexample.com.
  if (domain != name && (m_isHostOnly || isAddress(name) || !name.ends_with("." + std::string(domain)))) return false;
  return !path || coversPath(path);
}

bool _qxCookie::coversPath(string_view path) const {
  const string_view own = m_path;
  // /app covers /app and /app/x, but not /apple; /app/ covers /app/x, but not /app. The index is
  // in range, since a path that starts with this one and differs in size is longer.
  return !own.starts_with('/') || own == "/" ||
         (path.starts_with(own) && (path.size() == own.size() || own.ends_with('/') || path[own.size()] == '/'));
}

void _qxCookie::logCookie(LogBase& log) const {
  const LogContextExitor context(log, "Cookie");
  log.LogData("Name", m_name.c_str());
  // Whoever reads a session cookie in a log could use the session, so the value is masked first.
  log.LogData("Value", maskSecretValue("Cookie", m_value.view()).c_str());
  log.LogData("Domain", m_domain.c_str());
  log.LogData("Path", m_path.c_str());
  log.LogData("Expire", m_expires.c_str());
  log.LogData("Priority", m_priority.c_str());
}

void _qxCookie::reportSaving(string_view cookieDir, ProgressMonitor* monitor) const {
  if (!monitor) return;
  const NodeRef root = TreeNode::createRoot("SavingCookie");
  root->appendNewChild("CookieDir", cookieDir);
  root->appendNewChild("Name", m_name);
  root->appendNewChild("Value", m_value.view());
  root->appendNewChild("Domain", m_domain);
  root->appendNewChild("Path", m_path);
  root->appendNewChild("Expire", m_expires);
  root->appendNewChild("Priority", m_priority);
  StringBuffer xml;
  root->document().ensureEncoding();
  root->emitXml({}, xml);
  monitor->progressInfo("SavingCookie", xml.getString());
}

void _qxCookieJar::appendFromHeader(const MimeHeader& header, string_view defaultDomain, bool isLatin1, LogBase& log) {
  const LogContextExitor context(log, "getCookies");
  for (int i = 0; i < header.getNumFields(); ++i) {
    const MimeField& field = *header.fieldAt(i);
    const bool isSecondForm = field.nameEquals("Set-Cookie2");
    if (!isSecondForm && !field.nameEquals("Set-Cookie")) continue;
    auto cookie = std::make_unique<_qxCookie>();
    // The flag doubles as the version: 1 for Set-Cookie2, else 0.
    cookie->loadFromField(field.value().view(), isSecondForm, log);
    if (cookie->m_domain.empty()) {
      cookie->setDomain(defaultDomain);
      cookie->m_isHostOnly = true;
    }
    // ASCII bytes are the same in both charsets, so only other values need the way back.
    cookie->m_isLatin1 = isLatin1 && !cookie->m_value.is7bit();
    if (!cookie->m_domain.empty()) appendCookie(std::move(cookie));
  }
}

void _qxCookieJar::putInnerPathsFirst() {
  const auto depth = [this](size_t i) { return std::max<size_t>(m_cookies[i]->m_path.size(), 1); };  // none is "/"
  for (size_t i = 1; i < m_cookies.size(); ++i) {
    // An insertion sort within each name: a cookie swaps places only with those of its own name,
    // and the others keep theirs. The paths a:/, b:/, a:/shop become a:/shop, b:/, a:/. Cookies
    // with equally long paths stay in their order.
    for (size_t at = i, before = i; before-- > 0;) {
      if (m_cookies[before]->m_name != m_cookies[at]->m_name) continue;
      if (depth(before) >= depth(at)) break;
      m_cookies[before].swap(m_cookies[at]);
      at = before;
    }
  }
}

void _qxCookieJar::buildCookieHeader(string_view host, bool tls, const char* path, StringBuffer& out) const {
  out.clear();
  std::unordered_set<string_view> written;
  for (const auto& cookie : m_cookies) {
    if ((cookie->m_secure && !tls) || !cookie->matchesHostAndPath(host, path)) continue;
    // Asked only after the cookie has passed the tests above, so one that doesn't fit this request
    // can't use up the name.
    if (!written.insert(cookie->m_name).second) continue;
    if (!out.isEmpty()) out.append("; ");
    out.append(cookie->m_name);
    out.appendChar('=');
    if (!cookie->m_isLatin1) {
      out.appendSb(cookie->m_value);
      continue;
    }
    LogNull quiet;
    // The conversion works on a copy, because the jar keeps its value as UTF-8 for later requests.
    StringBuffer value(cookie->m_value.view());
    value.setSecureFlag(true);
    value.convertEncoding(CodePage::utf8, kLatin1CodePage, quiet).anyway();  // as it came
    out.appendSb(value);
  }
}

}  // namespace tolvane
