// Crypt2: digests, MACs and checksums.
#include "core/bytes/checksum.h"
#include "core/log/refuse.h"
#include "crypto/cipher/poly1305.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "pki/crypt2/cls_crypt2.h"
#include "pki/crypt2/crypt2_arguments.h"

namespace tolvane {

// ---- whole messages ----

std::optional<ChosenDigest> ClsCrypt2::newDigest(NamedAlgorithm hash, LogBase& log) {
  // Whole messages, files, pieces and salted keys all get their digest here, with the object's
  // current settings. The result is empty when no digest could be made, so callers test it before
  // use.
  return ChosenDigest::create(hash, m_havalRounds, get_KeyLength(), log);
}

bool ClsCrypt2::hashBytes(const DataBuffer& data, DataBuffer& out, LogBase& log) {
  auto digest = newDigest(m_hashId, log);
  if (!digest) return false;
  digest->update(data.view());
  // final adds the digest behind whatever out already holds, which deriveOpenSslKeyIv builds on.
  // Nothing here clears out first.
  return digest->final(out);
}

bool ClsCrypt2::HashBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "HashBytes");
  return frame.done(hashBytes(data, out, frame.log));
}

bool ClsCrypt2::HashBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "HashBytesENC");
  DataBuffer digest;
  return frame.done(hashBytes(data, digest, frame.log) && encodeResult(digest, out, frame.log));
}

bool ClsCrypt2::HashString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "HashString");
  DataBuffer data;
  // The hash covers the bytes of the converted text, so the same text can give another digest
  // under another charset.
  return frame.done(textToBytes(text, data, frame.log) && hashBytes(data, out, frame.log));
}

bool ClsCrypt2::HashStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "HashStringENC");
  DataBuffer data, digest;
  return frame.done(textToBytes(text, data, frame.log) && hashBytes(data, digest, frame.log) &&
                    encodeResult(digest, out, frame.log));
}

bool ClsCrypt2::HashBdENC(ClsBinData* data, XString& out) {
  Crypt2Frame frame(*this, "HashBdENC");
  DataBuffer bytes, digest;
  // The bytes are copied out of the object first, so hashing works on a buffer that belongs to
  // this call.
  return frame.done(copyBytesOf(data, bytes, frame.log) && hashBytes(bytes, digest, frame.log) &&
                    encodeResult(digest, out, frame.log));
}

// ---- files ----

bool ClsCrypt2::hashFile(const XString& path, DataBuffer& out, ProgressEvent* events, LogBase& log) {
  log.LogDataX("filename", path);
  FileDataSource file;
  // The file is opened first because its size is the total that the progress monitor needs.
  if (!file.openDataSourceFile(path, log)) return false;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, file.getFileSize64(log));
  XString name;
  get_HashAlgorithm(name);
  log.LogDataX("hashAlg", name);
  auto digest = newDigest(m_hashId, log);
  // The source is handed to the digest directly, so the file is not loaded into a buffer here as
  // the other inputs are.
  if (!digest || !digest->digestSource(file, out, progress.getPm(), log)) return false;
  progress.consumeRemaining(log);
  return true;
}

bool ClsCrypt2::HashFile(const XString& path, DataBuffer& out, ProgressEvent* events) {
  Crypt2Frame frame(*this, "HashFile");
  return frame.done(hashFile(path, out, events, frame.log));
}

bool ClsCrypt2::HashFileENC(const XString& path, XString& out, ProgressEvent* events) {
  Crypt2Frame frame(*this, "HashFileENC");
  DataBuffer digest;
  return frame.done(hashFile(path, digest, events, frame.log) && encodeResult(digest, out, frame.log));
}

// ---- messages in pieces ----

static int32_t familyOf(int32_t hashId) {
  // The three hashes share one place among the open digests. A message begun under SHA-256 goes on
  // as SHA-256 even if HashAlgorithm is changed to SHA-512 before the next piece, and HashFinal
  // then gives its 32 bytes. A change to a hash outside the three finds another place and leaves
  // the first digest open.
  return hashId == kHashSha384 || hashId == kHashSha512 ? kHashSha256 : hashId;
}

