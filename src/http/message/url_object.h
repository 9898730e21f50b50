// A URL in its parts, for all clients that take one. The reading is lenient, but for the host: a script may have looked
// with other eyes whether it is a good one, so a text that others read otherwise has none. Nothing is percent-decoded.
// One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;

// A server, as one whom a login, a token or a cookie is meant for.
struct Origin {
  std::string host;  // as in a UrlObject
  int32_t port = 80;
  bool tls = false;

  // What was meant for this one may go along to the same one, and from http on port 80 to https on 443.
  bool trusts(const Origin& next) const;
  bool operator==(const Origin&) const = default;
};

class UrlObject {
 public:
  UrlObject() { m_password.setSecureFlag(true); }

  void clear();
  // False without a host: then the object holds what there is.
  bool loadUrl(std::string_view url, LogBase& log);
  // The target of a redirect. There "#" begins the fragment whatever follows; m_url ends before it.
  bool loadLocation(std::string_view url, LogBase& log);
  // Only takes a text apart: m_url and m_ssl are left empty.
  void crackUrl(std::string_view url);
  void getPathWithQuery(StringBuffer& out) const;  // appends
  Origin origin() const { return {std::string(m_host.view()), m_port, m_ssl}; }
  // A page needs the login of the URL that has led to it.
  void takeLoginOf(const UrlObject& start);
  // Of what a script gives for a host: a name, an address, or a URL with one, whose port does not count.
  static std::string hostOf(std::string_view text);

  StringBuffer m_host;  // in small letters, other scripts in Punycode, without the brackets of an IPv6 address
  int32_t m_port = 80;
  bool m_ssl = false;  // https or wss
  bool m_ipv6 = false;
  StringBuffer m_login, m_password;  // only when the URL has a ":" between them
  StringBuffer m_path;               // begins with "/"
  StringBuffer m_query, m_fragment;  // without "?" and "#"
  bool m_hasQuery = false;           // which may be empty
  StringBuffer m_url;                // the whole URL without its login, blanks as %20

  // What a link on the page `base` leads to. A link with a scheme of its own, such as "mailto:", stays as it is.
  static void combineUrl(std::string_view base, std::string_view relative, StringBuffer& out);
  // The part of a host name that its owner has registered: a.co.uk for www.a.co.uk. An IP address stays whole.
  static void getBaseDomain(std::string_view host, StringBuffer& out);
  // Whether strangers have their domains below this one, as below "or.jp": the names that countries have for their kinds
  // of owners, beside "co", "com", "edu", "org", "net" and "gov".
  static bool isOfManyOwners(std::string_view domain);
  static void getDomain(std::string_view url, StringBuffer& out);
  static void getUrlPath(std::string_view url, StringBuffer& out);
  // The URL as OAuth 1.0a signs it; false and empty unless it is http or https.
  static bool buildSignatureBaseUrl(std::string_view url, StringBuffer& out);
  static bool hasScheme(std::string_view text);  // "mailto:", "data:", but also "c:"
  static bool hasNoLetters(std::string_view text);
  // Appends a host as it stands in a URL or a Host field, with brackets around an IPv6 address; then the port, unless
  // it is the one that goes without saying.
  static void appendHost(std::string_view host, int32_t port, int32_t defaultPort, StringBuffer& out);
};

}  // namespace tolvane
