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

class ClsStringArray : public ClsBase {
 public:
  static ClsStringArray* createNew();  // null when memory runs out

  int32_t get_Count();
  int32_t get_Length() { return get_Count(); }
  bool get_Crlf() const { return m_crlf; }
  void put_Crlf(bool crlf);  // line ends inside the texts: CR LF or LF
  bool get_Trim() const { return m_trim; }
  void put_Trim(bool trim);
  bool get_Unique() const { return m_unique; }
  void put_Unique(bool unique) { m_unique = unique; }  // from now on, a text that is there already is not added

  bool Append(const XString& text);
  bool AppendSerialized(const XString& encoded);
  bool Clear();
  bool Contains(const XString& text);
  int32_t Find(const XString& text, int32_t firstIndex);  // -1 when absent
  int32_t FindFirstMatch(const XString& pattern, int32_t firstIndex);
  bool GetString(int32_t index, XString& out);
  int32_t GetStringLen(int32_t index);
  bool InsertAt(int32_t index, const XString& text);  // the index is clamped
  bool LastString(XString& out);
  bool LoadFromFile(const XString& path);
  bool LoadFromFile2(const XString& path, const XString& charset);
  bool LoadFromText(const XString& text);  // appends its lines
  bool Pop(XString& out);
  bool Prepend(const XString& text);
  bool Remove(const XString& text);
  bool RemoveAt(int32_t index);
  bool ReplaceAt(int32_t index, const XString& text);
  bool SaveNthToFile(int32_t index, const XString& path);
  bool SaveToFile(const XString& path);
  bool SaveToFile2(const XString& path, const XString& charset);
  bool SaveToText(XString& out);
  bool Serialize(XString& out);  // for AppendSerialized
  void Sort(bool ascending);
  void SplitAndAppend(const XString& text, const XString& boundary);
  void Subtract(ClsStringArray* other);
  void Union(ClsStringArray* other);

  // For other classes: the same, without a log.
  bool appendUtf8(std::string_view text);
  bool appendUtf8N(const char* p, size_t n) { return appendUtf8({p, n}); }
  bool appendBytes(const void* p, size_t n) { return appendUtf8({static_cast<const char*>(p), n}); }
  bool appendSbArray(const ExtPtrArraySb& texts);
  void appendReady(const StringBuffer& text);            // as it is; from now on the settings change no text any more
  bool getStringUtf8(int32_t index, StringBuffer& out);  // replaces what out holds
  int32_t findUtf8(std::string_view text);
  bool removeStringAt(int32_t index);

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
