// The parts of a signature in an XML tree, as plain text. Null stands for a part that is missing and is passed on. The
// caller holds the lock of a tree that is shared.
#pragma once
#include <vector>

#include "xml/signature/sig_scan.h"
#include "xml/tree/tree_node.h"

namespace tolvane::sig_tree {

inline bool isNamed(const TreeNode& node, std::string_view localName) {
  return NameKey::afterPrefix(node.getTag()) == localName;
}

// The first child of that local name, then the first of its children of the next name, and so on.
template <class... Names>
TreeNode* child(const TreeNode* node, std::string_view localName, Names... below) {
  TreeNode* const found = node ? node->findChild([&](const TreeNode& n) { return isNamed(n, localName); }) : nullptr;
  if constexpr (sizeof...(below) > 0) return child(found, below...);
  return found;
}

inline std::vector<TreeNode*> children(const TreeNode* node, std::string_view localName) {
  std::vector<TreeNode*> found;
  for (TreeNode* at = node ? node->getFirstChild() : nullptr; at; at = at->getNextSibling()) {
    if (isNamed(*at, localName)) found.push_back(at);
  }
  return found;
}

inline std::optional<std::string> findAttribute(const TreeNode* node, std::string_view name) {
  const auto found = node ? node->attributes().find(name) : std::nullopt;
  if (!found) return {};
  return resolveXmlReferences(found->stored);
}

inline std::string attribute(const TreeNode* node, std::string_view name) {
  return findAttribute(node, name).value_or("");
}

inline std::string text(const TreeNode* node) {
  if (!node) return {};
  const std::string_view stored = trimmedView(node->storedContent());
  return node->isCdata() ? std::string(stored) : resolveXmlReferences(stored);
}

inline std::string base64Text(const TreeNode* node) {
  std::string digits = text(node);
  std::erase_if(digits, isTextSpace);
  return digits;
}

}  // namespace tolvane::sig_tree
