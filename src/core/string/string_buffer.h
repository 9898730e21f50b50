// The byte string of the whole module: names, header values, protocol lines, paths. The bytes are UTF-8 by convention
// and always followed by a NUL. Texts of up to 81 bytes lie inside the object. One thread at a time may use an object.
//
// A null text is accepted everywhere. "Appends" means that the text so far stays. A growing operation returns false
// when memory runs out, and leaves the text as it was.
#pragma once
#include <cstdint>
#include <cstring>
#include <string_view>

#include "core/bytes/kept.h"
#include "core/object/object.h"

namespace tolvane {

class DataBuffer;
class ExtPtrArraySb;
class LogBase;
class XString;
class _qxHashMap;

class StringBuffer : public NonRefCountedObj {
 public:
  StringBuffer() { m_inline[0] = 0; }
  explicit StringBuffer(const char* text) : StringBuffer() { append(text); }
  explicit StringBuffer(std::string_view text) : StringBuffer() { append(text); }
  StringBuffer(const StringBuffer&) = delete;
  StringBuffer& operator=(const StringBuffer&) = delete;
  ~StringBuffer() override;

  // New objects; null when memory runs out.
  static StringBuffer* newEmptySb();
  static StringBuffer* newSbFromStr(const char* text);
  static StringBuffer* newSbFromBytes(const void* bytes, size_t n);
  static void deleteSb(StringBuffer* sb);

  // Access and capacity.
  const char* getString() const { return m_data; }
  uint32_t getSize() const { return m_length; }
  std::string_view view() const { return {m_data, m_length}; }
  bool isEmpty() const { return m_length == 0; }
  uint32_t getAllocatedSize() override { return onHeap() ? m_capacity : 0; }
  bool isValidObject() const { return m_alive == kAlive; }
  char charAt(uint32_t i) const { return i < m_length ? m_data[i] : 0; }
  char lastChar() const { return m_length ? m_data[m_length - 1] : 0; }
  const char* pointerAt(uint32_t i) const { return i <= m_length ? m_data + i : nullptr; }
  char* pointerAt(uint32_t i) { return i <= m_length ? m_data + i : nullptr; }
  bool ensureCapacity(size_t more);  // room for so many further bytes
  // For encoders that write in place: room for n further bytes, or null; then the number that was written.
  char* getAppendPtr(size_t n) { return n < m_capacity - m_length || ensureCapacity(n) ? m_data + m_length : nullptr; }
  void addToSize(uint32_t n) { setLength(m_length + n); }
  void shrinkToFit();
  void setSecureFlag(bool secure);  // a secure text is wiped wherever its memory is let go
  bool isSecure() const { return m_secure; }

  // Memory that goes to the caller, who releases it with free(); null when there is none left.
  char* copyToNewBuffer(uint32_t* outLen = nullptr) const;
  char* detachBuffer(uint32_t* outLen = nullptr) { return detachBufferWithCapacity(outLen, nullptr); }
  char* detachBufferWithCapacity(uint32_t* outLen, uint32_t* outCapacity);
  // Takes the text over without copying; the source is empty afterwards.
  void takeSb(StringBuffer& other);
  bool takeDataBuffer(DataBuffer& db);

  // Setting and clearing.
  bool setString(const char* text) { return setString(text ? std::string_view(text) : std::string_view()); }
  bool setString(std::string_view text);  // may lie inside this text
  bool setStringSb(const StringBuffer& other) { return this == &other || setString(other.view()); }
  void clear();  // releases the memory
  void clearKeepCapacity();
  void secureClear();
  void shorten(uint32_t n);
  void truncateTo(uint32_t n) {
    if (n < m_length) shorten(m_length - n);
  }

