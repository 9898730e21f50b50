// DSA keys as DER, PEM and XML, and their SSH fingerprint.
#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

// Moves DSA keys between the numbers of a dsa_key and DER, PEM, XML and the SSH fingerprint. The
// loaders walk a decoded ASN.1 tree and copy its INTEGERs through readNumbers; the two that fill a
// whole key empty it again on failure, so no half-read key remains. The DER writers go through
// DerWriter, which builds from back to front, and PEM is that DER wrapped as text. Both XML forms
// share writeXml and differ in the root's name and in the sign bytes.
static constexpr char kDsaOid[] = "1.2.840.10040.4.1";
static constexpr OidBytes kDsaOidBytes(kDsaOid);

// Reads consecutive parts from index on: index 1 with five numbers takes parts 1 to 5. It stops at
// the first part that is absent or no INTEGER, and the numbers before it are already overwritten
// by then, so callers must not use them after false.
static bool readNumbers(Asn1& sequence, int index, std::initializer_list<mp_int*> numbers) {
  return std::ranges::all_of(numbers, [&](mp_int* number) {
    Asn1* part = sequence.getAsnPart(index++);
    return part && part->isInteger() && part->getAsnMpInt(*number);
  });
}

// Takes a SEQUENCE of exactly p, q and g, and leaves y, x and keyType as they were. The messages
// differ in their final dots, which tell the failed check: none for a wrong type, one for an empty
// sequence, two for a wrong count or a bad number.
bool DsaDerToKeyParams(const DataBuffer& paramsDer, dsa_key& key, LogBase& log) {
  const LogContextExitor context(log, "DsaDerToKeyParams");
  const DecodedAsn root(paramsDer.view(), log);
  if (!root || !root->isSequence()) return refuse("Invalid ASN.1 for DSA key params", log);
  if (root->numAsnParts() == 0) return refuse("Invalid ASN.1 for DSA key params.", log);
  return (root->numAsnParts() == 3 && readNumbers(*root, 0, {&key.p, &key.q, &key.g})) ||
         refuse("Invalid ASN.1 for DSA key params..", log);
}

bool dsa_key::loadDsaPkcs1Asn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "loadDsaPkcs1Asn");
  if (!node.isSequence() || node.numAsnParts() != 6) return refuse("Invalid ASN.1 for DSA key", log);
  // Comes after the shape check, so a node of the wrong shape leaves the former key in place. Part
  // 0 is the version, hence the numbers start at part 1, with y before x.
  clear();
  if (!readNumbers(node, 1, {&p, &q, &g, &y, &x})) {
    clear();
    return refuse("Failed to parse DSA bignums", log);
  }
  keyType = 1;
  return true;
}

// The standard wraps an INTEGER in the OCTET STRING; some files have the bare bytes there.
static bool readPrivateValue(Asn1& octets, mp_int& x) {
  SecretBytes content;
  if (!octets.isOctetString() || !octets.getAsnContent(content) || content.isEmpty()) return false;
  DerReader reader(content.view());
  DerItem integer;
  // If one INTEGER fills the content exactly, its value counts, otherwise the whole content does:
  // 02 01 05 gives 5, and so does a bare 05. The atEnd() test keeps bare bytes that merely begin
  // like an INTEGER from being cut short.
  const std::string_view bytes =
      reader.read(AsnTag::Integer, integer) && reader.atEnd() ? integer.content : content.view();
  return mp_int::loadUnsignedBytes(x, bytes.data(), bytes.size());
}

// Reads both PKCS8 and its public counterpart. A public key starts with the algorithm's SEQUENCE,
// a private one with a version, which moves algorithm and value up by one part. It may leave the
// key half filled, so the caller clears it on failure.
static bool readKeyInfo(Asn1& node, dsa_key& key, LogBase& log) {
  const bool isPublic = node.getAsnPart(0) && node.getAsnPart(0)->isSequence();
  Asn1 *algorithm = node.getAsnPart(isPublic ? 0 : 1), *value = node.getAsnPart(isPublic ? 1 : 2);
  StringBuffer oid;
  // The value comes after the algorithm, so finding the value proves that the algorithm is there
  // too.
  const bool hasOid = value && algorithm->getOidByIndexPath("1", oid);
  if (hasOid && !oid.equals(kDsaOid)) return refuse("The OID is not for DSA.", log);
  if (!hasOid || !algorithm->getAsnPart(1)) return refuse("Invalid PKCS8 ASN.1 for DSA key", log);
  if (!readNumbers(*algorithm->getAsnPart(1), 0, {&key.p, &key.q, &key.g}))
    return refuse("Failed to parse DSS param bignums", log);
  if (isPublic)
    return value->bitStringIntToMpInt(key.y, log) || refuse("Failed to parse DSA public key from bitstring.", log);
  if (!readPrivateValue(*value, key.x)) return refuse("Failed to parse DSA private key from octet string.", log);
  key.keyType = 1;
  key.readKeyAttributes(node, log);
  // This form carries no y, so it is computed from the numbers just read, which must all be in
  // place by now.
  return key.computePublicValue(log);
}

bool dsa_key::loadDsaPkcs8Asn(Asn1& node, LogBase& log) {
  const LogContextExitor context(log, "loadDsaPkcs8Asn");
  clear();
  if (readKeyInfo(node, *this, log)) return true;
  clear();
  return false;
}

