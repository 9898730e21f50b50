// The cipher chacha20-poly1305@openssh.com. Its nonce is the number of the packet, and the length of a packet has a key
// of its own, so that it can be read before the tag is there. One thread at a time.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tolvane {

class SshChaChaPoly {
 public:
  static constexpr size_t kKeyBytes = 64, kTagBytes = 16;

  ~SshChaChaPoly();  // wipes the keys
  void setKey(const uint8_t key[kKeyBytes]);

  uint32_t packetLength(uint32_t number, const uint8_t* packet);
  // A packet is 4 bytes of length and the rest, `size` together, and the tag behind them. Both work in place.
  void seal(uint32_t number, uint8_t* packet, size_t size);
  bool open(uint32_t number, uint8_t* packet, size_t size);  // false: the tag is wrong, and nothing was decrypted

 private:
  void cryptLength(uint32_t number, const uint8_t* in, uint8_t* out);

  uint32_t m_body[16] = {}, m_length[16] = {};
};

}  // namespace tolvane
