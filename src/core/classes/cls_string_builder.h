// The public class StringBuilder: a text that scripts build up, search and change. Any thread may call it.
//
// A method of another class that is given a builder touches the text in short steps only: it copies the text out
// (GetAsString), works on its copy, and puts the result in (Append, SetString). So a script can use the builder
// meanwhile, and no two objects are locked at once.
#pragma once
#include <atomic>

#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsBinData;

class ClsStringBuilder : public ClsBase {
 public:
  static ClsStringBuilder* createNew();  // null when memory runs out

  int32_t get_IntValue();
  void put_IntValue(int32_t value);
  bool get_IsBase64();
  int32_t get_Length();  // in UTF-16 units, as a script counts

  // Adding and replacing.
  bool Append(const XString& value);
  bool appendUtf8(std::string_view value);
  bool AppendBd(ClsBinData* bytes, const XString& charset, int32_t offset, int32_t numBytes);
  bool AppendEncoded(const DataBuffer& bytes, const XString& encoding);
  bool AppendInt(int32_t value);
  bool AppendInt64(int64_t value);
  bool AppendLine(const XString& value, bool crlf);
  bool AppendSb(ClsStringBuilder* other);  // of itself: doubles the text
  bool Prepend(const XString& value);
  bool SetString(const XString& value);
  void Clear();
  void SecureClear();

  // Reading and testing.
  bool GetAsString(XString& out);
  template <class Use>
  void withText(Use use) {  // under the lock, for a short look without a copy
    const CritSecExitor lock(this);
    use(static_cast<const XString&>(m_text));
  }
  bool Contains(const XString& part, bool caseSensitive);
  bool ContainsWord(const XString& word, bool caseSensitive);
  bool ContentsEqual(const XString& text, bool caseSensitive);
  bool ContentsEqualSb(ClsStringBuilder* other, bool caseSensitive);
  bool StartsWith(const XString& part, bool caseSensitive);
  bool EndsWith(const XString& part, bool caseSensitive);
  bool GetBetween(const XString& beginMark, const XString& endMark, XString& out);
  bool GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark, XString& out);
  // The field with that index. Between double quotes or after a backslash a delimiter does not count when the flags say
  // so.
  bool GetNth(int32_t index, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped, XString& out);
  bool LastNLines(int32_t numLines, bool crlf, XString& out);

  // Cutting and replacing. Without the marker, the first two give the whole text.
  bool GetAfterFinal(const XString& marker, bool remove, XString& out);
  bool GetBefore(const XString& marker, bool remove, XString& out);
  bool RemoveAfterFinal(const XString& marker);
  bool RemoveBefore(const XString& marker);
  int32_t Replace(const XString& value, const XString& replacement);
  int32_t ReplaceI(const XString& value, int32_t replacement);
  int32_t ReplaceWord(const XString& word, const XString& replacement);
  bool ReplaceFirst(const XString& value, const XString& replacement);
  bool ReplaceAfterFinal(const XString& marker, const XString& replacement);
  bool ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                         bool replaceMarks);
  int32_t ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                         const XString& replacement);
  bool SetNth(int32_t index, const XString& value, const XString& delimiter, bool exceptDoubleQuoted,
              bool exceptEscaped);

  // The form of the text.
  bool EntityDecode();
  bool ToCRLF();
  bool ToLF();
  bool ToLowercase();
  bool ToUppercase();
  bool Trim();
  bool TrimInsideSpaces();

  // Encodings. What fails leaves the text as it was.
  bool GetEncoded(const XString& encoding, const XString& charset, XString& out);
  bool GetDecoded(const XString& encoding, DataBuffer& out);
  bool Encode(const XString& encoding, const XString& charset);
  bool Decode(const XString& encoding, const XString& charset);
  bool PunyEncode();
  bool PunyDecode();

  // Files.
  bool LoadFile(const XString& path, const XString& charset);
  bool WriteFile(const XString& path, const XString& charset, bool emitBom);
  bool WriteFileIfModified(const XString& path, const XString& charset, bool emitBom);

  bool toXString(XString& out) override { return GetAsString(out); }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  template <class Change>
  auto change(Change change);  // under the lock
  bool edit(void (XString::*operation)());

  XString m_text;
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
