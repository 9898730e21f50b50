// Fetching messages: as e-mails, in bundles, as MIME, their headers and flags, and single attachments.
#include <algorithm>
#include <memory>
#include <string>
#include <unordered_map>
#include <utility>

#include "core/call/set_for_now.h"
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
#include "mail/mime/mime_text.h"
#include "text/charset.h"
#include "text/content_coding.h"
#include "text/encoding_convert.h"
#include "text/uu.h"

namespace tolvane {

namespace {

constexpr char kBadStart[] = "Invalid starting sequence number.  IMAP sequence numbers begin at 1 (not 0).";
constexpr char kNoSize[] = "Failed to get size for progress monitoring";

// IMAP numbers are unsigned 32-bit values, while the API takes int32_t. The cast gives a large UID
// its value back: an id passed as -2 is checked as 4294967294.
bool checkId(int32_t id, bool uid, LogBase& log) {
  log.LogDataLong("msgId", id);
  log.LogDataBool("bUid", uid);
  return isMessageNumber(uint32_t(id), uid, log);
}

// Percentages need the total size first, which costs extra commands in fetchSize, so callers ask
// here before they spend them. Null events want none.
bool wantsTotal(ProgressEvent* events) { return events && events->wantsPercent(); }

}  // namespace

// Splits a set into the parts that each go out as one command. Every piece keeps a span into
// ids.list instead of a copy, so the set must outlive the pieces; callers therefore hold it in a
// named variable and don't pass a temporary.
std::vector<ClsImap::Piece> ClsImap::inPieces(const ImapIds& ids) {
  constexpr size_t kMostIds = 1000;
  std::vector<Piece> pieces;
  for (std::span<const uint32_t> rest = ids.list; !rest.empty();) {
    size_t count = std::min(kMostIds, rest.size());
    std::string set = ClsMessageSet::compact(rest.data(), count);
    if (set.size() > _qxImap::kMostOfSet) {
      // The count shrinks in proportion to the room, then by half again. A set of 1000 ids that
      // comes out four times too long gives 1000 / 4 = 250, halved 125, plus 1 = 126. The 1 keeps
      // a piece from being empty, which would make the loop endless.
      count = count * _qxImap::kMostOfSet / set.size() / 2 + 1;  // half of the room is for longer ids
      set = ClsMessageSet::compact(rest.data(), count);
    }
    pieces.push_back({ImapMessages(set, ids.uids), rest.first(count)});
    rest = rest.subspan(count);
  }
  return pieces;
}

// ---- sequence numbers ----

// Servers refuse a range that ends behind the last message, and hang up on who keeps asking.
bool ClsImap::isBehindLast(uint32_t id, bool uid) const {
  // Says yes only where the count of messages means something: a UID has no relation to it, and
  // without a selected mailbox there is no count to compare with.
  return !uid && m_mailboxSelected && id > m_engine.m_numMessages;
}

ImapIds ClsImap::withoutThoseBehindLast(const ImapIds& ids, LogBase& log) const {
  ImapIds there = ids;
  // In a mailbox of 10 messages the numbers 9 to 12 become 9 and 10. Nothing may be left at all;
  // inPieces then yields no pieces and no command is sent.
  if (std::erase_if(there.list, [&](uint32_t id) { return isBehindLast(id, ids.uids); }) > 0) {
    log.LogInfo("Some of the sequence numbers are behind the last message.");
    log.LogDataUint32("NumMessages", m_engine.m_numMessages);
  }
  return there;
}

int32_t ClsImap::countToLast(int32_t first, int32_t count) const {
  const int64_t last = m_engine.m_numMessages;
  // Cuts a range at the last message: starting at 8 with a count of 10 in a mailbox of 10, min(10,
  // 10 - 8 + 1) gives 3. A start outside the mailbox leaves the count as it was, so that makeRange
  // and the steps after it can deal with it.
  return first > 0 && first <= last ? int32_t(std::min<int64_t>(count, last - first + 1)) : count;
}

// ---- sizes and summaries ----

bool ClsImap::fetchSize(const ImapIds& ids, ImapFrame& frame) {
  // 64 bits, as many messages together may exceed 4 GB although each size fits into 32.
  int64_t total = 0;
  const ImapIds there = withoutThoseBehindLast(ids, frame.log);
  for (const Piece& piece : inPieces(there)) {
    ImapResultSet answer;
    const bool answered = m_engine.fetchMultipleSummaries(piece.messages, "RFC822.SIZE", answer, frame.sp, frame.log);
    setLastResponseLines(answer);
    if (!answered) return refuse(kNoSize, frame.log);
    ImapCursor items;
    for (int i = 0; answer.nextAnswer(i, "FETCH", items);) {
      items.skip('(');
      uint32_t size = 0;
      for (std::string_view name; items.nextItem(name);) {
        // Each value must be used up, read or skipped, before the next name can be read. One that
        // can't be ends this answer only, and a size found before it still counts.
        if (!(sameNoCase(name, "RFC822.SIZE") ? items.number(size) : items.skipValue())) break;
      }
      total += size;
    }
  }
  frame.progress.progressReset(total, frame.log);
  return true;
}

// False when the server has not answered, or stopped half-way. Then there may be some all the same.
bool ClsImap::takeSummaries(bool answered, const ImapResultSet& answer, ExtPtrArray& summaries, LogBase& log) {
  setLastResponseLines(answer);
  // The parser runs first, so summaries holds what has come even when the result is false.
  // EXPUNGEISSUED means that some of the messages have been deleted meanwhile; the server may
  // refuse with it although the rest came, so judge is passed over.
  return answer.parseMultipleSummaries(summaries, log) &&
         (answer.says("EXPUNGEISSUED") || judge(answered, answer, "imapFetchSummaryResponse", log));
}

// With the structures of the messages where attachments stay on the server.
bool ClsImap::planFetch(const ImapIds& ids, FetchPlan& plan, const char* error, ImapFrame& frame) {
  // The summaries belong to the plan, and its messages only point to them, so the plan must live
  // until the last message has been handled.
  plan.summaries.ownsObjects = true;
  plan.messages.reserve(ids.list.size());
  // Each wanted id gets its entry, in the order of the set, even one behind the last message.
  // fetchPlanned treats those as gone.
  for (const uint32_t id : ids.list) plan.messages.push_back({.id = id, .uid = ids.uids, .summary = nullptr});
  plan.withSummaries = !m_engine.m_autoDownloadAttachments;
  hearOf(ids, frame.sp, frame.log);
  if (!plan.withSummaries) return true;
  const ImapIds there = withoutThoseBehindLast(ids, frame.log);
  for (const Piece& piece : inPieces(there)) {
    const LogContextExitor context(frame.log, "FetchMultipleSummaries");
    ImapResultSet answer;
    const bool answered =
        m_engine.fetchMultipleSummaries(piece.messages, _qxImap::kStructureItems, answer, frame.sp, frame.log);
    if (takeSummaries(answered, answer, plan.summaries, frame.log)) continue;
    // With nothing to go by the whole call fails. If some summaries came, the plan goes on, but
    // tellsAll drops to false, so that fetchPlanned no longer takes a missing summary as proof
    // that the message is gone.
    if (plan.summaries.getSize() == 0) return refuse(error, frame.log);
    plan.tellsAll = false;
  }
  std::unordered_map<uint32_t, ImapMsgSummary*> byId;
  for (int i = 0; i < plan.summaries.getSize(); ++i) {
    auto* const summary = static_cast<ImapMsgSummary*>(plan.summaries.elementAt(i));
    // A server may answer in another order and leave messages out, so summaries are matched by the
    // kind of id that was asked for. A message without a match keeps its null.
    byId[ids.uids ? summary->m_uid : summary->m_number] = summary;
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
  if (ok) noteKnown(message.uid);
  setLastResponse(message.response.view());
  return ok;
}

static ClientFields fetchedFields(ImapPlace place, const ImapMsgSummary* summary, const ImapFetched& message) {
  // A UID still fits after other messages are expunged, while a sequence number may then shift, so
  // the UID from the answer takes over. The new place names no .uid and relies on the default in
  // ImapPlace.
  if (message.uid != 0) place = {.id = message.uid, .mailbox = place.mailbox};
  ClientFields fields = placeFields(place);
  if (!message.internalDate.isEmpty()) fields.add("qxx-imap-internaldate", message.internalDate.view());
  addFlagFields(message.flags, fields);
  // Only a message that didn't come whole needs the fields that tell of its content.
  if (summary && !message.isWhole) addContentFields(*summary, fields);
  return fields;
}

ClsEmail* ClsImap::FetchSingle(int32_t msgId, bool bUid, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingle", events);
  const uint32_t id = uint32_t(msgId);
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) ||
      (wantsTotal(events) && !fetchSize({.list = {id}, .uids = bUid}, frame))) {
    return frame.done<ClsEmail>(nullptr);
  }
  hearOf({.list = {id}, .uids = bUid}, frame.sp, frame.log);
  ImapMsgSummary summary;
  // Null goes with downloading everything. Otherwise the summary is handed to fetchSingleComplete
  // for the structure, and fetchedFields reads it afterwards.
  ImapMsgSummary* const withStructure = m_engine.m_autoDownloadAttachments ? nullptr : &summary;
  ImapFetched message;
  if (!fetchSingleComplete(id, bUid, withStructure, message, frame.sp, frame.log)) return frame.done<ClsEmail>(nullptr);
  frame.progress.consumeRemaining(frame.log);
  _clsEmailContainer mail;
  mail.setReceived(message.mime,
                   fetchedFields({.id = id, .uid = bUid, .mailbox = selectedUrl()}, withStructure, message));
  Ref<ClsEmail> email = mail.getFromEmailContainer(*getSystemCerts(), frame.log);
  if (!email) frame.log.LogError("Failed to load MIME");
  return frame.done(email.release());
}

