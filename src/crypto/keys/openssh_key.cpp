#include "crypto/keys/openssh_key.h"

#include "core/log/refuse.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/password/bcrypt.h"
#include "crypto/password/most_rounds.h"
#include "crypto/secret.h"

namespace tolvane {
namespace {

constexpr std::string_view kMagic = "openssh-key-v1";  // and a zero byte
constexpr uint32_t kKeyBytes = 32, kIvBytes = 16;

// Which fields follow the name of the type, and which of them make the private blob, in its order.
struct Layout {
  size_t fields;
  std::string_view privateFields;
};
Layout layoutOf(const StringBuffer& type) {
  if (type.equals("ssh-rsa")) return {6, "2453"};  // n, e, d, 1/q, p, q
  if (type.equals("ssh-dss")) return {5, "4"};     // p, q, g, y, x
  if (type.beginsWith("ecdsa-")) return {3, "2"};  // curve, point, number
  return {0, {}};
}

class KeyFile {
 public:
  KeyFile(int64_t& roundsLeft, LogBase& log) : m_roundsLeft(roundsLeft), m_log(log) {}

  bool load(const DataBuffer& bytes, const XString& password, _qxPublicKey& key) {
    key.clear();
    return readEnvelope(bytes) && decrypt(password) && readPrivateSection(key);
  }

 private:
  bool readEnvelope(const DataBuffer& bytes) {
    if (!isOpenSshKeyV1(bytes)) return refuse("Key must begin with 'openssh-key-v1'", m_log);
    uint32_t at = kMagic.size() + 1, keys;
    if (!sshGetString(bytes, at, m_cipher)) return refuse("no cipher name", m_log);
    m_log.LogDataSb("cipherName", m_cipher);
    if (!sshGetString(bytes, at, m_kdf)) return refuse("no kdf name", m_log);
    m_log.LogDataSb("kdfName", m_kdf);
    if (!sshGetBinaryString(bytes, at, m_kdfOptions, m_log)) return refuse("no kdf options", m_log);
    if (!sshGetUint32(bytes, at, keys)) return refuse("no num keys", m_log);
    m_log.LogDataUint32("numKeys", keys);
    for (uint32_t i = 0; i < keys; i++) {
      std::string_view blob;
      if (!sshGetSlice(bytes, at, blob)) return refuse("error parsing public key", m_log);
      if (i == 0) m_publicBlob.append(blob);
    }
    m_log.LogDataUint32("szPubKey", m_publicBlob.getSize());
    if (!sshGetBinaryString(bytes, at, m_section, m_log)) return refuse("error parsing encrypted private keys", m_log);
    m_log.LogDataUint32("szEncryptedPrivKeys", m_section.getSize());
    if (sshKeyTypeOf(m_publicBlob).empty()) return refuse("no public key type", m_log);
    m_log.LogDataSb("publicKeyType", StringBuffer(sshKeyTypeOf(m_publicBlob)));
    return true;
  }

  bool decrypt(const XString& password) {
    if (m_kdf.equals("none") && m_cipher.equals("none")) return true;
    if (!m_kdf.equals("bcrypt")) return refuse("Unknown kdf name.", m_log);
    const bool cbc = m_cipher.equals("aes256-cbc");
    if (!cbc && !m_cipher.equals("aes256-ctr")) return refuse("Unknown cipher name.", m_log);
    uint32_t at = 0, rounds;
    std::string_view salt;
    if (!sshGetSlice(m_kdfOptions, at, salt)) return refuse("error parsing bcrypt salt", m_log);
    m_log.LogDataUint32("bcryptSaltLen", uint32_t(salt.size()));
    if (!sshGetUint32(m_kdfOptions, at, rounds)) return refuse("error parsing bcrypt rounds", m_log);
    m_log.LogDataUint32("bcryptRounds", rounds);
    if (password.isEmpty()) return refuse("The key is encrypted, but no password was given.", m_log);
    if (rounds > m_roundsLeft / kIterationsPerBcryptRound) return refuse("Too many bcrypt rounds.", m_log);
    m_roundsLeft -= rounds * kIterationsPerBcryptRound;

    SecretBytes derived;
    const SecretBytes cipherText(m_section.view());
    const KeyCipher aes{kCipherAes, kKeyBytes, cbc ? KeyCipher::kBareCbc : KeyCipher::kCtr};
    return (_qxBcrypt().bcryptPbkdf(password.getUtf8(), password.getSizeUtf8(), salt.data(), salt.size(), rounds,
                                    kKeyBytes + kIvBytes, derived, m_log) &&
            aes.decrypt(derived.view(), derived.view().substr(kKeyBytes), cipherText, m_section, m_log)) ||
           refuse("Failed to decrypt private keys.", m_log);
  }

