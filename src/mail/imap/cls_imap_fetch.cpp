// Fetching messages: as e-mails, in bundles, as MIME, their headers and flags, and single attachments.
#include <algorithm>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>

#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "mail/imap/cls_message_set.h"
#include "mail/imap/imap_email_fields.h"
#include "mail/imap/imap_frame.h"
#include "mail/message/cls_email_bundle.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"

namespace tolvane {

namespace {

constexpr char kBadStart[] = "Invalid starting sequence number.  IMAP sequence numbers begin at 1 (not 0).";
constexpr char kNoSize[] = "Failed to get size for progress monitoring";
constexpr size_t kIdsPerCommand = 1000;

bool checkId(int32_t id, bool uid, LogBase& log) {
  log.LogDataLong("msgId", id);
  log.LogDataBool("bUid", uid);
  return isMessageNumber(uint32_t(id), uid, log);
}

// The ids in pieces that fit into a command. The function is false to end the work.
template <class Use>
bool forPieces(const ImapIds& ids, Use use) {
  for (size_t i = 0; i < ids.list.size(); i += kIdsPerCommand) {
    const size_t count = std::min(kIdsPerCommand, ids.list.size() - i);
    if (!use(ImapMessages(ClsMessageSet::compact(ids.list.data() + i, count), ids.uids))) return false;
  }
  return true;
}

bool wantsTotal(ProgressEvent* events) { return events && events->wantsPercent(); }

}  // namespace

// ---- sequence numbers ----

// Servers refuse a range that ends behind the last message, and hang up on who keeps asking.
bool ClsImap::isBehindLast(uint32_t id, bool uid) const {
  return !uid && m_mailboxSelected && id > m_engine.m_numMessages;
}

ImapIds ClsImap::withoutThoseBehindLast(const ImapIds& ids, LogBase& log) const {
  ImapIds there = ids;
  if (std::erase_if(there.list, [&](uint32_t id) { return isBehindLast(id, ids.uids); }) > 0) {
    log.LogInfo("Some of the sequence numbers are behind the last message.");
    log.LogDataUint32("NumMessages", m_engine.m_numMessages);
  }
  return there;
}

int32_t ClsImap::countToLast(int32_t first, int32_t count) const {
  const int64_t last = m_engine.m_numMessages;
  return first > 0 && first <= last ? int32_t(std::min<int64_t>(count, last - first + 1)) : count;
}

// ---- sizes and summaries ----

bool ClsImap::fetchSize(const ImapIds& ids, ImapFrame& frame) {
  int64_t total = 0;
  const bool ok = forPieces(withoutThoseBehindLast(ids, frame.log), [&](const ImapMessages& messages) {
    ImapResultSet answer;
    const bool answered = m_engine.fetchMultipleSummaries(messages, "RFC822.SIZE", answer, frame.sp, frame.log);
    setLastResponseLines(answer);
    ImapCursor items;
    for (int i = 0; answer.nextAnswer(i, "FETCH", items);) {
      items.skip('(');
      uint32_t size = 0;
      for (std::string_view name; items.nextItem(name);) {
        if (!(sameNoCase(name, "RFC822.SIZE") ? items.number(size) : items.skipValue())) break;
      }
      total += size;
    }
    return answered;
  });
  if (!ok) return refuse(kNoSize, frame.log);
  frame.progress.progressReset(total, frame.log);
  return true;
}

bool ClsImap::takeSummaries(const ImapResultSet& answer, ExtPtrArray& summaries, LogBase& log) {
  setLastResponseLines(answer);
  const int before = summaries.getSize();
  return answer.parseMultipleSummaries(summaries, log) &&
         (summaries.getSize() > before || judge(true, answer, "imapFetchSummaryResponse", log));
}

bool ClsImap::fetchStructures(const ImapMessages& messages, ExtPtrArray& summaries, std::vector<uint32_t>& numbers,
                              SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "FetchMultipleSummaries");
  ImapResultSet answer;
  if (!m_engine.fetchMultipleSummaries(messages, _qxImap::kStructureItems, answer, sp, log)) {
    setLastResponseLines(answer);
    return false;
  }
  const int before = summaries.getSize();
  if (!takeSummaries(answer, summaries, log)) return false;
  std::unordered_map<uint32_t, uint32_t> byUid;
  ImapCursor told;
  uint32_t number;
  for (int i = 0; answer.nextAnswer(i, "FETCH", told, &number);) {
    uint32_t uid = 0;
    told.skip('(');
    for (std::string_view name; uid == 0 && told.nextItem(name);) {
      if (!(sameNoCase(name, "UID") ? told.number(uid) : told.skipValue())) break;
    }
    if (uid != 0) byUid[uid] = number;
  }
  for (int i = before; i < summaries.getSize(); ++i) {
    numbers.push_back(byUid[static_cast<ImapMsgSummary*>(summaries.elementAt(i))->m_uid]);
  }
  return true;
}

