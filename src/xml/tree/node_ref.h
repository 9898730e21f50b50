// What keeps XML elements alive, and the lock under which they are read and changed.
#pragma once
#include <mutex>
#include <utility>

namespace tolvane {

class TreeNode;

// A counted reference on an element. A document lives as long as any of its elements has one. Making and dropping a
// reference takes the lock of the element's document.
class NodeRef {
 public:
  NodeRef() = default;
  explicit NodeRef(TreeNode* node);  // may be null
  NodeRef(const NodeRef& other) : NodeRef(other.m_node) {}
  NodeRef(NodeRef&& other) noexcept : m_node(std::exchange(other.m_node, nullptr)) {}
  NodeRef& operator=(NodeRef other) noexcept {
    std::swap(m_node, other.m_node);
    return *this;
  }
  ~NodeRef() {
    if (m_node) release();
  }

  // To another element of the same document, whose lock the caller holds.
  void moveWithinDocument(TreeNode& node);

  TreeNode* get() const { return m_node; }
  TreeNode* operator->() const { return m_node; }
  TreeNode& operator*() const { return *m_node; }
  explicit operator bool() const { return m_node != nullptr; }

 private:
  void release();
  TreeNode* m_node = nullptr;
};

// Holds the lock of an element's document, or of the documents of two elements, for a scope. The thread may take it
// again, but must not take that of another document meanwhile: work on two documents begins by locking both.
//
// An element can change its document, and that can go away, while a thread waits for the lock. So the locks belong to
// the process, and each element knows the number of its own. A subtree that is cut out keeps the lock that it had.
class TreeLock {
 public:
  explicit TreeLock(const TreeNode& node);
  TreeLock(const TreeNode& a, const TreeNode& b);

 private:
  std::unique_lock<std::recursive_mutex> m_first, m_second;
};

}  // namespace tolvane
