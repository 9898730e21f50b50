// An XML document: what lies outside the root element, and what all elements of a tree share. It is reached through
// any of them and used under their TreeLock.
#pragma once
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "xml/tree/child_lookup.h"
#include "xml/tree/tree_node.h"

namespace tolvane {

class TreeInfo {
 public:
  TreeInfo();
  ~TreeInfo();

  TreeNode* getRoot() const { return m_root; }
  uint32_t getSerial() const { return m_serial; }  // rises with each document of the process

  void setDeclared(std::string_view name, std::string_view value);  // after a version, which is added when missing
  void ensureEncoding();                                            // declares UTF-8 unless something is declared

  AttributeSet declaration;
  std::vector<std::string> instructions;  // each from "<?" to "?>"; style sheets of a script stand behind all others
  size_t numOthers = 0;
  std::string styleSheets;                   // those that were read, each followed by LF
  std::string doctype;                       // likewise
  std::vector<std::string> takenNamespaces;  // which its root has from the document that it came out of
  bool isWhole = true;                       // the text that was read did not break off
  bool emitBom = false;
  bool emitCompact = false;

  int64_t builtBytes = 0;  // what elements and contents take that were not parsed

 private:
  friend class NodeRef;
  friend class TreeNode;
  friend class XmlParser;

  TreeNode* m_root = nullptr;
  uint64_t m_refCount = 0;  // of all elements together
  const uint32_t m_serial;
  std::unordered_map<const TreeNode*, ChildLookup> m_childLookups;
  std::unique_ptr<LevelWalk> m_lastSearch;  // stands on its result; dropped when the tree changes its shape
};

}  // namespace tolvane
