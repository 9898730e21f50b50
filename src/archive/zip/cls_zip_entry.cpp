/*
 * Gives access to one zip entry through a shared ZipSystem and an id, and looks the entry up again
 * for each call instead of keeping a pointer to it. Properties are read through ask and written
 * through change, which hands a function to the ZipSystem to run on the entry. Unpacking into
 * memory or a stream goes through withReader, extraction to disk through inflateToBaseDir, and the
 * Copy methods fetch the stored bytes without inflating them. New data ends in replaceEntryData,
 * or is appended in place when the entry already lies in memory.
 */
#include "archive/zip/cls_zip_entry.h"

#include "archive/zip/zip_extract.h"
#include "archive/zip/zip_reader.h"
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_builder.h"
#include "core/log/refuse.h"
#include "io/cls_stream.h"
#include "text/charset.h"
#include "text/cls_date_time.h"

namespace tolvane {

// With no system and id 0 the handle names nothing, so find gives null and the properties read as
// empty.
ClsZipEntry* ClsZipEntry::createNew() { return createForEntry(nullptr, 0); }

ClsZipEntry* ClsZipEntry::createForEntry(std::shared_ptr<ZipSystem> system, uint64_t id) {
  return new (std::nothrow) ClsZipEntry(std::move(system), id);
}

// The caller shares ownership of the result, so the entry object stays alive while it is in use,
// even if the archive drops it meanwhile.
ZipEntryPtr ClsZipEntry::find() const { return m_system ? m_system->findEntry(m_id) : nullptr; }

ZipEntryPtr ClsZipEntry::findOrTell(LogBase& log) const {
  ZipEntryPtr entry = find();
  if (!entry) log.LogError("The entry is in no archive: it was deleted, or its archive was closed or written.");
  return entry;
}

// ---- properties ----

template <class Get>
auto ClsZipEntry::ask(Get get) const {
  // Without an entry the result is a value-initialized object of the getter's own return type: 0,
  // false or an empty string. The getter may be a member pointer or a lambda, since std::invoke
  // takes both.
  const ZipEntryPtr entry = find();
  return entry ? std::invoke(get, *entry) : std::invoke_result_t<Get, const ZipEntryBase&>();
}

// Runs the given function on the entry inside the ZipSystem. A handle without a system ignores the
// change silently. On failure mayChange is asked first, and when it sees no obstacle, findOrTell
// logs a missing entry as the reason.
void ClsZipEntry::change(const std::function<void(ZipEntryBase&)>& change) {
  if (!m_system || m_system->changeEntry(m_id, change)) return;
  MethodFrame frame(*this, "changeEntry");
  if (m_system->mayChange(frame.log)) findOrTell(frame.log);
  put_LastMethodSuccess(false);
}

// A length of 2147483647 still fits and is returned; 2147483648 gives -1.
static int32_t shortLength(uint64_t length) { return length > INT32_MAX ? -1 : int32_t(length); }

int32_t ClsZipEntry::get_CompressedLength() { return shortLength(get_CompressedLength64()); }
int64_t ClsZipEntry::get_CompressedLength64() { return ask(&ZipEntryBase::getCompressedSize64); }
int32_t ClsZipEntry::get_UncompressedLength() { return shortLength(get_UncompressedLength64()); }
int64_t ClsZipEntry::get_UncompressedLength64() { return ask(&ZipEntryBase::getUncompressedSize64); }
int32_t ClsZipEntry::get_CompressionLevel() { return ask(&ZipEntryBase::getCompressionLevel); }
int32_t ClsZipEntry::get_CompressionMethod() { return ask(&ZipEntryBase::getCompressionMethod); }
int32_t ClsZipEntry::get_Crc() { return ask(&ZipEntryBase::getCrc32); }
// The handle keeps m_id after its entry is gone, so the lookup is what turns the answer into 0.
int32_t ClsZipEntry::get_EntryID() { return find() ? int32_t(m_id) : 0; }
int32_t ClsZipEntry::get_EntryType() { return ask(&ZipEntryBase::kind); }
bool ClsZipEntry::get_IsDirectory() { return ask(&ZipEntryBase::isDirectory); }
bool ClsZipEntry::get_TextFlag() { return ask(&ZipEntryBase::isText); }
void ClsZipEntry::get_Comment(XString& out) { out.setFromUtf8(ask(&ZipEntryBase::getComment).c_str()); }
void ClsZipEntry::get_FileName(XString& out) { out.setFromUtf8(ask(&ZipEntryBase::getFileName).c_str()); }

void ClsZipEntry::get_FileNameHex(XString& out) {
  const std::string name = ask(&ZipEntryBase::getStoredName);
  out.clear();
  out.appendHex(reinterpret_cast<const uint8_t*>(name.data()), name.size());
}

int32_t ClsZipEntry::get_EncryptionKeyLen() {
  return ask([](const ZipEntryBase& entry) {
    // Entries that do not come from an opened archive have no header to ask, and a header without
    // AES gives no value; both end as 0.
    const auto aes = entry.asMapped() ? entry.asMapped()->header().aes() : std::nullopt;
    return aes ? aes->keyBits : 0;
  });
}

void ClsZipEntry::put_Comment(const XString& text) {
  change([&](ZipEntryBase& entry) { entry.comment = text.view(); });
}

void ClsZipEntry::put_CompressionLevel(int32_t level) {
  // An entry from an opened archive gets its old level back, so for it the call changes nothing.
  change([=](ZipEntryBase& entry) { entry.level = entry.asMapped() ? entry.level : level; });
}

void ClsZipEntry::put_CompressionMethod(int32_t method) {
  change([=](ZipEntryBase& entry) { entry.method = method; });
}

void ClsZipEntry::put_TextFlag(bool on) {
  change([=](ZipEntryBase& entry) { entry.textFlag = on; });
}

void ClsZipEntry::put_FileName(const XString& name) {
  // Renaming has its own call in the ZipSystem. When that fails, the empty change alters nothing
  // and just lets change report a missing entry or an archive that may not be changed.
  if (m_system && !m_system->renameEntry(m_id, name.view())) change([](ZipEntryBase&) {});
}

// ---- the time ----

static auto settingTime(int64_t unixTime) {
  // Both times are set together so that they describe the same moment; the DOS format counts in
  // steps of two seconds, while utcTime keeps the exact one. The capture must be by value, as the
  // lambda outlives this call.
  return [=](ZipEntryBase& entry) {
    entry.time = zip::DosTime::fromUnixTime(unixTime);
    entry.utcTime = unixTime;
  };
}

void ClsZipEntry::get_FileDateTimeStr(XString& out) {
  out.clear();
  if (const ZipEntryPtr entry = find()) entry->getLocalTime().getRfc822String(out);
}

void ClsZipEntry::put_FileDateTimeStr(const XString& text) {
  MethodFrame frame(*this, "put_FileDateTimeStr");
  TolvaneSysTime time;
  // The current time is the default, so an empty text sets the entry to now.
  time.getCurrentGmt();
  if (!text.isEmpty() && !time.setFromRfc822(text.getUtf8(), frame.log)) {
    refuse("The entry keeps its time.", "date", text, frame.log);
    put_LastMethodSuccess(false);
    return;
  }
  // This comes before change, so that a failure reported there through LastMethodSuccess has the
  // last word.
  frame.done(true);
  change(settingTime(time.toUnixTime64()));
}

ClsDateTime* ClsZipEntry::GetDt() {
  const ZipEntryPtr entry = find();
  return entry ? ClsDateTime::createFrom(entry->getLocalTime()) : nullptr;
}

void ClsZipEntry::SetDt(ClsDateTime* time) {
  if (checkMagic(time)) change(settingTime(time->GetAsUnixTime64(false)));
}

// ---- reading ----

bool ClsZipEntry::withReader(ProgressEvent* events, LogBase& log, auto read) {
  // An entry can be found only through a system, so m_system is not null after this check. The
  // entry and the settings are held in locals declared before the reader, which works on
  // references to them and is destroyed first.
  const ZipEntryPtr entry = findOrTell(log);
  if (!entry) return false;
  const auto settings = m_system->settings();
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, entry->getUncompressedSize64());
  ZipEntryReader reader(*entry, *settings, progress.getPm(), log);
  return read(reader);
}

