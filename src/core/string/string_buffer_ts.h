// A text that several threads write to: each operation holds the text's own lock.
#pragma once
#include "core/object/locks.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class _tsStringBuffer : public TolvaneCritSec, public TolvaneObject {
 public:
  ~_tsStringBuffer() override;

  bool append(const char* text);
  bool appendN(const void* bytes, size_t n);
  bool appendInt(int32_t value);
  bool appendUint32(uint32_t value);
  bool appendSb(const StringBuffer& other);
  bool appendToSb(StringBuffer& target);
  void clear();
  uint32_t getSize();
  bool setString(const char* text);
  bool setStringSb(const StringBuffer& other);
  void shorten(uint32_t n);
  uint32_t trimWhitespace();
  bool endsWith(const char* text);
  bool equals(const char* text);

 private:
  StringBuffer m_text;
};

}  // namespace tolvane
