// Fetching messages: flags, summaries, single parts and whole messages.
#include <algorithm>
#include <deque>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "mail/imap/imap_engine.h"
#include "mail/mime/mime_header.h"

namespace tolvane {

// ---- answers that are kept as they are ----

bool _qxImap::runFetch(std::string_view text, const char* abortedInfo, ImapResultSet& answer, SocketParams& sp,
                       LogBase& log, const std::function<void()>& meanwhile) {
  const bool sent = beginCommand("FETCH", text, "Failed to send FETCH command", answer, sp, log);
  if (sent && meanwhile) meanwhile();
  if (sent && getCompleteResponse(m_tag, answer.getArray(), sp, log)) return true;
  if (sp.m_aborted) log.LogInfo(abortedInfo);
  return false;
}

static std::string fetchCommand(std::string_view messages, bool uid, std::string_view items) {
  return (uid ? "UID FETCH " : "FETCH ") + std::string(messages) + " " + std::string(items);
}

bool _qxImap::fetchAllFlags(ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runFetch("UID FETCH 1:* (FLAGS)", "IMAP fetch all flags aborted by application", answer, sp, log);
}

bool _qxImap::fetchMessageFlags(uint32_t number, bool uid, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  return runFetch(fetchCommand(std::to_string(number), uid, "(FLAGS)"), "IMAP fetch flags aborted by application",
                  answer, sp, log);
}

bool _qxImap::fetchMultipleSummaries(const ImapMessages& messages, const char* items, ImapResultSet& answer,
                                     SocketParams& sp, LogBase& log, const std::function<void()>& meanwhile) {
  const LogContextExitor context(log, "fetchMultipleSummaries");
  return runFetch(fetchCommand(messages.text, messages.uid, items), "IMAP fetch aborted by application", answer, sp,
                  log, meanwhile);
}

bool isMessageNumber(uint32_t number, bool uid, LogBase& log) {
  return uid || int32_t(number) > 0 ||
         refuse("Invalid sequence number.  IMAP sequence numbers begin at 1 (not 0).", log);
}

bool _qxImap::fetchMsgSummary(uint32_t number, bool uid, const char* items, ImapMsgSummary& summary, SocketParams& sp,
                              LogBase& log) {
  const LogContextExitor context(log, "fetchMsgSummary");
  if (!isMessageNumber(number, uid, log)) return false;
  ImapResultSet answer;
  if (!fetchMultipleSummaries({number, uid}, items, answer, sp, log)) return refuse("Fetch summary failed.", log);
  if (!answer.isOK(true, log)) {
    log.LogDataUint32("msgID", number);
    log.LogDataBool("bUid", uid);
    return refuse("Non-OK response.", log);
  }
  return answer.parseSummary(number, uid, summary, log) || refuse("Parse summary failed.", log);
}

// ---- messages and their parts: literals go straight to where they are wanted ----

// Of one message.
struct _qxImap::Wanted {
  struct Body {
    std::string name;  // "BODY[1.MIME]"
    DataBuffer& bytes;
    bool found = false, isNil = false;
  };
  std::vector<Body> bodies;
  ImapFetched* message = nullptr;  // for the rest
  uint32_t number = 0;             // as it was asked for
  uint32_t foundAt = 0;            // its sequence number

  static Wanted whole(ImapFetched& message) { return {.bodies = {{"BODY[]", message.mime}}, .message = &message}; }

  bool take(ImapCursor items, uint32_t& uid) {
    if (!items.skip('(')) return false;
    for (std::string_view name; items.nextItem(name);) {
      bool ok;
      if (sameNoCase(name, "UID")) {
        ok = items.number(uid);
        if (ok && message) message->uid = uid;
      } else if (message && sameNoCase(name, "FLAGS")) {
        std::string_view text;
        ok = items.captureList(text);
        if (ok) message->flags.setFlags(text);
      } else if (message && sameNoCase(name, "INTERNALDATE")) {
        message->internalDate.clear();
        ok = items.captureToken(message->internalDate);
      } else if (Body* body = find(name)) {
        ok = body->found = items.captureBytes(body->bytes, body->isNil);
      } else {
        ok = items.skipValue();
      }
      if (!ok) return false;
    }
    return true;
  }

