// Charset names and their code pages. Names are matched without regard to case, "_" reads as "-", and quotes are
// ignored. Code pages 1 to 99 (but 37) are no charsets: they stand for encodings such as "base64" and "hex".
#pragma once
#include <cstdint>

#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

// 0 for an unknown name. These two bring the text they are given into its normal form.
int32_t charsetNameToCodePage(StringBuffer& name);
bool isKnownCharset(StringBuffer& name);

// The same on a copy, which leaves the caller's text alone.
// The code page in which a text is read that names another one: many writers use letters that only its larger sister has.
uint32_t readingCodePage(uint32_t codePage);
int32_t codePageFromName(const char* name);
bool isKnownCharsetName(const char* name);

// Replaces `out` by the preferred name; false and empty when the code page has none.
bool codePageToName(int32_t codePage, StringBuffer& out);

// A charset as somebody named it: name, code page, and whether a byte-order mark is wanted. Use a new one for each
// name: a choice about the mark stays until another prefix replaces it.
class _qxCharset : public TolvaneObject {
 public:
  enum BomChoice : int32_t { bomUnspecified = 0, bomWanted = 1, bomRefused = 2 };

  bool setByName(const char* name);  // "bom-utf-8" and "no-bom-utf-8" choose; false for an unknown name
  void setByCodePage(int32_t codePage);
  void clear();
  void copyFrom(const _qxCharset& other);

  int32_t getCodePage() const { return m_codePage; }
  const char* getName() const { return m_name.getString(); }
  int32_t getBomChoice() const { return m_bomChoice; }

 private:
  StringBuffer m_name;
  int32_t m_codePage = 0;
  int32_t m_bomChoice = bomUnspecified;
};

}  // namespace tolvane
