// Elliptic-curve keys as DER and PEM: SEC1, PKCS#8 and SubjectPublicKeyInfo.
#include "core/log/refuse.h"
#include "crypto/curves/ec_parameters.h"
#include "crypto/keys/public_key.h"
#include "crypto/secret.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

static constexpr char kEcPublicKey[] = "1.2.840.10045.2.1", kPrimeField[] = "1.2.840.10045.1.1";
static constexpr char kInvalidKey[] = "Invalid ASN.1 for ECC key.", kUndecodable[] = "Failed to decode ECC key ASN.1";
static constexpr std::string_view kOne = "\1";

// The curve's identifier, also where its numbers are spelled out: then the base point tells which one is meant, and the
// other numbers are never used.
static bool readCurveOid(Asn1& parameters, StringBuffer& oid) {
  // Anything but a sequence has to be the identifier itself. In a sequence, part 3 counted from 0
  // is the base point, after the version, the field and the coefficients, as writeCurveNumbers
  // lays them out.
  if (!parameters.isSequence()) return parameters.getOidStr(oid);
  DataBuffer basePoint;
  _qxEccCurve curve;
  return parameters.getPartContent(3, basePoint) && curve.loadCurveByBasePoint(basePoint.view()) &&
         oid.setStringSb(curve.m_oid);
}

static bool parseAldId(Asn1& identifier, StringBuffer& algorithmOid, StringBuffer& curveOid, LogBase& log) {
  const LogContextExitor context(log, "parseAldId");
  // The parameters are required: an identifier with the algorithm alone fails here.
  return identifier.numAsnParts() >= 2 && identifier.getAsnPart(0)->getOidStr(algorithmOid) &&
         readCurveOid(*identifier.getAsnPart(1), curveOid);
}

bool _qxEccKey::loadEccDer(const DataBuffer& der, LogBase& log) {
  const LogContextExitor context(log, "loadEccDer");
  clear();
  const DecodedAsn root(der.view(), log);
  return root ? loadAnyEccAsn(*root, log) : refuse(kUndecodable, log);
}

// Tells three layouts apart by their first two members. A sequence in front is a
// SubjectPublicKeyInfo; a sequence in second place, after the version, is PKCS#8; otherwise the
// node is tried as SEC1.
bool _qxEccKey::loadAnyEccAsn(Asn1& root, LogBase& log) {
  const LogContextExitor context(log, "loadAnyEccAsn");
  clear();
  Asn1 *first = root.getAsnPart(0), *second = root.getAsnPart(1);
  if (first && first->isBitString()) log.LogError("The ECC curve OID is unknown.");
  // A second member implies a first one, so first can be used without a test of its own from here
  // on.
  if (!second || first->isBitString()) return refuse(kInvalidKey, log);
  const bool isPublic = first->isSequence();
  if (!isPublic && !second->isSequence()) return loadEccPrivateDer(root, "", log);

  StringBuffer algorithm, curveOid;
  if (!parseAldId(isPublic ? *first : *second, algorithm, curveOid, log)) {
    if (isPublic) log.LogError("Failed to parse AlgorithmIdentifier");
    return refuse(kInvalidKey, log);
  }
  if (!algorithm.equals(kEcPublicKey)) return refuse("Not an ECC key.", log);
  if (isPublic) {
    if (!second->isBitString()) return refuse("Expected an ASN.1 bitstring.", log);
    return loadEccPublicAsn(*second, curveOid.getString(), log);
  }
  SecretBytes sec1;
  // The path counts from 1, unlike getAsnPart: this is the third member, after the version and the
  // algorithm.
  if (!root.getOctetsByIndexPath("3", sec1)) return refuse(kInvalidKey, log);
  const DecodedAsn inner(sec1.view(), log);
  if (!inner) return refuse(kUndecodable, log);
  // The outer curve goes along because the inner SEC1 structure may leave it out.
  if (!loadEccPrivateDer(*inner, curveOid.getString(), log)) return false;
  // Has to come after loadEccPrivateDer, which clears the key and its attributes with it.
  readKeyAttributes(root, log);
  return true;
}

// The curve must be loaded before this, since a compressed point can't be read without its size
// and numbers.
static bool loadPoint(const DataBuffer& bytes, _qxEccKey& key, LogBase& log) {
  if (log.m_verboseLogging) log.LogDataUint32("dbPubKeySize", bytes.getSize());
  return key.m_pub.loadEccPoint(bytes, key.m_curve, log) || refuse("Failed to load ECC point.", log);
}

static bool readPrivateNumber(Asn1& sec1, mp_int& k, LogBase& log) {
  Asn1 *version = sec1.getAsnPart(0), *octets = sec1.getAsnPart(1);
  // octets is tested before version is used: when the second member is there, so is the first.
  if (!sec1.isSequence() || !octets || !version->isInteger() || version->getIntValue() != 1) return false;
  if (!octets->isOctetString()) return refuse("Did not get octets for K", log);
  return octets->octetsToMpInt(k, log) || refuse("Failed to get K bytes", log);
}

