#include "http/feeds/cls_atom.h"

#include "core/call/light_frame.h"
#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "http/feeds/feed_download.h"
#include "http/feeds/feed_text.h"
#include "text/cls_date_time.h"
#include "text/date_parser.h"
#include "xml/canon/xml_dtd.h"
#include "xml/canon/xml_sax.h"

namespace tolvane {
namespace {

constexpr char kXhtml[] = "application/xhtml+xml", kXml[] = "text/xml";

XmlPtr parse(const XString& xml, LogBase& log) {
  XmlPtr tree(ClsXml::createNew());
  if (!tree->loadXmlText(xml.view(), true, log)) tree.reset();
  return tree;
}

void setType(ClsXml& element, const char* type, LogBase& log) {
  if (type)
    element.updateAttribute("type", type, log);
  else
    element.removeAttribute("type");
}

void empty(ClsXml& element) {
  element.setContentUtf8("");
  element.removeAllChildren();
}

// Whether one element stands around all, and each holds either text or elements. A tree has no place for more.
bool fitsTree(std::string_view xml) {
  struct Element {
    bool hasText = false, hasElements = false;
  };
  std::vector<Element> open(1);  // the first one stands for the text itself
  while (!xml.empty()) {
    Element& parent = open.back();
    const bool isTag = xml[0] == '<';
    const std::string_view piece = xml.substr(0, isTag ? xml.find('>') + 1 : xml.find('<'));
    if (piece.empty()) return true;  // a tag without an end
    xml.remove_prefix(piece.size());
    if (piece.starts_with("</")) {
      if (open.size() > 1) open.pop_back();
    } else if (!isTag) {
      if (trimmedView(piece).empty()) continue;
      if (parent.hasElements) return false;
      parent.hasText = true;
    } else if (piece[1] != '!' && piece[1] != '?') {
      if (parent.hasText || (parent.hasElements && open.size() == 1)) return false;
      parent.hasElements = true;
      if (!piece.ends_with("/>")) open.emplace_back();
    }
  }
  return true;
}

// Turns the XHTML of a feed that fits no tree into HTML, which is one text.
class XhtmlToHtml : public _qxXmlSax {
 public:
  static std::string convert(std::string_view feed, LogBase& log) {
    XhtmlToHtml walk(feed);
    _qxXmlDtd dtd;
    if (feed.find("xhtml") != feed.npos) walk.saxParse(feed, dtd, log);
    return walk.m_out.append(feed.substr(walk.m_copied));
  }

 private:
  explicit XhtmlToHtml(std::string_view feed) : m_feed(feed) {}

  bool startElement(size_t, const XmlStartTag& tag, LogBase&) override {
    ++m_depth;
    for (const auto& [name, value] : tag.attributes) {
      if (m_xhtmlDepth || name != "type" || value != "xhtml") continue;
      m_xhtmlDepth = m_depth;
      m_type = size_t(value.data() - m_feed.data());
      m_content = 0;
    }
    return true;
  }
  bool charData(size_t offset, std::string_view, LogBase&) override {
    if (!m_content) m_content = offset;
    return true;
  }
  bool emptyElementEnd(size_t offset, size_t, LogBase&) override { return close(offset, {}); }
  bool endElement(size_t offset, size_t, std::string_view, LogBase&) override {
    return close(offset, m_feed.substr(m_content, offset - m_content));
  }

  bool close(size_t offset, std::string_view content) {
    if (m_depth-- != m_xhtmlDepth) return true;
    m_xhtmlDepth = 0;
    if (fitsTree(content)) return true;
    constexpr std::string_view kHtml = "html";  // without the "x"
    m_out.append(m_feed.substr(m_copied, m_type - m_copied)).append(kHtml);
    const size_t behindType = m_type + kHtml.size() + 1;
    StringBuffer text(content);
    text.escapeXmlChars();
    m_out.append(m_feed.substr(behindType, m_content - behindType)).append(text.view());
    m_copied = offset;
    return true;
  }

