/*
 * Works straight on one XML element, m_element, whose children hold the texts, numbers and dates
 * of a feed, so the object keeps no second copy of them. Loading and downloading fill that
 * element; addNew and nth wrap a child element in a further object, which is how a script gets
 * from feed to channel to item. Getters and setters without an index act on the first child with a
 * tag, while the M methods find theirs by index through child. Dates pass through TolvaneSysTime
 * on their way in and out.
 */
#include "http/feeds/cls_rss.h"

#include "core/call/light_frame.h"
#include "core/call/waiting_frame.h"
#include "http/feeds/feed_download.h"
#include "http/feeds/feed_text.h"
#include "text/sys_time.h"

namespace tolvane {

// ---- The document ----

void ClsRss::NewRss() {
  const LightFrame frame(*this, "NewRss");
  // The new document goes into the element that the object already holds, since m_element is const
  // and cannot be pointed elsewhere.
  m_element->loadXmlText(R"(<?xml version="1.0" encoding="UTF-8"?><rss version="2.0"></rss>)", true, frame.log);
}

bool ClsRss::LoadRssString(const XString& xml) {
  const LightFrame frame(*this, "LoadRssString");
  return m_element->loadXml(StringBuffer(xml.view()), true, frame.log);
}

bool ClsRss::LoadRssFile(const XString& path) {
  const LightFrame frame(*this, "LoadRssFile");
  return m_element->loadXmlFile(path.getUtf8(), true, frame.log);
}

bool ClsRss::DownloadRss(const XString& url, ProgressEvent* events) {
  // The chain stops at the first failure, so a failed download never reaches the XML element and
  // the present feed stays.
  CommandFrame frame(*this, "DownloadRss", events);
  XString xml;
  return frame.done(frame.begun() && downloadFeed(*this, url, xml, frame.sp, frame.log) &&
                    m_element->loadXmlText(xml.view(), true, frame.log));
}

bool ClsRss::ToXmlString(XString& out) {
  const LightFrame frame(*this, "ToXmlString");
  return writeFeed(*m_element, out);
}

// ---- Elements ----

ClsRss* ClsRss::addNew(const char* method, const char* tag) {
  const LightFrame frame(*this, method);
  // handleOn puts the pointer into an XmlPtr of the new object; a null pointer gives the script
  // null, not an empty object.
  return handleOn(m_element->newChild(tag, "", frame.log));
}

ClsRss* ClsRss::nth(const char* method, const char* tag, int32_t index) {
  const LightFrame frame(*this, method);
  return handleOn(m_element->getNthChildWithTag(tag, index, frame.log));
}

// The result is null when there is no such child, so each M method tests it before use.
XmlPtr ClsRss::child(const XString& tag, int32_t index, LogBase& log) {
  return XmlPtr(m_element->getNthChildWithTag(tag.getUtf8(), index, log));
}

int32_t ClsRss::GetCount(const XString& tag) {
  const LightFrame frame(*this, "GetCount");
  return tag.isEmpty() ? 0 : m_element->numChildrenHavingTag(tag.getUtf8());
}

bool ClsRss::GetString(const XString& tag, XString& out) {
  const LightFrame frame(*this, "GetString");
  // With no such child, out keeps what it held and the result is still true; MGetString returns
  // false in that case.
  if (const XmlPtr found{m_element->findChild(tag.getUtf8())}) found->getReadableContent(out);
  return true;
}

int64_t ClsRss::GetInt(const XString& tag) {
  const LightFrame frame(*this, "GetInt");
  return m_element->getChildIntValue(tag.getUtf8());
}

bool ClsRss::GetDateStr(const XString& tag, XString& out) {
  const LightFrame frame(*this, "GetDate");
  StringBuffer text;
  TolvaneSysTime date;
  // out is written only if the child exists, has a text and that text parses. Otherwise it stays
  // untouched, and the result is true all the same.
  if (m_element->getChildContent(tag.getUtf8(), text) && !text.isEmpty() &&
      date.setFromRfc822(text.getString(), frame.log))
    date.getRfc822String(out);
  return true;
}

bool ClsRss::GetAttr(const XString& tag, const XString& name, XString& out) {
  const LightFrame frame(*this, "GetAttr");
  if (const XmlPtr found{m_element->findChild(tag.getUtf8())}) found->getReadableAttr(name, out);
  return true;
}

void ClsRss::SetString(const XString& tag, const XString& value) {
  const LightFrame frame(*this, "SetString");
  m_element->updateChildContent(tag.getUtf8(), value.getUtf8());
}

void ClsRss::SetInt(const XString& tag, int64_t value) {
  const LightFrame frame(*this, "SetInt");
  m_element->updateChildContentInt(tag.getUtf8(), value);
}

// Both public date setters end here, so that dates are written in one form. They pass a date in
// local time and have already opened the frame.
void ClsRss::setDate(const XString& tag, const TolvaneSysTime& date) {
  StringBuffer text;
  date.toRfc822Sb(text);
  m_element->updateChildContent(tag.getUtf8(), text.getString());
}

void ClsRss::SetDateNow(const XString& tag) {
  const LightFrame frame(*this, "SetDateNow");
  TolvaneSysTime now;
  now.getCurrentLocal();
  setDate(tag, now);
}

void ClsRss::SetDateStr(const XString& tag, const XString& text) {
  const LightFrame frame(*this, "SetDateStr");
  TolvaneSysTime date;
  // Returning before setDate leaves the old date in place. The method gives no result, so only the
  // log tells of the failure.
  if (!date.setFromRfc822(text.getUtf8(), frame.log)) {
    frame.log.LogError("Not a date in the form of RFC 822.");
    frame.log.LogDataX("date", text);
    return;
  }
  date.toLocalTime();
  setDate(tag, date);
}

void ClsRss::SetAttr(const XString& tag, const XString& name, const XString& value) {
  const LightFrame frame(*this, "SetAttr");
  // Unlike SetString, this makes no child: without one the attribute is not stored, so set the
  // text first.
  if (const XmlPtr found{m_element->findChild(tag.getUtf8())}) found->UpdateAttribute(name, value);
}

void ClsRss::Remove(const XString& tag) {
  const LightFrame frame(*this, "Remove");
  m_element->removeChildrenByTag(tag.getUtf8());
}

bool ClsRss::MGetString(const XString& tag, int32_t index, XString& out) {
  const LightFrame frame(*this, "MGetString");
  const XmlPtr found = child(tag, index, frame.log);
  if (found) found->getReadableContent(out);
  return found != nullptr;
}

bool ClsRss::MGetAttr(const XString& tag, int32_t index, const XString& name, XString& out) {
  const LightFrame frame(*this, "MGetAttr");
  const XmlPtr found = child(tag, index, frame.log);
  return found && found->getReadableAttr(name, out);
}

bool ClsRss::MSetString(const XString& tag, int32_t index, const XString& value) {
  const LightFrame frame(*this, "MSetString");
  const XmlPtr found = child(tag, index, frame.log);
  return found && found->setContentUtf8(value.getUtf8());
}

bool ClsRss::MSetAttr(const XString& tag, int32_t index, const XString& name, const XString& value) {
  const LightFrame frame(*this, "MSetAttr");
  const XmlPtr found = child(tag, index, frame.log);
  return found && found->UpdateAttribute(name, value);
}

}  // namespace tolvane