bool ClsImap::fetchSingleToDb(int32_t id, bool uid, DataBuffer& out, ImapFrame& frame, ProgressEvent* events) {
  const LogContextExitor context(frame.log, "fetchSingleToDb");
  const SetForNow whole(m_engine.m_autoDownloadAttachments, true);  // nobody could tell that something is missing
  if (!checkId(id, uid, frame.log) ||
      (wantsTotal(events) && !fetchSize({.list = {uint32_t(id)}, .uids = uid}, frame))) {
    return false;
  }
  hearOf({.list = {uint32_t(id)}, .uids = uid}, frame.sp, frame.log);
  ImapFetched message;
  // Null goes with the setting above: no structure is wanted when everything is downloaded.
  // SetForNow puts the setting back on each way out.
  if (!fetchSingleComplete(uint32_t(id), uid, nullptr, message, frame.sp, frame.log)) return false;
  frame.progress.consumeRemaining(frame.log);
  return out.takeData(message.mime);
}

bool ClsImap::FetchSingleAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleAsMime", events);
  DataBuffer mime;
  return frame.done(frame.begun() && fetchSingleToDb(msgId, bUid, mime, frame, events) && mimeToText(mime, out));
}

bool ClsImap::FetchSingleAsMimeSb(int32_t msgId, bool bUid, ClsStringBuilder* out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleAsMimeSb", events);
  DataBuffer mime;
  XString text;
  // checkObjectArg comes ahead of the fetch, so an unusable output object doesn't cost a download.
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchSingleToDb(msgId, bUid, mime, frame, events) && mimeToText(mime, text) &&
                    out->SetString(text));
}

