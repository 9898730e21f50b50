// XML from outside: read, searched by a path, and written.
#include <string_view>

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "fuzz.h"
#include "xml/tree/tree_node.h"
#include "xml/tree/xml_path.h"
#include "xml/tree/xml_scrub.h"

using namespace tolvane;

// The parser passes over what stands before the first "<", so that serves as the path.
FUZZ(xml_tree, const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  for (const bool trim : {true, false}) {
    const NodeRef root = TreeNode::parseXml(text, trim);
    if (!root) return;
    LogNull log;
    StringBuffer out;
    root->emitXml({.compact = trim}, out);
    if (TreeNode* found = navigatePath(*root, text.substr(0, text.find('<')), {.autoCreate = trim}, log)) {
      found->swapNode(*root);
      found->setCdata(!found->isCdata());
      found->attributes().updateAttribute("a", found->storedContent());
      found->removeFromTree();
    }
    scrubTree(*root, "contenttriminside attrtrimends lowercasetags");
    root->emitXml({.compact = trim}, out);
  }
}
