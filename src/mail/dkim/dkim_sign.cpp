/*
 * Signs a message with RSA and writes it out again with the signature field in front. Both entry
 * points clear the output, check the settings, build a field that ends in an empty "b=", hash the
 * canonical text and leave the rest to putSignature. DKIM hashes twice: first the body, whose hash
 * stands in the field, then the listed header fields and the signature field. DomainKeys has one
 * hash over fields and body and leaves its own field out. The output must be another buffer than
 * the message, which is read after the clearing.
 */
#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/hash/hash_engine.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/rsa/rsa.h"
#include "mail/dkim/dkim.h"
#include "mail/dkim/signed_message.h"

namespace tolvane {

// Finds the word anywhere and in any case, so "rsa-sha1" and "SHA-1" both count. With an empty or
// unknown algorithm addDkimSig takes SHA-256.
static bool isSha1(const XString& algorithm) {
  return findNoCase(algorithm.view(), "sha1") != std::string_view::npos ||
         findNoCase(algorithm.view(), "sha-1") != std::string_view::npos;
}

// A line of base64 in lines that mail servers leave alone. The first one has " b=" in front.
static void foldSignature(std::string_view base64, std::string& out) {
  // Both sizes make lines of 71 characters: 3 for " b=" and 68, or 1 blank and 70. The 344
  // characters of a 2048-bit signature become 68, three times 70, and 66.
  constexpr size_t kFirst = 68, kFurther = 70;
  out += base64.substr(0, kFirst);
  for (size_t i = kFirst; i < base64.size(); i += kFurther) out.append("\r\n ").append(base64.substr(i, kFurther));
}

// Ends the hash, so the caller must have fed it everything before. A key that can't sign is
// refused first and leaves `out` as it was.
static bool signCanonicalized(HashState& hash, int hashId, const _qxPublicKey& key, StringBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "signCanonicalized");
  if (key.isEmpty()) return refuse("No private key has been set.", log);
  if (!key.isRsa()) return refuse("Not an RSA key.", log);
  if (!key.isPrivateKey()) return refuse("Not a private key.", log);
  uint8_t digest[64];
  hash.final(digest);
  DataBuffer signature;
  return Rsa2::padAndSignHash(digest, hash.engine().digestLength, Rsa2::kPkcs1, hashId, *key.getRsaKey(),
                              Rsa2::kPrivateKey, signature, log) &&
         out.appendBase64(signature.getData(), signature.getSize());
}

// What goes into the signature can't add a tag to it, or a line to the header.
static bool isTagValue(const char* what, std::string_view value, LogBase& log) {
  // The cast matters for bytes from 0x80 up: as signed characters they would be negative and count
  // as control characters. An empty value passes; "a;l=1" fails at its semicolon.
  if (std::none_of(value.begin(), value.end(), [](char c) { return uint8_t(c) <= ' ' || c == ';' || c == 0x7F; }))
    return true;
  log.LogError("A signature cannot hold this value.");
  log.LogData(what, std::string(value).c_str());
  return false;
}

// Lets a setting such as "from: to" through, whose blank isTagValue would refuse.
static std::string withoutBlanks(std::string_view text) {
  std::string out(text);
  std::erase_if(out, isTextSpace);
  return out;
}

static void logSettings(const DkimSettings& settings, LogBase& log) {
  log.LogDataX("hashAlgorithm", settings.algorithm);
  log.LogDataX("canonicalization", settings.canonicalization);
  log.LogDataX("domain", settings.domain);
  log.LogDataX("headers", settings.headers);
  log.LogDataX("selector", settings.selector);
}

// Completes the signature field, whose last tag is an empty "b=", and puts it in front of the message.
static bool putSignature(std::string& field, HashState& hash, int hashId, const _qxPublicKey& key,
                         const DataBuffer& message, DataBuffer& out, LogBase& log) {
  // The hash was fed with "b=" still empty, so the signature can be added at the end of the field
  // without changing what was signed. When signing fails, nothing has gone into the output yet.
  StringBuffer signature;
  if (!signCanonicalized(hash, hashId, key, signature, log)) return false;
  foldSignature(signature.view(), field);
  field += "\r\n";
  log.LogDataSb("signature", signature);
  return out.ensureBuffer(field.size() + message.getSize() + 2) && out.append(field) && out.appendDb(message) &&
         out.append("\r\n");
}

