/*
 * Answers lookups by position through a few ChildIndex objects, and lookups of the first child
 * with a tag through a map by local name. That map is made only after much walking, and while it
 * is empty the children are searched in order. Removals and additions update both, so the counts
 * stay true.
 */
#include "xml/tree/child_lookup.h"

#include "xml/tree/tree_node.h"

namespace tolvane {

// Without a colon, rfind gives npos, and npos + 1 wraps to 0, which keeps the whole tag.
static std::string_view nameOf(std::string_view tagOrKey) { return tagOrKey.substr(tagOrKey.rfind(':') + 1); }

ChildIndex& ChildLookup::indexFor(std::string_view key) {
  constexpr size_t kMostKeys = 8;
  const auto known = std::ranges::find(m_indexes, key, &ChildIndex::key);
  if (known != m_indexes.end()) return *known;
  // The index made first gives way, even if it was used last.
  if (m_indexes.size() == kMostKeys) m_indexes.erase(m_indexes.begin());
  return m_indexes.emplace_back(m_parent, key);
}

// ---- The first child with a tag ----

TreeNode* ChildLookup::firstWithTag(std::string_view key) {
  constexpr int64_t kWalksWorthAList = 16;
  // With 100 children the map is made once more than 1600 steps were walked.
  if (m_byName.empty() && m_steps > kWalksWorthAList * m_parent.getNumChildren()) listNames();
  TreeNode* child = m_byName.empty() ? m_parent.getFirstChild() : firstNamed(nameOf(key));
  // The map ignores prefixes, so the full key is still compared from the first namesake onward.
  for (const NameKey name(key); child && !name.matches(child->getTag()); child = child->getNextSibling()) ++m_steps;
  return child;
}

void ChildLookup::listNames() {
  ByName byName;
  for (TreeNode* child = m_parent.getFirstChild(); child; child = child->getNextSibling()) {
    Namesakes& namesakes = byName[std::string(nameOf(child->getTag()))];
    if (namesakes.count++ == 0) namesakes.first = child;
  }
  // Set only when complete, so a list cut short by lack of memory is never used.
  m_byName = std::move(byName);
}

TreeNode* ChildLookup::firstNamed(std::string_view name) {
  const auto found = m_byName.find(name);
  if (found == m_byName.end()) return nullptr;
  TreeNode*& first = found->second.first;
  if (!first) first = m_parent.findChild([&](const TreeNode& child) { return nameOf(child.getTag()) == name; });
  return first;
}

// ---- Changes ----

void ChildLookup::removing(const TreeNode& child, Change change) {
  for (ChildIndex& index : m_indexes) {
    // A new tag does not change which children there are, so the index of all keeps its cursor and
    // table.
    if (change == Change::Place || index.key() != ChildIndex::kAll) index.removing(child);
  }
  if (m_byName.empty()) return;
  const auto found = m_byName.find(nameOf(child.getTag()));
  // The next namesake is looked for on demand, since this child still hangs in the list. Its tag
  // must still be the old one, or the wrong entry is counted down.
  if (found->second.first == &child) found->second.first = nullptr;
  if (--found->second.count == 0) m_byName.erase(found);
}

void ChildLookup::added(TreeNode& child, Change change) {
  for (ChildIndex& index : m_indexes) {
    if (change == Change::Place || index.key() != ChildIndex::kAll) index.added(child);
  }
  if (m_byName.empty()) return;
  try {
    Namesakes& namesakes = m_byName[std::string(nameOf(child.getTag()))];
    if (namesakes.count++ == 0) {
      namesakes.first = &child;
    } else if (child.getNextSibling()) {
      // A child added before the end may stand ahead of the known first one.
      namesakes.first = nullptr;
    }
  } catch (const std::bad_alloc&) {
    m_byName.clear();  // the child is in the tree already
  }
}

}  // namespace tolvane
