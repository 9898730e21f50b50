// Searching, sorting, threads, and the UIDs of all messages.
#include <algorithm>
#include <string>
#include <utility>

#include "core/string/text_view.h"
#include "docs/json/cls_json_object.h"
#include "mail/imap/cls_message_set.h"
#include "mail/imap/imap_frame.h"
#include "text/charset.h"
#include "text/encoding_convert.h"
#include "text/unicode_info.h"

namespace tolvane {

using Needs = ImapFrame::Needs;

// ---- texts that are not ASCII ----

namespace {

// Runs SEARCH, SORT, THREAD and a fetch of all flags on the selected mailbox, and turns the
// answers into message sets or JSON. Criteria go through encodeCriteria, which leaves ASCII alone
// and otherwise picks a charset and writes what is not ASCII as literals. runSearch sends them,
// and may ask again for new mail or in UTF-8. Its true result means only that an answer came, so
// its callers judge the answer before they read ids from it. The public methods begin an ImapFrame
// first, and share m_engine for the connection.
struct Criteria {
  std::string text;
  std::string charset;  // empty: the criteria are ASCII, and need none
};

// The name is borrowed. In encodeCriteria it can point into a local string, so a SearchCharset
// must not outlive that string.
struct SearchCharset {
  const char* name;
  uint32_t codePage;
};

constexpr SearchCharset kUtf8 = {"UTF-8", CodePage::utf8};

bool isAscii(std::string_view text) { return is7bit(text.data(), text.size()); }

// The first script that occurs decides.
SearchCharset charsetForScripts(const XString& criteria) {
  // The order of this table decides, not the order in the text. Greek and Cyrillic letters
  // together give ISO-8859-7, which has no Cyrillic, so writeCriteria fails and encodeCriteria
  // falls back to UTF-8.
  static constexpr std::pair<uint32_t, SearchCharset> kScripts[] = {
      {UnicodeInfo::kCentralEuropean, {"ISO-8859-2", 28592}},
      {UnicodeInfo::kGreek, {"ISO-8859-7", 28597}},
      {UnicodeInfo::kHebrew, {"ISO-8859-8", 28598}},
      {UnicodeInfo::kArabic, {"ISO-8859-6", 28596}},
      {UnicodeInfo::kJapanese, {"SHIFT_JIS", 932}},
      {UnicodeInfo::kKorean, {"KS_C_5601-1987", 949}},
      {UnicodeInfo::kChinese, {"BIG5", 950}},
      {UnicodeInfo::kThai, {"WINDOWS-874", 874}},
      {UnicodeInfo::kCyrillic, {"ISO-8859-5", 28595}},
      {UnicodeInfo::kLatin1, {"ISO-8859-1", 28591}}};
  UnicodeInfo scripts;
  scripts.countScripts(criteria.getUtf16(), criteria.getSizeUtf16() / 2);
  for (const auto& [script, charset] : kScripts) {
    if (scripts.getCount(script) != 0) return charset;
  }
  return kUtf8;
}

// The next token: a quoted string without its quotes and backslashes, a parenthesis, or a word.
std::string nextToken(std::string_view& rest) {
  std::string token;
  size_t i = 0;
  // The rest must not be empty or begin with a space: rest[0] is read at once, and a word that
  // begins with a space would have no length, so the caller's loop would never end. writeCriteria
  // trims before each call.
  if (rest[0] == '"') {
    for (i = 1; i < rest.size() && rest[i] != '"'; ++i) {
      // The character after a backslash is taken as it is, so "a\"b" gives a"b. A backslash at the
      // very end stays in the token.
      if (rest[i] == '\\' && i + 1 < rest.size()) ++i;
      token += rest[i];
    }
    // Steps over the closing quote. Where that is missing, i is already at the end, and min keeps
    // it there.
    i = std::min(i + 1, rest.size());
  } else if (rest[0] == '(' || rest[0] == ')') {
    token = rest[i++];
  } else {
    while (i < rest.size() && !isTextSpace(rest[i]) && rest[i] != '(' && rest[i] != ')') ++i;
    token = rest.substr(0, i);
  }
  rest.remove_prefix(i);
  return token;
}

// Texts that are taken for ISO-8859 often have characters of Windows, such as curly quotes. A server finds none of these
// under that name. And in UTF-16 or UTF-32 the whole command would have to be.
bool isSearchable(std::string_view bytes, uint32_t codePage) {
  // Only for this family does a byte from 0x80 to 0x9F mean a control character. In Shift_JIS, for
  // one, such bytes begin letters, and the test below would refuse good text.
  const bool isIso = codePage >= 28591 && codePage <= 28605;
  const bool isWide = codePage == CodePage::utf16le || codePage == CodePage::utf16be || codePage == CodePage::utf32le ||
                      codePage == CodePage::utf32be;
  // For example, a curly quote that was kept as the Windows byte 0x93 makes a text in ISO-8859-1
  // not searchable.
  return !isWide && (!isIso || std::none_of(bytes.begin(), bytes.end(),
                                            [](char c) { return uint8_t(c) >= 0x80 && uint8_t(c) < 0xA0; }));
}

// What is not ASCII becomes a literal in the charset. False when that lacks a character.
bool writeCriteria(std::string_view utf8, uint32_t codePage, std::string& out, LogBase& log) {
  // Spaces are written anew: one between tokens, none after "(" or before ")". So "( SUBJECT  x )"
  // becomes "(SUBJECT x)".
  bool afterWord = false;
  for (std::string_view rest = trimmedView(utf8); !rest.empty(); rest = trimmedView(rest)) {
    const std::string_view before = rest;
    if (afterWord && rest[0] != ')') out += ' ';
    afterWord = rest[0] != '(';
    const std::string token = nextToken(rest);
    if (isAscii(token)) {
      // Copies the token as it stood, with its quotes and backslashes, which nextToken has taken
      // off.
      out.append(before.substr(0, before.size() - rest.size()));
    } else {
      DataBuffer bytes;
      EncodingConvert convert;
      // The criteria are in UTF-8 already. Nothing is converted here, so with this code page the
      // function can't fail, and encodeCriteria relies on that for its last attempt.
      if (codePage == CodePage::utf8) {
        bytes.append(token);
      } else if (!convert.EncConvert(CodePage::utf8, codePage, token.data(), token.size(), bytes, log) ||
                 convert.hasUnconvertible() || !isSearchable(bytes.view(), codePage)) {
        return false;
      }
      // The length counts bytes after the conversion, not letters: "é" is announced as {2} in
      // UTF-8 and as {1} in ISO-8859-1.
      out.append("{").append(std::to_string(bytes.getSize())).append("}\r\n").append(bytes.view());
    }
  }
  return true;
}

// "AUTO" takes a charset that fits. UTF-8 stands in for one that is unknown or lacks a character.
Criteria encodeCriteria(const XString& criteria, std::string_view charset, LogBase& log) {
  if (isAscii(criteria.view())) return {.text = std::string(criteria.view()), .charset = {}};
  // Has to live as long as wanted, whose name may point into it.
  const std::string name(trimmedView(charset));
  const SearchCharset wanted = sameNoCase(name, "AUTO")
                                   ? charsetForScripts(criteria)
                                   : SearchCharset{name.c_str(), uint32_t(codePageFromName(name.c_str()))};
  // A charset that doesn't fit is no failure of the search, as UTF-8 follows. So its errors stay
  // out of the caller's log.
  LogNull quiet;
  Criteria encoded{.text = {}, .charset = wanted.name};
  // Code page 0 stands for an unknown name, and goes straight to UTF-8.
  if (wanted.codePage != 0 && writeCriteria(criteria.view(), wanted.codePage, encoded.text, quiet)) return encoded;
  // Also throws away what the first attempt had written before it met a character it could not
  // convert.
  encoded = {.text = {}, .charset = kUtf8.name};
  writeCriteria(criteria.view(), kUtf8.codePage, encoded.text, log);
  return encoded;
}

// The seconds are cut, not rounded: 1500 ms is logged as 1 and as 1500.
void logTimeouts(uint32_t milliseconds, LogBase& log) {
  log.LogDataUint32("ReadTimeout", milliseconds / 1000);
  log.LogDataUint32("readTimeoutMs", milliseconds);
}

// Gives an empty Ref when no set could be created, which the callers hand on as null.
Ref<ClsMessageSet> newSet(const ExtIntArray& ids, bool uids) {
  auto set = Ref<ClsMessageSet>::adopt(ClsMessageSet::createNew());
  if (set) set->setIds(ids, uids);
  return set;
}

}  // namespace

// ---- searching and sorting ----

// What one server knows as a charset, another one refuses. UTF-8 is known to nearly all.
bool ClsImap::runSearch(const char* command, std::string_view keys, const XString& criteria, std::string_view charset,
                        bool uid, ImapResultSet& answer, SocketParams& sp, LogBase& log) {
  const Criteria encoded = encodeCriteria(criteria, charset, log);
  const bool needsCharset = std::string_view(command) != "SEARCH";  // also for ASCII
  // For ASCII criteria, SORT and THREAD name the caller's charset, and SEARCH names none. This is
  // a view into encoded or charset, so both must outlive ask.
  const std::string_view named = trimmedView(encoded.charset.empty() && needsCharset ? charset : encoded.charset);
  const auto ask = [&] {
    return m_engine.searchSortOrThread(uid, command, named, keys, encoded.text, answer, sp, log);
  };
  bool answered = ask();
  // Asks once more, and only once, when the answer doesn't cover new mail yet. The first answer is
  // dropped, so that only the second is read.
  if (answered && answer.lacksNewMail(command)) {
    answer.getArray().deleteAll();
    answered = ask();
  }
  setLastResponseLines(answer);
  // Another attempt needs an answer that is not OK and a charset other than UTF-8. The call below
  // passes UTF-8, so it ends here and the recursion is one level deep.
  if (!answered || named.empty() || sameNoCase(named, kUtf8.name) || answer.isOK(false, log)) return answered;
  log.LogInfo("The server may not know this charset, or not all of the letters in it. Trying again with UTF-8...");
  answer.getArray().deleteAll();
  return runSearch(command, keys, criteria, kUtf8.name, uid, answer, sp, log);
}

// An empty Ref says that the search failed. A search that finds nothing gives a set without ids.
Ref<ClsMessageSet> ClsImap::searchToMessageSet(std::string_view criteria, bool uid, SocketParams& sp, LogBase& log) {
  XString text;
  text.setFromUtf8N(criteria.data(), criteria.size());
  log.LogDataX("criteria", text);
  log.LogDataQPSb("criteriaUtf8QP", text.getUtf8Sb());
  log.LogDataSb("connectedTo", m_connectedToHost);
  log.LogDataSb("selectedMailbox", m_selectedMailbox);
  log.LogDataBool("bUid", uid);
  ImapResultSet answer;
  if (!runSearch("SEARCH", {}, text, m_searchCharset.view(), uid, answer, sp, log)) return {};
  if (!judge(true, answer, "imapSearchResponse", log)) return {};  // also when it has found some before it stopped
  ExtIntArray ids;
  answer.getSearchMessageSet(ids, log);
  // Tells the session that these UIDs exist, so hearOf sends no NOOP before a later command for
  // them. Sequence numbers say nothing about UIDs and are left out.
  for (int i = 0; uid && i < ids.getSize(); ++i) noteKnown(uint32_t(ids.elementAt(i)));
  log.LogDataLong("numMessages", ids.getSize());
  return newSet(ids, uid);
}

// release() passes the reference on to the caller, who then owns the set.
ClsMessageSet* ClsImap::Search(const XString& criteria, bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "Search", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done<ClsMessageSet>(nullptr);
  logTimeouts(m_engine.m_readTimeout.inMs(), frame.log);
  return frame.done(searchToMessageSet(criteria.view(), bUid, frame.sp, frame.log).release());
}

ClsMessageSet* ClsImap::Sort(const XString& sortCriteria, const XString& charset, const XString& searchCriteria,
                             bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "Sort", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done<ClsMessageSet>(nullptr);
  logTimeouts(m_engine.m_readTimeout.inMs(), frame.log);
  std::string keys(sortCriteria.view());
  // The keys may come with or without parentheses: "(REVERSE DATE)" and "REVERSE DATE" are sent
  // alike.
  std::erase_if(keys, [](char c) { return c == '(' || c == ')'; });
  ImapResultSet answer;
  const bool answered =
      runSearch("SORT", trimmedView(keys), searchCriteria, charset.view(), bUid, answer, frame.sp, frame.log);
  if (!judge(answered, answer, "imapSortResponse", frame.log)) return frame.done<ClsMessageSet>(nullptr);
  ExtIntArray ids;
  answer.getSearchMessageSet(ids, frame.log);
  return frame.done(newSet(ids, bUid).release());
}

// Takes the UIDs from a fetch of all flags instead of a search, so no criteria or charset are
// involved.
ClsMessageSet* ClsImap::GetAllUids(ProgressEvent* events) {
  ImapFrame frame(*this, "GetAllUids", events, Needs::Mailbox);
  frame.quiet();
  if (!frame.begun()) return nullptr;
  ImapResultSet answer;
  bool answered = m_engine.fetchAllFlags(answer, frame.sp, frame.log);
  // The same single repeat for new mail as in runSearch, which this method doesn't use.
  if (answered && answer.lacksNewMail("FETCH")) {
    answer.getArray().deleteAll();
    answered = m_engine.fetchAllFlags(answer, frame.sp, frame.log);
  }
  setLastResponseLines(answer);
  if (!judge(answered, answer, "imapFetchResponse", frame.log)) {
    frame.log.LogError("FetchAll failed.");
    return nullptr;
  }
  ExtIntArray uids;
  answer.getUids(uids);
  frame.log.LogDataLong("numMessages", uids.getSize());
  return newSet(uids, true).release();
}

// ---- threads ----

// Appends the threads "(2)(3 6 (4 23)(44 7 96))" as arrays: "[2],[3,6,[4,23],[44,7,96]]".
static void appendThreads(ImapCursor threads, std::string& json, LogBase& log) {
  size_t depth = 0;
  const auto separate = [&] {
    // Looks at the last character, so json must not be empty. A comma also goes between the
    // threads of two answers, since they share one array.
    if (json.back() != '[') json += ',';
  };
  while (!threads.atEnd()) {
    if (uint32_t id; threads.skip('(')) {
      separate();
      json += '[';
      ++depth;
    } else if (depth > 0 && threads.skip(')')) {
      // Outside of a thread, a ")" or a number is an error, so depth can't fall below zero.
      json += ']';
      --depth;
    } else if (depth > 0 && threads.number(id)) {
      separate();
      json += std::to_string(id);
    } else {
      log.LogError("Expected to be at opening '(' of the next thread.");
      break;
    }
  }
  // Closes what is still open after a break, so that the JSON stays well formed: "(3 6 x" gives
  // "[3,6]".
  json.append(depth, ']');
}

ClsJsonObject* ClsImap::ThreadCmd(const XString& algorithm, const XString& charset, const XString& searchCriteria,
                                  bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "ThreadCmd", events, Needs::Mailbox);
  if (!frame.begun()) return frame.done<ClsJsonObject>(nullptr);
  LogBase& log = frame.log;
  logTimeouts(m_engine.m_readTimeout.inMs(), log);
  ImapResultSet answer;
  const bool answered =
      runSearch("THREAD", algorithm.view(), searchCriteria, charset.view(), bUid, answer, frame.sp, log);
  if (!judge(answered, answer, "threadResponse", log)) return frame.done<ClsJsonObject>(nullptr);

  std::string json = "{\"threads\":[";
  ImapCursor threads;
  // nextAnswer moves i on by itself. Without any THREAD answer the array stays empty.
  for (int i = 0; answer.nextAnswer(i, "THREAD", threads);) appendThreads(threads, json, log);
  json += "]}";
  auto result = Ref<ClsJsonObject>::adopt(ClsJsonObject::createNew());
  if (result) result->loadJson(json, log);
  return frame.done(result.release());
}

}  // namespace tolvane