// The curve and the public point, either of which may follow the private number.
static bool readOptionalParts(Asn1& sec1, _qxEccKey& key, DataBuffer& point, LogBase& log) {
  // Looks inside each wrapper and goes by the type of the value there, not by the wrapper's tag,
  // so the two parts can come in either order. The first of each kind counts, and the loop ends
  // once both are found. Other types are passed over, but an empty wrapper is an error.
  for (int i = 2; i < sec1.numAsnParts() && (point.isEmpty() || !key.m_curve.m_parameters); ++i) {
    Asn1* value = sec1.getAsnPart(i)->getAsnPart(0);
    if (!value) return false;
    if (value->isBitString() && point.isEmpty()) {
      if (!value->getAsnContent(point)) return false;
    } else if ((value->isOid() || value->isSequence()) && !key.m_curve.m_parameters) {
      StringBuffer oid;
      const bool isRead = readCurveOid(*value, oid);
      if (log.m_verboseLogging) log.LogDataSb("curveOid", oid);
      if (!isRead || !key.m_curve.loadCurveByOid(oid.getString(), log))
        return refuse("Failed to load curve by OID.", log);
    }
  }
  return true;
}

// The point's octets are held back until the curve is settled, because the curve may come after
// them or only from outside.
static bool readSec1(Asn1& sec1, const char* outerCurveOid, _qxEccKey& key, LogBase& log) {
  DataBuffer point;
  if (!readPrivateNumber(sec1, key.m_k, log) || !readOptionalParts(sec1, key, point, log)) return false;
  if (point.isEmpty() && log.m_verboseLogging) log.LogError("No public key bits found.");
  // A curve named inside the structure wins; the outer one is used only when there is none.
  if (!key.m_curve.m_parameters && outerCurveOid && *outerCurveOid) {
    log.LogData("passedInCurveOid", outerCurveOid);
    // An unknown identifier is just logged here, as the test below refuses a key that still has no
    // curve.
    if (!key.m_curve.loadCurveByOid(outerCurveOid, log)) log.LogData("oidNotFound", outerCurveOid);
  }
  if (!key.m_curve.m_parameters) return refuse("curve OID not found.", log);
  // A point that came with the key is used as read, without computing it from the private number.
  // m_k then keeps its value too, and privateScalar brings it into range when signing or making a
  // shared secret.
  if (!point.isEmpty()) return loadPoint(point, key, log);
  if (log.m_verboseLogging) log.LogInfo("computing the public key...");
  return key.genPubKey(log);
}

bool _qxEccKey::loadEccPrivateDer(Asn1& node, const char* curveOid, LogBase& log) {
  const LogContextExitor context(log, "loadEccPrivateDer");
  clear();
  if (!readSec1(node, curveOid, *this, log)) {
    // Leaves no half-read key behind, such as a private number without its curve.
    clear();
    return refuse("Invalid ASN.1 for ECC private key.", log);
  }
  if (log.m_verboseLogging) log.LogInfo("ECC parsing success.");
  // Set last, so isPrivate holds only once the number, the curve and the point are all there.
  m_keyType = 1;
  return true;
}

// The key stays public because clear has set m_keyType to 0.
bool _qxEccKey::loadEccPublicAsn(Asn1& bitString, const char* curveOid, LogBase& log) {
  const LogContextExitor context(log, "loadEccPublicAsn");
  clear();
  if (log.m_verboseLogging) log.LogData("curveOid", curveOid);
  DataBuffer point;
  return m_curve.loadCurveByOid(curveOid, log) && bitString.getAsnContent(point) && loadPoint(point, *this, log);
}

// Writing. A DerWriter takes the last member first.

static void writeOid(std::string_view dotted, DerWriter& writer) {
  DataBuffer octets;
  oidFromText(dotted, octets);
  writer.item(AsnTag::Oid, octets.view());
}

static std::string fromHex(std::string_view hex) {
  DataBuffer bytes;
  StringBuffer::hexDecode(hex.data(), hex.size(), bytes);
  return std::string(bytes.view());
}