// With the structures of the messages where attachments stay on the server.
bool ClsImap::planFetch(const ImapIds& ids, FetchPlan& plan, const char* error, ImapFrame& frame) {
  plan.summaries.ownsObjects = true;
  plan.messages.reserve(ids.list.size());
  for (const uint32_t id : ids.list) plan.messages.push_back({.id = id, .uid = ids.uids, .summary = nullptr});
  plan.withSummaries = !m_engine.m_autoDownloadAttachments;
  if (!plan.withSummaries) return true;
  std::vector<uint32_t> numbers;
  if (!forPieces(withoutThoseBehindLast(ids, frame.log), [&](const ImapMessages& messages) {
        return fetchStructures(messages, plan.summaries, numbers, frame.sp, frame.log);
      })) {
    return refuse(error, frame.log);
  }
  std::unordered_map<uint32_t, ImapMsgSummary*> byId;
  for (int i = 0; i < plan.summaries.getSize(); ++i) {
    auto* const summary = static_cast<ImapMsgSummary*>(plan.summaries.elementAt(i));
    byId[ids.uids ? summary->m_uid : numbers[size_t(i)]] = summary;
  }
  for (auto& message : plan.messages) {
    const auto found = byId.find(message.id);
    if (found != byId.end()) message.summary = found->second;
  }
  return true;
}

// ---- messages ----

bool ClsImap::fetchSingleComplete(uint32_t id, bool uid, ImapMsgSummary* summary, ImapFetched& message,
                                  SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchSingleComplete");
  log.LogDataBool("autoDownloadAttachments", m_engine.m_autoDownloadAttachments);
  const bool ok = m_engine.fetchComplete(id, uid, summary, message, sp, log);
  setLastResponse(message.response.view());
  return ok;
}

static ClientFields fetchedFields(uint32_t id, bool uid, const ImapMsgSummary* summary, const ImapFetched& message) {
  ClientFields fields = placeFields(id, uid);
  if (!message.internalDate.isEmpty()) fields.add("qxx-imap-internaldate", message.internalDate.view());
  addFlagFields(message.flags, fields);
  if (summary) addAttachmentFields(*summary, true, fields);
  return fields;
}

ClsEmail* ClsImap::FetchSingle(int32_t msgId, bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingle", events);
  const uint32_t id = uint32_t(msgId);
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) ||
      (wantsTotal(events) && !fetchSize({.list = {id}, .uids = bUid}, frame))) {
    return frame.done<ClsEmail>(nullptr);
  }
  ImapMsgSummary summary;
  ImapMsgSummary* const withStructure = m_engine.m_autoDownloadAttachments ? nullptr : &summary;
  ImapFetched message;
  if (!fetchSingleComplete(id, bUid, withStructure, message, frame.sp, frame.log)) return frame.done<ClsEmail>(nullptr);
  frame.progress.consumeRemaining(frame.log);
  _clsEmailContainer mail;
  mail.setReceived(message.mime, fetchedFields(id, bUid, withStructure, message));
  Ref<ClsEmail> email = mail.getFromEmailContainer(*getSystemCerts(), frame.log);
  if (!email) frame.log.LogError("Failed to load MIME");
  return frame.done(email.release());
}