  // Appending. A NUL is a character like any other, also at the end.
  bool append(const char* text) { return appendN(text, text ? std::strlen(text) : 0); }
  bool append(std::string_view text) { return appendN(text.data(), text.size()); }
  bool appendN(const void* bytes, size_t n) {
    if (!bytes || n == 0) return true;
    if (n >= m_capacity - m_length) return appendGrowing(bytes, n);
    std::memcpy(m_data + m_length, bytes, n);
    m_length += uint32_t(n);
    m_data[m_length] = 0;
    return true;
  }
  bool append2(const char* a, const char* b) { return append(a) && append(b); }
  bool append3(const char* a, const char* b, const char* c) { return append(a) && append(b) && append(c); }
  bool appendChar(char ch) {
    if (m_capacity - m_length < 2 && !ensureCapacity(1)) return false;
    m_data[m_length++] = ch;
    m_data[m_length] = 0;
    return true;
  }
  bool appendChar2(char ch1, char ch2);
  bool appendChar3(char ch1, char ch2, char ch3);
  bool appendCharN(char ch, uint32_t n);     // nothing above 12582912
  bool appendSb(const StringBuffer& other);  // false for this same object
  bool appendDataBuffer(const DataBuffer& db);
  bool appendCRLF() { return appendN("\r\n", 2); }
  bool appendInt(int32_t value) { return appendInt64(value); }
  bool appendUint32(uint32_t value) { return appendInt64(value); }
  bool appendInt64(int64_t value);
  bool appendUint64(uint64_t value);
  bool appendHex(uint32_t value, bool lowercase, int width);  // width 2, 4 or 8; otherwise no leading zeros
  void appendErrorText(uint32_t code);  // the system's text for an error code; trims the whole text

  // Numbers. 0 when there is none; decimals wrap.
  int32_t intValue() const;
  uint32_t uintValue() const;
  int64_t int64Value() const;
  static uint32_t parseHexUint(const char* text);

  // Comparison. Equality looks at the bytes up to the first NUL.
  int compareIgnoreCase(const char* text) const;
  bool equals(const char* text) const;  // null equals an empty text
  bool equalsSb(const StringBuffer& other) const;
  bool equalsIgnoreCase(const char* text) const;
  bool equalsIgnoreCaseSb(const StringBuffer& other) const;
  bool beginsWith(const char* text) const;  // these four: false for null, true for ""
  bool beginsWithIgnoreCase(const char* text) const;
  bool endsWith(const char* text) const;
  bool endsWithIgnoreCase(const char* text) const;
  bool matchesWildcard(const char* pattern, bool caseSensitive) const;

  // Search and tests.
  bool containsChar(char ch) const;
  bool containsSubstring(const char* text) const;  // "" occurs in every text
  bool containsSubstringNoCase(const char* text) const;
  bool containsAnyOf(const char* set) const;
  const char* findSubstring(const char* text) const;
  uint32_t countChar(char ch) const;
  void count8bit(uint32_t& outHigh, uint32_t& outMarked) const;
  bool is7bit(uint32_t n = 0) const;  // 0: all bytes
  bool isWhitespaceOnly() const;
  bool isBase64Text() const;
  bool isValidUtf8() const;

  // Cutting and removing.
  bool truncateAtFirstChar(char ch);
  uint32_t removeChar(char ch);
  void removeRange(uint32_t index, uint32_t n);
  uint32_t removeControlChars();
  void removeWhitespace();
  void forceAlnum();
  void stripDirectory();
  bool prepend(const char* text);
  bool insertSbAt(const StringBuffer& other, uint32_t index);

  // Replacing, from left to right; the results are counts where they are numbers.
  void replaceChar(char from, char to);
  uint32_t replaceAllOccurrences(const char* find, const char* repl);
  uint32_t replaceAllNoCase(const char* find, const char* repl);
  bool replaceFirstOccurrence(const char* find, const char* repl);
  bool replaceAfterLastSubstr(const char* find, const char* text);
  bool replaceBetween(const char* start, const char* end, const char* repl, bool dropMarkers);
  uint32_t replaceInSections(const char* start, const char* end, const char* find, const char* repl);

  // Case, white space and line ends. The numbers count bytes removed or line ends changed.
  void toLowerCase();
  void toUpperCase();
  uint32_t trimWhitespace();
  uint32_t trimTrailingWhitespace();
  uint32_t trimTrailingCRLFs();
  uint32_t collapseWhitespace();
  uint32_t toCRLF();
  uint32_t toLF();

