// Changing messages on the server, and adding some: flags, copies, moves, uploads.
#include <string>
#include <utility>

#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/cls_message_set.h"
#include "mail/imap/imap_email_fields.h"
#include "mail/imap/imap_frame.h"
#include "mail/imap/mailbox_name.h"
#include "mail/mime/mime_header.h"

namespace tolvane {

using Needs = ImapFrame::Needs;

bool ClsImap::judgeStrictly(bool answered, const ImapResultSet& answer, LogBase& log) {
  setLastResponseLines(answer);
  if (!answered || (answer.isOK(true, log) && !answer.hasUntaggedNo())) return answered;
  logLastResponse("imapResponse", log);
  return false;
}

static ImapMessages allOf(const ImapIds& ids) { return ImapMessages(ClsMessageSet::compact(ids.list), ids.uids); }

// ---- flags ----

bool ClsImap::storeSingleFlag(uint32_t id, bool uid, const std::string& flag, bool on, ImapFrame& frame) {
  LogBase& log = frame.log;
  log.LogData("Flag", flag.c_str());
  log.LogDataBool("Value", on);
  log.LogDataBool("bUid", uid);
  log.LogDataUint32("UidOrSeqNum", id);
  if (!isMessageNumber(id, uid, log)) return false;
  ImapResultSet answer;
  const bool answered = m_engine.storeFlag({id, uid}, on, flag.c_str(), answer, frame.sp, log);
  return judgeStrictly(answered, answer, log);
}

bool ClsImap::SetFlag(int32_t msgId, bool bUid, const XString& flag, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "SetFlag", events, Needs::Mailbox);
  return frame.done(frame.begun() &&
                    storeSingleFlag(uint32_t(msgId), bUid, cleanFlagName(flag.view()), value != 0, frame));
}

bool ClsImap::SetFlags(ClsMessageSet* messages, const XString& flag, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "SetFlags", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done(false);
  const ImapIds ids = messages->getIds();
  if (ids.list.empty()) {
    frame.log.LogInfo("The message set is empty.");
    return frame.done(true);
  }
  ImapResultSet answer;
  const bool answered = m_engine.storeFlag(allOf(ids), value != 0, flag.getUtf8(), answer, frame.sp, frame.log);
  return frame.done(judgeStrictly(answered, answer, frame.log));
}

bool ClsImap::StoreFlags(int32_t msgId, bool bUid, const XString& flags, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "StoreFlags", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  frame.log.LogDataX("FlagNames", flags);
  frame.log.LogDataLong("Value", value);
  if (!isMessageNumber(uint32_t(msgId), bUid, frame.log)) return frame.done(false);
  ImapResultSet answer;
  const bool answered =
      m_engine.storeFlags({uint32_t(msgId), bUid}, value != 0, flags.view(), answer, frame.sp, frame.log);
  return frame.done(judgeStrictly(answered, answer, frame.log));
}

// As a flag stands in the list of an e-mail: "\Seen" for "seen".
static std::string listedFlag(std::string_view flag) {
  std::string name(trimmedView(flag));
  if (flag.starts_with('\\') || flag.starts_with('$')) return name;
  for (const char* known : {"Seen", "Answered", "Draft", "Flagged", "Deleted"}) {
    if (!sameNoCase(name, known)) continue;
    name[0] = known[0];
    return "\\" + name;
  }
  return name;
}

