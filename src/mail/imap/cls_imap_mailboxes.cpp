// Listing, opening and managing mailboxes, quotas, and the look for new mail.
#include <algorithm>
#include <iterator>
#include <utility>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/cls_mailboxes.h"
#include "mail/imap/cls_message_set.h"
#include "mail/imap/imap_frame.h"
#include "mail/imap/mailbox_name.h"

namespace tolvane {

using Needs = ImapFrame::Needs;

// ---- commands, and what is tried after a refusal ----

ClsImap::Reply ClsImap::replyTo(bool answered, const ImapResultSet& answer, const char* tag, LogBase& log) {
  // The lines are stored before anything is judged, so that a refusal, or what had come in before
  // the connection failed, can still be read in the last response.
  setLastResponseLines(answer);
  if (!answered) return Reply::None;
  return judge(answered, answer, tag, log) ? Reply::Done : Reply::Refused;
}

// No answer and a refusal both come out as false here. A caller that must tell them apart uses
// replyTo, and one that wants the reason looks into m_lastResponse, as Expunge does.
bool ClsImap::runCommand(const std::string& command, const char* tag, SocketParams& sp, LogBase& log) {
  ImapResultSet answer;
  const bool answered = m_engine.simpleCommand(command.c_str(), answer, sp, log);
  return replyTo(answered, answer, tag, log) == Reply::Done;
}

// A script may write "Work/2019" where the server separates by dots. Only what does not exist can be meant so: who was
// refused for another reason must not get at a mailbox with a similar name.
bool ClsImap::runWithSeparator(MailboxNames names, const std::function<Reply(const MailboxNames&)>& run,
                               SocketParams& sp, LogBase& log) {
  // The names are first tried just as the script wrote them. Reply::None ends the matter below
  // like a success does, since a lost connection says nothing about the name.
  const Reply reply = run(names);
  const auto hasSeparator = [](const std::string& name) { return name.find_first_of("./") != name.npos; };
  if (reply != Reply::Refused || std::none_of(names.begin(), names.end(), hasSeparator)) return reply == Reply::Done;
  // With '.' as the server's separator the wrong one is '/', with '/' it is '.'. A result of 0, or
  // any other character, gets no further than the next test.
  const char separator = findSeparator(sp, log), wrong = separator == '/' ? '.' : '/';
  const auto isWrong = [wrong](const std::string& name) { return name.find(wrong) != name.npos; };
  // The tests go from cheap to dear: existsMailbox sends another command, so it comes last. It
  // looks up names[0] alone, which for a renaming is the old name.
  if ((separator != '/' && separator != '.') || std::none_of(names.begin(), names.end(), isWrong) ||
      existsMailbox(names[0], sp, log)) {
    return false;
  }
  // All names are changed, and each wrong character in them: renaming "Work/2019" to "Old/2019" is
  // tried again as "Work.2019" to "Old.2019".
  for (std::string& name : names) std::replace(name.begin(), name.end(), wrong, separator);
  log.LogInfo(("Retry using " + std::string(1, separator) + " as the separator in the mailbox path...").c_str());
  // This second call of run gets the changed names. Callers that need the path the server accepted
  // therefore note the names inside run, where the last call wins.
  return run(names) == Reply::Done;
}

// 0 when the server doesn't tell.
char ClsImap::findSeparator(SocketParams& sp, LogBase& log) {
  const StringBuffer response(m_lastResponse.view());
  ImapResultSet answer;
  // By the IMAP standard, an empty pattern lists no mailboxes but asks for the hierarchy
  // delimiter. An answer such as * LIST (\Noselect) "/" "" makes this method return '/'.
  const bool answered = m_engine.simpleCommand("LIST \"\" \"\"", answer, sp, log);
  setLastResponse(response.view());  // of the command that was refused
  ImapCursor line;
  StringBuffer delimiter;
  std::string_view flags;
  int index = 0;
  if (!answered || !answer.nextAnswer(index, "LIST", line)) return 0;
  // The flags are of no interest here, but the cursor has to get past them to reach the delimiter.
  if (line.peek() == '(' && !line.captureList(flags)) return 0;
  if (!line.captureToken(delimiter) || delimiter.getSize() != 1) return 0;
  m_separatorChar.setStringSb(delimiter);
  return delimiter.getString()[0];
}

// ---- listing ----

void ClsImap::processListResults(const ImapResultSet& answer, ClsMailboxes& mailboxes, LogBase& log) {
  const LogContextExitor context(log, "processListResults");
  // An answer to LSUB comes in LSUB lines, one to LIST in LIST lines. Looking for both lets one
  // method serve ListMailboxes and ListSubscribed.
  for (const char* name : {"LIST", "LSUB"}) {
    ImapCursor line;
    // nextAnswer itself moves i on, so the loop has no increment, and a continue goes to the next
    // answer. A line that can't be parsed thus costs just its own mailbox.
    for (int i = 0; answer.nextAnswer(i, name, line);) {
      auto mailbox = std::make_unique<ImapMailbox>();
      std::string_view flags;
      if (line.peek() == '(' && !line.captureList(flags)) continue;
      constexpr int kMostFlags = 1000;
      // Once kMostFlags names are held the rest of the list is ignored, which bounds what one
      // answer can make us store. The cursor for the line itself is already past the flags, so the
      // delimiter and path are still read correctly.
      for (ImapCursor words(flags); !words.atEnd() && mailbox->flags.names().getSize() < kMostFlags;) {
        const std::string_view flag = words.word();
        // A cursor that yields nothing may not have moved on either, and the loop would then never
        // end.
        if (flag.empty()) break;
        mailbox->flags.addFlag(std::string(flag).c_str());
      }
      StringBuffer delimiter, path;
      if (!line.captureToken(delimiter) || !line.captureToken(path)) continue;
      // Listing has a side effect: the separator of the last line that gives one stays in
      // m_separatorChar. existsMailbox puts the former value back for this reason.
      if (delimiter.getSize() == 1) m_separatorChar.setStringSb(delimiter);
      // One trailing slash is cut, so that "Work/" is listed as "Work".
      if (path.endsWith("/")) path.shorten(1);
      mailbox->name = decodeMailboxName(path.view());
      if (log.m_verboseLogging) log.LogData("mailboxName", mailbox->name.c_str());
      mailboxes.appendMailbox(std::move(mailbox));
    }
  }
}

ClsMailboxes* ClsImap::listMailboxes(bool lsub, const XString& reference, const XString& pattern, SocketParams& sp,
                                     LogBase& log) {
  const LogContextExitor context(log, "listMailboxes");
  log.LogDataBool("bSubscribedOnly", lsub);
  log.LogDataX("reference", reference);
  log.LogDataX("mailbox", pattern);
  // Names travel in modified UTF-7 and are kept decoded on our side; processListResults turns them
  // back.
  const std::string encoded = encodeMailboxName(pattern.view());
  log.LogData("utf7EncodedMailboxPath", encoded.c_str());
  ImapResultSet answer;
  const bool answered = m_engine.listOrLsub(lsub, encodeMailboxReference(reference.view()), encoded, answer, sp, log);
  // Null means that the command failed. A listing without matches gives an object with no
  // mailboxes in it.
  if (replyTo(answered, answer, "imapListResponse", log) != Reply::Done) return nullptr;
  auto mailboxes = Ref<ClsMailboxes>::adopt(ClsMailboxes::createNew());
  if (mailboxes) processListResults(answer, *mailboxes, log);
  // The caller gets the reference that adopt took over, and has to give it back.
  return mailboxes.release();
}

ClsMailboxes* ClsImap::ListMailboxes(const XString& reference, const XString& pattern, ProgressEvent* events) {
  ImapFrame frame(*this, "ListMailboxes", events);
  return frame.done(frame.begun() ? listMailboxes(false, reference, pattern, frame.sp, frame.log) : nullptr);
}

ClsMailboxes* ClsImap::ListSubscribed(const XString& reference, const XString& pattern, ProgressEvent* events) {
  ImapFrame frame(*this, "ListSubscribed", events);
  return frame.done(frame.begun() ? listMailboxes(true, reference, pattern, frame.sp, frame.log) : nullptr);
}

// ---- opening and closing ----

void ClsImap::takeSelectionCodes(const ImapResultSet& answer, LogBase& log) {
  // Both are cleared first, since a server may leave either out, and the value of the mailbox
  // opened before must not pass for this one's. From here on 0 means "not told".
  m_uidNext = m_uidValidity = 0;
  // The table holds references to the members, so that reading a number through it sets the member
  // directly.
  const struct {
    const char *name, *tag;
    uint32_t& value;
  } kCodes[] = {{"UIDNEXT", "UidNext", m_uidNext}, {"UIDVALIDITY", "UidValidity", m_uidValidity}};
  ImapCursor text;
  // For * OK [UIDNEXT 4392] the cursor skips the bracket, word() gives UIDNEXT, and number() puts
  // 4392 into m_uidNext. OK lines without a bracket carry no code and are passed over.
  for (int i = 0; answer.nextAnswer(i, "OK", text);) {
    if (!text.skip('[')) continue;
    const std::string_view name = text.word();
    for (const auto& code : kCodes) {
      if (sameNoCase(name, code.name) && text.number(code.value)) log.LogDataUint32(code.tag, code.value);
    }
  }
  // Which flags the server keeps.
  m_keptFlags.clear();
  // This tells an empty PERMANENTFLAGS list, with which the server says that it keeps none, from a
  // server that sends no such list.
  m_tellsKeptFlags = false;
  for (int i = 0; answer.nextAnswer(i, "OK", text);) {
    std::string_view flags;
    if (!text.skip('[') || !sameNoCase(text.word(), "PERMANENTFLAGS") || !text.captureList(flags)) continue;
    m_keptFlags.setFlags(flags);
    m_tellsKeptFlags = true;
  }
  m_firstUnknownUid = m_uidNext;
}

// Opens the mailbox and reads its codes, but leaves the names to noteSelected: the caller still
// has to know whether the path was the script's own or one with another separator.
ClsImap::Reply ClsImap::selectMailboxInner(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "selectMailboxInner");
  log.LogData("mailboxPath", std::string(mailbox).c_str());
  log.LogDataSb("separatorChar", m_separatorChar);
  const std::string encoded = encodeMailboxName(mailbox);
  log.LogData("utf7EncodedMailboxPath", encoded.c_str());
  ImapResultSet answer;
  bool received = false;
  const bool opened = m_engine.selectOrExamine(encoded, readOnly, answer, received, sp, log);
  // Cleared first, so that when nothing was received the last response doesn't show the text of an
  // earlier command.
  setLastResponse({});
  if (received) setLastResponseLines(answer);
  if (opened) {
    takeSelectionCodes(answer, log);
    return Reply::Done;
  }
  // The server has closed the old mailbox, unless it has not understood the command.
  if (answer.isNo()) forgetSelection();
  return received ? Reply::Refused : Reply::None;
}