bool ClsImap::FetchSingleBd(int32_t msgId, bool bUid, ClsBinData* out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleBd", events);
  DataBuffer mime;
  // The bytes go out as they came; only the text variants run them through mimeToText.
  return frame.done(frame.begun() && checkObjectArg(out, frame.log) &&
                    fetchSingleToDb(msgId, bUid, mime, frame, events) && out->takeBytes(mime));
}

// ---- many messages ----

// Asks for the next messages of the plan with one command: fewer when the last ones were large. Those that don't come
// are asked for one by one. The result is the index behind them.
size_t ClsImap::fetchAhead(const FetchPlan& plan, size_t first, size_t& atOnce, FetchedMessages& fetched,
                           ImapFrame& frame) {
  const size_t end = std::min(first + atOnce, plan.messages.size());
  // One command speaks of either UIDs or sequence numbers, so the first message decides. Messages
  // of the other kind keep an empty slot in fetched, and fetchPlanned gets them singly.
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
  // Starts at 1 so that the division below is never by zero, should nothing have come.
  size_t total = 1;
  for (size_t i = 0; i < places.size(); ++i) {
    if (messages[i]) total += messages[i]->mime.getSize();
    fetched[places[i]] = std::move(messages[i]);
  }
  constexpr size_t kMostBytes = 16 << 20, kMostMessages = 100;
  // Aims at 16 MiB for one command, judged by the average of the last. Ten messages of 50 MiB
  // together give 10 * 16 / 50 = 3 for the next round; ten of 1 MiB together give 159, which is
  // cut to 100. It never falls below 2, since fetchAhead sends nothing for fewer.
  atOnce = std::clamp<size_t>(places.size() * kMostBytes / total, 2, kMostMessages);
  return end;
}

