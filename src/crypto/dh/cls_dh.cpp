/*
 * Wraps the key agreement object for callers that pass text: hex is decoded into big numbers,
 * handed to m_dh, and its results are encoded back. A group must be set first, then CreateE leaves
 * the private exponent in m_dh, where FindK needs it.
 */
#include "crypto/dh/cls_dh.h"

#include <new>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "crypto/secret.h"
#include "text/decode_key.h"

namespace tolvane {

// Gives the bit count in two bytes, then the value: 5 has 3 bits and becomes 000305.
static bool writeNumber(const TolvaneBignum& number, XString& out) {
  SecretBytes bytes;
  out.clear();
  return number.appendBitPrefixed(bytes) && bytes.encodeDB("hex", out.getUtf8Sb_rw());
}

ClsDh* ClsDh::createNew() { return new (std::nothrow) ClsDh; }

int32_t ClsDh::get_G() {
  const CritSecExitor lock(this);
  return int32_t(m_dh.m_g.getUint32());
}

void ClsDh::get_P(XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  if (m_dh.m_p.bitCount() > 1) writeNumber(m_dh.m_p, out);
}

void ClsDh::UseKnownPrime(int32_t index) {
  MethodFrame frame(*this, "UseKnownPrime");
  // An index outside 1 to 8 selects the 1024-bit prime; the generator becomes 2.
  m_dh.use_known_prime(index);
  frame.quiet();
}

bool ClsDh::GenPG(int32_t bits, int32_t generator) {
  MethodFrame frame(*this, "GenPG");
  // Any generator but 5 is replaced by 2. Once bits is within 8 to 32000 the old group is cleared,
  // so a failed search leaves none.
  if (m_dh.gen_pg(bits, generator)) return frame.done(true);
  frame.log.LogDataLong("numBits", bits);
  return refuse("No safe prime of this size can be made.", frame.log);
}

bool ClsDh::SetPG(const XString& prime, int32_t generator) {
  MethodFrame frame(*this, "SetPG");
  DataBuffer bytes;
  TolvaneBignum p, g;
  if (!decodeKey(prime.view(), "hex", bytes, frame.log)) return refuse("Invalid hex input.", frame.log);
  if (!p.loadBitPrefixed(bytes.getData(), bytes.getSize())) return refuse("Invalid P.", frame.log);
  // The sign is tested before the cast, which would turn -1 into 4294967295.
  if (generator < 1 || !g.setUint32(uint32_t(generator))) return refuse("Invalid G.", frame.log);
  // Only P's length is judged here, up to 16384 bits; CreateE refuses an even P or one below 6.
  if (m_dh.set_pg(p, g)) return frame.done(true);
  frame.log.LogDataUint32("numBits", p.bitCount());
  return refuse("Invalid P.", frame.log);
}

bool ClsDh::CreateE(int32_t bits, XString& out) {
  MethodFrame frame(*this, "CreateE");
  out.clear();
  return frame.done(m_dh.create_E(bits, frame.log) && writeNumber(m_dh.m_E, out));
}

bool ClsDh::FindK(const XString& peerE, XString& out) {
  MethodFrame frame(*this, "FindK");
  out.clear();
  out.setSecureX(true);
  DataBuffer bytes;
  TolvaneBignum e;
  if (!decodeKey(peerE.view(), "hex", bytes, frame.log) || !e.loadBitPrefixed(bytes.getData(), bytes.getSize()))
    return refuse("Input is not a bignum.", frame.log);
  // With P = 23, 21 is the highest E accepted.
  if (!m_dh.find_K(e)) {
    frame.log.LogError("Failed to find K.");
    return refuse("CreateE must have been called, and the other side's E must lie from 2 to P - 2.", frame.log);
  }
  return frame.done(writeNumber(m_dh.m_K, out) || refuse("Failed to write output bignum.", frame.log));
}

}  // namespace tolvane
