// Finds the n-th of the many children of one element, or of those among them that match a key, without walking from
// the first each time. It remembers the child that was asked for last, which serves loops, also those that insert and
// remove as they go. When questions jump about, it makes a table.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class TreeNode;

class ChildIndex {
 public:
  static constexpr std::string_view kAll = "|";  // the key for all children; no tag can hold this character

  ChildIndex(const TreeNode& parent, std::string_view key);

  const std::string& key() const { return m_key; }
  int32_t count() const { return m_count; }
  TreeNode* at(int32_t n);
  int32_t positionOf(TreeNode& child);  // of a child that matches

  // Both are told while the child hangs in the list.
  void added(TreeNode& child);
  void removing(const TreeNode& child);

 private:
  bool matches(const TreeNode& child) const;
  TreeNode* firstFrom(TreeNode* child) const;
  TreeNode* lastFrom(TreeNode* child) const;
  TreeNode* after(const TreeNode& child) const;
  TreeNode* before(const TreeNode& child) const;
  void followChange(const TreeNode& child, int32_t difference);

  const TreeNode* m_parent;
  std::string m_key;
  int32_t m_count = 0;
  TreeNode* m_cursor = nullptr;
  int32_t m_position = 0;  // of the cursor
  int64_t m_steps = 0;     // walked in vain since the last change
  std::vector<TreeNode*> m_table;
};

}  // namespace tolvane