// The last number goes in first, because DerWriter puts every new item in front of what it has.
// The writer must be empty at the start: the header takes writer.size() as its length and would
// enclose earlier items as well.
static void writeSequence(std::initializer_list<const mp_int*> numbers, DerWriter& writer) {
  for (auto number = std::rbegin(numbers); number != std::rend(numbers); ++number)
    _qxKeyBase::writeInteger(**number, writer);
  writer.header(AsnTag::Sequence, writer.size());
}

bool dsa_key::toDsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toIgnBked6MawkpapQqtIsp");
  // The flag is set before any key bytes arrive. The output is emptied even when the key turns out
  // to have no private part.
  out.setSecureFlag(true);
  out.clear();
  if (!isPrivate()) return refuse("Not a private key.", log);
  const mp_int version;
  DerWriter writer;
  writeSequence({&version, &p, &q, &g, &y, &x}, writer);
  return writer.appendTo(out);
}

static bool writeKeyInfo(const dsa_key& key, bool isPrivate, DataBuffer& out, LogBase& log) {
  out.clear();
  if (isPrivate && !key.isPrivate()) return refuse("Not a private key.", log);
  DerWriter algorithm, value;
  writeSequence({&key.p, &key.q, &key.g}, algorithm);
  // Written after the parameters, so it ends up in front of them, as the algorithm's SEQUENCE
  // wants it.
  algorithm.item(AsnTag::Oid, kDsaOidBytes);
  // x or y becomes a complete INTEGER, not bare bytes; readPrivateValue accepts it in that form.
  key.writeInteger(isPrivate ? key.x : key.y, value);
  if (!algorithm.ok() || !value.ok()) return false;
  return isPrivate ? key.writePrivateKeyInfo(algorithm.written(), value.written(), out)
                   : key.writePublicKeyInfo(algorithm.written(), value.written(), out);
}

bool dsa_key::toDsaPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toTwlAelt8YzhuurhKlyAuc");
  return writeKeyInfo(*this, true, out, log);
}

bool dsa_key::toDsaPkcs8PublicKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toDsaPkcs8PublicKeyDer");
  return writeKeyInfo(*this, false, out, log);
}

bool dsa_key::toDsaPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toDsaPrivateKeyPem");
  DataBuffer der;
  // The DER is made first, so a key that can't be written leaves the text as it was.
  if (!(traditional ? toDsaPkcs1PrivateKeyDer(der, log) : toDsaPkcs8PrivateKeyDer(der, log))) return false;
  out.setSecureFlag(true);
  _qxPublicKey::derToPem(traditional ? "DSA PRIVATE KEY" : "PRIVATE KEY", der, out);
  return true;
}

bool dsa_key::toDsaPublicKeyPem(StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toDsaPublicKeyPem");
  DataBuffer der;
  if (!toDsaPkcs8PublicKeyDer(der, log)) return false;
  _qxPublicKey::derToPem("PUBLIC KEY", der, out);
  return true;
}

static bool appendElement(const char* tag, const mp_int& number, bool withSignByte, StringBuffer& out, LogBase& log) {
  if (number.isZero()) return refuse("The DSA key lacks a number.", "element", tag, log);
  SecretBytes bytes;
  // Rounds up to whole bytes, with one more bit if there must be room for a sign. A number of 1024
  // bits takes 129 bytes with it and 128 without; one of 1023 bits takes 128 either way.
  return mp_int::appendPaddedBytes(number, size_t(mp_int::countBits(number) + withSignByte + 7) / 8, bytes) &&
         out.append3("<", tag, ">") && out.appendBase64(bytes.getData(), bytes.getSize()) &&
         out.append3("</", tag, ">");
}

// Writes P, Q, G, Y and perhaps X, and stops at the first failure. The text is then emptied, so
// that no torso of a document gets out. Asking for X when it is zero is such a failure.
static bool writeXml(const dsa_key& key, const char* root, bool withX, bool withSignBytes, StringBuffer& out,
                     LogBase& log) {
  out.clear();
  if (withX) out.setSecureFlag(true);
  const auto element = [&](const char* tag, const mp_int& number) {
    return appendElement(tag, number, withSignBytes, out, log);
  };
  const bool written = out.append3("<", root, ">") && element("P", key.p) && element("Q", key.q) &&
                       element("G", key.g) && element("Y", key.y) && (!withX || element("X", key.x)) &&
                       out.append3("</", root, ">");
  if (!written) out.clear();
  return written;
}

bool dsa_key::toXml(bool privateKey, StringBuffer& out, LogBase& log) const {
  return writeXml(*this, privateKey ? "DSAKeyValue" : "DSAPublicKey", privateKey, true, out, log);
}

bool toDsaKeyValueXml(const dsa_key& key, bool publicOnly, StringBuffer& out, LogBase& log) {
  return writeXml(key, "DSAKeyValue", !publicOnly, false, out, log);
}

// The hash covers the name and then p, q, g and y in SSH encoding. This order is part of the
// fingerprint: another one would give a text that matches no other program's.
bool sshDssFingerprint(const dsa_key& key, StringBuffer& out) {
  out.clear();
  DataBuffer blob;
  return sshPutString("ssh-dss", blob) && sshPutMpInt(key.p, blob) && sshPutMpInt(key.q, blob) &&
         sshPutMpInt(key.g, blob) && sshPutMpInt(key.y, blob) &&
         sshFingerprintText("ssh-dss", key.getBitLength(), blob.view(), out);
}

}  // namespace tolvane
