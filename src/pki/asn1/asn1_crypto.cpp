// What nodes have to do with big numbers and hashes.
#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "core/string/string_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/hash/hash_registry.h"
#include "pki/asn1/asn1.h"

namespace tolvane {

// The content octets count as one unsigned number: a single FF gives 255, not -1. A node without
// content gives false.
bool Asn1::getAsnMpInt(mp_int& out) {
  const CritSecExitor lock(this);
  return m_size && mp_int::loadUnsignedBytes(out, content().data(), m_size);
}

bool Asn1::bitStringIntToMpInt(mp_int& out, LogBase& log) {
  DataBuffer bits;
  if (!getBitString(bits)) return refuse("Failed to get bit string from ASN.1", log);
  if (bits.isEmpty()) return refuse("ASN.1 is empty.", log);
  uint32_t consumed;
  // The reference that DecodeToAsn hands over is adopted, so the temporary node goes away on
  // success and failure alike. Octets behind the first item are ignored.
  const auto number = Ref<Asn1>::adopt(DecodeToAsn(bits.getData(), bits.getSize(), consumed, log));
  return number && number->getAsnMpInt(out);
}

// getAsnMpInt takes the same lock again, so the lock must allow the thread that holds it to enter
// once more.
bool Asn1::octetsToMpInt(mp_int& out, LogBase& log) {
  const CritSecExitor lock(this);
  return m_size ? getAsnMpInt(out) : refuse("ASN.1 is empty.", log);
}

// The identifier of an AlgorithmIdentifier as a hash.
static bool readHash(Asn1* algorithm, const char* tag, uint32_t& hashId, LogBase& log) {
  StringBuffer oid;
  if (!algorithm || !algorithm->getOidByIndexPath("1", oid)) return false;
  log.LogDataSb(tag, oid);
  DataBuffer octets;
  oidFromText(oid.view(), octets);
  const HashAlgorithm* const hash = HashAlgorithm::withOid(octets.view());
  hashId = hash ? hash->id : kHashSha1;
  return true;
}

bool Asn1::parseRsaSsaPssParams(uint32_t& hashId, uint32_t& maskHashId, uint32_t& saltLength, LogBase& log) {
  const LogContextExitor context(log, "parseRsaSsaPssParams");
  // The results are zero after every failure: the fields are gathered in locals and copied out
  // only once all have been read.
  hashId = maskHashId = saltLength = 0;
  const CritSecExitor lock(this);
  if (numAsnParts() == 0) return false;
  StringBuffer oid;
  if (!getOidByIndexPath("1", oid) || !oid.equals("1.2.840.113549.1.1.10")) {
    log.LogError("Expected OID of 1.2.840.113549.1.1.10");
    log.LogDataSb("oid", oid);
    return false;
  }
  // These values stay when the parameters, or single fields of them, are absent.
  uint32_t hash = kHashSha1, maskHash = kHashSha1, salt = 20;
  // getAsnPart counts from 0 and index paths count from 1, so this is the part behind the
  // identifier at path "1".
  Asn1* const params = getAsnPart(1);
  for (int i = 0; params && i < params->numAsnParts(); i++) {
    Asn1* const field = params->getAsnPart(i);
    if (AsnClass(field->getTagClass()) != AsnClass::Context) continue;
    if (field->getTag() == 0 && !readHash(field->getAsnPart(0), "rsaSsaPssHashAlgOid", hash, log)) return false;
    // The mask function comes first, then its hash.
    if (field->getTag() == 1 && !readHash(field->getPartByIndexPath("12"), "rsaSsaPssMaskGenAlgOid", maskHash, log))
      return false;
    // A field [2] holding the INTEGER 32 makes the salt length 32; without that field it stays 20.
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