bool ClsImap::fetchSingleToDb(int32_t id, bool uid, DataBuffer& out, ImapFrame& frame, ProgressEvent* events) {
  const LogContextExitor context(frame.log, "fetchSingleToDb");
  if (!checkId(id, uid, frame.log) ||
      (wantsTotal(events) && !fetchSize({.list = {uint32_t(id)}, .uids = uid}, frame))) {
    return false;
  }
  ImapFetched message;
  if (!fetchSingleComplete(uint32_t(id), uid, nullptr, message, frame.sp, frame.log)) return false;
  frame.progress.consumeRemaining(frame.log);
  return out.takeData(message.mime);
}

// The text of a message whose bytes are in a charset of their own, as some that are not encoded for the transfer.
static bool takeMimeText(DataBuffer& mime, XString& out, LogBase& log) {
  const std::string_view text = mime.view();
  const size_t found = findNoCase(text, "charset=");
  if (findNoCase(text.substr(0, 20000), "Content-Transfer-Encoding: 8bit") == text.npos || found == text.npos) {
    return out.takeUtf8Db(mime);
  }
  const std::string_view rest = text.substr(found + 8);
  const std::string charset(rest.substr(0, rest.find_first_of("; \t\r\n")));
  log.LogData("sbCharset", charset.c_str());
  return out.setFromDbCharset(charset.c_str(), mime, &log);
}

bool ClsImap::FetchSingleAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleAsMime", events);
  DataBuffer mime;
  return frame.done(frame.begun() && fetchSingleToDb(msgId, bUid, mime, frame, events) &&
                    takeMimeText(mime, out, frame.log));
}

bool ClsImap::FetchSingleAsMimeSb(int32_t msgId, bool bUid, ClsStringBuilder* out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleAsMimeSb", events);
  DataBuffer mime;
  XString text;
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchSingleToDb(msgId, bUid, mime, frame, events) && takeMimeText(mime, text, frame.log) &&
                    out->SetString(text));
}

bool ClsImap::FetchSingleBd(int32_t msgId, bool bUid, ClsBinData* out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleBd", events);
  DataBuffer mime;
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchSingleToDb(msgId, bUid, mime, frame, events) && out->takeBytes(mime));
}

// ---- many messages ----

// Asks for the next messages of the plan with one command: fewer when the last ones were large. Those that don't come
// are asked for one by one. The result is the index behind them.
size_t ClsImap::fetchAhead(const FetchPlan& plan, size_t first, size_t& atOnce, FetchedMessages& fetched,
                           ImapFrame& frame) {
  const size_t end = std::min(first + atOnce, plan.messages.size());
  const bool uids = plan.messages[first].uid;
  std::vector<uint32_t> numbers;
  std::vector<size_t> places;
  for (size_t i = first; i < end; ++i) {
    const FetchPlan::Message& wanted = plan.messages[i];
    if (wanted.uid != uids || wanted.id == 0 || isBehindLast(wanted.id, uids)) continue;
    numbers.push_back(wanted.id);
    places.push_back(i);
  }
  if (plan.withSummaries || numbers.size() < 2) return end;  // else their structures decide what to ask for
  StringBuffer response;
  FetchedMessages messages =
      m_engine.fetchTogether({ClsMessageSet::compact(numbers), uids}, numbers, response, frame.sp, frame.log);
  setLastResponse(response.view());
  size_t total = 1;
  for (size_t i = 0; i < places.size(); ++i) {
    if (messages[i]) total += messages[i]->mime.getSize();
    fetched[places[i]] = std::move(messages[i]);
  }
  constexpr size_t kMostBytes = 16 << 20, kMostMessages = 100;
  atOnce = std::clamp<size_t>(places.size() * kMostBytes / total, 2, kMostMessages);
  return end;
}

