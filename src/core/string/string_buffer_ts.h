// A text that several threads write to: each operation holds the text's own lock.
#pragma once
#include "core/object/locks.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class _tsStringBuffer : public TolvaneCritSec, public TolvaneObject {
 public:
  ~_tsStringBuffer() override;

  bool appendSb(const StringBuffer& other);
  bool appendToSb(StringBuffer& target);
  void clear();

 private:
  StringBuffer m_text;
};

}  // namespace tolvane
