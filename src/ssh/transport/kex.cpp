/*
 * Does the client's half of agreeing on a secret with the server, and stretches such a secret into
 * keys. A caller creates the object for the agreed method, sends what start writes, and gives the
 * server's value to finish, which adds the public values to the hash input, ours first, and writes
 * the secret as an SSH number. A group exchange needs takeGroup in between, whose reply then
 * carries our value. Each object holds the private value of one exchange, so start must have
 * succeeded before finish.
 */
#include "ssh/transport/kex.h"

#include <string.h>

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/curves/curve25519.h"
#include "crypto/curves/ecc_key.h"
#include "crypto/dh/dh.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/random/prng.h"
#include "crypto/random/random.h"
#include "ssh/transport/messages.h"

namespace tolvane {
namespace {

constexpr size_t kX25519Bytes = 32;

// A secret of fixed length, as the unsigned number that it is.
bool putSecretNumber(std::string_view bytes, SecretBytes& out) {
  mp_int number;
  // SSH numbers are signed and have no needless zeros: 32 bytes that begin with 0x80 are written
  // as 33, and 32 that begin with 0x00 and 0x7f as 31.
  return mp_int::loadUnsignedBytes(number, bytes.data(), bytes.size()) && sshPutMpInt(number, out);
}

class X25519Kex : public SshKex {
 public:
  ~X25519Kex() override { explicit_bzero(m_private, sizeof m_private); }

  bool start(DataBuffer& message, LogBase&) override {
    fillGlobalRandomBytes(sizeof m_private, m_private);
    x25519PublicKey(m_private, m_public);
    return message.appendChar(kSshKexValue) && sshPutString(ours(), message);
  }

  bool finish(std::string_view theirs, DataBuffer& hashed, SecretBytes& secret, LogBase& log) override {
    uint8_t shared[kX25519Bytes];
    if (theirs.size() != kX25519Bytes ||
        !x25519SharedSecret(m_private, reinterpret_cast<const uint8_t*>(theirs.data()), shared))
      return refuse("The server's public value is invalid.", log);
    const bool ok = sshPutString(ours(), hashed) && sshPutString(theirs, hashed) &&
                    putSecretNumber({reinterpret_cast<char*>(shared), sizeof shared}, secret);
    // Reached whether or not the writing worked, which is why ok is kept instead of returned at
    // once.
    explicit_bzero(shared, sizeof shared);
    return ok;
  }

 private:
  std::string_view ours() const { return {reinterpret_cast<const char*>(m_public), sizeof m_public}; }

  uint8_t m_private[kX25519Bytes], m_public[kX25519Bytes];
};

class CurveKex : public SshKex {
 public:
  explicit CurveKex(const char* curve) : m_curve(curve) {}

  bool start(DataBuffer& message, LogBase& log) override {
    _qxPrngR250 random;
    return m_key.generateNewKey_ecc(m_curve, random, log) && m_key.exportPublicPoint(m_public, log) &&
           message.appendChar(kSshKexValue) && sshPutString(m_public.view(), message);
  }

  bool finish(std::string_view theirs, DataBuffer& hashed, SecretBytes& secret, LogBase& log) override {
    _qxEccKey peer;
    DataBuffer point;
    SecretBytes shared;
    point.append(theirs);
    // Our own point is the pattern for the server's: the same length and the same first byte,
    // which tells the form of a point, as 4 does for uncompressed. After a successful start ours
    // isn't empty, so theirs has a first byte to read.
    if (theirs.size() != m_public.getSize() || theirs[0] != m_public.view()[0] ||
        !peer.loadSshPubKey(m_curve, point, log) || !m_key.sharedSecret(peer, shared, log))
      return refuse("The server's public value is invalid.", log);
    return sshPutString(m_public.view(), hashed) && sshPutString(theirs, hashed) &&
           putSecretNumber(shared.view(), secret);
  }

 private:
  const char* const m_curve;
  _qxEccKey m_key;
  DataBuffer m_public;
};

class GroupKex : public SshKex {
 public:
  GroupKex(int32_t group, int32_t hashId) : m_group(group), m_hashBits(int(hashDigestLength(hashId)) * 8) {}

  bool start(DataBuffer& message, LogBase& log) override {
    return m_dh.use_known_prime(m_group) && sendValue(kSshKexValue, message, log);
  }

  bool finish(std::string_view theirs, DataBuffer& hashed, SecretBytes& secret, LogBase& log) override {
    TolvaneBignum f;
    mp_int ours, peer, shared;
    if (!f.loadBytes(theirs.data(), theirs.size()) || !m_dh.find_K(f))
      return refuse("The server's public value is invalid.", log);
    return m_dh.m_E.toMpInt(ours) && f.toMpInt(peer) && m_dh.m_K.toMpInt(shared) && sshPutMpInt(ours, hashed) &&
           sshPutMpInt(peer, hashed) && sshPutMpInt(shared, secret);
  }

