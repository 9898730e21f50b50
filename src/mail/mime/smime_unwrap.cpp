/*
 * Peels S/MIME layers off a message in place: each step verifies or decrypts one layer and lets
 * the part continue as what was inside. An Unwrapper resets the results in UnwrapInfo, then fills
 * them as it walks. unwrapTree repeats the step on a part until no layer is left, then goes into
 * the subparts. Multipart/signed goes through verifyDetached, CMS bodies through unwrapMime, which
 * chooses by the type found in the bytes. A signature that fails still gives way to its content,
 * so the outcome stands in the flags and not in the structure of the message.
 */
#include <memory>
#include <string>

#include "core/call/set_for_now.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/data_source.h"
#include "mail/mime/content_type_table.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/unwrap_info.h"
#include "pki/asn1/der_parts.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

namespace {

bool isSignatureType(const MimeMessage2& part) {
  return part.hasType("application/pkcs7-signature") || part.hasType("application/x-pkcs7-signature");
}

bool isCms(const MimeMessage2& part) { return part.isSignedData() || part.isPkcs7NotSignedData(); }

// Lists of certificates, and messages that were only compressed.
bool isNoLayer(const MimeMessage2& part) {
  const std::string_view type = part.contentType().m_smimeType.view();
  return type == "certs-only" || type == "compressed-data";
}

class Unwrapper {
 public:
  Unwrapper(UnwrapInfo& info, SystemCerts& certs, LogBase& log) : m_info(info), m_certs(certs), m_log(log) {
    info.m_securityFound = info.m_isWholeSigned = false;
    // Both begin as true and can only fall, so a message without layers ends with them true. They
    // mean something only together with m_securityFound or the counts.
    info.m_signaturesValid = info.m_allDecrypted = true;
    info.m_numSigned = info.m_numEncrypted = 0;
  }

  void unwrapTree(MimeMessage2& part) {
    constexpr int kMostLayers = 30;
    const LogContextExitor context(m_log, "unwrapInner2");
    for (int layers = 0; part.isMultipartSigned() || (isCms(part) && !isNoLayer(part)); ++layers) {
      // Layers 0 to 29 are taken off; one that is still there at 30 is counted as failed and
      // stays. The count begins anew for each subpart.
      if (layers == kMostLayers) {
        leaveLayer(part, "There are too many layers around this message.");
        return;
      }
      // A layer that stays would meet the same step again, so the walk of this part ends here, and
      // its subparts are not visited.
      if (!(part.isMultipartSigned() ? unwrapMultipartSigned(part) : unwrapMime(part))) return;
    }
    if (m_info.m_stopAtMixed && part.isMultipartMixed()) return;
    // Set once the outermost part has no layers left, and never taken back: signatures found from
    // here on cover only a piece of the message.
    m_isInside = true;
    for (int i = 0; i < part.getNumParts(); ++i) unwrapTree(*part.getPart(i));
  }

  // One layer. These give false when it is still there.
  bool unwrapMultipartSigned(MimeMessage2& part);
  bool unwrapMime(MimeMessage2& part);

 private:
  // Every layer is counted by one of these three, and nothing but a success leaves the flags as they were.
  void countSigned(const Pkcs7& message, bool isValid, const char* error) {
    m_info.m_securityFound = true;
    ++m_info.m_numSigned;
    m_info.m_isWholeSigned = m_info.m_isWholeSigned || !m_isInside;
    // The signers are entered before the validity is looked at, so the list alone doesn't tell
    // that a signature held.
    m_info.m_signers.insert(m_info.m_signers.end(), message.signers().begin(), message.signers().end());
    if (isValid) return;
    m_log.LogError(error);
    m_info.m_signaturesValid = false;
  }
  void countEncrypted(bool isOpen) {
    m_info.m_securityFound = true;
    ++m_info.m_numEncrypted;
    m_info.m_allDecrypted = m_info.m_allDecrypted && isOpen;
  }
  bool leaveLayer(const MimeMessage2& part, const char* why) {
    // With no usable CMS data at hand, the part itself decides which count the layer falls under.
    // The result is false in both cases, which tells unwrapTree to stop.
    if (part.isMultipartSigned() || part.isSignedData()) {
      countSigned(Pkcs7(), false, why);
      return false;
    }
    countEncrypted(false);
    return refuse(why, m_log);
  }

  bool verifyDetached(Pkcs7& message, const DataBuffer& signature, std::string_view content);
  void unwrapSignedData(MimeMessage2& part, Pkcs7& message);
  bool unwrapEnveloped(MimeMessage2& part, const Pkcs7& message);
  void replaceWithUnenveloped(MimeMessage2& part, DataBuffer& content, bool wasSigned);

