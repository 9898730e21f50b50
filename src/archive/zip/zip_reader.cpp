/*
 * Restores the plain bytes of one entry. open() finds where the data comes from, a new entry's own
 * source or the stored bytes of a mapped one, and prepares the cipher; copyTo() then has the
 * decoder for the method pull from m_stored, which decrypts on the way, and push through
 * CheckedOutput into the caller's sink. What stands in front of encrypted data is read from
 * m_stored before beginDecrypting, so the steps in open() cannot change places. Authentication
 * code, CRC and a shortage of data are judged after the last byte, when the sink has already
 * received everything.
 */
#include "archive/zip/zip_reader.h"

#include <algorithm>

#include "archive/zip/zip_crypto.h"
#include "compress/abort_check.h"
#include "compress/bzip2.h"
#include "compress/inflate.h"
#include "compress/lzma.h"
#include "compress/ppmd.h"
#include "compress/zip_legacy.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"

namespace tolvane {

using namespace zip;

namespace {

// Stands before the caller's sink: takes the CRC, reports progress, and lets no more through than was announced.
class CheckedOutput : public _qxOutput {
 public:
  CheckedOutput(_qxOutput& next, uint64_t limit) : m_next(next), m_limit(limit) { m_progressByBytes = true; }
  uint32_t crc() const { return m_crc.endStream(); }

  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    if (shallAbort(io.m_monitor, log)) return refuse("aborted by application", log);
    // Compared as a difference because the sum could overflow where the limit is UINT64_MAX. With
    // a limit of 100 and 90 bytes written, a piece of 11 is refused whole.
    if (n > m_limit - m_bytesWritten) {
      log.LogError("The entry holds more data than its headers say.");
      log.LogDataInt64("uncompressedSize", m_limit);
      return false;
    }
    m_crc.moreData(static_cast<const uint8_t*>(bytes), n);
    return m_next.writeBytes(bytes, n, io, log);
  }

 private:
  _qxOutput& m_next;
  const uint64_t m_limit;
  ZipCRC m_crc;
};

}  // namespace

// ---- headers and passwords ----

bool ZipEntryReader::open() {
  // A new entry has no header to consult: no cipher is set, and a null source counts as failure.
  if (const ZipEntryNew* entry = m_entry.asNew()) {
    m_content = entry->openContent(m_log);
    return m_content.source != nullptr;
  }
  if (!m_entry.asMapped()->open(m_stored, m_log)) return false;
  const Header& header = m_stored.central();
  // Without stored bytes there is nothing to decrypt, so no password is asked for and m_aes stays
  // null. This has to come before the encryption checks.
  if (header.compressedSize == 0) return true;
  if (header.flags & kStrongEncryption) return refuse("The entry's kind of encryption is not supported.", m_log);
  // Method 99 with a missing or short AES field gets past both of these lines without a cipher;
  // decode() then refuses it as an unsupported method.
  if (const auto aes = header.aes()) return beginAes(aes->keyBits);
  return !header.hasZipCrypto() || beginTraditional();
}

// Collects the passwords whose check byte fits, thins them out by trial, and leaves m_stored
// decrypting with the one that remains.
bool ZipEntryReader::beginTraditional() {
  PwdProtect::Header stored;
  if (!m_stored.readExactly(stored.data(), stored.size(), m_log))
    return refuse("Compressed data size too small for password-protected.", m_log);
  const Header& local = m_stored.local();
  // With a descriptor the CRC was not known when the encryption header was written, so the high
  // byte of the local time serves instead. Otherwise it is the top byte of the CRC: 0x12345678
  // gives 0x12.
  const uint8_t check = local.flags & kHasDescriptor ? local.modified.time >> 8 : m_stored.central().crc >> 24;
  std::vector<ZipSettings::Password> fitting;
  const auto collect = [&](const ZipSettings::Password& bytes) {
    if (PwdProtect(bytes->view()).checkHeader(stored, check)) fitting.push_back(bytes);
  };
  // Set only by givesData(). One candidate leaves nothing to choose between, so the nested reader
  // never starts further trials.
  if (m_traditional)
    collect(m_traditional);
  else
    for (const auto& password : m_settings.passwordsForReading())
      std::ranges::for_each(m_settings.traditionalForms(password), collect);
  if (fitting.empty()) return refuse("Password for password-protected entry is invalid.", m_log);
  // One wrong password in 256 fits. Where several do, the data tells which is right.
  while (fitting.size() > 1 && !givesData(fitting.back())) fitting.pop_back();
  auto cipher = std::make_unique<PwdProtect>(fitting.back()->view());
  // The result is known already. The call is repeated because this is a new object, and its keys
  // must have passed over the encryption header before they can decrypt the data behind it.
  cipher->checkHeader(stored, check);
  m_cipher = std::move(cipher);
  m_stored.beginDecrypting(*m_cipher, 0);
  return true;
}

