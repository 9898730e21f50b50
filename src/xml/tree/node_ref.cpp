/*
 * Guards reference counts with process-wide locks chosen by a number in each element. Taking a
 * lock means reading the number, locking and reading it again, because the element may have
 * changed documents meanwhile. The last reference dropped deletes the whole document.
 */
#include "xml/tree/node_ref.h"

#include <algorithm>
#include <array>

#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

static std::recursive_mutex& lockWithNumber(uint8_t number) {
  struct alignas(64) Lock {
    std::recursive_mutex mutex;
  };
  // Never destroyed, so references dropped during program exit still find their lock.
  static auto& locks = *new std::array<Lock, UINT8_MAX + 1>;
  return locks[number].mutex;
}

TreeLock::TreeLock(const TreeNode& node) {
  for (;;) {
    const uint8_t number = node.m_lockNumber;
    m_first = std::unique_lock(lockWithNumber(number));
    if (node.m_lockNumber == number) return;
    m_first.unlock();
  }
}

TreeLock::TreeLock(const TreeNode& a, const TreeNode& b) {
  for (;;) {
    const uint8_t numberA = a.m_lockNumber, numberB = b.m_lockNumber;
    // Taking the lower number first keeps two threads with swapped arguments from blocking each
    // other. Equal numbers lock one mutex twice, which a recursive one permits.
    m_first = std::unique_lock(lockWithNumber(std::min(numberA, numberB)));
    m_second = std::unique_lock(lockWithNumber(std::max(numberA, numberB)));
    if (a.m_lockNumber == numberA && b.m_lockNumber == numberB) return;
    m_second.unlock();
    m_first.unlock();
  }
}

NodeRef::NodeRef(TreeNode* node) : m_node(node) {
  if (!node) return;
  const TreeLock lock(*node);
  ++node->m_refCount;
  ++node->m_document->m_refCount;
}

void NodeRef::moveWithinDocument(TreeNode& node) {
  // The document's count stays the same, as the reference remains within it.
  ++node.m_refCount;
  --m_node->m_refCount;
  m_node = &node;
}

void NodeRef::release() {
  std::unique_ptr<TreeInfo> unused;  // is deleted after the lock was left
  const TreeLock lock(*m_node);
  --m_node->m_refCount;
  if (--m_node->m_document->m_refCount == 0) unused.reset(m_node->m_document);
}

}  // namespace tolvane
