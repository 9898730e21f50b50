// Writes a PFX file in the form that old and new systems all read: certificates in the clear, keys under triple DES, a
// MAC with SHA-1. DerWriter works from the end, so the members of each structure stand here in reverse order.
#include "core/global_settings.h"
#include "core/refuse.h"
#include "crypto/random.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "pki/pkcs12/pkcs12.h"
#include "pki/pkcs12/pkcs8.h"

namespace tolvane {

namespace {

constexpr OidBytes kData("1.2.840.113549.1.7.1"), kEncryptedData("1.2.840.113549.1.7.6");
constexpr OidBytes kShaAndTripleDes("1.2.840.113549.1.12.1.3"), kSha1("1.3.14.3.2.26");
constexpr OidBytes kX509Certificate("1.2.840.113549.1.9.22.1");
constexpr int kSha1Id = 1;
constexpr uint32_t kIterations = 2000;
constexpr char kIterationBytes[] = {char(kIterations >> 8), char(kIterations & 0xFF)};
constexpr size_t kCipherSaltBytes = 8, kMacSaltBytes = 20, kPieceBytes = 1000;

void closeSequence(size_t mark, DerWriter& writer) { writer.header(AsnTag::Sequence, writer.size() - mark); }

// Makes `OID, [0] { value }` of the value that was written since the mark.
void writeType(std::string_view oid, size_t mark, DerWriter& writer) {
  writer.length(writer.size() - mark);
  writer.identifier(AsnClass::Context, true, 0);
  writer.item(AsnTag::Oid, oid);
}

void writeTypedOctets(std::string_view oid, std::string_view octets, bool inPieces, DerWriter& writer) {
  const size_t mark = writer.size();
  if (inPieces && octets.size() > kPieceBytes) {
    for (size_t count = (octets.size() + kPieceBytes - 1) / kPieceBytes; count-- > 0;)
      writer.item(AsnTag::OctetString, octets.substr(count * kPieceBytes, kPieceBytes));
    writer.length(writer.size() - mark);
    writer.identifier(AsnClass::Universal, true, uint32_t(AsnTag::OctetString));
  } else {
    writer.item(AsnTag::OctetString, octets);
  }
  writeType(oid, mark, writer);
  closeSequence(mark, writer);
}

bool writeAttributes(const SafeBagAttributes& attributes, DerWriter& writer, LogBase& log) {
  const auto set = Ref<Asn1>::adopt(Asn1::newSet());
  DataBuffer der;
  if (!set || !attributes.addSafeBagAttrsToAsn(*set, log) || !set->EncodeToDer(der, false, log)) return false;
  writer.bytes(der.view());
  return true;
}

struct Encrypted {
  bool encrypt(const DataBuffer& plainText, const XString& password, LogBase& log) {
    DataBuffer salt;
    if (!appendGlobalRandomBytesLog(kCipherSaltBytes, salt, log)) return false;
    algorithm.integer({kIterationBytes, sizeof kIterationBytes});
    algorithm.item(AsnTag::OctetString, salt.view());
    closeSequence(0, algorithm);
    algorithm.item(AsnTag::Oid, kShaAndTripleDes);
    closeSequence(0, algorithm);
    return algorithm.ok() && Pkcs12Crypto::encryptPkcs12({password}, *pkcs12CipherFor(kShaAndTripleDes), salt.view(),
                                                         kIterations, plainText, cipherText, log);
  }

