// A set that remembers texts by their fingerprints alone. Two texts with the same one count as the same text; at 64
// secret bits that happens neither by chance nor on purpose. One thread at a time may use an object.
#pragma once
#include <string_view>
#include <unordered_map>

#include "core/lists/hash_slots.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class StringSeen : public NonRefCountedObj {
 public:
  static StringSeen* createNewObject(int expectedCount);  // null when memory runs out

  bool addString(const StringBuffer& s);  // false when it was there already
  bool containsSb(const StringBuffer& s) const { return has(s.view()); }
  bool contains(const char* s) const { return s && has(s); }

  // For lists in which a text may stand several times: it is there until it was removed as often as it was added.
  bool has(std::string_view text) const { return find(hashText(text)); }
  bool addOnceMore(std::string_view text);  // false without memory
  void removeOnce(std::string_view text);

 private:
  uint64_t* find(uint64_t fingerprint) const {
    return m_fingerprints.find(fingerprint, [=](uint64_t word) { return word == fingerprint; });
  }

  HashSlots m_fingerprints;
  std::unordered_map<uint64_t, size_t> m_repeats;  // how many further times, for the texts that have any
};

}  // namespace tolvane