static bool fitsMemory(uint64_t size, LogBase& log) {
  // The largest size let through is 4294967294 bytes, one less than UINT32_MAX.
  return size < UINT32_MAX || refuse("The entry is too large for memory.", log);
}

bool ClsZipEntry::inflate(DataBuffer& out, ProgressEvent* events, LogBase& log) {
  out.clear();
  // The size is checked before anything is unpacked. A missing entry has size 0 and passes here;
  // withReader then reports it.
  if (!fitsMemory(get_UncompressedLength64(), log)) return false;
  if (withReader(events, log, [&](ZipEntryReader& reader) { return reader.inflateToBuffer(out); })) return true;
  out.clearWithDeallocate();  // what failed its check is nobody's data
  return false;
}

bool ClsZipEntry::Inflate(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "Inflate");
  return frame.done(inflate(out, events, frame.log));
}

bool ClsZipEntry::UnzipToBd(ClsBinData* out, ProgressEvent* events) {
  MethodFrame frame(*this, "UnzipToBd");
  DataBuffer bytes;
  // The data is unpacked into a buffer of its own first, so a failed read adds nothing to the
  // BinData.
  return frame.done(checkObjectArg(out, frame.log) && inflate(bytes, events, frame.log) && appendBytes(*out, bytes));
}

