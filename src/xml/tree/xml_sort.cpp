/*
 * Gives each child a key, sorts the pairs and hands the parent the new order in one call.
 * sortChildren chooses between numbers and texts as keys, and textOf reads the text behind either.
 */
#include "xml/tree/xml_sort.h"

#include <algorithm>
#include <vector>

#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

std::string textOf(const TreeNode& node, const XmlSortOrder& order) {
  if (order.by == XmlSortOrder::By::Tag) return node.getTag();
  if (order.by == XmlSortOrder::By::Content) {
    StringBuffer text;
    node.copyDecodedContent(text);
    return std::string(text.view());
  }
  const auto attribute = node.attributes().find(order.attribute);
  std::string scratch;
  // A missing attribute counts as an empty text. The result is copied while scratch, which it may
  // point into, still exists.
  return std::string(attribute ? xml::decoded(attribute->stored, scratch) : "");
}

// Each key is read once.
template <class MakeKey>
void sortByKey(TreeNode& parent, const XmlSortOrder& order, MakeKey makeKey) {
  using Entry = std::pair<decltype(makeKey("")), TreeNode*>;
  std::vector<Entry> entries;
  std::vector<TreeNode*> withoutField;
  entries.reserve(size_t(parent.getNumChildren()));
  for (TreeNode* child = parent.getFirstChild(); child; child = child->getNextSibling()) {
    // The key comes from the field, but the entry holds the record, which is what moves.
    if (const TreeNode* keyed = order.field ? child->findChildWithTag(*order.field) : child) {
      entries.emplace_back(makeKey(textOf(*keyed, order)), child);
    } else {
      withoutField.push_back(child);
    }
  }
  // Descending order swaps the operands instead of reversing the result, which would also turn
  // around equal children. Only the keys are compared, as whole pairs would fall back on the
  // pointers.
  std::ranges::stable_sort(
      entries, [&](const Entry& a, const Entry& b) { return order.ascending ? a.first < b.first : b.first < a.first; });

  std::vector<TreeNode*> sorted;
  sorted.reserve(size_t(parent.getNumChildren()));
  for (const Entry& entry : entries) sorted.push_back(entry.second);
  sorted.insert(sorted.end(), withoutField.begin(), withoutField.end());
  parent.reorderChildren(sorted);
}

}  // namespace

void sortChildren(TreeNode& parent, const XmlSortOrder& order) {
  if (order.asNumber)
    return sortByKey(parent, order, [](const std::string& text) { return wholePartOf(text.c_str()); });
  sortByKey(parent, order, [&](std::string text) {
    // This changes the key alone; the tree keeps its case.
    if (order.ignoreCase) xml::lowerCaseAscii(text);
    return text;
  });
}

}  // namespace tolvane
