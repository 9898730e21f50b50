// Changing messages on the server, and adding some: flags, copies, moves, uploads.
#include <algorithm>
#include <string>
#include <utility>

#include "core/call/set_for_now.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/cls_message_set.h"
#include "mail/imap/imap_email_fields.h"
#include "mail/imap/imap_frame.h"
#include "mail/imap/mailbox_name.h"
#include "mail/mime/mime_header.h"
#include "mail/mime/mime_text.h"

namespace tolvane {

using Needs = ImapFrame::Needs;

// Changes messages on the server and checks the outcome, because "OK" alone doesn't prove a
// change. For flags, hearOf first makes the session learn of new UIDs, then the engine sends the
// command, and judgeStrictly, isThere and keepsFlags test the result in that order. Copies and
// moves go through two transfer overloads, uploads through appendMessage, and both reach the
// server inside runWithSeparator. m_firstUnknownUid and m_hasUidPlus keep what was learned for
// later calls. judgeStrictly itself accepts only an OK without an untagged NO beside it.
bool ClsImap::judgeStrictly(bool answered, const ImapResultSet& answer, LogBase& log) {
  setLastResponseLines(answer);
  // Covers two cases with one value: false when no answer came, true when the answer is good. Only
  // an answer that refuses is logged below.
  if (!answered || (answer.isOK(true, log) && !answer.hasUntaggedNo())) return answered;
  logLastResponse("imapResponse", log);
  return false;
}

static ImapMessages allOf(const ImapIds& ids) { return ImapMessages(ClsMessageSet::compact(ids.list), ids.uids); }

// ---- what the session knows of ----

// A command for a message that came after the server has last told of new ones does nothing, and is answered by "OK".
void ClsImap::hearOf(const ImapIds& ids, SocketParams& sp, LogBase& log) {
  // With 120 as the first unknown UID, the ids 118 and 125 cause a NOOP, and 118 and 119 don't.
  // Zero means that no such bound is known, and sequence numbers can't be compared with it.
  const auto isUnknown = [this](uint32_t id) { return id >= m_firstUnknownUid; };
  if (!ids.uids || m_firstUnknownUid == 0 || std::none_of(ids.list.begin(), ids.list.end(), isUnknown)) return;
  ImapResultSet answer;
  // A server may tell of new messages in its answer to NOOP. The result is not looked at, as the
  // command that follows is judged on its own.
  m_engine.simpleCommand("NOOP", answer, sp, log);
}

void ClsImap::noteKnown(uint32_t uid) {
  // The bound only rises: UID 125 moves it from 120 to 126. The highest possible UID is left out,
  // because adding one would wrap to 0, which stands for no bound.
  if (m_firstUnknownUid != 0 && uid >= m_firstUnknownUid && uid != UINT32_MAX) m_firstUnknownUid = uid + 1;
}

// ---- flags ----

bool ClsImap::storeSingleFlag(uint32_t id, bool uid, const std::string& flag, bool on, ImapFrame& frame) {
  LogBase& log = frame.log;
  log.LogData("Flag", flag.c_str());
  log.LogDataBool("Value", on);
  log.LogDataBool("bUid", uid);
  log.LogDataUint32("UidOrSeqNum", id);
  // Comes before hearOf, so that a bad number causes no traffic.
  if (!isMessageNumber(id, uid, log)) return false;
  hearOf({.list = {id}, .uids = uid}, frame.sp, log);
  ImapResultSet answer;
  const bool answered = m_engine.storeFlag({id, uid}, on, flag.c_str(), answer, frame.sp, log);
  // The order matters: isThere may send another fetch, which is of use only after the server has
  // accepted the change.
  return judgeStrictly(answered, answer, log) && isThere(id, uid, answer, frame) && keepsFlags(flag, on, log);
}

// Servers answer "OK" to a change of a message that is gone. Where its flags were what they should be, they tell nothing
// either.
bool ClsImap::isThere(uint32_t id, bool uid, const ImapResultSet& stored, ImapFrame& frame) {
  ImapFlags flags;
  // A message given by sequence number is not checked. For a UID, flags in the answer to the
  // change are proof enough, and only without them is a fetch sent.
  return !uid || stored.getFlags(id, uid, flags) || fetchFlags(id, uid, flags, frame.sp, frame.log);
}

// Some servers answer "OK" to a change that they forget with the session, or at once.
bool ClsImap::keepsFlags(std::string_view flags, bool on, LogBase& log) const {
  if (m_selectedReadOnly) return refuse("The mailbox was opened for reading only, and keeps no flags.", log);
  // When the server has not told which flags it keeps, there is nothing to compare with, and the
  // change passes.
  if (!m_tellsKeptFlags) return true;
  for (ImapCursor words(flags); !words.atEnd();) {
    std::string name(words.word());
    // An empty word means that the cursor doesn't get any further, and the loop would not end.
    if (name.empty()) break;
    // Without its backslash, "Seen" still counts as a system flag if the server lists "\Seen". The
    // backslashes are erased first, so that both spellings are looked up in the same way.
    const bool isSystemFlag = std::erase(name, '\\') > 0 || m_keptFlags.hasFlag(("\\" + name).c_str());
    const bool isKept = isSystemFlag ? m_keptFlags.hasFlag(("\\" + name).c_str())
                                     : !on || m_keptFlags.hasFlag(name.c_str()) || m_keptFlags.hasFlag("\\*");
    if (!isKept) return refuse("The server does not keep this flag in this mailbox.", "flag", StringBuffer(name), log);
  }
  return true;
}

// UIDs are unsigned 32-bit numbers. One above 2147483647 arrives as a negative msgId, and the cast
// restores it.
bool ClsImap::SetFlag(int32_t msgId, bool bUid, const XString& flag, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "SetFlag", events, Needs::Mailbox);
  return frame.done(frame.begun() &&
                    storeSingleFlag(uint32_t(msgId), bUid, cleanFlagName(flag.view()), value != 0, frame));
}

