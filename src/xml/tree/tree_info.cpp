/*
 * Makes and ends a document and keeps the version in front of whatever else its XML declaration
 * holds.
 */
#include "xml/tree/tree_info.h"

namespace tolvane {

static std::atomic<uint32_t> nextSerial{100};

TreeInfo::TreeInfo() : m_serial(nextSerial++) {}

TreeInfo::~TreeInfo() {
  // Delete still uses the child lookups and the byte count of this document, so it must run before
  // the members go.
  if (m_root) TreeNode::Delete()(m_root);
}

void TreeInfo::setDeclared(std::string_view name, std::string_view value) {
  if (!declaration.hasAttribute("version")) {
    // No reader takes a declaration that begins with anything else.
    AttributeSet withVersion;
    withVersion.addAttribute("version", "1.0");
    for (const auto& [otherName, stored] : declaration) withVersion.addStored(otherName, stored);
    declaration.swap(withVersion);
  }
  declaration.updateAttribute(name, value);
}

void TreeInfo::ensureEncoding() {
  if (!declaration.hasAttribute("encoding")) setDeclared("encoding", "utf-8");
}

}  // namespace tolvane
