// The public class Atom: a feed, or one entry of it. The children of its element are named by their tag and their
// number among the children with that tag. An object for an entry stands in the feed's own document. Any thread may
// call it.
//
// Values take the shapes that readers of feeds expect: HTML is text with type="html", and so is XHTML with text beside
// its elements; other XHTML and XML stand as a tree inside the element; times are in UTC.
#pragma once
#include "http/client/cls_http_base.h"
#include "xml/cls_xml.h"

namespace tolvane {

class ClsDateTime;
class ProgressEvent;

/// Reads and writes news feeds in the form Atom. An object stands for a feed or an entry.
/// - XHTML with text beside its elements, such as `<p>a <b>b</b> c</p>`, is added as HTML. In a feed that is read, such
///   texts change their places.
class ClsAtom : public _clsHttp {
 public:
  static ClsAtom* createNew() { return new ClsAtom(XmlPtr(ClsXml::createNew())); }

  /// Begins an empty feed.
  void NewFeed();
  /// Begins an empty entry.
  void NewEntry();
  /// Reads a feed from a text. A short one such as `feed.xml` names a file.
  bool LoadXml(const XString& xml);
  /// Fetches a feed. The call also succeeds when something else came: look at `NumEntries`.
  bool DownloadAtom(const XString& url, ProgressEvent* events);
  /// The feed as XML.
  bool ToXmlString(XString& out);
  /// The number of entries.
  int32_t get_NumEntries() { return m_top->numChildrenHavingTag("entry"); }

  /// Adds an element with a text, and gives its index or -1.
  int32_t AddElement(const XString& tag, const XString& value);
  /// Adds an element with a date such as `Tue, 20 Jan 2026 10:00:00 GMT`, and gives its index or -1.
  int32_t AddElementDateStr(const XString& tag, const XString& date);
  /// Adds an element with a date, and gives its index or -1.
  int32_t AddElementDt(const XString& tag, ClsDateTime* time);
  /// Adds an element with HTML, and gives its index or -1.
  int32_t AddElementHtml(const XString& tag, const XString& html);
  /// Adds an element with XHTML, and gives its index or -1.
  int32_t AddElementXHtml(const XString& tag, const XString& xhtml);
  /// Adds an element with XML, and gives its index or -1.
  int32_t AddElementXml(const XString& tag, const XString& xml);
  /// Adds an entry from its XML.
  void AddEntry(const XString& xml);
  /// Adds a link.
  void AddLink(const XString& rel, const XString& href, const XString& title, const XString& type);
  /// Adds a person, with the tag `author` or `contributor`.
  void AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email);

  /// The text of an element by its tag and index.
  bool GetElement(const XString& tag, int32_t index, XString& out);
  /// An attribute of an element.
  bool GetElementAttr(const XString& tag, int32_t index, const XString& name, XString& out);
  /// The number of elements with that tag.
  int32_t GetElementCount(const XString& tag);
  /// The date in an element, as text.
  bool GetElementDateStr(const XString& tag, int32_t index, XString& out);
  /// The date in an element, or the time now when it has none.
  ClsDateTime* GetElementDt(const XString& tag, int32_t index);
  /// An entry by its index.
  ClsAtom* GetEntry(int32_t index);
  /// The URL of the first link of that kind, such as `self`.
  bool GetLinkHref(const XString& rel, XString& out);
  /// The `name`, `uri` or `email` of a person.
  bool GetPersonInfo(const XString& tag, int32_t index, const XString& childTag, XString& out);
  /// An attribute of the feed's first element.
  bool GetTopAttr(const XString& name, XString& out);
  /// Whether there is an element with that tag.
  bool HasElement(const XString& tag);

  /// Changes the text of an element. One that is not there is made, if its index is 0.
  void UpdateElement(const XString& tag, int32_t index, const XString& value);
  /// Changes the date in an element.
  void UpdateElementDateStr(const XString& tag, int32_t index, const XString& date);
  /// Changes the date in an element.
  void UpdateElementDt(const XString& tag, int32_t index, ClsDateTime* time);
  /// Changes the HTML in an element.
  void UpdateElementHtml(const XString& tag, int32_t index, const XString& html);
  /// Changes the XHTML in an element.
  void UpdateElementXHtml(const XString& tag, int32_t index, const XString& xhtml);
  /// Changes the XML in an element.
  void UpdateElementXml(const XString& tag, int32_t index, const XString& xml);
  /// Changes a person, if there is one with that index.
  void UpdatePerson(const XString& tag, int32_t index, const XString& name, const XString& uri, const XString& email);
  /// Sets an attribute of an element.
  void SetElementAttr(const XString& tag, int32_t index, const XString& name, const XString& value);
  /// Sets an attribute of the feed's first element.
  void SetTopAttr(const XString& name, const XString& value);
  /// Removes an element by its tag and index.
  void DeleteElement(const XString& tag, int32_t index);
  /// Removes an attribute of an element.
  void DeleteElementAttr(const XString& tag, int32_t index, const XString& name);
  /// Removes a person by tag and index.
  void DeletePerson(const XString& tag, int32_t index);

  int64_t heapBytes() const override { return m_top->heapBytes(); }

 private:
  explicit ClsAtom(XmlPtr top) : m_top(std::move(top)) {
    m_heartbeatMs = 100;  // scripts cannot set it, but may have an AbortCheck
  }
  XmlPtr child(const XString& tag, int32_t index, LogBase& log);
  int32_t lastIndexOf(const XString& tag, ClsXml& added);
  int32_t addText(const XString& tag, const char* text, const char* type, LogBase& log);
  int32_t addTree(const XString& tag, const XString& xml, const char* type, LogBase& log);
  void updateText(const XString& tag, int32_t index, const char* text, const char* type, LogBase& log);
  void updateTree(const XString& tag, int32_t index, const XString& xml, const char* type, LogBase& log);
  void removeChild(const XString& tag, int32_t index, LogBase& log);

  const XmlPtr m_top;
};

}  // namespace tolvane