bool ClsImap::SetFlags(ClsMessageSet* messages, const XString& flag, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "SetFlags", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done(false);
  const ImapIds ids = messages->getIds();
  // Nothing to change counts as success. It must return before a command is built, since IMAP has
  // no way to write an empty set.
  if (ids.list.empty()) {
    frame.log.LogInfo("The message set is empty.");
    return frame.done(true);
  }
  hearOf(ids, frame.sp, frame.log);
  ImapResultSet answer;
  const bool answered = m_engine.storeFlag(allOf(ids), value != 0, flag.getUtf8(), answer, frame.sp, frame.log);
  return frame.done(judgeStrictly(answered, answer, frame.log) && keepsFlags(flag.view(), value != 0, frame.log));
}

// Unlike SetFlag, takes several flags at once and hands them to the engine as they came, without
// cleanFlagName. keepsFlags then checks them word by word, and one that is not kept makes the call
// fail.
bool ClsImap::StoreFlags(int32_t msgId, bool bUid, const XString& flags, int32_t value, ProgressEvent* events) {
  ImapFrame frame(*this, "StoreFlags", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  frame.log.LogDataX("FlagNames", flags);
  frame.log.LogDataLong("Value", value);
  if (!isMessageNumber(uint32_t(msgId), bUid, frame.log)) return frame.done(false);
  hearOf({.list = {uint32_t(msgId)}, .uids = bUid}, frame.sp, frame.log);
  ImapResultSet answer;
  const bool answered =
      m_engine.storeFlags({uint32_t(msgId), bUid}, value != 0, flags.view(), answer, frame.sp, frame.log);
  return frame.done(judgeStrictly(answered, answer, frame.log) && isThere(uint32_t(msgId), bUid, answer, frame) &&
                    keepsFlags(flags.view(), value != 0, frame.log));
}

// As a flag stands in the list of an e-mail: "\Seen" for "seen".
static std::string listedFlag(std::string_view flag) {
  std::string name(trimmedView(flag));
  // With such a beginning the name already looks as it does in the list.
  if (flag.starts_with('\\') || flag.starts_with('$')) return name;
  for (const char* known : {"Seen", "Answered", "Draft", "Flagged", "Deleted"}) {
    if (!sameNoCase(name, known)) continue;
    // Takes only the first letter from the known name; the others stay as the caller wrote them.
    name[0] = known[0];
    return "\\" + name;
  }
  return name;
}

// Changes the server first and the header fields of the e-mail after that, so a change that the
// server refuses leaves the e-mail as it was.
bool ClsImap::SetMailFlag(ClsEmail* email, const XString& flag, int32_t value, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "SetMailFlag", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  ImapPlace place;
  if (!findSelected(*email, place, frame.log)) return frame.done(refuse("Failed to get UID for email", frame.log));
  // Two forms are needed: name goes into the command and the name of the header field, listed into
  // the list of flags.
  const std::string name = cleanFlagName(flag.view()), listed = listedFlag(flag.view());
  {
    const LogContextExitor context(frame.log, "setFlag");
    if (!storeSingleFlag(place.id, place.uid, name, value != 0, frame)) return frame.done(false);
  }
  // Taken only after the server has answered, so that nobody waits for the network to use the
  // e-mail. It must cover both the reading and the writing of the list, or a change made in
  // between would be lost.
  const CritSecExitor lock(email);
  ClientFields fields;
  StringBuffer own(("qxx-imap-" + name).c_str());
  own.toLowerCase();
  // Only these five have a field of their own, such as "qxx-imap-seen" with YES or NO. A keyword
  // shows up in the list alone.
  for (const char* known : {"seen", "answered", "draft", "flagged", "deleted"}) {
    if (!sameNoCase(name, known)) continue;
    frame.log.LogDataSb("addingMimeHeader", own);
    fields.add(own.view(), value != 0 ? "YES" : "NO");
  }
  StringBuffer before, after;
  email->getHeaderFieldNoLog("qxx-imap-flags", before);
  ImapFlags flags;
  flags.setFlags(trimmedView(before.view()));
  // If the list has "\Seen" and "flagged" is set, it names both afterwards, and "qxx-imap-flagged"
  // becomes YES.
  value != 0 ? flags.addFlag(listed.c_str()) : flags.removeFlag(listed.c_str());
  flags.toString(after);
  after.trimWhitespace();
  // The last flag to go takes the field with it, instead of leaving an empty one.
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
  // Any failure returns before the fields are touched, so the e-mail keeps the flags it had.
  if (!frame.begun() || !findSelected(*email, place, frame.log) ||
      !fetchFlags(place.id, place.uid, flags, frame.sp, frame.log)) {
    return false;
  }
  ClientFields fields;
  addFlagFields(flags, fields);
  setClientFields(*email, fields);
  return true;
}

// ---- copies and moves ----

ClsImap::Reply ClsImap::transfer(Transfer how, const ImapMessages& messages, const std::string& mailbox,
                                 ImapResultSet& answer, ImapFrame& frame) {
  frame.log.LogData("mailbox", mailbox.c_str());
  // Only this form goes to the server. The log has both, to compare them.
  const std::string encoded = encodeMailboxName(mailbox);
  frame.log.LogData("utf7EncodedMailboxName", encoded.c_str());
  if (how == Transfer::Copy)
    return replyTo(m_engine.copyMessages(messages, encoded, answer, frame.sp, frame.log), answer, "imapCopyResponse",
                   frame.log);
  const bool answered = m_engine.moveMessages(messages, encoded, answer, frame.sp, frame.log);
  // A move is judged more strictly than a copy: an untagged NO makes it Refused, even with an OK
  // at the end. None is left for a command without an answer.
  return judgeStrictly(answered, answer, frame.log) ? Reply::Done : answered ? Reply::Refused : Reply::None;
}

// Done when all of them were copied: "OK" says only that the server has understood.
ClsImap::Reply ClsImap::transfer(Transfer how, ImapIds ids, const std::string& mailbox, ImapFrame& frame) {
  LogBase& log = frame.log;
  // ids is a copy of its own. dropCopied shrinks it below, while the caller's list stays whole for
  // another run.
  hearOf(ids, frame.sp, log);
  // Two rounds at most: the second one is for messages that the session had not heard of in the
  // first.
  for (bool isFirst = true;; isFirst = false) {
    ImapResultSet answer;
    const Reply reply = transfer(how, allOf(ids), mailbox, answer, frame);
    // UIDs in the answer can't be matched with sequence numbers, so for those the reply has to do.
    if (reply != Reply::Done || !ids.uids) return reply;
    // Leaves in the list what the server has not reported as copied. Of 5, 7 and 9, with 5 and 7
    // reported, only 9 stays and is sent again.
    const bool told = answer.dropCopied(ids.list);
    m_hasUidPlus = m_hasUidPlus || told;
    // Silence counts against the server only if it has reported UIDs before, now or in an earlier
    // call. Otherwise its OK is believed.
    if (ids.list.empty() || !m_hasUidPlus) return reply;
    // A move also shows in the messages that vanish: three asked for and at least three expunged
    // is taken as done.
    if (!told && how == Transfer::Move && answer.countExpunged() >= ids.list.size()) return reply;
    ImapResultSet news;
    // Gives the server a chance to tell of new messages before the next round.
    m_engine.simpleCommand("NOOP", news, frame.sp, log);
    // Some keep the UIDs in the other mailbox to themselves.
    if (!told && how == Transfer::Copy && hasAny(ids, frame)) return reply;
    if (isFirst) continue;
    // What is listed here was missing in both rounds. The others have been copied or moved all the
    // same.
    log.LogData("missing", ClsMessageSet::compact(ids.list).c_str());
    refuse("The server has no such messages, and so has not copied them.", log);
    return Reply::None;
  }
}

bool ClsImap::hasAny(const ImapIds& ids, ImapFrame& frame) {
  const std::vector<Piece> pieces = inPieces(ids);
  // Stops at the first piece in which a message is found, so the later ones are not fetched.
  return std::any_of(pieces.begin(), pieces.end(), [&](const Piece& piece) {
    ImapResultSet answer;
    ExtIntArray uids;
    // Whether the fetch worked is not asked: without UIDs in the answer the piece counts as having
    // none.
    m_engine.fetchMultipleSummaries(piece.messages, "(UID)", answer, frame.sp, frame.log);
    answer.getUids(uids);
    return uids.getSize() > 0;
  });
}

bool ClsImap::transferTo(Transfer how, const ImapIds& ids, const XString& mailbox, ImapFrame& frame) {
  // The name to use is names[0], as runWithSeparator hands it over, and not the mailbox that the
  // caller gave.
  const auto run = [&](const MailboxNames& names) { return transfer(how, ids, names[0], frame); };
  return runWithSeparator({std::string(mailbox.view())}, run, frame.sp, frame.log);
}

// Sends a single message as a list of one, so a UID gets the same second round as a whole set.
bool ClsImap::Copy(int32_t msgId, bool bUid, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "Copy", events, Needs::Mailbox);
  if (!frame.begun() || !isMessageNumber(uint32_t(msgId), bUid, frame.log)) return frame.done(false);
  return frame.done(transferTo(Transfer::Copy, {.list = {uint32_t(msgId)}, .uids = bUid}, mailbox, frame));
}

