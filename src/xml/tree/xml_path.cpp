/*
 * Follows a path from node to node: walk cuts off one step at a time, step tells its kind by its
 * characters, and the node found is where the next step begins. A null from a step ends the walk
 * and is the result. With autoCreate, a key without a match goes on through nthChild to
 * addChildByTagPair, so that a walk can change the tree.
 */
#include "xml/tree/xml_path.h"

#include <charconv>
#include <optional>
#include <string>

#include "core/log/log_base.h"
#include "xml/tree/tree_node.h"

namespace tolvane {
namespace {

constexpr size_t npos = std::string_view::npos;
constexpr const char* kNoChild = "No child with this tag.";

// Takes what stands before the separator, and the separator, off the text.
std::string_view takeUpTo(char separator, std::string_view& text) {
  const std::string_view piece = text.substr(0, text.find(separator));
  // The last piece has no separator behind it, hence the limit: "b" has a length of 1, and 2
  // characters cannot be taken off.
  text.remove_prefix(std::min(piece.size() + 1, text.size()));
  return piece;
}

// A number that is too large is no index of any child, and must not wrap around to one.
std::optional<int32_t> leadingNumber(std::string_view text) {
  text = trimmedView(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  // from_chars leaves number alone when the digits do not fit, so "99999999999" gives INT32_MAX.
  // Without a digit it stops where it began, and there is no value.
  int32_t number = INT32_MAX;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ptr == text.data()) return {};
  return number;
}

class PathWalk {
 public:
  PathWalk(const XmlPathOptions& options, LogBase& log) : m_options(options), m_log(log) {}

  TreeNode* walk(TreeNode* node, std::string_view path) {
    const LogContextExitor context(m_log, "navigatePath", m_log.m_verboseLogging);
    note("path", path);
    while (node && !path.empty()) node = step(*node, takeUpTo('|', path));
    return node;
  }

 private:
  void note(const char* name, std::string_view value) {
    if (m_log.m_verboseLogging) m_log.LogData(name, std::string(value).c_str());
  }

  TreeNode* expect(TreeNode* found, const char* error) {
    if (!found && m_log.m_verboseLogging) m_log.LogError(error);
    return found;
  }

  TreeNode* step(TreeNode& node, std::string_view step) {
    note("cmd", step);
    if (step.empty()) return &node;
    if (step == "..") return expect(node.getParent(), "no parent element.");
    if (step == "++") return expect(node.getNextSibling(), "no next sibling.");
    if (step == "--") return expect(node.getPrevSibling(), "no previous sibling.");
    if (step.starts_with("/T/"))
      return expect(node.search(nullptr, withTag(step.substr(3))), "No descendent with this tag.");
    if (step.starts_with("/C/")) return searchContent(node, step.substr(3));
    if (step.starts_with("/A/")) return searchAttribute(node, step);
    // A "[" is looked for before a leading digit, so "3[1]" means the second child that matches
    // the key "3", not the child at index 3.
    if (step.find('[') != npos) return indexedChild(node, step);
    if (step.find('{') != npos) return childWithContent(node, step);
    if (isAsciiDigit(step[0])) return expect(node.getChild(*leadingNumber(step)), kNoChild);
    return nthChild(node, step, 0);
  }

  TreeNode* searchContent(TreeNode& node, std::string_view arguments) {
    const std::string_view tag = takeUpTo(',', arguments);
    // Only the first comma separates: "/C/p,a,b" has the tag "p" and the pattern "a,b". The copy
    // adds the NUL that a view may lack.
    const std::string pattern(arguments);
    note("tag", tag);
    note("content", pattern);
    const auto accept = withTagAndContentLike(tag, pattern.c_str());
    return expect(node.search(nullptr, accept), "No descendent with this tag and content.");
  }

  TreeNode* searchAttribute(TreeNode& node, std::string_view step) {
    // Equal positions mean one comma or none, too few for key, name and pattern.
    if (step.find(',') == step.rfind(',')) {
      m_log.LogData("InvalidCmd", std::string(step).c_str());
      return nullptr;
    }
    std::string_view arguments = step.substr(3);
    const std::string_view key = takeUpTo(',', arguments), name = takeUpTo(',', arguments);
    const std::string pattern(arguments);
    note("tag", key);
    note("attrName", name);
    note("attrValue", pattern);
    const auto accept = withAttribute(key, name, true, pattern.c_str());
    return expect(node.search(nullptr, accept), "No descendent with this tag and attribute + value.");
  }

  std::optional<int32_t> readIndex(std::string_view text) const {
    switch (text.empty() ? '\0' : asciiLower(text[0])) {
      case 'i':
        return m_options.i;
      case 'j':
        return m_options.j;
      case 'k':
        return m_options.k;
      case '*':
        return 0;
      default:
        // The "]" is still there and ends the number: "2]" gives 2.
        return leadingNumber(text);
    }
  }

  TreeNode* indexedChild(TreeNode& node, std::string_view step) {
    const std::string_view key = trimmedView(takeUpTo('[', step));
    const std::optional<int32_t> index = readIndex(step);
    if (!index) return expect(nullptr, "Invalid array index.");
    // An n-th match needs more than n children, so with 3 of them "b[3]" ends here without a
    // search.
    if (!m_options.autoCreate && (step.starts_with('*') || *index >= node.getNumChildren())) return nullptr;
    note("cmdWithoutIndex", key);
    if (m_log.m_verboseLogging) m_log.LogDataLong("idx", *index);
    return key.empty() ? expect(node.getChild(*index), kNoChild) : nthChild(node, key, *index);
  }

  TreeNode* childWithContent(TreeNode& node, std::string_view step) {
    // takeUpTo also moves step past the "{", so this call is needed even when nothing is logged.
    note("cmdWithoutContent", takeUpTo('{', step));
    // Asked before takeUpTo drops the "}" from step.
    const bool isClosed = step.find('}') != npos;
    const std::string_view text = takeUpTo('}', step);
    note("cmdContent", text);
    return expect(isClosed ? node.findChildWithContent(text) : nullptr, "No child with this content.");
  }

  TreeNode* nthChild(TreeNode& node, std::string_view key, int32_t n) {
    TreeNode* child = node.getNthChildWithTag(n, key);
    if (child || !m_options.autoCreate) return expect(child, kNoChild);
    // One child is added, whatever n was: "b[5]" without a match appends a single "b" and returns
    // it.
    return addChildByTagPair(node, key.starts_with("*:") ? key.substr(2) : key, "");
  }

  const XmlPathOptions& m_options;
  LogBase& m_log;
};

}  // namespace

TreeNode* navigatePath(TreeNode& start, std::string_view path, const XmlPathOptions& options, LogBase& log) {
  return PathWalk(options, log).walk(&start, path);
}

TreeNode* addChildByTagPair(TreeNode& parent, std::string_view tag, std::string_view content) {
  if (tag.find(',') == npos) return parent.appendNewChild(tag, content);
  const std::string_view key = takeUpTo(',', tag);
  if (key == "*") return parent.insertNewChild(0, tag, content);
  TreeNode* before = parent.findChildWithTag(key);
  // With the tag "x,c", tag is only "c" by now. If the first x has index 2, c is inserted at 3;
  // without an x it goes to the end.
  return parent.insertNewChild(before ? before->getIndexInParent() + 1 : TreeNode::kAtEnd, tag, content);
}

}  // namespace tolvane
