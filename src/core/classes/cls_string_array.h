// The public class StringArray: a list of texts. Any thread may call it. Other classes make, fill and return them.
#pragma once
#include <deque>
#include <memory>
#include <string>
#include <string_view>

#include "core/call/cls_base.h"
#include "core/lists/string_seen.h"
#include "core/string/xstring.h"

namespace tolvane {

class ExtPtrArraySb;

/// A list of texts.
class ClsStringArray : public ClsBase {
 public:
  static ClsStringArray* createNew();  // null when memory runs out

  /// The number of texts.
  int32_t get_Count();
  /// The number of texts.
  int32_t get_Length() { return get_Count(); }
  /// Line ends inside the texts are CR LF, as at first, or LF.
  bool get_Crlf() const { return m_crlf; }
  void put_Crlf(bool crlf);  // line ends inside the texts: CR LF or LF
  /// Cuts off white space at both ends of each text.
  bool get_Trim() const { return m_trim; }
  void put_Trim(bool trim);
  /// From now on, a text that is there already is not added.
  bool get_Unique() const { return m_unique; }
  void put_Unique(bool unique) { m_unique = unique; }  // from now on, a text that is there already is not added

  /// Appends a text.
  bool Append(const XString& text) { return append(text.view()); }
  bool append(std::string_view text);
  /// Appends the texts that `Serialize` has packed.
  bool AppendSerialized(const XString& encoded);
  /// Removes all texts.
  bool Clear();
  /// Whether a text is there.
  bool Contains(const XString& text);
  /// The index of a text, from an index on; -1: none.
  int32_t Find(const XString& text, int32_t firstIndex);
  /// The index of the first text that fits a pattern, in which `*` stands for any characters; -1: none.
  int32_t FindFirstMatch(const XString& pattern, int32_t firstIndex);
  /// A text by its index.
  bool GetString(int32_t index, XString& out);
  /// The length of a text.
  int32_t GetStringLen(int32_t index);
  /// Adds a text before an index.
  bool InsertAt(int32_t index, const XString& text);
  /// The last text.
  bool LastString(XString& out);
  /// Appends the lines of a file.
  bool LoadFromFile(const XString& path);
  /// Appends the lines of a file in the given charset.
  bool LoadFromFile2(const XString& path, const XString& charset);
  /// Appends the lines of a text.
  bool LoadFromText(const XString& text);
  /// Takes the last text off.
  bool Pop(XString& out);
  /// Puts a text in front.
  bool Prepend(const XString& text);
  /// Removes all texts that are the same.
  bool Remove(const XString& text);
  /// Removes a text by its index.
  bool RemoveAt(int32_t index);
  /// Replaces a text by its index.
  bool ReplaceAt(int32_t index, const XString& text);
  /// Writes one text to a file.
  bool SaveNthToFile(int32_t index, const XString& path);
  /// Writes all texts to a file, one a line.
  bool SaveToFile(const XString& path);
  /// Writes all texts to a file in the given charset, one a line.
  bool SaveToFile2(const XString& path, const XString& charset);
  /// All texts, one a line.
  bool SaveToText(XString& out);
  /// All texts packed into one, for `AppendSerialized`.
  bool Serialize(XString& out);
  /// Sorts the texts.
  void Sort(bool ascending);
  /// Splits a text at each boundary and appends the parts.
  void SplitAndAppend(const XString& text, const XString& boundary);
  /// Removes the texts of another list.
  void Subtract(ClsStringArray* other);
  /// Appends the texts of another list.
  void Union(ClsStringArray* other);

  // For other classes: the same, without a log.
  bool appendUtf8(std::string_view text);
  bool appendUtf8N(const char* p, size_t n) { return appendUtf8({p, n}); }
  bool appendBytes(const void* p, size_t n) { return appendUtf8({static_cast<const char*>(p), n}); }
  bool appendSbArray(const ExtPtrArraySb& texts);
  void appendReady(const StringBuffer& text);            // as it is; from now on the settings change no text any more
  bool getStringUtf8(int32_t index, StringBuffer& out);  // replaces what out holds

  bool toXString(XString& out) override;
  int64_t heapBytes() const override { return m_heapBytes; }

 private:
  // All of these need the lock.
  bool has(int32_t index) const { return static_cast<size_t>(index) < m_texts.size() && index >= 0; }
  bool contains(std::string_view text);
  std::string_view normalized(std::string_view text, StringBuffer& room) const;  // lies in one of the two
  void normalizeAll();
  bool add(std::string_view text) { return insert(m_texts.size(), text); }
  bool insert(size_t index, std::string_view text);
  void replace(std::string& old, std::string_view text);
  void erase(size_t index);
  template <class Test>
  void eraseIf(Test isUnwanted);
  void countIn(std::string_view text);  // for each text that comes or goes
  void countOut(std::string_view text);
  int32_t find(std::string_view text, int32_t firstIndex) const;
  void addLines(std::string_view text);
  std::string joined() const;

  std::deque<std::string> copyTexts();  // takes the lock

  ClsStringArray() { m_classCode = 23; }
  std::deque<std::string> m_texts;
  std::unique_ptr<StringSeen> m_seen;  // made when the first question comes, then kept current
  std::atomic<bool> m_unique{false}, m_trim{false}, m_crlf{true};
  bool m_ready = false;  // texts are kept as they come
  std::atomic<int64_t> m_heapBytes{0};
};

}  // namespace tolvane