bool ClsImap::transferAll(const char* method, Transfer how, ClsMessageSet* messages, const XString& mailbox,
                          ProgressEvent* events) {
  ImapFrame frame(*this, method, events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done(false);
  const ImapIds ids = messages->getIds();
  // Comes before the test for a selected mailbox, so an empty set succeeds even when none is
  // selected.
  if (ids.list.empty()) {
    frame.log.LogInfo("The message set is empty.");
    frame.quiet();
    return true;
  }
  return frame.done((how == Transfer::Move || ensureSelectedState(frame.log)) && transferTo(how, ids, mailbox, frame));
}

bool ClsImap::CopyMultiple(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events) {
  return transferAll("CopyMultiple", Transfer::Copy, messages, mailbox, events);
}
bool ClsImap::MoveMessages(ClsMessageSet* messages, const XString& mailbox, ProgressEvent* events) {
  return transferAll("MoveMessages", Transfer::Move, messages, mailbox, events);
}

bool ClsImap::CopySequence(int32_t startSeqNum, int32_t count, const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "CopySequence", events);
  if (!frame.begun()) return frame.done(false);
  // Asking for no messages is a success without a command, not an error.
  if (count <= 0) {
    frame.log.LogInfo("Count is <= 0.");
    frame.quiet();
    return true;
  }
  count = countToLast(startSeqNum, count);
  std::string range = std::to_string(startSeqNum);
  // Both ends belong to the range: 3 messages from 5 on are "5:7", and a single one is just "5".
  // The sum is taken in 64 bits, as it can exceed an int32_t.
  if (count > 1) range += ":" + std::to_string(int64_t(startSeqNum) + count - 1);
  const auto run = [&](const MailboxNames& names) {
    ImapResultSet answer;
    // These are sequence numbers, so this calls the plain overload, without the second round for
    // missing UIDs.
    return transfer(Transfer::Copy, {range, false}, names[0], answer, frame);
  };
  return frame.done(ensureSelectedState(frame.log) &&
                    runWithSeparator({std::string(mailbox.view())}, run, frame.sp, frame.log));
}

