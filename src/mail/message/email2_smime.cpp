// Signing and encrypting. The message that is sent has the fields of the e-mail, and its content in a layer of S/MIME.
#include <string>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/cipher/cipher.h"
#include "crypto/hash/hash_registry.h"
#include "io/data_source.h"
#include "mail/message/email2.h"
#include "mail/mime/line_ends.h"
#include "mail/mime/mime_boundary.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_envelope.h"
#include "pki/cms/cms_sign.h"
#include "text/content_coding.h"
#include "text/unicode.h"

namespace tolvane {

// What a layer protects: lines that end in CR LF, in an encoding that every server leaves alone.
bool Email2::writeProtected(DataBuffer& out, LogBase& log) {
  // A signature covers exact bytes, so a bare LF that became CR LF on the way would spoil it. The
  // repair is done here, before signing, and only when a bare CR or LF is there.
  DataBuffer text;
  if (!writeContent(text, log)) return false;
  return text.containsBareCrOrLf() ? appendWithCrlf(text.view(), out) : out.takeData(text);
}

// Signs `content` with the certificate set for the message, or else with one found by the address
// of the sender. `detached` decides whether the content stays outside the signature, and
// `noCertificate` is the caller's text for the log when none is found.
bool Email2::sign(const DataBuffer& content, const SignatureOptions& wanted, bool detached, const char* noCertificate,
                  SystemCerts& certs, DataBuffer& out, LogBase& log) {
  Ref<Certificate>& cert = m_common->m_signingCert;
  const char* const sender = m_from.m_address.getString();
  // `cert` refers to the field in `m_common`, so a certificate found here is kept and the next
  // signature needs no search.
  if (!cert) cert = Ref<Certificate>(certs.findByEmailAddr(sender, log, true));
  if (!cert) {
    log.LogError(noCertificate);
    log.LogData("email_address", sender);
    return false;
  }
  log.LogData("micalg", getMicalg());
  SignatureOptions options = wanted;
  options.detached = detached;
  // A known hash gives way to the one that getMicalg() names, since the callers write that same
  // name into the Content-Type. Readers would otherwise be told of a hash that the signature
  // doesn't use.
  if (wanted.hashAlg.isKnown) options.hashAlg = hashIdFromLooseName(getMicalg());
  options.sizeHint = content.getSize();
  MemoryDataSource source;
  source.initializeMemSource(content.getData(), content.getSize());
  return createPkcs7Signature(source, options, {&cert, 1}, certs, out, log) ||
         refuse("Failed to create digitally signed email.", log);
}

// Writes the content once, signs those bytes, and builds a new message of two parts around them:
// the content and its signature. The result is null when writing, signing or creating a part
// fails.
Email2::Part Email2::createMultipartSigned(const SignatureOptions& options, const char* filename, SystemCerts& certs,
                                           LogBase& log) {
  const LogContextExitor context(log, "createMultipartSigned");
  log.LogData("fromEmailAddress", m_from.m_address.getString());
  log.LogInfo(m_common->m_signingCert ? "Using pre-specified certificate."
                                      : "Searching for certificate based on email address..");
  LogNull quiet;
  const bool hasAttachments = getNumAttachments(quiet) > 0;
  // Shared, because the signed part holds on to these bytes after this method has ended.
  auto content = std::make_shared<DataBuffer>();
  DataBuffer signature;
  if (!writeProtected(*content, log) ||
      !sign(*content, options, true, "Failed to find certificate for detached digital signature", certs, signature,
            log)) {
    return {};
  }
  Part top = createNewPart(*m_common), signedPart = copyTree(*m_common, false), proof = createNewPart(*m_common);
  if (!top || !signedPart || !proof) return {};
  // The bytes were written with the content fields only, so the header of the copy is cut down to
  // match them. Fields such as From and Subject stay with the outer message.
  signedPart->m_header.removeNonContentFields();
  // The view is taken before `content` is moved. Moving the shared pointer leaves the buffer where
  // it is, so the view stays good, and the part sends the very bytes that were signed.
  const std::string_view bytes = content->view();
  signedPart->settle({bytes, {}, std::move(content)});

  proof->setTransferEncoding("base64", log);
  proof->setContentType({.type = "application/pkcs7-signature", .name = "smime.p7s"}, log);
  proof->setDispositionAndFilename("attachment", filename, log);
  proof->m_body.change().takeData(signature);

  top->copyHeadFrom(*this);
  // The three Content fields here describe the old content, which is now the first part. A base64
  // left on top, for example, would be claimed for a multipart, which may not have it.
  for (const char* field :
       {"Disposition-Notification-To", "Content-Transfer-Encoding", "Content-Disposition", "Content-ID"}) {
    top->removeHeaderField(field);
  }
  StringBuffer boundary;
  generateMimeBoundary(boundary);
  top->m_keepsCharset = false;
  top->setContentType({.type = "multipart/signed",
                       .protocol = "application/pkcs7-signature",
                       .micalg = *getMicalg() ? getMicalg() : "sha1",
                       .boundary = boundary.getString()},
                      log);
  if (hasAttachments) top->m_header.replaceField("X-MS-Has-Attach", "yes", log);
  // The order is fixed by the format: first what was signed, then the signature.
  top->m_parts.change().push_back(std::move(signedPart));
  top->m_parts.change().push_back(std::move(proof));
  return top;
}

// A message whose content is a CMS message.
Email2::Part Email2::createLayer(DataBuffer& body, const char* filename, const TypeChange& type, LogBase& log) const {
  // `copyHeadFrom` comes first, so that the content fields set after it have the last word. The
  // CMS message is binary, hence base64.
  Part layer = createNewPart(*m_common);
  if (!layer) return layer;
  layer->copyHeadFrom(*this);
  layer->setContentId("", log);
  layer->m_keepsCharset = true;
  layer->setDispositionAndFilename("attachment", filename, log);
  layer->setTransferEncoding("base64", log);
  layer->setContentType(type, log);
  layer->m_body.change().takeData(body);
  return layer;
}

// Here the content lies inside the signature, so the result is a single body without parts. A
// reader that knows no S/MIME can't show the text, as it could with `createMultipartSigned`.
Email2::Part Email2::createSignedData(const SignatureOptions& options, const char* filename, SystemCerts& certs,
                                      LogBase& log) {
  const LogContextExitor context(log, "createSignedData");
  DataBuffer content, message;
  if (!writeProtected(content, log) ||
      !sign(content, options, false, "Failed to find certificate for digital signature", certs, message, log)) {
    return {};
  }
  return createLayer(message, filename,
                     {.type = "application/pkcs7-mime",
                      .name = "smime.p7m",
                      .micalg = *getMicalg() ? getMicalg() : "sha1",
                      .smimeType = "signed-data"},
                     log);
}

// Goes through all recipients even after a miss, so that the log names each address without a
// certificate. One miss is enough to refuse, since that recipient couldn't read the message; `out`
// may then hold those found so far.
bool Email2::findRecipientCerts(SystemCerts& certs, std::vector<Ref<Certificate>>& out, LogBase& log) const {
  log.LogInfo("Searching for encryption certificates based on recipient email addresses.");
  constexpr struct {
    int kind;
    const char *addressTag, *certTag;
  } kKinds[] = {{kTo, "toAddr", "to_certDN"}, {kCc, "ccAddr", "cc_certDN"}, {kBcc, "bccAddr", "bcc_certDN"}};
  bool areAllFound = true;
  for (const auto& [kind, addressTag, certTag] : kKinds) {
    for (int i = 0; i < getNumRecipients(kind); ++i) {
      const char* const address = getRecipient(kind, i)->m_address.getString();
      // An empty address is no miss. If there are only such, `out` stays empty and the last line
      // refuses.
      if (!*address) continue;
      log.LogData(addressTag, address);
      if (Certificate* const cert = certs.findByEmailAddr(address, log)) {
        XString subject;
        cert->getSubjectDN(subject, log);
        log.LogDataX(certTag, subject);
        addEncryptRecipient(Ref<Certificate>(cert), out);
      } else {
        log.LogData("NoCertificateFound", address);
        areAllFound = false;
      }
    }
  }
  if (!areAllFound) return refuse("Failed to find one or more certificates for encryption", log);
  return !out.empty() || refuse("No recipients for encryption.", log);
}

Email2::Part Email2::createPkcs7Mime(const EnvelopeOptions& options, const char* filename, SystemCerts& certs,
                                     LogBase& log) {
  const LogContextExitor context(log, "createPkcs7Mime");
  // A copy: certificates set by hand replace the search altogether, and those found by address are
  // not kept in `m_common`, unlike the one for signing.
  std::vector<Ref<Certificate>> recipients = m_common->m_encryptCerts;
  if (!recipients.empty()) {
    log.LogInfo("Using explicit certificates for encryption.");
  } else if (!findRecipientCerts(certs, recipients, log)) {
    return {};
  }
  DataBuffer content, message;
  if (!writeProtected(content, log)) return {};
  // The size is read before the source takes the buffer over.
  const uint32_t size = content.getSize();
  MemoryDataSource source;
  source.takeDataBuffer(content);
  if (!createPkcs7Enveloped(source, size, options, recipients, message, log)) {
    log.LogError("Failed to encrypt message");
    return {};
  }
  return createLayer(message, filename,
                     {.type = "application/pkcs7-mime", .name = "smime.p7m", .smimeType = "enveloped-data"}, log);
}

bool Email2::getReceivedSigned() const {
  // The counter tells of layers that were already opened; the types tell of one that is still
  // closed. `typeContains` also finds the older "application/x-pkcs7-signature".
  return m_common->m_numPartsSigned > 0 || typeContains("pkcs7-signature") || hasType("application/pkcs7");
}

bool Email2::getReceivedEncrypted() const { return m_common->m_numPartsEncrypted > 0 || typeContains("pkcs7-mime"); }

// ---- Bodies under a password ----

namespace {
// Holds the transfer encoding of the plain body while base64 stands in its place. Encrypting
// writes it, decrypting reads and removes it.
constexpr const char* kOriginalEncoding = "x-original-encoding";
}

// Encrypts the body of this part and then, by recursion, those of the parts below; an empty body
// is passed over. It stops at the first failure, and bodies done before that stay encrypted.
bool Email2::symmetricEncryptBodies(_qxCrypt& cipher, _qxSymSettings& settings, LogBase& log) {
  if (!m_body->isEmpty()) {
    DataBuffer encrypted;
    StringBuffer text;
    if (!cipher.encryptAll(settings, *m_body, encrypted, log)) return false;
    ContentCoding().encodeBase64(encrypted.getData(), encrypted.getSize(), text);
    changeBody().takeSb(text);
    // The old encoding must be noted before the next line overwrites it.
    m_header.replaceFieldEx(kOriginalEncoding, m_transferEncoding.getString(), false, true, log);
    setTransferEncoding("base64", log);
  }
  return std::all_of(m_parts->begin(), m_parts->end(),
                     [&](const Part& part) { return part->symmetricEncryptBodies(cipher, settings, log); });
}

bool Email2::symmetricDecryptBodies(_qxCrypt& cipher, _qxSymSettings& settings, LogBase& log) {
  if (!m_body->isEmpty()) {
    DataBuffer encrypted, plain;
    ContentCoding::decodeBase64(reinterpret_cast<const char*>(m_body->getData()), m_body->getSize(), encrypted);
    const bool isText = typeBeginsWith("text/") && !m_keepsCharset;
    // Padding makes the encrypted bytes more than the plain ones: 20 bytes become 32 with blocks
    // of 16. A result that isn't smaller, or a text that isn't UTF-8, is taken for a wrong
    // password. The body is replaced only after these checks, so a refusal leaves it as it was.
    if (!cipher.decryptAll(settings, encrypted, plain, log) || plain.getSize() >= encrypted.getSize() ||
        (isText && !isValidUtf8(plain.getData(), plain.getSize(), plain.getSize()))) {
      return refuse("The password doesn't fit, or the e-mail isn't encrypted.", log);
    }
    changeBody().takeData(plain);
    // The value is copied out of the header first, because the header is changed while the value
    // is still in use.
    setTransferEncoding(std::string(m_header.valueOf(kOriginalEncoding)).c_str(), log);
    m_header.removeField(kOriginalEncoding, true);
  }
  return std::all_of(m_parts->begin(), m_parts->end(),
                     [&](const Part& part) { return part->symmetricDecryptBodies(cipher, settings, log); });
}

}  // namespace tolvane