// The name is what the script wrote, the path what the server accepted, for instance "Work/2019"
// and "Work.2019". Selecting again to look for new mail goes by the name; DeleteMailbox and
// RenameMailbox compare the path with the names they send.
void ClsImap::noteSelected(const std::string& name, const std::string& path, bool readOnly) {
  m_mailboxSelected = true;
  m_selectedReadOnly = readOnly;
  m_selectedMailbox.setString(name);
  m_selectedPath = path;
}

// Else the next method would act on the messages of another mailbox than the script means.
void ClsImap::noteRawSelection(std::string_view command, const ImapResultSet& answer, LogBase& log) {
  ImapCursor words(command);
  const std::string_view word = words.word();
  const bool examines = sameNoCase(word, "EXAMINE"), opens = examines || sameNoCase(word, "SELECT");
  const bool isDone = answer.isOK(false, log);
  const bool closes = sameNoCase(word, "CLOSE") || sameNoCase(word, "UNSELECT");
  // Opening with success or with NO ends the old selection, whereas a close counts only when it is
  // done. A command the server did not understand leaves everything as it was. After a success the
  // old selection is forgotten too, before the new one is noted.
  if (opens ? isDone || answer.isNo() : closes && isDone) forgetSelection();
  if (!opens || !isDone) return;
  // The command did not go through selectOrExamine, so the engine has to be told separately what
  // is open and in which mode.
  m_engine.noteOpened(examines);
  takeSelectionCodes(answer, log);
  // As in openMailbox, CheckForNewEmail counts from this moment on.
  m_firstNewUid = m_uidNext;
  StringBuffer name;
  // If the name can't be read, no mailbox counts as selected, because the old one was forgotten
  // above.
  if (!words.captureToken(name)) return;
  const std::string decoded = decodeMailboxName(name.view());
  // The server took this very path, without a change of separator, so name and path are the same.
  noteSelected(decoded, decoded, examines);
}

