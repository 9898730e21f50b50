// What an IMAP server has said to one command, and the questions that the callers have. One thread at a time.
//
// Each element of the list is one answer with all its lines and literals, so that nothing in a message can look like an
// answer. The last one is the tagged line, unless the connection was lost before.
#pragma once
#include <string_view>
#include <vector>

#include "core/lists/arrays.h"
#include "core/string/string_buffer.h"
#include "mail/imap/imap_items.h"

namespace tolvane {

class ImapMsgSummary;
class LogBase;

// Names of flags, as they came. Comparisons ignore their case.
class ImapFlags {
 public:
  ImapFlags() { m_names.ownsObjects = true; }
  void setFlags(std::string_view separatedBySpaces);
  void addFlag(const char* name);  // unless it is there
  void removeFlag(const char* name);
  bool hasFlag(const char* name) const { return m_names.containsStr(name, true); }
  void clear() { m_names.deleteAll(); }
  void toString(StringBuffer& out) const;  // appends
  const ExtPtrArraySb& names() const { return m_names; }

 private:
  ExtPtrArraySb m_names;
};

class ImapResultSet {
 public:
  ImapResultSet() { m_lines.ownsObjects = true; }

  void setCommand(std::string_view keyword) { m_command.setString(keyword); }
  void setTag(std::string_view tag) { m_tag.setString(tag); }
  ExtPtrArraySb& getArray() { return m_lines; }
  const ExtPtrArraySb& getArray() const { return m_lines; }
  void toStringBuffer(StringBuffer& out) const;  // appends

  bool isOK(bool logLines, LogBase& log) const;          // the server has done what it was asked for
  const StringBuffer* nextTaggedLine(int& index) const;  // from index on, which is -1 behind the last one
  bool isNo() const;                                     // it was refused, but understood
  bool hasUntaggedNo() const;

  // The next answer "* NAME ..." or "* number NAME ..." from index on; index is behind it then. The cursor stands
  // behind the name.
  //
  //   for (int i = 0; answers.nextAnswer(i, "LIST", line);) ...
  bool nextAnswer(int& index, std::string_view name, ImapCursor& rest, uint32_t* number = nullptr) const;
  // Whether the server has told of new messages only behind its answers of this name, which then don't know them.
  bool lacksNewMail(std::string_view name) const;

  // These append. UIDs are unsigned numbers of 32 bits in a list of signed ones.
  void getUids(ExtIntArray& uids) const;                           // of FETCH, each once
  void getSearchMessageSet(ExtIntArray& ids, LogBase& log) const;  // of SEARCH and SORT

  // Takes those out of the list that a COPY or MOVE has copied. False when the server doesn't say which.
  bool dropCopied(std::vector<uint32_t>& uids) const;
  size_t countExpunged() const;
  bool says(std::string_view code) const;  // in brackets, behind the status of its tagged line

  // The flags of one message, from the last answer about it; false when there is none.
  bool getFlags(uint32_t number, bool uid, ImapFlags& flags) const;

  // Summaries of messages (imap_summary.h). The server may tell about others too.
  bool parseSummary(uint32_t number, bool uid, ImapMsgSummary& summary, LogBase& log) const;
  bool parseMultipleSummaries(ExtPtrArray& summaries, LogBase& log) const;  // appends; the list owns them

 private:
  ExtPtrArraySb m_lines;
  StringBuffer m_command, m_tag;
};

}  // namespace tolvane