  const std::string_view m_feed;
  std::string m_out;
  size_t m_copied = 0;  // so much of the feed is in m_out
  size_t m_depth = 0, m_xhtmlDepth = 0;
  size_t m_type = 0, m_content = 0;  // offsets, of the element at that depth
};

std::string timeText(TolvaneSysTime time) {
  StringBuffer text;
  DateParser::toIso8601Utc(time, text);
  return text.getString();
}

// The time that a script gave as text. Empty, with the reason in the log, for any other.
std::string timeFromRfc822(const XString& date, LogBase& log) {
  TolvaneSysTime time;
  if (time.setFromRfc822(date.getUtf8(), log)) return timeText(time);
  log.LogError("Not a date in the form of RFC 822.");
  log.LogDataX("date", date);
  return {};
}

}  // namespace

// ---- The document ----

void ClsAtom::NewFeed() {
  const LightFrame frame(*this, "NewFeed");
  m_top->loadXmlText("<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n<feed>\n</feed>", true, frame.log);
}

void ClsAtom::NewEntry() {
  const LightFrame frame(*this, "NewEntry");
  m_top->loadXmlText("<?xml version=\"1.0\" encoding=\"utf-8\" standalone=\"yes\"?>\n<entry></entry>", true, frame.log);
}

bool ClsAtom::LoadXml(const XString& xml) {
  const LightFrame frame(*this, "LoadXml");
  return m_top->loadXml(StringBuffer(XhtmlToHtml::convert(xml.view(), frame.log)), true, frame.log);
}

bool ClsAtom::DownloadAtom(const XString& url, ProgressEvent* events) {
  CommandFrame frame(*this, "DownloadAtom", events);
  if (!frame.begun()) return frame.done(false);
  XString xml;
  const bool ok = downloadFeed(*this, url, xml, frame.sp, frame.log) &&
                  m_top->loadXmlText(XhtmlToHtml::convert(xml.view(), frame.log), true, frame.log);
  if (!ok) m_top->Clear();
  return frame.done(ok);
}

bool ClsAtom::ToXmlString(XString& out) {
  const LightFrame frame(*this, "ToXmlString");
  return writeFeed(*m_top, out);
}

XmlPtr ClsAtom::child(const XString& tag, int32_t index, LogBase& log) {
  return XmlPtr(m_top->getNthChildWithTag(tag.getUtf8(), index, log));
}

// ---- Adding ----

int32_t ClsAtom::addText(const XString& tag, const char* text, const char* type, LogBase& log) {
  const XmlPtr added(m_top->newChild(tag.getUtf8(), text, log));
  if (!added) return -1;
  if (type) setType(*added, type, log);
  return lastIndexOf(tag, *added);
}

// The element may have got another name, as a blank stands in none.
int32_t ClsAtom::lastIndexOf(const XString& tag, ClsXml& added) {
  XString name;
  added.get_Tag(name);
  const std::string_view path = tag.view();
  return m_top->numChildrenHavingTag((std::string(path.substr(0, path.rfind('|') + 1)) + name.getUtf8()).c_str()) - 1;
}

int32_t ClsAtom::addTree(const XString& tag, const XString& xml, const char* type, LogBase& log) {
  const XmlPtr added(m_top->newChild(tag.getUtf8(), "", log));
  if (!added) return -1;
  if (type) setType(*added, type, log);
  const XmlPtr tree = parse(xml, log);
  return tree && added->addChildTree(-1, *tree, log) ? lastIndexOf(tag, *added) : -1;
}

int32_t ClsAtom::AddElement(const XString& tag, const XString& value) {
  const LightFrame frame(*this, "AddElement");
  return addText(tag, value.getUtf8(), nullptr, frame.log);
}

int32_t ClsAtom::AddElementDateStr(const XString& tag, const XString& date) {
  const LightFrame frame(*this, "AddElementDateStr");
  const std::string time = timeFromRfc822(date, frame.log);
  return time.empty() ? -1 : addText(tag, time.c_str(), nullptr, frame.log);
}

int32_t ClsAtom::AddElementDt(const XString& tag, ClsDateTime* time) {
  const LightFrame frame(*this, "AddElementDt");
  if (!checkObjectArg(time, frame.log)) return -1;
  return addText(tag, timeText(time->getSysTime()).c_str(), nullptr, frame.log);
}

int32_t ClsAtom::AddElementHtml(const XString& tag, const XString& html) {
  const LightFrame frame(*this, "AddElementHtml");
  return addText(tag, html.getUtf8(), "html", frame.log);
}

int32_t ClsAtom::AddElementXHtml(const XString& tag, const XString& xhtml) {
  const LightFrame frame(*this, "AddElementXHtml");
  return fitsTree(xhtml.view()) ? addTree(tag, xhtml, kXhtml, frame.log)
                                : addText(tag, xhtml.getUtf8(), "html", frame.log);
}

int32_t ClsAtom::AddElementXml(const XString& tag, const XString& xml) {
  const LightFrame frame(*this, "AddElementXml");
  return addTree(tag, xml, nullptr, frame.log);
}

void ClsAtom::AddEntry(const XString& xml) {
  const LightFrame frame(*this, "AddEntry");
  if (const XmlPtr entry = parse(xml, frame.log)) m_top->addChildTree(-1, *entry, frame.log);
}

void ClsAtom::AddLink(const XString& rel, const XString& href, const XString& title, const XString& type) {
  const LightFrame frame(*this, "AddLink");
  const XmlPtr link(m_top->newChild("link", "", frame.log));
  if (!link) return;
  link->AddAttribute(XString("rel"), rel);
  link->AddAttribute(XString("href"), href);
  if (!title.isEmpty()) link->AddAttribute(XString("title"), title);
  if (!type.isEmpty()) link->AddAttribute(XString("type"), type);
}

void ClsAtom::AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email) {
  const LightFrame frame(*this, "AddPerson");
  const XmlPtr person(m_top->newChild(tag.getUtf8(), "", frame.log));
  if (!person) return;
  if (!name.isEmpty()) person->newChild2("name", name.getUtf8());
  if (!uri.isEmpty()) person->newChild2("uri", uri.getUtf8());
  if (!email.isEmpty()) person->newChild2("email", email.getUtf8());
}

