// How an Xml handle changes the shape of its tree.
#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "xml/cls_xml_frame.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/xml_path.h"
#include "xml/tree/xml_scrub.h"

namespace tolvane {

using xml::orEmpty;

// ---- New elements ----

static std::string withoutSpaces(std::string_view tag) {
  std::string result(trimmedView(tag));
  std::ranges::replace(result, ' ', '_');
  return result;
}

TreeNode* ClsXml::appendChildAtPath(std::string_view tagPath, std::string_view content, LogBase& log) {
  const std::string path = withoutSpaces(tagPath);
  const std::string_view whole = path, tag = whole.substr(whole.rfind('|') + 1);
  TreeNode* parent = tag == whole ? m_node.get() : atPath(whole.substr(0, whole.size() - tag.size() - 1), true, log);
  return parent ? addChildByTagPair(*parent, tag, content) : nullptr;
}

ClsXml* ClsXml::newChild(const char* tagPath, const char* content, LogBase& log) {
  const Lock lock(*this);
  return handleOn(appendChildAtPath(orEmpty(tagPath), orEmpty(content), log));
}

bool ClsXml::newChild2(const char* tagPath, const char* content) {
  const Lock lock(*this);
  return appendChildAtPath(orEmpty(tagPath), orEmpty(content), m_log);
}

ClsXml* ClsXml::insertNewChild(int32_t index, const char* tag, const char* content) {
  return handleOn(Lock(*this)->insertNewChild(index, orEmpty(tag), orEmpty(content)));
}

ClsXml* ClsXml::NewChild(const XString& tagPath, const XString& content) {
  const XmlFrame frame(*this, "NewChild");
  return handleOn(appendChildAtPath(tagPath.view(), content.getUtf8(), frame.log));
}

bool ClsXml::NewChild2(const XString& tagPath, const XString& content) {
  const XmlFrame frame(*this, "NewChild2");
  return appendChildAtPath(tagPath.view(), content.getUtf8(), frame.log);
}

bool ClsXml::NewChildInt2(const XString& tagPath, int64_t value) {
  const XmlFrame frame(*this, "NewChildInt2");
  return appendChildAtPath(tagPath.view(), std::to_string(value), frame.log);
}

ClsXml* ClsXml::NewChildAfter(int32_t index, const XString& tag, const XString& content) {
  const XmlFrame frame(*this, "NewChildAfter");
  if (index >= m_node->getNumChildren() - 1) return newChild(tag.getUtf8(), content.getUtf8(), frame.log);
  return insertNewChild(std::max(index, 0) + 1, withoutSpaces(tag.view()).c_str(), content.getUtf8());
}

ClsXml* ClsXml::NewChildBefore(int32_t index, const XString& tag, const XString& content) {
  const XmlFrame frame(*this, "NewChildBefore");
  if (index > m_node->getNumChildren()) return newChild(tag.getUtf8(), content.getUtf8(), frame.log);
  return insertNewChild(index, withoutSpaces(tag.view()).c_str(), content.getUtf8());
}

ClsXml* ClsXml::FindOrAddNewChild(const XString& tagPath) {
  const XmlFrame frame(*this, "FindOrAddNewChild");
  TreeNode* found = findNodeByTagOrPath(tagPath.view(), frame.log);
  return handleOn(found ? found : appendChildAtPath(tagPath.view(), "", frame.log));
}

bool ClsXml::setTagUtf8(const char* tag) {
  Lock(*this)->setTag(orEmpty(tag));
  return true;
}

// ---- Two elements. The other handle's is taken first, so that no two objects are locked at once. ----

bool ClsXml::moveTreeHere(int32_t index, TreeNode& tree, LogBase& log) {
  const CritSecExitor lock(this);
  const TreeLock documents(*m_node, tree);
  if (&tree.document() != &m_node->document()) {
    tree.takeNamespaces(m_node.get());
    tree.returnNamespaces(*m_node);
  }
  if (m_node->insertTreeAt(index < 0 ? TreeNode::kAtEnd : index, tree)) return true;
  log.LogError("An element cannot be moved below itself.");
  log.LogData("tag", tree.getTag());
  return false;
}

bool ClsXml::addChildTree(int32_t index, ClsXml& tree, LogBase& log) { return moveTreeHere(index, *tree.node(), log); }

bool ClsXml::addChildTreeInFrame(const char* method, int32_t index, ClsXml* tree) {
  const NodeRef element = tree->node();
  const LightFrame frame(*this, method);
  return moveTreeHere(index, *element, frame.log);
}

bool ClsXml::AddChildTree(ClsXml* tree) { return addChildTreeInFrame("AddChildTree", -1, tree); }

bool ClsXml::InsertChildTreeAfter(int32_t index, ClsXml* tree) {
  return addChildTreeInFrame("InsertChildTreeAfter", index < INT32_MAX ? index + 1 : index, tree);
}

bool ClsXml::InsertChildTreeBefore(int32_t index, ClsXml* tree) {
  return addChildTreeInFrame("InsertChildTreeBefore", index, tree);
}

bool ClsXml::SwapNode(ClsXml* other) {
  const NodeRef element = other->node();
  const LightFrame frame(*this, "SwapNode");
  const TreeLock documents(*m_node, *element);
  m_node->swapNode(*element);
  return true;
}

bool ClsXml::SwapTree(ClsXml* other) {
  const NodeRef element = other->node();
  const LightFrame frame(*this, "SwapTree");
  const TreeLock documents(*m_node, *element);
  if (&element->document() != &m_node->document()) {
    m_node->takeNamespaces(element->getParent());
    element->takeNamespaces(m_node->getParent());
  }
  if (m_node->swapTree(*element)) return true;
  return refuse("One of the two elements lies below the other.", frame.log);
}

void ClsXml::Copy(ClsXml* other) {
  const NodeRef element = other->node();
  const LightFrame frame(*this, "Copy");
  const TreeLock documents(*m_node, *element);
  m_node->setTag(element->getTag());
  m_node->copyContentFrom(*element);
  m_node->attributes().copyFrom(element->attributes());
}

// ---- Removing ----

void ClsXml::removeAllChildren() { Lock(*this)->removeAllChildren(); }

void ClsXml::removeChildrenByTag(const char* key) { Lock(*this)->removeChildren(withTag(orEmpty(key))); }

void ClsXml::RemoveChild(const XString& parentAndKey) {
  const XmlFrame frame(*this, "RemoveChild");
  const auto [parent, key] = split(parentAndKey.view(), frame.log);
  if (parent) parent->removeChildren(withTag(key));
}

void ClsXml::RemoveChildByIndex(int32_t index) {
  const XmlFrame frame(*this, "RemoveChildByIndex");
  if (TreeNode* child = m_node->getChild(index)) child->removeFromTree();
}

void ClsXml::RemoveChildWithContent(const XString& content) {
  const XmlFrame frame(*this, "RemoveChildWithContent");
  m_node->removeChildren(withContent(content.view()));
}

void ClsXml::RemoveAllChildren() {
  const XmlFrame frame(*this, "RemoveAllChildren");
  m_node->removeAllChildren();
}

void ClsXml::RemoveFromTree() {
  const XmlFrame frame(*this, "RemoveFromTree");
  m_node->removeFromTree();
}

static NodeRef extract(TreeNode* node) {
  NodeRef held(node);
  if (node) node->removeFromTree();
  return held;
}

ClsXml* ClsXml::ExtractChildByIndex(int32_t index) {
  const XmlFrame frame(*this, "ExtractChildByIndex");
  return handleOnFound(extract(m_node->getChild(index)));
}

ClsXml* ClsXml::ExtractChildByName(const XString& parentAndKey, const XString& attrName, const XString& pattern) {
  const XmlFrame frame(*this, "ExtractChildByName");
  const auto [parent, key] = split(trimmedView(parentAndKey.view()), frame.log);
  if (!parent) return nullptr;
  const std::string_view name = trimmedView(attrName.view());
  TreeNode* found = name.empty()
                        ? parent->findChildWithTag(trimmedView(key))
                        : parent->search(nullptr, withAttribute(trimmedView(key), name, true, pattern.getUtf8()));
  return handleOnFound(extract(found));
}

// ---- The whole subtree, and the prolog ----

int32_t ClsXml::PruneTag(const XString& tag) {
  const XmlFrame frame(*this, "PruneTag");
  int32_t count = 0;
  for (LevelWalk walk(*m_node); TreeNode* node = walk.current();) {
    if (node->getParent() && node->tagEquals(tag.view())) {
      walk.nextWithoutChildren();
      node->removeFromTree();
      ++count;
    } else {
      walk.next();
    }
  }
  return count;
}

void ClsXml::Scrub(const XString& directives) {
  const XmlFrame frame(*this, "Scrub");
  scrubTree(*m_node, directives.getUtf8());
}

void ClsXml::AddStyleSheet(const XString& styleSheet) {
  const XmlFrame frame(*this, "AddStyleSheet");
  m_node->document().instructions.emplace_back(trimmedView(styleSheet.view()));
}

int32_t ClsXml::RemoveStyleSheet(const XString& attrName, const XString& attrValue) {
  const XmlFrame frame(*this, "RemoveStyleSheet");
  const bool anyName = attrName.view() == "*", anyValue = attrValue.view() == "*";
  std::string probe(anyName ? "" : attrName.view());
  if (!anyName || !anyValue) probe += '=';
  if (!anyValue) probe.append("\"").append(attrValue.view()).append("\"");
  const auto isMeant = [&](std::string_view text) { return text.find(probe) != text.npos; };
  TreeInfo& document = m_node->document();
  const auto added = document.instructions.begin() + ptrdiff_t(document.numOthers), end = document.instructions.end();
  const auto removed = std::remove_if(added, end, isMeant);
  int32_t count = int32_t(end - removed);
  document.instructions.erase(removed, end);
  std::string kept;
  for (std::string_view read = document.styleSheets; !read.empty();) {  // one behind the other
    const size_t end = read.find("?>\n"), size = end == read.npos ? read.size() : end + 3;
    isMeant(read.substr(0, size)) ? void(++count) : void(kept += read.substr(0, size));
    read.remove_prefix(size);
  }
  document.styleSheets = kept;
  return count;
}

}  // namespace tolvane
