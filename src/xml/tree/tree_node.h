// One element of an XML tree: a tag, attributes, one text, and child elements.
//
//   const NodeRef root = TreeNode::createRoot("list");
//   root->appendNewChild("item", "a < b")->attributes().addAttribute("id", "1");
//   root->emitXml({.compact = true}, out);
//
// A document owns its elements and lives while a NodeRef holds any of them. Whoever shares a tree with other threads
// holds a TreeLock around every call. Nothing here recurses, so a tree may be of any depth. When memory runs out,
// std::bad_alloc leaves the tree whole.
//
// The content is stored as a document has it, with "&", "<" and ">" escaped, unless it is marked as CDATA. A "key" is
// read by NameKey; in a "pattern", "*" stands for any run of characters.
#pragma once
#include <atomic>
#include <deque>
#include <functional>
#include <span>

#include "xml/tree/attribute_set.h"
#include "xml/tree/node_ref.h"

namespace tolvane {

class ChildIndex;
class ChildLookup;
class DataBuffer;
class TreeInfo;
class XmlLetters;

struct XmlLayout {
  bool compact = false;           // otherwise an element a line, indented
  bool declaration = true;        // of a root
  XmlLetters* letters = nullptr;  // in contents and values all others become references; names stay
};

class TreeNode {
 public:
  using Test = std::function<bool(const TreeNode&)>;
  using Sink = std::function<bool(std::string_view)>;
  static constexpr int32_t kAtEnd = INT32_MAX;

  static NodeRef createRoot(std::string_view tag);  // of a new document
  // Reads UTF-8 and forgives everything; empty when the text holds no element. The second takes the bytes over.
  static NodeRef parseXml(std::string_view text, bool trimContent);
  static NodeRef parseXmlDb(DataBuffer& text, bool trimContent);
  // A root comes with the prolog of its document. The first appends; the second hands out pieces until one is refused.
  bool emitXml(XmlLayout layout, StringBuffer& out);
  bool emitXml(XmlLayout layout, const Sink& sink);

  TreeInfo& document() const { return *m_document; }

  // ---- Tag, attributes and content ----

  const char* getTag() const { return m_tag.data(); }
  void setTag(std::string_view tag);  // without the bytes that no name may hold
  bool tagEquals(std::string_view tag) const { return m_tag.view() == tag; }

  AttributeSet& attributes() { return m_attributes; }
  const AttributeSet& attributes() const { return m_attributes; }

  bool hasContent() const { return !m_content.isEmpty(); }
  std::string_view storedContent() const { return m_content.view(); }  // a NUL follows
  bool copyDecodedContent(StringBuffer& out) const;                    // appends
  int64_t getContentInt() const;
  bool contentEquals(std::string_view text) const;
  bool contentMatches(const char* pattern, bool caseSensitive) const;  // never without content
  void setContent(std::string_view text);
  void setContentInt(int64_t value);
  void appendContent(std::string_view text);
  void setStoredContent(std::string_view stored);
  void copyContentFrom(const TreeNode& other);  // with the mark
  bool isCdata() const { return m_isCdata; }
  void setCdata(bool cdata);  // the text that the content stands for stays

  // ---- Relatives; null when there is none. Loops over an index or over n take constant time for each step. ----

  TreeNode* getParent() const { return m_parent; }
  TreeNode* getFirstChild() const { return m_firstChild; }
  TreeNode* getLastChild() const { return m_firstChild ? m_firstChild->m_previous : nullptr; }
  TreeNode* getNextSibling() const { return m_next; }
  TreeNode* getPrevSibling() const { return m_parent && m_parent->m_firstChild != this ? m_previous : nullptr; }
  int32_t getNumChildren() const { return m_numChildren; }
  TreeNode* getChild(int32_t index);
  TreeNode* findChildWithTag(std::string_view key) const;
  TreeNode* findChildWithContent(std::string_view text) const;
  TreeNode* findChildWithTagAndContent(std::string_view tag, std::string_view text) const;
  TreeNode* getNthChildWithTag(int32_t n, std::string_view key);
  int32_t numChildrenWithTag(std::string_view key);
  int32_t getIndexInParent();      // 0 for a root
  int32_t getIndexAmongSameTag();  // the number of earlier siblings with this tag
  bool isAncestorOf(const TreeNode& other) const;
  template <class Accept>
  TreeNode* findChild(Accept accept) const {
    TreeNode* child = m_firstChild;
    while (child && !accept(*child)) child = child->m_next;
    return child;
  }
  // In the order of LevelWalk, from this element itself or from behind `after`, which may lie anywhere.
  TreeNode* search(const TreeNode* after, const Test& accept);

  // ---- The shape of the tree. An index is clamped; work on two elements needs the lock of both. ----