// ---- Reading ----

bool ClsAtom::GetElement(const XString& tag, int32_t index, XString& out) {
  const LightFrame frame(*this, "GetElement");
  const XmlPtr element = child(tag, index, frame.log);
  if (!element) return false;
  StringBuffer type;
  element->getAttrValue("type", type);
  const XmlPtr tree(type.containsSubstring("xml") || type.containsSubstring("xhtml") ? element->FirstChild() : nullptr);
  if (!tree) {
    element->getReadableContent(out);
    return true;
  }
  tree->put_EmitXmlDecl(false);
  StringBuffer xml;
  return tree->getXml(true, xml, frame.log) && out.takeUtf8Sb(xml);
}

bool ClsAtom::GetElementAttr(const XString& tag, int32_t index, const XString& name, XString& out) {
  const LightFrame frame(*this, "GetElementAttr");
  const XmlPtr element = child(tag, index, frame.log);
  return element && element->getReadableAttr(name, out);
}

int32_t ClsAtom::GetElementCount(const XString& tag) {
  const LightFrame frame(*this, "GetElementCount");
  return tag.isEmpty() ? 0 : m_top->numChildrenHavingTag(tag.getUtf8());
}

bool ClsAtom::HasElement(const XString& tag) {
  const LightFrame frame(*this, "HasElement");
  return m_top->hasChildWithTag(tag.getUtf8());
}

bool ClsAtom::GetElementDateStr(const XString& tag, int32_t index, XString& out) {
  const LightFrame frame(*this, "GetElementDateStr");
  const XmlPtr element = child(tag, index, frame.log);
  TolvaneSysTime time;
  if (!element || !DateParser::parseIso8601(element->getContentPtr(), time))
    return refuse("There is no such element with a time.", frame.log);
  time.getRfc822String(out);
  return true;
}

ClsDateTime* ClsAtom::GetElementDt(const XString& tag, int32_t index) {
  const LightFrame frame(*this, "GetElementDt");
  const XmlPtr element = child(tag, index, frame.log);
  TolvaneSysTime time;
  return element && DateParser::parseIso8601(element->getContentPtr(), time) ? ClsDateTime::createFrom(time)
                                                                             : ClsDateTime::createNew();
}

ClsAtom* ClsAtom::GetEntry(int32_t index) {
  const LightFrame frame(*this, "GetEntry");
  XmlPtr entry(m_top->getNthChildWithTag("entry", index, frame.log));
  return entry ? new ClsAtom(std::move(entry)) : nullptr;
}

bool ClsAtom::GetLinkHref(const XString& rel, XString& out) {
  MethodFrame frame(*this, "GetLinkHref");
  XmlPtr link;
  if (rel.view() != "alternate") {
    link.reset(m_top->searchForAttribute(nullptr, "link", "rel", true, rel.getUtf8()));
  } else {  // a link that names no relation is one, too
    StringBuffer found;
    link.reset(m_top->searchForTag(nullptr, "link"));
    while (link && link->getAttrValue("rel", found) && found.view() != "alternate")
      link.reset(m_top->searchForTag(link.get(), "link"));
  }
  return frame.done(link && link->getReadableAttr(XString("href"), out));
}

bool ClsAtom::GetPersonInfo(const XString& tag, int32_t index, const XString& childTag, XString& out) {
  const LightFrame frame(*this, "GetPersonInfo");
  const XmlPtr person = child(tag, index, frame.log);
  const XmlPtr info(person ? person->findChild(childTag.getUtf8()) : nullptr);
  return info && info->getReadableContent(out);
}

