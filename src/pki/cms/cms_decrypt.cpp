// Opening enveloped data. Neither result nor log may tell whether the RSA block of a sender had valid PKCS#1 padding:
// a wrong one gives a made-up content key, which then fails as any wrong key does, by its length or by the content's
// padding.
#include "core/log/refuse.h"
#include "crypto/cipher/factory.h"
#include "crypto/keys/key_cipher.h"
#include "crypto/rsa/rsa.h"
#include "pki/asn1/der_parts.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_model.h"

namespace tolvane {
namespace {

using Recipients = std::vector<RecipientInfo>;

// Senders that write the issuer's name anew keep its common name at least.
const RecipientInfo* findMatchingRecipientInfo(const Recipients& recipients, const TolvaneX509& cert, LogBase& log) {
  const LogContextExitor context(log, "findMatchingRecipientInfo");
  XString issuerCN;
  cert.getIssuerPart(kOidCommonName, issuerCN);
  log.LogDataHex("NeedSerial", cert.serial().data(), cert.serial().size());
  log.LogDataX("NeedIssuerCN", issuerCN);
  log.LogDataInt64("NumRecipientInfos", int64_t(recipients.size()));
  const RecipientInfo* found = nullptr;
  for (const RecipientInfo& recipient : recipients) {
    const CertIdentifier& id = recipient.certId;
    // A full match by names() replaces whatever was found before, while the weaker match by serial
    // number and common name counts as long as nothing was found. With weak matches at positions 0
    // and 1 and a full one at 2, the result is 2; without the full one it is 0. A recipient named
    // by key identifier has no serial number, so hasSerialOf() is false for it and the weak match
    // cannot apply.
    if (id.names(cert) || (!found && id.hasSerialOf(cert) && id.issuerCN() == issuerCN.view())) found = &recipient;
  }
  if (found) log.LogInfo("Found matching RecipientInfo");
  return found;
}

// The repository is searched in the way the message names the certificate: by the Base64 text of
// the key identifier, or else by serial number, common name and full name of the issuer. The
// certificate that comes back in certDer tells findNamesakes() which one has been tried already.
bool findPrivateKeyOf(const CertIdentifier& id, SystemCerts& repository, DataBuffer& keyDer, DataBuffer& certDer,
                      LogBase& log) {
  if (!id.keyId.empty()) {
    const std::string keyId = id.subjectKeyIdentifier();
    log.LogData("subjectKeyIdentifier", keyId.c_str());
    return repository.findPrivateKeyBySubjectKeyId(keyId.c_str(), keyDer, &certDer, log);
  }
  const std::string serial = id.serialNumber(), issuerCN = id.issuerCN(), issuerDN = id.issuerDN();
  log.LogData("certSerialNumber", serial.c_str());
  log.LogData("certIssuerCN", issuerCN.c_str());
  log.LogData("certIssuerDN", issuerDN.c_str());
  return repository.findPrivateKey(serial.c_str(), issuerCN.c_str(), issuerDN.c_str(), keyDer, &certDer, log);
}

// Authorities that were set up anew number their certificates from 1 again, so several can have the issuer and the number
// that a message names. The one that is found first is left out here.
std::vector<Ref<Certificate>> findNamesakes(const CertIdentifier& id, SystemCerts& repository,
                                            const DataBuffer& foundDer) {
  // The references keep the certificates alive after the iteration, so the caller can try their
  // keys once it has ended.
  std::vector<Ref<Certificate>> namesakes;
  repository.forEachCertificate([&](Certificate* cert) {
    if (id.names(cert->x509()) && cert->hasPrivateKey() && cert->x509().der() != foundDer.view())
      namesakes.emplace_back(cert);
  });
  return namesakes;
}

// Turns the encrypted key of one recipient into the content key. With PKCS#1 padding a true result
// does not prove that the private key was the right one; that shows in symmetricDecrypt() at the
// earliest. The caller passes the text for an unknown algorithm, whose number tells the two ways
// of opening apart in the log.
bool decryptContentKey(const RecipientInfo& recipient, const DataBuffer& privateKeyDer, const char* unsupported,
                       DataBuffer& key, LogBase& log) {
  const AlgorithmIdentifier& algorithm = recipient.keyEncryptionAlgorithm;
  algorithm.logAlgorithmIdentifier(log);
  const bool oaep = algorithm.oid == kOidRsaesOaep;
  if (!oaep && algorithm.oid != kOidRsaEncryption) return refuse(unsupported, log);
  const RsaParameters rsa(algorithm);
  DataBuffer encryptedKey;
  return (encryptedKey.append(recipient.encryptedKey) &&
          Rsa2::decryptWithKeyDer(privateKeyDer, oaep, hashIdOrSha1(rsa.hashOid), hashIdOrSha1(rsa.maskHashOid),
                                  rsa.label.data(), rsa.label.size(), encryptedKey, key, log)) ||
         refuse("Failed to decrypt symmetric key.", log);
}

bool symmetricDecrypt(const Pkcs7_EnvelopedData& envelope, const DataBuffer& key, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "symmetricDecrypt");
  ContentCipher cipher;
  if (!cipher.getByAlgorithmIdentifier(envelope.contentEncryptionAlgorithm, key.getSize(), log)) return false;
  DataBuffer joined, cipherText;
  std::string_view bytes;
  if (!joinOctets(envelope.encryptedContent, joined, bytes)) return refuse("Unrecognized encrypted content ASN.1", log);
  // The ciphertext is borrowed, not copied: it lies in the loaded message or, when the content
  // came in pieces, in joined. So joined must live as long as cipherText, and nothing may write
  // through this buffer.
  cipherText.borrowData(const_cast<char*>(bytes.data()), uint32_t(bytes.size()));
  if (log.m_verboseLogging) log.LogDataUint32("numBytesToDecrypt", cipherText.getSize());
  _qxSymSettings settings;
  cipher.fillSettings(key, settings);
  // ARC4 is a stream cipher and has no padding to check. For the others a failed decryption and a
  // failed padding check end in the same refusal.
  if (!createNewCrypt(cipher.cipherId())->decryptAll(settings, cipherText, out, log) ||
      (cipher.isPadded() && !checkPaddingWasRemoved(cipherText, out, log))) {
    // Output of a wrong key must not reach the caller, and unEnvelopeEncrypted() uses the same
    // buffer for its next attempt.
    out.secureClear();
    return refuse("Symmetric decryption failed.", log);
  }
  if (log.m_verboseLogging) log.LogDataUint32("symmetricDecryptOutputSize", out.getSize());
  return true;
}

}  // namespace