  // Splitting into new objects that are added to the array, which should own them.
  bool split(ExtPtrArraySb& array, char delim, bool quoteAware, bool escapeAware) const;
  bool splitAndTrim(ExtPtrArraySb& array, char delim, bool quoteAware, bool escapeAware) const;

  // Parts of the text. All append to their output except splitAtEquals and getParamValue, which empty it first.
  void splitAtEquals(StringBuffer& nameOut, StringBuffer& valueOut, bool stripQuotes) const;
  bool splitAtChar(char ch, StringBuffer& beforeOut, StringBuffer& afterOut) const;
  bool splitAtLastSubstr(const char* text, bool cut, StringBuffer& afterOut);
  bool getBetween(const char* start, const char* end, StringBuffer& out) const;

  // Entities of HTML and XML.
  void decodeHtmlEntitiesUtf8();
  uint32_t decodeLtGtAmp();
  void escapeXmlChars();
  bool escapeMarkupFrom(uint32_t start);
  uint32_t escapeMarkupKeepEntities();
  void encodeHtmlEntitiesAnsi();  // from Windows-1252

  // JSON, URLs, hexadecimal, base64.
  bool jsonEscape();
  static bool jsonUnescape(const void* bytes, size_t n, StringBuffer& out);
  bool appendJsonPair(bool comma, const char* name, const char* value);
  bool percentEncodeUnreserved();
  bool percentEncodePath();
  bool percentEncodeUrl();
  bool percentEncodeLoose();
  bool formEncode();
  bool formEncodeNoEquals();
  bool appendHexData(const void* bytes, size_t n);
  static bool hexDecode(const char* text, size_t length, DataBuffer& db);
  bool hexDecodeTo(DataBuffer& db) const;
  bool appendBase64(const void* bytes, size_t n);
  void base64UrlToStd();
  void substituteVariables(const _qxHashMap& map, int mode);  // {$name}; mode 22: JSON, 4: URL, else as it is

  // Code pages and files.
  Kept convertEncoding(int fromCodePage, int toCodePage, LogBase& log);
  void convertAnsiTo(int toCodePage);
  void ansiToUtf8();
  bool loadFromFile(const XString& path, LogBase& log);
  static StringBuffer* loadFileToNewSb(const XString& path, LogBase& log);
  bool saveToFile(const char* path, LogBase& log) const;

 private:
  static constexpr uint8_t kAlive = 0xAA;
  static constexpr uint32_t kInlineCapacity = 82;  // text and NUL
  static constexpr uint32_t kIncrement = 202;
  static constexpr uint32_t kMaxIncrement = 500000;

  bool onHeap() const { return m_data != m_inline; }
  bool reallocate(uint64_t capacity);
  bool appendGrowing(const void* bytes, size_t n);
  void releaseBlock();  // wipes and frees; leaves the members as they are
  void becomeInline();  // empty, after the block went elsewhere
  void setLength(uint32_t n) {
    m_length = n;
    m_data[n] = 0;
  }
  bool splice(uint32_t index, uint32_t n, std::string_view repl);
  const char* findLastMatch(const char* find) const;
  bool percentEncode(const char* keep, bool plusForSpace);
  void decodeHtmlEntities(bool utf8);
  template <class Convert>
  Kept convertWith(Convert convert);
  template <class Replace>
  uint32_t rewrite(size_t start, const char* set, Replace replace);
  template <class Keep>
  uint32_t keepIf(Keep keep);
  template <class Find>
  uint32_t replaceEach(size_t n, std::string_view repl, Find find);

  uint8_t m_alive = kAlive;
  bool m_secure = false;
  char* m_data = m_inline;  // the inline array or a block from malloc
  uint32_t m_capacity = kInlineCapacity;
  uint32_t m_length = 0;
  uint32_t m_increment = kIncrement;  // spare bytes of the next block
  char m_inline[kInlineCapacity + 2];
};

}  // namespace tolvane
