// What a POP3 server tells about its messages: how many, how large, and their lasting names.
#include <algorithm>
#include <utility>

#include "core/log/refuse.h"
#include "mail/pop3/pop3.h"
#include "mail/pop3/pop3_text.h"

namespace tolvane {

using std::string_view;

constexpr uint32_t kMaxSingleQuestions = 3;  // from then on a list of all messages is quicker

// ---- how many ----

bool Pop3::sendStat(SocketParams& sp, LogBase& log) {
  constexpr size_t kMaxReply = 300;
  std::string reply;
  if (!ask("STAT", reply, sp, log)) return refuse("Failed to get STAT response", log);
  if (reply.size() > kMaxReply) return refuse("STAT response too long", log);
  int32_t count;
  string_view size;
  if (!readListed(reply, count, size) || listedSize(size) < 0) return refuse("Failed to parse STAT response", log);
  m_mailbox.count = count;
  m_mailbox.totalSize = listedSize(size);
  return true;
}

// ---- sizes ----

int64_t Pop3::getSize(int32_t number) const {
  const auto size = m_mailbox.sizes.find(number);
  return size == m_mailbox.sizes.end() ? -1 : size->second;
}

std::vector<int32_t> Pop3::getNumbers() const {
  std::vector<int32_t> numbers;
  numbers.reserve(m_mailbox.sizes.size());
  for (const auto& [number, size] : m_mailbox.sizes)
    if (number > 0 && !m_mailbox.deleted.contains(number)) numbers.push_back(number);
  std::ranges::sort(numbers);
  return numbers;
}

static void readSizes(string_view list, std::unordered_map<int32_t, int64_t>& sizes) {
  sizes.clear();
  int32_t number;
  for (string_view size; nextListed(list, number, size);) sizes[number] = std::max<int64_t>(listedSize(size), 0);
}

bool Pop3::ensureSizes(SocketParams& sp, LogBase& log) {
  if (m_mailbox.hasAllSizes) return true;
  std::string reply;
  DataBuffer listing;
  if (!ask("LIST", reply, sp, log) || !readLines(listing, sp, log)) return false;
  readSizes(listing.view(), m_mailbox.sizes);
  return m_mailbox.hasAllSizes = true;
}

bool Pop3::ensureSize(int32_t number, SocketParams& sp, LogBase& log) {
  if (getSize(number) >= 0) return true;
  if (m_mailbox.hasAllSizes) return false;
  if (++m_mailbox.numSizeQuestions > kMaxSingleQuestions) return ensureSizes(sp, log) && getSize(number) >= 0;
  std::string reply;
  if (!ask("LIST " + std::to_string(number), reply, sp, log)) return false;
  if (reply.find("messages") != reply.npos) {  // some servers list them all
    DataBuffer listing;
    if (!readLines(listing, sp, log)) return false;
    readSizes(listing.view(), m_mailbox.sizes);
    m_mailbox.hasAllSizes = true;
    return getSize(number) >= 0;
  }
  int32_t answered;
  string_view size;
  if (!readListed(reply, answered, size) || listedSize(size) < 0) {
    log.LogDataSbTrimEnd("response", StringBuffer(reply));
    return refuse("Failed to parse POP3 LIST response", log);
  }
  m_mailbox.sizes[number] = listedSize(size);
  return true;
}

// ---- lasting names ----

string_view Pop3::getUidl(int32_t number) const {
  const auto uidl = m_mailbox.uidls.find(number);
  return uidl == m_mailbox.uidls.end() ? string_view() : uidl->second;
}

int32_t Pop3::lookupUidl(const std::string& uidl) const {
  const auto number = m_mailbox.numbers.find(uidl);
  return number == m_mailbox.numbers.end() ? -1 : number->second;
}

bool Pop3::listUidls(SocketParams& sp, LogBase& log, std::string* lines) {
  const LogContextExitor context(log, "pop3_getAllUidls");
  if (!m_inTransaction) return refuse("Not in transaction state.", log);
  if (m_mailbox.noUidls) return refuse("The POP3 server does not support UIDL.", log);
  std::string reply;
  if (!ask("UIDL", reply, sp, log)) {
    m_mailbox.noUidls = m_inTransaction;  // it was refused, and the session goes on
    return false;
  }
  DataBuffer listing;
  if (!readLines(listing, sp, log)) return false;
  m_mailbox.uidls.clear();
  m_mailbox.numbers.clear();
  string_view list = listing.view(), word;
  for (int32_t number; nextListed(list, number, word);) {
    const std::string uidl(word);
    if (lines) lines->append(uidl).append("\r\n");
    m_mailbox.numbers[uidl] = number;
    m_mailbox.uidls[number] = uidl;
  }
  return m_mailbox.hasAllUidls = true;
}

bool Pop3::ensureUidl(int32_t number, SocketParams& sp, LogBase& log) {
  if (!getUidl(number).empty()) return true;
  if (!needsUidls()) return false;
  if (++m_mailbox.numUidlQuestions > kMaxSingleQuestions) return listUidls(sp, log) && !getUidl(number).empty();
  std::string reply;
  if (!ask("UIDL " + std::to_string(number), reply, sp, log)) return false;
  int32_t answered;
  string_view word;
  if (!readListed(reply, answered, word) || answered != number) {
    log.LogDataSbTrimEnd("response", StringBuffer(reply));
    return loseStep("Failed to parse POP3 UIDL response", log);
  }
  m_mailbox.uidls[number] = word;
  m_mailbox.numbers[std::string(word)] = number;
  return true;
}

int32_t Pop3::findUidl(const std::string& uidl, SocketParams& sp, LogBase& log) {
  if (const int32_t known = lookupUidl(uidl); known >= 0 || m_mailbox.noUidls) return known;
  if (!listUidls(sp, log)) return -1;
  const int32_t number = lookupUidl(uidl);
  if (number >= 0) return number;
  log.LogError("UIDL not found on POP3 server");
  log.LogData("uidl", uidl.c_str());
  return -1;
}

// ---- deleting ----

void Pop3::noteMarked(int32_t number) {
  m_mailbox.deleted.insert(number);
  m_mailbox.count = -1;  // the server counts it no more
  m_marked.account = account();
  if (const string_view uidl = getUidl(number); uidl.empty()) {
    m_marked.hasUnnamed = true;
  } else {
    m_marked.uidls.emplace(uidl);
  }
}

void Pop3::noteReset() {
  m_mailbox.deleted.clear();
  m_mailbox.count = -1;
  forgetDeletions();
}

// In a new session. Where that can't be, the script hears of it, once.
bool Pop3::markAgain(bool wasTold, SocketParams& sp, LogBase& log) {
  if (!hasDeletions()) return true;
  const Marked marked = std::exchange(m_marked, {});
  const LogContextExitor context(log, "markAgain");
  if (marked.hasUnnamed || marked.account != account()) {
    log.LogError("The session in which messages were marked for deletion has been lost. They stay.");
    return wasTold;
  }
  std::vector<int32_t> numbers;
  if (ensureUidls(sp, log)) {
    for (const std::string& uidl : marked.uidls)
      if (const int32_t number = lookupUidl(uidl); number > 0) numbers.push_back(number);
    std::ranges::sort(numbers);
    if (markForDelete(numbers, sp, log)) return true;
  }
  if (!m_inTransaction) m_marked = marked;
  return refuse("Failed to mark the messages for deletion again.", log);
}

bool Pop3::markForDelete(int32_t number, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "markForDelete");
  if (m_mailbox.deleted.contains(number)) return refuse("Message already marked for delete", "msgNum", number, log);
  std::string reply;
  if (!ask("DELE " + std::to_string(number), reply, sp, log)) {
    log.LogInfo("message may not have been successfully marked for delete");
    return false;
  }
  log.LogInfo("message successfully marked for delete");
  noteMarked(number);
  return true;
}

bool Pop3::markForDelete(std::span<const int32_t> numbers, SocketParams& sp, LogBase& log) {
  const bool together = numbers.size() >= kWorthAsking && takesManyCommands(sp, log);
  while (!numbers.empty()) {
    if (sp.checkAborted(log) || sp.abortCheck(log)) return false;
    const auto group = numbers.first(together ? std::min(numbers.size(), kMostTogether) : 1);
    numbers = numbers.subspan(group.size());
    if (group.size() == 1) {
      if (!markForDelete(group[0], sp, log)) return false;
      continue;
    }
    std::vector<std::string> commands;
    for (const int32_t number : group) commands.push_back("DELE " + std::to_string(number));
    bool ok = sendTogether(commands, sp, log);
    for (size_t i = 0; i < group.size() && m_inTransaction; ++i) {
      std::string reply;
      if (readReply(reply, sp, log)) {
        noteMarked(group[i]);
      } else {
        ok = false;
      }
    }
    if (!ok) return refuse("Not all messages were marked for delete.", log);
  }
  return true;
}

}  // namespace tolvane