// Each message of the plan goes to the function. Those that can't be fetched are passed over, unless the connection is
// lost, or the function wants to know. False: nothing came, and there is no connection any more.
template <class Use>
bool ClsImap::fetchPlanned(const FetchPlan& plan, ImapFrame& frame, Use use) {
  bool any = false;
  FetchedMessages fetched(plan.messages.size());
  for (size_t i = 0, asked = 0, atOnce = 10; i < plan.messages.size(); ++i) {
    if (i == asked) asked = fetchAhead(plan, i, atOnce, fetched, frame);
    const FetchPlan::Message& wanted = plan.messages[i];
    ImapMsgSummary own;
    ImapMsgSummary* const summary = wanted.summary ? wanted.summary : plan.withSummaries ? &own : nullptr;
    std::unique_ptr<ImapFetched> message = std::move(fetched[i]);
    if (!message && !isBehindLast(wanted.id, wanted.uid)) {
      message = std::make_unique<ImapFetched>();
      if (!fetchSingleComplete(wanted.id, wanted.uid, summary, *message, frame.sp, frame.log)) message.reset();
    }
    any = any || message;
    if (!use(wanted, summary, message.get())) return any;
    if (!message && !m_engine.isConnected(frame.log)) return any;
  }
  frame.progress.consumeRemaining(frame.log);
  return true;
}

ClsEmailBundle* ClsImap::FetchBundle(ClsMessageSet* messages, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchBundle", events);
  LogBase& log = frame.log;
  if (!frame.begun() || !checkObjectArg(messages, log)) return frame.done<ClsEmailBundle>(nullptr);
  const ImapIds ids = messages->getIds();
  log.LogDataBool("AutoDownloadAttachments", m_engine.m_autoDownloadAttachments);
  FetchPlan plan;
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (!bundle || (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchBundle)", frame)) {
    return frame.done<ClsEmailBundle>(nullptr);
  }
  log.LogDataLong("numMessagesToDownload", int32_t(plan.messages.size()));
  for (FetchPlan::Message& message : plan.messages) {  // where the UIDs are known, the e-mails tell them
    if (message.summary) message = {.id = message.summary->m_uid, .uid = true, .summary = message.summary};
  }
  std::erase_if(plan.messages, [&](const FetchPlan::Message& message) {
    return message.uid && message.id == UINT32_MAX && !refuse("Invalid UID", log);
  });
  bundle->setSystemCerts(getSystemCerts());
  const bool ok = fetchPlanned(plan, frame, [&](const auto& wanted, auto* summary, ImapFetched* message) {
    if (message) bundle->addReceived(message->mime, fetchedFields(wanted.id, wanted.uid, summary, *message));
    return true;
  });
  log.LogDataLong("BundleCount", bundle->get_MessageCount());
  return frame.done(ok ? bundle.release() : nullptr);
}

ClsStringArray* ClsImap::FetchBundleAsMime(ClsMessageSet* messages, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchBundleAsMime", events);
  frame.quiet();
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return nullptr;
  const ImapIds ids = messages->getIds();
  FetchPlan plan;
  auto texts = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!texts || (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchBundleAsMime)", frame)) {
    return nullptr;
  }
  const bool ok = fetchPlanned(plan, frame, [&](const auto&, auto*, ImapFetched* message) {
    return !message || texts->appendUtf8(message->mime.view());
  });
  return ok ? texts.release() : nullptr;
}

static bool makeRange(int32_t first, int32_t count, const char* badCount, const char* tag, ImapIds& ids, LogBase& log) {
  if (first < 1) return refuse(kBadStart, log);
  if (count < 1) {
    log.LogError(badCount);
    log.LogDataLong(tag, count);
    return false;
  }
  ids.uids = false;
  constexpr int32_t kMost = 1 << 24;  // no mailbox has so many messages
  for (int32_t i = 0; i < std::min(count, kMost); ++i) ids.list.push_back(uint32_t(first) + uint32_t(i));
  return true;
}

ClsEmailBundle* ClsImap::fetchSequence(const char* method, int32_t first, int32_t count, ClsMessageSet* failed,
                                       ClsMessageSet* fetched, ProgressEvent* events) {
  ImapFrame frame(*this, method, events);
  LogBase& log = frame.log;
  ImapIds ids, missing{.list = {}, .uids = false}, found = missing;
  FetchPlan plan;
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (!bundle || !frame.begun() ||
      !makeRange(first, failed ? count : countToLast(first, count), "Invalid fetchCount.", "fetchCount", ids, log) ||
      (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchSequence)", frame)) {
    return frame.done<ClsEmailBundle>(nullptr);
  }
  bundle->setSystemCerts(getSystemCerts());
  fetchPlanned(plan, frame, [&](const auto& wanted, auto* summary, ImapFetched* message) {
    (message ? found : missing).list.push_back(wanted.id);
    if (message) bundle->addReceived(message->mime, fetchedFields(wanted.id, false, summary, *message));
    return true;
  });
  const bool any = !found.list.empty();
  log.LogDataLong("SuccessCount", int32_t(found.list.size()));
  if (failed) failed->setIds(std::move(missing));
  if (fetched) fetched->setIds(std::move(found));
  return frame.done(any ? bundle.release() : nullptr);
}

