/*
 * Walks the tree once, depth first, and appends to one growing string. writeElement() puts line
 * ends around blocks and hands indentation and the preformatted state down by value, so they end
 * with the element; texts go through writeText() to the wrapping or the preformatted writer.
 * m_lineStart, m_countedTo and m_column describe the last line of m_out, and endLine() sets them
 * anew. The tree must have its root at index 0, where the walk begins.
 */
#include "docs/html/html_text.h"

#include <algorithm>

#include "core/string/first_of.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "docs/html/html_tree.h"

namespace tolvane {

namespace {

constexpr std::string_view kLineEnd = "\r\n";
constexpr size_t kIndentStep = 4, kDeepestIndent = 200, kDefaultRuleWidth = 80;
constexpr int kMaxDepth = 500;

// How many line ends stand before and behind an element.
struct Spacing {
  int before = 0, behind = 0;
};

Spacing spacingOf(std::string_view name) {
  if (name == "li" || name == "ul" || name == "ol" || name == "div") return {1, 1};
  if (name == "td" || name == "th") return {0, 1};
  if (name == "tr") return {0, 2};
  const bool isHeading = name.starts_with('h') && name != "html" && name != "hr";
  if (isHeading || name == "p" || name == "dl" || name == "dt" || name == "dd" || name == "blockquote") return {2, 2};
  return {};
}

// Continuation bytes of UTF-8 have the form 10xxxxxx; other bytes begin a character, so the two
// bytes of "é" count once.
bool beginsCharacter(char c) { return (c & 0xC0) != 0x80; }

size_t countCharacters(std::string_view text) { return size_t(std::ranges::count_if(text, beginsCharacter)); }

// Of the first characters, as far as there are so many.
size_t sizeOfCharacters(std::string_view text, size_t count) {
  size_t size = 0;
  // Continuation bytes are still taken when the count is used up, so no character is split: 2
  // characters of "né!" are 3 bytes.
  for (; size < text.size() && (count > 0 || !beginsCharacter(text[size])); ++size)
    count -= beginsCharacter(text[size]);
  return size;
}

class TextWriter {
 public:
  TextWriter(const HtmlTree& tree, const HtmlTextLayout& layout)
      : m_tree(tree), m_layout(layout), m_margin(size_t(std::max(layout.rightMargin, 0))) {}

  std::string write() {
    writeElement(0, {});
    return std::move(m_out);
  }

 private:
  struct Position {
    size_t indent = 0;
    int depth = 0;
    bool isPreformatted = false;
  };

  void writeElement(uint32_t index, Position position);
  void writeLink(const HtmlTree::Element& anchor, size_t textStart, Position position);
  void writeRule(size_t indent);
  void writeText(std::string_view text, Position position, size_t margin);
  void writePreformatted(std::string_view text, size_t indent);
  void writeFlowing(std::string_view text, size_t indent, size_t margin);
  void collapse(std::string_view text);

  void endLine() {
    m_out += kLineEnd;
    m_lineStart = m_countedTo = m_out.size();
    m_column = 0;
  }
  void endLines(int count) {
    // Line ends that are already there count, so neighbouring blocks share them: {2, 2} behind {2,
    // 2} leaves one empty line, not three.
    if (count > 0 && !m_out.ends_with(kLineEnd)) endLine();
    if (count > 1 && !m_out.ends_with("\r\n\r\n")) endLine();
  }
  // How many characters the line has. Only spaces may have gone from what was counted.
  size_t column() {
    // A removed space was one byte and one character, so the difference in bytes can be taken off
    // the column. Counting just the new part saves going over a long line again for each text in
    // it.
    m_column -= m_countedTo - std::min(m_countedTo, m_out.size());
    m_countedTo = std::min(m_countedTo, m_out.size());
    m_column += countCharacters(std::string_view(m_out).substr(m_countedTo));
    m_countedTo = m_out.size();
    return m_column;
  }
  void removeTrailingSpaces() {
    while (m_out.ends_with(' ')) m_out.pop_back();
  }

