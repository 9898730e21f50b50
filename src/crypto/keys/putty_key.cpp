/*
 * Reads and writes PuTTY key files by way of a PuttyFile, which holds the header values and the
 * two key blobs. Reading splits the text with Lines, decrypts the private blob if need be, checks
 * the MAC and then has the blobs turned into a key; writing goes the other way. The MAC covers the
 * decrypted private blob, so it must be computed after decryption when reading and before
 * encryption when writing. The password enters both the cipher key and the MAC key of version 2,
 * and a wrong one shows as a MAC that does not match.
 */
#include "crypto/keys/putty_key.h"

#include <string>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/hash/hmac.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/keys/key_text.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "text/content_coding.h"

namespace tolvane {
namespace {

using namespace keytext;

constexpr std::string_view kMarker = "PuTTY-User-Key-File";
constexpr std::string_view kPlain = "none", kEncrypted = "aes256-cbc";
constexpr KeyCipher kAes{kCipherAes, 32, KeyCipher::kBareCbc};
constexpr uint32_t kBlockSize = 16;
constexpr char kZeroIv[kBlockSize] = {};

// The three views own nothing. On reading they point into the text of the file; on writing, the
// algorithm points into publicBlob and the comment into the caller's string. Those must stay
// unchanged while the struct is in use.
struct PuttyFile {
  bool version3 = false;
  std::string_view algorithm, encryption, comment;
  SecretBytes publicBlob, privateBlob;
};

// Appends the SHA-1 of prefix and password, so that two calls in a row build one longer key.
void appendDigest(std::string_view prefix, std::string_view password, DataBuffer& out) {
  SecretBytes input(prefix);
  input.append(password);
  hashBytesToDb(input.getData(), input.getSize(), kHashSha1, out);
}

// Replaces file.privateBlob by its encrypted or decrypted form. The size must be a multiple of 16,
// as bare CBC adds no padding.
bool cryptPrivateBlob(bool encrypting, std::string_view password, PuttyFile& file, LogBase& log) {
  SecretBytes key;
  // AES-256 needs 32 bytes and one SHA-1 digest has 20, so two digests are joined, with a counter
  // of 0 and 1 in front of the password. The lengths are given because a view made from the
  // literal alone would end at its first zero byte.
  appendDigest({"\0\0\0\0", 4}, password, key);
  appendDigest({"\0\0\0\1", 4}, password, key);
  // The cipher writes its result into file.privateBlob, so the input has to be a separate copy.
  const SecretBytes input(file.privateBlob.view());
  const std::string_view iv(kZeroIv, kBlockSize);
  return encrypting ? kAes.encrypt(key.view(), iv, input, file.privateBlob, log)
                    : kAes.decrypt(key.view(), iv, input, file.privateBlob, log);
}

// Over the private blob as it is when decrypted.
bool computeMac(const PuttyFile& file, std::string_view comment, std::string_view password, DataBuffer& out) {
  SecretBytes message, key;
  // The fields go in as SSH strings, with their lengths in front, so bytes cannot move from one
  // field to the next without changing the MAC. The comment is a parameter, not file.comment,
  // because the reader tries it in two encodings.
  for (const auto field : {file.algorithm, file.encryption, comment, file.publicBlob.view(), file.privateBlob.view()}) {
    if (!sshPutString(field, message)) return false;
  }
  // For version 3 the key stays empty, which is right for an unencrypted file; parse refuses the
  // encrypted ones.
  if (!file.version3) appendDigest("putty-private-key-file-mac-key", password, key);
  return Hmac::doHmacToDb(message.getData(), message.getSize(), key.getData(), key.getSize(),
                          file.version3 ? kHashSha256 : kHashSha1, out);
}

// The lines of a file, which stand in a fixed order.
class Lines {
 public:
  Lines(std::string_view text, LogBase& log) : m_rest(text), m_log(log) {}

  // Takes the next line whatever its name is, so a header that is missing or out of place ends the
  // reading. The value is a view into the text and keeps its remaining blanks, since the MAC is
  // computed over these exact bytes.
  bool header(std::string_view name, std::string_view& value) {
    value = takeLine(m_rest);
    if (trimmedView(takeUntil(":", value)) != name) {
      return refuse("A line of the PuTTY key file is missing.", "expectedHeader", StringBuffer(name).getString(),
                    m_log);
    }
    if (value.starts_with(' ')) value.remove_prefix(1);  // further blanks belong to a comment
    return true;
  }

  // A header with a number, then so many lines of base64.
  bool blob(std::string_view name, DataBuffer& out) {
    std::string_view count;
    if (!header(name, count)) return false;
    const std::string_view start = m_rest;
    // A count larger than the file ends with the text, not with the count. The difference of the
    // two sizes below is then the length of the lines taken.
    for (uint32_t left = StringBuffer(count).uintValue(); left && !m_rest.empty(); left--) takeLine(m_rest);
    return ContentCoding::decodeBase64(start.data(), start.size() - m_rest.size(), out);
  }

