/*
 * Holds the settings of an HTTP client, manages its pooled connections, and tells about its last
 * request. Most settings end up in m_control, changed under the object's lock, while limits on
 * connections also go to m_pool. Header fields set by name are noted in m_ownHeaders as well, so
 * that ClearHeaders can remove just these and keep the ones that came from properties. The methods
 * at the end take their answers from m_lastResult and send nothing.
 */
#include "http/client/cls_http.h"

#include <cstdio>

#include "core/call/waiting_frame.h"
#include "core/string/text_view.h"
#include "crypto/keys/cls_private_key.h"
#include "net/socket/dns_cache.h"
#include "text/date_parser.h"

namespace tolvane {

using std::string_view;

ClsHttp::ClsHttp() : m_s3Endpoint("s3.amazonaws.com") {
  // A new object neither reads from a cache nor writes to one until these are switched on.
  m_control.m_cacheControl.m_fetchFromCache = false;
  m_control.m_cacheControl.m_updateCache = false;
  m_control.m_redirectVerb.setFromUtf8("GET");
  m_httpProxyForHttp = true;
}
ClsHttp::~ClsHttp() = default;

// ---- Properties ----

void ClsHttp::read(const StringBuffer& member, XString& out) {
  const CritSecExitor lock(this);
  // The mark is set before the text is copied, so that the copy is already treated as secret when
  // it arrives.
  if (member.isSecure()) out.setSecureX(true);
  out.setFromSbUtf8(member);
}

void ClsHttp::write(StringBuffer& member, const XString& value) {
  const CritSecExitor lock(this);
  member.setString(value.view());
}

void ClsHttp::putDefaultHeader(const char* name, const XString& value) {
  const CritSecExitor lock(this);
  setRequestHeader(name, value.getUtf8());
}

void ClsHttp::put_AutoAddHostHeader(bool add) {
  const CritSecExitor lock(this);
  m_control.m_addHostHeader = add;
  // A Host field set by hand has to go, or it would compete with the automatic one.
  // SetRequestHeader does the reverse and switches the automatic one off.
  if (add) m_control.m_defaultHeaders.removeField("Host", true);
}

bool ClsHttp::hasAuthMethod(const char* name) {
  const CritSecExitor lock(this);
  return m_control.m_authMethod.equalsUtf8(name);
}

// One name is held at a time, so switching a method on replaces the one before. Switching off
// clears the name only if it is the current one: with "a" in use, switching "b" off changes
// nothing.
void ClsHttp::putAuthMethod(const char* name, bool use) {
  const CritSecExitor lock(this);
  if (use) {
    m_control.m_authMethod.setFromUtf8(name);
  } else if (m_control.m_authMethod.equalsUtf8(name)) {
    m_control.m_authMethod.clear();
  }
}

int32_t ClsHttp::get_MaxConnections() {
  const CritSecExitor lock(this);
  return m_pool.getMaxConnections();
}

void ClsHttp::put_MaxConnections(int32_t n) {
  const CritSecExitor lock(this);
  m_pool.setMaxConnections(n);
}

void ClsHttp::put_RequiredContentType(const XString& type) {
  const string_view text = type.view();
  // Parameters are cut off: "text/html; charset=utf-8" becomes "text/html". Without a semicolon
  // the whole text is taken.
  const string_view alone = trimmedView(text.substr(0, text.find(';')));
  const CritSecExitor lock(this);
  m_control.m_requiredContentType.setFromUtf8N(alone.data(), alone.size());
}

void ClsHttp::put_SendBufferSize(int32_t bytes) {
  // Zero and negative numbers choose 65535. Others are moved into the range: 100 becomes 300, and
  // 5000000 becomes 3000000.
  write(m_control.m_sendBufferSize, bytes < 1 ? 65535 : std::clamp(bytes, 300, 3000000));
}

void ClsHttp::put_BandwidthThrottleUp(int32_t bytesPerSecond) {
  const CritSecExitor lock(this);
  // The value is kept in the base class and in the pool, and both must change together.
  _clsHttp::put_BandwidthThrottleUp(bytesPerSecond);
  m_pool.setBandwidthThrottleUp(uint32_t(bytesPerSecond));
}

void ClsHttp::put_BandwidthThrottleDown(int32_t bytesPerSecond) {
  const CritSecExitor lock(this);
  _clsHttp::put_BandwidthThrottleDown(bytesPerSecond);
  m_pool.setBandwidthThrottleDown(uint32_t(bytesPerSecond));
}

void ClsHttp::put_AwsSubResources(const XString& query) {
  const string_view text = query.view();
  // All leading question marks go, so "?acl" becomes "acl". If nothing else is there,
  // find_first_not_of gives npos, and min turns it into the length, because substr throws for a
  // start beyond the end.
  const string_view alone = text.substr(std::min(text.find_first_not_of('?'), text.size()));
  const CritSecExitor lock(this);
  m_s3SubResources.setFromUtf8N(alone.data(), alone.size());
}

bool ClsHttp::SetOAuthRsaKey(ClsPrivateKey* key) {
  DataBuffer der;
  der.setSecureFlag(true);
  LogNull quiet;
  // The key locks itself while it is read, so this happens before the frame: the two objects are
  // never locked at once.
  const bool read = checkMagic(key) && key->getPrivateKeyDer(der, quiet);  // before this object is locked
  MethodFrame frame(*this, "SetOAuthRsaKey");
  // The earlier key goes first, so a call that fails leaves no key behind.
  m_control.m_oauth1.m_rsaKey.clear();
  m_control.m_oauth1.m_rsaKey.setSecureFlag(true);
  return frame.done(checkObjectArg(key, frame.log) && read && m_control.m_oauth1.m_rsaKey.takeData(der));
}

// ---- Fields and variables ----

void ClsHttp::SetRequestHeader(const XString& name, const XString& value) {
  MethodFrame frame(*this, "SetRequestHeader");
  frame.quiet();
  if (sameNoCase(name.view(), "Host")) m_control.m_addHostHeader = false;
  setRequestHeader(name.getUtf8(), value.getUtf8());
  // Each name is noted once, whatever its case: "Accept" and then "ACCEPT" give one entry.
  if (std::ranges::none_of(m_ownHeaders, [&](const std::string& own) { return sameNoCase(own, name.view()); }))
    m_ownHeaders.emplace_back(name.view());
}

void ClsHttp::RemoveRequestHeader(const XString& name) {
  MethodFrame frame(*this, "RemoveRequestHeader");
  frame.quiet();
  // Without a Host field of the caller's own, the automatic one has to come back.
  if (sameNoCase(name.view(), "Host")) m_control.m_addHostHeader = true;
  m_control.m_defaultHeaders.removeField(name.view(), true);
  std::erase_if(m_ownHeaders, [&](const std::string& own) { return sameNoCase(own, name.view()); });
}

void ClsHttp::ClearHeaders() {
  MethodFrame frame(*this, "ClearHeaders");
  frame.quiet();
  // Fields set through properties aren't in this list and survive, unless the same name was also
  // set with SetRequestHeader.
  for (const std::string& name : m_ownHeaders) {
    if (sameNoCase(name, "Host")) m_control.m_addHostHeader = true;
    m_control.m_defaultHeaders.removeField(name, true);
  }
  m_ownHeaders.clear();
}

bool ClsHttp::GetRequestHeader(const XString& name, XString& out) {
  MethodFrame frame(*this, "GetRequestHeader");
  frame.quiet();
  StringBuffer value;
  // If the field is missing, the result is left untouched.
  return m_control.m_defaultHeaders.getFieldValue(name.view(), value) && out.takeUtf8Sb(value);
}

bool ClsHttp::HasRequestHeader(const XString& name) {
  MethodFrame frame(*this, "HasRequestHeader");
  frame.quiet();
  return m_control.m_defaultHeaders.hasField(name.view());
}

bool ClsHttp::SetUrlVar(const XString& name, const XString& value) {
  MethodFrame frame(*this, "SetUrlVar");
  return frame.done(m_urlVars.insertString(name.getUtf8(), value.getUtf8()));
}

void ClsHttp::ClearUrlVars() {
  MethodFrame frame(*this, "ClearUrlVars");
  frame.quiet();
  m_urlVars.clearAll();
}

// ---- Connections ----

void ClsHttp::closeConnections(ProgressMonitor* monitor, LogBase& log) {
  // Connections that are already down are dropped first, which leaves only live ones to be closed.
  m_pool.removeNonConnected(log);
  m_pool.removeAllHttpConnections(isQuickDisconnect(), monitor, log);
}

bool ClsHttp::CloseAllConnections(ProgressEvent* events) {
  WaitingFrame frame(*this, "CloseAllConnections", events);
  frame.quiet();
  closeConnections(frame.sp.m_monitor, frame.log);
  return true;
}

// Has no caller to inform, hence no monitor and no log. It also forgets the TLS sessions, which
// CloseAllConnections and releaseResources leave in the pool.
void ClsHttp::closeAllConnectionsHook() {
  const CritSecExitor lock(this);
  LogNull quiet;
  closeConnections(nullptr, quiet);
  m_pool.clearTlsSessions();
}

void ClsHttp::releaseResources() {
  const CritSecExitor lock(this);
  LogNull quiet;
  m_pool.removeAllHttpConnections(isQuickDisconnect(), nullptr, quiet);
}

void ClsHttp::DnsCacheClear() {
  MethodFrame frame(*this, "DnsCacheClear");
  frame.quiet();
  clearDnsCache();
}

// ---- The last request ----

void ClsHttp::get_LastStatusText(XString& out) {
  StringBuffer text;
  m_lastResult.m_responseHeader.getStatusText(text);
  out.takeUtf8Sb(text);
}

// Gives the header of the request that was sent. That of the answer comes from
// get_LastResponseHeader.
void ClsHttp::get_LastHeader(XString& out) {
  StringBuffer text;
  m_lastResult.getRequestHeader(text);
  out.takeUtf8Sb(text);
}

void ClsHttp::get_LastResponseHeader(XString& out) {
  StringBuffer text;
  m_lastResult.m_responseHeader.getFieldsText(text);
  out.takeUtf8Sb(text);
}

void ClsHttp::get_LastContentType(XString& out) {
  StringBuffer type;
  m_lastResult.m_responseHeader.getFieldValue("Content-Type", type);
  out.takeUtf8Sb(type);
}

// Turns "Tue, 20 Jan 2026 10:00:00 GMT" into "2026-01-20". If the field is missing, has another
// form or names an unknown month, the result is empty.
void ClsHttp::get_LastModDate(XString& out) {
  StringBuffer date, shown;
  m_lastResult.m_responseHeader.getFieldValue("Last-Modified", date);
  char dayName[16], monthName[16];
  int day = 0, year = 0;
  // The widths of 15 leave room for the closing zero in the arrays of 16. Only when all four parts
  // were read are the values used.
  if (sscanf(date.getString(), "%15s %d %15s %d", dayName, &day, monthName, &year) == 4) {
    for (int month = 1; month <= 12; ++month) {
      if (!sameNoCase(monthName, DateParser::monthAbbrev(month))) continue;
      char text[40];
      snprintf(text, sizeof text, "%d-%02d-%02d", year, month, day);
      shown.setString(text);
    }
  }
  out.takeUtf8Sb(shown);
}

}  // namespace tolvane
