// A session log that several threads write to: each operation holds its own lock. Of a long one only the end stays.
#pragma once
#include "core/object/locks.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class _tsStringBuffer : public TolvaneCritSec, public TolvaneObject {
 public:
  ~_tsStringBuffer() override;

  void appendSb(const StringBuffer& other);
  bool appendToSb(StringBuffer& target);
  void clear();

 private:
  StringBuffer m_text;
};

}  // namespace tolvane