ClsEmailBundle* ClsImap::FetchSequence(int32_t startSeqNum, int32_t count, ProgressEvent* events) {
  return fetchSequence("FetchSequence", startSeqNum, count, nullptr, nullptr, events);
}

ClsEmailBundle* ClsImap::FetchChunk(int32_t startSeqNum, int32_t count, ClsMessageSet* failed, ClsMessageSet* fetched,
                                    ProgressEvent* events) {
  if (!checkMagic(failed) || !checkMagic(fetched)) return nullptr;
  return fetchSequence("FetchChunk", startSeqNum, count, failed, fetched, events);
}

ClsStringArray* ClsImap::FetchSequenceAsMime(int32_t startSeqNum, int32_t count, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSequenceAsMime", events);
  ImapIds ids;
  FetchPlan plan;
  auto texts = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!texts || !frame.begun() ||
      !makeRange(startSeqNum, countToLast(startSeqNum, count), "Invalid count", "count", ids, frame.log) ||
      (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchSequenceAsMime)", frame)) {
    return frame.done<ClsStringArray>(nullptr);
  }
  fetchPlanned(plan, frame, [&](const auto&, auto*, ImapFetched* message) {  // up to the first one that is missing
    return message && !message->mime.isEmpty() && texts->appendUtf8(message->mime.view());
  });
  const int32_t numFetched = texts->get_Count();
  frame.log.LogDataLong("SuccessCount", numFetched);
  return frame.done(numFetched > 0 ? texts.release() : nullptr);
}

// ---- headers and flags ----

bool ClsImap::fetchSummary(int32_t id, bool uid, ImapMsgSummary& summary, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchSummary");
  ImapResultSet answer;
  const bool answered = m_engine.fetchMultipleSummaries({uint32_t(id), uid}, _qxImap::kSummaryItems, answer, sp, log);
  setLastResponseLines(answer);
  return (judge(answered, answer, "imapFetchSummaryResponse", log) &&
          answer.parseSummary(uint32_t(id), uid, summary, log)) ||
         refuse("Failed to fetch email summary", log);
}

// The e-mail of a header alone.
static void takeHeader(const ImapMsgSummary& summary, DataBuffer& out) {
  std::string_view header = summary.m_header.view();
  header.remove_prefix(std::min(header.find_first_not_of("\r\n"), header.size()));
  header = header.substr(0, header.find_last_not_of("\r\n") + 1);
  out.append(header);
  out.append("\r\n\r\n");
}

ClsEmail* ClsImap::FetchSingleHeader(int32_t msgId, bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleHeader", events);
  ImapMsgSummary summary;
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) || !fetchSummary(msgId, bUid, summary, frame.sp, frame.log)) {
    return frame.done<ClsEmail>(nullptr);
  }
  DataBuffer header;
  takeHeader(summary, header);
  _clsEmailContainer mail;
  mail.setReceived(header, summaryFields(summary, false));
  return frame.done(mail.getHeaderOrFullEmail(*getSystemCerts(), frame.log).release());
}

bool ClsImap::FetchSingleHeaderAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleHeaderAsMime", events);
  frame.quiet();
  ImapMsgSummary summary;
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) || !fetchSummary(msgId, bUid, summary, frame.sp, frame.log))
    return false;
  const std::string_view header = summary.m_header.view();
  const size_t start = std::min(header.find_first_not_of("\r\n"), header.size());
  return out.setFromUtf8N(header.data() + start, header.size() - start);
}

