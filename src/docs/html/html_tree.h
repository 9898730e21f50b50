// A parsed page: elements in the order of the text, below one named "root". Runs of text, comments and the DOCTYPE are
// elements too ("text", "comment", "doctype"). A tree only grows at its end, so it is three flat lists.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class StringBuffer;
class XmlLetters;

struct HtmlTree {
  struct Span {
    uint32_t offset = 0, length = 0;  // in `bytes`
  };
  struct Attribute {
    Span name, value;
  };
  struct Element {
    Span name, content;
    uint32_t firstAttribute = 0;
    uint32_t end = 0;  // the index behind its last descendant; its first child follows it
    uint8_t numAttributes = 0;
    bool isCdata = false;  // how the content is written: for scripts and preformatted text
  };

  std::string_view textOf(Span span) const { return {bytes.data() + span.offset, span.length}; }
  std::span<const Attribute> attributesOf(const Element& element) const {
    return std::span(attributes).subspan(element.firstAttribute, element.numAttributes);
  }

  // Appends the page as an indented XML document. What XML cannot hold is replaced. With `letters`, all others
  // become references. False when memory runs out.
  bool writeXml(std::string_view encoding, XmlLetters* letters, StringBuffer& out) const;

  std::vector<Element> elements;
  std::vector<Attribute> attributes;
  std::string bytes;
  bool keepsNbsp = false;  // "&nbsp;" in a text is to be written as it stands
};

}  // namespace tolvane