bool ClsAtom::GetTopAttr(const XString& name, XString& out) {
  MethodFrame frame(*this, "GetTopAttr");
  return frame.done(m_top->getReadableAttr(name, out));
}

// ---- Changing ----

void ClsAtom::updateText(const XString& tag, int32_t index, const char* text, const char* type, LogBase& log) {
  const XmlPtr element = child(tag, index, log);
  if (!element) {
    if (index == 0) addText(tag, text, type, log);
    return;
  }
  element->removeAllChildren();
  element->setContentUtf8(text);
  setType(*element, type, log);
}

void ClsAtom::updateTree(const XString& tag, int32_t index, const XString& xml, const char* type, LogBase& log) {
  const XmlPtr tree = parse(xml, log);
  if (!tree) return;
  XmlPtr element = child(tag, index, log);
  if (element)
    empty(*element);
  else if (index == 0)
    element.reset(m_top->newChild(tag.getUtf8(), "", log));
  if (!element) return;
  element->addChildTree(-1, *tree, log);
  setType(*element, type, log);
}

void ClsAtom::UpdateElement(const XString& tag, int32_t index, const XString& value) {
  const LightFrame frame(*this, "UpdateElement");
  updateText(tag, index, value.getUtf8(), nullptr, frame.log);
}

void ClsAtom::UpdateElementDateStr(const XString& tag, int32_t index, const XString& date) {
  const LightFrame frame(*this, "UpdateElementDateStr");
  const std::string time = timeFromRfc822(date, frame.log);
  if (!time.empty()) updateText(tag, index, time.c_str(), nullptr, frame.log);
}

void ClsAtom::UpdateElementDt(const XString& tag, int32_t index, ClsDateTime* time) {
  const LightFrame frame(*this, "UpdateElementDt");
  if (checkObjectArg(time, frame.log)) updateText(tag, index, timeText(time->getSysTime()).c_str(), nullptr, frame.log);
}

void ClsAtom::UpdateElementHtml(const XString& tag, int32_t index, const XString& html) {
  const LightFrame frame(*this, "UpdateElementHtml");
  updateText(tag, index, html.getUtf8(), "html", frame.log);
}

void ClsAtom::UpdateElementXHtml(const XString& tag, int32_t index, const XString& xhtml) {
  const LightFrame frame(*this, "UpdateElementXHtml");
  fitsTree(xhtml.view()) ? updateTree(tag, index, xhtml, kXhtml, frame.log)
                         : updateText(tag, index, xhtml.getUtf8(), "html", frame.log);
}

void ClsAtom::UpdateElementXml(const XString& tag, int32_t index, const XString& xml) {
  const LightFrame frame(*this, "UpdateElementXml");
  updateTree(tag, index, xml, kXml, frame.log);
}

void ClsAtom::UpdatePerson(const XString& tag, int32_t index, const XString& name, const XString& uri,
                           const XString& email) {
  const LightFrame frame(*this, "UpdatePerson");
  const XmlPtr person = child(tag, index, frame.log);
  if (!person) return;
  person->updateChildContent("name", name.getUtf8());
  person->updateChildContent("uri", uri.getUtf8());
  person->updateChildContent("email", email.getUtf8());
}

void ClsAtom::SetElementAttr(const XString& tag, int32_t index, const XString& name, const XString& value) {
  const LightFrame frame(*this, "SetElementAttr");
  if (const XmlPtr element = child(tag, index, frame.log)) element->UpdateAttribute(name, value);
}

void ClsAtom::SetTopAttr(const XString& name, const XString& value) {
  const LightFrame frame(*this, "SetTopAttr");
  m_top->UpdateAttribute(name, value);
}

void ClsAtom::removeChild(const XString& tag, int32_t index, LogBase& log) {
  if (const XmlPtr element = child(tag, index, log)) element->RemoveFromTree();
}

void ClsAtom::DeleteElement(const XString& tag, int32_t index) {
  const LightFrame frame(*this, "DeleteElement");
  removeChild(tag, index, frame.log);
}

void ClsAtom::DeletePerson(const XString& tag, int32_t index) {
  const LightFrame frame(*this, "DeletePerson");
  removeChild(tag, index, frame.log);
}

void ClsAtom::DeleteElementAttr(const XString& tag, int32_t index, const XString& name) {
  const LightFrame frame(*this, "DeleteElementAttr");
  if (const XmlPtr element = child(tag, index, frame.log)) element->RemoveAttribute(name);
}

}  // namespace tolvane
