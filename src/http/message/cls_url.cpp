/*
 * Answers questions about one URL from the parts that the last parse left in m_parts, copying the
 * asked piece out under the object's lock.
 */
#include "http/message/cls_url.h"

namespace tolvane {

bool ClsUrl::ParseUrl(const XString& url) {
  MethodFrame frame(*this, "ParseUrl");
  return frame.done(m_parts.loadUrl(url.view(), frame.log));
}

bool ClsUrl::loadLocation(std::string_view url, LogBase& log) {
  const CritSecExitor lock(this);
  return m_parts.loadLocation(url, log);
}

void ClsUrl::show(const StringBuffer& part, XString& out) {
  CritSecExitor lock(this);
  out.setFromSbUtf8(part);
}

void ClsUrl::get_HostType(XString& out) {
  CritSecExitor lock(this);
  // An IPv6 address such as ::1 may hold no letters either, so its flag is looked at before the
  // test that tells ipv4 from dns.
  out.setFromUtf8(m_parts.m_ipv6 ? "ipv6" : UrlObject::hasNoLetters(m_parts.m_host.view()) ? "ipv4" : "dns");
}

int32_t ClsUrl::get_Port() {
  CritSecExitor lock(this);
  return m_parts.m_port;
}

bool ClsUrl::get_Ssl() {
  CritSecExitor lock(this);
  return m_parts.m_ssl;
}

void ClsUrl::get_Password(XString& out) {
  // Marked before the password is copied in, not afterwards.
  out.setSecureX(true);
  show(m_parts.m_password, out);
}

void ClsUrl::get_PathWithQueryParams(XString& out) {
  CritSecExitor lock(this);
  StringBuffer text;
  m_parts.getPathWithQuery(text);
  out.takeUtf8Sb(text);
}

bool ClsUrl::toXString(XString& out) {
  CritSecExitor lock(this);
  return out.setFromSbUtf8(m_parts.m_url);
}

}  // namespace tolvane