bool ClsImap::SetMailFlag(ClsEmail* email, const XString& flag, int32_t value, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "SetMailFlag", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  ImapPlace place;
  if (!getUidFromEmail(*email, place, frame.log)) return frame.done(refuse("Failed to get UID for email", frame.log));
  const std::string name = cleanFlagName(flag.view()), listed = listedFlag(flag.view());
  {
    const LogContextExitor context(frame.log, "setFlag");
    if (!storeSingleFlag(place.id, place.uid, name, value != 0, frame)) return frame.done(false);
  }
  const CritSecExitor lock(email);
  ClientFields fields;
  StringBuffer own(("qxx-imap-" + name).c_str());
  own.toLowerCase();
  for (const char* known : {"seen", "answered", "draft", "flagged", "deleted"}) {
    if (!sameNoCase(name, known)) continue;
    frame.log.LogDataSb("addingMimeHeader", own);
    fields.add(own.view(), value != 0 ? "YES" : "NO");
  }
  StringBuffer before, after;
  email->getHeaderFieldNoLog("qxx-imap-flags", before);
  ImapFlags flags;
  flags.setFlags(trimmedView(before.view()));
  value != 0 ? flags.addFlag(listed.c_str()) : flags.removeFlag(listed.c_str());
  flags.toString(after);
  after.trimWhitespace();
  if (after.isEmpty()) {
    email->emailRemoveHeaderField("qxx-imap-flags");
  } else {
    fields.add("qxx-imap-flags", after.view());
  }
  setClientFields(*email, fields);
  return frame.done(true);
}

bool ClsImap::RefetchMailFlags(ClsEmail* email, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "RefetchMailFlags", events);
  frame.quiet();
  ImapPlace place;
  ImapFlags flags;
  if (!frame.begun() || !getUidFromEmail(*email, place, frame.log) ||
      !fetchFlags(place.id, place.uid, flags, frame.sp, frame.log)) {
    return false;
  }
  ClientFields fields;
  addFlagFields(flags, fields);
  setClientFields(*email, fields);
  return true;
}

// ---- copies and moves ----

ClsImap::Reply ClsImap::copyMessages(const ImapMessages& messages, const std::string& mailbox, const char* tag,
                                     ImapFrame& frame) {
  frame.log.LogData("mailbox", mailbox.c_str());
  const std::string encoded = encodeMailboxName(mailbox);
  frame.log.LogData("utf7EncodedMailboxName", encoded.c_str());
  ImapResultSet answer;
  const bool answered = m_engine.copyMessages(messages, encoded, answer, frame.sp, frame.log);
  return replyTo(answered, answer, tag, frame.log);
}

bool ClsImap::Copy(int32_t msgId, bool bUid, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "Copy", events, Needs::Mailbox);
  if (!frame.begun() || !isMessageNumber(uint32_t(msgId), bUid, frame.log)) return frame.done(false);
  const auto run = [&](const MailboxNames& names) {
    return copyMessages({uint32_t(msgId), bUid}, names[0], "imapCopyResponse", frame);
  };
  return frame.done(runWithSeparators(
      {std::string(mailbox.view())}, run, [] { return true; }, frame.log));
}

bool ClsImap::CopyMultiple(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "CopyMultiple", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done(false);
  const ImapIds ids = messages->getIds();
  if (ids.list.empty()) {
    frame.log.LogInfo("Message set is empty.");
    frame.quiet();
    return true;
  }
  return frame.done(ensureSelectedState(frame.log) && copyMessages(allOf(ids), std::string(mailbox.view()),
                                                                   "imapCopyMultipleResponse", frame) == Reply::Done);
}

bool ClsImap::CopySequence(int32_t startSeqNum, int32_t count, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "CopySequence", events);
  if (!frame.begun()) return frame.done(false);
  if (count <= 0) {
    frame.log.LogInfo("Count is <= 0.");
    frame.quiet();
    return true;
  }
  std::string range = std::to_string(startSeqNum);
  if (count > 1) range += ":" + std::to_string(int64_t(startSeqNum) + count - 1);
  return frame.done(ensureSelectedState(frame.log) && copyMessages({range, false}, std::string(mailbox.view()),
                                                                   "imapCopySequenceResponse", frame) == Reply::Done);
}

bool ClsImap::MoveMessages(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "MoveMessages", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done(false);
  const ImapIds ids = messages->getIds();
  if (ids.list.empty()) {
    frame.log.LogInfo("The message set is empty.");
    frame.quiet();
    return true;
  }
  ImapResultSet answer;
  const bool answered =
      m_engine.moveMessages(allOf(ids), encodeMailboxName(mailbox.view()), answer, frame.sp, frame.log);
  return frame.done(judgeStrictly(answered, answer, frame.log));
}