  DerWriter algorithm;
  DataBuffer cipherText;
};

bool writeCertBag(Certificate& cert, DerWriter& writer, LogBase& log) {
  const CritSecExitor lock(&cert);
  const size_t bag = writer.size();
  if (cert.bagAttributes.hasAttributes() && !writeAttributes(cert.bagAttributes, writer, log)) return false;
  const size_t value = writer.size();
  writeTypedOctets(kX509Certificate, cert.x509().der(), false, writer);
  writeType(kOidCertBag, value, writer);
  closeSequence(bag, writer);
  return true;
}

bool writeKeyBag(const UnshroudedKey2& key, const XString& password, DerWriter& writer, LogBase& log) {
  const LogContextExitor context(log, "makePrivateKeySafeBag");
  SecretBytes der;
  if (!key.key.toPrivKeyDer(false, der, log)) return refuse("Failed to create PKCS8 formatted private key.", log);
  Encrypted shroud;
  if (!shroud.encrypt(der, password, log) || !writeEncryptedPkcs8(shroud.algorithm.written(), shroud.cipherText, der))
    return refuse("Failed to encrypt PKCS8 private key.", log);
  const size_t bag = writer.size();
  if (!writeAttributes(key.bagAttrs, writer, log)) return false;
  const size_t value = writer.size();
  writer.bytes(der.view());
  writeType(kOidShroudedKeyBag, value, writer);
  closeSequence(bag, writer);
  return true;
}

// The file has the last certificate first.
bool writeCertContents(const Pkcs12& pfx, DerWriter& writer, LogBase& log) {
  const LogContextExitor context(log, "writeCertSafeContents");
  DerWriter bags;
  for (const Ref<Certificate>& cert : pfx.certs()) {
    if (!writeCertBag(*cert, bags, log)) return refuse("Failed to create cert SafeBag", log);
  }
  closeSequence(0, bags);
  writeTypedOctets(kData, bags.written(), globalSettings.usePkcsConstructedEncoding, writer);
  return bags.ok();
}

bool writeKeyContents(const Pkcs12& pfx, const XString& password, DerWriter& writer, LogBase& log) {
  const LogContextExitor context(log, "writePrivateKeySafeContents");
  log.LogDataLong("numPrivateKeySafeBags", pfx.numPrivateKeys());
  if (pfx.numPrivateKeys() == 0) return true;
  DerWriter bags;
  for (int i = pfx.numPrivateKeys(); i-- > 0;) {
    if (!writeKeyBag(*pfx.getPrivateKey(i), password, bags, log)) return false;
  }
  closeSequence(0, bags);
  Encrypted contents;
  if (!bags.ok() || !contents.encrypt(SecretBytes(bags.written()), password, log))
    return refuse("Failed to PBE encrypt data for PCKS7 EncryptedData.", log);
  const size_t mark = writer.size();
  writer.bytes(contents.cipherText.view());
  writer.length(contents.cipherText.getSize());
  writer.identifier(AsnClass::Context, false, 0);
  writer.bytes(contents.algorithm.written());
  writer.item(AsnTag::Oid, kData);
  closeSequence(mark, writer);
  writer.integer({});
  closeSequence(mark, writer);
  writeType(kEncryptedData, mark, writer);
  closeSequence(mark, writer);
  return true;
}

bool writeAuthenticatedSafe(const Pkcs12& pfx, const XString& password, DerWriter& writer, LogBase& log) {
  const LogContextExitor context(log, "writeAuthenticatedSafe");
  if (!writeKeyContents(pfx, password, writer, log)) return refuse("Failed to create private key SafeContents", log);
  if (!writeCertContents(pfx, writer, log)) return refuse("Failed to create certificate SafeContents", log);
  closeSequence(0, writer);
  return writer.ok();
}

bool writeMacData(std::string_view safe, const XString& password, DerWriter& writer, LogBase& log) {
  DataBuffer salt, mac;
  if (!appendGlobalRandomBytesLog(kMacSaltBytes, salt, log) ||
      !Pkcs12Crypto::computeMac({password}, kSha1Id, salt.view(), kIterations, safe, mac, log))
    return false;
  const size_t macData = writer.size();
  writer.integer({kIterationBytes, sizeof kIterationBytes});
  writer.item(AsnTag::OctetString, salt.view());
  const size_t digestInfo = writer.size();
  writer.item(AsnTag::OctetString, mac.view());
  const size_t algorithm = writer.size();
  writer.item(AsnTag::Oid, kSha1);
  for (const size_t mark : {algorithm, digestInfo, macData}) closeSequence(mark, writer);
  return true;
}

}  // namespace

bool Pkcs12::pkcs12ToDb(const XString& password, DataBuffer& out, LogBase& log) const {
  constexpr std::string_view kVersion = "\3";
  const LogContextExitor context(log, "pkcs12ToDb");
  out.clear();
  if (m_certs.empty()) return refuse("No certificates are contained within this PKCS12.", log);
  DerWriter safe, file;
  if (!writeAuthenticatedSafe(*this, password, safe, log)) return refuse("Failed to write AuthenticatedSafe", log);
  if (!writeMacData(safe.written(), password, file, log)) return false;
  writeTypedOctets(kData, safe.written(), false, file);
  file.integer(kVersion);
  closeSequence(0, file);
  return file.appendTo(out);
}

}  // namespace tolvane