  TreeNode* appendNewChild(std::string_view tag, std::string_view content = {}) {
    return insertNewChild(kAtEnd, tag, content);
  }
  TreeNode* insertNewChild(int32_t index, std::string_view tag, std::string_view content = {});
  bool insertTreeAt(int32_t index, TreeNode& tree);  // moves it here; false for this element and its ancestors
  // Before it leaves its document, a subtree gets the declarations that it uses and the new parent lacks; null: it
  // becomes a root. The result names them. When it comes back from there, it needs them no longer.
  std::vector<std::string> takeNamespaces(const TreeNode* newParent);
  void returnNamespaces(const TreeNode& newParent);
  // A subtree in which a NodeRef holds any element becomes a document of its own; any other is deleted.
  void removeFromTree();
  void removeChildren(const Test& remove);
  void removeAllChildren();
  void reorderChildren(std::span<TreeNode* const> all);
  void swapNode(TreeNode& other);  // all but the children
  bool swapTree(TreeNode& other);  // the children too; false when one lies below the other

 private:
  friend class NodeRef;
  friend class NodeStore;
  friend class TreeInfo;
  friend class TreeLock;
  friend class XmlParser;
  friend class XmlWriter;
  static constexpr uint32_t kAllocatedAlone = UINT32_MAX;
  static constexpr int64_t kBytesOfOne = 160;  // with its tag
  class ContentChange;

  TreeNode(TreeInfo* document, uint8_t lockNumber, uint32_t slot)
      : m_document(document), m_slot(slot), m_lockNumber(lockNumber) {}
  ~TreeNode() = default;
  struct Delete {
    void operator()(TreeNode* top) const;  // the whole subtree, which hangs nowhere
  };
  static uint8_t nextLockNumber();

  void linkLast(TreeNode& child) {
    child.m_parent = this;
    if (m_firstChild) {
      child.m_previous = m_firstChild->m_previous;
      child.m_previous->m_next = &child;
    } else {
      m_firstChild = &child;
    }
    m_firstChild->m_previous = &child;
    ++m_numChildren;
  }
  int64_t builtBytes() const { return (m_slot == kAllocatedAlone ? kBytesOfOne : 0) + m_content.heapBytes(); }
  void linkBefore(TreeNode* next, TreeNode& child);  // null: at the end
  void unlink();
  TreeNode* nextInSubtree(const TreeNode& top) const;  // in the order of the document
  TreeNode* nextOnLevel(const TreeNode& top) const;
  uint64_t referencesInSubtree() const;
  void changeDocument(TreeInfo& document, uint8_t lockNumber);  // of the subtree, with its references
  ChildIndex* childIndex(std::string_view key);                 // null for few children
  ChildLookup& makeChildLookup() const;
  ChildLookup* childLookup() const;  // null until it is made
  void dropChildLookup();

  TreeInfo* m_document;
  TreeNode* m_parent = nullptr;
  TreeNode* m_firstChild = nullptr;
  TreeNode* m_next = nullptr;
  TreeNode* m_previous = nullptr;  // of the first child: the last one
  XmlText m_tag, m_content;
  AttributeSet m_attributes;
  int32_t m_numChildren = 0;
  uint32_t m_refCount = 0;
  uint32_t m_slot;  // in its block of a NodeStore
  std::atomic<uint8_t> m_lockNumber;
  bool m_isCdata = false;
  mutable bool m_hasChildLookup = false;
  bool m_keepsEndTag = false;  // it gave its children away in swapTree
};

// Tests for findChild, search and removeChildren. They keep views of their arguments.
inline auto withTag(std::string_view key) {
  return [name = NameKey(key)](const TreeNode& node) { return name.matches(node.getTag()); };
}
inline auto withContent(std::string_view text) {
  return [=](const TreeNode& node) { return node.contentEquals(text); };
}
inline auto withTagAndContentLike(std::string_view tag, const char* pattern) {
  return [=](const TreeNode& node) { return node.tagEquals(tag) && node.contentMatches(pattern, true); };
}
inline auto withAttribute(std::optional<std::string_view> key, std::string_view name, bool caseSensitive,
                          const char* pattern) {
  return [=](const TreeNode& node) {
    return (!key || withTag(*key)(node)) && node.attributes().matchAttribute(NameKey(name), caseSensitive, pattern);
  };
}

// Visits a subtree level by level: the top, its children, the children of each of those, and so on.
//
//   for (LevelWalk walk(top); TreeNode* node = walk.current(); walk.next()) ...
class LevelWalk {
 public:
  explicit LevelWalk(TreeNode& top) : m_top(&top), m_current(&top) {}

  TreeNode* top() const { return m_top; }
  TreeNode* current() const { return m_current; }  // null at the end
  void next();
  void nextWithoutChildren();  // the element that was current may be removed afterwards

 private:
  TreeNode *m_top, *m_current;
  std::deque<TreeNode*> m_parents;  // whose children are still to come
};

}  // namespace tolvane