// Each message of the plan goes to the function: null for one that can't be fetched. False when some of them are on the
// server, or could be, or the function wants no more.
template <class Use>
bool ClsImap::fetchPlanned(const FetchPlan& plan, ImapFrame& frame, Use use) {
  bool isComplete = true, isConnected = true;
  FetchedMessages fetched(plan.messages.size());
  // asked is the index behind the last bundle, so a new one is fetched when i gets there. The
  // first bundle takes up to 10 messages; fetchAhead adjusts atOnce after that.
  for (size_t i = 0, asked = 0, atOnce = 10; i < plan.messages.size(); ++i) {
    if (isConnected && i == asked) asked = fetchAhead(plan, i, atOnce, fetched, frame);
    const FetchPlan::Message& wanted = plan.messages[i];
    ImapMsgSummary own;
    // In a plan with summaries, a message that has none gets an empty one for this round. Null
    // stays for plans that download everything.
    ImapMsgSummary* const summary = wanted.summary ? wanted.summary : plan.withSummaries ? &own : nullptr;
    // Moved out of its slot, the message is freed at the end of this round, so a long plan doesn't
    // keep all of them in memory.
    std::unique_ptr<ImapFetched> message = std::move(fetched[i]);
    // Gone means that there is nothing to fetch: the number lies behind the last message, or the
    // server told all structures and this one wasn't among them.
    bool isGone = isBehindLast(wanted.id, wanted.uid) || (plan.withSummaries && plan.tellsAll && !wanted.summary);
    if (!message && !isGone && isConnected) {
      message = std::make_unique<ImapFetched>();
      if (!fetchSingleComplete(wanted.id, wanted.uid, summary, *message, frame.sp, frame.log)) {
        // Read before the reset below destroys the message. The connection is tested only after a
        // failure; once it is lost nothing more is asked for, but messages that came in a bundle
        // are still handed over.
        isGone = message->isGone;
        message.reset();
        isConnected = m_engine.isConnected(frame.log);
      }
    }
    isComplete = isComplete && (message || isGone);
    if (!use(wanted, summary, message.get())) return false;
  }
  if (isComplete) frame.progress.consumeRemaining(frame.log);
  return isComplete;
}

// What came before a failure is the result, but nothing must not look like an empty mailbox.
template <class List>
static List* finish(Ref<List>& list, bool isComplete, int32_t count, ImapFrame& frame) {
  if (isComplete) return frame.done(list.release());
  frame.log.LogError("Not all messages could be fetched.");
  // A partial list goes out through doneInPart. With a count of 0 null goes instead, and the Ref
  // keeps the empty list.
  return frame.doneInPart(count > 0 ? list.release() : nullptr);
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
    // By now the summaries tell the UIDs, so messages asked for by number are fetched by UID from
    // here on, and a shifting number can't bring in another message.
    if (message.summary) message = {.id = message.summary->m_uid, .uid = true, .summary = message.summary};
  }
  std::erase_if(plan.messages, [&](const FetchPlan::Message& message) {
    // refuse logs and returns false, so the negated call is true and the entry is erased.
    // 4294967295 is thus left out with a log line and doesn't make the result incomplete.
    return message.uid && message.id == UINT32_MAX && !refuse("Invalid UID", log);
  });
  bundle->setSystemCerts(getSystemCerts());
  const std::string mailbox = selectedUrl();
  const bool ok = fetchPlanned(plan, frame, [&](const auto& wanted, auto* summary, ImapFetched* message) {
    if (message)
      bundle->addReceived(message->mime,
                          fetchedFields({.id = wanted.id, .uid = wanted.uid, .mailbox = mailbox}, summary, *message));
    return true;
  });
  log.LogDataLong("BundleCount", bundle->get_MessageCount());
  return finish(bundle, ok, bundle->get_MessageCount(), frame);
}

