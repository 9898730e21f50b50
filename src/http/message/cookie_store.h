// Where an HTTP client keeps its cookies: one XML document for each base domain, as a file in a directory or as a text
// in a map. Each call reads the document anew, and writes it once at most. One thread at a time may use an object.
// Clients of one process that share a directory see all of each other's changes. Those of several processes may overwrite
// them, but never see half a file.
#pragma once
#include <string>
#include <string_view>

#include "core/lists/hash_map.h"
#include "core/string/string_buffer.h"
#include "http/message/cookie.h"
#include "xml/tree/node_ref.h"

namespace tolvane {

class CookieMgr {
 public:
  // The map is used when the directory is empty or "memory". Without one there are only files.
  CookieMgr(std::string_view cookieDir, _qxHashMap* memory) : m_dir(cookieDir), m_memory(memory) {}

  // The name of the document with the cookies of a host: shop_test.xml. False for an empty host.
  static bool getCookieFilename(std::string_view host, StringBuffer& out);

  // Appends the cookies that requests to the host might carry; buildCookieHeader chooses among them. False without any.
  bool loadCookieJar(std::string_view host, _qxCookieJar& out, LogBase& log) const;
  // Takes over what the host has set, as far as it may: new cookies, new values, and deletions. Without TLS, anybody on
  // the way could have set them, so those that are for TLS alone stay.
  bool saveCookies(std::string_view host, bool tls, const _qxCookieJar& cookies, ProgressMonitor* monitor,
                   LogBase& log);

  // The document of a host as a text. Loading replaces what out holds.
  bool loadXml(std::string_view host, StringBuffer& out, LogBase& log) const;
  bool saveXml(std::string_view host, std::string_view xml, LogBase& log);

 private:
  bool saveAll(std::string_view host, bool tls, const _qxCookieJar& cookies, std::vector<const _qxCookie*>& taken,
               LogBase& log);
  bool isInMemory() const;
  bool locate(std::string_view host, std::string& place, LogBase& log) const;

  std::string m_dir;
  _qxHashMap* m_memory;
};

}  // namespace tolvane