// Feeds one piece to the open digest of the current family. A first piece replaces a digest that
// is still open; a later piece with none open starts one, so HashMoreBytes also works without
// HashBeginBytes.
bool ClsCrypt2::hashPiece(bool isFirst, const DataBuffer& data, LogBase& log) {
  const int32_t family = familyOf(m_hashId.load());
  auto open = m_openDigests.find(family);
  if (isFirst || open == m_openDigests.end()) {
    // The new digest is made before the map is touched, so if that fails, a digest that is already
    // open stays as it was.
    const auto digest = newDigest(m_hashId, log);
    if (!digest) return false;
    // open may be the end of the map or point to the digest that is being replaced, so it is set
    // anew for the update below.
    open = m_openDigests.insert_or_assign(family, *digest).first;
  }
  open->second.update(data.view());
  return true;
}

bool ClsCrypt2::hashFinal(DataBuffer& out, LogBase& log) {
  // Taking the entry out ends the message: the next piece starts a new digest, and a second
  // HashFinal does not find the old one.
  auto open = m_openDigests.extract(familyOf(m_hashId.load()));
  // With no digest open, out gets nothing, and the answer is only whether the current hash exists.
  return open ? open.mapped().final(out) : checkHashExists(m_hashId, log);
}

bool ClsCrypt2::HashBeginBytes(const DataBuffer& data) {
  Crypt2Frame frame(*this, "HashBeginBytes");
  return frame.done(hashPiece(true, data, frame.log));
}

bool ClsCrypt2::HashBeginString(const XString& text) {
  Crypt2Frame frame(*this, "HashBeginString");
  DataBuffer data;
  // The text is converted first, so one that cannot be converted leaves an open digest alone.
  return frame.done(textToBytes(text, data, frame.log) && hashPiece(true, data, frame.log));
}

bool ClsCrypt2::HashMoreBytes(const DataBuffer& data) {
  Crypt2Frame frame(*this, "HashMoreBytes");
  return frame.done(hashPiece(false, data, frame.log));
}

bool ClsCrypt2::HashMoreString(const XString& text) {
  Crypt2Frame frame(*this, "HashMoreString");
  DataBuffer data;
  // Each piece is converted on its own, then joins the same digest that HashMoreBytes feeds, so
  // text and bytes can be mixed in one message.
  return frame.done(textToBytes(text, data, frame.log) && hashPiece(false, data, frame.log));
}

bool ClsCrypt2::HashFinal(DataBuffer& out) {
  Crypt2Frame frame(*this, "HashFinal");
  return frame.done(hashFinal(out, frame.log));
}

bool ClsCrypt2::HashFinalENC(XString& out) {
  Crypt2Frame frame(*this, "HashFinalENC");
  DataBuffer digest;
  // The digest is already closed when it is encoded. If the encoding fails, the message has to be
  // hashed again from its beginning.
  return frame.done(hashFinal(digest, frame.log) && encodeResult(digest, out, frame.log));
}

// ---- MACs ----

// "hmac" goes with any hash, and "hmac-sha256" is what it says when HashAlgorithm says the same.
static bool isHmacWith(int32_t hashId, std::string_view name) {
  // The prefix is matched in lower case only, and a name without it is compared whole. For "hmac"
  // nothing is left, which fits any hash.
  if (name.starts_with("hmac")) name.remove_prefix(4);
  // The lookup wants text that ends in a zero byte, which a view does not promise, hence the
  // std::string. It lives until the end of the statement, long enough for the call.
  const NamedAlgorithm named = hashIdFromExactName(std::string(name).c_str());
  return name.empty() || (named.isKnown && named == hashId);
}

