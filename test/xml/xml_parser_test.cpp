// The parser has a path for each kind of processor. All must read every text alike, damaged ones too.
#include <gtest/gtest.h>

#include <random>

#include "core/bytes/cpu.h"
#include "core/damage.h"
#include "core/string/string_buffer.h"
#include "xml/tree/tree_info.h"
#include "xml/tree/tree_node.h"

using namespace tolvane;

namespace {

// Builds texts from a seeded generator, so the same seed gives the same series. Every choice goes
// through below, and adding or reordering a call therefore changes all the texts that follow.
class RandomXml {
 public:
  explicit RandomXml(unsigned seed) : m_random(seed) {}

  // Most texts are sound; in the others some pieces stand where they should not.
  std::string next() {
    // The last piece needs its length spelled out, because a string_view made from the bare
    // literal would end at the null and be empty.
    static constexpr std::string_view kStray[] = {"<",
                                                  ">",
                                                  "/",
                                                  "\"",
                                                  "'",
                                                  "=",
                                                  " ",
                                                  "<!--",
                                                  "-->",
                                                  "<![CDATA[",
                                                  "]]>",
                                                  "</",
                                                  "/>",
                                                  "< a",
                                                  "<!x>",
                                                  "&",
                                                  std::string_view("\0", 1)};
    std::string text = below(3) ? "" : "<?xml version=\"1.0\"?>\n<!DOCTYPE a [<!ENTITY e \"<\">]>";
    // Must be set before the elements are added, which read it: 0 adds no layout, 1 puts a line
    // break and up to 29 blanks before content, and 2 also starts each attribute on a new line.
    m_blanks = below(3);
    // The root gets 1 to 60 children, the elements below it at most two each.
    addElement(text, 0, 1 + below(60));
    damage(text, kStray, [this](int limit) { return below(limit); });
    return text;
  }

 private:
  int below(int limit) { return int(m_random() % unsigned(limit)); }

  void addName(std::string& text) {
    static constexpr std::string_view kNames[] = {"a", "row", "ns:item", "é", "a-long_name.with:19-bytes-and-more",
                                                  "B2"};
    text += kNames[below(std::size(kNames))];
  }

  void addContent(std::string& text) {
    static constexpr std::string_view kPieces[] = {
        "word", " ", "&amp;", "&#65;", ">", "\n\t", "é", "\"", "'", "<!-- a > b -->", "<![CDATA[<x>]]>", "<?do it?>"};
    if (m_blanks) text.append("\n").append(size_t(below(30)), ' ');
    // Three draws in four use only the first 8 pieces, so comments, CDATA sections and
    // instructions stay rare.
    for (int i = below(10); i > 0; --i) text += kPieces[below(below(4) ? 8 : std::size(kPieces))];
  }

  void addElement(std::string& text, int depth, int children) {
    text += '<';
    const size_t start = text.size();
    addName(text);
    // A copy, because the text grows and may move before the closing tag needs the name again.
    const std::string name = text.substr(start);
    for (int i = below(3); i > 0; --i) {
      text += m_blanks == 2 ? "\n  " : " ";
      addName(text);
      const char quote = below(4) ? '"' : '\'';
      text.append(below(9) ? "=" : " = ") += quote;
      // The value may hold a bare >, which must not end the tag while the quote is open. One value
      // in nine draws its length from 0 to 59 and not from 0 to 8.
      text.append(size_t(below(below(9) ? 9 : 60)), 'v').append(below(9) ? "" : " > &lt;") += quote;
    }
    // Even the root can end here, and then its children are dropped.
    if (below(6) == 0) return void(text += "/>");
    text += '>';
    for (int i = 0; i < children; ++i) {
      addContent(text);
      // Elements at depth 9 get no children, which bounds the recursion at ten levels.
      if (depth < 9) addElement(text, depth + 1, below(3));
    }
    addContent(text);
    text.append("</").append(name) += '>';
  }

  std::mt19937 m_random;
  int m_blanks = 0;
};

// Walks the tree in document order. The slash at the end of each node keeps a child apart from a
// sibling: <a><b/></a> gives <a><b>// and two siblings would close one by one.
void describe(const TreeNode& node, std::string& out) {
  out.append("<").append(node.getTag());
  for (const XmlAttribute& attribute : node.attributes())
    out.append(" ").append(attribute.name).append("=").append(attribute.stored);
  out.append(node.isCdata() ? ">[" : ">").append(node.storedContent());
  for (const TreeNode* child = node.getFirstChild(); child; child = child->getNextSibling()) describe(*child, out);
  out += '/';
}

std::string treeOf(const std::string& text, bool trim) {
  const NodeRef root = TreeNode::parseXml(text, trim);
  // A refused text gets a result of its own, so the paths must also agree on what they reject.
  if (!root) return "none";
  std::string out = root->document().doctype;
  for (const std::string& instruction : root->document().instructions) out += instruction;
  describe(*root, out);
  return out;
}

TEST(XmlParser, EveryProcessorReadsTheSame) {
  RandomXml random(1);
  for (int i = 0; i < 1000; ++i) {
    const std::string text = random.next();
    const bool trim = i % 2;
    const std::string tree = treeOf(text, trim);
    // The tree read without a mask is the reference. The masks then take away the AVX-512 features
    // and finally all of them, each for one turn of the loop.
    for (const uint32_t allowed : {~uint32_t{kCpuAvx512}, 0u}) {
      const CpuMask mask(allowed);
      ASSERT_EQ(treeOf(text, trim), tree) << "features " << allowed << ": " << text;
    }
  }
}

}  // namespace
