// Lays a parsed page out as plain text: blocks on lines of their own, lists and quotations indented, running text
// wrapped, and the addresses of links in angle brackets. Lines end with CR LF.
#pragma once
#include <cstdint>
#include <string>

namespace tolvane {

struct HtmlTree;

struct HtmlTextLayout {
  int32_t rightMargin = 80;  // in characters; below 1 nothing is wrapped
  bool suppressLinks = false;
};

std::string layOutAsText(const HtmlTree& tree, const HtmlTextLayout& layout);

}  // namespace tolvane