// ---- uploads ----

bool ClsImap::appendMessage(const XString& mailbox, std::string_view mime, std::string_view date,
                            const _qxImap::AppendFlags& flags, ImapFrame& frame) {
  LogBase& log = frame.log;
  const LogContextExitor context(log, "appendMimeUtf8");
  log.LogDataX("mailbox", mailbox);
  log.LogDataSb("separatorChar", m_separatorChar);
  log.LogData("date", std::string(date).c_str());
  const std::string encoded = encodeMailboxName(mailbox.view());
  log.LogData("utf7EncodedMailboxName", encoded.c_str());
  frame.progress.progressReset(int64_t(mime.size()), log);
  ImapResultSet answer;
  const bool answered = m_engine.appendMime(encoded, mime, date, flags, answer, frame.sp, log);
  if (replyTo(answered, answer, "imapAppendResponse", log) != Reply::Done) return false;
  frame.progress.consumeRemaining(log);

  // "aaab OK [APPENDUID 38505 3955] ..."
  int index = 0;
  ImapCursor status(answer.nextTaggedLine(index)->view());
  status.word();
  status.word();
  if (!status.skip('[') || !sameNoCase(status.word(), "APPENDUID")) return true;
  uint32_t validity;
  m_appendUid = 0;
  if (status.number(validity) && status.number(m_appendUid)) m_uidValidity = validity;
  return true;
}

bool ClsImap::AppendMail(const XString& mailbox, ClsEmail* email, ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMail", events, Needs::Login);
  if (!frame.begun() || !checkObjectArg(email, frame.log)) return frame.done(false);
  const auto get = [&](const char* name) {
    StringBuffer value;
    email->getHeaderFieldNoLog(name, value);
    return std::string(value.view());
  };
  const _qxImap::AppendFlags flags{.seen = m_appendSeen,
                                   .flagged = get("qxx-imap-flagged") == "YES",
                                   .answered = get("qxx-imap-answered") == "YES",
                                   .draft = get("qxx-imap-draft") == "YES"};
  DataBuffer mime;
  {
    const CritSecExitor lock(email);
    if (!email->getMimeText(mime, MailForm::Mailbox, frame.log)) return frame.done(false);
  }
  return frame.done(appendMessage(mailbox, mime.view(), get("qxx-imap-internaldate"), flags, frame));
}

bool ClsImap::AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMime", events, Needs::Login);
  return frame.done(frame.begun() && appendMessage(mailbox, mime.view(), {}, {.seen = m_appendSeen}, frame));
}

bool ClsImap::AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date,
                                    ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMimeWithDateStr", events);
  return frame.done(frame.begun() && appendMessage(mailbox, mime.view(), date.view(), {.seen = m_appendSeen}, frame));
}

bool ClsImap::appendMimeTakingDate(const char* method, const XString& mailbox, std::string_view mime,
                                   const _qxImap::AppendFlags& flags, ProgressEvent* events) {
  ImapFrame frame(*this, method, events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  MimeHeader header;
  header.loadMimeHeaderText(mime, frame.log);
  return frame.done(appendMessage(mailbox, mime, header.valueOf("Date"), flags, frame));
}

bool ClsImap::AppendMimeWithFlags(const XString& mailbox, const XString& mime, bool seen, bool flagged, bool answered,
                                  bool draft, ProgressEvent* events) {
  return appendMimeTakingDate("AppendMimeWithFlags", mailbox, mime.view(),
                              {.seen = seen, .flagged = flagged, .answered = answered, .draft = draft}, events);
}

bool ClsImap::AppendMimeWithFlagsSb(const XString& mailbox, ClsStringBuilder* mime, bool seen, bool flagged,
                                    bool answered, bool draft, ProgressEvent* events) {
  if (!checkMagic(mime)) return false;
  XString text;
  mime->GetAsString(text);
  return appendMimeTakingDate("AppendMimeWithFlagsSb", mailbox, text.view(),
                              {.seen = seen, .flagged = flagged, .answered = answered, .draft = draft}, events);
}

}  // namespace tolvane
