/*
 * Makes ECC keys, derives shared secrets, and signs and verifies hashes for callers who pass key
 * objects and encoded text. Each public method opens a MethodFrame, whose log the helpers write
 * to, copies the caller's keys into holders of its own and leaves the mathematics to _qxEccKey.
 * Hashes and signatures are decoded on the way in, and results are encoded on the way out.
 * Failures come back as null, false or -1.
 */
#include "crypto/curves/cls_ecc.h"

#include <new>

#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "crypto/encode_by_name.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/cls_public_key.h"
#include "crypto/random/cls_prng.h"
#include "crypto/secret.h"
#include "text/decode_key.h"

namespace tolvane {

// The first draw makes a new Prng seed itself.
static _qxPrng* seededGenerator(ClsPrng* prng, LogBase& log) {
  SecretBytes discarded;
  // The draw has to come before getPrng, which would otherwise hand out a generator that may not
  // be seeded yet. The 8 bytes themselves are not used.
  if (ClsBase::checkObjectArg(prng, log) && prng->genRandomInto(8, discarded, log)) return prng->getPrng(log);
  log.LogError("Failed to generate random bytes.");
  return nullptr;
}

// The key travels as DER into the new object. Until release() the Ref owns that object, so a
// failure in any step frees it and the caller gets null.
static ClsPrivateKey* newPrivateKey(const _qxEccKey& key, LogBase& log) {
  SecretBytes der;
  auto result = Ref<ClsPrivateKey>::adopt(ClsPrivateKey::createNew());
  return result && key.toEccPkcs1PrivateKeyDer(der, log) && result->loadAnyDer(der, log) ? result.release() : nullptr;
}

// A private key object without a key in it is refused here too, by the test for an empty copy.
static bool copyKey(ClsPrivateKey* key, _qxPublicKey& out, LogBase& log) {
  return (ClsBase::checkObjectArg(key, log) && key->copyKeyTo(out, log) && !out.isEmpty()) ||
         refuse("Private key is invalid.", log);
}

static bool copyKey(ClsPublicKey* key, _qxPublicKey& out, LogBase& log) {
  return (ClsBase::checkObjectArg(key, log) && key->copyPublicKeyTo(out, log)) || refuse("Public key is invalid.", log);
}

static bool encode(const DataBuffer& bytes, const XString& encoding, XString& out, LogBase& log) {
  return encodeByName(bytes, encoding, out, log) || refuse("Failed to encode result.", log);
}

// Null when memory runs out, instead of an exception.
ClsEcc* ClsEcc::createNew() { return new (std::nothrow) ClsEcc; }

ClsPrivateKey* ClsEcc::GenEccKey(const XString& curveName, ClsPrng* prng) {
  MethodFrame frame(*this, "GenEccKey");
  if (frame.log.m_verboseLogging) frame.log.LogDataX("curveName", curveName);
  _qxPrng* generator = seededGenerator(prng, frame.log);
  _qxEccKey key;
  if (!generator || !key.generateNewKey_ecc(curveName.getUtf8(), *generator, frame.log)) return nullptr;
  return frame.done(newPrivateKey(key, frame.log));
}

// Needs no generator, since the caller supplies K. The verbose log gets the curve name and the
// encoding but not K.
ClsPrivateKey* ClsEcc::GenEccKey2(const XString& curveName, const XString& encodedK, const XString& encoding) {
  MethodFrame frame(*this, "GenEccKey2");
  if (frame.log.m_verboseLogging) {
    frame.log.LogDataX("curveName", curveName);
    frame.log.LogDataX("encoding", encoding);
  }
  _qxEccKey key;
  if (!key.generateNewKey2_ecc(curveName.getUtf8(), encodedK.getUtf8(), encoding.getUtf8(), frame.log)) return nullptr;
  return frame.done(newPrivateKey(key, frame.log));
}

bool ClsEcc::SharedSecretENC(ClsPrivateKey* privateKey, ClsPublicKey* publicKey, const XString& encoding,
                             XString& out) {
  MethodFrame frame(*this, "SharedSecretENC");
  // Cleared before the first check, so a call that fails early does not leave an older result
  // behind.
  out.clear();
  _qxPublicKey own, peer;
  if (!copyKey(privateKey, own, frame.log) || !copyKey(publicKey, peer, frame.log)) return false;
  // Tested before getEccKey() is used below, because the copied keys may be of another kind.
  if (!own.isEcc() || !peer.isEcc()) return refuse("One or both keys are not ECC keys.", frame.log);
  SecretBytes secret;
  return frame.done(own.getEccKey()->sharedSecret(*peer.getEccKey(), secret, frame.log) &&
                    encode(secret, encoding, out, frame.log));
}

bool ClsEcc::SignHashENC(const XString& encodedHash, const XString& encoding, ClsPrivateKey* key, ClsPrng* prng,
                         XString& out) {
  MethodFrame frame(*this, "SignHashENC");
  out.clear();
  _qxPrng* generator = seededGenerator(prng, frame.log);
  _qxPublicKey holder;
  DataBuffer hash, signature;
  // Generator, key and hash must all be good before anything is signed; each failure leaves out
  // empty.
  if (!generator || !copyKey(key, holder, frame.log)) return false;
  if (!holder.isEcc()) return refuse("The key is not an ECC key.", frame.log);
  if (!decodeKey(encodedHash, encoding, hash, frame.log)) return refuse("Invalid encoded hash.", frame.log);
  return frame.done(
      holder.getEccKey()->eccSignHash(hash.getData(), hash.getSize(), *generator, true, signature, frame.log) &&
      encode(signature, encoding, out, frame.log));
}

// The return value says whether the check could be made at all, and valid says how it came out. A
// signature that doesn't match is therefore no failure, while one that can't be decoded is.
static bool verify(const XString& encodedHash, const XString& encodedSignature, const XString& encoding,
                   ClsPublicKey* key, bool& valid, LogBase& log) {
  _qxPublicKey holder;
  DataBuffer hash, signature;
  if (!copyKey(key, holder, log)) return false;
  if (!holder.isEcc()) return refuse("The public key is not an ECC key.", log);
  if (!decodeKey(encodedHash, encoding, hash, log)) return refuse("Invalid encoded hash.", log);
  if (!decodeKey(encodedSignature, encoding, signature, log)) return refuse("Invalid encoded signature.", log);
  return holder.getEccKey()->eccVerifyHash(signature.getData(), signature.getSize(), hash.getData(), hash.getSize(),
                                           valid, log) ||
         refuse("Error in verifying hash.  Perhaps the signature is not a valid ECC signature.", log);
}

// Returns 1 for a valid signature, 0 for an invalid one and -1 if no check was possible. A caller
// who tests only for nonzero would take -1 for valid.
int32_t ClsEcc::VerifyHashENC(const XString& encodedHash, const XString& encodedSignature, const XString& encoding,
                              ClsPublicKey* key) {
  MethodFrame frame(*this, "VerifyHashENC");
  bool valid;
  // valid has no value until verify succeeds, so it must not be read before this test.
  if (!verify(encodedHash, encodedSignature, encoding, key, valid, frame.log)) return -1;
  frame.log.LogInfo(valid ? "Signature is valid" : "Signature is invalid");
  frame.quiet();
  return valid;
}

}  // namespace tolvane
