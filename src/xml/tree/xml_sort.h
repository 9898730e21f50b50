// Sorts the children of an element. The caller holds the TreeLock.
#pragma once
#include <optional>
#include <string_view>

namespace tolvane {

class TreeNode;

struct XmlSortOrder {
  enum class By { Tag, Content, Attribute };

  By by;
  std::string_view attribute = {};
  // With a key, each child is a record, sorted by its first child that matches. Records without one come last.
  std::optional<std::string_view> field = {};
  bool ascending = true;
  bool asNumber = false;
  bool ignoreCase = false;
};

void sortChildren(TreeNode& parent, const XmlSortOrder& order);  // children that are equal keep their order

}  // namespace tolvane