// The SpecifiedECDomain of X9.62.
static void writeCurveNumbers(const CurveParameters& curve, DerWriter& writer) {
  const size_t domain = writer.size();
  writer.integer(kOne);  // the cofactor
  writer.integer(fromHex(curve.n));
  writer.item(AsnTag::OctetString, fromHex(curve.basePointHex()));

  const size_t coefficients = writer.size();
  // A BIT STRING starts with the count of unused bits in its last byte, which is 0 for whole
  // bytes. The seed is optional and left out when the curve has none.
  if (!curve.seed.empty()) writer.item(AsnTag::BitString, '\0' + fromHex(curve.seed));
  writer.item(AsnTag::OctetString, fromHex(curve.b));
  std::string a = fromHex(curve.isKoblitz ? "00" : curve.p);
  // The coefficient a is -3, written as p - 3. Taking 3 from the last byte needs no borrow,
  // because these primes end in the byte FF, which becomes FC.
  if (!curve.isKoblitz) a.back() -= 3;
  writer.item(AsnTag::OctetString, a);
  writer.header(AsnTag::Sequence, writer.size() - coefficients);

  const size_t field = writer.size();
  writer.integer(fromHex(curve.p));
  writeOid(kPrimeField, writer);
  writer.header(AsnTag::Sequence, writer.size() - field);
  writer.integer(kOne);  // the version
  writer.header(AsnTag::Sequence, writer.size() - domain);
}

// Returns the algorithm and its parameters without a sequence header around them. The parameters
// are written first so that they end up behind the algorithm.
static std::string algorithmOf(const CurveParameters& curve, bool named) {
  DerWriter writer;
  named ? writeOid(curve.oid, writer) : writeCurveNumbers(curve, writer);
  writeOid(kEcPublicKey, writer);
  if (!writer.ok()) throw std::bad_alloc();
  return std::string(writer.written());
}

bool _qxEccKey::toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toAzwPboj8FrehkhxSfqJek");
  // Set before anything is written, since out is to hold the private number. It also covers the
  // local buffer that toEccPkcs8PrivateKeyDer passes in.
  out.setSecureFlag(true);
  out.clear();
  // Goes by the number and not by m_keyType.
  if (m_k.isZero()) return refuse("k is empty", log);
  SecretBytes k;
  // Pads with leading zeros to the curve's length, so a number of 31 bytes takes 32 on P-256. One
  // that was read together with its point has not been reduced and may be too long.
  if (!mp_int::appendPaddedBytes(m_k, m_curve.m_size, k)) return refuse("k does not fit the curve.", log);
  DerWriter writer;
  writeOid(m_curve.m_oid.view(), writer);
  // So far the writer holds nothing but the identifier, so its size is the length of the wrapper.
  // On P-256 that is 10, and 12 with the wrapper's own two bytes.
  writer.length(writer.size());
  writer.identifier(AsnClass::Context, true, 0);
  writer.item(AsnTag::OctetString, k.view());
  writer.integer(kOne);  // the version
  // All that has been written is the body: on P-256, 12 + 34 for the number + 3 for the version =
  // 49. The public point is left out, and readSec1 computes it again when loading.
  writer.header(AsnTag::Sequence, writer.size());
  return writer.appendTo(out);
}

bool _qxEccKey::toEccPkcs8PrivateKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toDnhJrqb6TjsmpswJzvBfz");
  out.clear();
  if (!isPrivate()) return refuse("Not a private key.", log);
  DataBuffer sec1;
  // The SEC1 form is written first; the key information then carries it as its content, with the
  // curve named in the algorithm.
  return toEccPkcs1PrivateKeyDer(sec1, log) &&
         writePrivateKeyInfo(algorithmOf(*m_curve.m_parameters, true), sec1.view(), out);
}

static bool writePublicKey(const _qxEccKey& key, bool named, DataBuffer& out, LogBase& log) {
  out.clear();
  DataBuffer point;
  // exportPublicPoint refuses a curve size of 0, so it has to succeed before the curve's
  // parameters are used.
  return key.exportPublicPoint(point, log) &&
         key.writePublicKeyInfo(algorithmOf(*key.m_curve.m_parameters, named), point.view(), out);
}

bool _qxEccKey::toPublicKeyDer_shortFmt(DataBuffer& out, LogBase& log) const {
  return writePublicKey(*this, true, out, log);
}

bool _qxEccKey::toPublicKeyDer(DataBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toPublicKeyDer");
  // Emptied before the test, so a refusal doesn't leave old bytes in out.
  out.clear();
  if (m_curve.m_parameters == &kSecp192r1) return refuse("A secp192r1 key is written with its named curve only.", log);
  return writePublicKey(*this, false, out, log);
}

bool _qxEccKey::toEccPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const {
  const LogContextExitor context(log, "toEccPrivateKeyPem");
  DataBuffer der;
  // The DER is complete before out is touched, so a failure leaves the text that is already there
  // unchanged.
  if (!(traditional ? toEccPkcs1PrivateKeyDer(der, log) : toEccPkcs8PrivateKeyDer(der, log))) return false;
  out.setSecureFlag(true);
  _qxPublicKey::derToPem(traditional ? "EC PRIVATE KEY" : "PRIVATE KEY", der, out);
  return true;
}

}  // namespace tolvane
