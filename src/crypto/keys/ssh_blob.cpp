/*
 * Converts between a key holder and the pair of SSH blobs, one public and one private. The public
 * blob begins with the name of the key type and the private one holds bare fields, so it can be
 * read only with the public one beside it. publicKeyBlobsToKey takes the name, and readKey picks
 * the reader for it, which goes on from the next field in both blobs. The writers put the fields
 * in the order in which the readers take them, so a change to one side needs the same change to
 * the other.
 */
#include "crypto/keys/ssh_blob.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/rsa/rsa.h"
#include "crypto/secret.h"

namespace tolvane {
namespace {

// A blob, read from its start.
class Fields {
 public:
  // Keeps a reference to the blob and a position that moves on with the reads, so the order of
  // calls is the order of the fields. Slices from string() point into the blob, which must outlive
  // them.
  explicit Fields(const DataBuffer& blob) : m_blob(blob) {}
  bool string(std::string_view& out) { return sshGetSlice(m_blob, m_position, out); }
  bool numbers(std::initializer_list<mp_int*> out) {
    // Stops at the first number that cannot be read; those before it are already filled.
    return std::all_of(out.begin(), out.end(),
                       [this](mp_int* number) { return sshGetMpInt(m_blob, m_position, *number); });
  }

 private:
  const DataBuffer& m_blob;
  uint32_t m_position = 0;
};

// `secret` is null for a public key.
bool readRsa(Fields& open, Fields* secret, rsa_key& key) {
  mp_int e, n, d, p, q, qInv;
  if (!open.numbers({&e, &n}) || n.isZero()) return false;
  // The modulus that results from the private numbers must equal the n of the public blob.
  // Otherwise the two blobs belong to different keys, and the pair is refused.
  if (secret && (!secret->numbers({&d, &p, &q, &qInv}) || !Rsa2::keyFromComponents(p, q, 0, d, qInv, key) ||
                 mp_int::compare(key.n, n) != 0))
    return false;
  key.e = std::move(e);  // of any length
  key.n = std::move(n);
  return true;
}

// The private blob holds x alone; p, q, g and y come from the public blob in either case.
bool readDsa(Fields& open, Fields* secret, dsa_key& key) {
  key.keyType = secret != nullptr;
  return open.numbers({&key.p, &key.q, &key.g, &key.y}) && !key.p.isZero() && (!secret || secret->numbers({&key.x}));
}

bool readEcc(Fields& open, Fields* secret, _qxEccKey& key, LogBase& log) {
  std::string_view curveName, point, number;
  // The curve has a field of its own after the type name: "nistp256" follows
  // "ecdsa-sha2-nistp256".
  if (!open.string(curveName) || !open.string(point)) return false;
  const StringBuffer curve(curveName);
  if (!secret) return key.loadSshPubKey(curve.getString(), SecretBytes(point), log);
  return secret->string(number) &&
         key.loadPrivateFromPuttySsh(curve.getString(), SecretBytes(number), SecretBytes(point), log);
}

bool readEd25519(Fields& open, Fields* secret, _qxPublicKey& holder) {
  std::string_view point, seedBytes;
  if (!open.string(point) || point.size() != kEd25519KeyBytes) return false;
  if (!secret) return holder.createKeyOfType(_qxPublicKey::kEd25519) && holder.getEd25519Key()->m_public.append(point);
  if (!secret->string(seedBytes) || seedBytes.size() > kEd25519KeyBytes) return false;
  SecretBytes seed(seedBytes);  // older PuTTY takes it for a little-endian number and drops the zeros at its end
  // A seed that ends in two zero bytes may arrive as 30 bytes and gets 32 - 30 = 2 zeros back.
  // setEd25519Key computes the public half from the seed, so the comparison at the end refuses a
  // point that belongs to another seed.
  return seed.appendCharN(0, kEd25519KeyBytes - seedBytes.size()) &&
         holder.setEd25519Key(reinterpret_cast<const uint8_t*>(point.data()), seed.getData(), nullptr) &&
         holder.getEd25519Key()->m_public.view() == point;
}

bool readKey(const StringBuffer& type, Fields& open, Fields* secret, _qxPublicKey& key, LogBase& log) {
  // A certificate has more fields ahead of the key's, and would be misread.
  if (type.containsSubstring("-cert-")) return false;
  // Matched loosely, so that names such as "rsa-sha2-256" are taken as well as "ssh-rsa". Names
  // beginning with "ecdsa-" do not get caught here, as "ecdsa" does not contain "rsa".
  if (type.containsSubstringNoCase("rsa"))
    return key.createKeyOfType(_qxPublicKey::kRsa) && readRsa(open, secret, *key.getRsaKey());
  if (type.beginsWith("ecdsa-"))
    return key.createKeyOfType(_qxPublicKey::kEcc) && readEcc(open, secret, *key.getEccKey(), log);
  if (type.equals("ssh-ed25519")) return readEd25519(open, secret, key);
  return key.createKeyOfType(_qxPublicKey::kDsa) && readDsa(open, secret, *key.getDsaKey());
}

bool putNumbers(std::initializer_list<const mp_int*> numbers, DataBuffer& out) {
  return std::all_of(numbers.begin(), numbers.end(),
                     [&out](const mp_int* number) { return sshPutMpInt(*number, out); });
}

}  // namespace

bool publicKeyBlobsToKey(const DataBuffer& publicBlob, const DataBuffer& privateBlob, bool publicOnly,
                         _qxPublicKey& key, LogBase& log) {
  // With publicOnly the private blob is not read at all and may be empty.
  Fields open(publicBlob), secret(privateBlob);
  if (std::string_view name; open.string(name)) {
    const StringBuffer type(name);
    log.LogDataSbMax("keyType", type, 100);
    if (readKey(type, open, publicOnly ? nullptr : &secret, key, log)) return true;
  }
  // A reader may fail after it has created the key and filled part of it, so the holder is emptied
  // here for all of them.
  key.clear();
  return refuse("Parse failure.", log);
}

bool keyToPublicKeyBlob(const _qxPublicKey& key, DataBuffer& out, LogBase& log) {
  out.clear();
  // The exponent goes before the modulus, the reverse of PKCS#1.
  if (const rsa_key* rsa = key.getRsaKey()) return sshPutString("ssh-rsa", out) && putNumbers({&rsa->e, &rsa->n}, out);
  if (const dsa_key* dsa = key.getDsaKey())
    return sshPutString("ssh-dss", out) && putNumbers({&dsa->p, &dsa->q, &dsa->g, &dsa->y}, out);
  if (const _qxEccKey* ecc = key.getEccKey()) return ecc->toSshPublicKeyBlob(out, log);
  if (const _qxEd25519* ed25519 = key.getEd25519Key())
    return sshPutString("ssh-ed25519", out) && sshPutString(ed25519->m_public.view(), out);
  return refuse("No public key.", log);
}

bool keyToPrivateKeyBlob(const _qxPublicKey& key, DataBuffer& out, LogBase& log) {
  out.setSecureFlag(true);
  out.clear();
  if (!key.isPrivateKey()) return refuse("Not a private key.", log);
  // The format has room for two primes, so a key with more cannot be written.
  if (const rsa_key* rsa = key.getRsaKey())
    return rsa->hasTwoPrimes(log) && putNumbers({&rsa->d, &rsa->p, &rsa->q, &rsa->qInv}, out);
  if (const dsa_key* dsa = key.getDsaKey()) return sshPutMpInt(dsa->x, out);
  if (const _qxEccKey* ecc = key.getEccKey()) return sshPutMpInt(ecc->m_k, out);
  // RSA, DSA and curve keys have returned by now, which leaves Ed25519 as the kind of this private
  // key.
  return sshPutString(key.getEd25519Key()->m_private.view(), out);
}

// The result points into the blob, so it is valid only while the blob lives unchanged.
std::string_view sshKeyTypeOf(const DataBuffer& publicBlob) {
  std::string_view type;
  Fields(publicBlob).string(type);
  return type;
}

}  // namespace tolvane
