// Every secret and every hash that a handshake needs.
#include <string.h>

#include <algorithm>
#include <string>

#include "core/log/refuse.h"
#include "crypto/bignum/limbs.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/random/random.h"
#include "net/tls/handshake_signatures.h"
#include "net/tls/tls_protocol.h"

namespace tolvane {

// --- The pseudo-random functions ------------------------------------------------------------------------------------

// Adds its output to what is there by exclusive or.
static void addPHash(int hashId, std::string_view secret, std::string_view seed, uint8_t* out, size_t outLength) {
  const HmacKey key(hashId, secret.data(), secret.size());
  uint8_t a[64], block[64];
  // `a` starts as the MAC of the seed. Each round puts out the MAC of `a` and the seed, then
  // replaces `a` by its own MAC.
  key.mac(seed.data(), seed.size(), a);
  while (outLength) {
    HmacState mac(key);
    mac.update(a, key.length());
    mac.update(seed.data(), seed.size());
    mac.final(block);
    // The last block may be cut: 48 bytes with SHA-256 take 32 from the first round and 16 from
    // the second.
    const size_t n = std::min<size_t>(outLength, key.length());
    for (size_t i = 0; i < n; ++i) out[i] ^= block[i];
    out += n, outLength -= n;
    key.mac(a, key.length(), a);
  }
  // A plain memset on arrays that are about to go out of use could be optimized away.
  explicit_bzero(a, sizeof a);
  explicit_bzero(block, sizeof block);
}

// `out` must not overlap the secret, because it is zeroed before the secret is read.
void TlsProtocol::prf(const DataBuffer& secret, const char* label, std::string_view seed, uint8_t* out,
                      size_t outLength) const {
  const std::string labelled = std::string(label).append(seed);
  const std::string_view whole = secret.view();
  // addPHash only combines with what is there, so the output has to start as zeros.
  memset(out, 0, outLength);
  if (m_minorVersion >= 3) return addPHash(transcriptHash(), whole, labelled, out, outLength);
  // The halves share the middle byte of an odd length.
  const size_t half = (whole.size() + 1) / 2;
  // A secret of 47 bytes gives a half of 24: MD5 takes bytes 0 to 23, SHA-1 bytes 23 to 46. The
  // second call is laid over the result of the first.
  addPHash(kHashMd5, whole.substr(0, half), labelled, out, outLength);
  addPHash(kHashSha1, whole.substr(whole.size() - half), labelled, out, outLength);
}

int TlsProtocol::transcriptHash() const {
  // The hash for Finished and for the extended master secret comes from here, and from TLS 1.2 on
  // the one inside prf too. A suite that doesn't ask for SHA-384 gets SHA-256.
  if (m_minorVersion < 3) return kHashSslHandshake;
  return m_cipherSuite.m_prfHash == kHashSha384 ? kHashSha384 : kHashSha256;
}

// What SSL 3.0 has instead: MD5(secret + SHA1("A" + secret + seed)), the same with "BB", and so on.
static void ssl3Prf(std::string_view secret, std::string_view seed, uint8_t* out, size_t blocks) {
  // Each block is one MD5 digest, so `out` needs 16 bytes per block: 3 blocks make the 48-byte
  // master secret, 16 the 256-byte key block.
  for (size_t i = 0; i < blocks; ++i, out += 16) {
    uint8_t digest[20];
    HashState sha(kSha1Engine), md5(kMd5Engine);
    const std::string letters(i + 1, char('A' + i));
    for (const std::string_view part : {std::string_view(letters), secret, seed}) sha.update(part.data(), part.size());
    sha.final(digest);
    md5.update(secret.data(), secret.size());
    md5.update(digest, sizeof digest);
    md5.final(out);
    explicit_bzero(digest, sizeof digest);
  }
}

// Its MAC over the transcript, for Finished and CertificateVerify: first with MD5, then with SHA-1.
static void ssl3TranscriptMac(std::string_view master, std::string_view transcript, std::string_view sender,
                              DataBuffer& out) {
  // The output is always 36 bytes, 16 from MD5 and then 20 from SHA-1.
  for (const HashEngine* engine : {&kMd5Engine, &kSha1Engine}) {
    const size_t padLength = engine == &kMd5Engine ? 48 : 40;
    const std::string inner(padLength, '\x36'), outer(padLength, '\x5C');
    uint8_t digest[20];
    HashState first(*engine), second(*engine);
    // The order is fixed by SSL 3.0, with the secret behind the data. CertificateVerify passes an
    // empty sender, which adds nothing.
    for (const std::string_view part : {transcript, sender, master, std::string_view(inner)})
      first.update(part.data(), part.size());
    first.final(digest);
    second.update(master.data(), master.size());
    second.update(outer.data(), padLength);
    // MD5 fills only 16 of the 20 bytes, so the engine's length counts here and not the size of
    // the array.
    second.update(digest, engine->digestLength);
    second.final(digest);
    out.append(digest, engine->digestLength);
    explicit_bzero(digest, sizeof digest);
  }
}

// A digest; kHashSslHandshake stands for MD5 and SHA-1, one after the other.
static void appendDigest(int hashId, std::string_view data, DataBuffer& out) {
  if (hashId != kHashSslHandshake) return hashBytesToDb(data.data(), data.size(), hashId, out);
  hashBytesToDb(data.data(), data.size(), kHashMd5, out);
  hashBytesToDb(data.data(), data.size(), kHashSha1, out);
}

// --- Secrets and keys -----------------------------------------------------------------------------------------------

// Both randoms, the client's first. False and a line with `purpose` when one is missing.
bool TlsProtocol::getRandoms(bool clientFirst, const char* purpose, DataBuffer& out, LogBase& log) const {
  const auto missing = [&](const char* side) {
    const std::string text = std::string("Failed to get ") + side + " random data for " + purpose + ".";
    return refuse(text.c_str(), log);
  };
  if (!m_clientHello || m_clientHello->m_random.getSize() != 32) return missing("client");
  const DataBuffer* server = nullptr;
  if (!getServerRandom(server, log)) return missing("server");
  const DataBuffer& client = m_clientHello->m_random;
  // The master secret and the signed parameters want the client's random first, the key expansion
  // the server's. `out` is not cleared, so callers hand in an empty buffer.
  return out.appendDb(clientFirst ? client : *server) && out.appendDb(clientFirst ? *server : client);
}

// A secret that RSA brought begins with the version of the ClientHello. Another one must not be answered at once, nor
// take another time, or the answers would help to decrypt: random bytes take its place, and the client's Finished is
// wrong.
static void replaceWrongVersion(DataBuffer& premaster, const TlsClientHello& hello) {
  uint8_t other[48] = {uint8_t(hello.m_majorVersion), uint8_t(hello.m_minorVersion)};
  // Drawn before anything is compared, so that a right version costs the same time as a wrong one.
  fillGlobalRandomBytes(46, other + 2);
  if (premaster.getSize() != sizeof other) return;
  uint8_t* const bytes = premaster.getData();
  // The mask has all bits set only if both version bytes match. For a hello of 3.3, a secret that
  // begins with 03 01 gives 0, and all 48 bytes are then taken from `other`.
  const auto right = uint8_t(limbs::maskIfEqual(bytes[0], other[0]) & limbs::maskIfEqual(bytes[1], other[1]));
  // Each byte is read from both sources and written back in either case, without a branch that
  // depends on the secret.
  for (size_t i = 0; i < sizeof other; ++i) bytes[i] = uint8_t((bytes[i] & right) | (other[i] & ~right));
  explicit_bzero(other, sizeof other);
}

bool TlsProtocol::computeMasterSecret(LogBase& log) {
  if (!m_serverHello) return refuse("Cannot compute master secret without ServerHello.", log);
  if (!m_clientHello) return refuse("Cannot compute master secret without ClientHello.", log);
  DataBuffer randoms;
  if (!getRandoms(true, "computing master secret", randoms, log)) return false;
  // A resumed session brings its master secret along, so there is nothing to compute; the hellos
  // and randoms are still required.
  if (m_resumingSession) return true;

  // Has to happen before the secret is used, so that a wrong version shows only later, in
  // Finished.
  if (m_isServer && m_premasterHasVersion) replaceWrongVersion(m_premasterSecret, *m_clientHello);
  uint8_t master[48];
  const std::string_view premaster = m_premasterSecret.view();
  if (m_minorVersion == 0) {
    ssl3Prf(premaster, randoms.view(), master, 3);
  } else if (m_extendedMasterSecret) {
    DataBuffer sessionHash;
    // The hash covers the messages up to the key exchange and no later one. The length must have
    // been recorded by then, or both sides would get different secrets.
    appendDigest(transcriptHash(), m_handshakeMessages.view().substr(0, m_transcriptLenAfterKeyExchange), sessionHash);
    prf(m_premasterSecret, "extended master secret", sessionHash.view(), master, sizeof master);
  } else {
    prf(m_premasterSecret, "master secret", randoms.view(), master, sizeof master);
  }
  m_masterSecret.secureClear();
  const bool kept = m_masterSecret.append(master, sizeof master);
  explicit_bzero(master, sizeof master);
  // The premaster secret is gone after this, so the computation can't be repeated without a new
  // key exchange.
  m_premasterSecret.secureClear();
  return kept;
}

// The results only become the pending parameters of both directions; nothing here puts them to
// use. computeMasterSecret, or a resumed session, must have supplied the master secret first.
bool TlsProtocol::derive_keys(bool isClient, TlsIo& io) {
  LogBase& log = io.log;
  DataBuffer randoms;
  if (!getRandoms(false, "deriving keys", randoms, log)) {
    sendFatalAlert(kAlertInternalError, io);
    return false;
  }
  if (m_masterSecret.getSize() != 48) {
    log.LogError("Master secret not set.");
    sendFatalAlert(kAlertIllegalParameter, io);
    return false;
  }
  uint8_t block[256];
  if (m_minorVersion == 0)
    ssl3Prf(m_masterSecret.view(), randoms.view(), block, 16);
  else
    prf(m_masterSecret, "key expansion", randoms.view(), block, sizeof block);

  const TlsCipherSuite& suite = m_cipherSuite;
  const auto makeKeys = [&](bool ofClient, bool forSending) {
    const uint8_t* const macKeys = block;
    // The block holds both MAC keys, then both keys, then both IVs, the client's first in each
    // pair. With lengths of 20, 16 and 16 the keys start at 40, the IVs at 72, and the server's
    // key at 56. Twice the sum of the three lengths must fit into 256 bytes.
    const uint8_t* const keys = macKeys + 2 * suite.m_macLength;
    const uint8_t* const ivs = keys + 2 * suite.m_keyLength;
    const uint32_t side = ofClient ? 0 : 1;
    auto params = std::make_shared<TlsSecurityParams>();
    const bool made = params->setKeys(suite, m_minorVersion, forSending, macKeys + side * suite.m_macLength,
                                      keys + side * suite.m_keyLength, ivs + side * suite.m_ivLength, log);
    return made ? params : nullptr;
  };
  // Each side writes with its own half and reads with the other's, so one end's write keys are the
  // other end's read keys.
  m_pendingWriteParams = makeKeys(isClient, true);
  m_pendingReadParams = makeKeys(!isClient, false);
  // makeKeys refers to `block` and doesn't hold a copy, so the wiping must come after both calls.
  explicit_bzero(block, sizeof block);
  return m_pendingWriteParams && m_pendingReadParams;
}

// --- What proves the handshake --------------------------------------------------------------------------------------

bool TlsProtocol::calc_finished(bool wholeTranscript, bool ofClient, DataBuffer& out, TlsIo& io) {
  out.clear();
  if (m_masterSecret.getSize() != 48) {
    io.log.LogError("Master secret is not ready.");
    sendFatalAlert(kAlertIllegalParameter, io);
    return false;
  }
  std::string_view transcript = m_handshakeMessages.view();
  // Cuts the transcript back to the recorded mark, since later messages would change the hash. A
  // mark of 0 counts as not set, and then the whole transcript is used.
  if (!wholeTranscript && m_transcriptLenAtFinished) transcript = transcript.substr(0, m_transcriptLenAtFinished);
  if (m_minorVersion == 0) {
    ssl3TranscriptMac(m_masterSecret.view(), transcript, ofClient ? "CLNT" : "SRVR", out);
    return true;
  }
  DataBuffer hash;
  appendDigest(transcriptHash(), transcript, hash);
  uint8_t verifyData[12];
  // TLS takes 12 bytes for either side; only the label tells the client's value from the server's.
  prf(m_masterSecret, ofClient ? "client finished" : "server finished", hash.view(), verifyData, sizeof verifyData);
  return out.append(verifyData, sizeof verifyData);
}

bool TlsProtocol::buildFinished(bool asClient, TlsIo& io) {
  const Ref<TlsFinished> finished(new TlsFinished);
  (asClient ? m_clientFinished : m_serverFinished) = finished;
  // The transcript must hold every message before this Finished but not the Finished itself, as
  // the other side computes it the same way.
  return calc_finished(true, asClient, finished->m_verifyData, io);
}

bool TlsProtocol::calcCertVerify(bool forSending, int hashId, DataBuffer& hash, LogBase& log) const {
  hash.clear();
  std::string_view transcript = m_handshakeMessages.view();
  // When checking, the transcript may already contain the CertificateVerify itself, which its
  // signature can't cover, so it is cut at the mark. When sending, all of it counts.
  if (!forSending) transcript = transcript.substr(0, m_transcriptLenAtCertVerify);
  if (transcript.empty()) return refuse("No handshake data for CertificateVerify hash.", log);
  // SSL 3.0 ignores hashId and gives the 36 bytes of both MACs, which depend on the master secret;
  // that must be computed first.
  if (m_minorVersion == 0)
    ssl3TranscriptMac(m_masterSecret.view(), transcript, {}, hash);
  else
    appendDigest(hashId, transcript, hash);
  return true;
}

bool TlsProtocol::composeVerifyData(uint32_t sigAlg, DataBuffer& hash, int& hashId, LogBase& log) const {
  if (!m_clientHello) return refuse("No client hello.", log);
  if (!m_serverHello) return refuse("No server hello.", log);
  if (!m_serverKeyExchange) return refuse("No server key exchange.", log);
  constexpr uint32_t rsa = 1;
  // Before TLS 1.2 the message names no hash: RSA signs the MD5 and SHA-1 pair, other keys SHA-1
  // alone. From TLS 1.2 on, the code in the message replaces this choice.
  hashId = sigAlg == rsa ? int{kHashSslHandshake} : int{kHashSha1};
  if (m_minorVersion >= 3) {
    const uint32_t code = m_serverKeyExchange->m_hashAlg;
    hashId = hashIdOf(code);
    if (!hashId) {
      log.LogDataUint32("sigAlg", sigAlg);
      return refuse("Unsupported server key exchange hash algorithm", "serverKeyExchangeHashAlg", code, log);
    }
  }
  DataBuffer data;
  // The signed data is the client's random, the server's random and then the parameters exactly as
  // received. Binding the randoms in keeps a signature from being reused in another handshake.
  if (!getRandoms(true, "the server key exchange", data, log) || !data.appendDb(m_serverKeyExchange->m_params))
    return false;
  hash.clear();
  appendDigest(hashId, data.view(), hash);
  return true;
}

}  // namespace tolvane