  bool readPrivateSection(_qxPublicKey& key) {
    uint32_t check, checkAgain;
    if (!sshGetUint32(m_section, m_at, check) || !sshGetUint32(m_section, m_at, checkAgain)) return false;
    if (check != checkAgain) {
      m_log.LogError("checkint's are not equal.");
      return refuse("Password may be incorrect.", m_log);
    }
    StringBuffer type, comment;
    if (!sshGetString(m_section, m_at, type)) return refuse("error parsing private key type", m_log);
    m_log.LogDataSb("privateKeyType", type);
    SecretBytes privateBlob;
    if (!(!type.equals("ssh-ed25519") ? readNumbers(type, privateBlob) : readEd25519Seed(privateBlob))) return false;
    if (!sshGetString(m_section, m_at, comment)) return refuse("error parsing private key comment", m_log);
    comment.trimWhitespace();
    m_log.LogDataSb("privateKeyComment", comment);
    if (!paddingIsSound()) return refuse("The private key has wrong padding.", m_log);
    return publicKeyBlobsToKey(m_publicBlob, privateBlob, false, key, m_log) && key.m_comment.setStringSb(comment);
  }

  bool readNumbers(const StringBuffer& type, DataBuffer& privateBlob) {
    const Layout layout = layoutOf(type);
    if (layout.fields == 0 || type.view() != sshKeyTypeOf(m_publicBlob))
      return refuse("Unknown private key type.", m_log);
    std::string_view fields[6];
    for (size_t i = 0; i < layout.fields; i++) {
      if (!sshGetSlice(m_section, m_at, fields[i])) return refuse("error parsing sk key bytes", m_log);
    }
    for (const char index : layout.privateFields) {
      if (!sshPutString(fields[index - '0'], privateBlob)) return false;
    }
    return true;
  }

  bool readEd25519Seed(DataBuffer& privateBlob) {
    std::string_view point, pair;
    if (!sshGetSlice(m_section, m_at, point)) return refuse("error parsing pk key bytes", m_log);
    if (!sshGetSlice(m_section, m_at, pair)) return refuse("error parsing sk key bytes", m_log);
    if (pair.size() != 2 * kEd25519KeyBytes)
      return refuse("ed25519 public + private key sizes must add up to 64 bytes.", m_log);
    return sshPutString(pair.substr(0, kEd25519KeyBytes), privateBlob);
  }

  bool paddingIsSound() const {  // 1, 2, 3 ...
    for (uint32_t at = m_at; at < m_section.getSize(); at++) {
      if (m_section.byteAt(at) != at - m_at + 1) return false;
    }
    return true;
  }

  int64_t& m_roundsLeft;
  LogBase& m_log;
  StringBuffer m_cipher, m_kdf;
  DataBuffer m_kdfOptions, m_publicBlob;
  SecretBytes m_section;  // the private part of the file; decrypted in place
  uint32_t m_at = 0;      // in it
};

}  // namespace

bool isOpenSshKeyV1(const DataBuffer& bytes) { return bytes.view().starts_with(kMagic); }

bool loadAnyOpenSshKey(const DataBuffer& bytes, const XString& password, _qxPublicKey& key, LogBase& log,
                       int64_t* roundsLeft) {
  const LogContextExitor context(log, "loadAnyOpenSshKey");
  int64_t ownRounds = kMostIterations;
  return KeyFile(roundsLeft ? *roundsLeft : ownRounds, log).load(bytes, password, key);
}

}  // namespace tolvane
