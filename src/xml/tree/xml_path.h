// Paths through an XML tree: steps with "|" between them.
//
//   key              the first child that matches          ..  ++  --          parent, next and previous sibling
//   key[2], key[i]   the n-th such child, from 0           /T/key              searches level by level for a tag,
//   3                the child at that index               /C/tag,pattern      for a content,
//   {text}           the first child with that content     /A/key,name,pattern or for the value of an attribute
#pragma once
#include <cstdint>
#include <string_view>

namespace tolvane {

class LogBase;
class TreeNode;

struct XmlPathOptions {
  bool autoCreate = false;      // a key that finds no child appends one
  int32_t i = 0, j = 0, k = 0;  // what these letters stand for as an index
};

// The caller holds the TreeLock. Null when a step finds nothing; only a verbose log is told why.
TreeNode* navigatePath(TreeNode& start, std::string_view path, const XmlPathOptions& options, LogBase& log);

// Appends a child. With the tag "x,c", a c goes after the first x, and with "*,c" before all others.
TreeNode* addChildByTagPair(TreeNode& parent, std::string_view tag, std::string_view content);

}  // namespace tolvane
