// Making, moving and deleting elements.
#include <algorithm>
#include <memory>
#include <vector>

#include "xml/tree/node_store.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

uint8_t TreeNode::nextLockNumber() {
  // Wraps to 0 after 255, so different documents can share a number. This is why isAncestorOf
  // compares the documents as well.
  static std::atomic<uint8_t> next{0};
  return next++;
}

NodeRef TreeNode::createRoot(std::string_view tag) {
  auto document = std::make_unique<TreeInfo>();
  document->m_root = new TreeNode(document.get(), nextLockNumber(), kAllocatedAlone);
  // Counted before the tag is set: should that throw, the document deletes its root, and Delete
  // subtracts these bytes again.
  document->builtBytes = kBytesOfOne;
  document->m_root->setTag(tag);
  return NodeRef(document.release()->m_root);
}

// Children go before their parent. Stores are told in batches: neighbours nearly always lie in the same one.
void TreeNode::Delete::operator()(TreeNode* top) const {
  NodeStore* store = nullptr;
  uint64_t released = 0;
  for (TreeNode* node = top; node;) {
    if (node->m_firstChild) {
      // Cutting off the children on the way down makes the parent look childless when the loop
      // comes back to it. For P with children a and b the order is a, b, P.
      node = std::exchange(node->m_firstChild, nullptr);
      continue;
    }
    // Read now, since the element is gone by the time the loop moves on. The siblings of top are
    // left alone.
    TreeNode* const next = node == top ? nullptr : node->m_next ? node->m_next : node->m_parent;
    // The lookup is filed under the address of the element, and a later element at that address
    // would find the old entry.
    node->dropChildLookup();
    node->m_document->builtBytes -= node->builtBytes();
    if (NodeStore* own = NodeStore::of(*node)) {
      // The memory belongs to a block of the store, so only the destructor runs. It must run
      // before the release, which may free the block.
      node->~TreeNode();
      if (own != store && store) store->release(std::exchange(released, 0));
      store = own;
      ++released;
    } else {
      delete node;
    }
    node = next;
  }
  if (store) store->release(released);
}

void TreeNode::linkBefore(TreeNode* next, TreeNode& child) {
  if (next) {
    child.m_parent = this;
    child.m_next = next;
    // The child inherits the link that `next` had. In front of the first child that is the link to
    // the last one, so the ring of m_previous stays closed.
    child.m_previous = std::exchange(next->m_previous, &child);
    (next == m_firstChild ? m_firstChild : child.m_previous->m_next) = &child;
    ++m_numChildren;
  } else {
    linkLast(child);
  }
  if (ChildLookup* lookup = childLookup()) lookup->added(child, ChildLookup::Change::Place);
  m_keepsEndTag = false;
  m_document->m_lastSearch.reset();
}

void TreeNode::unlink() {
  m_document->m_lastSearch.reset();
  if (!m_parent) {
    // The document forgets its root, so that its destructor does not delete an element that has
    // moved elsewhere.
    m_document->m_root = nullptr;
    return;
  }
  // The lookup is told while the element is still linked in its old place.
  if (ChildLookup* lookup = m_parent->childLookup()) lookup->removing(*this, ChildLookup::Change::Place);
  // A reference, so that the assignment below changes the parent itself when the first child
  // leaves.
  TreeNode*& first = m_parent->m_firstChild;
  (m_next ? m_next : first)->m_previous = m_previous;
  (this == first ? first : m_previous->m_next) = m_next;
  --m_parent->m_numChildren;
  m_parent = m_next = m_previous = nullptr;
}

uint64_t TreeNode::referencesInSubtree() const {
  uint64_t references = 0;
  for (const TreeNode* node = this; node; node = node->nextInSubtree(*this)) references += node->m_refCount;
  return references;
}

void TreeNode::changeDocument(TreeInfo& document, uint8_t lockNumber) {
  TreeInfo& old = *m_document;
  if (&old == &document) return;
  for (TreeNode* node = this; node; node = node->nextInSubtree(*this)) {
    // The lookup lies in the old document and must go before m_document changes.
    node->dropChildLookup();
    const int64_t bytes = node->builtBytes();
    old.builtBytes -= bytes;
    document.builtBytes += bytes;
    node->m_document = &document;
    node->m_lockNumber.store(lockNumber, std::memory_order_relaxed);
    old.m_refCount -= node->m_refCount;
    document.m_refCount += node->m_refCount;
  }
  // Without references the old document goes, with everything still in it. The subtree must
  // therefore be unlinked before this call, and pointers into the rest of the old tree may dangle
  // after it.
  if (old.m_refCount == 0) delete &old;
}

