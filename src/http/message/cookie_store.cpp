/*
 * Keeps the cookies of a site in one XML document, which lies in a file or in memory. Saving reads
 * the document, merges in the cookies that the host may set, takes out those that have expired and
 * writes it back, all under one lock. Loading turns the elements back into cookies and passes over
 * expired ones. fillElement and cookieOf are the two halves of the format and have to change
 * together, as do tagOfName and nameOfTag.
 */
#include "http/message/cookie_store.h"

#include <algorithm>
#include <mutex>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/message/url_object.h"
#include "io/whole_file.h"
#include "text/date_parser.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

using std::string_view;

// A server can set as many cookies as it likes. Browsers keep 180 of 4 KB.
constexpr int32_t kMaxCookies = 200;
// Compared with the size of domain, path, name and their two commas plus that of the value.
constexpr size_t kMaxCookieSize = 16384;

// A cookie's name is the tag of an element.
struct Escape {
  char byte;
  string_view text;
};
constexpr Escape kEscapes[] = {
    {'*', "__ASTERISK__"}, {'|', "__VERTBAR__"}, {'%', "__PCT__"}, {'[', "__LBRACK__"}, {']', "__RBRACK__"}};

std::string tagOfName(string_view name) {
  std::string tag;
  for (const char c : name) {
    const auto escape = std::ranges::find(kEscapes, c, &Escape::byte);
    if (escape != std::end(kEscapes)) {
      // The signs of the table get a word of their own: a[0] becomes a__LBRACK__0__RBRACK__.
      tag += escape->text;
    } else if (isAsciiAlpha(c) || c == '_' || (!tag.empty() && (isAsciiDigit(c) || c == '-' || c == '.'))) {
      tag += c;
    } else {
      // An XML name can't begin with a digit, a hyphen or a dot, so these are escaped in first
      // place only: 1a becomes __X31__a. Text outside ASCII is escaped byte by byte.
      tag.append("__X").append({kHexUpper[uint8_t(c) >> 4], kHexUpper[uint8_t(c) & 15]}).append("__");
    }
  }
  return tag;
}

std::string nameOfTag(string_view tag) {
  std::string name;
  while (!tag.empty()) {
    const auto escape = std::ranges::find_if(kEscapes, [=](const Escape& e) { return tag.starts_with(e.text); });
    if (escape != std::end(kEscapes)) {
      name += escape->byte;
      tag.remove_prefix(escape->text.size());
    } else if (tag.size() >= 7 && tag.starts_with("__X") && tag.substr(5, 2) == "__" && hexDigitValue(tag[3]) >= 0 &&
               hexDigitValue(tag[4]) >= 0) {
      // The seven characters __X31__ give 3 * 16 + 1 = 49, the digit 1.
      name += char(hexDigitValue(tag[3]) * 16 + hexDigitValue(tag[4]));
      tag.remove_prefix(7);
    } else {
      // What is no complete escape is taken as it stands.
      name += tag[0];
      tag.remove_prefix(1);
    }
  }
  return name;
}

bool hasControlBytes(string_view text) {
  // A line break in a cookie could end the header field that it is sent in and begin another one.
  // The cast matters where char is signed: without it, bytes from 0x80 up would be negative and
  // count as control bytes.
  return std::any_of(text.begin(), text.end(), [](char c) { return (uint8_t(c) < 0x20 && c != '\t') || c == 0x7F; });
}

std::string attributeOf(const TreeNode& element, const char* name) {
  StringBuffer value;
  element.attributes().getValue(name, value);
  return std::string(value.view());
}

// cookieOf takes this apart again, so the order and the commas are part of the stored format.
std::string keyOf(const _qxCookie& cookie) { return cookie.m_domain + "," + cookie.m_path + "," + cookie.m_name; }

