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

/// A text that grows and changes in place, for large ones and for many small steps.
class ClsStringBuilder : public ClsBase {
 public:
  static ClsStringBuilder* createNew();  // null when memory runs out

  /// The number that the text begins with. Setting it replaces the text.
  int64_t get_IntValue();
  void put_IntValue(int64_t value);
  /// Whether the text could be base64.
  bool get_IsBase64();
  /// The length of the text.
  int32_t get_Length();

  // Adding and replacing.
  /// Appends a text.
  bool Append(const XString& value);
  bool appendUtf8(std::string_view value);
  /// Appends bytes of a `BinData` that are text in the given charset.
  bool AppendBd(ClsBinData* bytes, const XString& charset, int32_t offset, int32_t numBytes);
  /// Appends bytes as encoded text, such as `base64`.
  bool AppendEncoded(const DataBuffer& bytes, const XString& encoding);
  /// Appends a number.
  bool AppendInt(int64_t value);
  /// Appends a number.
  bool AppendInt64(int64_t value);
  /// Appends a text and a line end, CR LF or LF.
  bool AppendLine(const XString& value, bool crlf);
  /// Appends the text of another one.
  bool AppendSb(ClsStringBuilder* other);
  /// Puts a text in front.
  bool Prepend(const XString& value);
  /// Replaces the text.
  bool SetString(const XString& value) { return setUtf8(value.view()); }
  bool setUtf8(std::string_view value);
  /// Empties the text.
  void Clear();
  /// Wipes and empties the text.
  void SecureClear();

  // Reading and testing.
  /// The text.
  bool GetAsString(XString& out);
  template <class Use>
  void withText(Use use) {  // under the lock, for a short look without a copy
    const CritSecExitor lock(this);
    use(static_cast<const XString&>(wholeText()));
  }
  /// Whether the text contains another one.
  bool Contains(const XString& part, bool caseSensitive);
  /// Whether the text contains a whole word.
  bool ContainsWord(const XString& word, bool caseSensitive);
  /// Whether the text is the same.
  bool ContentsEqual(const XString& text, bool caseSensitive);
  /// Whether another one has the same text.
  bool ContentsEqualSb(ClsStringBuilder* other, bool caseSensitive);
  /// Whether the text starts with another one.
  bool StartsWith(const XString& part, bool caseSensitive);
  /// Whether the text ends with another one.
  bool EndsWith(const XString& part, bool caseSensitive);
  /// The text between two marks.
  bool GetBetween(const XString& beginMark, const XString& endMark, XString& out);
  /// The text between two marks, sought behind a third one.
  bool GetAfterBetween(const XString& searchAfter, const XString& beginMark, const XString& endMark, XString& out);
  /// A field by its index, such as a column of a line. Delimiters between double quotes, or behind a backslash, don't
  /// count if you say so.
  bool GetNth(int32_t index, const XString& delimiter, bool exceptDoubleQuoted, bool exceptEscaped, XString& out);
  /// The last lines.
  bool LastNLines(int32_t numLines, bool crlf, XString& out);

  // Cutting and replacing. Without the marker, the first two give the whole text.
  /// What follows the last marker, or the whole text when there is none. `remove` cuts it off, with the marker.
  bool GetAfterFinal(const XString& marker, bool remove, XString& out);
  /// What stands before the first marker, or the whole text when there is none. `remove` cuts it off, with the marker.
  bool GetBefore(const XString& marker, bool remove, XString& out);
  /// Cuts off the last marker and what follows it.
  bool RemoveAfterFinal(const XString& marker);
  /// Cuts off the first marker and what stands before it.
  bool RemoveBefore(const XString& marker);
  /// Replaces all occurrences of a text and gives their number.
  int32_t Replace(const XString& value, const XString& replacement);
  /// Replaces all occurrences of a text by a number, and gives how many there were.
  int32_t ReplaceI(const XString& value, int64_t replacement);
  /// Replaces all occurrences of a whole word and gives their number.
  int32_t ReplaceWord(const XString& word, const XString& replacement);
  /// Replaces the first occurrence of a text.
  bool ReplaceFirst(const XString& value, const XString& replacement);
  /// Replaces what follows the last marker.
  bool ReplaceAfterFinal(const XString& marker, const XString& replacement);
  /// Replaces what stands between two marks, with or without them.
  bool ReplaceAllBetween(const XString& beginMark, const XString& endMark, const XString& replacement,
                         bool replaceMarks);
  /// Replaces a text wherever it stands between two marks, and gives the number of places with such marks.
  int32_t ReplaceBetween(const XString& beginMark, const XString& endMark, const XString& value,
                         const XString& replacement);
  /// Replaces a field by its index: see `GetNth`.
  bool SetNth(int32_t index, const XString& value, const XString& delimiter, bool exceptDoubleQuoted,
              bool exceptEscaped);

  // The form of the text.
  /// Decodes HTML entities such as `&amp;`.
  bool EntityDecode();
  /// Makes all line ends CR LF.
  bool ToCRLF();
  /// Makes all line ends LF.
  bool ToLF();
  /// Makes all letters small.
  bool ToLowercase();
  /// Makes all letters capitals.
  bool ToUppercase();
  /// Cuts off white space at both ends.
  bool Trim();
  /// Makes one space of all white space between words.
  bool TrimInsideSpaces();

  // Encodings. What fails leaves the text as it was.
  /// The encoded text, such as `base64` or `url`. The text stays.
  bool GetEncoded(const XString& encoding, const XString& charset, XString& out);
  /// The bytes that the text encodes, such as in `base64`.
  bool GetDecoded(const XString& encoding, DataBuffer& out);
  /// Encodes the text, such as `base64` or `url`.
  bool Encode(const XString& encoding, const XString& charset);
  /// Decodes the text, such as `base64`, into one in the given charset.
  bool Decode(const XString& encoding, const XString& charset);
  /// Encodes the text as Punycode, as in names of hosts.
  bool PunyEncode();
  /// Decodes Punycode, as in names of hosts.
  bool PunyDecode();

  // Files.
  /// Reads a file in the given charset.
  bool LoadFile(const XString& path, const XString& charset);
  /// Writes the text to a file in the given charset, with a byte-order mark if you like.
  bool WriteFile(const XString& path, const XString& charset, bool emitBom);
  /// The same as `WriteFile`, but leaves a file alone that has this text already.
  bool WriteFileIfModified(const XString& path, const XString& charset, bool emitBom);

  bool toXString(XString& out) override { return GetAsString(out); }
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  template <class Change>
  auto change(Change change);  // under the lock
  template <class Add>
  bool add(Add add);  // the same for what leaves the text so far as it is
  bool edit(void (XString::*operation)());
  void noteSize();
  std::string_view rest() const { return m_text.view().substr(m_cutBytes); }
  void cutFront(size_t numBytes);
  XString& wholeText();  // without what is cut off

  XString m_text;
  // Scripts take a long text apart from its front, line by line. What they cut off stays where it is until it is longer
  // than the rest, or until a call needs the rest as a text of its own.
  uint32_t m_cutBytes = 0;
  std::atomic<int64_t> m_heapBytes{0};
  // Scripts ask for the length of a growing text again and again: so much of it is counted already.
  uint32_t m_countedBytes = 0, m_countedUnits = 0;
};

}  // namespace tolvane