// Decodes the whole entry with a second reader and throws the bytes away, so success includes the
// CRC and the size. That costs a full pass for each candidate tried. The last one left is taken
// without a trial; if it is wrong, copyTo() reports it.
bool ZipEntryReader::givesData(const ZipSettings::Password& bytes) {
  _qxOutput nowhere;
  ZipEntryReader reader(m_entry, m_settings, nullptr, m_log);
  reader.m_traditional = bytes;
  // A wrong guess is expected here and must not look like an error of the entry. Push and pop have
  // to stay paired.
  m_log.pushNullLogging(true);
  const bool ok = reader.inflateToOutput(nowhere);
  m_log.popNullLogging();
  return ok;
}

// Reads salt and verifier, in the order in which they are stored, then takes the first password
// whose derived verifier matches.
bool ZipEntryReader::beginAes(int32_t keyBits) {
  uint8_t salt[WinZipAes::kLongestSalt];
  WinZipAes::Verifier stored, derived;
  if (m_stored.remaining() < WinZipAes::overhead(keyBits))
    return refuse("Compressed data size too small for WZ AES.", m_log);
  if (!m_stored.readExactly(salt, WinZipAes(keyBits).saltSize(), m_log))
    return refuse("Failed to read salt value for AES decryption", m_log);
  if (!m_stored.readExactly(stored.data(), stored.size(), m_log))
    return refuse("Failed to read pwd verification for AES decryption", m_log);
  for (const ZipSettings::Password& password : m_settings.passwordsForReading()) {
    // m_cipher owns the object and m_aes only points to it. The reset destroys the previous
    // candidate, so both must be set together.
    m_cipher.reset(m_aes = new WinZipAes(keyBits));
    if (!m_aes->deriveKeys(password->view(), salt, derived, m_log))
      return refuse("WinZip AES decrypt initialization failed", m_log);
    // The verifier has just two bytes, so a wrong password passes about once in 65,536. The
    // authentication code at the end is the real proof.
    if (!constantTimeEquals(stored.data(), stored.size(), derived.data(), derived.size())) continue;
    // The code behind the data is not part of it: its size is given here so that it is kept back
    // for readTrailer().
    m_stored.beginDecrypting(*m_aes, sizeof(WinZipAes::Code));
    return true;
  }
  return refuse("Invalid password for WinZip AES decryption;", m_log);
}

// finish() closes the computation over the encrypted bytes, so this may run only after decode()
// has drawn them through the cipher.
bool ZipEntryReader::checkAuthenticationCode() {
  WinZipAes::Code stored;
  if (!m_stored.readTrailer(stored.data(), m_log)) return refuse("Failed to read WZ AES MAC.", m_log);
  const WinZipAes::Code computed = m_aes->finish();
  return constantTimeEquals(stored.data(), stored.size(), computed.data(), computed.size()) ||
         refuse("WZ AES authentication code mismatch.", m_log);
}

// ---- the data ----

bool ZipEntryReader::copyTo(_qxOutput& out) {
  // A new entry has no headers that could limit it, so its output is unbounded, and the CRC and
  // size checks below do not apply to it.
  CheckedOutput checked(out, m_content.source ? UINT64_MAX : m_stored.statedSize());
  if (m_content.source) return m_content.source->copyToOutput(checked, nullptr, m_io, MaxWait::hours(), m_log);

  const Header& header = m_stored.central();
  if (m_stored.remaining() && !decode(header.actualMethod(), checked)) return false;
  if (m_aes && !checkAuthenticationCode()) return false;
  // Entries of vendor version 2 carry no usable CRC and rely on the authentication code. The field
  // can be dereferenced because m_aes is set only after open() has found it.
  const bool hasCrc = !m_aes || header.aes()->vendorVersion != AesField::kWithoutCrc;
  if (hasCrc && checked.crc() != header.crc) {
    m_log.LogError("The CRC of the data is not the one that the archive states.");
    m_log.LogHex("storedCrc", header.crc);
    m_log.LogHex("computedCrc", checked.crc());
    return false;
  }
  // CheckedOutput has already refused any excess, so only a shortage is left to detect.
  if (checked.m_bytesWritten >= header.size) return true;
  m_log.LogError("The entry holds less data than its headers say.");
  m_log.LogDataInt64("uncompressedSize", header.size);
  return false;
}

bool ZipEntryReader::inflateToOutput(_qxOutput& out) {
  LogContextExitor context(m_log, "inflateToOutput");
  return open() && copyTo(out);
}

// After open. The stated size is believed as far as it is usual for the bytes that are really there.
uint64_t ZipEntryReader::likelySize() const {
  // For 1,000 stored bytes at most 16,000 are reserved, even if the header states 4 GB; from 4 MB
  // of stored bytes on, the cap of 64 MB rules.
  constexpr uint64_t kUsualRatioAtMost = 16, kLargestGuess = 64 << 20;
  return m_content.source ? m_content.size
                          : std::min({m_stored.statedSize(), m_stored.remaining() * kUsualRatioAtMost, kLargestGuess});
}

