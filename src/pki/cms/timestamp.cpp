/*
 * Writes an RFC 3161 request and checks the reply of an authority. createTimestampRequest
 * validates algorithm, hash and policy before it encodes anything. verifyTimestampReply reads the
 * status, loads the token as signed data and verifies its signature, and it returns the status
 * only when all of that succeeds.
 */
#include "pki/cms/timestamp.h"

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/random/random.h"
#include "pki/asn1/der_writer.h"
#include "pki/cert/cls_cert.h"
#include "pki/cms/cms_model.h"
#include "text/decode_key.h"

namespace tolvane {

bool createTimestampRequest(const XString& hashAlgorithm, const XString& hash, const XString& policyOid, bool addNonce,
                            bool requestTsaCert, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "createTimestampRequest");
  log.LogDataX("hashAlg", hashAlgorithm);
  log.LogDataX("hashVal64", hash);
  log.LogDataX("policyOid", policyOid);
  log.LogDataBool("addNonce", addNonce);
  log.LogDataBool("reqTsaCert", requestTsaCert);
  out.clear();

  const NamedAlgorithm hashId = hashIdFromLooseName(hashAlgorithm.getUtf8());
  if (!checkHashName(hashId, log)) return false;
  const HashAlgorithm* const digest = HashAlgorithm::withId(hashId);
  if (!digest) return refuse("No OID available for selected hash algorithm", log);
  DataBuffer hashBytes, policy;
  if (!decodeKey(hash.view(), "base64", hashBytes, log)) return refuse("The hash is not in base64.", log);
  if (hashBytes.getSize() != digest->length)
    return refuse("The hash has not the length of its algorithm.", "numBytes", hashBytes.getSize(), log);
  const std::string_view policyText = trimmedView(policyOid.view());
  if (!policyText.empty() && !oidFromText(policyText, policy))
    return refuse("The policy is no object identifier.", log);

  // The writer fills from the back, so fields are added last to first, and each header follows the
  // content that it measures.
  DerWriter writer;
  // DER writes true as FF. The length is given for false because a plain "\0" literal would make
  // an empty view.
  writer.item(AsnTag::Boolean, requestTsaCert ? "\xFF" : std::string_view("\0", 1));
  if (addNonce) {
    char nonce[12];
    fillGlobalRandomBytes(sizeof nonce, nonce);
    // A set top bit would make the INTEGER negative: a first byte of 9C becomes 1C.
    nonce[0] &= 0x7F;
    writer.integer({nonce, sizeof nonce});
  }
  if (!policy.isEmpty()) writer.item(AsnTag::Oid, policy.view());
  // Marks off the fields already written, so that the inner header counts just the hash and its
  // algorithm.
  size_t mark = writer.size();
  writer.item(AsnTag::OctetString, hashBytes.view());
  writer.bytes(buildSigAlgIdAsn(digest->oid, true));
  writer.header(AsnTag::Sequence, writer.size() - mark);
  writer.integer("\1");
  writer.header(AsnTag::Sequence, writer.size());
  return writer.appendTo(out);
}

int verifyTimestampReply(std::string_view reply, ClsCert* tsaCert, SystemCertsHolder& known, LogBase& log) {
  const LogContextExitor context(log, "verifyTimestampReply");
  const auto fail = [&](const char* why, int result) { return log.LogError(why), result; };
  log.LogDataInt64("szReply", int64_t(reply.size()));
  if (reply.size() < 50000) log.LogData("tspReply", base64Of(reply).c_str());

  DerReader reader(reply, DerReader::Ber);
  DerItem response, statusInfo, statusItem, token;
  int64_t status = 0;
  if (!reader.next(response)) return fail("Failed to ASN.1 decode timestamp reply.", kTimestampUnreadable);
  DerReader parts = reader.inside(response);
  if (!response.is(AsnTag::Sequence) || !parts.read(AsnTag::Sequence, statusInfo) ||
      !parts.inside(statusInfo).read(AsnTag::Integer, statusItem) || !statusItem.getInt(status))
    return fail("Unexpected ASN.1", kTimestampUnreadable);
  log.LogDataInt64("PKI_status", status);
  // A token is needed whatever the status says; a reply that ends after its status gives
  // kTimestampUnreadable.
  if (!parts.next(token)) return fail("Unexpected ASN.1 (2)", kTimestampUnreadable);

  Pkcs7 message;
  SystemCerts* certs = known.getSystemCerts();
  std::vector<Ref<Certificate>> signers;
  // Only a certificate that yields signers restricts who may have signed and supplies the store;
  // an empty one leaves both as with null, though it still takes part in the merge.
  if (tsaCert) {
    signers = tsaCert->getSigners();
    const CritSecExitor lock(tsaCert);
    known.mergeSysCerts(*tsaCert, log);
    if (!signers.empty()) certs = tsaCert->getSystemCerts();
  }
  const Ref<SystemCerts> kept(certs);
  message.expectSigners(signers);
  if (!message.loadPkcs7Der(token.whole, nullptr, Pkcs7::kSignedData, signers.empty() ? certs : nullptr, log))
    return fail("Failed to load timestamp DER.", kTimestampUnreadable);
  std::string_view content;
  if (!message.verifyOpaque(content, *certs, log))
    return fail("Timestamp token verification failed.", kTimestampNotSigned);
  log.LogData("timestampTokenOriginalData", base64Of(content).c_str());
  log.LogInfo("Timestamp token signature is valid.");
  // The failures are negative and so differ from the statuses 0 and 1.
  return int(status);
}

}  // namespace tolvane
