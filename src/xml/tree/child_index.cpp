/*
 * Keeps a count, a cursor and sometimes a table over the children that match a key, and walks the
 * sibling links from the nearest known place. Both at() and positionOf() leave the cursor on the
 * child they dealt with. Each matching insertion or removal must be reported, or count and
 * positions go wrong.
 */
#include "xml/tree/child_index.h"

#include <cstdlib>

#include "xml/tree/tree_node.h"

namespace tolvane {

ChildIndex::ChildIndex(const TreeNode& parent, std::string_view key) : m_parent(&parent), m_key(key) {
  if (key == kAll) {
    m_count = parent.getNumChildren();
  } else {
    for (const TreeNode* child = firstFrom(parent.getFirstChild()); child; child = after(*child)) ++m_count;
  }
}

bool ChildIndex::matches(const TreeNode& child) const {
  return m_key == kAll || NameKey(m_key).matches(child.getTag());
}

TreeNode* ChildIndex::firstFrom(TreeNode* child) const {
  while (child && !matches(*child)) child = child->getNextSibling();
  return child;
}

TreeNode* ChildIndex::lastFrom(TreeNode* child) const {
  while (child && !matches(*child)) child = child->getPrevSibling();
  return child;
}

TreeNode* ChildIndex::after(const TreeNode& child) const { return firstFrom(child.getNextSibling()); }

TreeNode* ChildIndex::before(const TreeNode& child) const { return lastFrom(child.getPrevSibling()); }

TreeNode* ChildIndex::at(int32_t n) {
  if (n < 0 || n >= m_count) return nullptr;
  // Once the wasted steps exceed the number of matching children, a table costs no more than
  // another full walk.
  if (m_table.empty() && m_steps > m_count) {
    m_table.reserve(size_t(m_count));
    for (TreeNode* child = firstFrom(m_parent->getFirstChild()); child; child = after(*child)) m_table.push_back(child);
  }
  if (!m_table.empty()) {
    m_position = n;
    return m_cursor = m_table[size_t(n)];
  }
  const int32_t fromLast = m_count - 1 - n;
  // The walk starts at the first child, the last or the cursor, whichever is nearest. With 100
  // children and the cursor at 50, n = 90 is reached from 99 in 9 steps.
  if (!m_cursor || std::abs(n - m_position) > std::min(n, fromLast)) {
    m_position = n <= fromLast ? 0 : m_count - 1;
    m_cursor = n <= fromLast ? firstFrom(m_parent->getFirstChild()) : lastFrom(m_parent->getLastChild());
  }
  // A move to a neighbour counts nothing, so a plain loop in either direction never causes a
  // table.
  m_steps += std::max(std::abs(n - m_position) - 1, 0);
  for (; m_position < n; ++m_position) m_cursor = after(*m_cursor);
  for (; m_position > n; --m_position) m_cursor = before(*m_cursor);
  return m_cursor;
}

// Walks in both directions at once, to the nearest child whose position is known.
int32_t ChildIndex::positionOf(TreeNode& child) {
  const TreeNode *left = &child, *right = &child;
  for (int32_t distance = 0;; ++distance) {
    if (left == m_cursor || right == m_cursor) {
      m_position += left == m_cursor ? distance : -distance;
      break;
    }
    left = before(*left);
    right = after(*right);
    if (!left || !right) {
      // If the right side ran out, the child is counted from the end: for child 7 of 10 that
      // happens at distance 2, and 10 - 1 - 2 = 7.
      m_position = left ? m_count - 1 - distance : distance;
      break;
    }
  }
  m_cursor = &child;
  return m_position;
}

// The cursor survives a change at either end of the list or next to itself.
void ChildIndex::followChange(const TreeNode& child, int32_t difference) {
  m_count += difference;
  m_steps = 0;
  m_table.clear();
  // A child at the very end shifts no position before it.
  if (!m_cursor || !child.getNextSibling()) return;
  if (!child.getPrevSibling() || before(*m_cursor) == &child) {
    m_position += difference;
  } else if (after(*m_cursor) != &child) {
    // The change may lie on either side of the cursor, so its position is no longer known.
    m_cursor = nullptr;
  }
}

void ChildIndex::added(TreeNode& child) {
  if (matches(child)) followChange(child, +1);
}

void ChildIndex::removing(const TreeNode& child) {
  if (!matches(child)) return;
  if (m_cursor == &child) {
    // Removing position 4 moves the cursor to the next match as 5, and followChange makes that 4
    // again. Without a next match the cursor becomes null.
    m_cursor = after(child);
    ++m_position;
  }
  followChange(child, -1);
}

}  // namespace tolvane
