#include "core/cls_string_array.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <new>
#include <unordered_set>

#include "core/arrays.h"
#include "core/cstring.h"
#include "core/light_frame.h"
#include "core/string_buffer.h"

namespace tolvane {

ClsStringArray* ClsStringArray::createNew() { return new (std::nothrow) ClsStringArray; }

void ClsStringArray::Index::make(const std::vector<std::string>& texts) {
  if (!m_slots.empty()) return;
  m_slots.resize(std::bit_ceil(texts.size() * 2 + 64));
  for (const std::string& text : texts) add(text);
}

void ClsStringArray::Index::forget() {
  m_slots = std::vector<Slot>();
  m_used = 0;
}

const ClsStringArray::Index::Slot& ClsStringArray::Index::slot(uint64_t fingerprint) const {
  const size_t mask = m_slots.size() - 1;
  size_t i = (fingerprint >> 20) & mask;
  while (m_slots[i].fingerprint != 0 && m_slots[i].fingerprint != fingerprint) i = (i + 1) & mask;
  return m_slots[i];
}

void ClsStringArray::Index::add(std::string_view text) {
  if (m_slots.empty()) return;
  const uint64_t print = fingerprint(text);
  auto& found = const_cast<Slot&>(slot(print));
  ++found.count;
  if (found.fingerprint == print) return;
  found.fingerprint = print;
  if (++m_used * 2 > m_slots.size()) grow();
}

void ClsStringArray::Index::remove(std::string_view text) {
  if (m_slots.empty()) return;
  auto& found = const_cast<Slot&>(slot(fingerprint(text)));
  if (found.count > 0) --found.count;  // the slot stays taken until the next growth
}

void ClsStringArray::Index::grow() {
  std::vector<Slot> old(m_slots.size() * 2);
  old.swap(m_slots);
  m_used = 0;
  for (const Slot& kept : old) {
    if (kept.count == 0) continue;
    const_cast<Slot&>(slot(kept.fingerprint)) = kept;
    ++m_used;
  }
}

bool ClsStringArray::contains(std::string_view text) {
  m_index.make(m_texts);
  return m_index.contains(text);
}

std::string ClsStringArray::normalized(std::string_view text) const {
  if (m_ready) return std::string(text);
  if (m_trim) {
    while (!text.empty() && isTextSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && isTextSpace(text.back())) text.remove_suffix(1);
  }
  if (text.find('\r') == text.npos && text.find('\n') == text.npos) return std::string(text);
  StringBuffer lines(text);
  m_crlf ? lines.toCRLF() : lines.toLF();
  return std::string(lines.view());
}

void ClsStringArray::normalizeAll() {
  for (std::string& text : m_texts) text = normalized(text);
  m_index.forget();
}

bool ClsStringArray::insert(size_t index, std::string_view text) {
  std::string ready = normalized(text);
  if (m_unique && contains(ready)) return true;
  m_index.add(ready);
  m_heapBytes += static_cast<int64_t>(sizeof ready + ready.size());
  m_texts.insert(m_texts.begin() + static_cast<ptrdiff_t>(std::min(index, m_texts.size())), std::move(ready));
  return true;
}

void ClsStringArray::erase(size_t index) {
  const auto at = m_texts.begin() + static_cast<ptrdiff_t>(index);
  m_index.remove(*at);
  m_heapBytes -= static_cast<int64_t>(sizeof *at + at->size());
  m_texts.erase(at);
}

int32_t ClsStringArray::find(std::string_view text, int32_t firstIndex) const {
  for (size_t i = static_cast<size_t>(std::max(firstIndex, 0)); i < m_texts.size(); ++i) {
    if (m_texts[i] == text) return static_cast<int32_t>(i);
  }
  return -1;
}

std::vector<std::string> ClsStringArray::copyTexts() {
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
  if (m_trim.exchange(trim) != trim) normalizeAll();
}

bool ClsStringArray::Append(const XString& text) {
  const LightFrame frame(this, m_log, "Append");
  return add(text.view());
}

bool ClsStringArray::Clear() {
  const LightFrame frame(this, m_log, "Clear");
  m_texts = std::vector<std::string>();  // gives the memory back
  m_index.forget();
  m_heapBytes = 0;
  return true;
}

bool ClsStringArray::Contains(const XString& text) {
  const LightFrame frame(this, m_log, "Contains");
  return contains(text.view());
}

int32_t ClsStringArray::Find(const XString& text, int32_t firstIndex) {
  const LightFrame frame(this, m_log, "FindStr");
  return find(text.view(), firstIndex);
}

int32_t ClsStringArray::FindFirstMatch(const XString& pattern, int32_t firstIndex) {
  const LightFrame frame(this, m_log, "FindFirstMatch");
  for (const bool caseSensitive : {true, false}) {
    for (size_t i = static_cast<size_t>(std::max(firstIndex, 0)); i < m_texts.size(); ++i) {
      if (wildcardMatch(m_texts[i].c_str(), pattern.getUtf8(), caseSensitive)) return static_cast<int32_t>(i);
    }
  }
  return -1;
}

bool ClsStringArray::GetString(int32_t index, XString& out) {
  const LightFrame frame(this, m_log, "GetString");
  out.clear();
  return has(index) && out.setFromUtf8N(m_texts[index].data(), m_texts[index].size());
}

int32_t ClsStringArray::GetStringLen(int32_t index) {
  const CritSecExitor lock(this);
  int32_t units = 0;
  if (has(index)) {
    for (const char c : m_texts[index]) units += ((c & 0xC0) != 0x80) + ((c & 0xF8) == 0xF0);
  }
  return units;
}

bool ClsStringArray::InsertAt(int32_t index, const XString& text) {
  const LightFrame frame(this, m_log, "InsertAt");
  return insert(static_cast<size_t>(std::max(index, 0)), text.view());
}

bool ClsStringArray::LastString(XString& out) {
  const LightFrame frame(this, m_log, "LastString");
  out.clear();
  return !m_texts.empty() && out.setFromUtf8N(m_texts.back().data(), m_texts.back().size());
}

bool ClsStringArray::Pop(XString& out) {
  const LightFrame frame(this, m_log, "Pop");
  out.clear();
  if (m_texts.empty() || !out.setFromUtf8N(m_texts.back().data(), m_texts.back().size())) return false;
  erase(m_texts.size() - 1);
  return true;
}

bool ClsStringArray::Prepend(const XString& text) {
  const LightFrame frame(this, m_log, "Prepend");
  return insert(0, text.view());
}

bool ClsStringArray::Remove(const XString& text) {
  const LightFrame frame(this, m_log, "Remove");
  if (!contains(text.view())) return true;
  for (size_t i = m_texts.size(); i-- > 0;) {
    if (m_texts[i] == text.view()) erase(i);
  }
  return true;
}

bool ClsStringArray::RemoveAt(int32_t index) {
  const LightFrame frame(this, m_log, "RemoveAt");
  if (!has(index)) return false;
  erase(static_cast<size_t>(index));
  return true;
}

bool ClsStringArray::ReplaceAt(int32_t index, const XString& text) {
  const LightFrame frame(this, m_log, "ReplaceAt");
  if (!has(index)) return insert(static_cast<size_t>(std::max(index, 0)), text.view());
  std::string ready = normalized(text.view());
  m_index.remove(m_texts[index]);
  m_index.add(ready);
  m_heapBytes += static_cast<int64_t>(ready.size()) - static_cast<int64_t>(m_texts[index].size());
  m_texts[index] = std::move(ready);
  return true;
}

void ClsStringArray::Sort(bool ascending) {
  const LightFrame frame(this, m_log, "Sort");
  if (ascending) {
    std::sort(m_texts.begin(), m_texts.end());
  } else {
    std::sort(m_texts.begin(), m_texts.end(), std::greater<>());
  }
}

void ClsStringArray::SplitAndAppend(const XString& text, const XString& boundary) {
  const LightFrame frame(this, m_log, "SplitAndAppend");
  std::string_view rest = text.view();
  const std::string_view mark = boundary.view();
  while (!rest.empty()) {
    const size_t end = mark.empty() ? rest.size() : std::min(rest.find(mark), rest.size());
    if (end > 0) add(rest.substr(0, end));
    rest.remove_prefix(std::min(end + mark.size(), rest.size()));
  }
}

void ClsStringArray::Subtract(ClsStringArray* other) {
  const std::vector<std::string> texts = other->copyTexts();
  const std::unordered_set<std::string_view> unwanted(texts.begin(), texts.end());
  const LightFrame frame(this, m_log, "Subtract");
  std::erase_if(m_texts, [&](const std::string& text) {
    if (!unwanted.contains(text)) return false;
    m_heapBytes -= static_cast<int64_t>(sizeof text + text.size());
    return true;
  });
  m_index.forget();
}

void ClsStringArray::Union(ClsStringArray* other) {
  const std::vector<std::string> texts = other->copyTexts();
  const LightFrame frame(this, m_log, "Union");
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
  const bool unique = m_unique.exchange(false);
  add(text.view());
  m_unique = unique;
}

bool ClsStringArray::getStringUtf8(int32_t index, StringBuffer& out) {
  const CritSecExitor lock(this);
  out.clearKeepCapacity();
  return has(index) && out.append(std::string_view(m_texts[index]));
}

int32_t ClsStringArray::findUtf8(std::string_view text) {
  const CritSecExitor lock(this);
  return find(text, 0);
}

bool ClsStringArray::removeStringAt(int32_t index) {
  const CritSecExitor lock(this);
  if (!has(index)) return false;
  erase(static_cast<size_t>(index));
  return true;
}

}  // namespace tolvane
