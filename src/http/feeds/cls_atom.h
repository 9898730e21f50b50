// The public class Atom: a feed, or one entry of it. The children of its element are named by their tag and their
// number among the children with that tag. An object for an entry stands in the feed's own document. Any thread may
// call it.
//
// Values take the shapes that readers of feeds expect: HTML is text with type="html"; XHTML and XML stand as a tree
// inside the element; times are in UTC.
#pragma once
#include "http/client/cls_http_base.h"
#include "xml/cls_xml.h"

namespace tolvane {

class ClsDateTime;
class ProgressEvent;

class ClsAtom : public _clsHttp {
 public:
  static ClsAtom* createNew() { return new ClsAtom(XmlPtr(ClsXml::createNew())); }

  void NewFeed();
  void NewEntry();
  bool LoadXml(const XString& xml);  // a short text such as "feed.xml" names a file
  // What comes may be no XML at all: then the call succeeds, and the document stays as it was. A failure empties it.
  bool DownloadAtom(const XString& url, ProgressEvent* events);
  bool ToXmlString(XString& out);
  int32_t get_NumEntries() { return m_top->numChildrenHavingTag("entry"); }

  // These give the number of the new element, or -1.
  int32_t AddElement(const XString& tag, const XString& value);
  int32_t AddElementDateStr(const XString& tag, const XString& date);  // in the form of RFC 822
  int32_t AddElementDt(const XString& tag, ClsDateTime* time);
  int32_t AddElementHtml(const XString& tag, const XString& html);
  int32_t AddElementXHtml(const XString& tag, const XString& xhtml);
  int32_t AddElementXml(const XString& tag, const XString& xml);
  void AddEntry(const XString& xml);
  void AddLink(const XString& rel, const XString& href, const XString& title, const XString& type);
  void AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email);

  bool GetElement(const XString& tag, int32_t index, XString& out);
  bool GetElementAttr(const XString& tag, int32_t index, const XString& name, XString& out);
  int32_t GetElementCount(const XString& tag);
  bool GetElementDateStr(const XString& tag, int32_t index, XString& out);
  ClsDateTime* GetElementDt(const XString& tag, int32_t index);  // now, when there is no time
  ClsAtom* GetEntry(int32_t index);
  bool GetLinkHref(const XString& rel, XString& out);  // of the first such link anywhere in the document
  bool GetPersonInfo(const XString& tag, int32_t index, const XString& childTag, XString& out);
  bool GetTopAttr(const XString& name, XString& out);
  bool HasElement(const XString& tag);

  // An element that is not there is made, if its index is 0.
  void UpdateElement(const XString& tag, int32_t index, const XString& value);
  void UpdateElementDateStr(const XString& tag, int32_t index, const XString& date);
  void UpdateElementDt(const XString& tag, int32_t index, ClsDateTime* time);
  void UpdateElementHtml(const XString& tag, int32_t index, const XString& html);
  void UpdateElementXHtml(const XString& tag, int32_t index, const XString& xhtml);
  void UpdateElementXml(const XString& tag, int32_t index, const XString& xml);
  // These do nothing where there is no such element.
  void UpdatePerson(const XString& tag, int32_t index, const XString& name, const XString& uri, const XString& email);
  void SetElementAttr(const XString& tag, int32_t index, const XString& name, const XString& value);
  void SetTopAttr(const XString& name, const XString& value);
  void DeleteElement(const XString& tag, int32_t index);
  void DeleteElementAttr(const XString& tag, int32_t index, const XString& name);
  void DeletePerson(const XString& tag, int32_t index);

 private:
  explicit ClsAtom(XmlPtr top) : m_top(std::move(top)) {}
  XmlPtr child(const XString& tag, int32_t index, LogBase& log);
  int32_t addText(const XString& tag, const char* text, const char* type, LogBase& log);
  int32_t addTree(const XString& tag, const XString& xml, const char* type, LogBase& log);
  void updateText(const XString& tag, int32_t index, const char* text, const char* type, LogBase& log);
  void updateTree(const XString& tag, int32_t index, const XString& xml, const char* type, LogBase& log);
  void removeChild(const XString& tag, int32_t index, LogBase& log);

  const XmlPtr m_top;
};

}  // namespace tolvane
