// The tag and the content of an element.
#include "xml/tree/tree_node.h"

#include <algorithm>

#include "core/string/number_text.h"
#include "core/string/string_buffer.h"
#include "xml/tree/child_lookup.h"
#include "xml/tree/tree_info.h"

namespace tolvane {

static constexpr std::string_view kMarkup = "&<>";

// Keeps the document's count of its bytes.
class TreeNode::ContentChange {
 public:
  // Has to be made before the content changes, since the destructor adds the difference to this
  // size, which may be negative.
  explicit ContentChange(TreeNode& node) : m_node(node), m_before(node.m_content.heapBytes()) {}
  ~ContentChange() { m_node.document().builtBytes += m_node.m_content.heapBytes() - m_before; }

 private:
  TreeNode& m_node;
  const int64_t m_before;
};

void TreeNode::setTag(std::string_view tag) {
  // The new tag is built apart, so a failed allocation leaves the old one, and the argument may be
  // a view of the old one.
  XmlText valid;
  valid.assign(tag);
  valid.shrink(xml::keepTagBytes);
  ChildLookup* const lookup = m_parent ? m_parent->childLookup() : nullptr;
  // The lookup of the parent hears of the change twice: while the old tag still stands, and once
  // the new one does.
  if (lookup) lookup->removing(*this, ChildLookup::Change::Tag);
  m_tag.clear();
  m_tag.swapOwned(valid);
  if (lookup) lookup->added(*this, ChildLookup::Change::Tag);
}

bool TreeNode::copyDecodedContent(StringBuffer& out) const {
  return m_isCdata ? out.append(storedContent()) : xml::appendDecoded(storedContent(), out);
}

int64_t TreeNode::getContentInt() const {
  return m_isCdata ? wholePartOf(m_content.data()) : xml::intValueOf(m_content.data());
}

// A document may write one text in several ways, so these two compare what the content stands for.
bool TreeNode::contentEquals(std::string_view text) const {
  // The decoded view may lie in this string, which must therefore outlive it.
  std::string scratch;
  return text == (m_isCdata ? storedContent() : xml::decoded(storedContent(), scratch));
}

bool TreeNode::contentMatches(const char* pattern, bool caseSensitive) const {
  std::string scratch;
  const std::string_view content = m_isCdata ? storedContent() : xml::decoded(storedContent(), scratch);
  // Without content even "*" does not match.
  return !content.empty() && wildcardMatch(content.data(), pattern, caseSensitive);
}

void TreeNode::setContent(std::string_view text) {
  XmlText stored;
  // Escaping into a second text lets the argument be a view of the present content, as it is when
  // setCdata calls this. "a < b" is stored as "a &lt; b", or unchanged in CDATA.
  xml::appendEscaped(text, m_isCdata ? "" : kMarkup, stored);
  const ContentChange change(*this);
  m_content.clear();
  m_content.swapOwned(stored);
}

void TreeNode::setContentInt(int64_t value) { setStoredContent(std::to_string(value)); }

void TreeNode::appendContent(std::string_view text) {
  const ContentChange change(*this);
  xml::appendEscaped(text, m_isCdata ? "" : kMarkup, m_content);
}

void TreeNode::setStoredContent(std::string_view stored) {
  const ContentChange change(*this);
  m_content.assign(stored);
}

void TreeNode::copyContentFrom(const TreeNode& other) {
  setStoredContent(other.storedContent());
  m_isCdata = other.m_isCdata;
}

void TreeNode::setCdata(bool cdata) {
  if (cdata == m_isCdata) return;
  // The mark must change before setContent runs, which goes by it to decide whether to escape.
  m_isCdata = cdata;
  if (cdata) {
    // CDATA holds its text literally, so "a &lt; b" becomes "a < b" here.
    m_content.shrink(xml::decodeEntitiesAndNumbers);
  } else {
    setContent(storedContent());
  }
}

// Texts are copied, since those in a source must stay with the elements that keep it alive.
void TreeNode::swapNode(TreeNode& other) {
  if (&other == this) return;
  XmlText tag, content;
  tag.assign(m_tag.view());
  content.assign(storedContent());
  // Saved because copyContentFrom overwrites the mark along with the content.
  const bool wasCdata = m_isCdata;
  m_attributes.swap(other.m_attributes);
  // Both tags go through setTag so that the lookups of both parents follow. The elements keep
  // their places, children and references; only what they hold is exchanged.
  setTag(other.getTag());
  copyContentFrom(other);
  other.setTag(tag.view());
  other.setStoredContent(content.view());
  other.m_isCdata = wasCdata;
}

}  // namespace tolvane