bool ClsImap::selectOrExamineMailbox(std::string_view mailbox, bool readOnly, SocketParams& sp, LogBase& log) {
  const std::string name(mailbox);  // it may be that of the selected one, which changes
  log.LogData("mailbox", name.c_str());
  std::string path;
  const auto run = [&](const MailboxNames& names) {
    // Noted on each try, so that after a success path holds the spelling that the server accepted.
    path = names[0];
    return selectMailboxInner(path, readOnly, sp, log);
  };
  if (runWithSeparator({name}, run, sp, log)) {
    noteSelected(name, path, readOnly);
    return true;
  }
  log.LogError("Failed to select/examine mailbox");
  log.LogData("mailbox", name.c_str());
  logLastResponse("imapSelectResponse", log);
  return false;
}

bool ClsImap::openMailbox(const char* method, const XString& mailbox, bool readOnly, ProgressEvent* events) {
  ImapFrame frame(*this, method, events, Needs::Login);
  if (!frame.begun() || !selectOrExamineMailbox(mailbox.view(), readOnly, frame.sp, frame.log))
    return frame.done(false);
  // Set here and not in selectOrExamineMailbox, because CheckForNewEmail calls that one as well
  // and needs the old value to tell which messages are new.
  m_firstNewUid = m_uidNext;
  return frame.done(true);
}