  UnwrapInfo& m_info;
  SystemCerts& m_certs;
  LogBase& m_log;
  bool m_isInside = false;  // the layers around the whole are gone
};

// ---- A signature beside its content ----

bool Unwrapper::unwrapMultipartSigned(MimeMessage2& part) {
  const LogContextExitor context(m_log, "unwrapMultipartSigned");
  // The signature is the second part, also of a content that is a signature itself. Some programs put it first.
  const int numParts = part.getNumParts(), signatureIndex = numParts == 2 && isSignatureType(*part.getPart(1)) ? 1 : 0;
  if (numParts != 2 || !isSignatureType(*part.getPart(signatureIndex))) {
    m_log.LogDataLong("num_parts", numParts);
    return leaveLayer(part, "A multipart/signed message must have two parts: a content and its signature.");
  }
  // Once the content is taken out, the signature is the only part left, which is why it is read as
  // part 0 below, wherever it stood.
  const MimeMessage2::Part content = part.extractPart(1 - signatureIndex);
  // A view into what the content keeps, so the content must live until the reload below is done.
  const std::string_view bytes = content->received().text;
  Pkcs7 message;
  const bool isValid = verifyDetached(message, part.getPart(0)->getBodyRef(), bytes);
  countSigned(message, isValid, "Failed to verify detached digital signature");
  // What was verified are the received bytes, so the part goes on as a fresh reading of them.
  if (isValid && content->isModified()) {  // the signature says nothing about the changes
    MimeMessage2 original;
    original.setLevel(content->getLevel());
    original.loadMimeComplete(bytes, false, StringBuffer(), false, m_log);
    part.continueAs(original, m_log);
  } else {
    part.continueAs(*content, m_log);
  }
  // Also after a failed check: the layer is gone, and only the flags tell of the failure.
  return true;
}

bool Unwrapper::verifyDetached(Pkcs7& message, const DataBuffer& signature, std::string_view content) {
  if (content.empty()) return refuse("The signed content did not keep its bytes.", m_log);
  if (!message.loadPkcs7Der(signature.view(), nullptr, Pkcs7::kSignedData, &m_certs, m_log)) {
    return refuse("Failed to create PKCS7 from DER.", m_log);
  }
  message.expectSigners(m_info.m_expectedSigners);
  const auto verify = [&](std::string_view bytes) {
    MemoryDataSource source;
    source.initializeMemSource(bytes.data(), bytes.size());
    return message.verifyDetachedSignature(source, m_certs, m_log);
  };
  if (verify(content)) return true;
  // Mail that was stored in a file may have lost the CR of its lines.
  DataBuffer repaired;
  // The size shows whether there was something to repair: "a\nb\n" grows from 4 bytes to 6 and is
  // tried again, while text that already has its CRs keeps its size and would only fail the same
  // way.
  return appendWithCrlf(content, repaired) && repaired.getSize() != content.size() && verify(repaired.view());
}

// ---- A CMS message that holds the content ----

bool Unwrapper::unwrapMime(MimeMessage2& part) {
  const LogContextExitor context(m_log, "unwrapMime");
  Pkcs7 message;
  // No kind is asked for, as the bytes decide and not the label: enveloped data is decrypted even
  // in a part that calls itself signed.
  const bool isRead = message.loadPkcs7Der(part.getBodyRef().view(), nullptr, Pkcs7::kNone, &m_certs, m_log);
  if (isRead && message.type() == Pkcs7::kSignedData) {
    // A layer left by request is not counted, so the flags don't show it as a failure. The same
    // goes for m_verifyOnly below.
    if (m_info.m_decryptOnly) return false;
    unwrapSignedData(part, message);
    return true;
  }
  if (isRead && message.type() == Pkcs7::kEnvelopedData) {
    return !m_info.m_verifyOnly && unwrapEnveloped(part, message);
  }
  const char* const why = isRead ? "This kind of CMS message can't be opened." : "Not PKCS7 DER";
  // A part that never claimed to be CMS is refused without being counted.
  // unwrapEncryptedNoRecursion can bring one here, since it doesn't look at the type first.
  return isCms(part) ? leaveLayer(part, why) : refuse(why, m_log);
}

void Unwrapper::unwrapSignedData(MimeMessage2& part, Pkcs7& message) {
  message.expectSigners(m_info.m_expectedSigners);
  DataBuffer content;
  const bool isValid = message.verifyOpaque(content, m_certs, m_log);
  countSigned(message, isValid, "Failed to verify signature (Unwrap Signed Data)");
  replaceWithUnenveloped(part, content, true);
}

bool Unwrapper::unwrapEnveloped(MimeMessage2& part, const Pkcs7& message) {
  DataBuffer content, certDer;
  const bool isOpen = message.unEnvelopeEncrypted(m_certs, content, certDer, m_log);
  countEncrypted(isOpen);
  if (!isOpen) return refuse("Failed to unenvelope message", m_log);
  // The layer is open by now, so a certificate that can't be read is merely missing from the list.
  if (Ref<Certificate> cert = Certificate::certCreateFromDer(certDer.view(), nullptr, m_log)) {
    XString issuer, subject;
    cert->getIssuerDN(issuer, m_log);
    cert->getSubjectDN(subject, m_log);
    m_log.LogDataX("cert_issuer", issuer);
    m_log.LogDataX("cert_subject", subject);
    m_info.m_decryptCerts.push_back(std::move(cert));
  }
  // Logged before the replacement, which may move the bytes out of the buffer.
  m_log.LogDataUint32("unenvelopedDataSize", content.getSize());
  replaceWithUnenveloped(part, content, false);
  return true;
}

void Unwrapper::replaceWithUnenveloped(MimeMessage2& part, DataBuffer& content, bool wasSigned) {
  const LogContextExitor context(m_log, "replaceWithUnenveloped");
  MimeMessage2 inner;
  inner.setLevel(part.getLevel());
  // Some programs seal a document as it is, under its name, and maybe twice: report.pdf.p7m.
  StringBuffer name(part.contentType().m_name.view());
  if (name.endsWithIgnoreCase(".p7m")) name.shorten(4);
  const size_t dot = name.view().rfind('.');
  // From "report.pdf.p7m" remains "report.pdf", and "pdf" is looked up. From "smime.p7m" remains
  // "smime", which has no dot, so the type is empty and the content is read as MIME.
  const std::string type = dot == name.view().npos ? "" : lookupExtensionContentType(name.view().substr(dot + 1));
  // A name that still ends in .p7m counts as a sealed document only if the content begins like
  // DER; otherwise a type with "mime" in it means a message to be parsed.
  const bool isSealedAgain = name.endsWithIgnoreCase(".p7m") && content.firstByte() == der::kSequence;
  bool isDocument = !type.empty() && (isSealedAgain || findNoCase(type, "mime") == type.npos);
  // Signed content is parsed even when its name speaks for a document, because the check below
  // needs its header.
  if (!isDocument || wasSigned) inner.loadMimeCompleteDb(content, m_log);
  // The name was not signed: it can't turn a signed message into something else.
  if (wasSigned && inner.header().hasField("Content-Type")) isDocument = false;
  if (isDocument) {
    m_log.LogInfo("Unwrapped non-MIME document.");
    m_log.LogDataSb("name", name);
    m_log.LogData("contentType", type.c_str());
    // Drops what the parse may have left, so that the document gets only the fields set here.
    inner.clear();
    inner.setContentType(type.c_str(), true, m_log);
    inner.setTransferEncoding("base64", m_log);
    inner.setName(name.getString(), m_log);
    inner.setDisposition("attachment", name.getString(), m_log);
    inner.moveBodyIn(content);
  }
  part.continueAs(inner, m_log);
}

}  // namespace

