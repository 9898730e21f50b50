// The properties of Xml that belong to its element and to its document.
#include <algorithm>

#include "xml/canon/xml_scan.h"
#include "xml/cls_xml_frame.h"
#include "xml/tree/tree_info.h"

namespace tolvane {

static std::string qualifiedName(std::string_view prefix, std::string_view name) {
  return std::string(prefix).append(prefix.empty() ? "" : ":").append(name);
}

// ---- The element ----

bool ClsXml::get_Cdata() { return Lock(*this)->isCdata(); }

void ClsXml::put_Cdata(bool cdata) { Lock(*this)->setCdata(cdata); }

void ClsXml::get_Content(XString& out) { getContentSb(out.getUtf8Sb_rw()); }

void ClsXml::put_Content(const XString& content) { setContentUtf8(content.getUtf8()); }

int64_t ClsXml::get_ContentInt() { return Lock(*this)->getContentInt(); }

void ClsXml::put_ContentInt(int64_t value) { Lock(*this)->setContentInt(value); }

bool ClsXml::get_IsBase64() {
  const Lock element(*this);
  return element->hasContent() && StringBuffer(element->storedContent()).isBase64Text();
}

int32_t ClsXml::get_NumAttributes() { return Lock(*this)->attributes().getNumAttributes(); }

int32_t ClsXml::get_NumChildren() { return Lock(*this)->getNumChildren(); }

void ClsXml::get_Tag(XString& out) { getTagSb(out.getUtf8Sb_rw()); }

void ClsXml::put_Tag(const XString& tag) { setTagUtf8(tag.getUtf8()); }

void ClsXml::get_TagNsPrefix(XString& out) { out.getUtf8Sb_rw().setString(xmlPrefixOf(Lock(*this)->getTag())); }

void ClsXml::put_TagNsPrefix(const XString& prefix) {
  const Lock element(*this);
  element->setTag(qualifiedName(prefix.view(), NameKey::afterPrefix(element->getTag())));
}

void ClsXml::get_TagUnprefixed(XString& out) { out.setFromUtf8(NameKey::afterPrefix(Lock(*this)->getTag())); }

void ClsXml::put_TagUnprefixed(const XString& name) {
  const Lock element(*this);
  element->setTag(qualifiedName(xmlPrefixOf(element->getTag()), name.view()));
}

void ClsXml::get_TagPath(XString& out) {
  const Lock element(*this);
  std::vector<TreeNode*> steps;
  for (TreeNode* node = m_node.get(); node->getParent(); node = node->getParent()) steps.push_back(node);
  std::ranges::reverse(steps);
  StringBuffer& path = out.getUtf8Sb_rw();
  path.clear();
  for (TreeNode* node : steps) {
    if (node != steps.front()) path.appendChar('|');
    path.append(node->getTag());
    if (node->getParent()->numChildrenWithTag(node->getTag()) > 1) {
      path.append3("[", std::to_string(node->getIndexAmongSameTag()).c_str(), "]");
    }
  }
}

// ---- The document ----

void ClsXml::get_DocType(XString& out) { out.getUtf8Sb_rw().setString(Lock(*this)->document().doctype); }

void ClsXml::put_DocType(const XString& doctype) { Lock(*this)->document().doctype = doctype.view(); }

bool ClsXml::get_EmitBom() { return Lock(*this)->document().emitBom; }

void ClsXml::put_EmitBom(bool on) { Lock(*this)->document().emitBom = on; }

bool ClsXml::get_EmitCompact() { return Lock(*this)->document().emitCompact; }

void ClsXml::put_EmitCompact(bool on) { Lock(*this)->document().emitCompact = on; }

void ClsXml::get_Encoding(XString& out) {
  StringBuffer charset;
  Lock(*this)->document().declaration.getValue("encoding", charset);
  out.setFromUtf8(charset.isEmpty() ? "utf-8" : charset.getString());
}

void ClsXml::put_Encoding(const XString& charset) {
  std::string name(trimmedView(charset.view()));
  std::erase_if(name, [](char c) { return std::strchr(" \r\n<>/", c); });
  Lock(*this)->document().setDeclared("encoding", name.empty() ? "utf-8" : name);
}

bool ClsXml::get_Standalone() {
  StringBuffer value;
  return Lock(*this)->document().declaration.getValue("standalone", value) && value.equalsIgnoreCase("yes");
}

void ClsXml::put_Standalone(bool standalone) {
  Lock(*this)->document().setDeclared("standalone", standalone ? "yes" : "no");
}

int32_t ClsXml::get_TreeId() { return int32_t(Lock(*this)->document().getSerial()); }

}  // namespace tolvane
