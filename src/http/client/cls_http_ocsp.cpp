// Messages for OCSP responders (RFC 6960) and time-stamp authorities (RFC 3161). Nothing is sent here.
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/hash/hash_registry.h"
#include "docs/json/cls_json_object.h"
#include "http/client/cls_http.h"
#include "pki/asn1/der_parts.h"
#include "pki/cert/cls_cert.h"
#include "pki/cms/cms_algorithms.h"
#include "pki/cms/timestamp.h"
#include "text/decode_key.h"
#include "text/encoding_mode.h"

namespace tolvane {
namespace {

using std::string_view;

// Held in encoded form, so they can be compared directly with the content of an OID item.
constexpr OidBytes kOidNonce("1.3.6.1.5.5.7.48.1.2"), kOidBasicResponse("1.3.6.1.5.5.7.48.1.1");

// The certificate in question, as "cert" of a request describes it.
bool appendCertId(ClsJsonObject& json, const std::string& path, std::string& out, LogBase& log) {
  // The path already ends in a dot, as in "request[0].cert.", so field names are simply added to
  // it. Nothing is appended to out until every field has been read, so a failure leaves it
  // unchanged.
  StringBuffer hashName, text;
  json.sbOfPath((path + "hashAlg").c_str(), hashName, log);
  // False if the field is missing, can't be decoded or decodes to nothing, so no empty hash or
  // serial gets into the request.
  const auto decoded = [&](const char* name, const char* encoding, DataBuffer& bytes) {
    return json.sbOfPath((path + name).c_str(), text, log) && bytes.appendEncoded(text.getString(), encoding) &&
           !bytes.isEmpty();
  };
  DataBuffer nameHash, keyHash, serial;
  if (!decoded("issuerNameHash", "base64", nameHash) || !decoded("issuerKeyHash", "base64", keyHash) ||
      !decoded("serialNumber", "hex", serial))
    return false;
  // The hashes arrive ready made; the algorithm only labels them, and nothing is hashed here.
  const NamedAlgorithm hashId = hashIdFromLooseName(hashName.getString());
  if (!checkHashName(hashId, log)) return false;
  const HashAlgorithm* hash = HashAlgorithm::withId(hashId);
  if (!hash) hash = HashAlgorithm::withId(kHashSha1);
  // The outer sequence is the Request, the inner one its CertID: algorithm, hash of the issuer's
  // name, hash of its key, serial number. The responder tells the two hashes apart by their place
  // alone, so the order is fixed.
  out += der::sequence({der::sequence({buildSigAlgIdAsn(hash->oid, true), der::octets(nameHash.view()),
                                       der::octets(keyHash.view()), der::item(AsnTag::Integer, serial.view())})});
  return true;
}

// What the responder says of one certificate.
void readSingleResponse(DerReader parts, const std::string& path, ClsJsonObject& out, LogBase& log) {
  const auto put = [&](const char* name, string_view value) {
    out.updateString((path + name).c_str(), std::string(value).c_str(), log);
  };
  DerItem id, algorithm, oid, item;
  if (!parts.read(AsnTag::Sequence, id)) return;
  DerReader idParts = parts.inside(id);
  if (idParts.read(AsnTag::Sequence, algorithm) && idParts.inside(algorithm).read(AsnTag::Oid, oid)) {
    StringBuffer text;
    oidToText(oid.content, text);
    put("hashOid", text.view());
    // The OID is written in any case, the name only for an algorithm found in our table.
    if (const HashAlgorithm* hash = HashAlgorithm::withOid(oid.content)) put("hashAlg", hash->displayName);
  }
  // Two octet strings in a row, distinguished by position: first the name hash, then the key hash.
  if (idParts.read(AsnTag::OctetString, item)) put("issuerNameHash", base64Of(item.content));
  if (idParts.read(AsnTag::OctetString, item)) put("issuerKeyHash", base64Of(item.content));
  if (idParts.read(AsnTag::Integer, item)) {
    StringBuffer hex;
    // Shows the content bytes of the integer as they are, with a leading zero byte if there is
    // one: 00 90 12 becomes "009012".
    encodeByEncodingMode(EncodingMode::hex, item.content.data(), item.content.size(), hex, log);
    put("serialNumber", hex.view());
  }
  // The status is a choice between good, revoked and unknown, made by the tag itself, so any tag
  // is accepted and its value reported. What a revoked entry holds inside is not read.
  if (parts.next(item)) out.updateInt((path + "status").c_str(), int32_t(item.tag), log);
  if (parts.read(AsnTag::GeneralizedTime, item)) put("thisUpdate", item.content);
  // The time is optional and wrapped in a context tag. The item first holds the wrapper and then,
  // if the second read succeeds, the time inside it.
  const bool hasNext = parts.readContext(0, item) && parts.inside(item).read(AsnTag::GeneralizedTime, item);
  // Written as an empty text if there is no such time, unlike thisUpdate, which is then left out.
  put("nextUpdate", hasNext ? item.content : string_view());
}

bool readBasicResponse(string_view bytes, ClsJsonObject& out, LogBase& log) {
  DerReader reader(bytes, DerReader::Ber);
  DerItem response, data, item, one;
  // Only the first element, the response data, is taken; the signature and certificates after it
  // are not read.
  if (!reader.read(AsnTag::Sequence, response) || !reader.inside(response).read(AsnTag::Sequence, data))
    return refuse("Invalid inner OCSP reply (invalid ASN.1)", log);
  DerReader parts = reader.inside(data);
  // Usually absent, so the result is ignored. This and the choice below rely on a read that
  // doesn't match leaving the reader where it is.
  parts.readContext(0, item);  // the version
  // The responder is named either by key hash, tag 2, or by name, tag 1. For a name only the kind
  // is noted, not the name itself.
  if (parts.readContext(2, item)) {
    DerItem hash;
    out.updateString("response.responderIdChoice", "KeyHash", log);
    if (parts.inside(item).read(AsnTag::OctetString, hash))
      out.updateString("response.responderKeyHash", base64Of(hash.content).c_str(), log);
  } else if (parts.readContext(1, item)) {
    out.updateString("response.responderIdChoice", "Name", log);
  }
  if (parts.read(AsnTag::GeneralizedTime, item))
    out.updateString("response.dateTime", std::string(item.content).c_str(), log);
  // What has been written to out before this refusal stays there.
  if (!parts.read(AsnTag::Sequence, item)) return refuse("Invalid inner OCSP reply (invalid ASN.1)", log);
  DerReader responses = parts.inside(item);
  // Ends at the first item that is no sequence. The index also advances past an entry that
  // couldn't be read, so cert[2] is the third one in the reply.
  for (int i = 0; responses.read(AsnTag::Sequence, one); ++i)
    readSingleResponse(responses.inside(one), "response.cert[" + std::to_string(i) + "].", out, log);
  return true;
}

}  // namespace

// ---- OCSP ----

bool ClsHttp::CreateOcspRequest(ClsJsonObject* description, ClsBinData* out) {
  MethodFrame frame(*this, "CreateOcspRequest");
  LogBase& log = frame.log;
  if (!checkObjectArg(description, log) || !checkObjectArg(out, log)) return false;
  std::string requests, extensions;
  const int32_t count = description->sizeOfArray("request", log);
  log.LogDataLong("numRequests", count);
  // One bad entry fails the whole call. As out is filled only at the very end, it then keeps its
  // old content.
  for (int32_t i = 0; i < count; ++i) {
    if (!appendCertId(*description, "request[" + std::to_string(i) + "].cert.", requests, log))
      return refuse("Invalid JSON.", log);
  }
  StringBuffer nonce;
  // The nonce is optional. Without it extensions stays empty and adds no bytes to the request.
  if (description->sbOfPath("extensions.ocspNonce", nonce, log) && !nonce.isEmpty()) {
    log.LogDataSb("ocspNonce", nonce);
    DataBuffer bytes;
    if (!decodeKey(nonce.view(), "base64", bytes, log)) return refuse("The nonce is not in base64.", log);
    // Tag 2 marks the extensions of the request. Inside it are the list, its single entry, and in
    // that the OID followed by the nonce.
    extensions = der::tagged(2, {der::sequence({der::sequence({der::oid(kOidNonce), der::octets(bytes.view())})})});
  }
  DataBuffer request;
  // From the inside out: the list of requests, the part that could be signed with the extensions
  // behind the list, and the whole message, which carries no signature.
  request.append(der::sequence({der::sequence({der::sequence({requests}), extensions})}));
  return frame.done(out->takeBytes(request));
}

int32_t ClsHttp::ParseOcspReply(ClsBinData* reply, ClsJsonObject* out) {
  DataBuffer bytes;
  // The bytes are copied before the frame locks this object; whether that worked is judged below,
  // where there is a log.
  const bool copied = checkMagic(reply) && reply->GetBinary(bytes);
  MethodFrame frame(*this, "ParseOcspReply");
  LogBase& log = frame.log;
  // Logs the reason and yields -1, which can't be mistaken for a status, as those are 0 to 255.
  const auto fail = [&](const char* why) { return log.LogError(why), -1; };
  if (!checkObjectArg(reply, log) || !checkObjectArg(out, log) || !copied) return -1;
  // Old fields would otherwise mix with those of this reply, since a missing field is not always
  // overwritten.
  out->Clear();
  if (bytes.isEmpty()) return fail("Invalid OCSP reply (empty)");
  constexpr uint32_t kMaxLogged = 8000;
  if (bytes.getSize() < kMaxLogged) log.LogData("ocspReply", base64Of(bytes.view()).c_str());

  DerReader reader(bytes.view(), DerReader::Ber);
  DerItem whole, status, tagged, inner, type, response;
  if (!reader.next(whole)) return fail("Invalid OCSP reply (invalid ASN.1)");
  DerReader parts = reader.inside(whole);
  // The outer message is a status followed by a context tag 0 around the type and the bytes of the
  // actual response. innerParts means something only if all of this was found, so hasAll is tested
  // before it is read.
  const bool hasAll = parts.read(AsnTag::Enumerated, status) && parts.readContext(0, tagged) &&
                      parts.inside(tagged).read(AsnTag::Sequence, inner);
  DerReader innerParts = parts.inside(inner);
  if (!hasAll || !innerParts.read(AsnTag::Oid, type) || !innerParts.read(AsnTag::OctetString, response))
    return fail("Failed to parse outer ASN.1");
  // Ensures that the one byte read below exists and is the whole value.
  if (status.content.size() != 1) return fail("Invalid OCSPResponseStatus");

  // The cast keeps a byte of 0xFF at 255; as a signed char it would become -1, the sign of
  // failure.
  const int32_t result = uint8_t(status.content[0]);
  StringBuffer oid;
  oidToText(type.content, oid);
  out->updateInt("responseStatus", result, log);
  out->updateString("responseTypeOid", oid.getString(), log);
  if (type.content == kOidBasicResponse) out->updateString("responseTypeName", "ocspBasic", log);
  if (response.content.size() < kMaxLogged) log.LogData("innerResponse", base64Of(response.content).c_str());
  // If this fails, the outer fields written above remain in out.
  if (!readBasicResponse(response.content, *out, log)) return -1;
  log.LogDataLong("retval", result);
  // Success here means that the reply could be read. The responder's own status, 0 for a
  // successful answer, is what the caller gets back.
  frame.done(true);
  return result;
}

// ---- Time stamps ----

bool ClsHttp::CreateTimestampRequest(const XString& hashAlgorithm, const XString& hash, const XString& policyOid,
                                     bool addNonce, bool requestTsaCert, ClsBinData* out) {
  MethodFrame frame(*this, "CreateTimestampRequest");
  DataBuffer request;
  // The chain stops at the first failure, so out receives bytes only from a finished request.
  return frame.done(
      checkObjectArg(out, frame.log) &&
      createTimestampRequest(hashAlgorithm, hash, policyOid, addNonce, requestTsaCert, request, frame.log) &&
      out->takeBytes(request));
}

int32_t ClsHttp::VerifyTimestampReply(ClsBinData* reply, ClsCert* tsaCert) {
  DataBuffer bytes;
  // As in ParseOcspReply, the copy is made before this object is locked and checked afterwards.
  const bool copied = checkMagic(reply) && reply->GetBinary(bytes);
  MethodFrame frame(*this, "VerifyTimestampReply");
  if (!checkObjectArg(reply, frame.log) || !copied) return kTimestampUnreadable;
  const int32_t result = verifyTimestampReply(bytes.view(), tsaCert, *this, frame.log);
  frame.log.LogDataLong("retval", result);
  // Only a negative result marks the call as failed; the caller gets the exact value either way.
  frame.done(result >= 0);
  return result;
}

}  // namespace tolvane