void unwrapSecurityLayers(MimeMessage2& message, UnwrapInfo& info, SystemCerts& certs, LogBase& log) {
  Unwrapper(info, certs, log).unwrapTree(message);
}

void unwrapSignedNoRecursion(MimeMessage2& part, UnwrapInfo& info, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "unwrapSignedNoRecursion");
  log.LogData("contentType", part.getContentType());
  // Without this, unwrapTree would go on to decrypt what it finds beneath the signature.
  const SetForNow verifyOnly(info.m_verifyOnly, true);
  Unwrapper unwrapper(info, certs, log);
  if (part.isMultipartSigned()) {
    if (unwrapper.unwrapMultipartSigned(part)) unwrapper.unwrapTree(part);
  } else if (isCms(part) && !part.isEncryptedData() && !isNoLayer(part)) {
    // Just one step: unlike after multipart/signed, the content isn't searched for more layers.
    unwrapper.unwrapMime(part);
  }
}

void unwrapEncryptedNoRecursion(MimeMessage2& part, UnwrapInfo& info, SystemCerts& certs, LogBase& log) {
  // Makes unwrapMime leave the part alone if its bytes turn out to be signed data.
  const SetForNow decryptOnly(info.m_decryptOnly, true);
  Unwrapper(info, certs, log).unwrapMime(part);
}

}  // namespace tolvane
