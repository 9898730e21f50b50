/*
 * Answers questions about the stored answers to one command by going through them anew each time;
 * no result is kept between calls. Untagged answers are found by nextAnswer, which gives methods
 * such as getUids and getFlags a cursor behind the name. Tagged ones are found by nextTaggedLine,
 * on which isOK, isNo and says rest. The tag and the lines must therefore be there before these
 * are asked, and the command before getSearchMessageSet. ImapFlags is the list of names that
 * getFlags fills.
 */
#include "mail/imap/imap_result_set.h"

#include <algorithm>
#include <unordered_set>

#include "core/log/log_base.h"
#include "core/string/text_view.h"
#include "mail/imap/cls_message_set.h"

namespace tolvane {

// ---- flags ----

void ImapFlags::setFlags(std::string_view separatedBySpaces) {
  clear();
  while (!separatedBySpaces.empty()) {
    const size_t end = separatedBySpaces.find(' ');
    m_names.appendSb(StringBuffer::newSbFromBytes(separatedBySpaces.data(), std::min(end, separatedBySpaces.size())));
    if (end == separatedBySpaces.npos) return;
    separatedBySpaces.remove_prefix(end + 1);
    // Keeps a space at the end: "a " becomes "a" and "", which toString joins to "a " again.
    if (separatedBySpaces.empty()) m_names.appendString("");
  }
}

void ImapFlags::addFlag(const char* name) {
  if (!hasFlag(name)) m_names.appendString(name);
}

void ImapFlags::removeFlag(const char* name) {
  for (int i = 0; i < m_names.getSize(); ++i) {
    if (!m_names.sbAt(i)->equalsIgnoreCase(name)) continue;
    delete m_names.removeAt(i);
    return;
  }
}

void ImapFlags::toString(StringBuffer& out) const {
  for (int i = 0; i < m_names.getSize(); ++i) {
    if (i > 0) out.appendChar(' ');
    out.appendSb(*m_names.sbAt(i));
  }
}

// ---- lines ----

void ImapResultSet::toStringBuffer(StringBuffer& out) const {
  size_t total = 0;
  for (int i = 0; i < m_lines.getSize(); ++i) total += m_lines.sbAt(i)->getSize();
  out.ensureCapacity(total);
  for (int i = 0; i < m_lines.getSize(); ++i) out.appendSb(*m_lines.sbAt(i));
}

const StringBuffer* ImapResultSet::nextTaggedLine(int& index) const {
  for (int i = index; i >= 0 && i < m_lines.getSize(); ++i) {
    const std::string_view line = m_lines.sbAt(i)->view();
    // The space keeps the tag "a1" from matching "a10 OK".
    if (!line.starts_with(m_tag.view()) || line.substr(m_tag.getSize(), 1) != " ") continue;
    index = i + 1 < m_lines.getSize() ? i + 1 : -1;
    return m_lines.sbAt(i);
  }
  index = -1;
  return nullptr;
}

bool ImapResultSet::isOK(bool logLines, LogBase& log) const {
  const LogContextExitor context(log, "isOK", logLines);
  // With an empty tag nextTaggedLine would accept a line that merely begins with a space.
  if (m_tag.isEmpty()) {
    log.LogError("Internal Error: tag not set for IMAP result set.");
    return false;
  }
  for (int index = 0; index >= 0;) {
    const StringBuffer* line = nextTaggedLine(index);
    if (!line) {
      log.LogDataLong("NoLineAtIndex", index);
      return false;
    }
    if (logLines) log.LogDataSbTrimmed("serverResponse", *line);
    const std::string_view status = trimmedView(line->view().substr(m_tag.getSize()));
    if (beginsNoCase(status, "OK")) return true;
  }
  return false;
}

bool ImapResultSet::hasUntaggedNo() const {
  for (int i = 0; i < m_lines.getSize(); ++i) {
    if (beginsNoCase(m_lines.sbAt(i)->view(), "* NO ")) return true;
  }
  return false;
}

// ---- answers ----

bool ImapResultSet::nextAnswer(int& index, std::string_view name, ImapCursor& rest, uint32_t* number) const {
  // In "* 12 FETCH (...)" n becomes 12 and FETCH is compared; in "* LIST ..." n stays 0. Without a
  // match number is untouched, but rest may have been moved to a line of another name.
  for (; index < m_lines.getSize(); ++index) {
    const std::string_view line = m_lines.sbAt(index)->view();
    if (!line.starts_with("* ")) continue;
    rest = ImapCursor(line.substr(1));
    uint32_t n = 0;
    rest.number(n);
    if (!sameNoCase(rest.word(), name)) continue;
    if (number) *number = n;
    ++index;
    return true;
  }
  return false;
}

bool ImapResultSet::lacksNewMail(std::string_view name) const {
  ImapCursor rest;
  int behind = 0;
  for (int i = 0; nextAnswer(i, name, rest);) behind = i;
  return nextAnswer(behind, "EXISTS", rest);
}

void ImapResultSet::getUids(ExtIntArray& uids) const {
  uids.initCapacity(uids.getSize() + m_lines.getSize());
  std::unordered_set<uint32_t> known;  // news about the flags of a message name it again
  ImapCursor items;
  for (int i = 0; nextAnswer(i, "FETCH", items);) {
    items.skip('(');
    uint32_t uid = 0;
    for (std::string_view name; items.nextItem(name);) {
      if (sameNoCase(name, "UID") ? items.number(uid) : items.skipValue()) continue;
      break;
    }
    // An answer without a UID leaves 0 and is passed over. UIDs above 2147483647 turn negative in
    // the list, and known covers this call only, not what uids held before.
    if (uid != 0 && known.insert(uid).second) uids.append(int(uid));
  }
}

void ImapResultSet::getSearchMessageSet(ExtIntArray& ids, LogBase& log) const {
  const LogContextExitor context(log, "getSearchMessageSet");
  if (!m_command.equals("SEARCH") && !m_command.equals("SORT")) return;
  ImapCursor numbers;
  for (int i = 0; nextAnswer(i, m_command.view(), numbers);) {
    // Ends at the first thing that is no number, and at 0, which no message has.
    for (uint32_t id = 0; numbers.number(id) && id != 0;) ids.append(int(id));
  }
}

// The cursor stands behind the status "OK", "NO" or "BAD" then.
static bool skipStatus(ImapCursor& line, std::string_view& status) {
  line.word();  // a tag, or "*"
  status = line.word();
  return line.skip('[');
}

bool ImapResultSet::isNo() const {
  int index = 0;
  std::string_view status;
  // Only the first tagged line counts here, while isOK goes on to later ones. Without one the
  // status is empty and the result false.
  const StringBuffer* const line = nextTaggedLine(index);
  ImapCursor cursor(line ? line->view() : std::string_view());
  skipStatus(cursor, status);
  return sameNoCase(status, "NO");
}

bool ImapResultSet::says(std::string_view code) const {
  int index = 0;
  std::string_view status;
  const StringBuffer* const line = nextTaggedLine(index);
  ImapCursor cursor(line ? line->view() : std::string_view());
  if (!skipStatus(cursor, status)) return false;
  const std::string_view word = cursor.word();
  // In "a1 NO [TRYCREATE] ..." the word may still carry the closing bracket, which is cut off.
  // Where an argument follows the code, there is none to find and the whole word stays.
  return sameNoCase(word.substr(0, word.find(']')), code);
}

bool ImapResultSet::dropCopied(std::vector<uint32_t>& uids) const {
  bool told = false;
  std::vector<uint32_t> copied;
  // Tagged and untagged lines are searched, as COPYUID can stand in either. From "[COPYUID 7 3:5
  // 20:22]" the 3:5 is read, the UIDs in the mailbox copied from, so a list of 3, 4, 5 and 9
  // shrinks to 9.
  for (int i = 0; i < m_lines.getSize(); ++i) {
    ImapCursor line(m_lines.sbAt(i)->view());
    std::string_view status;
    if (!skipStatus(line, status) || !sameNoCase(line.word(), "COPYUID")) continue;
    line.word();  // UIDVALIDITY of the other mailbox
    told = ClsMessageSet::parse(line.word(), copied);
  }
  const std::unordered_set<uint32_t> known(copied.begin(), copied.end());
  std::erase_if(uids, [&](uint32_t uid) { return known.contains(uid); });
  return told;
}

size_t ImapResultSet::countExpunged() const {
  size_t count = 0;
  ImapCursor rest;
  for (int i = 0; nextAnswer(i, "EXPUNGE", rest);) ++count;
  return count;
}

bool ImapResultSet::getFlags(uint32_t number, bool uid, ImapFlags& flags) const {
  flags.clear();
  uint32_t foundAt = 0;  // news may name the message by this alone
  ImapCursor items;
  uint32_t sequenceNumber;
  for (int i = 0; nextAnswer(i, "FETCH", items, &sequenceNumber);) {
    items.skip('(');
    uint32_t messageUid = 0;
    std::string_view text;
    bool hasFlags = false;
    for (std::string_view name; items.nextItem(name);) {
      bool ok;
      if (sameNoCase(name, "UID")) {
        ok = items.number(messageUid);
      } else if (sameNoCase(name, "FLAGS")) {
        ok = hasFlags = items.captureList(text);
      } else {
        ok = items.skipValue();
      }
      if (!ok) break;
    }
    // Asked for UID 90, "* 4 FETCH (UID 90 FLAGS (...))" matches by its UID and sets foundAt to 4.
    // A later "* 4 FETCH (FLAGS (...))" then matches by that 4, and its flags replace the earlier
    // ones.
    const bool isAsked = uid && messageUid != 0 ? messageUid == number : sequenceNumber == (uid ? foundAt : number);
    if (!hasFlags || !isAsked) continue;
    flags.setFlags(text);
    foundAt = sequenceNumber;
  }
  return foundAt != 0;
}

}  // namespace tolvane