// Poly1305 is settled before the hash is looked at, so HashAlgorithm matters only for HMAC, which
// is what every remaining kind of MAC ends in.
bool ClsCrypt2::macBytes(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
  if (m_macId == kMacUmac) return refuse("UMAC is not available.", log);
  if (m_macId == kMacPoly1305) {
    uint8_t tag[16];
    // The size is tested before the call because poly1305Mac gets only a pointer to the key and
    // cannot tell how long it is.
    if (m_macKey.getSize() != 32) return refuse("Poly1305 mac key must be 32 bytes (256 bits)", log);
    return poly1305Mac(m_macKey.getData(), data.getData(), data.getSize(), tag) && out.append(tag, sizeof tag);
  }
  // One copy serves both the checks and the computation, so both are about the same hash.
  const NamedAlgorithm hashId = m_hashId;
  // The hash must exist and must also agree with the MAC name: "hmac-sha256" is refused while
  // HashAlgorithm names another hash. The outcome of that comparison travels as the flag of a
  // NamedAlgorithm, so that a mismatch is reported like an unknown name.
  if (!checkHashExists(hashId, log) ||
      !NamedAlgorithm(0, isHmacWith(hashId, m_macName.view())).checkIsKnown("hmac", log))
    return false;
  if (m_macKey.isEmpty()) return refuse("No MAC key has been set. Without one, anybody could make the same.", log);
  return Hmac::doHmacToDb(data.getData(), data.getSize(), m_macKey.getData(), m_macKey.getSize(), hashId, out);
}

bool ClsCrypt2::MacBytes(const DataBuffer& data, DataBuffer& out) {
  Crypt2Frame frame(*this, "MacBytes");
  return frame.done(macBytes(data, out, frame.log));
}

bool ClsCrypt2::MacBytesENC(const DataBuffer& data, XString& out) {
  Crypt2Frame frame(*this, "MacBytesENC");
  DataBuffer mac;
  return frame.done(macBytes(data, mac, frame.log) && encodeResult(mac, out, frame.log));
}

bool ClsCrypt2::MacString(const XString& text, DataBuffer& out) {
  Crypt2Frame frame(*this, "MacString");
  DataBuffer data;
  return frame.done(textToBytes(text, data, frame.log) && macBytes(data, out, frame.log));
}

bool ClsCrypt2::MacStringENC(const XString& text, XString& out) {
  Crypt2Frame frame(*this, "MacStringENC");
  // The charset decides which bytes the MAC covers, so it is the first thing to compare when two
  // sides get different MACs for one text.
  if (frame.log.m_verboseLogging) frame.log.LogData("charset", m_charset.getName());
  DataBuffer data, mac;
  return frame.done(textToBytes(text, data, frame.log) && macBytes(data, mac, frame.log) &&
                    encodeResult(mac, out, frame.log));
}

bool ClsCrypt2::MacBdENC(ClsBinData* data, XString& out) {
  Crypt2Frame frame(*this, "MacBdENC");
  DataBuffer bytes, mac;
  return frame.done(copyBytesOf(data, bytes, frame.log) && macBytes(bytes, mac, frame.log) &&
                    encodeResult(mac, out, frame.log));
}

// ---- checksums ----

int32_t ClsCrypt2::CrcBytes(const XString& /*algorithm*/, const DataBuffer& data) {
  Crypt2Frame frame(*this, "CrcBytes");
  frame.quiet();
  constexpr uint32_t kLoggedBytes = 1024;
  frame.log.LogDataUint32("numBytes", data.getSize());
  // At most the first 1024 bytes are logged, while the checksum covers all of them.
  if (frame.log.m_verboseLogging)
    frame.log.LogDataHex("initialBytes", data.getData(), std::min(data.getSize(), kLoggedBytes));
  // The cast keeps the bits but not the sign: a checksum of 0xCBF43926 is returned as -873187034.
  // To compare it with the unsigned result of CrcFile, cast it back.
  return int32_t(ZipCRC::getCRC(data.getData(), data.getSize()));
}

uint32_t ClsCrypt2::CrcFile(const XString& /*algorithm*/, const XString& path, ProgressEvent* events) {
  Crypt2Frame frame(*this, "CrcFile");
  frame.quiet();
  bool isKnown = false;
  // The size serves only the log and the progress total. fileCRC is given the path and reads the
  // file by itself.
  const int64_t size = FileSys::fileSizeUtf8_64(path.getUtf8(), nullptr, isKnown);
  frame.log.LogDataInt64("numBytes", size);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  return ZipCRC::fileCRC(path, progress.getPm(), frame.log);
}

}  // namespace tolvane
