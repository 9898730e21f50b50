// Cleans up the white space and the case of a whole subtree. The caller holds the TreeLock.
#pragma once

namespace tolvane {

class TreeNode;

// The directives are any of these words, in any case: ContentTrimEnds, ContentTrimInside, AttrTrimEnds, AttrTrimInside,
// RemoveCtrl, LowercaseAttrs, LowercaseTags.
void scrubTree(TreeNode& top, const char* directives);

}  // namespace tolvane
