// Sending e-mails: one, a new one made of five texts, or one for a list of addresses.
#include "core/call/set_for_now.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mailman/smtp_frame.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "mail/mime/email_address.h"

namespace tolvane {

// ---- one e-mail ----

static void readEnvelope(ClsEmail& email, SmtpSend& send, LogBase& log) {
  StringBuffer sender;
  ExtPtrArraySb addresses;
  addresses.ownsObjects = true;
  email.getSmtpReversePath(sender, log);
  email.getAllRecipientAddresses(addresses, log);
  send.sender = sender.view();
  send.recipients.clear();
  for (int i = 0; i < addresses.getSize(); ++i) send.recipients.emplace_back(addresses.getStringPtr(i));
}

// The message is complete before the server hears of it, so that no failure leaves half of it there.
bool ClsMailMan::sendEmailInner(ClsEmail& email, bool setProgressTotal, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendEmailInner");
  SmtpSend send;
  DataBuffer mime;
  readEnvelope(email, send, log);
  if (!renderToMime(email, mime, log)) {
    m_smtp.m_failReason = "RenderFailed";
    return refuse("Failed to render to mime (1)", log);
  }
  send.message = mime.view();
  send.allOrNone = m_allOrNone;
  return sendMimeInner(send, setProgressTotal, sp, log);
}

// To its recipients, or to those in the file that it names.
bool ClsMailMan::sendAsAddressed(ClsEmail& email, bool setProgressTotal, SocketParams& sp, LogBase& log) {
  constexpr char kListField[] = "QXX-FileDistList";
  LogNull quiet;
  XString path;
  if (!email.getHeaderFieldX(kListField, path, quiet)) return sendEmailInner(email, setProgressTotal, sp, log);
  m_smtp.m_failReason = "Failed";
  if (!email.choseFileDistList())
    return refuse("The e-mail came with a FileDistList of its own. Set that property, to \"\" for no list.", log);
  std::vector<std::string> addresses;
  if (!readAddressFile(path, addresses, log)) return false;
  m_smtp.m_failReason = "Success";
  const auto setField = [&](bool on) {
    const CritSecExitor lock(&email);
    if (on) {
      email.addHeaderFieldUtf8(kListField, path.getUtf8(), log);
    } else {
      email.emailRemoveHeaderField(kListField);
    }
  };
  setField(false);
  const bool sent = sendToDL(std::move(addresses), email, setProgressTotal, sp, log);
  setField(true);
  return sent;
}

bool ClsMailMan::SendEmail(ClsEmail* email, ProgressEvent* events) {
  SmtpFrame frame(*this, "SendEmail", events);
  if (!frame.begun()) return frame.done(false);
  if (!checkObjectArg(email, frame.log)) return frame.failed("InternalFailure", "There is no email.");
  forgetRecipients();
  return frame.done(sendAsAddressed(*email, true, frame.sp, frame.log));
}

bool ClsMailMan::SendBundle(ClsEmailBundle* bundle, ProgressEvent* events) {
  SmtpFrame frame(*this, "SendBundle", events);
  if (!frame.begun()) return frame.done(false);
  if (!checkObjectArg(bundle, frame.log)) return frame.failed("InternalFailure", "There is no bundle.");
  forgetRecipients();
  const int32_t count = bundle->get_MessageCount();
  frame.log.LogDataLong("MessageCount", count);
  if (frame.sp.m_monitor) {
    int64_t total = 200;
    for (int32_t i = 0; i < count; ++i)
      if (const Ref<ClsEmail> email = bundle->getEmailReference(i, frame.log))
        total += int64_t(email->estimateSendSize()) * 3 / 2;
    frame.sp.m_monitor->progressReset(total, frame.log);
  }
  ListOutcome outcome(*this);
  for (int32_t i = 0; i < count; ++i) {
    const Ref<ClsEmail> email = bundle->getEmailReference(i, frame.log);
    if (!email) continue;
    const LogContextExitor context(frame.log, "sendEmail");
    frame.log.LogDataLong("emailIndexInBundle", i);
    if (!outcome.add(sendAsAddressed(*email, false, frame.sp, frame.log))) break;
  }
  return frame.done(outcome.areAllSent());
}

bool ClsMailMan::QuickSend(const XString& sender, const XString& recipients, const XString& subject,
                           const XString& body, const XString& server, ProgressEvent* events) {
  SmtpFrame frame(*this, "QuickSend", events);
  const auto email = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (!frame.begun() || !email) return frame.done(false);
  email->put_Subject(subject);
  email->put_From(sender);
  email->SetTextBody(body, XString("text/plain"));
  {
    const CritSecExitor lock(email.get());
    email->addRecipientList(recipients, Email2::kTo, frame.log);
  }
  // The login is that of another server, unless none was named.
  const bool isOther = m_hasSmtpHost && !sameNoCase(trimmedView(server.view()), trimmedView(m_smtp.m_host));
  const SetForNow host(m_smtp.m_host, std::string(server.view()));
  const SetForNow login(m_smtp.m_authMethod, isOther ? std::string("NONE") : m_smtp.m_authMethod);
  return frame.done(sendEmailInner(*email, true, frame.sp, frame.log));
}

// ---- a list of addresses, of which nobody sees the others ----

bool ClsMailMan::SendToDistributionList(ClsEmail* email, ClsStringArray* addresses, ProgressEvent* events) {
  SmtpFrame frame(*this, "SendToDistributionList", events);
  if (!frame.begun()) return frame.done(false);
  if (!checkObjectArg(email, frame.log)) return frame.failed("InternalFailure", "There is no email.");
  forgetRecipients();
  if (!checkObjectArg(addresses, frame.log)) return frame.failed("Failed", "There is no distribution list.");
  const std::vector<std::string> listed = listedIn(*addresses);
  if (listed.empty()) return frame.failed("Failed", "Distribution list is empty.");
  return frame.done(sendToDL(listed, *email, true, frame.sp, frame.log));
}

// A line of a list may name several, who would all stand in its e-mail.
static std::vector<std::string> oneByOne(const std::vector<std::string>& lines, LogBase& log) {
  std::vector<std::string> addresses;
  for (const std::string& line : lines) {
    ExtPtrArray mailboxes;
    mailboxes.ownsObjects = true;
    if (!_qxEmailAddress::parseEmailAddressList(line.c_str(), mailboxes, log) || mailboxes.getSize() < 2) {
      addresses.push_back(line);
      continue;
    }
    for (int i = 0; i < mailboxes.getSize(); ++i) {
      StringBuffer text;
      static_cast<const _qxEmailAddress*>(mailboxes.elementAt(i))
          ->emitSelfAsMimeField(0, true, false, false, text, log);
      addresses.emplace_back(text.view());
    }
  }
  return addresses;
}

bool ClsMailMan::sendToDL(std::vector<std::string> addresses, ClsEmail& email, bool setProgressTotal, SocketParams& sp,
                          LogBase& log) {
  const LogContextExitor context(log, "sendToDL");
  if (addresses.empty()) {
    log.LogError("The distribution list is empty");
    return true;
  }
  if (email.refusePart(log)) {  // before its recipients change
    m_smtp.m_failReason = "RenderFailed";
    return false;
  }
  const bool isIndividual = m_sendIndividual;
  if (isIndividual) addresses = oneByOne(addresses, log);
  const size_t batch = isIndividual ? 1 : kBatchSize;
  SmtpSend send;  // a refused address stops nobody else's e-mail
  ListOutcome outcome(*this);
  for (size_t from = 0; from < addresses.size(); from += batch) {
    DataBuffer mime;
    bool isRendered = false, isForOne = false;
    {
      const CritSecExitor lock(&email);
      Email2* const target = email.getEmail2();
      if (!target) return refuse("Internal email is null", log);
      const Email2::Part own = Email2::createNewPart(target->common());
      if (!own) return refuse("Out of memory.", log);
      own->copyRecipientsFrom(*target, log);
      const auto clear = [&] {
        for (const int kind : {Email2::kTo, Email2::kCc, Email2::kBcc}) target->clearRecipients(kind);
      };
      clear();
      for (size_t i = from; i < std::min(from + batch, addresses.size()); ++i)
        target->addMultipleRecipients(isIndividual ? Email2::kTo : Email2::kBcc, addresses[i].c_str(), log);
      readEnvelope(email, send, log);
      isRendered = renderToMime(email, mime, log);
      isForOne = isIndividual && target->isToBeEncrypted();
      clear();
      target->copyRecipientsFrom(*own, log);
    }
    if (!isRendered) {
      m_smtp.m_failReason = "RenderFailed";
      refuse("Failed to render email object to MIME", "recipient", addresses[from].c_str(), log);
      // Only his certificate may be missing.
      if (outcome.add(false) && isForOne) continue;
      break;
    }
    send.message = mime.view();
    if (from == 0 && sp.m_monitor && setProgressTotal) {
      const size_t numMessages = (addresses.size() + batch - 1) / batch;
      const size_t total = 80 * addresses.size() + (mime.getSize() + 180) * numMessages;
      sp.m_monitor->progressReset(int64_t(total), log);
    }
    if (outcome.add(sendMimeInner(send, false, sp, log))) continue;
    log.LogError("Failed to send to email address in distribution list.");
    break;
  }
  return outcome.isSent();
}

// ---- asking the server for recipients ----

bool ClsMailMan::VerifyRecips(ClsEmail* email, ClsStringArray* badAddresses, ProgressEvent* events) {
  SmtpFrame frame(*this, "VerifyRecipients", events);
  if (!frame.begun()) return frame.done(false);
  if (!checkObjectArg(email, frame.log) || !checkObjectArg(badAddresses, frame.log))
    return frame.failed("InternalFailure", "There is no email, or no list.");
  badAddresses->Clear();
  SmtpSend send;
  send.verifyOnly = true;
  readEnvelope(*email, send, frame.log);
  const bool asked = sendMimeInner(send, false, frame.sp, frame.log);
  for (const std::string& address : m_badAddresses) badAddresses->appendUtf8(address);
  return frame.done(asked);
}

}  // namespace tolvane
