// Finding elements: among the children of one, and anywhere below it.
#include <algorithm>

#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

// ---- Children ----

ChildLookup& TreeNode::makeChildLookup() const {
  // An entry that exists is returned as it is. The flag and the entry must change together:
  // childLookup trusts the flag, and at() throws when the entry is missing.
  ChildLookup& lookup = m_document->m_childLookups.try_emplace(this, *this).first->second;
  m_hasChildLookup = true;
  return lookup;
}

ChildLookup* TreeNode::childLookup() const { return m_hasChildLookup ? &m_document->m_childLookups.at(this) : nullptr; }

void TreeNode::dropChildLookup() {
  if (std::exchange(m_hasChildLookup, false)) m_document->m_childLookups.erase(this);
}

ChildIndex* TreeNode::childIndex(std::string_view key) {
  constexpr int32_t kFewChildren = 32;
  // Up to 32 children are walked by the callers; from the 33rd on, an index is made and kept.
  return m_numChildren <= kFewChildren ? nullptr : &makeChildLookup().indexFor(key);
}

TreeNode* TreeNode::getChild(int32_t index) {
  if (index < 0 || index >= m_numChildren) return nullptr;
  // The first child needs no index. An index out of range has given null above, which linkBefore
  // takes for the end.
  if (ChildIndex* all = index ? childIndex(ChildIndex::kAll) : nullptr) return all->at(index);
  return findChild([&](const TreeNode&) { return index-- == 0; });
}

TreeNode* TreeNode::findChildWithTag(std::string_view key) const {
  constexpr int32_t kQuicklyWalked = 128;
  return m_numChildren <= kQuicklyWalked ? findChild(withTag(key)) : makeChildLookup().firstWithTag(key);
}

TreeNode* TreeNode::findChildWithContent(std::string_view text) const { return findChild(withContent(text)); }

TreeNode* TreeNode::findChildWithTagAndContent(std::string_view tag, std::string_view text) const {
  return findChild([&](const TreeNode& child) { return child.tagEquals(tag) && child.contentEquals(text); });
}

TreeNode* TreeNode::getNthChildWithTag(int32_t n, std::string_view key) {
  // kAll stands for all children and is not a tag, so it must not reach the index as one.
  if (n < 0 || key == ChildIndex::kAll) return nullptr;
  if (n == 0) return findChildWithTag(key);
  if (ChildIndex* index = childIndex(key)) return index->at(n);
  // n falls only at children that match, because && stops before it at the others. With n = 2 the
  // first two matches count it down to 0 and the third is returned.
  return findChild([&, name = NameKey(key)](const TreeNode& child) { return name.matches(child.getTag()) && !n--; });
}

int32_t TreeNode::numChildrenWithTag(std::string_view key) {
  if (key == ChildIndex::kAll) return 0;
  if (const ChildIndex* index = childIndex(key)) return index->count();
  // For few children a passing index does the counting and is not kept.
  return ChildIndex(*this, key).count();
}

int32_t TreeNode::getIndexInParent() {
  if (!m_parent) return 0;
  ChildIndex* all = m_parent->childIndex(ChildIndex::kAll);
  return all ? all->positionOf(*this) : ChildIndex(*m_parent, ChildIndex::kAll).positionOf(*this);
}

int32_t TreeNode::getIndexAmongSameTag() {
  if (!m_parent) return 0;
  ChildIndex* index = m_parent->childIndex(getTag());
  return index ? index->positionOf(*this) : ChildIndex(*m_parent, getTag()).positionOf(*this);
}

// ---- Subtrees ----

bool TreeNode::isAncestorOf(const TreeNode& other) const {
  // The lock number is all that may be read of an element whose lock is not held.
  if (!m_firstChild || other.m_lockNumber != m_lockNumber || other.m_document != m_document) return false;
  // Starting at the parent means that no element is its own ancestor.
  const TreeNode* above = other.m_parent;
  while (above && above != this) above = above->m_parent;
  return above == this;
}

TreeNode* TreeNode::nextInSubtree(const TreeNode& top) const {
  if (m_firstChild) return m_firstChild;
  // Climbs to the nearest element with a next sibling. The siblings of top are never entered, and
  // this element must lie in the subtree of top, or the climb would run past the root.
  const TreeNode* node = this;
  while (node != &top && !node->m_next) node = node->m_parent;
  return node == &top ? nullptr : node->m_next;
}

TreeNode* TreeNode::nextOnLevel(const TreeNode& top) const {
  // Counts how far the climb has gone, so that the descent ends on the same level. Take A with a
  // child a1, B without children and C with a child c1: from a1 the climb reaches A, B proves too
  // shallow, and the climb goes on from B to C and down to c1. At the end of the level the result
  // is null, not the start of the next level.
  size_t levelsAbove = 0;
  for (const TreeNode* node = this;;) {
    for (; node != &top && !node->m_next; node = node->m_parent) ++levelsAbove;
    if (node == &top) return nullptr;
    TreeNode* next = node->m_next;
    for (; levelsAbove && next->m_firstChild; next = next->m_firstChild) --levelsAbove;
    if (!levelsAbove) return next;
    node = next;
  }
}

// A loop that passes each result back as `after` must not start from the top each time. Mostly the last walk goes on.
// When the tree was changed or searched for something else in between, the rest of the level needs no walk.
TreeNode* TreeNode::search(const TreeNode* after, const Test& accept) {
  // Holds raw pointers into the tree. That works because linkBefore, unlink and reorderChildren
  // drop it whenever the shape changes.
  std::unique_ptr<LevelWalk>& last = m_document->m_lastSearch;
  std::unique_ptr<LevelWalk> walk;
  if (after && last && last->top() == this && last->current() == after) {
    walk = std::move(last);
  } else {
    if (after && after != this && !isAncestorOf(*after)) return nullptr;
    // Each element of the level that is refused becomes the new `after`, so once the level is
    // done, the fresh walk below has to catch up only to its last element.
    while (TreeNode* next = after ? after->nextOnLevel(*this) : nullptr) {
      if (accept(*next)) return next;
      after = next;
    }
    walk = std::make_unique<LevelWalk>(*this);
    while (after && walk->current() != after) walk->next();
  }
  // Steps off `after` itself, which an earlier call has returned or the loop above has refused.
  if (after) walk->next();
  while (walk->current() && !accept(*walk->current())) walk->next();
  TreeNode* found = walk->current();
  // The walk is kept standing on its result, so the next call that passes this result as `after`
  // goes straight on. A search that finds nothing keeps no walk.
  if (found) last = std::move(walk);
  return found;
}

void LevelWalk::next() {
  // Only parents with children are queued, so the front of the queue always yields an element.
  // With A and B below the top, A is queued, then B, and the children of A come before those of B.
  if (m_current->getFirstChild()) m_parents.push_back(m_current);
  nextWithoutChildren();
}

void LevelWalk::nextWithoutChildren() {
  // The top may have siblings of its own, which are not part of the walk.
  m_current = m_current == m_top ? nullptr : m_current->getNextSibling();
  if (m_current || m_parents.empty()) return;
  m_current = m_parents.front()->getFirstChild();
  m_parents.pop_front();
}

}  // namespace tolvane
