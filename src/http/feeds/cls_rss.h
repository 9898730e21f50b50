// The public class Rss: one element of an RSS 2.0 feed, and the way to fetch a feed. The objects that it gives for
// channels, items and images are elements of the same document, which each of them keeps alive. Any thread may call it.
#pragma once
#include "http/client/cls_http_base.h"
#include "xml/cls_xml.h"

namespace tolvane {

class ProgressEvent;

class ClsRss : public _clsHttp {
 public:
  static ClsRss* createNew() { return new ClsRss(XmlPtr(ClsXml::createNew())); }

  void NewRss();
  bool LoadRssString(const XString& xml);  // a short text such as "feed.xml" names a file
  bool LoadRssFile(const XString& path);
  // What comes may be no XML at all: then the call succeeds, and the document stays as it was.
  bool DownloadRss(const XString& url, ProgressEvent* events);
  bool ToXmlString(XString& out);

  int32_t get_NumChannels() { return m_element->numChildrenHavingTag("channel"); }
  int32_t get_NumItems() { return m_element->numChildrenHavingTag("item"); }
  ClsRss* AddNewChannel() { return addNew("AddNewChannel", "channel"); }
  ClsRss* AddNewItem() { return addNew("AddNewItem", "item"); }
  ClsRss* AddNewImage() { return addNew("AddNewImage", "image"); }
  ClsRss* GetChannel(int32_t index) { return nth("GetChannel", "channel", index); }
  ClsRss* GetItem(int32_t index) { return nth("GetItem", "item", index); }
  ClsRss* GetImage() { return nth("GetImage", "image", 0); }

  // The first child with a tag. What is not there reads as empty or 0.
  int32_t GetCount(const XString& tag);
  bool GetString(const XString& tag, XString& out);
  int32_t GetInt(const XString& tag);
  bool GetDateStr(const XString& tag, XString& out);  // in the form of RFC 822; empty for what is no date
  bool GetAttr(const XString& tag, const XString& name, XString& out);
  void SetString(const XString& tag, const XString& value);  // makes the element if there is none
  void SetInt(const XString& tag, int32_t value);
  void SetDateNow(const XString& tag);
  void SetDateStr(const XString& tag, const XString& date);
  void SetAttr(const XString& tag, const XString& name, const XString& value);
  void Remove(const XString& tag);  // all children with the tag

  // One of several children with a tag.
  bool MGetString(const XString& tag, int32_t index, XString& out);
  bool MGetAttr(const XString& tag, int32_t index, const XString& name, XString& out);
  bool MSetString(const XString& tag, int32_t index, const XString& value);
  bool MSetAttr(const XString& tag, int32_t index, const XString& name, const XString& value);

 private:
  explicit ClsRss(XmlPtr element) : m_element(std::move(element)) {}
  static ClsRss* handleOn(ClsXml* element) { return element ? new ClsRss(XmlPtr(element)) : nullptr; }
  ClsRss* addNew(const char* method, const char* tag);
  ClsRss* nth(const char* method, const char* tag, int32_t index);
  XmlPtr child(const XString& tag, int32_t index, LogBase& log);
  void setDate(const XString& tag, const TolvaneSysTime& date);

  const XmlPtr m_element;
};

}  // namespace tolvane
