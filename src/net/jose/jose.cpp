/*
 * Signs and checks compact JSON tokens and converts their parts to and from base64url. An
 * algorithm name first becomes a JoseAlg; its kind decides between the MAC functions and those for
 * RSA and ECC keys, and its hashId selects the hash in both. All of them feed the signed bytes
 * through addSigned, so that signing and checking can't differ in what they cover. Digests and
 * MACs go into 64-byte buffers on the stack, enough for SHA-512. The checks keep a key that can't
 * be used (Error) apart from a signature that doesn't fit (Mismatch).
 */
#include "net/jose/jose.h"

#include <string.h>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/public_key.h"
#include "crypto/random/prng.h"
#include "crypto/rsa/rsa.h"
#include "text/base64.h"
#include "text/content_coding.h"
#include "text/unicode.h"

namespace tolvane {

// The first two letters choose the kind and the rest the hash: " HS384 " becomes "hs384", thus Mac
// with SHA-384. A name that fits nothing, even an empty one, ends as RsaPkcs1 with SHA-256, so
// that kind proves nothing until isKnown is true. "none" has a kind of its own but isn't known
// either, as "ne" is no hash size.
JoseAlg::JoseAlg(std::string_view alg) : hashId(kHashSha256) {
  name.append(trimmedView(alg));
  name.toLowerCase();
  const std::string_view text = name.view(), family = text.substr(0, 2), bits = text.substr(family.size());
  kind = family == "hs" ? Mac : text == "none" ? None : family == "es" ? Ecdsa : family == "ps" ? RsaPss : RsaPkcs1;
  isKnown = (kind != RsaPkcs1 || family == "rs") && (bits == "256" || bits == "384" || bits == "512");
  if (isKnown && bits != "256") hashId = bits == "384" ? kHashSha384 : kHashSha512;
}

// ---- Signatures ----

template <class State>
static void addSigned(const JoseSigned& text, State& state) {
  // The parts are hashed piece by piece, so they need not lie next to each other in memory.
  state.update(text.header.data(), text.header.size());
  state.update(".", 1);
  state.update(text.payload.data(), text.payload.size());
}

// Its length is the result.
static uint32_t joseMac(const JoseAlg& alg, const JoseSigned& text, std::string_view key, uint8_t out[64]) {
  const HmacKey macKey(alg.hashId, key.data(), key.size());
  HmacState state(macKey);
  addSigned(text, state);
  state.final(out);
  return macKey.length();
}

static bool checkNotEmpty(std::string_view key, LogBase& log) {
  // An empty secret would still give a MAC, one that anybody can compute.
  return !key.empty() || refuse("The key for the MAC is empty.", log);
}

// The text of a public key is no secret: a token under it is anybody's.
static bool checkMacKey(std::string_view key, LogBase& log) {
  if (!checkNotEmpty(key, log)) return false;
  std::string_view label = trimmedView(withoutUtf8Mark(key));
  if (label.starts_with("-----BEGIN ")) {
    // The search starts at 5 to pass the opening dashes: "-----BEGIN RSA PUBLIC KEY-----" is cut
    // to "-----BEGIN RSA PUBLIC KEY", which ends in a refused label. Other PEM labels, such as
    // those of private keys, pass as secrets.
    label = label.substr(0, label.find("-----", 5));
    if (!label.ends_with("PUBLIC KEY") && !label.ends_with("CERTIFICATE")) return true;
  } else {  // as JWK or in base64, as providers list it
    XBurnAfterUsing text;
    _qxPublicKey listed;
    // Most secrets are no key at all, and failing to load one is the good case here, so its
    // messages are dropped.
    LogNull quiet;
    text.setFromUtf8N(label.data(), label.size());
    if (!listed.loadAnyString(false, text, quiet) || listed.isPrivateKey()) return true;
  }
  return refuse("The key for the MAC is a public key, which everybody has.", log);
}

bool signJoseMac(const JoseAlg& alg, const JoseSigned& text, std::string_view key, DataBuffer& signature,
                 LogBase& log) {
  uint8_t mac[64];
  // joseMac fills the buffer while the arguments are evaluated, before append reads it. The empty
  // key is refused first, so nothing is computed for it.
  return checkNotEmpty(key, log) && signature.append(mac, joseMac(alg, text, key, mac));
}

JoseVerdict verifyJoseMac(const JoseAlg& alg, const JoseSigned& text, std::string_view key, const DataBuffer& signature,
                          LogBase& log) {
  if (!checkMacKey(key, log)) return JoseVerdict::Error;
  uint8_t mac[64];
  const uint32_t length = joseMac(alg, text, key, mac);
  // The comparison takes the same time wherever the first difference is; otherwise the time would
  // tell a sender how many leading bytes were right.
  return constantTimeEquals(mac, length, signature.getData(), signature.getSize()) ? JoseVerdict::Valid
                                                                                   : JoseVerdict::Mismatch;
}

static uint32_t hashSigned(const JoseAlg& alg, const JoseSigned& text, uint8_t out[64]) {
  HashState state(*hashEngineFor(alg.hashId));
  addSigned(text, state);
  state.final(out);
  return state.engine().digestLength;
}

// Whether the key is of the kind that the algorithm needs.
static bool checkKind(const JoseAlg& alg, const _qxPublicKey& key, LogBase& log) {
  // Every kind except Ecdsa counts as RSA here, so Mac and None have to be sorted out before a key
  // gets this far. Once this returns true, the callers use getRsaKey or getEccKey without a test
  // for null.
  const bool needsEcc = alg.kind == JoseAlg::Ecdsa;
  if (key.isRsa()) return !needsEcc || refuse("RSA key provided, but alg indicates ECC.", log);
  if (key.isEcc()) return needsEcc || refuse("ECC key provided, but alg indicates RSA.", log);
  return refuse("Private key is not RSA or ECC.", log);
}

// Other programs know each algorithm with one curve only.
static bool checkCurve(const JoseAlg& alg, const _qxPublicKey& key, LogBase& log) {
  StringBuffer curve;
  key.getEccKey()->getJwkCurveName(curve);
  // The curve follows from the hash, and the numbers don't always agree: ES512 goes with P-521.
  const char* const needed = alg.hashId == kHashSha384 ? "P-384" : alg.hashId == kHashSha512 ? "P-521" : "P-256";
  return curve.equalsIgnoreCase(needed) ||
         refuse("ECC private key's curve does not match the requested curve.", "eccCurve", curve, log);
}

bool signJose(const JoseAlg& alg, const JoseSigned& text, const _qxPublicKey& key, DataBuffer& signature,
              LogBase& log) {
  // The kind comes first, because checkCurve reads the ECC key without asking whether there is
  // one.
  if (!checkKind(alg, key, log) || (key.isEcc() && !checkCurve(alg, key, log))) return false;
  uint8_t hash[64];
  const uint32_t length = hashSigned(alg, text, hash);
  if (key.isEcc()) {
    _qxPrngR250 random;
    return key.getEccKey()->eccSignHash(hash, length, random, false, signature, log) ||
           refuse("ECC signature failed.", log);
  }
  const int padding = alg.kind == JoseAlg::RsaPss ? Rsa2::kPss : Rsa2::kPkcs1;
  return Rsa2::padAndSignHash(hash, length, padding, alg.hashId, *key.getRsaKey(), Rsa2::kPrivateKey, signature, log) ||
         refuse("RSA signature failed.", log);
}

JoseVerdict verifyJose(const JoseAlg& alg, const JoseSigned& text, const _qxPublicKey& key, const DataBuffer& signature,
                       LogBase& log) {
  if (!checkKind(alg, key, log)) return JoseVerdict::Error;
  uint8_t hash[64];
  const uint32_t length = hashSigned(alg, text, hash);
  if (key.isEcc()) {
    // Set by eccVerifyHash and read only after it returned true. A false return means that the
    // check could not be done, which is an Error; a finished check that says no is a Mismatch.
    bool valid;
    if (!key.getEccKey()->eccVerifyHash(signature.getData(), signature.getSize(), hash, length, valid, log)) {
      log.LogError("ECC signature verification failed.");
      return JoseVerdict::Error;
    }
    if (valid) return JoseVerdict::Valid;
    log.LogError("ECC signature does not match.");
    return JoseVerdict::Mismatch;
  }
  const int padding = alg.kind == JoseAlg::RsaPss ? Rsa2::kPss : Rsa2::kPkcs1;
  // The RSA check has one answer for all failures, so a signature that can't even be read is a
  // Mismatch here, not an Error.
  if (Rsa2::verifyHashStrict(signature.getData(), signature.getSize(), hash, length, padding, alg.hashId,
                             *key.getRsaKey(), log)) {
    return JoseVerdict::Valid;
  }
  log.LogError("RSA signature does not match.");
  return JoseVerdict::Mismatch;
}

bool appendSignedToken(const JoseAlg& alg, std::string_view header, std::string_view payload,
                       const _qxPublicKey& privateKey, StringBuffer& out, LogBase& log) {
  // The parts in text are views into out. They hold because signJose writes to a buffer of its own
  // and out grows only after it has returned.
  return appendCompactToken(header, payload, out, [&](const JoseSigned& text, DataBuffer& signature) {
    return signJose(alg, text, privateKey, signature, log);
  });
}

// ---- Texts ----

bool appendBase64Url(std::string_view bytes, StringBuffer& out) {
  if (!ContentCoding::encodeBase64Url(bytes.data(), bytes.size(), out)) return false;
  // Takes off the padding, whose length follows from the input: 4 bytes leave a remainder of 1, so
  // 2 signs go; with a remainder of 2 it is 1, and with 0 none.
  out.shorten(uint32_t(3 - bytes.size() % 3) % 3);
  return true;
}

// The digits of either alphabet in the standard one; false when there is another sign. The compiler makes vector code
// of this, since N is known.
template <size_t N>
static bool toStandardDigits(const char* in, uint8_t* out) {
  // Errors are collected instead of returned at once, since an early exit would keep the loop from
  // becoming vector code. The output is written even when the result is false; the caller then
  // doesn't advance and overwrites it.
  uint8_t wrong = 0;
  for (size_t i = 0; i < N; ++i) {
    const uint8_t c = uint8_t(in[i]);
    const uint8_t digit = c == '-' ? '+' : c == '_' ? '/' : c;
    // Setting bit 0x20 makes capitals small, and the unsigned wrap turns signs below "a" into
    // large numbers, so one comparison covers both ends of the range.
    const bool isAlnum = (uint8_t((c | 0x20) - 'a') < 26) | (uint8_t(c - '0') < 10);
    wrong |= !(isAlnum | (digit == '+') | (digit == '/'));
    out[i] = digit;
  }
  return !wrong;
}

// Digits of either alphabet are collected in a buffer of 4096 and decoded in whole groups of four.
// Blocks of 64 clean digits go in at once; a block with white space or padding in it goes sign by
// sign until the next clean one. The size of out grows only at the end, so a refused text adds
// nothing to it.
bool decodeBase64Url(std::string_view text, DataBuffer& out) {
  constexpr size_t kStep = 64;
  uint8_t digits[64 * kStep];
  size_t n = 0;
  uint8_t* const start = out.getAppendPtr(base64::decodedRoom(text.size()));
  uint8_t* to = start;
  if (!start) return false;
  const auto decodeGroups = [&] {
    // Up to three digits remain and move to the front, since a group may span two fillings: of
    // 4033 digits, 4032 are decoded and 1 is kept.
    const size_t whole = n & ~size_t{3};
    to = base64::decode(digits, whole, to);
    memmove(digits, digits + whole, n -= whole);
  };
  while (!text.empty()) {
    if (n + kStep > sizeof digits) decodeGroups();
    if (text.size() >= kStep && toStandardDigits<kStep>(text.data(), digits + n)) {
      text.remove_prefix(kStep);
      n += kStep;
      continue;
    }
    if (text[0] == '=') {
      // After the first "=" only more of them or white space may follow: "YQ==" passes, "YQ=a"
      // doesn't.
      if (text.find_first_not_of("= \t\r\n") != text.npos) return false;
      break;
    }
    if (toStandardDigits<1>(text.data(), digits + n)) {
      ++n;
    } else if (!isTextSpace(text[0])) {
      return false;
    }
    text.remove_prefix(1);
  }
  decodeGroups();
  // The last group may be short, as the padding is optional: 2 digits give 1 byte, 3 give 2.
  to = base64::decode(digits, n, to);
  return out.addToSize(uint32_t(to - start));
}

bool bytesToText(const DataBuffer& bytes, const XString& charset, XString& out, LogBase& log) {
  out.clear();
  if (ClsBase::appendBytesInCharsetName(charset, bytes, out, log) &&
      isValidUtf8(out.getUtf8(), out.getSizeUtf8(), UINT32_MAX))
    return true;
  // A failed conversion may have left part of the text, which must not pass for a result.
  out.clear();
  return false;
}

Ref<ClsJsonObject> decodeJoseHeader(std::string_view base64url, LogBase& log) {
  DataBuffer text;
  auto header = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  // Bytes that are no base64 or no JSON both end as null, and the new object is released with its
  // Ref.
  if (!header || !decodeBase64Url(base64url, text) || !header->loadJson(text, log)) return {};
  return header;
}

bool checkCritical(ClsJsonObject* header, LogBase& log) {
  // The mere presence of "crit" is enough, whatever it lists. A null header passes, so the caller
  // has to deal with one that could not be decoded.
  if (!header || !header->hasMember("crit")) return true;
  return refuse("The header lists critical extensions, and none is supported.", log);
}

}  // namespace tolvane
