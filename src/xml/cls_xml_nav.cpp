// How an Xml handle moves, and how it gives out handles on other elements.
#include "core/classes/cls_string_builder.h"
#include "core/lists/arrays.h"
#include "xml/cls_xml_frame.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/xml_path.h"

namespace tolvane {

using xml::orEmpty;

ClsXml* ClsXml::handleOn(TreeNode* node) const { return handleOnFound(NodeRef(node)); }

ClsXml* ClsXml::handleOnFound(NodeRef found) const {
  ClsXml* handle = createFromNode(std::move(found));
  if (handle) {
    handle->put_EmitXmlDecl(m_emitXmlDecl);
    handle->put_SortCaseInsensitive(m_sortCaseInsensitive);
  }
  return handle;
}

bool ClsXml::moveTo(TreeNode* node) {
  if (node) m_node.moveWithinDocument(*node);
  return node != nullptr;
}

bool ClsXml::moveToFound(NodeRef found) {
  if (!found) return false;
  const CritSecExitor lock(this);
  m_node = std::move(found);
  return true;
}

void ClsXml::CopyRef(ClsXml* other) {
  NodeRef element = other->node();
  const LightFrame frame(*this, "CopyRef");
  m_node = std::move(element);
}

// ---- Relatives ----

ClsXml* ClsXml::FirstChild() {
  const XmlFrame frame(*this, "FirstChild");
  return handleOn(m_node->getFirstChild());
}

bool ClsXml::FirstChild2() {
  const XmlFrame frame(*this, "FirstChild2");
  return moveTo(m_node->getFirstChild());
}

ClsXml* ClsXml::LastChild() {
  const XmlFrame frame(*this, "LastChild");
  return handleOn(m_node->getLastChild());
}

bool ClsXml::LastChild2() {
  const XmlFrame frame(*this, "LastChild2");
  return moveTo(m_node->getLastChild());
}

ClsXml* ClsXml::NextSibling() {
  const XmlFrame frame(*this, "NextSibling");
  return handleOn(m_node->getNextSibling());
}

bool ClsXml::NextSibling2() {
  const XmlFrame frame(*this, "NextSibling2");
  return moveTo(m_node->getNextSibling());
}

ClsXml* ClsXml::PreviousSibling() {
  const XmlFrame frame(*this, "PreviousSibling");
  return handleOn(m_node->getPrevSibling());
}

bool ClsXml::PreviousSibling2() {
  const XmlFrame frame(*this, "PreviousSibling2");
  return moveTo(m_node->getPrevSibling());
}

ClsXml* ClsXml::GetParent() {
  const XmlFrame frame(*this, "GetParent");
  return handleOn(m_node->getParent());
}

bool ClsXml::GetParent2() {
  const XmlFrame frame(*this, "GetParent2");
  return moveTo(m_node->getParent());
}

ClsXml* ClsXml::GetChild(int32_t index) {
  const XmlFrame frame(*this, "GetChild");
  return handleOn(m_node->getChild(index));
}

bool ClsXml::GetChild2(int32_t index) {
  const XmlFrame frame(*this, "GetChild2");
  return moveTo(m_node->getChild(index));
}

ClsXml* ClsXml::GetRoot() {
  const XmlFrame frame(*this, "GetRoot");
  return handleOn(m_node->document().getRoot());
}

void ClsXml::GetRoot2() {
  const XmlFrame frame(*this, "GetRoot2");
  moveTo(m_node->document().getRoot());
}

ClsXml* ClsXml::GetSelf() {
  const XmlFrame frame(*this, "GetSelf");
  return handleOn(m_node.get());
}

ClsXml* ClsXml::getChild(int32_t index) { return handleOn(Lock(*this)->getChild(index)); }

// The state has one number for each level: the child that was taken, and on the last level the one to take next.
bool ClsXml::NextInTraversal2(ClsStringBuilder* state) {
  XString text;
  if (!state->GetAsString(text)) return false;
  const XmlFrame frame(*this, "NextInTraversal2");
  ExtIntArray levels;
  if (!(text.isEmpty() ? levels.append(0) : levels.appendFromDelimited(text.getUtf8(), '|'))) return false;
  while (levels.getSize() > 0 && !moveTo(m_node->getChild(levels.lastElement()))) {
    levels.pop();
    if (levels.getSize() == 0) break;
    levels.addAt(levels.getSize() - 1, 1);
    if (!moveTo(m_node->getParent())) {
      frame.log.LogInfo("cannot move up from root.");
      return false;
    }
  }
  const bool moved = levels.getSize() > 0;
  if (moved) levels.append(0);
  text.clear();
  levels.toDelimitedText(text.getUtf8Sb_rw(), '|');
  return state->SetString(text) && moved;
}

// ---- Paths ----

TreeNode* ClsXml::atPath(std::string_view path, bool autoCreate, LogBase& log) const {
  return navigatePath(*m_node, path, {autoCreate, m_i, m_j, m_k}, log);
}

TreeNode* ClsXml::atPath(std::string_view path) const {
  LogNull log;
  return atPath(path, false, log);
}

TreeNode* ClsXml::findNodeByTagOrPath(std::string_view tagPath, LogBase& log) const {
  const bool isPath = tagPath.find_first_of("|[") != std::string_view::npos;
  return isPath ? atPath(tagPath, false, log) : m_node->findChildWithTag(tagPath);
}

ClsXml::ParentAndKey ClsXml::split(std::string_view parentAndKey, LogBase& log) const {
  const size_t bar = parentAndKey.rfind('|');
  if (bar == std::string_view::npos) return {m_node.get(), parentAndKey};
  return {findNodeByTagOrPath(parentAndKey.substr(0, bar), log), parentAndKey.substr(bar + 1)};
}

static bool returnAttribute(const TreeNode& node, std::string_view command, XString& out, LogBase& log) {
  const std::string name(command.substr(1, command.find(')') - 1));
  log.LogData("ReturnAttribute", name.c_str());
  if (node.attributes().getValue(name, out.getUtf8Sb_rw())) return true;
  log.LogError("Attribute not found");
  log.LogData("attrName", name.c_str());
  return false;
}

bool ClsXml::tolvanePath(const char* path, XString& out, LogBase& log) {
  const Lock lock(*this);
  out.clear();
  if (!path) return false;
  LogNull none;
  LogBase& details = log.m_verboseLogging ? log : none;
  const LogContextExitor context(details, "tolvanePath");
  const std::string_view whole = path, command = whole.substr(whole.rfind('|') + 1);
  TreeNode* node = atPath(whole.substr(0, whole.size() - command.size()), false, log);
  if (!node || command.empty()) return node != nullptr;
  switch (command[0]) {
    case '*':
      details.LogInfo("Return content.");
      return node->copyDecodedContent(out.getUtf8Sb_rw());
    case '$':
      details.LogInfo("Navigate.");
      return moveTo(node);
    case '(':
      return returnAttribute(*node, command, out, details);
    default:
      details.LogError("Invalid return command in Tolvane XML path.");
      return false;
  }
}

bool ClsXml::TolvanePath(const XString& path, XString& out) {
  const XmlFrame frame(*this, "TolvanePath");
  return tolvanePath(path.getUtf8(), out, frame.log);
}

// ---- Children by tag, content and attribute ----

ClsXml* ClsXml::findChild(const char* tagPath) {
  const Lock lock(*this);
  return handleOn(findNodeByTagOrPath(trimmedView(orEmpty(tagPath)), m_log));
}

bool ClsXml::findChild2(const char* tagPath) {
  const Lock lock(*this);
  return moveTo(findNodeByTagOrPath(trimmedView(orEmpty(tagPath)), m_log));
}

ClsXml* ClsXml::FindChild(const XString& tagPath) {
  const XmlFrame frame(*this, "FindChild");
  return findChild(tagPath.getUtf8());
}

bool ClsXml::FindChild2(const XString& tagPath) {
  const XmlFrame frame(*this, "FindChild2");
  return findChild2(tagPath.getUtf8());
}

ClsXml* ClsXml::GetChildWithTag(const XString& tagPath) {
  const XmlFrame frame(*this, "GetChildWithTag");
  return findChild(tagPath.getUtf8());
}

ClsXml* ClsXml::getNthChildWithTag(const char* parentAndKey, int32_t n, LogBase& log) {
  const Lock lock(*this);
  const auto [parent, key] = split(trimmedView(orEmpty(parentAndKey)), log);
  return parent ? handleOn(parent->getNthChildWithTag(n, key)) : nullptr;
}

ClsXml* ClsXml::GetNthChildWithTag(const XString& parentAndKey, int32_t n) {
  const XmlFrame frame(*this, "GetNthChildWithTag");
  return getNthChildWithTag(parentAndKey.getUtf8(), n, frame.log);
}

bool ClsXml::GetNthChildWithTag2(const XString& key, int32_t n) {
  const XmlFrame frame(*this, "GetNthChildWithTag2");
  return moveTo(m_node->getNthChildWithTag(n, key.view()));
}

ClsXml* ClsXml::GetChildExact(const XString& tag, const XString& content) {
  const XmlFrame frame(*this, "GetChildExact");
  return handleOn(m_node->findChildWithTagAndContent(tag.view(), content.view()));
}

ClsXml* ClsXml::getChildWithContent(const char* content) {
  return handleOn(Lock(*this)->findChildWithContent(orEmpty(content)));
}

ClsXml* ClsXml::GetChildWithContent(const XString& content) {
  const XmlFrame frame(*this, "GetChildWithContent");
  return getChildWithContent(content.getUtf8());
}

ClsXml* ClsXml::getChildWithAttr(const char* parentAndKey, const char* attrName, const char* pattern) {
  const Lock lock(*this);
  const auto [parent, key] = split(trimmedView(orEmpty(parentAndKey)), m_log);
  return parent ? handleOn(parent->findChild(withAttribute(key, orEmpty(attrName), true, orEmpty(pattern).data())))
                : nullptr;
}

ClsXml* ClsXml::GetChildWithAttr(const XString& parentAndKey, const XString& attrName, const XString& pattern) {
  const XmlFrame frame(*this, "GetChildWithAttr");
  return getChildWithAttr(parentAndKey.getUtf8(), attrName.getUtf8(), pattern.getUtf8());
}

ClsXml* ClsXml::FindNextRecord(const XString& parentAndKey, const XString& pattern) {
  const XmlFrame frame(*this, "FindNextRecord");
  const auto [first, key] = split(trimmedView(parentAndKey.view()), frame.log);
  for (TreeNode* record = first; record; record = record->getNextSibling()) {
    const TreeNode* field = record->findChildWithTag(key);
    if (field && field->contentMatches(pattern.getUtf8(), true)) return handleOn(record);
  }
  return nullptr;
}

}  // namespace tolvane
