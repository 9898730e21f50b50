#include "mail/imap/cls_message_set.h"

#include <algorithm>
#include <new>

#include "core/lists/arrays.h"
#include "core/string/text_view.h"

namespace tolvane {

ClsMessageSet* ClsMessageSet::createNew() { return new (std::nothrow) ClsMessageSet; }

// ---- ids ----

void ClsMessageSet::noteSize() { m_heapBytes = int64_t(m_list.size() * sizeof(uint32_t)); }

int32_t ClsMessageSet::get_Count() {
  const CritSecExitor lock(this);
  return int32_t(m_list.size());
}
bool ClsMessageSet::get_HasUids() {
  const CritSecExitor lock(this);
  return m_uids;
}
void ClsMessageSet::put_HasUids(bool on) {
  const CritSecExitor lock(this);
  m_uids = on;
}

bool ClsMessageSet::contains(uint32_t id) {
  constexpr size_t kLong = 100;
  if (m_list.size() < kLong) return std::find(m_list.begin(), m_list.end(), id) != m_list.end();
  if (m_seen.empty()) m_seen.insert(m_list.begin(), m_list.end());
  return m_seen.contains(id);
}

bool ClsMessageSet::ContainsId(int32_t id) {
  const CritSecExitor lock(this);
  return contains(uint32_t(id));
}

int32_t ClsMessageSet::GetId(int32_t index) {
  const CritSecExitor lock(this);
  return index >= 0 && size_t(index) < m_list.size() ? int32_t(m_list[size_t(index)]) : -1;
}

void ClsMessageSet::InsertId(int32_t id) {
  const CritSecExitor lock(this);
  if (contains(uint32_t(id))) return;
  m_list.push_back(uint32_t(id));
  if (!m_seen.empty()) m_seen.insert(uint32_t(id));
  noteSize();
}

void ClsMessageSet::RemoveId(int32_t id) {
  const CritSecExitor lock(this);
  if (!contains(uint32_t(id))) return;
  if (m_seen.size() != m_list.size()) {  // it may be there more than once
    std::erase(m_list, uint32_t(id));
  } else if (m_list.back() == uint32_t(id)) {
    m_list.pop_back();
  } else {
    m_list.erase(std::find(m_list.begin(), m_list.end(), uint32_t(id)));
  }
  m_seen.erase(uint32_t(id));
  noteSize();
}

ImapIds ClsMessageSet::getIds() {
  const CritSecExitor lock(this);
  return {.list = {m_list.begin(), m_list.end()}, .uids = m_uids};
}

void ClsMessageSet::setIds(const ImapIds& ids) {
  const CritSecExitor lock(this);
  m_list.assign(ids.list.begin(), ids.list.end());
  m_uids = ids.uids;
  m_seen.clear();
  noteSize();
}

void ClsMessageSet::setIds(const ExtIntArray& ids, bool uids) {
  ImapIds copy{.list = {}, .uids = uids};
  copy.list.reserve(size_t(ids.getSize()));
  for (int i = 0; i < ids.getSize(); ++i) copy.list.push_back(uint32_t(ids.elementAt(i)));
  setIds(copy);
}

// ---- as text ----

bool ClsMessageSet::ToCommaSeparatedStr(XString& out) {
  const CritSecExitor lock(this);
  std::string text;
  for (const uint32_t id : m_list) {
    if (!text.empty()) text += ',';
    text += std::to_string(int32_t(id));
  }
  return out.setFromUtf8N(text.data(), text.size());
}

std::string ClsMessageSet::compact(const uint32_t* ids, size_t count) {
  std::string text;
  for (size_t i = 0; i < count;) {
    size_t next = i + 1;
    while (next < count && ids[next - 1] != UINT32_MAX && ids[next] == ids[next - 1] + 1) ++next;
    if (!text.empty()) text += ',';
    text += std::to_string(ids[i]);
    if (next > i + 1) text += ':' + std::to_string(ids[next - 1]);
    i = next;
  }
  return text;
}

bool ClsMessageSet::ToCompactString(XString& out) {
  const std::string text = compact(getIds().list);
  return out.setFromUtf8N(text.data(), text.size());
}

// False when there is no digit, or the number has more than 32 bits.
static bool readId(std::string_view& text, uint32_t& out) {
  size_t digits = 0;
  uint64_t value = 0;
  for (; digits < text.size() && isAsciiDigit(text[digits]); ++digits) {
    value = std::min<uint64_t>(value * 10 + uint64_t(text[digits] - '0'), uint64_t(UINT32_MAX) + 1);
  }
  text.remove_prefix(digits);
  out = uint32_t(value);
  return digits > 0 && value <= UINT32_MAX;
}

bool ClsMessageSet::parse(std::string_view text, std::vector<uint32_t>& ids) {
  constexpr size_t kMost = 1 << 24;  // no mailbox has so many messages
  text = trimmedView(text);
  bool ok = true;
  while (!text.empty() && isAsciiDigit(text[0])) {
    uint32_t first, last;
    if (!(ok = readId(text, first))) break;
    text = trimmedView(text);
    if (text.starts_with(':')) {
      text.remove_prefix(1);
      if (!(ok = readId(text, last) && last >= first && last - first < kMost - std::min(kMost, ids.size()))) break;
      for (uint32_t i = 0; i <= last - first; ++i) ids.push_back(first + i);
      text = trimmedView(text);
    } else if ((ok = text.empty() || text[0] == ',')) {
      ids.push_back(first);
    }
    if (!(ok = ok && (text.empty() || text[0] == ','))) break;
    if (!text.empty()) text = trimmedView(text.substr(1));
  }
  return ok;
}

bool ClsMessageSet::FromCompactString(const XString& text) {
  ImapIds ids{.list = {}, .uids = get_HasUids()};
  const bool ok = parse(text.view(), ids.list);
  setIds(ids);
  return ok;
}

}  // namespace tolvane
