// What an element with many children keeps so that loops over them stay linear. Its document holds it, and it is used
// under that document's lock.
#pragma once
#include <map>

#include "xml/tree/child_index.h"

namespace tolvane {

class ChildLookup {
 public:
  explicit ChildLookup(const TreeNode& parent) : m_parent(parent) {}

  ChildIndex& indexFor(std::string_view key);  // good until the next call
  TreeNode* firstWithTag(std::string_view key);

  // Both are told while the child hangs in the list; a change of its tag is told as one and then the other.
  enum class Change : bool { Place, Tag };
  void removing(const TreeNode& child, Change change);
  void added(TreeNode& child, Change change);

 private:
  // The children that have one name behind their prefixes. A key can only match among those of its own.
  struct Namesakes {
    int32_t count = 0;
    TreeNode* first = nullptr;  // null when it has to be looked for
  };
  using ByName = std::map<std::string, Namesakes, std::less<>>;

  void listNames();
  TreeNode* firstNamed(std::string_view name);

  const TreeNode& m_parent;
  std::vector<ChildIndex> m_indexes;
  ByName m_byName;      // empty until it is worth making
  int64_t m_steps = 0;  // walked for want of it
};

}  // namespace tolvane
