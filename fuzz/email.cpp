// E-mails: everything that is read from one, answers and copies of it, and what is written of it.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/bounce/bounce_check.h"
#include "mail/message/email2.h"
#include "pki/certstore/system_certs.h"

using namespace tolvane;

namespace {

// The results are dropped: the calls must merely survive whatever the parser made of the input. It
// runs on the parsed message and once more on the message that was written from it, so it must not
// change the message.
void readAll(const Email2& email, SystemCerts& certs) {
  LogNull log;
  StringBuffer out;
  XString text;
  ExtPtrArraySb people;
  // The list is to free the address strings that the calls below put into it.
  people.ownsObjects = true;
  const std::vector<Email2*> attachments = email.getAttachments(log), messages = email.getAttachedMessages(),
                             digests = email.getDigests();
  // Five attachments are enough; a message of thousands of tiny parts would otherwise cost a
  // search of the whole tree for each.
  for (size_t i = 0; i < attachments.size() && i < 5; ++i) {
    attachments[i]->getPartFilename(out, log);
    // The attachment is itself a part of this type, so a search of the whole message that finds
    // none contradicts the list it came from.
    if (email.getPartsOfType(attachments[i]->getContentType(), false, false).empty()) abort();
  }
  email.getRelatedItems();
  email.getHtmlBody(out, log);
  email.getPlainTextBody(out, log);
  email.getTermValue("body", out);
  email.getFromText(out, log);
  email.getSmtpReversePath(out, log);
  email.getAllRecipientAddressesA(people, ExtPtrArray(), log);
  email.getDeliveryStatusInfo("Status", out, log);
  email.getDsnFinalRecipients(people, log);
  email.getReports(true);
  // Only the last attached message and the last digest are loaded. The test comes first because
  // back() on an empty vector is undefined.
  if (!messages.empty()) messages.back()->loadMessage(certs, log);
  if (!digests.empty()) digests.back()->loadMessage(certs, log);
}

}  // namespace

FUZZ(email, const uint8_t* data, size_t size) {
  if (size == 0) return;
  // The first byte holds settings and the message starts behind it. The check for an empty input
  // above keeps size - 1 from wrapping.
  const std::string_view text(reinterpret_cast<const char*>(data) + 1, size - 1);
  LogNull log;
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  // Bit 1 wins over bit 2, and bit 4 counts only when both are clear: 3 reads as MIME text, 6 as
  // from POP3 with bit 4 ignored, and 4 goes to createFromMimeDb with its flag set.
  const Email2::Part email = data[0] & 1   ? Email2::createFromMimeText(*common, text, true, *certs, log)
                             : data[0] & 2 ? Email2::createFromPop3(*common, text, true, *certs, log)
                                           : Email2::createFromMimeDb(*common, text, true, data[0] & 4, *certs, log);
  readAll(*email, *certs);
  if (data[0] & 8) email->chooseTransferEncodings(log);
  DataBuffer mime, body;
  email->assembleMimeBodyDb(mime, MailForm::Message, log);
  // What was written must be readable again, so the output is parsed and goes through the same
  // calls as the original.
  readAll(*Email2::createFromMimeDb(*common, mime.view(), true, false, *certs, log), *certs);
  StringBuffer xml;
  email->getEmailXmlText(true, xml, log);

  // The first copy shares the bodies, so it is written before they change.
  email->clone_v3(true, log)->assembleMimeBodyDb(mime, MailForm::Draft, log);
  // Both are made before the edits below, so that they start from the message as it was read. The
  // page gets at most 1000 bytes of the input.
  const Email2::Part answer = email->clone_v3(false, log), page = email->cloneToMht2(text.substr(0, 1000), log);
  answer->convertToReply(log);
  answer->dropAttachments();
  email->convertToForward(log);
  email->fixRelated(log);
  email->moveMtMixedPlainTextToAlt(log);
  body.append(text.substr(0, 1000));
  email->setBody(body, true, data[0] & 16 ? "text/html" : "text/plain", nullptr, log);
  email->removeAttachmentPaths(log);
  email->removeAttachedMessages();
  email->dropRelatedItems();
  // The header value is the first 100 bytes, but c_str() ends it at the first zero byte.
  email->setHeaderField("Content-Type", std::string(text.substr(0, 100)).c_str(), false, log);
  // The message and the two made from it must still be writable after all the edits.
  for (Email2* each : {email.get(), answer.get(), page.get()}) each->assembleMimeBodyDb(mime, MailForm::Draft, log);
}

// Whom a bounce is about is somebody whom it names.
FUZZ(bounce, const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  LogNull log;
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> certs(new SystemCerts);
  const Email2::Part email = Email2::createFromMimeText(*common, text, true, *certs, log);
  BounceCheck check(*email, *certs, log);
  // The description must not be an empty string, and the address is limited to four times the
  // input: 10 bytes allow 40, and an empty message allows no address. The check has to run first,
  // which the order of || ensures.
  if (!*bounceTypeDescription(check.checkEmailInner()) || check.address().size() > 4 * size) abort();
}