ClsStringArray* ClsImap::FetchBundleAsMime(ClsMessageSet* messages, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchBundleAsMime", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return nullptr;
  const ImapIds ids = messages->getIds();
  // Must stand before planFetch, which reads the setting and then skips the summaries.
  const SetForNow whole(m_engine.m_autoDownloadAttachments, true);
  FetchPlan plan;
  auto texts = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!texts || (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchBundleAsMime)", frame)) {
    return nullptr;
  }
  const bool ok = fetchPlanned(plan, frame, [&](const auto&, auto*, ImapFetched* message) {
    XString text;
    // Missing messages are passed over, so a text's index needn't match its place in the set. A
    // text that can't be converted or added ends the fetch.
    return !message || (mimeToText(message->mime, text) && texts->appendUtf8(text.view()));
  });
  return finish(texts, ok, texts->get_Count(), frame);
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
  // First 5 and count 3 give 5, 6, 7. The sum is unsigned so that it can't overflow near
  // 2147483647, and the cap keeps a huge count from filling the memory.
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
  // With a failed set the range keeps its full length, so numbers behind the last message show up
  // there: 8 with a count of 5 in a mailbox of 10 puts 11 and 12 into failed. Without that set
  // countToLast cuts the range to 3.
  if (!bundle || !frame.begun() ||
      !makeRange(first, failed ? count : countToLast(first, count), "Invalid fetchCount.", "fetchCount", ids, log) ||
      (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchSequence)", frame)) {
    return frame.done<ClsEmailBundle>(nullptr);
  }
  bundle->setSystemCerts(getSystemCerts());
  const std::string mailbox = selectedUrl();
  // Unlike in FetchBundle the plan keeps its sequence numbers, so both sets hold numbers the
  // caller asked for.
  const bool ok = fetchPlanned(plan, frame, [&](const auto& wanted, auto* summary, ImapFetched* message) {
    (message ? found : missing).list.push_back(wanted.id);
    if (message)
      bundle->addReceived(message->mime,
                          fetchedFields({.id = wanted.id, .uid = false, .mailbox = mailbox}, summary, *message));
    return true;
  });
  const int32_t numFetched = int32_t(found.list.size());
  log.LogDataLong("SuccessCount", numFetched);
  // Both sets are filled even if the call then returns null because nothing came, but not after
  // the early return above.
  if (failed) failed->setIds(missing);
  if (fetched) fetched->setIds(found);
  return finish(bundle, ok && numFetched > 0, numFetched, frame);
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
  const SetForNow whole(m_engine.m_autoDownloadAttachments, true);
  FetchPlan plan;
  auto texts = Ref<ClsStringArray>::adopt(ClsStringArray::createNew());
  if (!texts || !frame.begun() ||
      !makeRange(startSeqNum, countToLast(startSeqNum, count), "Invalid count", "count", ids, frame.log) ||
      (wantsTotal(events) && !fetchSize(ids, frame)) ||
      !planFetch(ids, plan, "Failed to fetch message summary info (FetchSequenceAsMime)", frame)) {
    return frame.done<ClsStringArray>(nullptr);
  }
  const bool ok = fetchPlanned(plan, frame, [&](const auto&, auto*, ImapFetched* message) {  // up to a missing one
    XString text;
    // The first gap ends the fetch, so the text at index k belongs to startSeqNum + k. If 5 to 9
    // are asked for and 7 is missing, the result is 5 and 6.
    return message && !message->mime.isEmpty() && mimeToText(message->mime, text) && texts->appendUtf8(text.view());
  });
  const int32_t numFetched = texts->get_Count();
  frame.log.LogDataLong("SuccessCount", numFetched);
  return finish(texts, ok && numFetched > 0, numFetched, frame);
}

// ---- headers and flags ----

bool ClsImap::fetchSummary(int32_t id, bool uid, ImapMsgSummary& summary, SocketParams& sp, LogBase& log) {
  const LogContextExitor context(log, "fetchSummary");
  hearOf({.list = {uint32_t(id)}, .uids = uid}, sp, log);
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
  // A header that is empty or made of line breaks alone gives npos. Here min turns it into the
  // size, and in the next step npos + 1 is 0, so either way the view ends up empty.
  header.remove_prefix(std::min(header.find_first_not_of("\r\n"), header.size()));
  header = header.substr(0, header.find_last_not_of("\r\n") + 1);
  out.append(header);
  // One blank line ends the header, however many the server sent: a subject line with two or three
  // line breaks behind it comes out the same.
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
  mail.setReceived(header, summaryFields(summary, selectedUrl()));
  return frame.done(mail.getHeaderOrFullEmail(*getSystemCerts(), frame.log).release());
}

