// The public class Dh: Diffie-Hellman key agreement. Numbers travel as hexadecimal text of a bit count in two bytes,
// followed by the value. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "crypto/dh/dh.h"

namespace tolvane {

/// Agrees on a secret with a peer over an open line (Diffie-Hellman). Both sides take the same prime, send each other
/// what `CreateE` gives, and call `FindK`.
/// - Large numbers are in hex, behind four digits with their length in bits: `0800` for 2048.
class ClsDh : public ClsBase {
 public:
  static ClsDh* createNew();  // null when memory runs out

  /// The generator.
  int32_t get_G();
  /// The prime, in hex.
  void get_P(XString& out);

  /// Takes a known prime: 1 to 8 stand for 768, 1024, 1536, 2048, 3072, 4096, 6144 and 8192 bits.
  void UseKnownPrime(int32_t index);
  /// Makes a new prime of so many bits. It takes long.
  bool GenPG(int32_t bits, int32_t generator);
  /// Sets prime, in hex, and generator.
  bool SetPG(const XString& prime, int32_t generator);

  /// Draws a secret of so many bits and gives the number for the peer.
  bool CreateE(int32_t bits, XString& out);
  /// The shared secret, from the number of the peer.
  bool FindK(const XString& peerE, XString& out);

 private:
  TolvaneDh m_dh;
};

}  // namespace tolvane
