// Diffie-Hellman key agreement modulo a prime. One thread at a time may use an object.
#pragma once
#include <optional>

#include "core/object/object.h"
#include "crypto/bignum/bignum.h"

namespace tolvane {

class DataBuffer;
class LogBase;

class TolvaneDh : public TolvaneObject {
 public:
  static constexpr uint32_t kMaxPeerPrimeBits = 16384;  // set_pg refuses more: a power would take too long

  // The group. The first three forget all other numbers.
  bool use_known_prime(int index);  // 1 to 8: the MODP groups of 768, 1024, 1536, 2048, 3072, 4096, 6144, 8192 bits
  bool use_oakley_group(int groupNumber);  // 14: 2048 bits; any other: 1024 bits
  bool gen_pg(int bits, int generator);    // a new safe prime
  bool set_pg(const TolvaneBignum& p, const TolvaneBignum& g);
  bool set_pg_bytes(const DataBuffer& p, const DataBuffer& g);
  bool get_pge_bytes(DataBuffer& p, DataBuffer& g, DataBuffer& e) const;

  bool create_E(int bits, LogBase& log);    // a new private number x, and E for the peer
  bool find_K(const TolvaneBignum& peerE);  // the shared secret K; refuses values outside 2 to p - 2
  // K has no leading zeros, as TLS and SSH want it, so its length shows: make a new x for every exchange.

  TolvaneBignum m_g, m_p;
  TolvaneBignum m_E, m_K;

 private:
  void clear();
  bool setNewGroup(const mp_int& p, uint32_t g);

  std::optional<limbs::Scratch> m_x;  // of fixed length, so that its leading zeros don't show
  size_t m_xLimbs = 0;
};

}  // namespace tolvane
