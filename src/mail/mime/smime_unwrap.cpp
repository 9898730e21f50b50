#include <memory>
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/data_source.h"
#include "mail/mime/content_type_table.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/unwrap_info.h"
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

// The part goes on as what it held: the fields that speak of its content change, and those of the message stay.
void takeOver(MimeMessage2& part, MimeMessage2& inner, LogBase& log) {
  part.removeAllParts();
  while (inner.getNumParts() > 0) part.addPart(inner.extractPart(0));
  DataBuffer body;
  inner.takeBody(body);
  part.moveBodyIn(body);
  for (const char* field : {"Content-Disposition", "Content-Type", "Content-Transfer-Encoding"}) {
    part.removeHeaderField(field, true, log);
  }
  part.replaceHeaderFields(inner.header(), log);
}

class Unwrapper {
 public:
  Unwrapper(UnwrapInfo& info, SystemCerts& certs, LogBase& log) : m_info(info), m_certs(certs), m_log(log) {}

  bool unwrapTree(MimeMessage2& part) {
    constexpr int kMostLayers = 30;
    const LogContextExitor context(m_log, "unwrapInner2");
    for (int layers = 0; part.isMultipartSigned() || (isCms(part) && !isNoLayer(part)); ++layers) {
      if (layers == kMostLayers) return refuse("There are too many layers around this message.", m_log);
      if (!(part.isMultipartSigned() ? unwrapMultipartSigned(part) : unwrapMime(part))) return false;
    }
    if (m_info.m_stopAtMixed && part.isMultipartMixed()) return true;
    for (int i = 0; i < part.getNumParts(); ++i) unwrapTree(*part.getPart(i));
    return true;
  }

  // These two give false when the layer is still there. Only what is proven leaves the flags as they were.
  bool unwrapMultipartSigned(MimeMessage2& part);
  bool unwrapMime(MimeMessage2& part);

 private:
  bool verifyDetached(const DataBuffer& signature, std::string_view content);
  bool unwrapSignedData(MimeMessage2& part, Pkcs7& message);
  bool unwrapEnveloped(MimeMessage2& part, const Pkcs7& message);
  void replaceWithUnenveloped(MimeMessage2& part, DataBuffer& content);
  void takeSigners(const Pkcs7& message) {
    m_info.m_signers.insert(m_info.m_signers.end(), message.signers().begin(), message.signers().end());
  }

  UnwrapInfo& m_info;
  SystemCerts& m_certs;
  LogBase& m_log;
};

// ---- A signature beside its content ----

bool Unwrapper::unwrapMultipartSigned(MimeMessage2& part) {
  const LogContextExitor context(m_log, "unwrapMultipartSigned");
  m_info.m_securityFound = true;
  ++m_info.m_numSigned;
  const int numParts = part.getNumParts(), signatureIndex = numParts > 0 && isSignatureType(*part.getPart(0)) ? 0 : 1;
  if (numParts != 2 || !isSignatureType(*part.getPart(signatureIndex))) {
    m_info.m_signaturesValid = false;
    m_log.LogDataLong("num_parts", numParts);
    return refuse("A multipart/signed message must have two parts: a content and its signature.", m_log);
  }
  const MimeMessage2::Part content = part.extractPart(1 - signatureIndex);
  if (!verifyDetached(part.getPart(0)->getBodyRef(), content->getSignedContent())) {
    m_log.LogError("Failed to verify detached digital signature");
    m_info.m_signaturesValid = false;
  }
  takeOver(part, *content, m_log);
  return true;
}

bool Unwrapper::verifyDetached(const DataBuffer& signature, std::string_view content) {
  Pkcs7 message;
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
  bool isValid = verify(content);
  if (!isValid) {
    // Mail that was stored in a file may have lost the CR of its lines.
    DataBuffer repaired;
    isValid = appendWithCrlf(content, repaired) && repaired.getSize() != content.size() && verify(repaired.view());
  }
  takeSigners(message);
  return isValid;
}

// ---- A CMS message that holds the content ----

