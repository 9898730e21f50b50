// What the hash tables of the module are made of: a hash of texts that outside input cannot steer, and a flat table of
// such numbers. One thread at a time may use a table.
#pragma once
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace tolvane {

// Never 0. Keyed anew in each process, so that nobody can prepare texts that collide: not to be stored or shown.
uint64_t hashText(std::string_view text);

// Words of 64 bits, none of them 0. The upper half of a word is that of a hash and chooses its place; the lower half is
// the owner's.
class HashSlots {
 public:
  // The slot of the word that is accepted, among those that may have this hash; or null. Valid until the next change.
  template <class Accept>
  uint64_t* find(uint64_t hash, Accept accept) const {
    if (m_count == 0) return nullptr;
    for (size_t i = homeOf(hash); m_words[i] != 0; i = after(i)) {
      if (accept(m_words[i])) return &m_words[i];
    }
    return nullptr;
  }

  bool reserve(size_t count);  // these two are false without memory
  bool insert(uint64_t word);
  void erase(uint64_t* slot);

 private:
  struct Free {
    void operator()(uint64_t* words) const { free(words); }
  };

  size_t homeOf(uint64_t word) const { return (word >> 32) * m_capacity >> 32; }
  size_t after(size_t i) const { return (i + 1) & (m_capacity - 1); }
  void place(uint64_t word);

  std::unique_ptr<uint64_t[], Free> m_words;
  size_t m_capacity = 0;  // a power of two; at least half of the slots are free
  size_t m_count = 0;
};

}  // namespace tolvane
