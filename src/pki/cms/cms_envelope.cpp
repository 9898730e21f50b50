/*
 * Builds enveloped, password-encrypted and plain data messages from the inside out: the content is
 * produced first, and a ContentShell then puts one layer after another around it until finish()
 * writes the message to the output. For an envelope, one random content key encrypts the data and
 * is itself encrypted with RSA for each recipient. One ContentCipher supplies both the settings
 * for the encryption and the identifier in the message, so the IV that was used is the one the
 * reader gets. Encrypted data has no recipients; its key comes from the password, with the salt
 * and count stored in its algorithm identifier.
 */
#include "pki/cms/cms_envelope.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/cipher/cipher_registry.h"
#include "crypto/cipher/factory.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa.h"
#include "io/data_source.h"
#include "io/output.h"
#include "pki/cms/cms_writer.h"
#include "pki/pkcs12/pbe.h"

namespace tolvane {
namespace {

bool buildKeyEncryptionAlgorithm(const EnvelopeOptions& options, std::string& out, LogBase& log) {
  // Either pointer can be null, for a hash that has no entry here. That matters for OAEP alone:
  // with PKCS#1 the two hash options are not looked at, so a bad value in them does no harm.
  const HashAlgorithm *hash = HashAlgorithm::withId(options.oaepHash),
                      *maskHash = HashAlgorithm::withId(options.mgfHash);
  if (!options.usePkcs15 && !(checkHashName(options.oaepHash, log) && checkHashName(options.mgfHash, log)))
    return false;
  if (!options.usePkcs15 && (!hash || !maskHash)) {
    return refuse("The OAEP hash algorithm cannot be used in a PKCS7 message.", "hashAlg",
                  (hash ? options.mgfHash : options.oaepHash).id, log);
  }
  out = options.usePkcs15 ? buildSigAlgIdAsn(kOidRsaEncryption, true) : buildOaepAlgIdAsn(hash->oid, maskHash->oid);
  return true;
}

bool encryptKeyFor(const TolvaneX509& cert, const DataBuffer& key, const EnvelopeOptions& options, DataBuffer& out,
                   LogBase& log) {
  _qxPublicKey publicKey;
  if (!cert.loadPublicKey(publicKey, log)) return refuse("Invalid public key.", log);
  if (!publicKey.isRsa()) return refuse("Not an RSA key.", log);
  // A certificate can restrict its RSA key to PSS signatures, and such a key must not encrypt
  // although isRsa() holds for it.
  if (cert.allowsOnlyPss()) return refuse("The key of this certificate may only sign.", log);
  return Rsa2::encrypt(key.getData(), key.getSize(), nullptr, 0, options.oaepHash, options.mgfHash,
                       options.usePkcs15 ? Rsa2::kPkcs1 : Rsa2::kOaep, *publicKey.getRsaKey(), 0, true, out, log);
}

// All are tried, so that the log shows every certificate that is of no use.
bool buildRecipientInfos(const DataBuffer& key, CertList recipients, const EnvelopeOptions& options, std::string& out,
                         LogBase& log) {
  // The algorithm is the same for each recipient, so it is built once, and bad hash options fail
  // before any key is encrypted.
  std::string algorithm;
  if (recipients.empty()) return refuse("No encryption certificates were specified.", log);
  if (!buildKeyEncryptionAlgorithm(options, algorithm, log)) return false;
  bool ok = true;
  for (const Ref<Certificate>& cert : recipients) {
    const LogContextExitor context(log, "buildOneRecipientInfo");
    const TolvaneX509& x509 = cert->x509();
    log.LogDataHex("issuerSerialNum", x509.serial().data(), x509.serial().size());
    DataBuffer encryptedKey;
    if (!encryptKeyFor(x509, key, options, encryptedKey, log)) {
      log.LogInfo("Failed to RSA encrypt symmetric key.");
      // From here on ok stays false. The entry is still appended below with whatever encryptedKey
      // holds, which does no harm because createPkcs7Enveloped() then gives up and drops the list.
      ok = refuse("Failed to build RecipientInfo ASN.1", log);
    }
    out += der::sequence({der::integer(0), buildIssuerAndSerialAsn(x509), algorithm, der::octets(encryptedKey.view())});
  }
  return ok;
}

bool bulkEncryptData(DataSource& source, uint64_t sourceSize, const ContentCipher& cipher, const DataBuffer& key,
                     DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "bulkEncryptData");
  // The size must be accepted and the buffer prepared before the cipher writes into it.
  if (!ContentShell::reserve(sourceSize, out)) return refuse("The data is too large for a PKCS7 message.", log);
  _qxSymSettings settings;
  cipher.fillSettings(key, settings);
  OutputDataBuffer output(out);
  return createNewCrypt(cipher.cipherId())->encryptSourceToOutput(settings, source, sourceSize, output, nullptr, log);
}

}  // namespace