TreeNode* TreeNode::insertNewChild(int32_t index, std::string_view tag, std::string_view content) {
  // Until it is linked, the child belongs to this pointer, and Delete clears it away if anything
  // below throws.
  std::unique_ptr<TreeNode, Delete> child(new TreeNode(m_document, m_lockNumber, kAllocatedAlone));
  m_document->builtBytes += kBytesOfOne;
  child->setTag(tag);
  child->setContent(content);
  linkBefore(getChild(std::max(index, 0)), *child);
  return child.release();
}

bool TreeNode::insertTreeAt(int32_t index, TreeNode& tree) {
  if (&tree == this || tree.isAncestorOf(*this)) return false;
  index = std::max(index, 0);
  // The index counts the children without the one that moves.
  if (tree.m_parent == this && index < m_numChildren && tree.getIndexInParent() <= index) ++index;
  // To move a to index 1 among a, b, c, the index is raised to 2, so c is next and the result is
  // b, a, c. Raising it also keeps `next` from being the moving element itself.
  TreeNode* next = getChild(index);
  tree.unlink();
  tree.changeDocument(*m_document, m_lockNumber);
  linkBefore(next, tree);
  return true;
}

void TreeNode::removeFromTree() {
  if (!m_parent) return;
  TreeInfo* const ownDocument = referencesInSubtree() ? new TreeInfo : nullptr;
  // Needs the old ancestors, whose declarations it reads, so it comes before unlink.
  if (ownDocument) ownDocument->takenNamespaces = takeNamespaces(nullptr);
  unlink();
  if (!ownDocument) return Delete()(this);
  ownDocument->m_root = this;
  changeDocument(*ownDocument, m_lockNumber);
}

void TreeNode::removeChildren(const Test& remove) {
  const NodeRef keep(this);  // the last reference on the document may lie below one of the children
  dropChildLookup();
  for (TreeNode* next = m_firstChild; next;) {
    // The next sibling is read first, because removal clears m_next or deletes the child.
    TreeNode* child = std::exchange(next, next->m_next);
    if (remove(*child)) child->removeFromTree();
  }
}

void TreeNode::removeAllChildren() {
  removeChildren([](const TreeNode&) { return true; });
}

// The span must hold exactly the present children, each once. One left out would keep its parent
// but could no longer be reached from it.
void TreeNode::reorderChildren(std::span<TreeNode* const> all) {
  dropChildLookup();
  m_document->m_lastSearch.reset();
  m_firstChild = nullptr;
  m_numChildren = 0;
  for (TreeNode* child : all) {
    // linkLast sets the parent and the previous link but leaves m_next alone, and an old value
    // would lead into the former order.
    child->m_next = nullptr;
    linkLast(*child);
  }
}

bool TreeNode::swapTree(TreeNode& other) {
  if (&other == this) return true;
  if (isAncestorOf(other) || other.isAncestorOf(*this)) return false;
  // Children take their references along, and a document that loses its last one is deleted. These
  // two keep both alive until the end.
  const NodeRef keep(this), keepOther(&other);
  swapNode(other);
  const bool hadChildren = m_firstChild || m_keepsEndTag, otherHadChildren = other.m_firstChild || other.m_keepsEndTag;
  // The children that arrive are appended behind the own ones, so this many from the front are the
  // ones to hand over. With a, b here and x there, this element holds a, b, x in between and x at
  // the end.
  const int32_t own = m_numChildren;
  while (other.m_firstChild) insertTreeAt(kAtEnd, *other.m_firstChild);
  for (int32_t i = 0; i < own; ++i) other.insertTreeAt(kAtEnd, *m_firstChild);
  // Set after all moves, since linkBefore clears the mark on an element that receives a child.
  m_keepsEndTag = hadChildren && !m_firstChild;
  other.m_keepsEndTag = otherHadChildren && !other.m_firstChild;
  return true;
}

}  // namespace tolvane
