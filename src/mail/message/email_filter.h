// Expressions that choose e-mails:
//
//   const _qxExpression filter("subject like \"*order*\" and not from contains \"robot\"");
//   if (!filter.isReadable()) return refuse(...);
//   if (filter.evaluate(*email)) take(email);
//
// A word is a term, which the e-mail gives a value: "body", or the name of a field. Other values stand in double
// quotes.
//
//   subject contains "a"   subject like "a*b"   = != <> < > <= >=   texts are compared, in any letter case
//   x-spam                 true unless it is missing, empty or 0
//   and && or || not ! ()  "and" and "or" count from left to right; "not" holds for the comparison behind it
//
// Parentheses may be missing at the end. What can't be read is true for no e-mail. An expression never changes, and any
// thread may evaluate it.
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
  bool isReadable() const { return !m_steps.empty(); }
  bool evaluate(const ExpressionTermSource& source) const;

 private:
  class Reader;
  enum Kind : uint8_t {
    kTerm,  // the first operand alone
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
  };
  struct Operand {
    bool isQuoted = false;
    std::string text{};

    void getValue(const ExpressionTermSource& source, StringBuffer& out) const;
  };
  struct Step {  // puts a value on a stack, or combines those that are there
    Kind kind;
    Operand left{}, right{};

    bool isTrue(const ExpressionTermSource& source) const;
  };

  std::vector<Step> m_steps;
};

}  // namespace tolvane