bool Pkcs7::unEnvelopeWithKey(const TolvaneX509& cert, const DataBuffer& privateKeyDer, DataBuffer& out,
                              LogBase& log) const {
  out.clear();
  if (m_type != kEnvelopedData) return refuse("Cannot unenvelope (2) -- not a PKCS7 EnvelopedData object.", log);
  const LogContextExitor context(log, "unEnvelope2");
  const RecipientInfo* recipient = findMatchingRecipientInfo(m_enveloped.recipientInfos, cert, log);
  if (!recipient) {
    log.LogInfo("Using the last RecipientInfo by default...");
    recipient = &m_enveloped.recipientInfos.back();
    // This recipient is a guess, so the key may be wrong. With PKCS#1 that yields a made-up
    // content key, and ARC4 has no padding that would expose it: garbage would be returned as
    // success. With OAEP the key decryption itself fails, and with a padded cipher the padding
    // check can, so those may go on.
    if (recipient->keyEncryptionAlgorithm.oid == kOidRsaEncryption &&
        m_enveloped.contentEncryptionAlgorithm.oid == CipherForm::withKey(kCipherArc4, 0)->oid)
      return refuse("The message does not name this certificate, and its cipher would not notice a wrong key.", log);
  }
  SecretBytes key;
  return decryptContentKey(*recipient, privateKeyDer, "Unsupported public key algorithm (3)", key, log) &&
         symmetricDecrypt(m_enveloped, key, out, log);
}

bool Pkcs7::unEnvelopeEncrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& certDer, LogBase& log) const {
  const LogContextExitor context(log, "unEnvelopeEncrypted");
  out.clear();
  if (m_type != kEnvelopedData) return refuse("Not enveloped (encrypted) data.", log);
  const LogContextExitor search(log, "findMatchingPrivateKeyFromSysCerts");
  log.LogDataInt64("numRecipientInfos", int64_t(m_enveloped.recipientInfos.size()));
  // One attempt with one private key. It can run several times for a message, each time with a new
  // content key but with the same output.
  const auto open = [&](const RecipientInfo& recipient, const DataBuffer& privateKeyDer) {
    SecretBytes key;
    return decryptContentKey(recipient, privateKeyDer, "Unsupported public key algorithm (1)", key, log) &&
           symmetricDecrypt(m_enveloped, key, out, log);
  };
  bool hasKey = false;
  for (const RecipientInfo& recipient : m_enveloped.recipientInfos) {
    SecretBytes privateKeyDer;
    // A recipient without a key in the repository is no failure; the message may well name other
    // people first.
    if (!findPrivateKeyOf(recipient.certId, repository, privateKeyDer, certDer, log)) continue;
    hasKey = true;
    if (open(recipient, privateKeyDer)) return true;
    // The key that was found did not open the message, so other certificates that fit the same
    // identifier get their turn before the next recipient does. certDer must still hold the
    // certificate of the failed attempt here, and it changes to the namesake's once that has
    // opened the message.
    for (const Ref<Certificate>& other : findNamesakes(recipient.certId, repository, certDer)) {
      if (other->certGetPrivateKeyAsDER(privateKeyDer, log) && open(recipient, privateKeyDer))
        return other->getCertDer(certDer);
    }
  }
  // When a key was found, its failed attempts have logged their reasons, and the message about a
  // missing key would be wrong.
  return hasKey ? false : refuse("No certificate with private key found.", log);
}

}  // namespace tolvane
