#include "mail/message/email_filter.h"

#include <algorithm>

#include "core/string/format.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"

namespace tolvane {

// ---- Reading ----

_qxExpression::_qxExpression(std::string_view text) {
  // Parentheses that are missing are put where they do least: in front or at the end.
  const auto numOpen = std::count(text.begin(), text.end(), '('), numClose = std::count(text.begin(), text.end(), ')');
  std::string balanced(size_t(std::max<ptrdiff_t>(numClose - numOpen, 0)), '(');
  balanced += text;
  balanced.append(size_t(std::max<ptrdiff_t>(numOpen - numClose, 0)), ')');
  std::string_view rest = balanced;
  while (!(rest = trimmedView(rest)).empty()) m_tokens.push_back(readToken(rest));
}

_qxExpression::Token _qxExpression::readToken(std::string_view& rest) {
  static constexpr struct {
    std::string_view sign;
    Kind kind;
  } kSigns[] = {{"(", kOpen},
                {")", kClose},
                {"like", kLike},
                {"contains", kContains},
                {"not", kNot},
                {"or", kOr},
                {"||", kOr},
                {"and", kAnd},
                {"&&", kAnd},
                {"<=", kLessOrEqual},
                {">=", kGreaterOrEqual},
                {"!=", kNotEqual},
                {"!", kNot},
                {"<>", kNotEqual},
                {"=", kEqual},
                {">", kGreater},
                {"<", kLess}};
  for (const auto& [sign, kind] : kSigns) {
    if (!beginsNoCase(rest, sign)) continue;
    rest.remove_prefix(sign.size());
    return {kind, {}};
  }
  const bool isQuoted = rest.front() == '"';
  const auto isEnd = [isQuoted](char c) { return isQuoted ? c == '"' : isTextSpace(c) || c == '(' || c == ')'; };
  Token token{isQuoted ? kQuoted : kWord, {}};
  size_t at = isQuoted;
  for (; at < rest.size() && !isEnd(rest[at]); ++at) {
    const bool isEscape = rest[at] == '\\' && at + 1 < rest.size() && (isQuoted || !isEnd(rest[at + 1]));
    if (isEscape) ++at;
    token.text += rest[at];
  }
  rest.remove_prefix(std::min(at + isQuoted, rest.size()));
  return token;
}

// ---- Evaluating ----

void _qxExpression::Token::getValueText(const ExpressionTermSource& source, StringBuffer& out) const {
  if (kind == kWord) {
    source.getTermValue(text.c_str(), out);
  } else {
    out.append(text);
  }
}

bool _qxExpression::Token::isTrue(const ExpressionTermSource& source) const {
  if (kind != kWord) return kind == kTrue;
  StringBuffer value;
  getValueText(source, value);
  int32_t number = 0;
  void* const target[] = {&number};
  return !value.isEmpty() && (scanText(value.getString(), "%d", target, 1) != 1 || number != 0);
}

bool _qxExpression::compare(const Token& left, Kind comparison, const Token& right,
                            const ExpressionTermSource& source) {
  StringBuffer a, b;
  left.getValueText(source, a);
  right.getValueText(source, b);
  if (comparison == kContains) return findNoCase(a.view(), b.view()) != std::string_view::npos || b.isEmpty();
  if (comparison == kLike && right.kind == kQuoted && b.containsAnyOf("*?")) {
    return a.matchesWildcard(b.getString(), false);
  }
  const int order = a.compareIgnoreCase(b.getString());
  switch (comparison) {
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

// Replaces what ends the stack by its value; false when it has none yet.
bool _qxExpression::reduce(std::vector<Token>& stack, const ExpressionTermSource& source) {
  const size_t size = stack.size();
  const auto replaceLast = [&stack](size_t count, bool value) {
    stack.resize(stack.size() - count);
    stack.push_back({value ? kTrue : kFalse, {}});
    return true;
  };
  if (size >= 3) {
    const Token &a = stack[size - 3], &b = stack[size - 2], &c = stack[size - 1];
    if (a.kind == kOpen && (b.isOperand() || b.isBoolean()) && c.kind == kClose) {
      stack.pop_back();
      stack.erase(stack.end() - 2);
      return true;
    }
    if (a.isBoolean() && b.isJunction() && c.isBoolean()) {
      const bool x = a.kind == kTrue, y = c.kind == kTrue;
      return replaceLast(3, b.kind == kAnd ? x && y : x || y);
    }
    if (a.isOperand() && b.isComparison() && c.isOperand()) return replaceLast(3, compare(a, b.kind, c, source));
  }
  if (size < 2) return false;
  const Token &a = stack[size - 2], &b = stack[size - 1];
  if (a.kind == kNot && (b.isOperand() || b.isBoolean())) return replaceLast(2, !b.isTrue(source));
  if (a.kind == kClose && b.kind == kOpen) stack.resize(size - 2);
  return false;
}

bool _qxExpression::evaluate(const ExpressionTermSource& source) const {
  std::vector<Token> stack;
  for (const Token& token : m_tokens) {
    stack.push_back(token);
    while (reduce(stack, source)) {
    }
  }
  return !stack.empty() && stack.front().isTrue(source);
}

}  // namespace tolvane
