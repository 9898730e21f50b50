// The string of the public interface. One value is held in up to three forms: ANSI bytes, UTF-8 and a wide form (UTF-16
// or UTF-32). A form is made when something reads it; a change keeps the form it was made in and drops the others.
//
// Reading is const but may make a form, so that even two readers of one object must take turns. Null texts count as
// empty ones. A byte-order mark is skipped where bytes come in (take…, …Db, …Charset). In a text it is a letter.
#pragma once
#include <cstdint>

#include "core/bytes/data_buffer.h"
#include "core/bytes/kept.h"
#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class LogBase;
class _qxCharset;

class XString : public TolvaneObject {
 public:
  XString() = default;
  explicit XString(const char* utf8);
  XString(const XString&) = delete;
  XString& operator=(const XString&) = delete;
  ~XString() override;
  bool copyFromX(const XString& other);
  void setSecureX(bool secure);  // wipe mode: what the string held is wiped when it is cleared or destroyed
  bool isSecureX() const { return m_wipe; }

  // Reading.
  const char* getUtf8() const { return getUtf8Sb().getString(); }
  const StringBuffer& getUtf8Sb() const {
    if (!m_utf8Valid) makeUtf8();
    return m_utf8;
  }
  StringBuffer& getUtf8Sb_rw();  // to change the text
  std::string_view view() const { return getUtf8Sb().view(); }
  const char* getAnsi() const { return getAnsiSb().getString(); }
  const StringBuffer& getAnsiSb() const {
    if (!m_ansiValid) makeAnsi();
    return m_ansi;
  }
  const StringBuffer& getAnsiOrUtf8Sb() const { return m_ansiValid ? m_ansi : getUtf8Sb(); }
  const uint16_t* getUtf16() const;
  const DataBuffer& getUtf16Db() const;  // ends with one 0 unit
  bool getUtf16Native(bool withTerminator, DataBuffer& out) const;
  bool getUtf16Le(bool withTerminator, DataBuffer& out) const { return getUtf16Native(withTerminator, out); }
  bool getUtf16Be(bool withTerminator, DataBuffer& out) const;
  uint32_t getSizeUtf8() const { return getUtf8Sb().getSize(); }
  uint32_t getSizeUtf16() const;  // in bytes
  bool isEmpty() const;
  bool is7bit() const;
  int32_t intValue() const { return getUtf8Sb().intValue(); }

  // Setting.
  bool setFromUtf8(const char* text);
  bool setFromUtf8N(const char* p, size_t n);
  bool setFromSbUtf8(const StringBuffer& sb);
  bool setFromAnsi(const char* text);
  bool setFromUtf16N(const uint16_t* p, size_t n);
  Kept setFromDb_cp(int codePage, DataBuffer& bytes, LogBase* log);
  Kept setFromDbCharset(const char* charset, DataBuffer& bytes, LogBase* log);
  // These take the memory of their argument, which is empty afterwards.
  bool takeUtf8Db(DataBuffer& bytes);
  bool takeAnsiDb(DataBuffer& bytes);
  bool takeUtf8Sb(StringBuffer& sb);
  Kept takeDbWithCharset(DataBuffer& bytes, const char* charset);  // an empty buffer leaves the old text

  // Appending.
  bool appendUtf8(const char* text);
  bool appendUtf8N(const char* p, size_t n);
  bool appendSbUtf8(const StringBuffer& sb);
  bool prependUtf8(const char* text);
  bool appendInt(int32_t value) { return appendInt64(value); }
  bool appendInt64(int64_t value);
  bool appendUsAscii(const char* text);
  bool appendHex(const uint8_t* p, size_t n);
  bool appendHexData(const uint8_t* p, size_t n) { return appendHex(p, n); }
  bool appendAnsi(const char* text);
  bool appendAnsiN(const char* p, size_t n);
  Kept appendFromCharsetN(const char* p, size_t n, const char* charset);
  Kept appendFromCharsetDb(const DataBuffer& bytes, const char* charset);
  bool appendUtf16N(const uint16_t* p, size_t n);
  bool appendUtf16LeN(const uint16_t* p, size_t n) { return appendUtf16N(p, n); }
  bool appendX(const XString& other);  // of itself: doubles the text