 protected:
  // A private value twice as long as the strength that the keys can have is enough.
  bool sendValue(uint8_t type, DataBuffer& message, LogBase& log) {
    mp_int e;
    // SHA-256 gives 2 * 256 = 512 bits, SHA-512 gives 1024, and SHA-1 with 2 * 160 = 320 is raised
    // to 512.
    return m_dh.create_E(std::max(2 * m_hashBits, 512), log) && m_dh.m_E.toMpInt(e) && message.appendChar(type) &&
           sshPutMpInt(e, message);
  }

  TolvaneDh m_dh;

 private:
  const int32_t m_group;
  const int m_hashBits;
};

class GroupExchangeKex : public GroupKex {
 public:
  GroupExchangeKex(int32_t hashId, bool oldRequest) : GroupKex(0, hashId), m_oldRequest(oldRequest) {}

  bool start(DataBuffer& message, LogBase&) override {
    // The new request has three numbers, 12 bytes, and the old one only the wanted size, 4 bytes.
    // They are kept because the hash must cover just what was sent.
    for (const uint32_t bits : {kMinBits, kWantedBits, kMaxBits})
      if (!m_oldRequest || bits == kWantedBits) m_numbers.appendUint32_be(bits);
    return message.appendChar(m_oldRequest ? kSshKexValue : kSshGexRequest) && message.appendDb(m_numbers);
  }

  bool wantsGroup() const override { return !m_hasGroup; }

  bool takeGroup(std::string_view message, DataBuffer& reply, LogBase& log) override {
    DataBuffer fields;
    fields.append(message.substr(1));
    uint32_t at = 0;
    mp_int p, g;
    if (!sshGetMpInt(fields, at, p) || !sshGetMpInt(fields, at, g))
      return refuse("The server's group is malformed.", log);
    const uint32_t bits = uint32_t(mp_int::countBits(p));
    log.LogDataUint32("groupBits", bits);
    // This becomes p - 1, and g must lie strictly between 1 and it: the powers of 1 are all 1, and
    // those of p - 1 only 1 and p - 1, so the secret could be guessed.
    mp_int last;
    if (bits < kMinBits || bits > kMaxBits || !p.isOdd() || mp_int::compareDigit(g, 1) <= 0 ||
        mp_int::subDigit(p, 1, last) != 0 || mp_int::compare(g, last) >= 0)
      return refuse("The server's group is unsafe.", log);
    TolvaneBignum prime, generator;
    // wantsGroup turns false only once the group is in place. The numbers then hold wish, p and g
    // in the order of the hash; a second call would add another group behind them.
    m_hasGroup = prime.fromMpInt(p) && generator.fromMpInt(g) && m_dh.set_pg(prime, generator);
    return m_hasGroup && sshPutMpInt(p, m_numbers) && sshPutMpInt(g, m_numbers) && sendValue(kSshGexValue, reply, log);
  }

  bool finish(std::string_view theirs, DataBuffer& hashed, SecretBytes& secret, LogBase& log) override {
    return hashed.appendDb(m_numbers) && GroupKex::finish(theirs, hashed, secret, log);
  }

 private:
  static constexpr uint32_t kMinBits = 2048, kWantedBits = 3072, kMaxBits = 8192;

  const bool m_oldRequest;
  bool m_hasGroup = false;
  DataBuffer m_numbers;  // the wish and the group, as the hash has them
};

}  // namespace

std::unique_ptr<SshKex> SshKex::create(const SshKexMethod& method, bool oldGroupRequest) {
  switch (method.kind) {
    case SshKexMethod::kX25519:
      return std::make_unique<X25519Kex>();
    case SshKexMethod::kCurve:
      return std::make_unique<CurveKex>(method.curve);
    case SshKexMethod::kFixedGroup:
      return std::make_unique<GroupKex>(method.group, method.hashId);
    case SshKexMethod::kGroupExchange:
      return std::make_unique<GroupExchangeKex>(method.hashId, oldGroupRequest);
  }
  return nullptr;
}

// Stands for the methods that never ask for a group: one that comes anyway is a failure.
bool SshKex::takeGroup(std::string_view, DataBuffer&, LogBase&) { return false; }

// Each round hashes the secret and the exchange hash; the first adds letter and session id, the
// later ones all output so far. For 48 bytes under SHA-256, round one gives 32, round two hashes
// these too and brings the output to 64, and the last 16 are cut off. Size 0 hashes nothing.
void sshDeriveKey(const HashEngine& hash, std::string_view secret, std::string_view exchangeHash, char letter,
                  std::string_view sessionId, size_t size, SecretBytes& out) {
  out.clear();
  uint8_t digest[64];
  while (out.getSize() < size) {
    HashState state(hash);
    state.update(secret.data(), secret.size());
    state.update(exchangeHash.data(), exchangeHash.size());
    if (out.isEmpty()) {
      state.update(&letter, 1);
      state.update(sessionId.data(), sessionId.size());
    } else {
      state.update(out.getData(), out.getSize());
    }
    state.final(digest);
    if (!out.append(digest, hash.digestLength)) break;
  }
  explicit_bzero(digest, sizeof digest);
  out.setDataSize(uint32_t(size));
}

}  // namespace tolvane
