// The charset that XML bytes claim to be in. Any thread.
#pragma once
#include <cstdint>
#include <string_view>
#include <unordered_map>

namespace tolvane {

class DataBuffer;
class LogBase;

// Of the first thing near the beginning that looks like an XML declaration; 0 when that names no known charset.
uint32_t declaredXmlCodePage(std::string_view xml);

// XML in the charset that it declares. False when other programs could not read all of it: the charset lacks a letter,
// or has it only as an addition of Windows to ISO 8859, GB 2312 or Shift_JIS. Such letters take references. Replaces
// what out holds.
bool encodeXml(std::string_view utf8, const char* charset, bool withMark, DataBuffer& out, LogBase& log);

// Tells which letters those are. For one thread, while the name of the charset lives.
class XmlLetters {
 public:
  explicit XmlLetters(const char* charset) : m_charset(charset) {}
  // The bytes up to the first letter that takes a reference.
  size_t plainSize(std::string_view utf8);

 private:
  const char* m_charset;
  std::unordered_map<uint32_t, bool> m_isPlain;
};

}  // namespace tolvane
