// One cookie, and the cookies of a response or of a domain. One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
class MimeHeader;
class ProgressMonitor;

constexpr int kLatin1CodePage = 1252;  // as a header is read that is no UTF-8

class _qxCookie {
 public:
  _qxCookie() { m_value.setSecureFlag(true); }

  // Reads the value of a Set-Cookie field (version 0) or a Set-Cookie2 field (version 1).
  void loadFromField(std::string_view field, uint32_t version, LogBase& log);
  void setDomain(std::string_view domain) { m_domain = normalizeDomain(domain); }
  // In small letters, without scheme and port; ".www." at the start becomes ".".
  static std::string normalizeDomain(std::string_view domain);

  bool isExpired(LogBase& log) const;
  // A server sets cookies for itself and for the domains that it lies in, as far as they belong to its owner.
  bool mayBeSetBy(std::string_view host) const;
  // Of the same name, path and domain, with a dot in front of that or without.
  bool replaces(const _qxCookie& older) const;
  // Whether it is for that path, which covers whole segments. One that begins with no "/" counts as none.
  bool coversPath(std::string_view path) const;
  // Whether it goes along with a request. A null path is not looked at.
  bool matchesHostAndPath(std::string_view host, const char* path) const;

  void logCookie(LogBase& log) const;
  void reportSaving(std::string_view cookieDir, ProgressMonitor* monitor) const;  // as an event

  std::string m_domain;  // normalized; may begin with "."
  std::string m_name;
  StringBuffer m_value;
  std::string m_path;
  std::string m_expires;  // as received
  std::string m_priority;
  uint32_t m_version = 0;
  int32_t m_maxAge = 0;
  bool m_hasMaxAge = false;  // then it decides, and not m_expires
  bool m_secure = false, m_discard = false, m_httpOnly = false;
  bool m_isHostOnly = false;  // the server has named no domain: hosts below its own don't get it
  bool m_isLatin1 = false;    // the value came in that charset, and goes back in it
};

class _qxCookieJar {
 public:
  int getSize() const { return int(m_cookies.size()); }
  const _qxCookie* cookieAt(int index) const {  // null when there is none
    return size_t(index) < m_cookies.size() ? m_cookies[size_t(index)].get() : nullptr;
  }
  void appendCookie(std::unique_ptr<_qxCookie> cookie) { m_cookies.push_back(std::move(cookie)); }
  // Of the cookies of a name, those with the longest path take the first places.
  void putInnerPathsFirst();
  void clear() { m_cookies.clear(); }

  // Appends the cookies of a response header, in their order. Those without a domain get the default one, or are left
  // out when that is empty.
  void appendFromHeader(const MimeHeader& header, std::string_view defaultDomain, bool isLatin1, LogBase& log);

  // The value of the Cookie field for a request: "a=1; b=2". Of several cookies of a name the first one counts.
  // Replaces what out holds.
  void buildCookieHeader(std::string_view host, bool tls, const char* path, StringBuffer& out) const;

 private:
  std::vector<std::unique_ptr<_qxCookie>> m_cookies;
};

}  // namespace tolvane
