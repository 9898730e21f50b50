// The attributes of an Xml handle's element.
#include "core/log/refuse.h"
#include "xml/cls_xml_frame.h"

namespace tolvane {

using xml::orEmpty;

static int64_t intValueOf(const std::optional<XmlAttribute>& attribute) {
  return attribute ? xml::intValueOf(attribute->stored.data()) : 0;
}

// ---- Reading ----

bool ClsXml::getAttrValue(const char* name, StringBuffer& out) {
  out.clearKeepCapacity();
  return Lock(*this)->attributes().getValue(trimmedView(orEmpty(name)), out);
}

bool ClsXml::GetAttrValue(const XString& name, XString& out) {
  const XmlFrame frame(*this, "GetAttrValue");
  return m_node->attributes().getValue(trimmedView(name.view()), out.getUtf8Sb_rw());
}

int64_t ClsXml::getAttrValueInt(const char* name) {
  return intValueOf(Lock(*this)->attributes().find(trimmedView(orEmpty(name))));
}

int64_t ClsXml::GetAttrValueInt(const XString& name) {
  const XmlFrame frame(*this, "GetAttrValueInt");
  return getAttrValueInt(name.getUtf8());
}

bool ClsXml::getAttributeName(int32_t index, StringBuffer& out) {
  const Lock element(*this);
  out.clearKeepCapacity();
  const auto attribute = element->attributes().at(index);
  return attribute && out.append(attribute->name);
}

bool ClsXml::GetAttributeName(int32_t index, XString& out) {
  const XmlFrame frame(*this, "GetAttributeName");
  getAttributeName(index, out.getUtf8Sb_rw());
  return true;
}

bool ClsXml::getAttributeValue(int32_t index, StringBuffer& out) {
  const Lock element(*this);
  out.clearKeepCapacity();
  const auto attribute = element->attributes().at(index);
  return attribute && attribute->getValue(out);
}

bool ClsXml::GetAttributeValue(int32_t index, XString& out) {
  const XmlFrame frame(*this, "GetAttributeValue");
  return getAttributeValue(index, out.getUtf8Sb_rw());
}

int64_t ClsXml::GetAttributeValueInt(int32_t index) {
  const XmlFrame frame(*this, "GetAttributeValueInt");
  return intValueOf(m_node->attributes().at(index));
}

bool ClsXml::getChildAttrValue(const char* key, const char* name, StringBuffer& out) {
  const Lock element(*this);
  out.clearKeepCapacity();
  const TreeNode* child = key ? element->findChildWithTag(key) : nullptr;
  return child && child->attributes().getValue(orEmpty(name), out);
}

bool ClsXml::GetChildAttrValue(const XString& path, const XString& name, XString& out) {
  const XmlFrame frame(*this, "GetChildAttrValue");
  const TreeNode* node = atPath(path.view());
  return node && node->attributes().getValue(name.view(), out.getUtf8Sb_rw());
}

bool ClsXml::HasAttribute(const XString& name) {
  const XmlFrame frame(*this, "HasAttribute");
  return m_node->attributes().hasAttribute(name.view());
}

bool ClsXml::hasAttrWithValue(const char* name, const char* value) {
  return Lock(*this)->attributes().hasNameValue(orEmpty(name), orEmpty(value));
}

bool ClsXml::HasAttrWithValue(const XString& name, const XString& value) {
  const XmlFrame frame(*this, "HasAttrWithValue");
  return m_node->attributes().hasNameValue(name.view(), value.view());
}

// ---- Adding ----

bool ClsXml::addAttribute(const char* name, const char* value) {
  Lock(*this)->attributes().addAttribute(orEmpty(name), orEmpty(value));
  return true;
}

bool ClsXml::addAttributeInt(const char* name, int64_t value) {
  return addAttribute(name, std::to_string(value).c_str());
}

bool ClsXml::AddAttribute(const XString& name, const XString& value) {
  const XmlFrame frame(*this, "AddAttribute");
  return addAttribute(name.getUtf8(), value.getUtf8());
}

bool ClsXml::AddAttributeInt(const XString& name, int64_t value) {
  const XmlFrame frame(*this, "AddAttributeInt");
  return addAttributeInt(name.getUtf8(), value);
}

static void addOrUpdate(AttributeSet& attributes, std::string_view name, std::string_view value) {
  attributes.hasAttribute(name) ? attributes.updateAttribute(name, value) : attributes.addAttribute(name, value);
}

void ClsXml::AddOrUpdateAttribute(const XString& name, const XString& value) {
  const XmlFrame frame(*this, "AddOrUpdateAttribute");
  addOrUpdate(m_node->attributes(), name.view(), value.view());
}

void ClsXml::AddOrUpdateAttributeI(const XString& name, int64_t value) {
  const XmlFrame frame(*this, "AddOrUpdateAttributeI");
  addOrUpdate(m_node->attributes(), name.view(), std::to_string(value));
}

void ClsXml::AddToAttribute(const XString& name, int64_t amount) {
  const XmlFrame frame(*this, "AddToAttribute");
  StringBuffer number;
  m_node->attributes().getValue(name.view(), number);
  addOrUpdate(m_node->attributes(), name.view(), sumOf(number, amount));
}

// ---- Updating ----

bool ClsXml::updateAttrAt(const char* path, bool autoCreate, const char* name, const char* value, LogBase& log) {
  const Lock lock(*this);
  TreeNode* node = name ? atPath(orEmpty(path), autoCreate, log) : nullptr;
  if (node) node->attributes().updateAttribute(name, orEmpty(value));
  return node != nullptr;
}

bool ClsXml::updateAttribute(const char* name, const char* value, LogBase& log) {
  if (!name) return refuse("The attribute has no name.", log);
  Lock(*this)->attributes().updateAttribute(name, orEmpty(value));
  return true;
}

bool ClsXml::updateAttributeInt(const char* name, int64_t value, LogBase& log) {
  return updateAttribute(name, std::to_string(value).c_str(), log);
}

bool ClsXml::UpdateAttribute(const XString& name, const XString& value) {
  const XmlFrame frame(*this, "UpdateAttribute");
  return updateAttribute(name.getUtf8(), value.getUtf8(), frame.log);
}

bool ClsXml::UpdateAttributeInt(const XString& name, int64_t value) {
  const XmlFrame frame(*this, "UpdateAttributeInt");
  return updateAttributeInt(name.isEmpty() ? nullptr : name.getUtf8(), value, frame.log);
}

bool ClsXml::UpdateAttrAt(const XString& path, bool autoCreate, const XString& name, const XString& value) {
  const XmlFrame frame(*this, "UpdateAttrAt");
  const bool ok = updateAttrAt(path.getUtf8(), autoCreate, name.getUtf8(), value.getUtf8(), frame.log);
  if (!ok) logSuccessFailed(false);
  return ok;
}

// ---- Removing ----

bool ClsXml::removeAttribute(const char* name) {
  Lock(*this)->attributes().removeAttribute(trimmedView(orEmpty(name)));
  return true;
}

bool ClsXml::RemoveAttribute(const XString& name) {
  const XmlFrame frame(*this, "RemoveAttribute");
  return removeAttribute(name.getUtf8());
}

bool ClsXml::RemoveAllAttributes() {
  const XmlFrame frame(*this, "RemoveAllAttributes");
  m_node->attributes().clear();
  return true;
}

int32_t ClsXml::PruneAttribute(const XString& name) {
  const XmlFrame frame(*this, "PruneAttribute");
  int32_t count = 0;
  for (LevelWalk walk(*m_node); TreeNode* node = walk.current(); walk.next()) {
    count += node->attributes().removeAttribute(name.view());
  }
  return count;
}

}  // namespace tolvane
