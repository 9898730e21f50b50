/*
 * Rewrites the contents, attributes and tags of a subtree as the directives ask. scrubTree turns
 * the words into flags once, then visits node after node and puts the stored strings through a
 * Cleaning. Contents and tags are set only if they changed, while attributes are rewritten in
 * place.
 */
#include "xml/tree/xml_scrub.h"

#include "core/string/string_buffer.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

struct Cleaning {
  bool trimEnds, trimInside, removeControls;

  bool changesAnything() const { return trimEnds || trimInside || removeControls; }
  void apply(StringBuffer& text) const {
    if (trimEnds) text.trimWhitespace();
    if (trimInside) text.collapseWhitespace();
    if (removeControls) text.removeControlChars();
  }
};

void scrubAttributes(AttributeSet& attributes, const Cleaning& values, bool lowerCaseNames) {
  attributes.rewrite([&](std::string& name, std::string& stored) {
    StringBuffer value(stored);
    values.apply(value);
    stored = value.view();
    if (lowerCaseNames) xml::lowerCaseAscii(name);
  });
}

}  // namespace

void scrubTree(TreeNode& top, const char* directives) {
  // A word counts wherever it stands in the directives, so any separator will do.
  const auto has = [&](const char* word) { return stristr(directives, word) != nullptr; };
  const Cleaning contents{has("contenttrimends"), has("contenttriminside"), has("removectrl")};
  Cleaning values{has("attrtrimends"), has("attrtriminside"), false};
  // RemoveCtrl by itself cleans only contents; attribute values lose their control characters only
  // along with AttrTrimEnds or AttrTrimInside.
  values.removeControls = contents.removeControls && values.changesAnything();
  const bool lowerCaseNames = has("lowercaseattrs"), lowerCaseTags = has("lowercasetags");

  for (LevelWalk walk(top); TreeNode* node = walk.current(); walk.next()) {
    if (contents.changesAnything()) {
      StringBuffer content(node->storedContent());
      contents.apply(content);
      if (content.view() != node->storedContent()) node->setStoredContent(content.view());
    }
    if (values.changesAnything() || lowerCaseNames) scrubAttributes(node->attributes(), values, lowerCaseNames);
    if (lowerCaseTags) {
      std::string tag = node->getTag();
      xml::lowerCaseAscii(tag);
      if (!node->tagEquals(tag)) node->setTag(tag);
    }
  }
}

}  // namespace tolvane
