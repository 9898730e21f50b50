// Expressions that choose e-mails:
//
//   _qxExpression filter("subject like \"*order*\" and not (from contains \"robot\")");
//   if (filter.evaluate(*email)) take(email);
//
// A word is a term, which the e-mail gives a value: "body", or the name of a field. Other values stand in double
// quotes.
//
//   subject contains "a"   subject like "a*b"   = != <> < > <= >=   texts are compared, in any letter case
//   x-spam                 true unless it is missing, empty or 0
//   and && or || not ! ()  "and" and "or" count from left to right; "not" holds for what follows it directly
//
// A keyword ends wherever its letters do: "orders" is "or" and "ders". There are no errors; nonsense is mostly false.
// An expression never changes, and any thread may evaluate it.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tolvane {

class StringBuffer;

class ExpressionTermSource {
 public:
  virtual ~ExpressionTermSource() = default;
  virtual void getTermValue(const char* /*name*/, StringBuffer& /*out*/) const {}  // appends; nothing when unknown
};

class _qxExpression {
 public:
  explicit _qxExpression(std::string_view text);
  bool evaluate(const ExpressionTermSource& source) const;

 private:
  enum Kind : uint8_t {
    kFalse,
    kTrue,
    kNot,
    kAnd,
    kOr,
    kLike,
    kContains,
    kEqual,
    kNotEqual,
    kLess,
    kLessOrEqual,
    kGreater,
    kGreaterOrEqual,
    kQuoted,
    kWord,
    kOpen,
    kClose
  };
  struct Token {
    Kind kind;
    std::string text;

    bool isBoolean() const { return kind <= kTrue; }
    bool isOperand() const { return kind == kQuoted || kind == kWord; }
    bool isComparison() const { return kind >= kLike && kind <= kGreaterOrEqual; }
    bool isJunction() const { return kind == kAnd || kind == kOr; }
    bool isTrue(const ExpressionTermSource& source) const;
    void getValueText(const ExpressionTermSource& source, StringBuffer& out) const;
  };

  static Token readToken(std::string_view& rest);
  static bool compare(const Token& left, Kind comparison, const Token& right, const ExpressionTermSource& source);
  static bool reduce(std::vector<Token>& stack, const ExpressionTermSource& source);

  std::vector<Token> m_tokens;
};

}  // namespace tolvane