bool Unwrapper::unwrapMime(MimeMessage2& part) {
  const LogContextExitor context(m_log, "unwrapMime");
  Pkcs7 message;
  const bool isRead = message.loadPkcs7Der(part.getBodyRef().view(), nullptr, Pkcs7::kNone, &m_certs, m_log);
  if (isRead && message.type() == Pkcs7::kSignedData) {
    return !m_info.m_decryptOnly && unwrapSignedData(part, message);
  }
  if (isRead && message.type() == Pkcs7::kEnvelopedData) {
    return !m_info.m_verifyOnly && unwrapEnveloped(part, message);
  }
  m_info.m_securityFound = true;
  (part.isSignedData() ? m_info.m_signaturesValid : m_info.m_allDecrypted) = false;
  ++(part.isSignedData() ? m_info.m_numSigned : m_info.m_numEncrypted);
  return refuse(isRead ? "This kind of CMS message can't be opened." : "Not PKCS7 DER", m_log);
}

bool Unwrapper::unwrapSignedData(MimeMessage2& part, Pkcs7& message) {
  m_info.m_securityFound = true;
  ++m_info.m_numSigned;
  message.expectSigners(m_info.m_expectedSigners);
  DataBuffer content;
  if (!message.verifyOpaque(content, m_certs, m_log)) {
    m_log.LogError("Failed to verify signature (Unwrap Signed Data)");
    m_info.m_signaturesValid = false;
  }
  takeSigners(message);
  MimeMessage2 inner;
  inner.setLevel(part.getLevel());
  inner.loadMimeCompleteDb(content, m_log);
  takeOver(part, inner, m_log);
  return true;
}

bool Unwrapper::unwrapEnveloped(MimeMessage2& part, const Pkcs7& message) {
  m_info.m_securityFound = true;
  ++m_info.m_numEncrypted;
  DataBuffer content, certDer;
  if (!message.unEnvelopeEncrypted(m_certs, content, certDer, m_log)) {
    m_info.m_allDecrypted = false;
    return refuse("Failed to unenvelope message", m_log);
  }
  if (Ref<Certificate> cert = Certificate::certCreateFromDer(certDer.view(), nullptr, m_log)) {
    XString issuer, subject;
    cert->getIssuerDN(issuer, m_log);
    cert->getSubjectDN(subject, m_log);
    m_log.LogDataX("cert_issuer", issuer);
    m_log.LogDataX("cert_subject", subject);
    m_info.m_decryptCerts.push_back(std::move(cert));
  }
  m_log.LogDataUint32("unenvelopedDataSize", content.getSize());
  replaceWithUnenveloped(part, content);
  return true;
}

void Unwrapper::replaceWithUnenveloped(MimeMessage2& part, DataBuffer& content) {
  const LogContextExitor context(m_log, "replaceWithUnenveloped");
  MimeMessage2 inner;
  inner.setLevel(part.getLevel());
  // Some programs encrypt a document as it is, under its name: report.pdf.p7m.
  StringBuffer name(part.contentType().m_name.view());
  if (name.endsWithIgnoreCase(".p7m")) name.shorten(4);
  const size_t dot = name.view().rfind('.');
  const std::string type = dot == name.view().npos ? "" : lookupExtensionContentType(name.view().substr(dot + 1));
  if (type.empty() || findNoCase(type, "mime") != type.npos) {
    inner.loadMimeCompleteDb(content, m_log);
  } else {
    m_log.LogInfo("Unwrapped non-MIME document.");
    m_log.LogDataSb("name", name);
    m_log.LogData("contentType", type.c_str());
    inner.setContentType(type.c_str(), true, m_log);
    inner.setTransferEncoding("base64", m_log);
    inner.setDisposition("attachment", name.getString(), m_log);
    inner.moveBodyIn(content);
  }
  takeOver(part, inner, m_log);
}

}  // namespace

bool unwrapSecurityLayers(MimeMessage2& message, UnwrapInfo& info, SystemCerts& certs, LogBase& log) {
  info.m_securityFound = false;
  info.m_signaturesValid = info.m_allDecrypted = true;
  info.m_numSigned = info.m_numEncrypted = 0;
  return Unwrapper(info, certs, log).unwrapTree(message);
}

void unwrapSignedNoRecursion(MimeMessage2& part, UnwrapInfo& info, SystemCerts& certs, LogBase& log) {
  const LogContextExitor context(log, "unwrapSignedNoRecursion");
  log.LogData("contentType", part.getContentType());
  const bool wasVerifyOnly = info.m_verifyOnly;
  info.m_verifyOnly = true;
  Unwrapper unwrapper(info, certs, log);
  if (part.isMultipartSigned()) {
    unwrapper.unwrapMultipartSigned(part);
  } else if (isCms(part) && !part.isEncryptedData() && !isNoLayer(part)) {
    unwrapper.unwrapMime(part);
  }
  info.m_verifyOnly = wasVerifyOnly;
}

}  // namespace tolvane