// ---- uploads ----

bool ClsImap::appendText(const XString& mailbox, std::string_view text, std::string_view date,
                         const _qxImap::AppendFlags& flags, ImapFrame& frame) {
  DataBuffer mime;
  // A text of nothing but line ends gives npos. min turns that into the size, because
  // remove_prefix must not go past the end.
  text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));  // an empty line would end the header
  return textToMime(text, mime) && appendMessage(mailbox, mime.view(), date, flags, frame);
}

bool ClsImap::appendMessage(const XString& mailbox, std::string_view mime, std::string_view date,
                            const _qxImap::AppendFlags& flags, ImapFrame& frame) {
  LogBase& log = frame.log;
  const LogContextExitor context(log, "appendMimeUtf8");
  log.LogDataX("mailbox", mailbox);
  log.LogDataSb("separatorChar", m_separatorChar);
  log.LogData("date", std::string(date).c_str());
  frame.progress.progressReset(int64_t(mime.size()), log);
  // Cleared first, so that after a failure, or from a server that reports no UID, the one of an
  // earlier upload doesn't remain.
  m_appendUid = 0;
  ImapResultSet answer;
  const auto run = [&](const MailboxNames& names) {
    const std::string encoded = encodeMailboxName(names[0]);
    log.LogData("utf7EncodedMailboxName", encoded.c_str());
    // run may be called more than once, and the status below must come from its last answer.
    answer.getArray().deleteAll();
    const bool answered = m_engine.appendMime(encoded, mime, date, flags, answer, frame.sp, log);
    const Reply reply = replyTo(answered, answer, "imapAppendResponse", log);
    return answer.isNo() ? Reply::Refused : reply;  // it may have refused before it got the message
  };
  if (!runWithSeparator({std::string(mailbox.view())}, run, frame.sp, log)) return false;
  frame.progress.consumeRemaining(log);

  // "aaab OK [APPENDUID 38505 3955] ..."
  int index = 0;
  // Has to stay behind the return for a failed run, because the tagged line is dereferenced at
  // once.
  ImapCursor status(answer.nextTaggedLine(index)->view());
  // Passes over the tag and then the "OK".
  status.word();
  status.word();
  uint32_t validity;
  // The validity is read only to get to the number behind it. In the example above it is 38505,
  // and m_appendUid becomes 3955.
  if (status.skip('[') && sameNoCase(status.word(), "APPENDUID") && status.number(validity)) status.number(m_appendUid);
  return true;
}

