#include "docs/json/json_name_index.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <numeric>

#include "docs/json/json_doc.h"
#include "platform/system.h"

namespace tolvane {

static uint64_t mix(uint64_t a, uint64_t b) {
  const auto product = static_cast<unsigned __int128>(a) * b;
  return uint64_t(product) ^ uint64_t(product >> 64);
}

// The key is secret, so that nobody can send names that all fall into one place.
static uint32_t hashOf(std::string_view name) {
  static const auto key = [] {
    std::array<uint64_t, 2> words{0x9E3779B97F4A7C15, 0xC2B2AE3D27D4EB4F};
    systemRandomBytes(words.data(), sizeof words);
    return words;
  }();
  uint64_t hash = mix(key[0] ^ name.size(), key[1]);
  uint64_t word;
  for (; name.size() >= sizeof word; name.remove_prefix(sizeof word)) {
    std::memcpy(&word, name.data(), sizeof word);
    hash = mix(hash ^ word, key[1]);
  }
  word = 0;
  for (const char c : name) word = word << 8 | uint8_t(c);
  return uint32_t(mix(mix(hash ^ word, key[1]), key[0])) >> 1;  // an entry has room for 31 bits
}

int32_t JsonNameIndex::find(std::string_view name) {
  catchUp();
  const Entry& entry = placeOf(name, hashOf(name));
  return entry.isFree() ? -1 : int32_t(positionOf(entry.ticket));
}

// ---- Members ----

uint32_t JsonNameIndex::positionOf(uint32_t ticket) const {
  return m_tickets ? uint32_t(std::ranges::lower_bound(*m_tickets, ticket) - m_tickets->begin()) : ticket;
}

void JsonNameIndex::catchUp() {
  if (m_tickets && m_known > 0 && m_tickets->back() > INT32_MAX) {  // a queue that has run for long
    m_entries.clear();
    m_tickets.reset();
    m_known = 0;
  }
  if (m_entries.size() <= size_t{2} * m_object.size()) grow(m_object.size());
  while (m_known < m_object.size()) {
    if (m_tickets) m_tickets->push_back(m_known > 0 ? m_tickets->back() + 1 : 0);
    enter(m_known++);
  }
}

void JsonNameIndex::enter(uint32_t position) {
  if (position >= m_known) return;
  const std::string_view name = m_object.name(position).stored();
  const uint32_t hash = hashOf(name);
  Entry& entry = placeOf(name, hash);
  entry = {hash, !entry.isFree(), std::min(entry.ticket, ticketAt(position))};
}

void JsonNameIndex::forget(uint32_t position) {
  if (position >= m_known) return;
  const std::string_view name = m_object.name(position).stored();
  Entry& entry = placeOf(name, hashOf(name));
  if (entry.ticket != ticketAt(position)) return;
  uint32_t next = entry.mayRepeat ? position + 1 : m_known;
  while (next < m_known && m_object.name(next).stored() != name) ++next;
  if (next == m_known) return remove(entry);
  entry.ticket = ticketAt(next);
}

void JsonNameIndex::erasing(uint32_t position) {
  if (position >= m_known) return;
  if (!m_tickets) {
    m_tickets.emplace(m_known);
    std::iota(m_tickets->begin(), m_tickets->end(), 0);
  }
  forget(position);
  m_tickets->erase(m_tickets->begin() + position);
  --m_known;
}

// ---- The table ----

void JsonNameIndex::grow(size_t members) {
  std::vector<Entry> entries(std::bit_ceil(2 * members + 1));
  const size_t mask = entries.size() - 1;
  for (const Entry& entry : m_entries) {
    if (entry.isFree()) continue;
    size_t at = entry.hash & mask;
    while (!entries[at].isFree()) at = (at + 1) & mask;
    entries[at] = entry;
  }
  m_entries = std::move(entries);
}

JsonNameIndex::Entry& JsonNameIndex::placeOf(std::string_view name, uint32_t hash) {
  const size_t mask = m_entries.size() - 1;
  for (size_t at = hash & mask;; at = (at + 1) & mask) {
    Entry& entry = m_entries[at];
    if (entry.isFree() || (entry.hash == hash && m_object.name(positionOf(entry.ticket)).stored() == name))
      return entry;
  }
}

// Entries that had to pass this one move up, or a search would stop at the hole before them.
void JsonNameIndex::remove(Entry& entry) {
  const size_t mask = m_entries.size() - 1;
  size_t hole = size_t(&entry - m_entries.data());
  for (size_t at = (hole + 1) & mask; !m_entries[at].isFree(); at = (at + 1) & mask) {
    const size_t fromHome = (at - m_entries[at].hash) & mask, fromHole = (at - hole) & mask;
    if (fromHome < fromHole) continue;
    m_entries[hole] = m_entries[at];
    hole = at;
  }
  m_entries[hole] = {};
}

}  // namespace tolvane
