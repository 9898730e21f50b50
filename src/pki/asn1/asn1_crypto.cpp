// What nodes have to do with big numbers and hashes.
#include "core/data_buffer.h"
#include "core/log_base.h"
#include "core/string_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/hash/hash_registry.h"
#include "pki/asn1/asn1.h"

namespace tolvane {

Asn1* Asn1::newMpInteger(const mp_int& value, LogBase&) {
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  mp_int::appendUnsignedBytes(value, bytes);
  return newUnsignedInteger(bytes.getData(), bytes.getSize());
}

bool Asn1::getAsnMpInt(mp_int& out) {
  const CritSecExitor lock(this);
  const std::string_view octets = magnitude();
  return !octets.empty() && mp_int::loadUnsignedBytes(out, octets.data(), octets.size());
}

// The INTEGER that a BIT STRING wraps: the public number of a DSA key. Null, with an error in the log, for none.
static Asn1* integerInBits(Asn1& node, LogBase& log) {
  DataBuffer bits;
  uint32_t consumed;
  if (!node.getBitString(bits)) {
    log.LogError("Failed to get bit string from ASN.1");
    return nullptr;
  }
  if (bits.isEmpty()) {
    log.LogError("ASN.1 is empty.");
    return nullptr;
  }
  return Asn1::DecodeToAsn(bits.getData(), bits.getSize(), consumed, log);
}

bool Asn1::bitStringIntToBase64(StringBuffer& out, LogBase& log) {
  Asn1* const number = integerInBits(*this, log);
  const bool ok = number && number->getIntBase64(out, log);
  if (number) number->decRefCount();
  return ok;
}

bool Asn1::bitStringIntToMpInt(mp_int& out, LogBase& log) {
  Asn1* const number = integerInBits(*this, log);
  const bool ok = number && number->getAsnMpInt(out);
  if (number) number->decRefCount();
  return ok;
}

bool Asn1::octetsToMpInt(mp_int& out, LogBase& log) {
  const CritSecExitor lock(this);
  const std::string_view octets = content();
  if (octets.empty()) {
    log.LogError("ASN.1 is empty.");
    return false;
  }
  return mp_int::loadUnsignedBytes(out, octets.data(), octets.size());
}

// The identifier of an AlgorithmIdentifier as a hash.
static bool readHash(Asn1* algorithm, const char* tag, uint32_t& hashId, LogBase& log) {
  StringBuffer oid;
  if (!algorithm || !algorithm->getOidByIndexPath("1", oid)) return false;
  log.LogDataSb(tag, oid);
  const int id = hashAlgorithmIdFromOid(oid);
  hashId = id ? uint32_t(id) : 1;
  return true;
}

bool Asn1::parseRsaSsaPssParams(uint32_t& hashId, uint32_t& maskHashId, uint32_t& saltLength, LogBase& log) {
  const LogContextExitor context(log, "parseRsaSsaPssParams");
  hashId = maskHashId = saltLength = 0;
  const CritSecExitor lock(this);
  if (numAsnParts() == 0) return false;
  StringBuffer oid;
  if (!getOidByIndexPath("1", oid) || !oid.equals("1.2.840.113549.1.1.10")) {
    log.LogError("Expected OID of 1.2.840.113549.1.1.10");
    log.LogDataSb("oid", oid);
    return false;
  }
  uint32_t hash = 1, maskHash = 1, salt = 20;
  Asn1* const params = getAsnPart(1);
  for (int i = 0; params && i < params->numAsnParts(); i++) {
    Asn1* const field = params->getAsnPart(i);
    if (field->getTagClass() != 2) continue;
    if (field->getTag() == 0 && !readHash(field->getAsnPart(0), "rsaSsaPssHashAlgOid", hash, log)) return false;
    // The mask function comes first, then its hash.
    if (field->getTag() == 1 && !readHash(field->getPartByIndexPath("12"), "rsaSsaPssMaskGenAlgOid", maskHash, log))
      return false;
    if (field->getTag() == 2) {
      if (!field->getPartIntValue(0, salt)) return false;
      log.LogDataUint32("saltLen", salt);
    }
  }
  hashId = hash;
  maskHashId = maskHash;
  saltLength = salt;
  return true;
}

}  // namespace tolvane
