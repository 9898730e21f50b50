// Uuencoded files: a "begin" line with mode and name, lines of up to 45 bytes, and an "end" line. Texts may be NULL.
#pragma once
#include "core/string/string_buffer.h"

namespace tolvane {

class DataBuffer;

class Uu {
 public:
  // Appends; nothing for no data. An empty mode or name becomes "644" or "file.dat".
  static void uuencode(const DataBuffer& data, const char* mode, const char* fileName, StringBuffer& out);

  // Appends the first file of the text, and says what its header says. False without a usable header.
  static bool uudecode(const char* text, DataBuffer& out, StringBuffer& mode, StringBuffer& fileName);

  // For mail bodies, which may lack the header. The name is then in getFileName().
  bool uudecodeKeepName(const char* text, bool headerExpected, DataBuffer& out);
  bool uudecodeSb(const StringBuffer& text, DataBuffer& out) { return uudecodeKeepName(text.getString(), true, out); }
  const StringBuffer& getFileName() const { return m_fileName; }

 private:
  StringBuffer m_fileName;
};

}  // namespace tolvane