bool ClsZipEntry::UnzipToStream(ClsStream* out, ProgressEvent* events) {
  MethodFrame frame(*this, "UnzipToStream");
  if (!checkObjectArg(out, frame.log)) return false;
  OutputStream sink(*out);
  // From here on endEngineOutput must be reached, also when reading fails: it is told the outcome
  // through ok and decides the final result. The data goes straight to the sink, so the size limit
  // of fitsMemory does not apply.
  out->beginEngineOutput(events && events->isAsyncReceiver());
  const bool ok = withReader(events, frame.log, [&](ZipEntryReader& reader) { return reader.inflateToOutput(sink); });
  return frame.done(out->endEngineOutput(ok, frame.log));
}

bool ClsZipEntry::unzipToText(const XString& charset, XString& out, ProgressEvent* events, LogBase& log) {
  out.clear();
  DataBuffer bytes;
  if (!inflate(bytes, events, log)) return false;
  if (log.m_verboseLogging) log.LogDataUint32("numBytesUnzipped", bytes.getSize());
  // Empty data is a valid empty text and needs no conversion. A conversion that reports failure
  // still counts as success when it produced some text.
  return bytes.isEmpty() || appendBytesInCharsetName(charset, bytes, out, log) || !out.isEmpty();
}

// Values other than these two leave the line ends as they are.
enum LineEnds : int32_t { kLf = 1, kCrlf = 2 };

bool ClsZipEntry::UnzipToString(int32_t lineEnds, const XString& charset, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "UnzipToString");
  if (!unzipToText(charset, out, events, frame.log)) return false;
  if (lineEnds == kLf) out.toLF();
  if (lineEnds == kCrlf) out.toCRLF();
  return frame.done(true);
}

bool ClsZipEntry::UnzipToSb(int32_t lineEnds, const XString& charset, ClsStringBuilder* out, ProgressEvent* events) {
  MethodFrame frame(*this, "UnzipToSb");
  XString text;
  if (!checkObjectArg(out, frame.log) || !unzipToText(charset, text, events, frame.log) || !out->Append(text))
    return false;
  // The conversion runs on the whole StringBuilder, so text that was there before the call gets
  // the new line ends too.
  if (lineEnds == kLf) out->ToLF();
  if (lineEnds == kCrlf) out->ToCRLF();
  return frame.done(true);
}

// Extract and ExtractInto share this; they differ in the method name given to the frame and in
// whether the path of the entry is dropped.
bool ClsZipEntry::inflateToBaseDir(const char* method, const XString& directory, bool withoutPath,
                                   ProgressEvent* events) {
  MethodFrame frame(*this, method);
  const ZipEntryPtr entry = findOrTell(frame.log);
  if (!entry) return false;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, entry->getUncompressedSize64());
  const auto settings = m_system->settings();
  ZipExtractor extractor(directory.view(), {.withoutPaths = withoutPath}, *settings, progress.getPm(), frame.log);
  LogContextExitor context(frame.log, "inflateToBaseDir");
  return frame.done(extractor.inflateToDir(*entry, false));
}

bool ClsZipEntry::Extract(const XString& directory, ProgressEvent* events) {
  return inflateToBaseDir("Extract", directory, false, events);
}

bool ClsZipEntry::ExtractInto(const XString& directory, ProgressEvent* events) {
  return inflateToBaseDir("ExtractInto", directory, true, events);
}

bool ClsZipEntry::copyStoredData(DataBuffer& out, LogBase& log) {
  out.clear();
  const ZipEntryPtr entry = findOrTell(log);
  if (!entry) return false;
  // Files on disk and data in memory have no stored form in an archive that could be copied.
  if (!entry->asMapped()) return refuse("Must be an entry within an opened zip archive.", log);
  if (!fitsMemory(entry->getCompressedSize64(), log)) return false;
  ZipStoredData data;
  OutputDataBuffer sink(out);
  _qxIoParams io;
  return entry->asMapped()->open(data, log) && data.copyRest(sink, io, log);
}

