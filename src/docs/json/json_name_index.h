// Finds the members of a large JSON object by name. It belongs to that object. It notices appended members by itself,
// is told of those that are erased or renamed, and is dropped at any other change of the order.
#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string_view>
#include <vector>

namespace tolvane {

class JsonNode;

class JsonNameIndex {
 public:
  explicit JsonNameIndex(const JsonNode& object) : m_object(object) {}

  int32_t find(std::string_view name);  // the position of the first member of that name, or -1

  // Before the member goes or loses its name, and after it got a new one.
  void erasing(uint32_t position);
  void forget(uint32_t position);
  void enter(uint32_t position);

 private:
  // Members are known by tickets, which rise with their positions but stay when a member before them is erased.
  static constexpr uint32_t kNoTicket = UINT32_MAX;
  struct Entry {
    bool isFree() const { return ticket == kNoTicket; }

    uint32_t hash : 31 = 0;
    uint32_t mayRepeat : 1 = false;  // a later member had this name too
    uint32_t ticket = kNoTicket;
  };
  uint32_t ticketAt(uint32_t position) const { return m_tickets ? (*m_tickets)[position] : position; }
  uint32_t positionOf(uint32_t ticket) const;

  void catchUp();
  void grow(size_t members);
  Entry& placeOf(std::string_view name, uint32_t hash);
  void remove(Entry& entry);

  const JsonNode& m_object;
  std::vector<Entry> m_entries;                   // open addressing; a power of two, at most half full
  uint32_t m_known = 0;                           // members that were entered
  std::optional<std::deque<uint32_t>> m_tickets;  // by position; until a member is erased, the two are the same
};

}  // namespace tolvane