bool ClsImap::FetchSingleHeaderAsMime(int32_t msgId, bool bUid, XString& out, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSingleHeaderAsMime", events);
  frame.quiet();
  ImapMsgSummary summary;
  if (!frame.begun() || !checkId(msgId, bUid, frame.log) || !fetchSummary(msgId, bUid, summary, frame.sp, frame.log))
    return false;
  const std::string_view header = summary.m_header.view();
  DataBuffer mime;
  // Takes off only the line breaks in front; those behind the header stay as the server sent them,
  // unlike in takeHeader.
  mime.append(header.substr(std::min(header.find_first_not_of("\r\n"), header.size())));
  return mimeToText(mime, out);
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
  hearOf({.list = {id}, .uids = uid}, sp, log);
  ImapResultSet answer;
  const bool answered = m_engine.fetchMessageFlags(id, uid, answer, sp, log);
  setLastResponseLines(answer);
  // A server may answer OK and send nothing for a UID it doesn't know, so an answer without flags
  // for this id counts as a failure.
  return answered && (answer.getFlags(id, uid, flags) || refuse("The server has sent no flags of this message.", log));
}

ClsEmailBundle* ClsImap::fetchHeaders(const ImapIds& wanted, ImapFrame& frame) {
  constexpr int64_t kUsualSize = 2830;
  const ImapIds ids = withoutThoseBehindLast(wanted, frame.log);
  // Only an estimate of the total, as no sizes have been asked for: 10 headers make 10 * 2830 +
  // 2000 = 30300.
  frame.progress.progressReset(int64_t(ids.list.size()) * kUsualSize + 2000, frame.log);
  auto bundle = Ref<ClsEmailBundle>::adopt(ClsEmailBundle::createNew());
  if (!bundle) return nullptr;
  bundle->setSystemCerts(getSystemCerts());
  const std::string mailbox = selectedUrl();
  hearOf(ids, frame.sp, frame.log);
  // The headers of one answer are read while the server looks up the next ones.
  struct {
    std::unique_ptr<ImapResultSet> answer;
    std::span<const uint32_t> ids;
    bool isComplete;
  } received{};
  bool isComplete = true;
  // Handed to the next command as a callback, so with three pieces the first answer is read during
  // the second command, the second during the third, and the last after the loop.
  const auto takeHeaders = [&] {
    // Moving the answer out leaves null behind, so a second run for the same answer returns early
    // and no header is added twice.
    const std::unique_ptr<ImapResultSet> answer = std::move(received.answer);
    ExtPtrArray summaries;
    summaries.ownsObjects = true;
    if (!answer) return;
    if (!takeSummaries(received.isComplete, *answer, summaries, frame.log)) isComplete = false;
    std::unordered_map<uint32_t, const ImapMsgSummary*> byId;
    for (int i = 0; i < summaries.getSize(); ++i) {
      const auto* const summary = static_cast<ImapMsgSummary*>(summaries.elementAt(i));
      byId[ids.uids ? summary->m_uid : summary->m_number] = summary;
    }
    for (const uint32_t id : received.ids) {  // in the order of the set, which may be a sorted one
      const auto found = byId.find(id);
      if (found == byId.end()) continue;
      DataBuffer header;
      takeHeader(*found->second, header);
      noteKnown(found->second->m_uid);
      bundle->addReceived(header, summaryFields(*found->second, mailbox));
    }
  };
  for (const Piece& piece : inPieces(ids)) {
    const LogContextExitor context(frame.log, "FetchMultipleSummaries");
    auto answer = std::make_unique<ImapResultSet>();
    const bool answered = m_engine.fetchMultipleSummaries(piece.messages, _qxImap::kSummaryItems, *answer, frame.sp,
                                                          frame.log, takeHeaders);
    takeHeaders();  // if the command could not be sent
    LogNull quiet;
    // Only decides whether to go on, so it writes to a null log; takeSummaries judges this answer
    // again, with the real log, when its headers are read.
    const bool isRefused = !answer->isOK(false, quiet) && !answer->says("EXPUNGEISSUED");
    // received must have been emptied by now, or the headers of the previous piece would be lost.
    received = {std::move(answer), piece.ids, answered};
    if (isRefused || !isComplete) break;
  }
  takeHeaders();
  frame.log.LogDataLong("numHeadersFetched", bundle->get_MessageCount());
  if (isComplete) frame.progress.consumeRemaining(frame.log);
  return finish(bundle, isComplete, bundle->get_MessageCount(), frame);
}