bool ClsZipEntry::Copy(DataBuffer& out) {
  MethodFrame frame(*this, "Copy");
  return frame.done(copyStoredData(out, frame.log));
}

bool ClsZipEntry::CopyToBase64(XString& out) {
  MethodFrame frame(*this, "CopyToBase64");
  DataBuffer bytes;
  out.clear();
  // The bytes go through a local buffer, so out stays empty when copying fails. An entry without
  // data succeeds with an empty text.
  return frame.done(copyStoredData(bytes, frame.log) &&
                    (bytes.isEmpty() || out.getUtf8Sb_rw().appendBase64(bytes.getData(), bytes.getSize())));
}

bool ClsZipEntry::CopyToHex(XString& out) {
  MethodFrame frame(*this, "CopyToHex");
  DataBuffer bytes;
  out.clear();
  return frame.done(copyStoredData(bytes, frame.log) &&
                    (bytes.isEmpty() || out.appendHex(bytes.getData(), bytes.getSize())));
}

// ---- changing the data ----

bool ClsZipEntry::replaceEntryData(DataBuffer& bytes, LogBase& log) {
  // The checks run before replaceData, which gets no log and so could not explain a refusal. It
  // takes the bytes by non-const reference, which is why callers pass a buffer of their own.
  const ZipEntryPtr entry = findOrTell(log);
  if (entry) log.LogData("filePath", entry->getFileName().c_str());
  return entry && mayHoldData(entry->getFileName(), bytes, log) && m_system->mayChange(log) &&
         m_system->replaceData(m_id, bytes);
}

bool ClsZipEntry::append(const DataBuffer& bytes, ProgressEvent* events, LogBase& log) {
  if (!mayHoldData(ask(&ZipEntryBase::getFileName), bytes, log)) return false;
  // Data outside memory is unpacked, extended and put back as a whole: "abc" plus "de" is stored
  // as "abcde". If unpacking fails, the entry keeps its old data. A missing entry has type 0 and
  // takes this path too, where inflate logs it.
  if (get_EntryType() != ZipEntryBase::kData) {
    DataBuffer whole;
    return inflate(whole, events, log) && whole.appendDb(bytes) && replaceEntryData(whole, log);
  }
  bool ok = false;  // an entry in memory stays one
  // The cast relies on the kind tested above. If change cannot reach the entry, the lambda does
  // not run and ok stays false.
  change([&](ZipEntryBase& entry) { ok = static_cast<ZipEntryData&>(entry).append(bytes.view()); });
  return ok;
}

bool ClsZipEntry::AppendData(const DataBuffer& bytes, ProgressEvent* events) {
  MethodFrame frame(*this, "AppendData");
  return frame.done(append(bytes, events, frame.log));
}

bool ClsZipEntry::AppendString(const XString& text, const XString& charset, ProgressEvent* events) {
  MethodFrame frame(*this, "AppendString");
  DataBuffer bytes;
  return frame.done(getStringBytesInCharsetName(charset, text, bytes, true, frame.log) &&
                    append(bytes, events, frame.log));
}

bool ClsZipEntry::ReplaceData(const DataBuffer& bytes) {
  MethodFrame frame(*this, "ReplaceData");
  // The caller's bytes are const, while replaceEntryData wants a buffer it may alter.
  DataBuffer copy;
  return frame.done(copy.appendDb(bytes) && replaceEntryData(copy, frame.log));
}

bool ClsZipEntry::ReplaceString(const XString& text, const XString& charset) {
  MethodFrame frame(*this, "ReplaceString");
  frame.log.LogDataX("charset", charset);
  // The code page is looked up for the log alone; the conversion below works from the charset
  // name.
  frame.log.LogDataLong("codePage", codePageFromName(charset.getUtf8()));
  DataBuffer bytes;
  return frame.done(getStringBytesInCharsetName(charset, text, bytes, true, frame.log) &&
                    replaceEntryData(bytes, frame.log));
}

// ---- walking on ----

ClsZipEntry* ClsZipEntry::next(const char* pattern) const {
  // The search starts from the id of this handle, which itself does not move on. The result is a
  // new handle that shares the same system; null means that no entry follows or that memory ran
  // out.
  const ZipEntryPtr entry = m_system ? m_system->nextEntry(m_id, pattern) : nullptr;
  return entry ? createForEntry(m_system, entry->id) : nullptr;
}

ClsZipEntry* ClsZipEntry::NextEntry() { return next(nullptr); }
ClsZipEntry* ClsZipEntry::NextMatchingEntry(const XString& pattern) { return next(pattern.getUtf8()); }

}  // namespace tolvane