// The whole message to a header, or to an e-mail without its attachments.
bool ClsImap::fetchRest(ClsEmail& email, DataBuffer& mime, ImapFrame& frame) {
  ImapPlace place;
  if (!findSelected(email, place, frame.log)) return false;
  // Both settings hold until the end of this method. The first brings the attachments along, and
  // the second keeps the fetch from marking the message as seen.
  const SetForNow whole(m_engine.m_autoDownloadAttachments, true), unseen(m_engine.m_peekMode, true);
  ImapFetched message;
  return fetchSingleComplete(place.id, place.uid, nullptr, message, frame.sp, frame.log) && mime.takeData(message.mime);
}

bool ClsImap::AppendMail(const XString& mailbox, ClsEmail* email, ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMail", events, Needs::Login);
  if (!frame.begun() || !checkObjectArg(email, frame.log)) return frame.done(false);
  const auto get = [&](const char* name) {
    StringBuffer value;
    email->getHeaderFieldNoLog(name, value);
    return std::string(value.view());
  };
  // The defaults differ: seen follows m_appendSeen unless the e-mail says NO, while the other
  // three need a YES. An e-mail without these fields is thus at most marked as seen.
  const _qxImap::AppendFlags flags{.seen = m_appendSeen && get("qxx-imap-seen") != "NO",
                                   .flagged = get("qxx-imap-flagged") == "YES",
                                   .answered = get("qxx-imap-answered") == "YES",
                                   .draft = get("qxx-imap-draft") == "YES"};
  DataBuffer mime;
  if (email->isPart()) {
    {
      // Held for this test only, and released before fetchRest goes to the network.
      const CritSecExitor lock(email);
      // The rest would come from the server as a whole message, and the changes made here would be
      // missing from the upload.
      if (email->getEmail2()->isModified())
        return frame.done(
            refuse("Only a part of this e-mail is here, and was changed. Change the whole one.", frame.log));
    }
    if (!fetchRest(*email, mime, frame)) return frame.done(refuse("Only a part of this e-mail is here.", frame.log));
  } else {
    // A complete e-mail is written from memory, under the lock, so that no other thread changes it
    // halfway.
    const CritSecExitor lock(email);
    if (!email->getMimeText(mime, MailForm::Mailbox, frame.log)) return frame.done(false);
  }
  return frame.done(appendMessage(mailbox, mime.view(), get("qxx-imap-internaldate"), flags, frame));
}

