// From an e-mail to the message that travels: a copy of it, without what steers this module, signed and encrypted.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "mail/mailman/cls_mail_man.h"
#include "mail/message/cls_email.h"
#include "pki/cms/cms_envelope.h"
#include "pki/cms/cms_sign.h"

namespace tolvane {

// All of these need the lock of the e-mail. The copy shares its bodies: write it before the lock is given back.
std::unique_ptr<Email2> ClsMailMan::createEmailForSending(ClsEmail& email, LogBase& log) {
  const LogContextExitor context(log, "createEmailForSending");
  Email2* const original = email.getEmail2();
  if (!original) {
    log.LogError("Internal email is null");
    return {};
  }
  log.LogInfo(m_autoGenMessageId ? "Auto-generating Message-ID" : "Not auto-generating Message-ID");
  if (m_autoGenMessageId) original->generateMessageId(log);
  original->refreshDate(log);
  const bool replaces = email.hasReplacePatterns();
  Email2::Part copy = replaces ? email.cloneWithReplacements(true, log) : original->clone_v3(true, log);
  if (!copy) {
    if (replaces) log.LogError("Failed to clone with replacements.");
    return copy;
  }

  copy->removeHeaderField("Return-Path");

  if (!copy->isToBeSigned() && !copy->isToBeEncrypted()) return copy;
  log.LogDataBool("sendSigned", copy->isToBeSigned());
  log.LogDataBool("sendEncrypted", copy->isToBeEncrypted());
  mergeSysCerts(email, log);
  return createSecureEmail(*copy, email, log);
}

std::unique_ptr<Email2> ClsMailMan::createSecureEmail(Email2& copy, ClsEmail& email, LogBase& log) {
  const LogContextExitor context(log, "createSecureEmail");
  const ClsEmail::SecuritySettings& security = email.securitySettings();
  const bool isEncrypted = copy.isToBeEncrypted();
  SystemCerts& certs = *getSystemCerts();
  Email2::Part signedEmail;
  if (copy.isToBeSigned()) {
    if (isEncrypted) log.LogInfo("Creating signed and encrypted email");
    StringBuffer hash;
    hashAlgorithmName(security.signingHash, hash);
    log.LogDataSb("digestAlgorithm", hash);
    copy.setMicalg(hash.getString(), log);
    const SignatureOptions options = {.usePss = security.usePss,
                                      .hashAlg = security.signingHash,
                                      .includeChain = m_embedCertChain,
                                      .includeRoot = m_includeRootCert,
                                      .cades = cadesSettings()};
    log.LogInfo(m_opaqueSigning ? "Creating opaque signed email" : "Creating multipart signed email");
    signedEmail = m_opaqueSigning ? copy.createSignedData(options, m_p7mSigAttachFilename.getUtf8(), certs, log)
                                  : copy.createMultipartSigned(options, m_p7sSigAttachFilename.getUtf8(), certs, log);
    if (!signedEmail || !isEncrypted) return signedEmail;
    if (signedEmail->getNumRecipients(Email2::kTo) + signedEmail->getNumRecipients(Email2::kCc) +
            signedEmail->getNumRecipients(Email2::kBcc) ==
        0)
      signedEmail->copyRecipientsFrom(copy, log);  // whose certificates are sought
    log.LogInfo("Email successfully signed.");
  } else {
    log.LogInfo("Creating encrypted email");
  }
  const EnvelopeOptions options = {.cipherId = security.cryptAlg,
                                   .keyBits = security.keyLength,
                                   .usePkcs15 = !security.useOaep,
                                   .oaepHash = security.oaepHash,
                                   .mgfHash = security.oaepMgfHash};
  return (signedEmail ? *signedEmail : copy).createPkcs7Mime(options, m_p7mEncryptAttachFilename.getUtf8(), certs, log);
}

bool ClsMailMan::renderToMime(ClsEmail& email, DataBuffer& out, LogBase& log) {
  const LogContextExitor context(log, "renderToMime");
  const CritSecExitor lock(&email);
  if (email.refusePart(log)) return false;
  const Email2::Part copy = createEmailForSending(email, log);
  if (!copy) return refuse("Failed to prepare email", log);
  if (!copy->header().valueOf("DKIM-Signature").empty() || !copy->header().valueOf("DomainKey-Signature").empty()) {
    log.LogError("Warning: DKIM/DomainKey signatures will become invalid when email is sent by calling SendEmail.");
    log.LogError("DKIM signed email MUST be sent using the SendMimeBytes or SendMime methods.");
  }
  copy->removeHeaderField("X-Unsent");  // with it, the receiver's program would take the e-mail for a draft
  return copy->assembleMimeBodyDb(out, MailForm::Sent, log);
}

// ---- the message without sending it ----

bool ClsMailMan::RenderToMimeBytes(ClsEmail* email, DataBuffer& out) {
  MethodFrame frame(*this, "RenderToMimeBytes");
  out.clear();
  return frame.done(checkObjectArg(email, frame.log) && renderToMime(*email, out, frame.log));
}

bool ClsMailMan::RenderToMimeBd(ClsEmail* email, ClsBinData* out) {
  MethodFrame frame(*this, "RenderToMimeBd");
  DataBuffer mime;
  return frame.done(checkObjectArg(email, frame.log) && checkObjectArg(out, frame.log) &&
                    renderToMime(*email, mime, frame.log) && out->AppendBinary(mime));
}

bool ClsMailMan::renderToText(ClsEmail* email, XString& out, LogBase& log) {
  DataBuffer mime;
  if (!checkObjectArg(email, log) || !renderToMime(*email, mime, log)) return false;
  const CritSecExitor lock(email);
  return email->convertFromCharset(mime, out, log);
}

bool ClsMailMan::RenderToMime(ClsEmail* email, XString& out) {
  MethodFrame frame(*this, "RenderToMime");
  out.clear();
  return frame.done(renderToText(email, out, frame.log));
}

bool ClsMailMan::RenderToMimeSb(ClsEmail* email, ClsStringBuilder* out) {
  MethodFrame frame(*this, "RenderToMimeSb");
  XString text;
  return frame.done(checkObjectArg(out, frame.log) && renderToText(email, text, frame.log) && out->Append(text));
}

}  // namespace tolvane