bool ClsImap::FetchFlags(int32_t msgId, bool bUid, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchFlags", events);
  ImapFlags flags;
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) ||
      !fetchFlags(uint32_t(msgId), bUid, flags, frame.sp, frame.log)) {
    return frame.done(false);
  }
  StringBuffer text;
  flags.toString(text);
  return frame.done(out.takeUtf8Sb(text));
}

bool ClsImap::fetchFlags(uint32_t id, bool uid, ImapFlags& flags, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchFlags");
  ImapResultSet answer;
  const bool answered = m_engine.fetchMessageFlags(id, uid, answer, sp, log);
  setLastResponseLines(answer);
  return answered && (answer.getFlags(id, uid, flags) || refuse("The server has sent no flags of this message.", log));
}

ClsEmailBundle* ClsImap::fetchHeaders(const ImapIds& ids, const char* error, ImapFrame& frame) {
  constexpr int64_t kUsualSize = 2830;
  frame.progress.progressReset(int64_t(ids.list.size()) * kUsualSize + 2000, frame.log);
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (!bundle) return nullptr;
  bundle->setSystemCerts(getSystemCerts());
  // The headers of one answer are read while the server looks up the next ones.
  std::unique_ptr<ImapResultSet> received;
  const auto takeHeaders = [&] {
    const std::unique_ptr<ImapResultSet> answer = std::move(received);
    ExtPtrArray summaries;
    summaries.ownsObjects = true;
    if (answer && !takeSummaries(*answer, summaries, frame.log)) return false;
    for (int i = 0; i < summaries.getSize(); ++i) {
      const auto& summary = *static_cast<ImapMsgSummary*>(summaries.elementAt(i));
      DataBuffer header;
      takeHeader(summary, header);
      bundle->addReceived(header, summaryFields(summary, true));
    }
    return true;
  };
  const bool ok = forPieces(ids, [&](const ImapMessages& messages) {
    const LogContextExitor context(frame.log, "FetchMultipleSummaries");
    auto answer = std::make_unique<ImapResultSet>();
    const bool answered =
        m_engine.fetchMultipleSummaries(messages, _qxImap::kSummaryItems, *answer, frame.sp, frame.log, takeHeaders);
    takeHeaders();  // if the command could not be sent
    if (!answered) {
      setLastResponseLines(*answer);
      return refuse(error, frame.log);
    }
    LogNull quiet;
    const bool isRefused = !answer->isOK(false, quiet);
    received = std::move(answer);
    return !isRefused || takeHeaders() || refuse(error, frame.log);
  });
  takeHeaders();
  frame.log.LogDataLong("numHeadersFetched", bundle->get_MessageCount());
  if (!ok && bundle->get_MessageCount() == 0) return nullptr;
  frame.progress.consumeRemaining(frame.log);
  return bundle.release();
}

ClsEmailBundle* ClsImap::FetchHeaders(ClsMessageSet* messages, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchHeaders", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done<ClsEmailBundle>(nullptr);
  const ImapIds ids = messages->getIds();
  frame.log.LogDataLong("messageCount", int32_t(ids.list.size()));
  frame.log.LogData("fetchMethod", ids.uids ? "Fetching headers by UID" : "Fetching headers by sequence numbers");
  return frame.done(fetchHeaders(ids, "Failed to fetch multiple summaries", frame));
}

ClsEmailBundle* ClsImap::FetchSequenceHeaders(int32_t startSeqNum, int32_t count, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSequenceHeaders", events);
  ImapIds ids;
  if (!frame.begun() ||
      !makeRange(startSeqNum, countToLast(startSeqNum, count), "Invalid fetchCount", "fetchCount", ids, frame.log))
    return frame.done<ClsEmailBundle>(nullptr);
  return frame.done(fetchHeaders(ids, "Failed to fetch sequence range of summaries", frame));
}

// ---- attachments ----

