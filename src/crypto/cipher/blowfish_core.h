// Blowfish on bare words, for the cipher and for bcrypt. A keyed object may be used by several threads.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

// The tables before any key: 18 words and four boxes of 256.
const uint32_t* blowfishInitialP();
const uint32_t* blowfishInitialS();

struct BlowfishCore {
  uint32_t p[18];
  uint32_t s[4][256];

  void reset();  // to the initial tables
  // Mixes a key into the tables as they are. Its bytes repeat as often as needed; there must be at least one.
  void expand(const uint8_t* key, size_t length) { expandSalted(key, length, nullptr, 0); }
  // The same, with the bytes of a salt mixed into what replaces the tables.
  void expandSalted(const uint8_t* key, size_t length, const uint8_t* salt, size_t saltLength);

  // Expands two objects side by side, in little more than the time of one.
  static void expandPair(BlowfishCore (&pair)[2], const uint8_t* const (&keys)[2], size_t length);

  void encrypt(uint32_t& left, uint32_t& right) const;
  void decrypt(uint32_t& left, uint32_t& right) const;
};

}  // namespace tolvane