  // Converting out. All append to out, except moveToCharsetBytes.
  Kept getConverted_cp(int codePage, DataBuffer& out) const;
  Kept getConvertedWithPreamble_cp(int codePage, DataBuffer& out) const;
  Kept getConverted(const char* charset, DataBuffer& out) const;  // UTF-8 for an unknown name
  Kept getConvertedCs(const _qxCharset& charset, DataBuffer& out) const;
  Kept getConvertedWithPreambleCs(const _qxCharset& charset, DataBuffer& out) const;
  Kept getConvertedMaybePreamble(const char* charset, bool bom, DataBuffer& out) const;  // false for an unknown name
  static int codePageOfCharsetX(const XString& charsetName);
  Kept moveToCharsetBytes(const char* charset, DataBuffer& out);

  // Clearing.
  void weakClear();  // keeps the memory and wipes nothing
  void clear();
  void secureClear();
  void clearOrWipe();

  // Files.
  bool loadTextFile(const char* path, const char* charset, LogBase* log);
  bool saveToFile(const char* path, const char* charset, bool withBom) const;
  bool saveToFileIfChanged(const char* path, const char* charset, bool withBom) const;
  bool saveToFileX(const XString& path, const XString& charset, LogBase* log) const;

  // Comparing and searching. Without case, characters are equal when their small letters are.
  bool equalsUtf8(const char* text) const;
  bool equalsX(const XString& other) const;
  bool equalsIgnoreCaseUtf8(const char* text) const;
  bool equalsIgnoreCaseAscii(const char* text) const;
  bool equalsIgnoreCaseX(const XString& other) const;
  bool beginsWithUtf8(const char* text, bool noCase) const;  // null: false
  bool endsWithUtf8(const char* text, bool noCase) const;    // null: false
  bool endsWithStr(const char* text) const;                  // null: true
  bool containsSubstringUtf8(const char* text) const;
  bool containsSubstringNoCaseUtf8(const char* text) const;
  bool containsWholeWordCp(const XString& word, bool caseSensitive, int codePage) const;
  bool matchesUtf8(const char* pattern, bool caseSensitive) const;  // "*" stands for any run

  // Editing.
  uint32_t replaceAllOccurancesUtf8(const char* find, const char* repl);
  bool replaceFirstOccuranceUtf8(const char* find, const char* repl);
  bool replaceAfterLastSubstrUtf8(const char* marker, const char* text);
  bool replaceBetweenUtf8(const char* start, const char* end, const char* repl, bool dropMarkers);
  uint32_t replaceInSectionsUtf8(const char* start, const char* end, const char* find, const char* repl);
  uint32_t replaceWholeWordCp(const XString& word, const XString& repl, int codePage);
  void replaceChar(char from, char to);
  void removeCharOccurances(char c);
  bool chopAtLastChar(char c);
  void shortenNumChars(uint32_t n);  // in UTF-16 units
  void toLowerCase();
  void toUpperCase();
  void toCRLF();
  void toLF();
  void trim2();
  void collapseWhitespace();
  void entityDecode();
  bool extractBetween(const char* a, const char* b, const char* c, XString& out) const;

 private:
  static constexpr uint32_t kAlive = 0xC8E20FF6;

  void makeUtf8() const;
  void makeAnsi() const;
  void makeWide(bool utf16) const;
  void keepUtf8() const;  // makes this form the only one
  void keepAnsi() const;
  void keepWide() const;
  void resetForms() const;
  bool setUtf8(std::string_view text);
  bool appendUnits(bool utf16, const void* units, size_t bytes);
  StringBuffer& asciiTarget();
  template <class Change>
  void changeCase(Change change, char firstLetter, uint8_t firstLatin);

  volatile uint32_t m_tag = kAlive;
  // The forms and what is current among them: changed by readers too.
  mutable bool m_wideValid = false;
  mutable bool m_ansiValid = true;
  mutable bool m_utf8Valid = true;
  mutable bool m_wideIsUtf16 = true;
  bool m_wipe = false;
  mutable DataBuffer m_wide;  // units in host order and one 0 unit
  mutable StringBuffer m_ansi;
  mutable StringBuffer m_utf8;
};

// A string in wipe mode, for passwords and keys.
class XBurnAfterUsing : public XString {
 public:
  XBurnAfterUsing() { setSecureX(true); }
};

}  // namespace tolvane