static bool decodeAttachmentData(const std::string& encoding, DataBuffer& data, LogBase& log) {
  const std::string_view text = data.view();
  DataBuffer decoded;
  if (sameNoCase(encoding, "base64")) {
    const size_t header = text.find(':') == text.npos ? text.npos : text.find("\r\n\r\n");
    const std::string_view body = header == text.npos ? text : text.substr(header + 4);
    if (!ContentCoding::decodeBase64(body.data(), body.size(), decoded))
      return refuse("Failed to decode from base64.", log);
  } else if (sameNoCase(encoding, "quoted-printable") && !text.empty()) {
    if (!ContentCoding().decodeQuotedPrintable(text.data(), text.size(), decoded))
      return refuse("Failed to decode from quoted-printable.", log);
  } else {
    return true;
  }
  return data.takeData(decoded);
}

bool ClsImap::fetchAttachmentToDb(ClsEmail& email, int32_t index, DataBuffer& out, ImapFrame& frame) {
  LogBase& log = frame.log;
  log.LogDataLong("attachIndex", index);
  {
    const CritSecExitor lock(&email);
    LogNull quiet;
    StringBuffer type;
    if (email.getAttachmentData(index, out, type, quiet) && !out.isEmpty()) {
      log.LogInfo("Attachment is already downloaded and available.");
      return true;
    }
  }
  ImapPlace place;
  ImapAttachmentInfo info;
  if (!getUidFromEmail(email, place, log) || !getAttachmentInfo(email, index, info, log)) return false;
  log.LogDataUint32("uid", place.id);
  log.LogDataBool("bIsUid", place.uid);
  log.LogData("attachmentFilename", info.filename.c_str());
  log.LogData("attachmentMsgPart", info.partNumber.c_str());
  log.LogData("attachmentEncoding", info.encoding.c_str());
  log.LogDataUint32("attachmentSize", info.size);
  frame.progress.progressReset(info.size, log);
  StringBuffer response;
  const bool fetched = m_engine.fetchAttachment(place.id, place.uid, info.partNumber, response, out, frame.sp, log);
  setLastResponse(response.view());
  if (!fetched) return false;
  frame.progress.consumeRemaining(log);
  const bool decoded = decodeAttachmentData(info.encoding, out, log);
  log.LogDataUint32("decodedSize", out.getSize());
  return decoded;
}

bool ClsImap::fetchAttachmentText(ClsEmail& email, int32_t index, const XString& charset, XString& out,
                                  ImapFrame& frame) {
  frame.log.LogDataX("charset", charset);
  {
    const CritSecExitor lock(&email);
    LogNull quiet;
    if (email.getAttachmentString(index, charset.getUtf8(), false, out, quiet) && !out.isEmpty()) {
      frame.log.LogInfo("Attachment is already downloaded and available.");
      return true;
    }
  }
  if (codePageFromName(charset.getUtf8()) == 0) return refuse("Unrecognized charset.", frame.log);
  DataBuffer bytes;
  return fetchAttachmentToDb(email, index, bytes, frame) &&
         (bytes.isEmpty() || out.setFromDbCharset(charset.getUtf8(), bytes, &frame.log));
}

bool ClsImap::FetchAttachment(ClsEmail* email, int32_t index, const XString& saveToPath, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "FetchAttachment", events);
  if (!frame.begun()) return frame.done(false);
  LogBase& log = frame.log;
  log.LogDataX("saveToPath", saveToPath);
  bool couldNotTell = false;
  const bool isDirectory = FileSys::IsExistingDirectory(saveToPath, couldNotTell);
  log.LogDataBool("isExistingDirectory", isDirectory);
  if (isDirectory) {
    const CritSecExitor lock(email);
    LogNull quiet;
    if (email->getAttachmentSize(index, quiet) > 0 && email->saveAttachmentToDir(index, saveToPath, quiet)) {
      log.LogInfo("Attachment is already downloaded and available.");
      return frame.done(true);
    }
  }
  XString target;
  target.copyFromX(saveToPath);
  if (isDirectory) {  // under its own name, which must not lead elsewhere
    ImapAttachmentInfo info;
    XString name, last;
    if (!getAttachmentInfo(*email, index, info, log)) return frame.done(false);
    name.setFromUtf8(info.filename.c_str());
    FileSys::getFinalPathPart(name, last);
    if (last.isEmpty() || !FileSys::combineInside(saveToPath, last, target))
      return frame.done(refuse("The attachment has no usable filename.", log));
  }
  DataBuffer bytes;
  if (!fetchAttachmentToDb(*email, index, bytes, frame)) return frame.done(false);
  log.LogDataX("savingToFile", target);
  return frame.done(FileSys::writeFileDb(target.getUtf8(), bytes, &log));
}