void fillElement(TreeNode& element, const _qxCookie& cookie) {
  // The element may be that of a replaced cookie, whose attributes and value must not shine
  // through.
  element.removeAllChildren();
  AttributeSet& attributes = element.attributes();
  attributes.clear();
  attributes.addAttribute("key", keyOf(cookie));
  attributes.addAttribute("v", std::to_string(cookie.m_version));
  StringBuffer expires(cookie.m_expires);
  // Max-Age counts from the moment of receipt, which the document doesn't record. It is therefore
  // stored as a date, in place of Expires: 3600 becomes the time one hour from now. cookieOf
  // doesn't set m_hasMaxAge, so after loading this date decides.
  if (cookie.m_hasMaxAge) {
    TolvaneSysTime time;
    time.getCurrentGmt();
    time.addSeconds(cookie.m_maxAge);
    DateParser::SysTimeToRfc822(time, expires);
  }
  if (!expires.isEmpty()) attributes.addAttribute("expire", expires.view());
  if (!cookie.m_priority.empty()) attributes.addAttribute("priority", cookie.m_priority);
  if (cookie.m_maxAge) attributes.addAttribute("maxAge", std::to_string(cookie.m_maxAge));
  if (cookie.m_secure) attributes.addAttribute("secure", "yes");
  if (cookie.m_discard) attributes.addAttribute("discard", "yes");
  if (cookie.m_isHostOnly) attributes.addAttribute("hostOnly", "yes");
  if (cookie.m_isLatin1) attributes.addAttribute("latin1", "yes");
  element.appendNewChild(tagOfName(cookie.m_name), cookie.m_value.view());
}

// Null for an element that holds no cookie.
std::unique_ptr<_qxCookie> cookieOf(const TreeNode& element) {
  const std::string key = attributeOf(element, "key");
  const size_t first = key.find(','), last = key.rfind(',');
  const TreeNode* const content = element.getFirstChild();
  // The key needs two commas with a domain in front of the first and a name behind the last; the
  // path between them may be empty.
  if (first == key.npos || first == 0 || last == first || last + 1 == key.size() || !content) return nullptr;
  auto cookie = std::make_unique<_qxCookie>();
  cookie->m_name = nameOfTag(content->getTag());
  // A name can look like an escape itself. For a cookie called __PCT__ nameOfTag yields a percent
  // sign, but the key ends in the tag as it stands, which shows that this is the real name.
  if (key.ends_with("," + std::string(content->getTag()))) cookie->m_name = content->getTag();  // nothing was escaped
  // Paths and names may hold commas, too.
  const string_view pathAndName = string_view(key).substr(first + 1);
  // The name is known from the tag, so it shows where the path ends. In example.com,/a,b,x,y with
  // the name x,y the last 3 + 1 of 8 characters behind the domain go, and /a,b is left. If the key
  // ends in another name, the path is what lies between the first and the last comma.
  const bool endsInName = pathAndName.ends_with("," + cookie->m_name);
  cookie->m_path =
      pathAndName.substr(0, endsInName ? pathAndName.size() - cookie->m_name.size() - 1 : last - first - 1);
  cookie->setDomain(key.substr(0, first));
  cookie->m_expires = attributeOf(element, "expire");
  cookie->m_priority = attributeOf(element, "priority");
  cookie->m_version = attributeOf(element, "v") == "1";
  cookie->m_secure = attributeOf(element, "secure") == "yes";
  cookie->m_isHostOnly = attributeOf(element, "hostOnly") == "yes";  // those of older files go to the hosts below, too
  cookie->m_isLatin1 = attributeOf(element, "latin1") == "yes";
  content->copyDecodedContent(cookie->m_value);
  return cookie;
}

// The element of the cookie that this one replaces.
TreeNode* findElement(TreeNode& root, const _qxCookie& cookie) {
  // Comparing keys would not do: replaces takes .example.com and example.com for the same domain,
  // and a missing path for /, while their keys differ.
  return root.findChild([&](const TreeNode& child) {
    const std::unique_ptr<_qxCookie> kept = cookieOf(child);
    return kept && cookie.replaces(*kept);
  });
}

// Whether the new cookie would stand in the place of one that is for TLS alone, or be sent in front of it.
bool hidesSecureOne(const TreeNode& root, const _qxCookie& cookie, string_view host) {
  for (const TreeNode* element = root.getFirstChild(); element; element = element->getNextSibling()) {
    const std::unique_ptr<_qxCookie> kept = cookieOf(*element);
    // The path of the request isn't known here, hence the null. A kept cookie for /app blocks a
    // new one for /app or /app/x, which would replace it or be sent first. A new one for / passes,
    // since the longer path goes in front of it.
    if (kept && kept->m_secure && kept->m_name == cookie.m_name && kept->matchesHostAndPath(host, nullptr) &&
        kept->coversPath(cookie.m_path.empty() ? "/" : cookie.m_path))
      return true;
  }
  return false;
}