bool ClsImap::SelectMailbox(const XString& mailbox, ProgressEvent* events) {
  return openMailbox("SelectMailbox", mailbox, false, events);
}

bool ClsImap::ExamineMailbox(const XString& mailbox, ProgressEvent* events) {
  return openMailbox("ExamineMailbox", mailbox, true, events);
}

bool ClsImap::CloseMailbox(const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "CloseMailbox", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  frame.log.LogDataX("mailbox", mailbox);
  const bool closed = runCommand("CLOSE", "imapCloseResponse", frame.sp, frame.log);
  // The selection is dropped even if the command failed, so the script has to open a mailbox
  // before the next method that needs one.
  forgetSelection();
  return frame.done(closed);
}

bool ClsImap::Expunge(ProgressEvent* events) {
  ImapFrame frame(*this, "Expunge", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  if (runCommand("EXPUNGE", "imapExpungeResponse", frame.sp, frame.log)) return frame.done(true);
  // runCommand has stored the server's answer by now, so its wording can be searched for this
  // common case.
  if (m_lastResponse.containsSubstringNoCase("invalid state")) {
    frame.log.LogError(
        "The 'invalid state' error can happen if no mailbox is selected, or if the mailbox was selected for read-only "
        "by calling ExamineMailbox.");
  }
  return frame.done(false);
}

bool ClsImap::ExpungeAndClose(ProgressEvent* events) {
  ImapFrame frame(*this, "ExpungeAndClose", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done(false);
  // By the IMAP standard CLOSE also removes the messages marked \Deleted when the mailbox was
  // opened for writing, so one command does both.
  const bool closed = runCommand("CLOSE", "imapExpungeAndCloseResponse", frame.sp, frame.log);
  forgetSelection();
  return frame.done(closed);
}

// Opening the mailbox again tells which UID comes next, and removes nothing.
ClsMessageSet* ClsImap::CheckForNewEmail(ProgressEvent* events) {
  ImapFrame frame(*this, "CheckForNewEmail", events, Needs::Mailbox);
  frame.quiet();
  if (!frame.begun()) return nullptr;
  LogBase& log = frame.log;
  // Kept before the mailbox is opened again, since takeSelectionCodes overwrites the member.
  const uint32_t validity = m_uidValidity;
  log.LogDataUint32("firstNewUid", m_firstNewUid);
  log.LogInfo("Re-selecting the mailbox to get an updated UIDNEXT...");
  {
    const LogContextExitor context(log, "selectOrExamineMailbox");
    if (!selectOrExamineMailbox(m_selectedMailbox.view(), m_selectedReadOnly, frame.sp, log)) return nullptr;
  }
  log.LogDataUint32("newUidNext", m_uidNext);
  // A 0 on either side means that the server did not tell, which is no sign of a change.
  if (validity != 0 && m_uidValidity != 0 && m_uidValidity != validity) {
    log.LogInfo("UIDVALIDITY has changed: earlier UIDs mean nothing any more, and all messages are new.");
    // 1 is the lowest possible UID, so the search below becomes "UID 1:*" and finds all messages.
    m_firstNewUid = 1;
  } else if (m_firstNewUid != 0 && m_uidNext == m_firstNewUid) {
    // An unchanged UIDNEXT means that nothing has arrived, and the search is saved. The script
    // gets an empty set, since null stands for a failure.
    log.LogInfo("No new messages.");
    return ClsMessageSet::createNew();
  }
  const LogContextExitor context(log, "search2");
  // Without a known UID to start from, the server's own notion of recent messages has to do. If
  // that finds any, the next call can go by UID.
  const std::string criteria = m_firstNewUid == 0 ? "RECENT" : "UID " + std::to_string(m_firstNewUid) + ":*";
  Ref<ClsMessageSet> found = searchToMessageSet(criteria, true, frame.sp, log);
  if (!found) return nullptr;  // the next call asks for them again
  ImapIds ids = found->getIds();
  // With 50 as the first new UID and 49 as the last message, "UID 50:*" still matches 49, because
  // a range may run backwards. Without this step an old message would be reported as new on each
  // call.
  std::erase_if(ids.list, [this](uint32_t id) { return id < m_firstNewUid; });  // "*" always names the last message
  found->setIds(ids);
  // After finding 50 and 53 the next look starts at 54. If nothing was found the value stays.
  for (const uint32_t id : ids.list) m_firstNewUid = std::max(m_firstNewUid, id + 1);
  return found.release();
}

// ---- managing ----

bool ClsImap::runOnMailbox(const char* method, const XString& mailbox, ProgressEvent* events,
                           bool (_qxImap::*command)(std::string_view, ImapResultSet&, SocketParams&, LogBase&),
                           const char* error, const char* tag) {
  // The shared course of the methods that send one command for one mailbox; the member pointer
  // says which command.
  ImapFrame frame(*this, method, events, Needs::Login);
  frame.log.LogDataX("mailbox", mailbox);
  if (!frame.begun()) return frame.done(false);
  const auto run = [&](const MailboxNames& names) {
    // Encoded anew on each try, as the second one may come with another separator.
    const std::string encoded = encodeMailboxName(names[0]);
    frame.log.LogData("utf7EncodedMailboxName", encoded.c_str());
    ImapResultSet answer;
    const bool answered = (m_engine.*command)(encoded, answer, frame.sp, frame.log);
    const Reply reply = replyTo(answered, answer, tag, frame.log);
    if (reply == Reply::Refused) frame.log.LogError(error);
    return reply;
  };
  const MailboxNames names{std::string(mailbox.view())};
  const bool isNew = command == &_qxImap::createMailbox;  // and must not get another name
  return frame.done(isNew ? run(names) == Reply::Done : runWithSeparator(names, run, frame.sp, frame.log));
}

bool ClsImap::CreateMailbox(const XString& mailbox, ProgressEvent* events) {
  return runOnMailbox("CreateMailbox", mailbox, events, &_qxImap::createMailbox, "Failed to create mailbox",
                      "imapCreateMailboxResponse");
}
bool ClsImap::Subscribe(const XString& mailbox, ProgressEvent* events) {
  return runOnMailbox("Subscribe", mailbox, events, &_qxImap::subscribeMailbox, "Failed to subscribe to mailbox",
                      "imapSubscribeResponse");
}
bool ClsImap::Unsubscribe(const XString& mailbox, ProgressEvent* events) {
  return runOnMailbox("Unsubscribe", mailbox, events, &_qxImap::unsubscribeMailbox, "Failed to unsubscribe to mailbox",
                      "imapUnsubscribeResponse");
}

// Also when the server doesn't tell: a mailbox with a similar name must not suffer for that.
bool ClsImap::existsMailbox(std::string_view name, SocketParams& sp, LogBase& log) {
  // This look happens in the middle of handling a refusal. The listing overwrites the last
  // response and the separator, so both are kept here and put back below.
  const StringBuffer response(m_lastResponse.view());
  XString pattern;
  pattern.setFromUtf8N(name.data(), name.size());
  const StringBuffer separator(m_separatorChar.view());
  const auto found = Ref<ClsMailboxes>::adopt(listMailboxes(false, XString(), pattern, sp, log));
  m_separatorChar.setStringSb(separator);
  setLastResponse(response.view());
  if (!found) return true;
  for (int32_t i = 0; i < found->get_Count(); ++i) {
    XString listed;
    // The name served as a pattern, in which * and % are wildcards: "a*" also lists "abc". Only an
    // exact match proves that the mailbox exists.
    if (found->GetName(i, listed) && listed.view() == name) return true;
  }
  return false;
}

bool ClsImap::DeleteMailbox(const XString& mailbox, ProgressEvent* events) {
  ImapFrame frame(*this, "DeleteMailbox", events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  LogBase& log = frame.log;
  // Copied now, because run may forget the selection before its name is needed to open it again.
  const std::string name(mailbox.view()), selected(m_selectedMailbox.view());
  bool hasLeft = false;
  const auto run = [&](const MailboxNames& names) {
    log.LogData("mailbox", names[0].c_str());
    log.LogDataSb("separatorChar", m_separatorChar);
    // Else some servers end the session.
    if (m_mailboxSelected && m_selectedPath == names[0] &&
        runCommand("UNSELECT", "imapUnselectResponse", frame.sp, log)) {
      // Reached only when UNSELECT has succeeded. A server that refuses it keeps the mailbox open,
      // and the deletion is tried all the same.
      forgetSelection();
      hasLeft = true;
    }
    const std::string encoded = encodeMailboxName(names[0]);
    log.LogData("encodedMailbox", encoded.c_str());
    ImapResultSet answer;
    const bool answered = m_engine.deleteMailbox(encoded, answer, frame.sp, log);
    const Reply reply = replyTo(answered, answer, "imapDeleteResponse", log);
    if (reply == Reply::Refused) log.LogError("Failed to delete mailbox...");
    return reply;
  };
  if (runWithSeparator({name}, run, frame.sp, log)) return frame.done(true);
  // The deletion has failed although the mailbox was left for it, so the script gets it back open.
  if (hasLeft) selectAgain(selected, frame.sp, log);
  return frame.done(false);
}

// After a command that has closed the mailbox, whose response stays the last one.
void ClsImap::selectAgain(std::string_view mailbox, SocketParams& sp, LogBase& log) {
  const StringBuffer response(m_lastResponse.view());
  const uint32_t validity = m_uidValidity;
  selectOrExamineMailbox(mailbox, m_selectedReadOnly, sp, log);
  // Under another UIDVALIDITY the old UIDs say nothing, so all messages count as new. Otherwise
  // m_firstNewUid stays, and mail that came in meanwhile is still found by CheckForNewEmail.
  if (validity != 0 && validity != m_uidValidity) m_firstNewUid = 1;
  setLastResponse(response.view());
}

// Where a renaming has taken the selected mailbox, as the renamed one or below it; empty when it has nothing to do with
// it. INBOX stays where it is, without its messages.
std::string ClsImap::selectedAfterRenaming(const MailboxNames& names, SocketParams& sp, LogBase& log) {
  const std::string &path = m_selectedPath, &from = names[0];
  if (!m_mailboxSelected) return {};
  // INBOX is the one name that IMAP compares without regard to case. Renaming it moves its
  // messages but not the mailboxes below it, so any other selection is unaffected.
  if (sameNoCase(from, "INBOX")) return sameNoCase(path, from) ? path : std::string();
  // The character after the prefix decides: when "Work" is renamed, "Work/2019" is below it but
  // "Workshop" is not. findSeparator asks the server, so it comes after the cheap tests.
  const bool isBelow =
      path.starts_with(from) && path.size() > from.size() && path[from.size()] == findSeparator(sp, log);
  // The rest of the path is kept: from "Work" to "Jobs", "Work/2019" becomes "Jobs/2019". For the
  // renamed mailbox itself the rest is empty, which leaves "Jobs".
  return path == from || isBelow ? names[1] + path.substr(from.size()) : std::string();
}

bool ClsImap::RenameMailbox(const XString& from, const XString& to, ProgressEvent* events) {
  ImapFrame frame(*this, "RenameMailbox", events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  LogBase& log = frame.log;
  MailboxNames renamed;
  const auto run = [&](const MailboxNames& names) {
    // Keeps the names of the last try, with the separators that the server accepted.
    // selectedAfterRenaming has to compare those with the path, not what the script wrote.
    renamed = names;
    log.LogData("fromMailbox", names[0].c_str());
    log.LogData("toMailbox", names[1].c_str());
    log.LogDataSb("separatorChar", m_separatorChar);
    const std::string old = encodeMailboxName(names[0]), now = encodeMailboxName(names[1]);
    log.LogData("utf7EncodedFromMbx", old.c_str());
    log.LogData("utf7EncodedToMbx", now.c_str());
    ImapResultSet answer;
    const bool answered = m_engine.renameMailbox(old, now, answer, frame.sp, log);
    const Reply reply = replyTo(answered, answer, "imapRenameResponse", log);
    if (reply == Reply::Refused) log.LogError("Failed to rename mailbox...");
    return reply;
  };
  if (!runWithSeparator({std::string(from.view()), std::string(to.view())}, run, frame.sp, log))
    return frame.done(false);
  // Else some servers end the session with the next command: the open mailbox is no more.
  const std::string selected = selectedAfterRenaming(renamed, frame.sp, log);
  // Whether this works does not change the result, as the renaming itself is already done.
  if (!selected.empty()) selectAgain(selected, frame.sp, log);
  return frame.done(true);
}

// ---- status and quotas ----

bool ClsImap::GetMailboxStatus(const XString& mailbox, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "GetMailboxStatus", events, Needs::Login);
  if (!frame.begun()) return frame.done(false);
  LogBase& log = frame.log;
  log.LogDataX("mailboxPath", mailbox);
  ImapResultSet answer;
  const auto run = [&](const MailboxNames& names) {
    const std::string encoded = encodeMailboxName(names[0]);
    log.LogData("utf7EncodedMailboxPath", encoded.c_str());
    // run may be called twice. Without this the lines of the refused first try would still be
    // there when the second one is judged and parsed.
    answer.getArray().deleteAll();
    bool received = false;
    m_engine.getMailboxStatus(encoded, answer, received, frame.sp, log);
    return replyTo(received, answer, "imapStatusResponse", log);
  };
  if (!runWithSeparator({std::string(mailbox.view())}, run, frame.sp, log)) return frame.done(false);

  // The attributes come in the order of kItems, whatever order the server chose: (UNSEEN 2
  // MESSAGES 17) gives <status messages="17" unseen="2" />. Without a STATUS line the result is an
  // element with no attributes.
  std::string xml = "<status";
  ImapCursor line;
  for (int i = 0; answer.nextAnswer(i, "STATUS", line);) {
    StringBuffer name;
    if (!line.captureToken(name) || !line.skip('(')) {
      // nextAnswer has already moved i past the line it delivered, hence i - 1.
      log.LogDataSb("responseLine", *answer.getArray().sbAt(i - 1));
      return frame.done(refuse("unexpected response.", log));
    }
    static constexpr const char* kItems[] = {"messages", "recent", "uidnext", "uidvalidity", "unseen"};
    std::string values[std::size(kItems)];
    for (std::string_view item; line.nextItem(item);) {
      const auto known =
          std::find_if(std::begin(kItems), std::end(kItems), [&](auto n) { return sameNoCase(n, item); });
      uint32_t value = 0;
      // The number is read before it matters whether the item is known, so that the cursor gets
      // past the value in any case. A value of another kind is skipped, and if that fails too,
      // what was read so far is used.
      if (!line.number(value)) {
        if (!line.skipValue()) break;
      } else if (known != std::end(kItems)) {
        values[known - std::begin(kItems)] = std::to_string(value);
      }
    }
    for (size_t n = 0; n < std::size(kItems); ++n) {
      // An empty string marks an item the server left out. A count of zero is the text "0" and
      // does appear.
      if (!values[n].empty()) xml.append(" ").append(kItems[n]).append("=\"").append(values[n]).append("\"");
    }
    break;
  }
  return frame.done(out.setFromUtf8((xml + " />").c_str()));
}

static void appendJsonText(const char* name, const StringBuffer& value, std::string& json) {
  // jsonEscape changes the buffer in place, so it works on a copy.
  StringBuffer escaped(value.view());
  escaped.jsonEscape();
  json.append("\"").append(name).append("\":\"").append(escaped.view()).append("\"");
}

static bool isNumber(std::string_view text) {
  // The numbers go into the JSON without quotes, so an empty or other text must not pass as one.
  return !text.empty() && std::all_of(text.begin(), text.end(), isAsciiDigit);
}

// Turns * QUOTA user (STORAGE 10 512) into
// {"QUOTA":{"root":"user","resource":"STORAGE","used":10,"max":512}}. Lines that are neither QUOTA
// nor QUOTAROOT add nothing, so an answer without them gives {}.
static std::string composeQuotaJson(const ImapResultSet& answer) {
  std::string json = "{";
  for (int i = 0; i < answer.getArray().getSize(); ++i) {
    ImapCursor line(answer.getArray().sbAt(i)->view());
    if (!line.skip('*')) continue;
    const std::string_view kind = line.word();
    const bool isRoot = sameNoCase(kind, "QUOTAROOT");
    StringBuffer first, second;
    // A line that ends after its first name has no root or limits to tell, and is left out before
    // a comma or brace is written for it.
    if ((!isRoot && !sameNoCase(kind, "QUOTA")) || !line.captureToken(first) || line.atEnd()) continue;
    // More than the opening brace means that a member comes before this one.
    if (json.size() > 1) json += ',';
    if (isRoot) {
      line.captureToken(second);
      json += "\"QUOTAROOT\":{";
      appendJsonText("mailbox", first, json);
      json += ',';
      appendJsonText("root", second, json);
    } else {
      json += "\"QUOTA\":{";
      ImapCursor limits = line;
      // The first resource of the list is the one reported. If the list is empty or its numbers
      // can't be read, the member stays an empty object, and the JSON remains well formed.
      if (limits.skip('(') && limits.captureToken(second)) {
        const std::string_view used = limits.word(), max = limits.word();
        if (isNumber(used) && isNumber(max)) {
          appendJsonText("root", first, json);
          json += ',';
          appendJsonText("resource", second, json);
          json.append(",\"used\":").append(used).append(",\"max\":").append(max);
        }
      }
    }
    json += '}';
  }
  return json + "}";
}

bool ClsImap::askQuota(const std::string& command, XString& out, SocketParams& sp, LogBase& log) {
  ImapResultSet answer;
  // The command doesn't go through replyTo, so the old response is cleared here. The result tells
  // whether there was an answer; why a server refused is to be read in the last response.
  setLastResponse({});
  const bool answered = m_engine.simpleCommand(command.c_str(), answer, sp, log);
  setLastResponseLines(answer);
  return answered && out.setFromUtf8(composeQuotaJson(answer).c_str());  // a refusal gives no quotas
}

bool ClsImap::GetQuota(const XString& quotaRoot, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "GetQuota", events);
  if (!frame.begun()) return frame.done(false);
  // The root goes as a quoted string, which a quote inside it would end too early if it were not
  // escaped.
  return frame.done(askQuota("GETQUOTA \"" + escapeForQuotes(quotaRoot.view()) + "\"", out, frame.sp, frame.log));
}

bool ClsImap::GetQuotaRoot(const XString& mailbox, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "GetQuotaRoot", events);
  if (!frame.begun()) return frame.done(false);
  // Callers may have quoted or encoded the name. What is one word goes as it is.
  const std::string_view name = mailbox.view();
  ImapCursor quoted(name);
  // Quotes at both ends are not enough: "a" "b" has them too, but there skipValue stops after the
  // first value and the cursor is not at the end.
  const bool isQuoted = name.size() > 1 && name[0] == '"' && name.back() == '"' && quoted.skipValue() && quoted.atEnd();
  // A plain word counts as encoded if decoding and encoding give it back. "Entw&APw-rfe" does and
  // is sent as it is, while "R&D" would come back as "R&-D" and so is encoded and quoted.
  const bool isAtom = !name.empty() && is7bit(name.data(), name.size()) &&
                      name.find_first_of("(){ %*\"\\") == name.npos &&
                      encodeMailboxName(decodeMailboxName(name)) == name;  // "R&D" is not encoded
  return frame.done(
      askQuota("GETQUOTAROOT " + (isQuoted || isAtom ? std::string(name) : "\"" + encodeMailboxName(name) + "\""), out,
               frame.sp, frame.log));
}

bool ClsImap::SetQuota(const XString& quotaRoot, const XString& resource, int32_t limit, ProgressEvent* events) {
  ImapFrame frame(*this, "SetQuota", events);
  if (!frame.begun()) return frame.done(false);
  // For the root "user", the resource STORAGE and the limit 512 this sends SETQUOTA "user"
  // (STORAGE 512). The resource is a bare word there and gets no quotes.
  const std::string command = "SETQUOTA \"" + escapeForQuotes(quotaRoot.view()) + "\" (" +
                              std::string(resource.view()) + " " + std::to_string(limit) + ")";
  return frame.done(runCommand(command, "imapSetQuotaResponse", frame.sp, frame.log) ||
                    refuse("Response did not indicate success.", frame.log));
}

}  // namespace tolvane