ClsEmailBundle* ClsImap::FetchHeaders(ClsMessageSet* messages, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchHeaders", events);
  if (!frame.begun() || !checkObjectArg(messages, frame.log)) return frame.done<ClsEmailBundle>(nullptr);
  const ImapIds ids = messages->getIds();
  frame.log.LogDataLong("messageCount", int32_t(ids.list.size()));
  frame.log.LogData("fetchMethod", ids.uids ? "Fetching headers by UID" : "Fetching headers by sequence numbers");
  return fetchHeaders(ids, frame);
}

ClsEmailBundle* ClsImap::FetchSequenceHeaders(int32_t startSeqNum, int32_t count, ProgressEvent* events) {
  ImapFrame frame(*this, "FetchSequenceHeaders", events);
  ImapIds ids;
  if (!frame.begun() ||
      !makeRange(startSeqNum, countToLast(startSeqNum, count), "Invalid fetchCount", "fetchCount", ids, frame.log))
    return frame.done<ClsEmailBundle>(nullptr);
  return fetchHeaders(ids, frame);
}

// ---- attachments ----

static bool decodeAttachmentData(const std::string& encoding, DataBuffer& data, LogBase& log) {
  // A view into data, so the result is built in a buffer of its own and taken over only at the
  // end. When decoding fails, data still holds the encoded text.
  const std::string_view text = data.view();
  DataBuffer decoded;
  if (sameNoCase(encoding, "base64")) {
    // A colon can't occur in base64, so it shows that header lines stand in front. The data then
    // begins behind the blank line, 4 characters after the place found; without a blank line the
    // whole text is decoded.
    const size_t header = text.find(':') == text.npos ? text.npos : text.find("\r\n\r\n");
    const std::string_view body = header == text.npos ? text : text.substr(header + 4);
    if (!ContentCoding::decodeBase64(body.data(), body.size(), decoded))
      return refuse("Failed to decode from base64.", log);
  } else if (sameNoCase(encoding, "quoted-printable") && !text.empty()) {
    if (!ContentCoding().decodeQuotedPrintable(text.data(), text.size(), decoded))
      return refuse("Failed to decode from quoted-printable.", log);
  } else if (sameNoCase(encoding, "x-uuencode") || sameNoCase(encoding, "uuencode")) {
    if (!Uu().uudecodeSb(StringBuffer(text), decoded)) return refuse("Failed to decode from uuencode.", log);
  } else {
    return true;
  }
  return data.takeData(decoded);
}

bool ClsImap::fetchAttachmentToDb(ClsEmail& email, int32_t index, DataBuffer& out, ImapFrame& frame) {
  LogBase& log = frame.log;
  log.LogDataLong("attachIndex", index);
  if (!email.isPart()) {
    // Here the e-mail holds the attachment itself, so it is read under its lock and the server
    // isn't asked.
    const CritSecExitor lock(&email);
    StringBuffer type;
    return email.getAttachmentData(index, out, type, log);
  }
  ImapPlace place;
  ImapAttachmentInfo info;
  if (!findSelected(email, place, log) || !getAttachmentInfo(email, index, info, log)) return false;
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
  if (!email.isPart()) {
    const CritSecExitor lock(&email);
    return email.getAttachmentString(index, charset.getUtf8(), false, out, frame.log);
  }
  // Checked ahead of the download, so that a misspelled charset costs nothing.
  if (codePageFromName(charset.getUtf8()) == 0) return refuse("Unrecognized charset.", frame.log);
  const Ref<ClsEmail> holder = fetchHolder(email, index, frame);
  if (!holder) return false;
  const CritSecExitor lock(holder.get());
  // The holder has this one attachment, so its index is 0 whatever the index in the e-mail was.
  return holder->getAttachmentString(0, charset.getUtf8(), false, out, frame.log);
}

