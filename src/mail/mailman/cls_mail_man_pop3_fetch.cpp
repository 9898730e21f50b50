// What a MailMan fetches from a POP3 server: single messages, headers, lists and whole mailboxes.
#include <algorithm>
#include <unordered_set>
#include <utility>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "mail/mailman/pop3_frame.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "mail/mime/mime_text.h"
#include "platform/system.h"

namespace tolvane {

constexpr int64_t kPerMessage = 300;  // of progress, beside its bytes

// ---- one message ----

// How large the message is, for the progress, and its UIDL, so that the script can ask for it again. A server that does
// not tell gives the message all the same.
bool ClsMailMan::Pop3Frame::prepareFetch(int32_t number, bool withUidl) {
  if (number < 0) return false;
  pop3.ensureSize(number, sp, log);
  if (withUidl) pop3.ensureUidl(number, sp, log);
  return pop3.isInTransaction();
}

// A message that has come since the session began is seen by the next one. But who asks for many that are gone must not
// log in for each of them.
bool ClsMailMan::Pop3Frame::openFor(std::span<const std::string> uidls) {
  constexpr int64_t kFreshMs = 10000;
  const uint32_t before = pop3.getSessionId();
  if (!openSession()) return false;
  const bool isNew = pop3.getSessionId() != before;
  const auto isListed = [this](const std::string& uidl) { return pop3.findUidl(uidl, sp, log) >= 0; };
  if (std::ranges::all_of(uidls, isListed)) return true;
  if (isAborted()) return false;
  const bool isFresh = isNew || monotonicMs() < pop3.m_freshUntil;
  if (pop3.isInTransaction() && (isFresh || pop3.hasDeletions() || pop3.hasNoUidls())) return true;
  pop3.sendQuit(sp, log);  // servers may lock the mailbox until they have seen the end
  if (!openSession() || !pop3.ensureUidls(sp, log)) return false;
  const bool foundAll = std::ranges::all_of(uidls, [this](auto& uidl) { return pop3.lookupUidl(uidl) >= 0; });
  pop3.m_freshUntil = foundAll ? 0 : monotonicMs() + kFreshMs;
  return true;
}

int32_t ClsMailMan::Pop3Frame::openWith(const XString& uidl) {
  log.LogDataX("uidl", uidl);
  const std::string wanted(uidl.view());
  const int32_t number = openFor({&wanted, 1}) ? pop3.lookupUidl(wanted) : -1;
  if (number < 0) log.LogError("Failed to get message number by UIDL");
  return number;
}

bool ClsMailMan::Pop3Frame::fetchMime(int32_t number, DataBuffer& out) {
  out.clear();
  if (!prepareFetch(number, false)) return false;
  progress.progressReset(std::max(pop3.getSize(number), kPerMessage), log);
  return pop3.fetchSingleMime(number, out, sp, log);
}

Ref<ClsEmail> ClsMailMan::Pop3Frame::fetchEmail(int32_t number) {
  if (!prepareFetch(number, true)) return {};
  progress.progressReset(std::max(pop3.getSize(number), kPerMessage), log);
  return pop3.fetchSingleFull(number, m_mailMan.m_autoUnwrapSecurity, *m_mailMan.getSystemCerts(), sp, log);
}

Ref<ClsEmail> ClsMailMan::Pop3Frame::fetchHeader(int32_t number, int32_t numBodyLines) {
  expect(3 * kCommand);
  return prepareFetch(number, true) ? pop3.fetchSingleHeader(number, numBodyLines, sp, log) : Ref<ClsEmail>();
}

ClsEmail* ClsMailMan::FetchByMsgnum(int32_t number, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchByMsgnum", events);
  frame.log.LogDataLong("msgnum", number);
  return frame.done(frame.hasSession() ? frame.fetchEmail(number).release() : nullptr);
}

ClsEmail* ClsMailMan::FetchEmail(const XString& uidl, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchEmail", events);
  return frame.done(frame.fetchEmail(frame.openWith(uidl)).release());
}

ClsEmail* ClsMailMan::GetFullEmail(ClsEmail* header, ProgressEvent* events) {
  Pop3Frame frame(*this, "GetFullEmail", events);
  if (!checkObjectArg(header, frame.log) || !frame.isFromHere(*header)) return frame.done<ClsEmail*>(nullptr);
  StringBuffer uidl;
  header->getUidlUtf8(uidl);
  uidl.trimWhitespace();
  if (uidl.isEmpty()) {
    frame.log.LogError("No X-UIDL header found");
    return frame.done<ClsEmail*>(nullptr);
  }
  Ref<ClsEmail> email = frame.fetchEmail(frame.openWith(XString(uidl.getString())));
  return frame.done(frame.isMessage(*header, email.get()) ? email.release() : nullptr);
}

bool ClsMailMan::FetchMime(const XString& uidl, DataBuffer& out, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchMime", events);
  return frame.done(frame.fetchMime(frame.openWith(uidl), out));
}

bool ClsMailMan::FetchMimeBd(const XString& uidl, ClsBinData* out, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchMimeBd", events);
  DataBuffer mime;
  return frame.done(checkObjectArg(out, frame.log) && frame.fetchMime(frame.openWith(uidl), mime) &&
                    out->takeBytes(mime));
}

bool ClsMailMan::FetchMimeByMsgnum(int32_t number, DataBuffer& out, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchMimeByMsgnum", events);
  out.clear();
  frame.log.LogDataLong("msgnum", number);
  return frame.done(frame.hasSession() && frame.fetchMime(number, out));
}

ClsEmail* ClsMailMan::FetchSingleHeader(int32_t numBodyLines, int32_t number, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchSingleHeader", events);
  frame.log.LogDataLong("msgNum", number);
  return frame.done(frame.openSession() ? frame.fetchHeader(number, numBodyLines).release() : nullptr);
}

ClsEmail* ClsMailMan::FetchSingleHeaderByUidl(int32_t numBodyLines, const XString& uidl, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchSingleHeaderByUidl", events);
  return frame.done(frame.fetchHeader(frame.openWith(uidl), numBodyLines).release());
}

// ---- lists ----

// A message that is damaged, or that another client has deleted meanwhile, must not hide those behind it. But a server
// that refuses several in a row has another reason.
bool ClsMailMan::Pop3Frame::isOnlyRefused() {
  constexpr int kMost = 3;
  return pop3.isInTransaction() && !isAborted() && ++m_numRefused < kMost;
}

// What came before a failure is the result. But a mailbox of which nothing came must not look like an empty one.
template <class List>
List* ClsMailMan::Pop3Frame::finish(const Ref<List>& list, int32_t count, bool isWhole) {
  if (isWhole) return done(Ref<List>(list).release());
  log.LogError("Not all messages could be fetched.");
  return doneInPart(count > 0 ? Ref<List>(list).release() : nullptr);
}

// What was handed over goes, also where the list broke off; nothing else does. An aborted call may have nobody left who
// takes its result.
bool ClsMailMan::Pop3Frame::deleteTaken(const std::vector<Taken>& taken) {
  if (isAborted() || (!pop3.isInTransaction() && !(openSession() && listMessages(false)))) return false;
  std::vector<int32_t> numbers;
  for (const Taken& message : taken) {
    const bool isSame = message.session == pop3.getSessionId();
    const int32_t number = isSame ? message.number : message.uidl.empty() ? -1 : pop3.lookupUidl(message.uidl);
    if (number < 0) return refuse("The messages can't be found again, and stay on the server.", log);
    numbers.push_back(number);
  }
  return pop3.markForDelete(numbers, sp, log) && endDeleting();
}

// The sizes and the UIDLs of all messages. A server without UIDLs is good enough where nobody asks by them.
bool ClsMailMan::Pop3Frame::listMessages(bool needsUidls) {
  if (!pop3.ensureSizes(sp, log)) return refuse("Failed to get message sizes", log);
  if (pop3.ensureUidls(sp, log) && !pop3.hasNoUidls()) return true;
  if (needsUidls || !pop3.hasNoUidls()) return refuse("Failed to get UIDLs", log);
  log.LogInfo("UIDL is not supported, continuing onward...");
  return true;
}

Ref<ClsEmailBundle> ClsMailMan::Pop3Frame::newBundle() {
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (bundle) bundle->setSystemCerts(m_mailMan.getSystemCerts());
  return bundle;
}

// After a failure: a new session, if the number still stands for the same message there.
bool ClsMailMan::Pop3Frame::reopenFor(int32_t number, const std::string& uidl, int64_t size) {
  pop3.closePopConnection(log);
  if (!openSession() || !listMessages(false)) return false;
  return (pop3.getUidl(number) == uidl && pop3.getSize(number) == size) ||
         refuse("The messages of the mailbox have changed.", log);
}

// Where the server takes no more than one question, there may be a new session afterwards.
size_t ClsMailMan::Pop3Frame::fetchAhead(std::span<const int32_t> numbers, Pop3::BodyLines lines) {
  const std::string uidl(pop3.getUidl(numbers[0]));
  const int64_t size = pop3.getSize(numbers[0]);
  const size_t n = pop3.fetchAhead(numbers, lines, sp, log);
  if (!pop3.isInTransaction() && !isAborted()) reopenFor(numbers[0], uidl, size);
  return n;
}

ClsEmailBundle* ClsMailMan::Pop3Frame::fetchFullEmails(std::span<const int32_t> numbers, bool remove) {
  const LogContextExitor context(log, "fetchFullEmails");
  const int64_t limit = m_mailMan.m_sizeLimit;
  int64_t total = 0;
  std::vector<int32_t> wanted;
  for (const int32_t number : numbers) {
    if (limit != 0 && pop3.getSize(number) > limit) {
      log.LogDataLong("aboveSizeLimit", number);
      continue;
    }
    wanted.push_back(number);
    total += kPerMessage + std::max<int64_t>(pop3.getSize(number), 0);
  }
  progress.progressReset(total, log);
  const Ref<ClsEmailBundle> bundle = newBundle();
  const Filter filter(m_mailMan.m_filter, log);
  if (!bundle || !filter.isReadable()) return done<ClsEmailBundle*>(nullptr);
  std::vector<Taken> taken;
  bool isWhole = true;
  size_t i = 0;
  for (size_t asked = 0; i < wanted.size() && !isAborted(); ++i) {
    const int32_t number = wanted[i];
    const auto fetch = [&] {
      return pop3.fetchSingleFull(number, m_mailMan.m_autoUnwrapSecurity, *m_mailMan.getSystemCerts(), sp, log);
    };
    if (i == asked) asked += fetchAhead(std::span(wanted).subspan(i), Pop3::kWhole);
    const std::string uidl(pop3.getUidl(number));
    const int64_t size = pop3.getSize(number);
    Ref<ClsEmail> email = fetch();
    if (!email && isOnlyRefused()) {
      isWhole = false;
      continue;
    }
    if (!email && !isAborted() && reopenFor(number, uidl, size)) email = fetch();
    if (!email) break;
    m_numRefused = 0;
    if (!filter.accepts(*email)) continue;
    if (!bundle->addEmailObject(email)) break;
    taken.push_back({number, pop3.getSessionId(), uidl});
  }
  isWhole = isWhole && i == wanted.size();
  const bool isDeleted = remove && deleteTaken(taken);
  return finish(bundle, int32_t(taken.size()), remove ? isDeleted && (isWhole || !taken.empty()) : isWhole);
}

bool ClsMailMan::Pop3Frame::openMailbox(std::vector<int32_t>& numbers) {
  if (!openSession() || !pop3.sendStat(sp, log) || !listMessages(false)) return false;
  numbers = pop3.getNumbers();
  log.LogDataUint32("numMessages", uint32_t(numbers.size()));
  return true;
}

ClsEmailBundle* ClsMailMan::Pop3Frame::fetchMailbox(bool remove) {
  std::vector<int32_t> numbers;
  if (!openMailbox(numbers)) return done<ClsEmailBundle*>(nullptr);
  std::span<const int32_t> wanted = numbers;
  if (const uint32_t most = m_mailMan.m_maxCount; most != 0 && most < numbers.size()) {
    log.LogInfo("Downloading last N messages according to MaxCount");
    log.LogDataUint32("maxCount", most);
    wanted = wanted.last(most);
  }
  return fetchFullEmails(wanted, remove);
}

ClsEmailBundle* ClsMailMan::CopyMail(ProgressEvent* events) {
  Pop3Frame frame(*this, "CopyMail", events);
  return frame.fetchMailbox(false);
}

ClsEmailBundle* ClsMailMan::TransferMail(ProgressEvent* events) {
  Pop3Frame frame(*this, "TransferMail", events);
  return frame.fetchMailbox(true);
}

ClsEmailBundle* ClsMailMan::Pop3Frame::fetchHeaders(std::span<const int32_t> numbers, int32_t numBodyLines) {
  const LogContextExitor context(log, "fetchHeaders");
  expect(kCommand * int64_t(numbers.size() + 1));
  const Ref<ClsEmailBundle> bundle = newBundle();
  const Filter filter(m_mailMan.m_filter, log);
  if (!bundle || !filter.isReadable()) return done<ClsEmailBundle*>(nullptr);
  bool isWhole = true;
  size_t i = 0;
  for (size_t asked = 0; i < numbers.size() && !isAborted(); ++i) {
    if (i == asked) asked += fetchAhead(numbers.subspan(i), numBodyLines);
    const Ref<ClsEmail> email = pop3.fetchSingleHeader(numbers[i], numBodyLines, sp, log);
    if (!email && isOnlyRefused()) {
      isWhole = false;
      continue;
    }
    if (!email || (filter.accepts(*email) && !bundle->addEmailObject(email))) break;
    m_numRefused = 0;
  }
  return finish(bundle, bundle->get_MessageCount(), isWhole && i == numbers.size());
}

ClsEmailBundle* ClsMailMan::GetAllHeaders(int32_t numBodyLines, ProgressEvent* events) {
  Pop3Frame frame(*this, "GetAllHeaders", events);
  std::vector<int32_t> numbers;
  if (!frame.openMailbox(numbers)) return frame.done<ClsEmailBundle*>(nullptr);
  if (m_maxCount != 0 && m_maxCount < numbers.size()) numbers.resize(m_maxCount);
  return frame.fetchHeaders(numbers, numBodyLines);
}

ClsEmailBundle* ClsMailMan::GetHeaders(int32_t numBodyLines, int32_t first, int32_t last, ProgressEvent* events) {
  Pop3Frame frame(*this, "GetHeaders", events);
  std::vector<int32_t> numbers;
  if (!frame.openMailbox(numbers)) return frame.done<ClsEmailBundle*>(nullptr);
  const int32_t count = int32_t(numbers.size());
  if (count == 0) return frame.done(frame.newBundle().release());
  first = std::clamp(first, 0, count - 1);
  last = std::clamp(last, first, count - 1);
  return frame.fetchHeaders(std::span<const int32_t>(numbers).subspan(size_t(first), size_t(last - first) + 1),
                            numBodyLines);
}

// `fetch` gets the number of each message that is there; false: it did not come.
template <class Fetch>
ClsMailMan::Pop3Frame::Came ClsMailMan::Pop3Frame::fetchByUidl(ClsStringArray* list, Pop3::BodyLines lines,
                                                               Fetch fetch) {
  if (!checkObjectArg(list, log)) return Came::None;
  std::vector<std::string> uidls = textsOf(*list);
  if (!openFor(uidls) || !pop3.sendStat(sp, log) || !listMessages(true)) return Came::None;
  std::erase_if(uidls, [&](const std::string& uidl) {
    if (pop3.lookupUidl(uidl) >= 0) return false;
    log.LogData("UidlNotFound", uidl.c_str());
    return true;
  });
  std::vector<int32_t> numbers;
  int64_t total = 0;
  for (const std::string& uidl : uidls) {
    numbers.push_back(pop3.lookupUidl(uidl));
    total += kPerMessage + std::max<int64_t>(pop3.getSize(numbers.back()), 0);
  }
  if (lines == Pop3::kWhole) {
    progress.progressReset(total, log);
  } else {
    expect(kCommand * int64_t(uidls.size()));
  }
  Came came = Came::All;
  for (size_t i = 0, asked = 0; i < numbers.size(); ++i) {
    if (isAborted()) return Came::Some;
    if (i == asked) asked += fetchAhead(std::span(numbers).subspan(i), lines);
    if (pop3.isMarked(numbers[i])) {
      log.LogData("alreadyMarkedForDelete", uidls[i].c_str());
    } else if (pop3.lookupUidl(uidls[i]) != numbers[i]) {
      return Came::Some;
    } else if (fetch(numbers[i])) {
      m_numRefused = 0;
    } else {
      came = Came::Some;
      if (!isOnlyRefused()) break;
    }
  }
  return came;
}

ClsEmailBundle* ClsMailMan::Pop3Frame::fetchBundle(ClsStringArray* uidls, Pop3::BodyLines lines) {
  const Ref<ClsEmailBundle> bundle = newBundle();
  if (!bundle) return done<ClsEmailBundle*>(nullptr);
  const Came came = fetchByUidl(uidls, lines, [&](int32_t number) {
    return bundle->addEmailObject(lines == Pop3::kWhole ? pop3.fetchSingleFull(number, m_mailMan.m_autoUnwrapSecurity,
                                                                               *m_mailMan.getSystemCerts(), sp, log)
                                                        : pop3.fetchSingleHeader(number, *lines, sp, log));
  });
  return finish(bundle, bundle->get_MessageCount(), came == Came::All);
}

ClsEmailBundle* ClsMailMan::FetchMultiple(ClsStringArray* uidls, ProgressEvent* events) {
  return Pop3Frame(*this, "FetchMultiple", events).fetchBundle(uidls, Pop3::kWhole);
}

ClsEmailBundle* ClsMailMan::FetchMultipleHeaders(ClsStringArray* uidls, int32_t numBodyLines, ProgressEvent* events) {
  return Pop3Frame(*this, "FetchMultipleHeaders", events).fetchBundle(uidls, numBodyLines);
}

ClsStringArray* ClsMailMan::Pop3Frame::fetchMimeList(ClsStringArray* uidls, bool remove) {
  const auto texts = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!texts) return done<ClsStringArray*>(nullptr);
  std::vector<Taken> taken;
  std::unordered_set<int32_t> seen;  // a list may name a message twice
  const Came came = fetchByUidl(uidls, Pop3::kWhole, [&](int32_t number) {
    if (remove && !seen.insert(number).second) return true;
    DataBuffer mime;
    XString text;
    if (!pop3.fetchSingleMime(number, mime, sp, log) || !mimeToText(mime, text)) return false;
    texts->appendReady(text.getUtf8Sb());
    taken.push_back({number, pop3.getSessionId(), std::string(pop3.getUidl(number))});
    return true;
  });
  const bool isDeleted = remove && !taken.empty() && deleteTaken(taken);
  return finish(texts, int32_t(taken.size()), isDeleted || (came == Came::All && (!remove || taken.empty())));
}