bool addDkimSig(const DkimSettings& settings, const DataBuffer& message, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "addDkimSig");
  out.clear();
  logSettings(settings, log);
  log.LogDataLong("maxBodyLen", settings.bodyLengthCount);
  if (trimmedView(settings.domain.view()).empty()) {
    return refuse(
        "The DkimDomain is empty.  Make sure to set the DkimDomain property (not the DomainKeyDomain property)", log);
  }
  // One string serves both the h tag and the choice of fields, so a verifier walks through the
  // same list as the signer.
  const std::string headers = withoutBlanks(settings.headers.view());
  if (!isTagValue("domain", trimmedView(settings.domain.view()), log) ||
      !isTagValue("selector", trimmedView(settings.selector.view()), log) || !isTagValue("headers", headers, log)) {
    return false;
  }

  const SignedMessage text(message.view());
  if (!text.hasEnd(log)) return refuse("Failed to compute body hash.", log);
  // Only the exact word "simple" gives the simple form; anything else, empty too, is relaxed. The
  // field names the form that was used, not the setting.
  const bool simple = settings.canonicalization.view() == "simple", sha1 = isSha1(settings.algorithm);
  const SignedForm form = simple ? SignedForm::Simple : SignedForm::Relaxed;
  const int hashId = sha1 ? kHashSha1 : kHashSha256;
  HashState hash(*hashEngineFor(hashId));
  // Counts bytes after canonicalization: with a setting of 1000 and a canonical body of 120 bytes,
  // the l tag says 120. A negative setting is taken as 0, the whole body.
  const uint64_t bodyLength = text.hashBody(form, uint64_t(std::max(settings.bodyLengthCount, 0)), hash);
  uint8_t digest[64];
  hash.final(digest);
  StringBuffer bodyHash;
  if (!bodyHash.appendBase64(digest, hash.engine().digestLength)) return refuse("Failed to compute body hash.", log);

  const char* const canon = simple ? "simple" : "relaxed";
  // In the simple form these bytes are signed as they stand, folds included, so the text must
  // reach the output unchanged.
  std::string field = "DKIM-Signature: v=1; a=rsa-sha";
  field.append(sha1 ? "1" : "256").append("; c=").append(canon).append("/").append(canon);
  field.append("; q=dns/txt;\r\n d=").append(trimmedView(settings.domain.view()));
  field.append("; s=").append(trimmedView(settings.selector.view()));
  field.append(";\r\n h=").append(headers).append(";\r\n bh=").append(bodyHash.view());
  if (settings.bodyLengthCount > 0) field.append("; l=").append(std::to_string(bodyLength));
  field += ";\r\n b=";
  log.LogData("dkimHeader", field.c_str());

  std::string canonical;
  text.appendListedFields(headers, form, canonical, log);
  // The signature field comes behind the listed ones and without a line end. The relaxed form adds
  // a CR LF, which is cut off again; the simple form copies the field, which has none yet.
  appendSignedField(field, form, canonical);
  if (canonical.ends_with("\r\n")) canonical.resize(canonical.size() - 2);
  log.LogData("canonHeader", canonical.c_str());
  hash.reset();
  hash.update(canonical.data(), canonical.size());
  return putSignature(field, hash, hashId, settings.privateKey, message, out, log);
}

bool addDomainKeySig(const DkimSettings& settings, const DataBuffer& message, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "addDomainKeySig");
  out.clear();
  logSettings(settings, log);
  if (trimmedView(settings.domain.view()).empty()) {
    return refuse(
        "The DomainKeyDomain is empty.  Make sure to set the DomainKeyDomain property (not the DkimDomain property)",
        log);
  }
  const SignedMessage text(message.view());
  // Puts the wanted names into the order of the message and drops those that it lacks, so the h
  // tag lists what is really signed.
  const std::string headers = text.getDomainKeysHdrFieldOrder(settings.headers.view());
  log.LogData("OrderedHeaders", headers.c_str());
  const std::string_view domain = trimmedView(settings.domain.view()), selector = trimmedView(settings.selector.view()),
                         canon = trimmedView(settings.canonicalization.view());
  if (!isTagValue("domain", domain, log) || !isTagValue("selector", selector, log) ||
      !isTagValue("canonicalization", canon, log) || !isTagValue("headers", headers, log) || !text.hasEnd(log)) {
    return false;
  }
  std::string field = "DomainKey-Signature: q=dns; a=rsa-sha1; c=";
  field.append(canon).append(";\r\n d=").append(domain).append("; s=").append(selector);
  field.append(";\r\n h=").append(headers).append(";\r\n b=");
  log.LogData("domainKeyHeader", field.c_str());

  const SignedForm form = canon == "simple" ? SignedForm::Simple : SignedForm::NoFws;
  std::string canonical;
  text.appendListedFields(headers, form, canonical, log);
  // SHA-1 whatever the algorithm setting says, to match the fixed "a=rsa-sha1" above. The new
  // field is not hashed, so its folds have no effect on the signature.
  HashState hash(kSha1Engine);
  text.hashDomainKeyMessage(canonical, form, hash);
  return putSignature(field, hash, kHashSha1, settings.privateKey, message, out, log);
}

}  // namespace tolvane
