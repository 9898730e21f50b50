// What the names in a subtree mean can stand above it. It takes those declarations along when it goes.
#include <set>
#include <string>

#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

constexpr std::string_view kDeclaration = "xmlns";

// Whether a prefix, with its colon, or none for an empty one, stands before a name or a value that may be a name.
bool usesPrefix(const TreeNode& node, std::string_view prefix) {
  const std::string_view tag = node.getTag();
  if (prefix.empty()) return tag.find(':') == tag.npos;
  if (tag.starts_with(prefix) || node.storedContent().starts_with(prefix)) return true;
  for (const XmlAttribute& attribute : node.attributes()) {
    if (attribute.name.starts_with(prefix) || attribute.stored.starts_with(prefix)) return true;
  }
  return false;
}

// The value that a declaration has for the children of an element; null: for a root.
std::string_view declaredFor(const TreeNode* parent, std::string_view name) {
  for (; parent; parent = parent->getParent()) {
    if (const auto found = parent->attributes().find(name)) return found->stored;
  }
  return {};
}

}  // namespace

std::vector<std::string> TreeNode::takeNamespaces(const TreeNode* newParent) {
  std::vector<std::string> taken;
  std::set<std::string_view> seen;  // the nearest declaration holds
  for (const TreeNode* node = m_parent; node; node = node->m_parent) {
    for (const XmlAttribute& attribute : node->m_attributes) {
      const std::string_view name = attribute.name;
      if ((name != kDeclaration && !name.starts_with("xmlns:")) || !seen.insert(name).second) continue;
      const std::string prefix = name == kDeclaration ? "" : std::string(name.substr(kDeclaration.size() + 1)) + ':';
      if (m_attributes.hasAttribute(name) || declaredFor(newParent, name) == attribute.stored) continue;
      if (!search(nullptr, [&](const TreeNode& below) { return usesPrefix(below, prefix); })) continue;
      m_attributes.addStored(name, attribute.stored);
      taken.emplace_back(name);
    }
  }
  return taken;
}

void TreeNode::returnNamespaces(const TreeNode& newParent) {
  if (m_parent) return;
  for (const std::string& name : m_document->takenNamespaces) {
    const auto taken = m_attributes.find(name);
    if (taken && taken->stored == declaredFor(&newParent, name)) m_attributes.removeAttribute(name);
  }
}

}  // namespace tolvane