// What these names promise to the application: that nobody on the way, and no other host, has set the cookie.
bool keepsPromise(const _qxCookie& cookie, bool tls) {
  // Names with neither prefix promise nothing and pass.
  if (!beginsNoCase(cookie.m_name, "__Host-"))
    return !beginsNoCase(cookie.m_name, "__Secure-") || (tls && cookie.m_secure);
  // The path has to be named: a missing one, which elsewhere counts as /, fails here.
  return tls && cookie.m_secure && cookie.m_isHostOnly && cookie.m_path == "/";
}

// Without it, two threads could read the same document, and the later write would drop the cookies
// of the earlier one.
std::mutex savingLock;  // from reading a document to writing it

}  // namespace

bool CookieMgr::getCookieFilename(string_view host, StringBuffer& out) {
  const std::string name = _qxCookie::normalizeDomain(host);
  UrlObject::getBaseDomain(string_view(name).substr(name.starts_with('.')), out);
  if (out.isEmpty()) return false;
  // All sites below "ac.uk" have one file, as long as there are files of that name.
  const string_view above = out.view().substr(std::min(out.view().find('.') + 1, size_t{out.getSize()}));
  // For example.co.uk the part above is co.uk. In a name without a dot, npos + 1 wraps to 0 and
  // the part above is the whole name. The copy is needed because the view points into the buffer
  // that setString overwrites.
  if (UrlObject::isOfManyOwners(above)) out.setString(std::string(above));
  // Nothing that the name of a host can hold leads out of the directory.
  std::string file(out.view());
  // Dots are replaced as well, so example.com gives example_com.xml. Changing this rule would cut
  // users off from the files they have.
  std::ranges::replace_if(
      file, [](char c) { return !isAsciiAlnum(c) && c != '-' && uint8_t(c) < 0x80; }, '_');
  return out.setString(file + ".xml");
}

// Without a memory store even the word memory is the name of a directory.
bool CookieMgr::isInMemory() const { return m_memory && (m_dir.empty() || sameNoCase(m_dir, "memory")); }

bool CookieMgr::locate(string_view host, std::string& place, LogBase& log) const {
  StringBuffer file;
  if (!getCookieFilename(host, file))
    return refuse("Failed to get cookie filename.", "BaseDomain", std::string(host).c_str(), log);
  XString path(file.getString());
  // In memory the bare file name is the key; on disk the directory goes in front.
  if (!isInMemory()) FileSys::combineDirAndFilename(XString(m_dir.c_str()), XString(file.getString()), path);
  place = path.view();
  log.LogData(isInMemory() ? "HashKey" : "CookieFilename", place.c_str());
  return true;
}

bool CookieMgr::loadXml(string_view host, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "GetDomainCookiesXml");
  // Emptied first, so that a caller who reuses the buffer doesn't take the document of another
  // host for this one.
  out.clear();
  std::string place;
  if (!locate(host, place, log)) return false;
  if (isInMemory()) return m_memory->lookupString(place.c_str(), out) || refuse("No cookies exist yet.", log);
  if (!FileSys::fileExistsUtf8(place.c_str()))
    return refuse("Cookie file does not yet exist. (this is not an error)", log);
  return out.loadFromFile(XString(place.c_str()), log) || refuse("Failed to load cookie jar XML.", log);
}

bool CookieMgr::saveXml(string_view host, string_view xml, LogBase& log) {
  std::string place;
  if (!locate(host, place, log)) return false;
  // A view need not end in a zero byte, so a string is made for c_str.
  if (isInMemory()) return m_memory->insertString(place.c_str(), std::string(xml).c_str());
  // Cookies can carry logins, so the file is asked to be for its owner alone.
  return (FileSys::ensureFileUtf8(place.c_str(), log) && replaceWholeFile(place, {}, xml, {.ownerOnly = true}, log)) ||
         refuse("Failed to save cookie jar XML", log);
}

