// Sending: the steps that all ways of sending share, and messages that are finished.
#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/mailman/smtp_frame.h"
#include "mail/mime/email_address.h"
#include "mail/mime/mime_text.h"
#include "net/socket/socket_wait.h"

namespace tolvane {

using std::string_view;

std::vector<std::string> ClsMailMan::addressesOf(string_view list, LogBase& log) {
  ExtPtrArray mailboxes;
  mailboxes.ownsObjects = true;
  std::vector<std::string> addresses;
  if (!_qxEmailAddress::parseEmailAddressList(std::string(list).c_str(), mailboxes, log)) return addresses;
  for (int i = 0; i < mailboxes.getSize(); ++i) {
    const auto& mailbox = *static_cast<const _qxEmailAddress*>(mailboxes.elementAt(i));
    std::string& address = addresses.emplace_back(mailbox.m_address.view());
    // What stands in front of an address without brackets is no name, but a part of it: the whole will be refused.
    if (!mailbox.m_friendlyName.isEmpty() && list.find("<" + address) == list.npos)
      address.insert(0, std::string(mailbox.m_friendlyName.view()) + " ");
  }
  std::erase(addresses, "");
  return addresses;
}

void ClsMailMan::forgetRecipients() {
  m_badAddresses.clear();
  m_sentToAddresses.clear();
}

// The message leaves as often as the server wants it: with so many recipients as it takes at once, and in a new session
// when it has hung up. In the end the address lists name exactly who got it and who was refused.
bool ClsMailMan::sendMimeInner(SmtpSend& send, bool setProgressTotal, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "sendMimeInner");
  sp.clearResults();
  forgetRecipients();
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
  std::string reason;  // of a hang-up
  for (bool mayRetry = true;;) {
    if (!ensureSmtpSession(sp, log)) {
      if (!reason.empty()) m_smtp.m_failReason = reason;  // the first failure counts
      return false;
    }
    if (isAborted()) return false;
    if (!reason.empty()) m_smtp.m_failReason = "Success";
    reason.clear();
    send.pipelining = m_smtpPipelining;
    const bool sent = m_smtp.sendSmtpEmail(send, sp, log);
    const size_t numRefused = send.rejected.size();
    std::ranges::move(send.rejected, std::back_inserter(m_badAddresses));
    if (sent && !send.verifyOnly) std::ranges::move(send.accepted, std::back_inserter(m_sentToAddresses));
    send.rejected.clear();
    send.accepted.clear();
    if (sent && send.postponed.empty()) return true;
    if (sent) {
      log.LogInfo("The server takes the other recipients with another message...");
      send.recipients = std::exchange(send.postponed, {});
      mayRetry = true;
      continue;
    }
    if (!send.connectionDropped || !(mayRetry || numRefused > 0)) {
      std::ranges::move(send.postponed, std::back_inserter(m_badAddresses));
      const bool isOnlyRefused = m_smtp.m_failReason == "NoValidRecipients" && !m_sentToAddresses.empty();
      if (isOnlyRefused) m_smtp.m_failReason = "Success";
      return isOnlyRefused;
    }
    // Without those refused, who may be the cause.
    mayRetry = numRefused > 0;
    const std::unordered_set<std::string_view> refused(m_badAddresses.end() - ptrdiff_t(numRefused),
                                                       m_badAddresses.end());
    std::erase_if(send.recipients, [&](const std::string& address) { return refused.contains(address); });
    if (send.recipients.empty()) return send.verifyOnly || !m_sentToAddresses.empty();
    log.LogInfo("Reconnecting to the SMTP server and retrying...");
    m_smtp.closeQuietly();
    if (!sleepUnlessAborted(MaxWait::ms(500), sp, log)) sp.m_aborted = true;
    if (isAborted()) return false;
    reason = m_smtp.m_failReason;
    if (sp.m_monitor) sp.m_monitor->setAmountConsumed(progressBefore, log);
  }
}

// ---- finished messages ----

bool ClsMailMan::SendMime(const XString& sender, const XString& recipients, const XString& mime,
                          ProgressEvent* events) {
  SmtpFrame frame(*this, "SendMime", events);
  if (!frame.begun()) return frame.done(false);
  forgetRecipients();  // also where nothing is sent
  if (recipients.isEmpty()) return frame.failed("NoRecipients", "No email recipients");
  SmtpSend send;
  send.recipients = addressesOf(recipients.view(), frame.log);
  if (send.recipients.empty()) return frame.failed("NoRecipients", "No valid email recipients");
  send.sender = sender.view();
  DataBuffer bytes;
  textToMime(mime.view(), bytes);
  send.takeFinished(bytes.view());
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
  send.takeFinished(mime);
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
  std::vector<std::string> lines, addresses;
  if (!readAddressFile(listPath, lines, frame.log)) return frame.done(false);
  for (const std::string& line : lines) std::ranges::move(addressesOf(line, frame.log), std::back_inserter(addresses));
  if (addresses.empty()) {
    frame.log.LogError("The distribution list is empty.");
    return frame.done(true);
  }
  SmtpSend send;
  send.sender = sender.view();
  DataBuffer bytes;
  textToMime(mime.view(), bytes);
  send.takeFinished(bytes.view());
  send.allOrNone = m_allOrNone;
  ListOutcome outcome(*this);
  const size_t numBatches = (addresses.size() + kBatchSize - 1) / kBatchSize;
  frame.progress.progressReset(int64_t((send.message.size() + 180) * numBatches + 80 * addresses.size()), frame.log);
  for (size_t from = 0; from < addresses.size(); from += kBatchSize) {
    const size_t end = std::min(from + kBatchSize, addresses.size());
    send.recipients.assign(addresses.begin() + ptrdiff_t(from), addresses.begin() + ptrdiff_t(end));
    if (!outcome.add(sendMimeInner(send, false, frame.sp, frame.log))) break;
  }
  return frame.done(outcome.isSent());
}

// Nobody who is listed twice gets two e-mails.
bool ClsMailMan::readAddressFile(const XString& path, std::vector<std::string>& lines, LogBase& log) {
  const auto list = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!list) return false;
  list->put_Unique(true);
  list->put_Trim(true);
  if (!list->LoadFromFile(path)) return refuse("Failed to load the file of addresses.", log);
  lines = listedIn(*list);
  return true;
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

}  // namespace tolvane