// An e-mail that has the attachment, so that it is read and saved as if it had never stayed on the server.
Ref<ClsEmail> ClsImap::fetchHolder(ClsEmail& email, int32_t index, ImapFrame& frame) {
  DataBuffer bytes;
  ImapAttachmentInfo info;
  const auto holder = Ref<ClsEmail>::adopt(ClsEmail::createNew());
  if (!holder || !getAttachmentInfo(email, index, info, frame.log) || !fetchAttachmentToDb(email, index, bytes, frame))
    return {};
  // Saving goes through the holder, so it has to follow the caller's choice about existing files.
  holder->put_OverwriteExisting(email.get_OverwriteExisting());
  const CritSecExitor lock(holder.get());
  const uint32_t codePage = uint32_t(codePageFromName(info.charset.c_str()));
  const bool added =
      holder->getEmail2()->addDataAttachment(info.filename.c_str(), "text/plain", codePage, bytes, nullptr, frame.log);
  return added ? holder : Ref<ClsEmail>();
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
  if (isDirectory) {  // under its own name
    const bool isHere = !email->isPart();
    // An e-mail that has its attachments is used itself, with the caller's index; otherwise a
    // holder takes its place, with index 0.
    const Ref<ClsEmail> holder = isHere ? Ref<ClsEmail>(email) : fetchHolder(*email, index, frame);
    if (!holder) return frame.done(false);
    const CritSecExitor lock(holder.get());
    return frame.done(holder->saveAttachmentToDir(isHere ? index : 0, saveToPath, log));
  }
  DataBuffer bytes;
  if (!fetchAttachmentToDb(*email, index, bytes, frame)) return frame.done(false);
  log.LogDataX("savingToFile", saveToPath);
  return frame.done(FileSys::writeFileDb(saveToPath.getUtf8(), bytes, &log));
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
  if (email->isPart()) {
    // The name comes from a header field, as the attachment itself isn't in this e-mail. An empty
    // name counts as a failure.
    if (email->getHeaderFieldX(attachmentField("nm", index).c_str(), out, frame.log)) out.trim2();
    return frame.done(!out.isEmpty());
  }
  const CritSecExitor lock(email);
  return frame.done(email->getAttachmentFilename(index, out, frame.log) && !out.isEmpty());
}

// The number in a field of the e-mail; false when there is none.
static bool getNumber(ClsEmail& email, const std::string& field, int32_t& out) {
  StringBuffer value;
  // On false out stays as it was, so callers may read an unset variable only after true.
  if (!email.getHeaderFieldNoLog(field.c_str(), value) || value.isEmpty()) return false;
  // A number above the range is cut to the largest int32_t, as 3000000000 to 2147483647, instead
  // of turning negative.
  out = int32_t(std::min<int64_t>(value.int64Value(), INT32_MAX));
  return true;
}

int32_t ClsImap::GetMailAttachSize(ClsEmail* email, int32_t index) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailAttachSize");
  frame.quiet();
  int32_t size = 0;
  if (email->isPart()) return getNumber(*email, attachmentField("sz", index), size) ? size : 0;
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
  // A field for the flag itself decides when it has a value: YES gives 1, anything else 0. Only
  // without one is the list of all flags searched.
  if (email->getHeaderFieldNoLog(field.getString(), value) && !value.isEmpty()) return value.equalsIgnoreCase("YES");
  value.clear();
  email->getHeaderFieldNoLog("qxx-imap-flags", value);
  // The spaces on both sides make it a match of whole words, so Junk isn't found in NonJunk.
  return !value.isEmpty() &&
         findNoCase(" " + std::string(value.view()) + " ", " " + name + " ") != std::string_view::npos;
}

int32_t ClsImap::GetMailNumAttach(ClsEmail* email) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailNumAttach");
  frame.quiet();
  int32_t count;
  // A count of 0 in the field is an answer too; the e-mail's own count serves only when the field
  // is missing or empty.
  if (getNumber(*email, "qxx-imap-numattach", count)) return count;
  frame.log.LogInfo("qxx-imap-numattach not found");
  return email->get_NumAttachments();
}

int32_t ClsImap::GetMailSize(ClsEmail* email) {
  if (!checkMagic(email)) return 0;
  MethodFrame frame(*this, "GetMailSize");
  frame.quiet();
  int32_t size;
  // The field wins because an e-mail whose attachments stayed on the server is itself smaller than
  // the message there.
  if (getNumber(*email, "qxx-imap-totalsize", size)) return size;
  frame.log.LogInfo("qxx-imap-totalsize header not found");
  return email->get_Size();
}

}  // namespace tolvane
