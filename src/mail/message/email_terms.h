// What a filter expression asks for the values of its terms, such as "subject" or "body".
#pragma once

namespace tolvane {

class StringBuffer;

class ExpressionTermSource {
 public:
  virtual ~ExpressionTermSource() = default;
  virtual void getTermValue(const char* /*name*/, StringBuffer& /*out*/) const {}  // appends; nothing when unknown
};

}  // namespace tolvane