 private:
  std::string_view m_rest;
  LogBase& m_log;
};

bool parse(std::string_view text, PuttyFile& file, DataBuffer& mac, LogBase& log) {
  // Anything ahead of the marker is skipped. Without a marker, find gives npos, the whole text is
  // removed and the first header fails.
  text.remove_prefix(std::min(text.find(kMarker), text.size()));
  file.version3 = text.starts_with("PuTTY-User-Key-File-3");
  Lines lines(text, log);
  if (!lines.header(file.version3 ? "PuTTY-User-Key-File-3" : "PuTTY-User-Key-File-2", file.algorithm) ||
      !lines.header("Encryption", file.encryption))
    return false;
  if (file.encryption != kPlain && file.encryption != kEncrypted) {
    log.LogDataSbMax("encryption", StringBuffer(file.encryption), 100);
    return refuse("Unsupported encryption in the PuTTY key file.", log);
  }
  if (file.version3 && file.encryption == kEncrypted)
    return refuse("Encrypted PuTTY key files of version 3 are not supported. Save the key as version 2.", log);
  std::string_view macText;
  // The && chain reads the lines in their order in the file, so its terms must not be rearranged.
  return lines.header("Comment", file.comment) && lines.blob("Public-Lines", file.publicBlob) &&
         lines.blob("Private-Lines", file.privateBlob) && lines.header("Private-MAC", macText) &&
         StringBuffer(trimmedView(macText)).hexDecodeTo(mac);
}

bool appendHeader(const char* name, std::string_view value, StringBuffer& out) {
  return out.append2(name, ": ") && out.append(value) && out.appendCRLF();
}

// The line count must agree with what encodePemLines writes: 48 bytes make 64 characters of
// base64. The division rounds up, so 100 bytes give (100 + 47) / 48 = 3 lines.
bool appendBlob(const char* name, const DataBuffer& blob, StringBuffer& out) {
  constexpr uint32_t kBytesInLine = 48;
  return appendHeader(name, std::to_string((blob.getSize() + kBytesInLine - 1) / kBytesInLine), out) &&
         ContentCoding::encodePemLines(blob.getData(), blob.getSize(), out);
}

}  // namespace

bool looksLikePuttyKey(const StringBuffer& text) { return text.view().find(kMarker) != std::string_view::npos; }

bool fromPuttyPrivateKey(const XString& text, const XString& password, _qxPublicKey& key, XString& comment,
                         LogBase& log) {
  const LogContextExitor context(log, "fromPuttyPrivateKey");
  key.clear();
  comment.clear();
  PuttyFile file;
  SecretBytes storedMac;
  if (!parse(text.view(), file, storedMac, log)) return false;
  const bool encrypted = file.encryption == kEncrypted;
  // The MAC key of an unencrypted file is made without a password, so one that the caller passes
  // anyway must be left out.
  const std::string_view secret = encrypted ? password.view() : std::string_view();
  if (encrypted && !cryptPrivateBlob(false, secret, file, log)) return false;
  const auto macFits = [&](std::string_view commentBytes) {
    SecretBytes mac;
    return computeMac(file, commentBytes, secret, mac) &&
           constantTimeEquals(mac.getData(), mac.getSize(), storedMac.getData(), storedMac.getSize());
  };
  XString told;
  DataBuffer onWindows;  // where PuTTY wrote the comment in the code page of the system
  if (!told.setFromUtf8N(file.comment.data(), file.comment.size())) return false;
  // PuTTY computed the MAC over the comment as it was stored, while the text here is UTF-8. An é
  // is the bytes C3 A9 here but the single byte E9 in windows-1252, so a mismatch is tried once
  // more with the converted comment.
  if (!macFits(file.comment) &&
      !(told.getConvertedMaybePreamble("windows-1252", false, onWindows) && macFits(onWindows.view())))
    return refuse(encrypted ? "The MAC does not match. Password may be incorrect." : "The MAC does not match.", log);
  // The blobs are parsed only after the MAC has matched, so a wrong password is reported as such
  // and not as a broken key.
  return publicKeyBlobsToKey(file.publicBlob, file.privateBlob, false, key, log) && comment.copyFromX(told);
}

bool toPuttyPrivateKey(const _qxPublicKey& key, const XString& password, std::string_view comment, StringBuffer& out,
                       LogBase& log) {
  const LogContextExitor context(log, "toPuttyPrivateKey");
  out.setSecureFlag(true);
  out.clear();
  PuttyFile file;
  if (!keyToPublicKeyBlob(key, file.publicBlob, log) || !keyToPrivateKeyBlob(key, file.privateBlob, log)) return false;
  const bool encrypted = !password.isEmpty();
  file.algorithm = sshKeyTypeOf(file.publicBlob);
  file.encryption = encrypted ? kEncrypted : kPlain;
  // A line break within the comment would add a line to the file and upset the fixed order that
  // the reader expects.
  file.comment = firstLine(comment);
  DataBuffer mac;
  StringBuffer macText;
  // Pads to whole cipher blocks, then computes the MAC, then encrypts; the MAC has to cover the
  // padding, as the reader cannot tell it from the key. The negation is unsigned: for 100 bytes,
  // -100 % 16 is 12, which gives 112, and for 96 it is 0.
  if ((encrypted && !appendGlobalRandomBytes(-file.privateBlob.getSize() % kBlockSize, file.privateBlob)) ||
      !computeMac(file, file.comment, password.view(), mac) ||
      (encrypted && !cryptPrivateBlob(true, password.view(), file, log)))
    return false;
  mac.toHexString(macText);
  macText.toLowerCase();
  return appendHeader("PuTTY-User-Key-File-2", file.algorithm, out) &&
         appendHeader("Encryption", file.encryption, out) && appendHeader("Comment", file.comment, out) &&
         appendBlob("Public-Lines", file.publicBlob, out) && appendBlob("Private-Lines", file.privateBlob, out) &&
         appendHeader("Private-MAC", macText.view(), out);
}

}  // namespace tolvane
