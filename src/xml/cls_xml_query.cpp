// What an Xml handle tells about tags and contents: of its element, and of those around it.
#include "core/classes/cls_string_builder.h"
#include "core/lists/arrays.h"
#include "docs/html/html_entities.h"
#include "xml/cls_xml_frame.h"

namespace tolvane {

using xml::orEmpty;

static bool appendContentOf(const TreeNode* node, StringBuffer& out) { return node && node->copyDecodedContent(out); }

// ---- The element itself ----

const char* ClsXml::getTag() { return Lock(*this)->getTag(); }

bool ClsXml::getTagSb(StringBuffer& out) { return out.setString(Lock(*this)->getTag()); }

bool ClsXml::tagMatches(const char* key, bool caseSensitive) {
  if (!key) return false;
  const Lock element(*this);
  return caseSensitive ? NameKey(key).matches(element->getTag()) : NameKey(key).matchesIgnoringCase(element->getTag());
}

bool ClsXml::TagEquals(const XString& tag) {
  const XmlFrame frame(*this, "TagEquals");
  return m_node->tagEquals(tag.view());
}

bool ClsXml::TagNsEquals(const XString& prefix) {
  XString own;
  get_TagNsPrefix(own);
  return own.equalsX(prefix);
}

bool ClsXml::TagUnpEquals(const XString& name) { return name.view() == NameKey::afterPrefix(Lock(*this)->getTag()); }

bool ClsXml::getContentSb(StringBuffer& out) {
  out.clearKeepCapacity();
  return getContentAppend(out);
}

bool ClsXml::getContentAppend(StringBuffer& out) { return Lock(*this)->copyDecodedContent(out); }

const char* ClsXml::getContentPtr() { return Lock(*this)->storedContent().data(); }

static bool setReadable(std::string_view stored, XString& out) {
  std::string text;
  appendDecodedHtml(stored, Nbsp::kCharacter, text);
  return out.setFromUtf8N(text.data(), text.size());
}

bool ClsXml::getReadableContent(XString& out) {
  const Lock element(*this);
  const std::string_view stored = element->storedContent();
  return element->isCdata() ? out.setFromUtf8N(stored.data(), stored.size()) : setReadable(stored, out);
}

bool ClsXml::getReadableAttr(const XString& name, XString& out) {
  const Lock element(*this);
  const auto attribute = element->attributes().find(trimmedView(name.view()));
  return attribute && setReadable(attribute->stored, out);
}

bool ClsXml::ContentMatches(const XString& pattern, bool caseSensitive) {
  const XmlFrame frame(*this, "ContentMatches");
  return m_node->contentMatches(pattern.getUtf8(), caseSensitive);
}

// ---- Children by their index ----

const char* ClsXml::getChildTagByIndex(int32_t index) {
  const Lock element(*this);
  const TreeNode* child = element->getChild(index);
  return child ? child->getTag() : nullptr;
}

bool ClsXml::GetChildTag(int32_t index, XString& out) {
  const XmlFrame frame(*this, "GetChildTag");
  return out.setFromUtf8(orEmpty(getChildTagByIndex(index)).data());
}

bool ClsXml::GetChildTagByIndex(int32_t index, XString& out) { return GetChildTag(index, out); }

bool ClsXml::GetChildContentByIndex(int32_t index, XString& out) {
  const XmlFrame frame(*this, "GetChildContentByIndex");
  return appendContentOf(m_node->getChild(index), out.getUtf8Sb_rw());
}

// ---- Contents at a path ----

bool ClsXml::getChildContent(const char* path, StringBuffer& out, bool append) {
  const Lock lock(*this);
  if (!append) out.clearKeepCapacity();
  return appendContentOf(atPath(orEmpty(path)), out);
}

bool ClsXml::GetChildContent(const XString& path, XString& out) {
  const XmlFrame frame(*this, "GetChildContent");
  return appendContentOf(atPath(path.view()), out.getUtf8Sb_rw());
}

bool ClsXml::GetChildContentSb(const XString& path, ClsStringBuilder* out) {
  const LightFrame frame(*this, "GetChildContentSb");
  StringBuffer content;
  return getChildContent(path.getUtf8(), content) && out->appendUtf8(content.view());
}

int64_t ClsXml::getChildIntValue(const char* path) {
  const Lock lock(*this);
  const TreeNode* node = atPath(orEmpty(path));
  return node ? node->getContentInt() : 0;
}

int64_t ClsXml::GetChildIntValue(const XString& path) {
  const XmlFrame frame(*this, "GetChildIntValue");
  return getChildIntValue(path.getUtf8());
}

bool ClsXml::getChildBoolValue(const char* path) {
  StringBuffer content;
  return getChildContent(path, content) && (content.equalsIgnoreCase("true") || content.intValue() != 0);
}

bool ClsXml::GetChildBoolValue(const XString& path) {
  const XmlFrame frame(*this, "GetChildBoolValue");
  return getChildBoolValue(path.getUtf8());
}

// ---- Counts and tests ----

int32_t ClsXml::NumChildrenAt(const XString& path) {
  const XmlFrame frame(*this, "NumChildrenAt");
  const TreeNode* node = atPath(path.view(), false, frame.log);
  return node ? node->getNumChildren() : -1;
}

int32_t ClsXml::numChildrenHavingTag(const char* parentAndKey) {
  const Lock lock(*this);
  const auto [parent, key] = split(trimmedView(orEmpty(parentAndKey)), m_log);
  return parent ? parent->numChildrenWithTag(key) : 0;
}

int32_t ClsXml::NumChildrenHavingTag(const XString& parentAndKey) {
  const XmlFrame frame(*this, "NumChildrenHavingTag");
  return numChildrenHavingTag(parentAndKey.getUtf8());
}

int32_t ClsXml::TagIndex(const XString& tagPath) {
  const XmlFrame frame(*this, "TagIndex");
  TreeNode* node = findNodeByTagOrPath(tagPath.view(), frame.log);
  return node ? node->getIndexInParent() : -1;
}

bool ClsXml::ChildContentMatches(const XString& tagPath, const XString& pattern, bool caseSensitive) {
  const XmlFrame frame(*this, "ChildContentMatches");
  const TreeNode* node = findNodeByTagOrPath(trimmedView(tagPath.view()), frame.log);
  return node && node->contentMatches(pattern.getUtf8(), caseSensitive);
}

bool ClsXml::hasChildWithTag(const char* key) { return Lock(*this)->findChildWithTag(orEmpty(key)); }

bool ClsXml::HasChildWithTag(const XString& tagPath) {
  const XmlFrame frame(*this, "HasChildWithTag");
  const std::string_view path = trimmedView(tagPath.view());
  if (path.ends_with(']')) return atPath(path, false, frame.log);
  const auto [parent, key] = split(path, frame.log);
  return parent && parent->findChildWithTag(key);
}

bool ClsXml::HasChildWithTagAndContent(const XString& tagPath, const XString& content) {
  const XmlFrame frame(*this, "HasChildWithTagAndContent");
  const std::string_view path = trimmedView(tagPath.view());
  if (path.ends_with(']')) {
    const TreeNode* node = atPath(path, false, frame.log);
    return node && node->contentEquals(content.view());
  }
  const auto [parent, tag] = split(path, frame.log);
  return parent && parent->findChildWithTagAndContent(tag, content.view());
}

bool ClsXml::HasChildWithContent(const XString& content) {
  const XmlFrame frame(*this, "HasChildWithContent");
  return m_node->findChildWithContent(content.view());
}

// ---- Contents of the whole subtree ----

bool ClsXml::TagContent(const XString& key, XString& out) {
  const XmlFrame frame(*this, "TagContent");
  return appendContentOf(m_node->search(nullptr, withTag(key.view())), out.getUtf8Sb_rw());
}

void ClsXml::accumulateTagContent(const char* tag, const char* skipTags, StringBuffer& out) {
  const Lock lock(*this);
  const std::string_view wanted = trimmedView(orEmpty(tag));
  ExtPtrArraySb skipped;
  skipped.ownsObjects = true;
  skipped.splitAndAppend(orEmpty(skipTags).data(), "|");
  out.clearKeepCapacity();
  for (LevelWalk walk(*m_node); const TreeNode* node = walk.current();) {
    if (node->hasContent() && (wanted.empty() || wanted == "*" || node->tagEquals(wanted))) {
      node->copyDecodedContent(out);
      out.appendChar(' ');
    }
    skipped.containsString(node->getTag()) ? walk.nextWithoutChildren() : walk.next();
  }
  out.trimWhitespace();
  out.collapseWhitespace();
}

bool ClsXml::AccumulateTagContent(const XString& tag, const XString& skipTags, XString& out) {
  const XmlFrame frame(*this, "AccumulateTagContent");
  accumulateTagContent(tag.getUtf8(), skipTags.getUtf8(), out.getUtf8Sb_rw());
  return true;
}

}  // namespace tolvane
