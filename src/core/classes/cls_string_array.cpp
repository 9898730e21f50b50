/*
 * Holds a list of texts in order, with a table, m_seen, that counts how often each occurs. The
 * table is built at the first call of contains and must then follow each change: countIn records a
 * text that comes, countOut one that goes, and both keep the memory estimate. Texts pass through
 * normalized on their way in, so comparisons see the stored form. The private helpers take no lock
 * and rely on the caller's.
 */
#include "core/classes/cls_string_array.h"

#include <algorithm>
#include <functional>
#include <new>

#include "core/call/light_frame.h"
#include "core/lists/arrays.h"
#include "core/string/cstring.h"
#include "core/string/finder.h"
#include "core/string/first_of.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"

namespace tolvane {

ClsStringArray* ClsStringArray::createNew() { return new (std::nothrow) ClsStringArray; }

// Counts occurrences rather than just noting them: with `a`, `a`, `b`, removing one `a` must still
// leave `a` in the table.
static std::unique_ptr<StringSeen> seenOf(const std::deque<std::string>& texts) {
  auto seen = std::make_unique<StringSeen>();
  for (const std::string& text : texts) {
    // A table with gaps would deny texts that are in the list, so running out of memory ends the
    // call.
    if (!seen->addOnceMore(text)) throw std::bad_alloc();
  }
  return seen;
}

bool ClsStringArray::contains(std::string_view text) {
  // The first question costs a pass over the whole list, later ones a lookup; a list that is never
  // asked has no table.
  if (!m_seen) m_seen = seenOf(m_texts);
  return m_seen->has(text);
}

// Only the holder of the lock writes m_heapBytes, so it needs none of the costly atomic additions.
void ClsStringArray::countIn(std::string_view text) {
  // If the text can't be recorded, the table is dropped, and the next call of contains builds it
  // again from the list.
  if (m_seen && !m_seen->addOnceMore(text)) m_seen.reset();
  m_heapBytes.store(m_heapBytes + int64_t(sizeof(std::string) + text.size()), std::memory_order_relaxed);
}

void ClsStringArray::countOut(std::string_view text) {
  if (m_seen) m_seen->removeOnce(text);
  m_heapBytes.store(m_heapBytes - int64_t(sizeof(std::string) + text.size()), std::memory_order_relaxed);
}

// The result may point into the argument or into room, so both must outlive its use.
std::string_view ClsStringArray::normalized(std::string_view text, StringBuffer& room) const {
  if (m_ready) return text;
  if (m_trim) text = trimmedView(text);
  // Texts without line ends, once trimmed, need no copy.
  if (firstOf<'\r', '\n'>(text.begin(), text.end()) == text.end()) return text;
  room.setString(text);
  m_crlf ? room.toCRLF() : room.toLF();
  return room.view();
}

void ClsStringArray::replace(std::string& old, std::string_view text) {
  StringBuffer room;
  text = normalized(text, room);
  // The old text must be counted out before it is overwritten. A text of 5 bytes replaced by one
  // of 8 raises the estimate by 3.
  countOut(old);
  countIn(old = text);
}

void ClsStringArray::normalizeAll() {
  for (std::string& text : m_texts) replace(text, text);
}

bool ClsStringArray::insert(size_t index, std::string_view text) {
  StringBuffer room;
  text = normalized(text, room);
  // Compared after normalizing, so with trimming on, ` a ` is a duplicate of `a`. A duplicate is
  // left out, yet the call succeeds.
  if (m_unique && contains(text)) return true;
  // An index past the end appends: with three texts, 10 becomes 3.
  m_texts.emplace(m_texts.begin() + static_cast<ptrdiff_t>(std::min(index, m_texts.size())), text);
  countIn(text);
  return true;
}

void ClsStringArray::erase(size_t index) {
  countOut(m_texts[index]);
  m_texts.erase(m_texts.begin() + static_cast<ptrdiff_t>(index));
}

template <class Test>
void ClsStringArray::eraseIf(Test isUnwanted) {
  // The test runs just once for each text, so it can also do the counting.
  std::erase_if(m_texts, [&](const std::string& text) {
    if (!isUnwanted(text)) return false;
    countOut(text);
    return true;
  });
}

int32_t ClsStringArray::find(std::string_view text, int32_t firstIndex) const {
  // Scans the list, since m_seen knows no positions. A negative start means 0, and one past the
  // end finds nothing.
  for (size_t i = static_cast<size_t>(std::max(firstIndex, 0)); i < m_texts.size(); ++i) {
    if (m_texts[i] == text) return static_cast<int32_t>(i);
  }
  return -1;
}

std::deque<std::string> ClsStringArray::copyTexts() {
  const CritSecExitor lock(this);
  return m_texts;
}

int32_t ClsStringArray::get_Count() {
  const CritSecExitor lock(this);
  return static_cast<int32_t>(m_texts.size());
}

void ClsStringArray::put_Crlf(bool crlf) {
  const CritSecExitor lock(this);
  if (m_crlf.exchange(crlf) != crlf) normalizeAll();
}

void ClsStringArray::put_Trim(bool trim) {
  const CritSecExitor lock(this);
  // Turning trimming off goes through the texts too, but blanks cut earlier don't come back.
  if (m_trim.exchange(trim) != trim) normalizeAll();
}

bool ClsStringArray::append(std::string_view text) {
  const LightFrame frame(*this, "Append");
  return add(text);
}

bool ClsStringArray::Clear() {
  const LightFrame frame(*this, "Clear");
  m_texts.clear();
  m_seen.reset();
  m_heapBytes = 0;
  return true;
}

bool ClsStringArray::Contains(const XString& text) {
  const LightFrame frame(*this, "Contains");
  return contains(text.view());
}

int32_t ClsStringArray::Find(const XString& text, int32_t firstIndex) {
  const LightFrame frame(*this, "FindStr");
  return find(text.view(), firstIndex);
}

int32_t ClsStringArray::FindFirstMatch(const XString& pattern, int32_t firstIndex) {
  const LightFrame frame(*this, "FindFirstMatch");
  // A match in the same case wins, even further down: with `ABC`, `abc` and the pattern `a*`, the
  // result is 1; only if the first pass finds nothing does case stop mattering.
  for (const bool caseSensitive : {true, false}) {
    for (size_t i = static_cast<size_t>(std::max(firstIndex, 0)); i < m_texts.size(); ++i) {
      if (wildcardMatch(m_texts[i].c_str(), pattern.getUtf8(), caseSensitive)) return static_cast<int32_t>(i);
    }
  }
  return -1;
}

bool ClsStringArray::GetString(int32_t index, XString& out) {
  const LightFrame frame(*this, "GetString");
  out.clear();
  return has(index) && out.setFromUtf8N(m_texts[index].data(), m_texts[index].size());
}

int32_t ClsStringArray::GetStringLen(int32_t index) {
  const CritSecExitor lock(this);
  int32_t units = 0;
  if (has(index)) {
    // Counts UTF-16 units from UTF-8: one for each byte that begins a character, and one more
    // where it begins four bytes, which need a surrogate pair. A letter of one byte, one of two
    // and an emoji of four give 1 + 1 + 2 = 4.
    for (const char c : m_texts[index]) units += ((c & 0xC0) != 0x80) + ((c & 0xF8) == 0xF0);
  }
  return units;
}

bool ClsStringArray::InsertAt(int32_t index, const XString& text) {
  const LightFrame frame(*this, "InsertAt");
  return insert(static_cast<size_t>(std::max(index, 0)), text.view());
}

bool ClsStringArray::LastString(XString& out) {
  const LightFrame frame(*this, "LastString");
  out.clear();
  return !m_texts.empty() && out.setFromUtf8N(m_texts.back().data(), m_texts.back().size());
}

bool ClsStringArray::Pop(XString& out) {
  const LightFrame frame(*this, "Pop");
  out.clear();
  // The text is removed only after it has been copied out, so a failed copy loses nothing.
  if (m_texts.empty() || !out.setFromUtf8N(m_texts.back().data(), m_texts.back().size())) return false;
  erase(m_texts.size() - 1);
  return true;
}

bool ClsStringArray::Prepend(const XString& text) {
  const LightFrame frame(*this, "Prepend");
  return insert(0, text.view());
}

bool ClsStringArray::Remove(const XString& text) {
  const LightFrame frame(*this, "Remove");
  // The table spares a scan when the text is absent; otherwise all its occurrences go.
  if (contains(text.view())) eraseIf([&](std::string_view one) { return one == text.view(); });
  return true;
}

bool ClsStringArray::RemoveAt(int32_t index) {
  const LightFrame frame(*this, "RemoveAt");
  if (!has(index)) return false;
  erase(static_cast<size_t>(index));
  return true;
}

bool ClsStringArray::ReplaceAt(int32_t index, const XString& text) {
  const LightFrame frame(*this, "ReplaceAt");
  // An index outside the list inserts instead: with three texts, -1 goes to the front and 7 to the
  // end.
  if (!has(index)) return insert(static_cast<size_t>(std::max(index, 0)), text.view());
  replace(m_texts[index], text.view());
  return true;
}

void ClsStringArray::Sort(bool ascending) {
  const LightFrame frame(*this, "Sort");
  if (ascending) {
    // Compares bytes, so `Z` comes before `a`. The table counts texts without their places, so it
    // stays valid.
    std::sort(m_texts.begin(), m_texts.end());
  } else {
    std::sort(m_texts.begin(), m_texts.end(), std::greater<>());
  }
}

void ClsStringArray::SplitAndAppend(const XString& text, const XString& boundary) {
  const LightFrame frame(*this, "SplitAndAppend");
  std::string_view rest = text.view();
  const std::string_view mark = boundary.view();
  while (!rest.empty()) {
    // An empty boundary takes the whole text as one piece; searching for it could match at once,
    // and rest would never get shorter.
    const size_t end = mark.empty() ? rest.size() : std::min(findText(rest, mark), rest.size());
    if (end > 0) add(rest.substr(0, end));
    // Splitting `a,,b` at a comma adds `a`, skips the empty piece and adds `b`. The minimum keeps
    // the last step, which has no boundary after it, within the text.
    rest.remove_prefix(std::min(end + mark.size(), rest.size()));
  }
}

void ClsStringArray::Subtract(ClsStringArray* other) {
  // Built from a copy before this object is entered, so the other's lock isn't held meanwhile and
  // a list may be subtracted from itself.
  const std::unique_ptr<StringSeen> unwanted = seenOf(other->copyTexts());
  const LightFrame frame(*this, "Subtract");
  eraseIf([&](std::string_view text) { return unwanted->has(text); });
}

void ClsStringArray::Union(ClsStringArray* other) {
  // With a copy, a list can be united with itself without growing under the loop.
  const std::deque<std::string> texts = other->copyTexts();
  const LightFrame frame(*this, "Union");
  for (const std::string& text : texts) add(text);
}

bool ClsStringArray::appendUtf8(std::string_view text) {
  const CritSecExitor lock(this);
  return add(text);
}

bool ClsStringArray::appendSbArray(const ExtPtrArraySb& texts) {
  const CritSecExitor lock(this);
  for (int i = 0; i < texts.getSize(); ++i) {
    if (const StringBuffer* text = texts.sbAt(i)) add(text->view());
  }
  return true;
}

void ClsStringArray::appendReady(const StringBuffer& text) {
  const CritSecExitor lock(this);
  m_ready = true;
  // Uniqueness is off for this one text, so a duplicate is kept, and then gets its former value.
  // m_ready stays set: from here on normalized returns texts unchanged.
  const bool unique = m_unique.exchange(false);
  add(text.view());
  m_unique = unique;
}

bool ClsStringArray::getStringUtf8(int32_t index, StringBuffer& out) {
  const CritSecExitor lock(this);
  out.clearKeepCapacity();
  return has(index) && out.append(std::string_view(m_texts[index]));
}

}  // namespace tolvane
