// A cursor that moves forward over a text of its own, for hand-written parsers. It belongs to one thread.
//
// What a capture finds is appended to out, and the cursor rests on the byte that ended the capture, or at the end of
// the text. The text ends at its first NUL. "NoCase" ignores the case of ASCII letters.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace tolvane {

class DataBuffer;
class StringBuffer;

class ParseEngine {
 public:
  ParseEngine() = default;
  explicit ParseEngine(const DataBuffer& data);
  ParseEngine(const ParseEngine&) = delete;
  ParseEngine& operator=(const ParseEngine&) = delete;
  virtual ~ParseEngine() = default;

  // Setting a text moves the cursor to its start; appending leaves the cursor where it is.
  bool setString(const char* text);  // may lie inside the engine's own text
  bool setFromSb(const StringBuffer& sb);
  bool appendText(const char* text);
  bool appendBytes(const void* bytes, uint32_t n);
  void removeCharFromPos(char c);  // every c from here on

  bool atEnd() const { return here() == 0; }
  char nextChar() { return here() ? m_text[m_pos++] : 0; }  // 0 at the end
  char here() const { return m_text[m_pos]; }
  const char* current() const { return m_text.c_str() + m_pos; }  // until the text changes
  uint32_t getPosition() const { return uint32_t(m_pos); }
  void setPosition(uint32_t pos) { m_pos = pos < m_text.size() ? pos : m_text.size(); }

  void skipToChar(char c);
  void skipChars(char a, char b, char c, char d);
  void skipSetChars(const char* set);
  bool skipToCharBefore(char target, char stop);  // false: stop comes first, and the cursor is on it
  bool seekPast(const char* text);                // false when the text is absent: no move
  bool seekPastNoCase(const char* text);
  bool seekToNoCase(const char* text);

  void captureToChar(char c, StringBuffer& out);
  void captureToNextOf2(const char* set, StringBuffer& out) { captureToAny({set, 2}, out); }
  void captureToNextOf4(const char* set, StringBuffer& out) { captureToAny({set, 4}, out); }
  void captureToNextOf5(const char* set, StringBuffer& out) { captureToAny({set, 5}, out); }
  void captureToNextOf7(const char* set, StringBuffer& out) { captureToAny({set, 7}, out); }
  uint32_t captureToNextChar(const char* set, StringBuffer& out);  // how many bytes; none for an empty set
  void captureToNextUnescapedChar(const char* set, StringBuffer& out);
  void captureToCharSkippingEscapes(char c, StringBuffer& out);
  // Not inside double or single quotes, unless c is nowhere else.
  void captureToUnquotedChar(char c, StringBuffer& out) { captureUnquoted(c, false, out); }
  void captureToUnquotedCharJis(char c, StringBuffer& out) { captureUnquoted(c, true, out); }  // for ISO-2022-JP
  bool captureThroughNoCase(const char* text, StringBuffer& out);                              // false when absent
  // Through the bracket that closes the given depth; false when the text ends before.
  bool captureBalanced(char open, char close, int depth, StringBuffer& out);
  bool captureDecimal(int32_t& value);  // digits only; false when there is none

 private:
  void captureToAny(std::string_view set, StringBuffer& out);
  void captureUnquoted(char c, bool jis, StringBuffer& out);
  void captureUpTo(size_t end, StringBuffer& out);

  std::string m_text;
  size_t m_pos = 0;
};

}  // namespace tolvane
