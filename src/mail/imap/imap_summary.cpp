/*
 * Turns answers to FETCH into summaries, and picks the body parts out of a summary. readItems
 * reads one answer and reports in Told what it held. parseSummary merges the answers about one
 * message into one summary, while parseMultipleSummaries makes a new one for each answer with
 * content and lets answers with flags alone change those already made. findBodyParts and logParts
 * use the list of parts, so they have something to show only after a structure was read.
 */
#include "mail/imap/imap_summary.h"

#include <memory>
#include <unordered_map>

#include "core/log/refuse.h"
#include "core/string/text_view.h"

namespace tolvane {

// ---- parts ----

std::vector<ImapMsgPart*> ImapMsgSummary::findBodyParts() const {
  std::vector<ImapMsgPart*> parts;
  bool hasFiles = false;
  // Begins at 1, as the outermost part comes first. Of "1", "2" and "2.1" the last is passed over.
  for (int i = 1; i < m_parts.getSize(); ++i) {
    ImapMsgPart* const part = partAt(i);
    if (part->m_partNumber.containsChar('.')) continue;  // it lies deeper
    part->m_isAttachment ? void(hasFiles = true) : parts.push_back(part);
  }
  // Without an attachment the result is empty, even if there are other parts. The pointers still
  // belong to m_parts and end with the summary.
  return hasFiles ? parts : std::vector<ImapMsgPart*>();
}

void ImapMsgSummary::logParts(LogBase& log) const {
  const LogContextExitor context(log, "ImapMsgParts");
  for (int i = 0; i < m_parts.getSize(); ++i) {
    const ImapMsgPart& part = *partAt(i);
    StringBuffer line;
    line.append3(part.m_type.getString(), "/", part.m_subType.getString());
    line.append3(" (", part.m_partNumber.getString(), ")");
    log.LogInfo(line.getString());
  }
}

// ---- answers to FETCH ----

// What one answer tells, added to the summary.
struct Told {
  bool content = false;  // else it is no summary: the server tells about flags unasked
  bool isGone = false;   // the message, since the session was told of it
  bool flags = false;
};
static bool readItems(ImapCursor items, ImapMsgSummary& summary, Told& told, LogBase& log) {
  if (!items.skip('(')) return refuse("Failed to find first open paren in IMAP FETCH response.", log);
  for (std::string_view name; items.nextItem(name);) {
    bool ok;
    if (sameNoCase(name, "UID")) {
      ok = summary.m_isUid = items.number(summary.m_uid);
    } else if (sameNoCase(name, "FLAGS")) {
      std::string_view flags;
      ok = told.flags = items.captureList(flags);
      if (ok) summary.m_flags.setFlags(flags);
    } else if (sameNoCase(name, "RFC822.SIZE")) {
      ok = told.content = items.number(summary.m_size);
    } else if (sameNoCase(name, "BODYSTRUCTURE")) {
      told.content = true;
      // The copy is parsed while items skips the whole value, so a structure that can't be read
      // doesn't keep the items behind it from being found.
      ImapCursor structure = items;
      ok = items.skipValue();
      if (ok && !summary.parseBodyStructure(structure, log)) log.LogError("Error parsing BODYSTRUCTURE.");
    } else if (beginsNoCase(name, "BODY[HEADER") || sameNoCase(name, "RFC822.HEADER")) {
      told.content = true;
      DataBuffer header;
      bool isNil;
      ok = items.captureBytes(header, isNil);
      // NIL in place of the header marks a message that is gone; parseMultipleSummaries then drops
      // the answer.
      told.isGone = isNil;
      summary.m_header.setString(header.view());
    } else {
      ok = items.skipValue();
    }
    if (ok) continue;
    log.LogDataAnsi("parseItem", std::string(name).c_str());
    return refuse("Failed to parse an item of the IMAP FETCH response.", log);
  }
  return true;
}

bool ImapResultSet::parseSummary(uint32_t number, bool uid, ImapMsgSummary& summary, LogBase& log) const {
  const LogContextExitor context(log, "parseSummary");
  ImapCursor items;
  uint32_t sequenceNumber, foundAt = 0;
  for (int i = 0; nextAnswer(i, "FETCH", items, &sequenceNumber);) {
    // Of another message, perhaps.
    uint32_t itsUid = 0;
    // A copy looks for the UID first, since readItems writes into the summary at once and would
    // mix in the data of another message.
    ImapCursor look = items;
    look.skip('(');
    for (std::string_view name; itsUid == 0 && look.nextItem(name);) {
      if (!(sameNoCase(name, "UID") ? look.number(itsUid) : look.skipValue())) break;
    }
    // The same rule as in getFlags: once the UID has matched, later answers that give only the
    // sequence number are merged, too.
    if (uid && itsUid != 0 ? itsUid != number : sequenceNumber != (uid ? foundAt : number)) continue;
    Told told;
    if (!readItems(items, summary, told, log)) return false;
    foundAt = sequenceNumber;
  }
  return foundAt != 0 || refuse("The server has sent no summary of this message.", log);
}

bool ImapResultSet::parseMultipleSummaries(ExtPtrArray& summaries, LogBase& log) const {
  std::unordered_map<uint32_t, ImapMsgSummary*> byUid, byNumber;
  ImapCursor items;
  uint32_t sequenceNumber;
  for (int i = 0; nextAnswer(i, "FETCH", items, &sequenceNumber);) {
    auto summary = std::make_unique<ImapMsgSummary>();
    Told told;
    readItems(items, *summary, told, log);
    summary->m_isUid = true;
    summary->m_number = sequenceNumber;
    if (told.isGone) continue;
    if (told.content) {
      byNumber[sequenceNumber] = byUid[summary->m_uid] = summary.get();
      // The unique_ptr lets go only after this has succeeded. Otherwise it frees the summary, and
      // those appended before stay in the list.
      if (!summaries.appendObject(summary.get())) return false;
      summary.release();
      continue;
    }
    // News about the flags of a message.
    const auto& known = summary->m_uid != 0 ? byUid : byNumber;
    // "* 7 FETCH (FLAGS (...))" has no UID and is looked up by its number 7. News that come before
    // the summary of their message find nothing and are dropped.
    const auto found = known.find(summary->m_uid != 0 ? summary->m_uid : sequenceNumber);
    if (found == known.end() || !told.flags) continue;
    StringBuffer flags;
    summary->m_flags.toString(flags);
    found->second->m_flags.setFlags(flags.view());
  }
  return true;
}

}  // namespace tolvane