// Remembers the old size, so that a failure at any stage takes off just what was appended.
bool ZipEntryReader::inflateToBuffer(DataBuffer& out) {
  const uint32_t sizeBefore = out.getSize();
  OutputDataBuffer sink(out);
  LogContextExitor context(m_log, "inflateToOutput");
  if (!open()) return false;
  out.ensureBuffer(std::min<uint64_t>(sizeBefore + likelySize(), UINT32_MAX));  // a lack of room is the sink's to tell
  if (copyTo(sink)) return true;
  // shorten() takes the number of bytes to drop: with 100 before and 350 now, 250 go.
  out.shorten(out.getSize() - sizeBefore);
  return false;
}

bool ZipEntryReader::decode(uint16_t method, _qxOutput& out) {
  switch (method) {
    case kStored:
      return m_stored.copyRest(out, m_io, m_log);
    case kDeflated:
    case kDeflated64:
      return inflate(method == kDeflated64, out);
    case kBzip2: {
      TolvaneBzip2 bzip2;
      return bzip2.decompressSource(m_stored, out, m_log, m_io.m_monitor) && bzip2.wasComplete(m_log);
    }
    case kLzma:
      return decodeLzma(out);
    case kPpmd:
      return decodePpmd(out);
    case kShrunk:
    case kImploded:
      return decodeInMemory(method, out);
    default:
      return refuseMethod(method);
  }
}

bool ZipEntryReader::inflate(bool deflate64, _qxOutput& out) {
  InflateState state;
  if (!state.begin({.deflate64 = deflate64})) return false;
  size_t leftOver = 0;
  // The loop also ends when the input runs out before the stream does; checkComplete() tells the
  // two cases apart.
  for (std::span<uint8_t> piece; m_stored.remaining() && !state.report().finished;)
    if (!m_stored.nextPiece(piece, m_log) ||
        !state.inflateBlock(piece.data(), piece.size(), leftOver, out, m_io, m_log))
      return false;
  return state.checkComplete(m_log);
}

bool ZipEntryReader::decodePpmd(_qxOutput& out) {
  uint8_t bytes[2];
  if (!m_stored.readExactly(bytes, sizeof bytes, m_log))
    return refuse("Failed to get 1st two bytes of PPMD compressed data.", m_log);
  const uint16_t word = readUint16(true, bytes);
  // The low four bits hold the order less one, the next eight the megabytes less one, the top four
  // the restoration method. 0x0317 means order 8, 50 MB and method 0.
  const uint32_t order = (word & 15) + 1, megabytes = (word >> 4 & 255) + 1;
  return PpmdI1Platform::decodeSource(word >> 12, order, megabytes, m_stored, out, m_io.m_monitor, m_log);
}

bool ZipEntryReader::decodeLzma(_qxOutput& out) {
  uint8_t versionAndPropertiesSize[4];
  // Read only to get past them; the values are not used. The properties come next, and as this
  // form of LZMA has no length of its own, the decoder is given the stated size.
  if (!m_stored.readExactly(versionAndPropertiesSize, sizeof versionAndPropertiesSize, m_log))
    return refuse("Failed to read initial 4 bytes of LZMA entry.", m_log);
  return lzmaDecodeSource(out, m_stored, false, m_stored.statedSize(), m_io, m_log);
}

// These decoders want all their input at once and the stated size beforehand, so both the packed
// and the plain data are held in memory. For imploded data, two header flags choose the dictionary
// and the literal tree.
bool ZipEntryReader::decodeInMemory(uint16_t method, _qxOutput& out) {
  DataBuffer packed, plain;
  OutputDataBuffer sink(packed);
  if (!m_stored.copyRest(sink, m_io, m_log)) return false;
  const std::span<const uint8_t> in(packed.getData(), packed.getSize());
  const uint16_t flags = m_stored.central().flags;
  const bool ok = method == kShrunk ? Unshrink::Decode(in, m_stored.statedSize(), plain, m_log)
                                    : Implode::Explode(in, m_stored.statedSize(), flags & kImplodeLargeDictionary,
                                                       flags & kImplodeLiteralTree, plain, m_log);
  return ok && out.writeDb(plain, m_io, m_log);
}

bool ZipEntryReader::refuseMethod(uint16_t method) {
  static constexpr std::pair<uint16_t, const char*> kKnown[] = {
      {10, "10 - PKWARE Data Compression Library Imploding (old IBM TERSE)"},
      {18, "18 - File is compressed using IBM TERSE (new)"},
      {19, "19 - IBM LZ77 z Architecture (PFS)"},
      {96, "96 - JPG Compression"},
      {97, "97 - WavPack compressed data"},
  };
  m_log.LogError("Unsupported compression method.");
  m_log.LogDataLong("_cMethod", method);
  for (const auto& [number, name] : kKnown)
    if (number == method) m_log.LogInfo(name);
  return false;
}

}  // namespace tolvane
