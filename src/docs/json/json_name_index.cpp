#include "docs/json/json_name_index.h"

#include <algorithm>
#include <numeric>

#include "docs/json/json_doc.h"

namespace tolvane {

// The lower half of a word. A ticket is stored plus one, since no word may be 0.
constexpr uint64_t kMayRepeat = 1u << 31;  // a later member had this name too
constexpr uint64_t kTicketBits = kMayRepeat - 1;

static uint32_t ticketIn(uint64_t word) { return uint32_t(word & kTicketBits) - 1; }
static uint64_t withTicket(uint64_t word, uint32_t ticket) { return (word & ~kTicketBits) | (ticket + 1); }

int32_t JsonNameIndex::find(std::string_view name) {
  catchUp();
  const uint64_t* const slot = slotOf(name, hashText(name));
  return slot ? int32_t(positionOf(ticketIn(*slot))) : -1;
}

std::string_view JsonNameIndex::nameAt(uint32_t position, StringBuffer& scratch) const {
  return m_object.name(position).decoded(scratch);
}

uint64_t* JsonNameIndex::slotOf(std::string_view name, uint64_t hash) const {
  StringBuffer scratch;
  return m_slots.find(hash, [&](uint64_t word) {
    return word >> 32 == hash >> 32 && nameAt(positionOf(ticketIn(word)), scratch) == name;
  });
}

uint32_t JsonNameIndex::positionOf(uint32_t ticket) const {
  return m_tickets ? uint32_t(std::ranges::lower_bound(*m_tickets, ticket) - m_tickets->begin()) : ticket;
}

void JsonNameIndex::catchUp() {
  if (m_known == m_object.size()) return;
  if (m_tickets && m_known > 0 && m_tickets->back() > kTicketBits / 2) {  // a queue that has run for long
    m_slots = {};
    m_tickets.reset();
    m_known = 0;
  }
  if (!m_slots.reserve(m_object.size())) throw std::bad_alloc();  // for every member, so that enter cannot fail
  while (m_known < m_object.size()) {
    if (m_tickets) m_tickets->push_back(m_known > 0 ? m_tickets->back() + 1 : 0);
    enter(m_known++);
  }
}

void JsonNameIndex::enter(uint32_t position) {
  if (position >= m_known) return;
  StringBuffer scratch;
  const std::string_view name = nameAt(position, scratch);
  const uint64_t hash = hashText(name);
  if (uint64_t* const slot = slotOf(name, hash)) {
    *slot = withTicket(*slot | kMayRepeat, std::min(ticketIn(*slot), ticketAt(position)));
  } else {
    m_slots.insert(withTicket(hash & ~kMayRepeat, ticketAt(position)));
  }
}

void JsonNameIndex::forget(uint32_t position) {
  if (position >= m_known) return;
  StringBuffer scratch;
  const std::string_view name = nameAt(position, scratch);
  uint64_t* const slot = slotOf(name, hashText(name));
  if (ticketIn(*slot) != ticketAt(position)) return;
  uint32_t next = *slot & kMayRepeat ? position + 1 : m_known;
  StringBuffer other;
  while (next < m_known && nameAt(next, other) != name) ++next;
  if (next == m_known) return m_slots.erase(slot);
  *slot = withTicket(*slot, ticketAt(next));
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

}  // namespace tolvane