ClsStringArray* ClsMailMan::FetchMultipleMime(ClsStringArray* uidls, ProgressEvent* events) {
  Pop3Frame frame(*this, "FetchMultipleMime", events);
  return frame.fetchMimeList(uidls, false);
}

ClsStringArray* ClsMailMan::TransferMultipleMime(ClsStringArray* uidls, ProgressEvent* events) {
  Pop3Frame frame(*this, "TransferMultipleMime", events);
  return frame.fetchMimeList(uidls, true);
}

// ---- what is there ----

ClsStringArray* ClsMailMan::GetUidls(ProgressEvent* events) {
  Pop3Frame frame(*this, "GetUidls", events);
  std::string lines;
  if (!frame.openSession() || !m_pop3.listUidls(frame.sp, frame.log, &lines))
    return frame.done<ClsStringArray*>(nullptr);
  auto uidls = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (uidls) {
    uidls->put_Unique(true);
    uidls->LoadFromText(XString(lines.c_str()));
  }
  return frame.done(uidls.release());
}

bool ClsMailMan::GetMailboxInfoXml(XString& out, ProgressEvent* events) {
  Pop3Frame frame(*this, "GetMailboxInfoXml", events);
  out.clear();
  if (!frame.openSession()) return frame.done(false);
  frame.expect(3 * Pop3Frame::kCommand);
  if (!m_pop3.ensureStat(frame.sp, frame.log)) return frame.done(refuse("Failed to get mailbox stats", frame.log));
  if (!frame.listMessages(false)) return frame.done(false);
  std::string xml = "<mailbox count=\"" + std::to_string(m_pop3.getCount()) + "\" size=\"" +
                    std::to_string(m_pop3.getTotalSize()) + "\">\r\n";
  for (const int32_t number : m_pop3.getNumbers()) {
    const int64_t size = m_pop3.getSize(number);
    StringBuffer uidl(m_pop3.getUidl(number));
    if (uidl.isEmpty()) continue;
    uidl.escapeXmlChars();
    xml.append("<email uidl=\"").append(uidl.view()).append("\" size=\"") += std::to_string(size) + "\" />\r\n";
  }
  xml += "</mailbox>";
  out.setFromUtf8N(xml.data(), xml.size());
  return frame.done(true);
}

}  // namespace tolvane
