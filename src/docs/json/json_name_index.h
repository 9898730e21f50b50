// Finds the members of a large JSON object by name. It belongs to that object, and is good while members are only
// appended.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace tolvane {

class JsonNode;

class JsonNameIndex {
 public:
  int32_t find(const JsonNode& object, std::string_view name);  // the first member of that name, or -1

 private:
  struct Entry {
    uint32_t hash = 0;
    int32_t member = -1;
  };
  void catchUp(const JsonNode& object);
  void grow(size_t members);
  Entry& placeOf(const JsonNode& object, std::string_view name, uint32_t hash);

  std::vector<Entry> m_entries;  // open addressing; a power of two, at most half full
  uint32_t m_known = 0;          // members that were entered
};

}  // namespace tolvane