bool addEncryptRecipient(Ref<Certificate> cert, std::vector<Ref<Certificate>>& recipients) {
  if (!cert) return false;
  // Certificates are compared by their DER, so two objects that hold the same certificate count as
  // one. A duplicate gives true as well, since the recipient is then in the list.
  const auto isSame = [&](const Ref<Certificate>& other) { return other->x509().der() == cert->x509().der(); };
  if (std::ranges::none_of(recipients, isSame)) recipients.push_back(std::move(cert));
  return true;
}

bool createPkcs7Enveloped(DataSource& source, uint64_t sourceSize, const EnvelopeOptions& options, CertList recipients,
                          DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createPkcs7Enveloped");
  ContentCipher cipher;
  if (!checkCipherName(options.cipherId, log)) return false;
  if (!cipher.setContentEncryptionAlg(options.cipherId, options.keyBits, log))
    return refuse("Unsupported PKCS7 encryption algorithm", log);
  SecretBytes key;
  // The length comes from the cipher and not from options.keyBits, as setContentEncryptionAlg()
  // may have settled on another one nearby.
  if (!appendGlobalRandomBytesLog(cipher.keyBytes(), key, log)) return false;
  std::string recipientInfos;
  // Done before the source is read, so a recipient that is of no use costs no encryption of the
  // data.
  if (!buildRecipientInfos(key, recipients, options, recipientInfos, log))
    return refuse("Failed to build PKCS7 enveloped.", log);
  DataBuffer cipherText;
  if (!bulkEncryptData(source, sourceSize, cipher, key, cipherText, log))
    return refuse("Symmetric encryption of data failed.", log);
  log.LogDataUint32("symmetricEncryptedDataSize", cipherText.getSize());
  // The source is not needed any more, as the rest works on cipherText. Releasing it before the
  // encryption would lose the data.
  if (options.release) source.releaseData();

  // The layers, from the inside: the ciphertext under its implicit tag, then the content type and
  // cipher before it, then version 0 and the set of recipients before that. Each wrap() encloses
  // what the last one made, so the order cannot change.
  ContentShell message(cipherText);
  if (!message.wrapOctets(der::kImplicit)) return false;
  message.wrap(der::kSequence, der::oid(kOidPkcs7Data) + cipher.toAsn());
  message.wrap(der::kSequence, der::integer(0) + der::set({recipientInfos}));
  return message.finish(kOidPkcs7EnvelopedData, out);
}

bool passwordEncryptData(const PbePassword& password, std::string_view pbeOid, const DataBuffer& data,
                         std::string& algorithmIdentifier, DataBuffer& cipherText, LogBase& log) {
  constexpr uint32_t kSaltBytes = 8, kIterations = 2000;
  const KeyCipher* const cipher = pkcs12CipherFor(pbeOid);
  if (!cipher) {
    log.LogError("Cannot password encrypt using this algorithm");
    logOid("oid", pbeOid, log);
    return false;
  }
  DataBuffer salt;
  if (!appendGlobalRandomBytesLog(kSaltBytes, salt, log)) return false;
  // Salt and count are stored in the clear because the reader needs both to derive the key again;
  // they must be the values passed to encryptPkcs12() below. The salt of 8 octets takes 10 with
  // tag and length, and 2000 is 07 D0 and takes 4, so the inner sequence has 14 octets of content.
  algorithmIdentifier =
      der::sequence({der::oid(pbeOid), der::sequence({der::octets(salt.view()), der::integer(kIterations)})});
  return Pkcs12Crypto::encryptPkcs12(password, *cipher, salt.view(), kIterations, data, cipherText, log);
}

bool createEncryptedDataAsn(const PbePassword& password, std::string_view pbeOid, const DataBuffer& data,
                            DataBuffer& out, LogBase& log) {
  std::string algorithm;
  DataBuffer cipherText;
  if (!passwordEncryptData(password, pbeOid, data, algorithm, cipherText, log))
    return refuse("Failed to PBE encrypt data for PCKS7 EncryptedData.", log);
  // The same layers as in an envelope, but with the password scheme as the algorithm and with
  // version 0 alone in the outer sequence.
  ContentShell message(cipherText);
  message.wrap(der::kImplicit).wrap(der::kSequence, der::oid(kOidPkcs7Data) + algorithm);
  message.wrap(der::kSequence, der::integer(0));
  return message.finish(kOidPkcs7EncryptedData, out);
}

bool createDataContentInfoAsn(std::string_view bytes, DataBuffer& out) {
  DataBuffer content;
  ContentShell message(content);
  // The bytes are copied into content first, as the shell wraps what that buffer holds. The chain
  // stops at the first failure, so out is not touched unless the earlier steps succeeded.
  return content.append(bytes) && message.wrapOctets(der::kOctetString) && message.finish(kOidPkcs7Data, out);
}

}  // namespace tolvane
