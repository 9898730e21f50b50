// Finds the members of a large JSON object by name. It belongs to that object. It notices appended members by itself,
// is told of those that are erased or renamed, and is dropped at any other change of the order.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string_view>

#include "core/lists/hash_slots.h"

namespace tolvane {

class JsonNode;
class StringBuffer;

class JsonNameIndex {
 public:
  explicit JsonNameIndex(const JsonNode& object) : m_object(object) {}

  // The position of the first member of that name, or -1. Here names are without their escapes.
  int32_t find(std::string_view name);

  // Before the member goes or loses its name, and after it got a new one.
  void erasing(uint32_t position);
  void forget(uint32_t position);
  void enter(uint32_t position);

 private:
  // Members are known by tickets, which rise with their positions but stay when a member before them is erased.
  uint32_t ticketAt(uint32_t position) const { return m_tickets ? (*m_tickets)[position] : position; }
  uint32_t positionOf(uint32_t ticket) const;

  void catchUp();
  uint64_t* slotOf(std::string_view name, uint64_t hash) const;
  std::string_view nameAt(uint32_t position, StringBuffer& scratch) const;

  const JsonNode& m_object;
  HashSlots m_slots;                              // one for each name, with the ticket of its first member
  uint32_t m_known = 0;                           // members that were entered
  std::optional<std::deque<uint32_t>> m_tickets;  // by position; until a member is erased, the two are the same
};

}  // namespace tolvane