bool CookieMgr::loadCookieJar(string_view host, _qxCookieJar& out, LogBase& log) const {
  const LogContextExitor context(log, "loadCookieJar");
  StringBuffer xml;
  if (!loadXml(host, xml, log)) return false;
  const NodeRef root = TreeNode::parseXml(xml.view(), true);
  // The jar may hold cookies already, so success means that this call has added one.
  const int before = out.getSize();
  for (const TreeNode* element = root ? root->getFirstChild() : nullptr; element; element = element->getNextSibling()) {
    std::unique_ptr<_qxCookie> cookie = cookieOf(*element);
    if (!cookie) continue;
    if (!cookie->isExpired(log)) {
      // Expired cookies are only left out of the jar; loading doesn't change the document.
      out.appendCookie(std::move(cookie));
      continue;
    }
    const LogContextExitor expired(log, "expiredCookie");
    log.LogData("key", attributeOf(*element, "key").c_str());
    log.LogData("expiration", cookie->m_expires.c_str());
  }
  // An application below another one may keep a session of its own under the same name.
  out.putInnerPathsFirst();
  return out.getSize() > before || refuse("Cookie XML is empty", log);
}

bool CookieMgr::saveCookies(string_view host, bool tls, const _qxCookieJar& cookies, ProgressMonitor* monitor,
                            LogBase& log) {
  const LogContextExitor context(log, "saveCookie");
  std::vector<const _qxCookie*> taken;
  const bool ok = saveAll(host, tls, cookies, taken, log);
  // saveAll has released savingLock by now. Reported under the lock, an event whose handler saves
  // cookies on the same thread would wait for itself. The pointers lead into the jar of the
  // caller, which must stay unchanged until this loop ends.
  for (const _qxCookie* cookie : taken) cookie->reportSaving(m_dir, monitor);  // a script may make requests then
  return ok;
}

bool CookieMgr::saveAll(string_view host, bool tls, const _qxCookieJar& cookies, std::vector<const _qxCookie*>& taken,
                        LogBase& log) {
  const std::lock_guard<std::mutex> saving(savingLock);
  StringBuffer xml;
  LogNull quiet;
  // The result is ignored because a site without a document is the usual first case; a new root is
  // made below.
  loadXml(host, xml, quiet);
  NodeRef root = TreeNode::parseXml(xml.view(), true);
  if (!root) root = TreeNode::createRoot("cookies");
  bool changed = false;
  // Of 250 cookies the loop takes the last 200, starting at index 50.
  for (int i = std::max(cookies.getSize() - kMaxCookies, 0); i < cookies.getSize(); ++i) {  // no more would stay
    const _qxCookie& cookie = *cookies.cookieAt(i);
    const std::string key = keyOf(cookie);
    if (cookie.m_name.empty() || !cookie.mayBeSetBy(host) || !keepsPromise(cookie, tls) || hasControlBytes(key) ||
        hasControlBytes(cookie.m_value.view()) || key.size() + cookie.m_value.getSize() > kMaxCookieSize ||
        (!tls && hidesSecureOne(*root, cookie, host))) {
      log.LogInfo("Not saving a cookie that the server may not set.");
      cookie.logCookie(log);
      continue;
    }
    // Cookies that have expired are reported as well, since they pass the same tests.
    taken.push_back(&cookie);
    TreeNode* element = findElement(*root, cookie);
    // A server deletes a cookie by sending it again with a date in the past, so this has to find
    // the stored one and remove it.
    if (cookie.isExpired(log)) {
      log.LogInfo("Cookie is expired.  Not saving and will delete if already exists.");
      if (!element) continue;
      for (; element; element = findElement(*root, cookie)) element->removeFromTree();  // old files may hold more
    } else {
      if (!element) element = root->appendNewChild("cookie");
      fillElement(*element, cookie);
      // New elements go to the end and replaced ones keep their place, so the first is the one
      // that was added earliest. A round adds at most one element, so one removal is enough to
      // hold the limit.
      if (root->getNumChildren() > kMaxCookies) root->getFirstChild()->removeFromTree();
    }
    changed = true;
  }
  // Spares the write when all cookies were refused or had nothing to delete.
  if (!changed) return true;
  xml.clear();
  root->document().ensureEncoding();
  return root->emitXml({}, xml) && saveXml(host, xml.view(), log);
}

}  // namespace tolvane
