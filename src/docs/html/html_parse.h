// Makes a tree of HTML of any quality, in one pass. It is no browser's parser: a few rules close what pages leave open,
// and text before the first tag is passed over. An object holds options only.
#pragma once
#include <bitset>
#include <string_view>

#include "docs/html/html_entities.h"
#include "docs/html/html_tag.h"
#include "docs/html/html_tree.h"

namespace tolvane {

class _qxHtmlParse {
 public:
  static constexpr size_t kMaxOpenElements = 500;

  _qxHtmlParse() { dropTextFormattingTags(true); }

  // The text is UTF-8 and the tree is a new one. False only for a text of more than 1 GB.
  bool parseHtml(std::string_view text, HtmlTree& tree) const;

  // A dropped tag makes no element; what it holds stays. A name stands for its whole class, "comment" for comments.
  void dropTagType(std::string_view name, bool drop);
  void dropTextFormattingTags(bool drop);
  bool drops(HtmlClass htmlClass) const {
    return htmlClass == kCustomHtmlClass ? dropCustomTags : m_dropped[htmlClass];
  }

  bool dropComments = false;
  bool dropCustomTags = false;
  Nbsp nbspHandling = Nbsp::kSpace;
  bool decodesSymbols = true;  // such as "&rarr;" in texts

 private:
  std::bitset<kCustomHtmlClass> m_dropped;
};

// An anchor without attributes leads nowhere; it is mostly an end tag whose slash was forgotten.
void mendBareAnchors(StringBuffer& html);

}  // namespace tolvane