 private:
  Body* find(std::string_view name) {
    for (Body& body : bodies) {
      if (sameNoCase(name, body.name) || (body.name == "BODY[]" && sameNoCase(name, "RFC822"))) return &body;
    }
    return nullptr;
  }
};

bool _qxImap::fetchItems(const ImapMessages& messages, std::string_view items, std::span<Wanted> wanted,
                         StringBuffer& response, SocketParams& sp, LogBase& log) {
  ImapResultSet status;
  const std::string command = fetchCommand(messages.text, messages.uid, items);
  if (log.m_verboseLogging) log.LogData("fetchCommand", command.c_str());
  if (!beginCommand("FETCH", command, "Failed to send FETCH command", status, sp, log)) return false;
  sessionLogResponseStart();
  const std::string prefix = m_tag + std::string(" ");
  for (;;) {
    StringBuffer answer;
    ImapLiterals literals;
    if (!getAnswer(answer, sp, log, &literals)) {
      if (sp.m_aborted) log.LogInfo("IMAP fetch complete aborted by application");
      return false;
    }
    tellReceived(answer, sp, log);
    for (const ImapLiteral& literal : literals) {
      const StringBuffer notice(("(" + std::to_string(literal.bytes.getSize()) + " bytes)\r\n").c_str());
      tellReceived(notice, sp, log);
    }
    if (response.getSize() < (64u << 20)) response.appendSb(answer);
    if (answer.beginsWith(prefix.c_str())) {
      status.getArray().appendString(answer.getString());
      return status.isOK(true, log) || status.says("EXPUNGEISSUED");  // the others came
    }
    ImapCursor cursor(answer.view(), &literals);
    uint32_t sequenceNumber;
    if (!cursor.skip('*') || !cursor.number(sequenceNumber) || !sameNoCase(cursor.word(), "FETCH")) continue;
    uint32_t itsUid = 0;
    ImapCursor look = cursor;
    look.skip('(');
    for (std::string_view name; itsUid == 0 && look.nextItem(name);) {
      if (!(sameNoCase(name, "UID") ? look.number(itsUid) : look.skipValue())) break;
    }
    // The server may tell about other messages too.
    const auto about = std::find_if(wanted.begin(), wanted.end(), [&](const Wanted& each) {
      return messages.uid && itsUid != 0 ? itsUid == each.number
                                         : sequenceNumber == (messages.uid ? each.foundAt : each.number);
    });
    if (about == wanted.end()) continue;
    if (!about->take(cursor, itsUid)) log.LogDataSbMax("fetchResponseParseError", answer, 500);
    about->foundAt = sequenceNumber;
  }
}

bool _qxImap::fetchItems(uint32_t number, bool uid, std::string_view items, Wanted& wanted, StringBuffer& response,
                         SocketParams& sp, LogBase& log) {
  if (!isMessageNumber(number, uid, log)) return false;
  wanted.number = number;
  return fetchItems({number, uid}, items, {&wanted, 1}, response, sp, log);
}

bool _qxImap::fetchAttachment(uint32_t number, bool uid, std::string_view partNumber, StringBuffer& response,
                              DataBuffer& part, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchAttachment");
  response.clear();
  part.clear();
  const std::string section = "[" + std::string(partNumber) + "]";
  Wanted wanted{.bodies = {{"BODY" + section, part}}};
  const char* const body = m_peekMode || m_readOnly ? "(BODY.PEEK" : "(BODY";
  if (!fetchItems(number, uid, body + section + ")", wanted, response, sp, log)) {
    log.LogDataSb("fetchCommand", m_lastCommand);
    return false;
  }
  return wanted.bodies[0].found || refuse("Failed to find attachment size in response.", log);
}

// Every message tells its UID: the number of a message is another one's after an expunge.
std::string _qxImap::wholeItems(bool uid) const {
  return std::string(uid ? "(FLAGS" : "(UID FLAGS") + " INTERNALDATE " +
         (m_peekMode || m_readOnly ? "BODY.PEEK[])" : "BODY[])");
}

bool _qxImap::fetchWhole(uint32_t number, bool uid, ImapFetched& message, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchCompleteA");
  Wanted wanted = Wanted::whole(message);
  if (!fetchItems(number, uid, wholeItems(uid), wanted, message.response, sp, log)) return false;
  message.isGone = !wanted.bodies[0].found || wanted.bodies[0].isNil;
  return !message.isGone || refuse("No email received.  No email exists with the given UID or sequence number.", log);
}

std::vector<std::unique_ptr<ImapFetched>> _qxImap::fetchTogether(const ImapMessages& set,
                                                                 const std::vector<uint32_t>& numbers,
                                                                 StringBuffer& response, SocketParams& sp,
                                                                 LogBase& log) {
  const LogContextExitor context(log, "fetchTogether");
  std::vector<std::unique_ptr<ImapFetched>> messages;
  std::vector<Wanted> wanted;
  for (const uint32_t number : numbers) {
    messages.push_back(std::make_unique<ImapFetched>());
    wanted.push_back(Wanted::whole(*messages.back()));
    wanted.back().number = number;
  }
  fetchItems(set, wholeItems(set.uid), wanted, response, sp, log);
  for (size_t i = 0; i < numbers.size(); ++i) {
    if (!wanted[i].bodies[0].found || wanted[i].bodies[0].isNil) messages[i].reset();
  }
  return messages;
}

// ---- messages without their attachments ----

// The header, and the parts that hold what people read: all the others are files.
bool _qxImap::fetchCompleteWithoutAttachments(uint32_t number, bool uid, const std::vector<ImapMsgPart*>& parts,
                                              ImapFetched& message, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchCompleteWithoutAttachments");
  DataBuffer header;
  std::deque<DataBuffer> bodies;
  Wanted wanted{.bodies = {{"BODY[HEADER]", header}}, .message = &message};
  for (const ImapMsgPart* part : parts) {
    const std::string section = "BODY[" + std::string(part->m_partNumber.view());
    wanted.bodies.push_back({section + ".MIME]", bodies.emplace_back()});
    wanted.bodies.push_back({section + "]", bodies.emplace_back()});
  }
  std::string items = uid ? "(FLAGS INTERNALDATE" : "(UID FLAGS INTERNALDATE";
  for (const Wanted::Body& body : wanted.bodies) {
    items += m_peekMode || m_readOnly ? " BODY.PEEK" + body.name.substr(4) : " " + body.name;
  }
  if (!fetchItems(number, uid, items + ")", wanted, message.response, sp, log)) return false;
  message.isGone = !wanted.bodies[0].found || wanted.bodies[0].isNil;
  if (message.isGone) return refuse("No email received.  No email exists with the given UID or sequence number.", log);

  MimeHeader fields;
  fields.loadMimeHeaderText(header.view(), log);
  if (!fields.hasField("Content-Type")) return refuse("Failed to get content-type header.", log);
  StringBuffer boundary;
  fields.getFieldAttribute("Content-Type", "boundary", boundary);
  boundary.trimWhitespace();
  if (boundary.isEmpty()) return refuse("Failed to get boundary subfield.", log);
  const std::string delimiter = "--" + std::string(boundary.view());
  DataBuffer& mime = message.mime;
  mime.append(header.view());
  for (size_t i = 0; i < bodies.size(); i += 2) {
    std::string_view partFields = bodies[i].view();
    while (partFields.starts_with("\r\n")) partFields.remove_prefix(2);
    mime.append(delimiter + "\r\n");
    mime.append(partFields);
    mime.append(bodies[i + 1].view());
    mime.append("\r\n");  // which belongs to the delimiter
  }
  message.isWhole = false;
  return mime.append(delimiter + "--\r\n");
}

bool _qxImap::fetchComplete(uint32_t number, bool uid, ImapMsgSummary* summary, ImapFetched& message, SocketParams& sp,
                            LogBase& log) {
  const LogContextExitor context(log, "fetchComplete");
  message.internalDate.clear();
  message.response.clear();
  message.mime.clear();
  if (m_autoDownloadAttachments) return fetchWhole(number, uid, message, sp, log);
  ImapMsgSummary own;
  if (!summary) summary = &own;
  if (summary->m_uid == 0 && !fetchMsgSummary(number, uid, kStructureItems, *summary, sp, log))
    return refuse("Failed to fetch message summary (UID BODYSTRUCTURE)", log);
  if (log.m_verboseLogging) {
    log.LogDataLong("numAttachmentsFromMsgSummary", summary->m_attachments.getSize());
    summary->logParts(log);
  }
  if (summary->m_attachments.getSize() == 0 || summary->m_parts.getSize() == 0)
    return fetchWhole(number, uid, message, sp, log);
  const ImapMsgPart& top = *summary->partAt(0);
  if (const std::vector<ImapMsgPart*> parts = summary->findBodyParts();
      !parts.empty() && (top.isType("multipart", "mixed") || top.isType("multipart", "alternative"))) {
    return fetchCompleteWithoutAttachments(number, uid, parts, message, sp, log);
  }
  log.LogError(
      "This message contains attachments but is structured in an unusual way.  The full email will be downloaded...");
  summary->logParts(log);
  return fetchWhole(number, uid, message, sp, log);
}

}  // namespace tolvane
