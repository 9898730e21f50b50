/*
 * Reads a filter text into a list of steps in postfix order, then runs that list for an e-mail on
 * a stack of truth values. The reader descends recursively: junctions consist of values, and
 * values of comparisons or of junctions in parentheses. It writes each operator behind its
 * operands, so evaluate needs neither recursion nor precedence. A text that can't be read leaves
 * no steps, and evaluate then returns false.
 */
#include "mail/message/email_filter.h"

#include <algorithm>

#include "core/string/format.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"

namespace tolvane {

// ---- Reading ----

class _qxExpression::Reader {
 public:
  Reader(std::string_view text, std::vector<Step>& steps) : m_rest(text), m_steps(steps) {}

  bool readAll() {
    if (!readJunctions(0)) return false;
    while (skip(")")) {  // more than were opened
    }
    return skipBlanks().empty();
  }

 private:
  static constexpr int kDeepest = 100;

  std::string_view skipBlanks() { return m_rest = trimmedView(m_rest); }

  // A word ends where a name does: "orders" doesn't begin with "or".
  bool skip(std::string_view sign) {
    const bool isWord = isAsciiAlpha(sign[0]);
    if (!beginsNoCase(skipBlanks(), sign) || (isWord && m_rest.size() > sign.size() && isInName(m_rest[sign.size()]))) {
      return false;
    }
    m_rest.remove_prefix(sign.size());
    return true;
  }
  static bool isInName(char c) {
    return !isTextSpace(c) && std::string_view("()\"'=<>!&|").find(c) == std::string_view::npos;
  }

  // "a or b and c" becomes the steps a, b, or, c, and, which means (a or b) and c.
  bool readJunctions(int depth) {
    if (!readValue(depth)) return false;
    for (;;) {
      const bool isAnd = skip("and") || skip("&&");
      if (!isAnd && !skip("or") && !skip("||")) return true;
      if (!readValue(depth)) return false;
      m_steps.push_back({isAnd ? kAnd : kOr});
    }
  }

  bool readValue(int depth) {
    // Each "not" and each parenthesis goes one level deeper; the limit keeps a long row of them
    // from using up the call stack.
    if (depth > kDeepest) return false;
    if (skip("not") || (!skipBlanks().starts_with("!=") && skip("!"))) {
      if (!readValue(depth + 1)) return false;
      m_steps.push_back({kNot});
      return true;
    }
    if (!skip("(")) return readComparison();
    return readJunctions(depth + 1) && (skip(")") || m_rest.empty());
  }

  bool readComparison() {
    // Longer signs stand before their beginnings: if "<" were tried first, "<=" would leave its
    // "=" where readOperand expects the right side.
    static constexpr std::pair<std::string_view, Kind> kSigns[] = {
        {"like", kLike},         {"contains", kContains}, {"<=", kLessOrEqual},
        {">=", kGreaterOrEqual}, {"!=", kNotEqual},       {"<>", kNotEqual},
        {"=", kEqual},           {">", kGreater},         {"<", kLess}};
    Step step{kTerm};
    if (!readOperand(step.left)) return false;
    for (const auto& [sign, kind] : kSigns) {
      if (!skip(sign)) continue;
      step.kind = kind;
      if (!readOperand(step.right)) return false;
      break;
    }
    // A quoted text alone compares nothing, so it is refused as a condition.
    if (step.kind == kTerm && step.left.isQuoted) return false;
    m_steps.push_back(std::move(step));
    return true;
  }

  bool readOperand(Operand& operand) {
    skipBlanks();
    operand.isQuoted = m_rest.starts_with('"');
    // Starts at 1 for a quoted text, behind the opening quote, and at 0 for a word.
    size_t at = operand.isQuoted;
    for (; at < m_rest.size() && (operand.isQuoted ? m_rest[at] != '"' : isInName(m_rest[at])); ++at) {
      // A backslash makes the next character plain text, so "a\"b" in quotes is read as a"b.
      // Outside quotes it can't take in a space or an operator.
      if (m_rest[at] == '\\' && at + 1 < m_rest.size() && (operand.isQuoted || isInName(m_rest[at + 1]))) ++at;
      operand.text += m_rest[at];
    }
    const bool isClosed = at < m_rest.size();
    // Drops the closing quote too; min keeps this within the text when that quote is missing.
    m_rest.remove_prefix(std::min(at + operand.isQuoted, m_rest.size()));
    if (operand.isQuoted) return isClosed;
    for (const char* keyword : {"", "and", "or", "not", "like", "contains"})
      if (sameNoCase(operand.text, keyword)) return false;
    return true;
  }

  std::string_view m_rest;
  std::vector<Step>& m_steps;
};

_qxExpression::_qxExpression(std::string_view text) {
  // Steps read before the error must go, or isReadable would accept half an expression.
  if (!Reader(text, m_steps).readAll()) m_steps.clear();
}

// ---- Evaluating ----

void _qxExpression::Operand::getValue(const ExpressionTermSource& source, StringBuffer& out) const {
  if (isQuoted) {
    out.append(text);
  } else {
    source.getTermValue(text.c_str(), out);
  }
}

bool _qxExpression::Step::isTrue(const ExpressionTermSource& source) const {
  StringBuffer a, b;
  left.getValue(source, a);
  if (kind == kTerm) {
    int32_t number = 0;
    void* const target[] = {&number};
    // "0" is false, "5" is true, and so is "yes", from which no number can be read.
    return !a.isEmpty() && (scanText(a.getString(), "%d", target, 1) != 1 || number != 0);
  }
  right.getValue(source, b);
  // A word without quotes is a field. Where that is missing, nothing contains it.
  if (kind == kContains) return b.isEmpty() ? right.isQuoted : findNoCase(a.view(), b.view()) != std::string_view::npos;
  // Without a wildcard in a quoted pattern, "like" goes on to the default case below and means
  // equality.
  if (kind == kLike && right.isQuoted && b.containsAnyOf("*?")) return a.matchesWildcard(b.getString(), false);
  // Numbers are compared as texts too, so "10" is less than "9".
  const int order = a.compareIgnoreCase(b.getString());
  switch (kind) {
    case kNotEqual:
      return order != 0;
    case kLess:
      return order < 0;
    case kLessOrEqual:
      return order <= 0;
    case kGreater:
      return order > 0;
    case kGreaterOrEqual:
      return order >= 0;
    default:
      return order == 0;
  }
}

bool _qxExpression::evaluate(const ExpressionTermSource& source) const {
  // For "a and not b" with a true and b false, the stack goes from [true] to [true, false], [true,
  // true] and [true]. The reader's order guarantees that each operator finds its operands there.
  std::vector<bool> values;
  for (const Step& step : m_steps) {
    if (step.kind == kNot) {
      values.back() = !values.back();
    } else if (step.kind == kAnd || step.kind == kOr) {
      const bool last = values.back();
      values.pop_back();
      values.back() = step.kind == kAnd ? values.back() && last : values.back() || last;
    } else {
      values.push_back(step.isTrue(source));
    }
  }
  return !values.empty() && values.back();
}

}  // namespace tolvane