// Passes no date, and doesn't look for one in the message as appendMimeTakingDate does.
bool ClsImap::AppendMime(const XString& mailbox, const XString& mime, ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMime", events, Needs::Login);
  return frame.done(frame.begun() && appendText(mailbox, mime.view(), {}, {.seen = m_appendSeen}, frame));
}

bool ClsImap::AppendMimeWithDateStr(const XString& mailbox, const XString& mime, const XString& date,
                                    ProgressEvent* events) {
  ImapFrame frame(*this, "AppendMimeWithDateStr", events);
  // Refuses a date that can't be converted before the frame begins, so nothing is uploaded with a
  // wrong one. A blank date passes, as if none were given.
  if (!trimmedView(date.view()).empty() && _qxImap::toInternalDate(date.view(), frame.log).empty())
    return frame.done(refuse("The date can't be read.", frame.log));
  return frame.done(frame.begun() && appendText(mailbox, mime.view(), date.view(), {.seen = m_appendSeen}, frame));
}

bool ClsImap::appendMimeTakingDate(const char* method, const XString& mailbox, std::string_view mime,
                                   const _qxImap::AppendFlags& flags, ProgressEvent* events) {
  ImapFrame frame(*this, method, events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  MimeHeader header;
  // The header is parsed for its Date field only. The upload is made from the text as it came.
  header.loadMimeHeaderText(mime, frame.log);
  return frame.done(appendText(mailbox, mime, header.valueOf("Date"), flags, frame));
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
  // A mark at the start would become part of the name of the first header field. The result is a
  // view into text, which therefore has to live until the call returns.
  return appendMimeTakingDate("AppendMimeWithFlagsSb", mailbox, withoutUtf8Mark(text.view()),
                              {.seen = seen, .flagged = flagged, .answered = answered, .draft = draft}, events);
}

}  // namespace tolvane
