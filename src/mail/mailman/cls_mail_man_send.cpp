// Sending: the steps that all ways of sending share, and messages that are finished.
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mailman/smtp_frame.h"
#include "mail/mime/email_address.h"
#include "net/socket/socket_wait.h"

namespace tolvane {

using std::string_view;

std::vector<std::string> ClsMailMan::addressesOf(string_view list, LogBase& log) {
  ExtPtrArray mailboxes;
  mailboxes.ownsObjects = true;
  _qxEmailAddress::parseEmailAddressList(std::string(list).c_str(), mailboxes, log);
  std::vector<std::string> addresses;
  for (int i = 0; i < mailboxes.getSize(); ++i)
    addresses.emplace_back(static_cast<const _qxEmailAddress*>(mailboxes.elementAt(i))->m_address.view());
  std::erase(addresses, "");
  return addresses;
}

void ClsMailMan::forgetRecipients() {
  m_badAddresses.clear();
  m_sentToAddresses.clear();
}

bool ClsMailMan::sendMimeInner(SmtpSend& send, bool setProgressTotal, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendMimeInner");
  sp.clearResults();
  if (sp.m_monitor && setProgressTotal) {
    send.progressAmount = 80 * int64_t(send.recipients.size()) + int64_t(send.message.size()) + 180;
    sp.m_monitor->progressReset(send.progressAmount, log);
  }
  const auto isAborted = [&] {
    if (!sp.m_aborted && !sp.abortCheck(log)) return false;
    sp.m_aborted = true;
    m_smtp.m_failReason = "Aborted";
    log.LogError("SMTP send aborted by application callback");
    return true;
  };
  const int64_t progressBefore = sp.m_monitor ? sp.m_monitor->getAmountConsumed() : 0;
  if (!ensureSmtpSession(sp, log) || isAborted()) return false;
  send.pipelining = m_smtpPipelining;
  bool sent = m_smtp.sendSmtpEmail(send, sp, log);
  if (!sent && send.connectionDropped) {
    log.LogInfo("Reconnecting to the SMTP server and retrying...");
    m_smtp.closeQuietly();
    if (!sleepUnlessAborted(MaxWait::ms(500), sp, log)) sp.m_aborted = true;
    if (isAborted()) return false;
    const std::string reason = m_smtp.m_failReason;
    if (ensureSmtpSession(sp, log)) {
      if (isAborted()) return false;
      if (sp.m_monitor) sp.m_monitor->setAmountConsumed(progressBefore, log);
      send.accepted.clear();
      send.rejected.clear();
      m_smtp.m_failReason = "Success";
      sent = m_smtp.sendSmtpEmail(send, sp, log);
    } else {
      m_smtp.m_failReason = reason;  // the first failure counts
    }
  }
  m_badAddresses = std::move(send.rejected);
  m_sentToAddresses = std::move(send.accepted);
  send.rejected.clear();
  send.accepted.clear();
  return sent;
}

// ---- finished messages ----

bool ClsMailMan::SendMime(const XString& sender, const XString& recipients, const XString& mime,
                          ProgressEvent* events) {
  SmtpFrame frame(*this, "SendMime", events);
  if (!frame.begun()) return frame.done(false);
  forgetRecipients();
  if (recipients.isEmpty()) return frame.failed("NoRecipients", "No email recipients");
  SmtpSend send;
  send.recipients = addressesOf(recipients.view(), frame.log);
  if (send.recipients.empty()) return frame.failed("NoRecipients", "No valid email recipients");
  send.sender = sender.view();
  send.message = mime.view();
  send.allOrNone = m_allOrNone;
  return frame.done(sendMimeInner(send, true, frame.sp, frame.log));
}

bool ClsMailMan::sendMimeBytes(const char* method, const XString& sender, const XString& recipients, string_view mime,
                               ProgressEvent* events) {
  SmtpFrame frame(*this, method, events);
  if (!frame.begun()) return frame.done(false);
  if (sender.isEmpty() && recipients.isEmpty() && isQueueMessage(mime)) {
    frame.log.LogInfo("Found QUEVOR headers...");
    return frame.done(quevor_send(mime, frame.sp, frame.log));
  }
  forgetRecipients();
  if (recipients.isEmpty()) {
    frame.log.LogError("No SMTP recipients.");
    StringBuffer header(mime.substr(0, 65536));
    header.toCRLF();
    frame.log.LogData("MIME_header", std::string(header.view().substr(0, header.view().find("\r\n\r\n"))).c_str());
    return frame.failed("NoRecipients", "Aborting before any SMTP communications.");
  }
  SmtpSend send;
  send.recipients = addressesOf(recipients.view(), frame.log);
  if (send.recipients.empty()) return frame.failed("NoRecipients", "No valid SMTP recipients");
  send.sender = sender.view();
  send.message = mime;
  send.allOrNone = m_allOrNone;
  return frame.done(sendMimeInner(send, true, frame.sp, frame.log));
}

bool ClsMailMan::SendMimeBytes(const XString& sender, const XString& recipients, const DataBuffer& mime,
                               ProgressEvent* events) {
  return sendMimeBytes("SendMimeBytes", sender, recipients, mime.view(), events);
}

bool ClsMailMan::SendMimeBd(const XString& sender, const XString& recipients, ClsBinData* mime, ProgressEvent* events) {
  DataBuffer bytes;  // the script may change its own ones meanwhile
  if (checkMagic(mime)) mime->GetBinary(bytes);
  return sendMimeBytes("SendMimeBd", sender, recipients, bytes.view(), events);
}

// ---- finished messages to a list of addresses ----

bool ClsMailMan::SendMimeToList(const XString& sender, const XString& listPath, const XString& mime,
                                ProgressEvent* events) {
  SmtpFrame frame(*this, "SendMimeToList", events);
  if (!frame.begun()) return frame.done(false);
  forgetRecipients();
  const auto list = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!list) return frame.done(false);
  list->put_Unique(true);
  list->put_Trim(true);
  if (!list->LoadFromFile(listPath)) return frame.failed("Failed", "Failed to load the file of addresses.");
  const std::vector<std::string> addresses = listedIn(*list);
  if (addresses.empty()) {
    frame.log.LogError("The distribution list is empty.");
    return frame.done(true);
  }
  SmtpSend send;
  send.sender = sender.view();
  send.message = mime.view();
  send.allOrNone = m_allOrNone;
  ListOutcome outcome(*this);
  const size_t numBatches = (addresses.size() + kBatchSize - 1) / kBatchSize;
  frame.progress.progressReset(int64_t((send.message.size() + 180) * numBatches + 80 * addresses.size()), frame.log);
  bool sent = false;
  std::string refusal;  // of the message, which ends nothing: others may get it
  for (size_t from = 0; from < addresses.size(); from += kBatchSize) {
    const size_t end = std::min(from + kBatchSize, addresses.size());
    send.recipients.assign(addresses.begin() + ptrdiff_t(from), addresses.begin() + ptrdiff_t(end));
    sent = sendMimeInner(send, false, frame.sp, frame.log);
    outcome.add();
    const std::string& reason = m_smtp.m_failReason;
    if (!sent && (reason == "FromFailure" || reason == "DataFailure")) {
      refusal = std::exchange(m_smtp.m_failReason, "Success");
    } else if (!sent && !goesOnAfter(frame.sp, "sendMimeToDistList", frame.log)) {
      break;
    }
  }
  if (refusal.empty()) return frame.done(sent);
  m_smtp.m_failReason = refusal;
  return frame.done(false);
}

std::vector<std::string> ClsMailMan::textsOf(ClsStringArray& list) {
  std::vector<std::string> texts;
  StringBuffer text;
  for (int32_t i = 0; list.getStringUtf8(i, text); ++i) texts.emplace_back(text.view());
  return texts;
}

std::vector<std::string> ClsMailMan::listedIn(ClsStringArray& list) {
  std::vector<std::string> texts = textsOf(list);
  std::erase_if(texts, [](const std::string& text) { return trimmedView(text).empty(); });
  return texts;
}

// A list goes on where the server refused all of some recipients, but not without a session.
bool ClsMailMan::goesOnAfter(const SocketParams& sp, const char* tag, LogBase& log) {
  if (!sp.m_timedOut && !sp.m_aborted && !sp.m_fatalError &&
      (m_smtp.m_failReason == "NoValidRecipients" || m_smtp.m_failReason == "SomeBadRecipients")) {
    m_smtp.m_failReason = "Success";
    return true;
  }
  sp.logSocketResults(tag, log);
  return false;
}

}  // namespace tolvane