bool ClsImap::FetchAttachmentBd(ClsEmail* email, int32_t index, ClsBinData* out, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "FetchAttachmentBd", events);
  DataBuffer bytes;
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchAttachmentToDb(*email, index, bytes, frame) && out->takeBytes(bytes));
}

bool ClsImap::FetchAttachmentBytes(ClsEmail* email, int32_t index, DataBuffer& out, ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "FetchAttachmentBytes", events);
  return frame.done(frame.begun() && fetchAttachmentToDb(*email, index, out, frame));
}

bool ClsImap::FetchAttachmentSb(ClsEmail* email, int32_t index, const XString& charset, ClsStringBuilder* out,
                                ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "FetchAttachmentSb", events);
  XString text;
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchAttachmentText(*email, index, charset, text, frame) && out->SetString(text));
}

bool ClsImap::FetchAttachmentString(ClsEmail* email, int32_t index, const XString& charset, XString& out,
                                    ProgressEvent* events) {
  if (!checkMagic(email)) return false;
  ImapFrame frame(*this, "FetchAttachmentString", events);
  return frame.done(frame.begun() && fetchAttachmentText(*email, index, charset, out, frame));
}

// ---- what a fetched e-mail knows ----

bool ClsImap::GetMailAttachFilename(ClsEmail* email, int32_t index, XString& out) {
  if (!checkMagic(email)) return false;
  MethodFrame frame(*this, "GetMailAttachFilename");
  const std::string field = attachmentField("nm", index);
  if (email->getHeaderFieldX(field.c_str(), out, frame.log)) out.trim2();
  if (!out.isEmpty()) return frame.done(true);
  frame.log.LogInfo((field + " header is not present or empty").c_str());
  const CritSecExitor lock(email);
  return frame.done(email->getAttachmentFilename(index, out, frame.log) && !out.isEmpty());
}

// The number in a field of the e-mail; false when there is none.
static bool getNumber(ClsEmail& email, const std::string& field, int32_t& out) {
  StringBuffer value;
  if (!email.getHeaderFieldNoLog(field.c_str(), value) || value.isEmpty()) return false;
  out = int32_t(std::min<int64_t>(value.int64Value(), INT32_MAX));
  return true;
}

int32_t ClsImap::GetMailAttachSize(ClsEmail* email, int32_t index) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailAttachSize");
  frame.quiet();
  const std::string field = attachmentField("sz", index);
  int32_t size;
  if (getNumber(*email, field, size)) return size;
  frame.log.LogInfo((field + " header not found").c_str());
  const CritSecExitor lock(email);
  return email->getAttachmentSize(index, frame.log);
}

int32_t ClsImap::GetMailFlag(ClsEmail* email, const XString& flag) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailFlag");
  frame.quiet();
  const std::string name = cleanFlagName(flag.view());
  StringBuffer field(("qxx-imap-" + name).c_str()), value;
  field.toLowerCase();
  if (email->getHeaderFieldNoLog(field.getString(), value) && !value.isEmpty()) return value.equalsIgnoreCase("YES");
  value.clear();
  email->getHeaderFieldNoLog("qxx-imap-flags", value);
  return !value.isEmpty() &&
         findNoCase(" " + std::string(value.view()) + " ", " " + name + " ") != std::string_view::npos;
}

int32_t ClsImap::GetMailNumAttach(ClsEmail* email) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailNumAttach");
  frame.quiet();
  int32_t count;
  if (getNumber(*email, "qxx-imap-numattach", count)) return count;
  frame.log.LogInfo("qxx-imap-numattach not found");
  return email->get_NumAttachments();
}

int32_t ClsImap::GetMailSize(ClsEmail* email) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailSize");
  frame.quiet();
  int32_t size;
  if (getNumber(*email, "qxx-imap-totalsize", size)) return size;
  frame.log.LogInfo("qxx-imap-totalsize header not found");
  return email->get_Size();
}

}  // namespace tolvane
