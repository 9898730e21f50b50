// The public class Rss: one element of an RSS 2.0 feed, and the way to fetch a feed. The objects that it gives for
// channels, items and images are elements of the same document, which each of them keeps alive. Any thread may call it.
#pragma once
#include "http/client/cls_http_base.h"
#include "xml/cls_xml.h"

namespace tolvane {

class ProgressEvent;

/// Reads and writes news feeds in the form RSS. An object stands for a feed, a channel, an item or an image.
class ClsRss : public _clsHttp {
 public:
  static ClsRss* createNew() { return new ClsRss(XmlPtr(ClsXml::createNew())); }

  /// Begins an empty feed.
  void NewRss();
  /// Reads a feed from a text. A short one such as `feed.xml` names a file.
  bool LoadRssString(const XString& xml);
  /// Reads a feed from a file.
  bool LoadRssFile(const XString& path);
  /// Fetches a feed. The call also succeeds when something else came: look at `NumChannels`.
  bool DownloadRss(const XString& url, ProgressEvent* events);
  /// The feed as XML.
  bool ToXmlString(XString& out);

  /// The number of channels.
  int32_t get_NumChannels() { return m_element->numChildrenHavingTag("channel"); }
  /// The number of items of the channel.
  int32_t get_NumItems() { return m_element->numChildrenHavingTag("item"); }
  /// Adds a channel and gives it.
  ClsRss* AddNewChannel() { return addNew("AddNewChannel", "channel"); }
  /// Adds an item to the channel and gives it.
  ClsRss* AddNewItem() { return addNew("AddNewItem", "item"); }
  /// Adds an image to the channel and gives it.
  ClsRss* AddNewImage() { return addNew("AddNewImage", "image"); }
  /// A channel by its index.
  ClsRss* GetChannel(int32_t index) { return nth("GetChannel", "channel", index); }
  /// An item of the channel by its index.
  ClsRss* GetItem(int32_t index) { return nth("GetItem", "item", index); }
  /// The image of the channel.
  ClsRss* GetImage() { return nth("GetImage", "image", 0); }

  /// The number of children with that tag.
  int32_t GetCount(const XString& tag);
  /// The text of the first child with that tag.
  bool GetString(const XString& tag, XString& out);
  /// The number in the first child with that tag, or 0.
  int64_t GetInt(const XString& tag);
  /// The date in the first child with that tag.
  bool GetDateStr(const XString& tag, XString& out);
  /// An attribute of the first child with that tag.
  bool GetAttr(const XString& tag, const XString& name, XString& out);
  /// Sets the text of the first child with that tag, and makes it if there is none.
  void SetString(const XString& tag, const XString& value);
  /// Sets the first child with that tag to a number.
  void SetInt(const XString& tag, int64_t value);
  /// Sets the first child with that tag to the time now.
  void SetDateNow(const XString& tag);
  /// Sets the first child with that tag to a date.
  void SetDateStr(const XString& tag, const XString& date);
  /// Sets an attribute of the first child with that tag.
  void SetAttr(const XString& tag, const XString& name, const XString& value);
  /// Removes all children with that tag.
  void Remove(const XString& tag);

  /// The text of one of several children with that tag.
  bool MGetString(const XString& tag, int32_t index, XString& out);
  /// An attribute of one of several children with that tag.
  bool MGetAttr(const XString& tag, int32_t index, const XString& name, XString& out);
  /// Sets the text of one of several children with that tag.
  bool MSetString(const XString& tag, int32_t index, const XString& value);
  /// Sets an attribute of one of several children with that tag.
  bool MSetAttr(const XString& tag, int32_t index, const XString& name, const XString& value);

  int64_t heapBytes() const override { return m_element->heapBytes(); }

 private:
  explicit ClsRss(XmlPtr element) : m_element(std::move(element)) {
    m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  }
  static ClsRss* handleOn(ClsXml* element) { return element ? new ClsRss(XmlPtr(element)) : nullptr; }
  ClsRss* addNew(const char* method, const char* tag);
  ClsRss* nth(const char* method, const char* tag, int32_t index);
  XmlPtr child(const XString& tag, int32_t index, LogBase& log);
  void setDate(const XString& tag, const TolvaneSysTime& date);

  const XmlPtr m_element;
};

}  // namespace tolvane
