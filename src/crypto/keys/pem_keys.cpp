#include "crypto/keys/pem_keys.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/keys/key_text.h"
#include "crypto/keys/openssh_key.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_key_text.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "text/content_coding.h"

namespace tolvane {
namespace {

using namespace keytext;

constexpr size_t npos = std::string_view::npos;

constexpr struct DekCipher {
  const char* name;
  KeyCipher cipher;
} kDekCiphers[] = {
    {"DES-EDE3-CBC", {kCipherDes, 24}},  // the one that we write
    {"DES-EDE3-CFB", {kCipherDes, 24, KeyCipher::kCfb}},
    {"DES-CBC", {kCipherDes, 8}},
    {"AES-128-CBC", {kCipherAes, 16}},
    {"AES-192-CBC", {kCipherAes, 24}},
    {"AES-256-CBC", {kCipherAes, 32}},
};
constexpr size_t kDekSaltBytes = 8;  // the start of the IV

// "-----BEGIN label-----", or "---- BEGIN label ----" as SSH has it; the same with END.
struct Boundary {
  size_t start = npos;  // npos: there is none
  size_t end = npos;    // npos: its closing dashes are missing
  std::string_view label;
};
constexpr size_t kDashes = 5, kLongestLabel = 40;

Boundary findBoundary(std::string_view text, std::string_view word) {
  for (size_t at = text.find(word, kDashes); at != npos; at = text.find(word, at + 1)) {
    const std::string_view opening = text.substr(at - kDashes, kDashes);
    if (opening != "-----" && opening != "---- ") continue;
    const size_t label = at + word.size();
    const size_t closing = text.find(opening == "-----" ? "-----" : " ----", label);
    if (closing == npos) return {at - kDashes, npos, {}};
    // A label is logged. Where its dashes are missing it must not run on into the body, which may be a private key.
    const std::string_view name = trimmedView(text.substr(label, closing - label));
    return {at - kDashes, closing + kDashes, name.substr(0, std::min(name.find_first_of("\r\n"), kLongestLabel))};
  }
  return {};
}

std::string_view fromFirst(std::string_view title, std::string_view text) {
  return text.substr(std::min(text.find(title), text.size()));
}

// Takes the header lines off the body, and gives the value of "DEK-Info".
std::string_view takeDekInfo(std::string_view& body) {
  std::string_view value;
  for (std::string_view rest = body, line; (line = takeLine(rest)).find(':') != npos; body = rest) {
    if (sameNoCase(trimmedView(takeUntil(":", line)), "DEK-Info")) value = trimmedView(line);
  }
  return value;
}

bool decryptPem(std::string_view dekInfo, const XString& password, DataBuffer& der, LogBase& log) {
  const StringBuffer name(trimmedView(takeUntil(",", dekInfo))), ivText(trimmedView(dekInfo));
  log.LogDataSb("encryptionAlg", name);
  SecretBytes iv, key;
  ivText.hexDecodeTo(iv);
  if (!_qxPublicKey::setOpenSshPassword(password, key, iv, log)) return false;
  const SecretBytes cipherText(der.view());
  for (const DekCipher& known : kDekCiphers) {
    if (name.equalsIgnoreCase(known.name))
      return known.cipher.decrypt(key.view(), iv.view(), cipherText, der, log) ||
             refuse("Password may be incorrect.", log);
  }
  log.LogError("Unsupported PEM encryption algorithm");
  log.LogDataSb("algorithm", name);
  return false;
}

bool loadPrivateBlock(const PemBlock& block, const XString& password, int64_t& roundsLeft, _qxPublicKey& key,
                      LogBase& log) {
  std::string_view body = block.body;
  const std::string_view dekInfo = takeDekInfo(body);
  SecretBytes der;
  if (!ContentCoding::decodeBase64(body.data(), body.size(), der)) return false;
  if (!dekInfo.empty() && !decryptPem(dekInfo, password, der, log))
    return refuse("Failed to decrypt OPENSSH PEM.", log);
  if (isOpenSshKeyV1(der)) {
    log.LogInfo("This is an openssh-key-v1 key...");
    return loadAnyOpenSshKey(der, password, key, log, &roundsLeft);
  }
  if (!key.loadAnyDerPw(der, password, log, &roundsLeft)) return false;
  if (!block.keyAttributes.empty()) key.setKeyAttributes(StringBuffer(block.keyAttributes).getString(), log);
  return true;
}

}  // namespace

bool PemBlock::isPrivateKey() const { return findNoCase(label, "PRIVATE KEY") != npos; }

bool PemBlock::isPublicKey() const { return sameNoCase(label, "PUBLIC KEY") || sameNoCase(label, "RSA PUBLIC KEY"); }

// The second label is that of old programs. With the third one, data about its use stand behind the certificate.
bool PemBlock::isCertificate() const {
  return sameNoCase(label, "CERTIFICATE") || sameNoCase(label, "X509 CERTIFICATE") ||
         sameNoCase(label, "TRUSTED CERTIFICATE");
}

bool PemScanner::next(PemBlock& block) {
  const Boundary begin = findBoundary(m_rest, "BEGIN");
  m_sawBegin |= begin.start != npos;
  if (begin.end == npos) {
    if (begin.start != npos) m_missing = "No end of BEGIN found.";
    return false;
  }
  const std::string_view ahead = m_rest.substr(0, begin.start + kDashes), content = m_rest.substr(begin.end);
  const Boundary end = findBoundary(content, "END");
  if (end.end == npos) {
    m_missing = end.start == npos ? "No -----END found." : "No end of END found.";
    return false;
  }
  block = {begin.label, trimmedView(content.substr(0, end.start)), fromFirst("Bag Attributes", ahead),
           fromFirst("Key Attributes", ahead)};
  m_rest = content.substr(end.end);
  return true;
}

void PemScanner::logCutBlock(LogBase& log) const {
  if (!m_missing) return;
  log.LogInfo(m_missing);
  log.LogInfo("The last block of the PEM text is cut off, and is not read.");
}

bool loadPemKey(const PemBlock& block, const XString& password, int64_t& roundsLeft, _qxPublicKey& key, LogBase& log) {
  DataBuffer der;
  const bool isPrivate = block.isPrivateKey();
  if (isPrivate ? loadPrivateBlock(block, password, roundsLeft, key, log)
                : ContentCoding::decodeBase64(block.body.data(), block.body.size(), der) && key.loadAnyDer(der, log))
    return true;
  // As keys often come out of settings and environment variables.
  if (block.body.starts_with("\\n")) log.LogError("The text has \"\\n\" written out where its lines should end.");
  return refuse(isPrivate ? "Failed to load private key..." : "Failed to load public key", log);
}

bool _qxPublicKey::loadPem(bool privateKey, const XString& text, LogBase& log) {
  const StringBuffer& utf8 = text.getUtf8Sb();
  const bool sshText =
      utf8.containsSubstring("BEGIN SSH") || (looksLikeOpenSshPublicKey(utf8) && !utf8.containsSubstring("-----BEGIN"));
  if (!sshText) return loadPem2(privateKey, XString(), text, log);
  XString copy(text.getUtf8()), comment;
  return loadOpenSshPublicKey(copy, comment, log);
}

bool _qxPublicKey::loadPem2(bool privateKey, const XString& password, const XString& text, LogBase& log) {
  clear();
  _qxPublicKey firstPrivate, firstPublic, later;
  int64_t roundsLeft = kMostIterations;
  PemScanner scanner(text.view());
  for (PemBlock block; scanner.next(block);) {
    log.LogData("itemType", StringBuffer(block.label).getString());
    if (!block.isPrivateKey() && !block.isPublicKey()) continue;
    _qxPublicKey& first = block.isPrivateKey() ? firstPrivate : firstPublic;
    if (!loadPemKey(block, password, roundsLeft, first.isEmpty() ? first : later, log)) {
      log.LogError("Failed to add PEM item.");
      return refuse("Failed to load PEM", log);
    }
  }
  scanner.logCutBlock(log);
  if (!scanner.sawBegin()) {  // the body of a block alone
    SecretBytes der;
    if (!ContentCoding::decodeBase64(text.getUtf8(), text.getSizeUtf8(), der) || !later.loadAnyDer(der, log))
      return refuse("Failed to load PEM", log);
    (later.isPrivateKey() ? firstPrivate : firstPublic).copyFromPubKey(later, log);
  }
  const _qxPublicKey& wanted = privateKey || firstPublic.isEmpty() ? firstPrivate : firstPublic;
  if (wanted.isEmpty())
    return refuse(privateKey ? "Failed to find a valid private key." : "Failed to find a valid public key.", log);
  return copyFromPubKey(wanted, log) && m_comment.setStringSb(wanted.m_comment);
}

// D1 = MD5(password, salt), D2 = MD5(D1, password, salt).
bool _qxPublicKey::setOpenSshPassword(const XString& password, DataBuffer& key, const DataBuffer& iv, LogBase& log) {
  const LogContextExitor context(log, "setOpenSshPassword");
  key.setSecureFlag(true);
  key.clear();
  if (iv.getSize() < kDekSaltBytes) return refuse("No IV found in DEK-Info header.", log);
  for (int half = 0; half < 2; half++) {
    SecretBytes input(key.view());
    if (!input.appendSb(password.getAnsiSb()) || !input.append(iv.getData(), kDekSaltBytes)) return false;
    hashBytesToDb(input.getData(), input.getSize(), kHashMd5, key);
  }
  return true;
}

bool _qxPublicKey::toPrivateKeyEncryptedPem(bool traditional, const XString& password, int cipherId, int keyBits,
                                            int ivLength, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toPrivateKeyEncryptedPem");
  if (!isPrivateKey()) return refuse("Not a private key.", log);
  SecretBytes der, key, iv, encrypted;
  if (!traditional || !(isRsa() || isDsa())) {
    if (!toPkcs8EncryptedDer(password, cipherId, keyBits, ivLength, encrypted, log)) return false;
    derToPem("ENCRYPTED PRIVATE KEY", encrypted, out);
    return true;
  }
  if (password.isEmpty()) return refuse("The password is empty, so the key would be open to all.", log);
  const DekCipher& tripleDes = kDekCiphers[0];
  if (!appendGlobalRandomBytes(kDekSaltBytes, iv)) return refuse("Failed to generate random IV.", log);
  if (!toPrivKeyDer(true, der, log) || !setOpenSshPassword(password, key, iv, log) ||
      !tripleDes.cipher.encrypt(key.view(), iv.view(), der, encrypted, log))
    return false;
  StringBuffer headers;
  headers.append3("Proc-Type: 4,ENCRYPTED\r\nDEK-Info: ", tripleDes.name, ",");
  iv.toHexString(headers);
  headers.appendCRLF();
  derToPem(isDsa() ? "DSA PRIVATE KEY" : "RSA PRIVATE KEY", encrypted, out, headers.getString());
  return true;
}

}  // namespace tolvane