  const HtmlTree& m_tree;
  const HtmlTextLayout& m_layout;
  const size_t m_margin;
  std::string m_out;
  size_t m_lineStart = 0, m_countedTo = 0, m_column = 0;
  // Bytes that writeLink() has cut off the front of m_out; a position kept while children are
  // written has to include them.
  size_t m_removedInFront = 0;
  std::string m_words;  // the text that is being wrapped
};

void TextWriter::writeElement(uint32_t index, Position position) {
  // Bounds the recursion; the message stands in place of the element and its descendants.
  if (position.depth > kMaxDepth) return writeText("[ERROR: Maximum recursion depth exceeded.]", position, m_margin);
  const HtmlTree::Element& element = m_tree.elements[index];
  const std::string_view name = m_tree.textOf(element.name);
  if (name == "text") writeText(m_tree.textOf(element.content), position, m_margin);
  if (name == "style" || name == "head" || name == "comment" || name == "script") return;
  if (name == "br") {
    removeTrailingSpaces();
    return endLine();
  }
  if (name == "li" || name == "blockquote") position.indent = std::min(position.indent + kIndentStep, kDeepestIndent);
  if (name == "pre") position.isPreformatted = true;
  ++position.depth;

  // Measured as if nothing had been cut from the front, because a link among the children may
  // shorten m_out before writeLink() gets this value.
  const size_t textStart = m_removedInFront + m_out.size();
  const Spacing spacing = spacingOf(name);
  endLines(spacing.before);
  // Going on at the child's end skips its descendants, which the call has dealt with.
  for (uint32_t child = index + 1; child < element.end; child = m_tree.elements[child].end)
    writeElement(child, position);
  endLines(spacing.behind);
  if (name == "hr") writeRule(position.indent);
  if (name == "a" && !m_layout.suppressLinks) writeLink(element, textStart, position);
}

void TextWriter::writeLink(const HtmlTree::Element& anchor, size_t textStart, Position position) {
  std::string_view address;
  for (const HtmlTree::Attribute& attribute : m_tree.attributesOf(anchor)) {
    if (m_tree.textOf(attribute.name) == "href") address = m_tree.textOf(attribute.value);
  }
  if (address.empty()) return;
  if (constexpr std::string_view kMailto = "mailto:"; address.starts_with(kMailto))
    address.remove_prefix(kMailto.size());
  // Back to an offset in the present m_out: 120 with 20 bytes removed is 100. The bounds keep it
  // inside the string after trimming.
  textStart = std::min(textStart - std::min(textStart, m_removedInFront), m_out.size());
  // A link whose text is its own address is not followed by the address again.
  if (trimmedView(std::string_view(m_out).substr(textStart)) == address) return;

  if (m_layout.rightMargin != 0) {
    const std::string_view kept = trimmedView(m_out);
    const size_t front = size_t(kept.data() - m_out.data());
    // The tail goes first, since its offset counts from the old beginning. endLine() then replaces
    // the line offsets, which the cut has made stale.
    m_out.erase(front + kept.size()).erase(0, front);
    m_removedInFront += front;
    endLine();
  }
  // Margin 0 keeps a long address in one piece.
  writeText(std::string("<").append(address).append(">"), position, 0);
}

void TextWriter::writeRule(size_t indent) {
  endLines(1);
  size_t width = m_margin ? m_margin : kDefaultRuleWidth;
  // With margin 80 and indent 8 the rule has 72 dashes. With margin 20 and indent 24 it starts at
  // the left edge and has 20.
  if (m_margin == 0 || indent <= m_margin) {
    m_out.append(indent, ' ');
    width = indent < width ? width - indent : 1;
  }
  m_out.append(width, '-');
  endLine();
}

void TextWriter::writeText(std::string_view text, Position position, size_t margin) {
  if (!position.isPreformatted) return writeFlowing(text, position.indent, margin);
  StringBuffer plain(text);
  plain.replaceAllOccurrences("\u00A0", " ");
  writePreformatted(plain.view(), position.indent);
}

void TextWriter::writePreformatted(std::string_view text, size_t indent) {
  // The break behind <pre> adds no empty line.
  bool isOnNewLine = m_out.ends_with(kLineEnd);
  for (const char* p = text.begin(); p != text.end(); isOnNewLine = false) {
    const char* const lineEnd = firstOf<'\r', '\n'>(p, text.end());
    if (lineEnd != p && m_out.ends_with(kLineEnd)) m_out.append(indent, ' ');
    m_out.append(p, lineEnd);
    if (lineEnd == text.end()) return;
    // Just the first break can be left out: behind a line end, "\nfoo\n\nbar" gives foo, an empty
    // line and bar.
    if (lineEnd != p || !isOnNewLine) endLine();
    p = lineEnd + (std::string_view(lineEnd, text.end()).starts_with(kLineEnd) ? 2 : 1);
  }
}

// Runs of white space become one space; each no-break space becomes one that stays.
void TextWriter::collapse(std::string_view text) {
  constexpr std::string_view kNbsp = "\u00A0";
  for (size_t i = 0; i < text.size(); ++i) {
    if (isTextSpace(text[i])) {
      // text[i - 1] exists because writeFlowing() has trimmed the text, which therefore does not
      // begin with white space.
      if (!isTextSpace(text[i - 1])) m_words += ' ';
    } else if (text[i] == kNbsp[0] && text.substr(i).starts_with(kNbsp)) {
      m_words += ' ';
      i += kNbsp.size() - 1;
    } else {
      m_words += text[i];
    }
  }
}

void TextWriter::writeFlowing(std::string_view text, size_t indent, size_t margin) {
  text = trimmedView(text);
  if (text.empty()) return;
  removeTrailingSpaces();
  bool continuesLine = m_out.size() > m_lineStart;
  m_words.assign(continuesLine ? " " : "");
  collapse(text);
  if (!continuesLine && !m_out.empty()) m_out.append(indent, ' ');
  if (margin == 0) {
    m_out += m_words;
    return;
  }

  size_t filled = column();
  for (std::string_view words = m_words;; filled = 0, continuesLine = false) {
    const size_t passing = sizeOfCharacters(words, margin - std::min(filled, margin));  // where the margin is passed
    if (passing == words.size()) {
      m_out += words;
      return;
    }
    // With margin 10, "hello world foo" on a fresh line has passing at 10, the "d". The last space
    // up to there is at 5, so "hello" is written and "world foo" remains. A space exactly at
    // passing gives a full line.
    const size_t space = words.rfind(' ', passing);
    size_t end = space;
    // In a line that has text, a space at 0 is a good break: nothing is added and the word moves
    // down whole. On a fresh line it would leave an empty line.
    if (space == words.npos || (space == 0 && !continuesLine)) {
      // A word is broken when it is longer than a line, not because the indentation leaves no room.
      const size_t fullLine = sizeOfCharacters(words, margin);
      // Looks for the end of a word that reaches past the margin but fits a full line. Without
      // one, at least one character beyond passing is taken, so the loop moves on even when the
      // indentation fills the margin and passing is 0.
      end = words.substr(0, fullLine + 1).find(' ', passing);
      if (end == words.npos)
        end = fullLine == words.size() ? fullLine : passing + sizeOfCharacters(words.substr(passing), 1);
    }
    m_out += words.substr(0, end);
    words.remove_prefix(end);
    if (words.starts_with(' ')) words.remove_prefix(1);
    if (words.empty()) return;
    endLine();
    m_out.append(indent, ' ');
  }
}

}  // namespace

std::string layOutAsText(const HtmlTree& tree, const HtmlTextLayout& layout) {
  return TextWriter(tree, layout).write();
}

}  // namespace tolvane
