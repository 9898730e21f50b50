// Zip: the settings, opening and writing.
#include "archive/zip/cls_zip.h"

#include <algorithm>

#include "archive/zip/zip_writer.h"
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"

namespace tolvane {

ClsZip::ClsZip() : m_system(std::make_shared<ZipSystem>()) { m_excludedDirs.ownsObjects = true; }
ClsZip::~ClsZip() = default;
ClsZip* ClsZip::createNew() { return new (std::nothrow) ClsZip; }

// ---- settings ----

static void setText(XString& out, std::string_view text) { out.setFromUtf8N(text.data(), text.size()); }
static ZipSettings::Password passwordOf(const XString& text) { return std::make_shared<SecretBytes>(text.view()); }

// One template serves the setters: the pointer to member picks the field, and changeSettings
// applies the assignment. Setters such as put_Comment call this while they already hold the lock,
// so the lock has to be reentrant.
template <class Member, class Value>
void ClsZip::put(Member ZipSettings::*member, const Value& value) {
  const CritSecExitor lock(this);
  m_system->changeSettings([&](ZipSettings& settings) { settings.*member = value; });
}

void ClsZip::get_AppendFromDir(XString& out) { setText(out, m_system->settings()->appendFromDir); }
void ClsZip::put_AppendFromDir(const XString& text) { put(&ZipSettings::appendFromDir, text.view()); }
bool ClsZip::get_CaseSensitive() { return m_system->settings()->caseSensitive; }
void ClsZip::put_CaseSensitive(bool on) { put(&ZipSettings::caseSensitive, on); }
bool ClsZip::get_ClearArchiveAttribute() { return m_system->settings()->clearArchiveAttribute; }
void ClsZip::put_ClearArchiveAttribute(bool on) { put(&ZipSettings::clearArchiveAttribute, on); }
bool ClsZip::get_ClearReadOnlyAttr() { return m_system->settings()->clearReadOnlyAttr; }
void ClsZip::put_ClearReadOnlyAttr(bool on) { put(&ZipSettings::clearReadOnlyAttr, on); }
// The code page is passed when the comment is read, not when it is stored. Both values come
// through the same settings pointer, so they belong together.
void ClsZip::get_Comment(XString& out) {
  const auto settings = m_system->settings();
  setText(out, zip::decodedArchiveComment(settings->comment, settings->nameCodePage));
}
// The text is stored twice: get_Comment reads only comment, while chosenComment records what the
// application has set. The outer lock spans both steps, so no other setter of this object gets in
// between.
void ClsZip::put_Comment(const XString& text) {
  const CritSecExitor lock(this);
  put(&ZipSettings::comment, text.view());
  put(&ZipSettings::chosenComment, text.view());
}
void ClsZip::get_DecryptPassword(XString& out) { setText(out, m_system->settings()->decryptPassword->view()); }
// As with the comment, the getter reads decryptPassword, and chosenDecryptPassword records the
// application's own choice. Each put gets a SecretBytes object of its own.
void ClsZip::put_DecryptPassword(const XString& password) {
  const CritSecExitor lock(this);
  put(&ZipSettings::decryptPassword, passwordOf(password));
  put(&ZipSettings::chosenDecryptPassword, passwordOf(password));
}
bool ClsZip::get_DiscardPaths() { return m_system->settings()->discardPaths; }
void ClsZip::put_DiscardPaths(bool on) { put(&ZipSettings::discardPaths, on); }
int32_t ClsZip::get_EncryptKeyLength() { return m_system->settings()->keyBits; }
void ClsZip::put_EncryptKeyLength(int32_t bits) { put(&ZipSettings::keyBits, bits); }
void ClsZip::get_EncryptPassword(XString& out) { setText(out, m_system->settings()->encryptPassword->view()); }
void ClsZip::put_EncryptPassword(const XString& password) { put(&ZipSettings::encryptPassword, passwordOf(password)); }
void ClsZip::get_FileName(XString& out) { setText(out, m_system->settings()->targetPath); }
void ClsZip::put_FileName(const XString& text) { put(&ZipSettings::targetPath, text.view()); }
bool ClsZip::get_IgnoreAccessDenied() { return m_system->settings()->ignoreAccessDenied; }
void ClsZip::put_IgnoreAccessDenied(bool on) { put(&ZipSettings::ignoreAccessDenied, on); }
int32_t ClsZip::get_OemCodePage() { return m_system->settings()->nameCodePage; }
void ClsZip::put_OemCodePage(int32_t codePage) { put(&ZipSettings::nameCodePage, codePage); }
bool ClsZip::get_OverwriteExisting() { return m_system->settings()->overwriteExisting; }
void ClsZip::put_OverwriteExisting(bool on) { put(&ZipSettings::overwriteExisting, on); }
void ClsZip::get_PathPrefix(XString& out) { setText(out, m_system->settings()->pathPrefix); }
void ClsZip::put_PathPrefix(const XString& text) { put(&ZipSettings::pathPrefix, text.view()); }
void ClsZip::get_PwdProtCharset(XString& out) { setText(out, m_system->settings()->passwordCharset); }
void ClsZip::put_PwdProtCharset(const XString& text) { put(&ZipSettings::passwordCharset, text.view()); }
void ClsZip::get_TempDir(XString& out) { setText(out, m_system->settings()->tempDir); }
void ClsZip::put_TempDir(const XString& text) { put(&ZipSettings::tempDir, text.view()); }
bool ClsZip::get_TextFlag() { return m_system->settings()->textFlag; }
void ClsZip::put_TextFlag(bool on) { put(&ZipSettings::textFlag, on); }
bool ClsZip::get_Zipx() { return m_system->settings()->zipx; }
void ClsZip::put_Zipx(bool on) { put(&ZipSettings::zipx, on); }

// The old encryption is reported as plain here, and get_PasswordProtect is what tells it apart.
// Passing this result back to put_Encryption would therefore turn the old encryption off.
int32_t ClsZip::get_Encryption() {
  const int32_t number = m_system->settings()->encryption;
  return number == kZipTraditional ? kZipPlain : number;
}

// The three fields have to change together, hence the outer lock. The choice is recorded even if
// the number is the one already in force, so setting the same value again is not the same as
// leaving it alone.
void ClsZip::put_Encryption(int32_t number) {
  const CritSecExitor lock(this);
  put(&ZipSettings::encryption, number);
  put(&ZipSettings::encryptionIsChosen, true);
  put(&ZipSettings::chosenEncryption, std::optional(number));
}

bool ClsZip::get_PasswordProtect() { return m_system->settings()->encryption == kZipTraditional; }

void ClsZip::put_PasswordProtect(bool on) {
  const CritSecExitor lock(this);
  // Turning the protection off acts only on the old encryption. With AES set,
  // put_PasswordProtect(false) changes nothing and records no choice, while
  // put_PasswordProtect(true) replaces AES by the old encryption.
  if (on || get_PasswordProtect()) put_Encryption(on ? kZipTraditional : kZipPlain);
}

void ClsZip::get_ZipxDefaultAlg(XString& out) { setText(out, m_system->settings()->zipxAlgorithm); }

// Keeps the name for the getter and the method for new entries side by side. "BZip2" is stored as
// "bzip2" and selects kBzip2; "deflate64" keeps its name but selects kDeflated. A name that is not
// in the table is stored too, and zipxMethod then stays at its former value.
void ClsZip::put_ZipxDefaultAlg(const XString& name) {
  static constexpr std::pair<std::string_view, zip::Method> kMethods[] = {
      {"deflate", zip::kDeflated}, {"deflate64", zip::kDeflated}, {"bzip2", zip::kBzip2},
      {"lzma", zip::kLzma},        {"ppmd", zip::kPpmd},
  };
  XString plain(name.getUtf8());
  plain.toLowerCase();
  plain.trim2();
  const CritSecExitor lock(this);
  put(&ZipSettings::zipxAlgorithm, plain.view());
  for (const auto& [known, method] : kMethods)
    if (known == plain.view()) put(&ZipSettings::zipxMethod, method);
}

int64_t ClsZip::heapBytes() const { return m_system->heapBytes(); }

int32_t ClsZip::get_NumEntries() {
  const CritSecExitor lock(this);
  return int32_t(m_system->getEntryCount());
}

int32_t ClsZip::get_FileCount() {
  const CritSecExitor lock(this);
  return int32_t(m_system->getFileCount());
}

// Sets the level for later entries and then for those present that are not mapped. The log shows
// the number as given, before it is brought into range: 12 is logged as 12 and works as 9, and -3
// works as 0.
void ClsZip::SetCompressionLevel(int32_t level) {
  MethodFrame frame(*this, "SetCompressionLevel");
  frame.log.LogDataLong("level", level);
  level = std::clamp(level, 0, 9);
  put(&ZipSettings::level, level);
  for (const ZipEntryPtr& listed : m_system->entries()) {
    if (listed->asMapped()) continue;
    m_system->changeEntry(listed->id, [level](ZipEntryBase& entry) {
      entry.level = level;
      // Level 0 changes the method as well. A later call with level 5 sets entry.level again but
      // does not touch the method, so such an entry stays stored.
      if (level == 0) entry.method = zip::kStored;
    });
  }
  frame.quiet();
}

// Holds the lock over both setters, so no other setter of this object can run between them and
// leave two different passwords.
void ClsZip::SetPassword(const XString& password) {
  const CritSecExitor lock(this);
  put_DecryptPassword(password);
  put_EncryptPassword(password);
}

void ClsZip::AddNoCompressExtension(const XString& extension) {
  const CritSecExitor lock(this);
  m_system->changeSettings([&](ZipSettings& settings) {
    // Adding, asking and removing all pass the extension through normalExtension, so they agree on
    // one spelling. An extension that is there already is not added twice.
    settings.noCompressExtensions.insert(ZipSettings::normalExtension(extension.view()));
  });
}

bool ClsZip::IsNoCompressExtension(const XString& extension) {
  return m_system->settings()->noCompressExtensions.contains(ZipSettings::normalExtension(extension.view()));
}

void ClsZip::RemoveNoCompressExtension(const XString& extension) {
  const CritSecExitor lock(this);
  const std::string normal = ZipSettings::normalExtension(extension.view());
  m_system->changeSettings([&](ZipSettings& settings) {
    // For "*" the whole set is emptied, and the erase that follows finds nothing to do. For any
    // other extension only the erase counts, and it does no harm when the extension is not in the
    // set.
    if (normal == "*") settings.noCompressExtensions.clear();
    settings.noCompressExtensions.erase(normal);
  });
}

// ---- opening ----

bool ClsZip::NewZip(const XString& path) {
  MethodFrame frame(*this, "NewZip");
  m_system->startNewZip(path.view());
  return frame.done(true);
}

bool ClsZip::OpenZip(const XString& path, ProgressEvent*) {
  MethodFrame frame(*this, "OpenZip");
  // This is only a message: the archive is opened all the same, and the result is that of openZip.
  // The comparison heeds the letter case, so "a.GZ" gives no message.
  if (path.view().ends_with(".gz"))
    frame.log.LogError(
        "Warning: The .gz file extension indicates a GZip file format.  This is not the same format as a .zip "
        "archive.  Gzip compressed files should be decompressed using Tolvane.Gzip (or QxGzip)");
  return frame.done(m_system->openZip(path.getUtf8(), frame.log));
}

bool ClsZip::OpenBd(ClsBinData* bytes) {
  MethodFrame frame(*this, "OpenBd");
  DataBuffer copy;
  if (!checkObjectArg(bytes, frame.log)) return false;
  bytes->GetBinary(copy);
  return frame.done(m_system->openFromMemory(copy, frame.log));
}

// Shared by the two methods that take a DataBuffer; the method name goes to the frame. The system
// gets a copy, so the caller's bytes stay the caller's. When copying fails, the archive that is
// open now is left as it is.
bool ClsZip::openCopy(const char* method, const DataBuffer& bytes) {
  MethodFrame frame(*this, method);
  DataBuffer copy;
  if (!copy.appendDb(bytes)) return refuse("Failed to copy zip in-memory zip image.", frame.log);
  return frame.done(m_system->openFromMemory(copy, frame.log));
}

bool ClsZip::OpenFromByteData(const DataBuffer& bytes) { return openCopy("OpenFromByteData", bytes); }
bool ClsZip::OpenFromMemory(const DataBuffer& bytes) { return openCopy("OpenFromMemory", bytes); }

void ClsZip::CloseZip() {
  MethodFrame frame(*this, "CloseZip");
  m_system->close();
  frame.done(true);
}

// ---- writing ----

ZipListener ClsZip::listener(ProgressEvent* events) const { return {events, m_heartbeatMs, m_percentDoneScale}; }

// What is there would be replaced by nothing: after a close, or when the disk of a backup is not there.
bool ClsZip::mayWrite(LogBase& log) {
  // With at least one entry no reason is looked for. With none, whyNotEmpty decides: null means
  // that an empty archive may be written, and a text is logged and stops the write.
  const char* const reason = m_system->getEntryCount() > 0 ? nullptr : m_system->whyNotEmpty();
  return !reason || refuse(reason, log);
}

bool ClsZip::WriteZip(ProgressEvent* events) {
  MethodFrame frame(*this, "WriteZip");
  if (!mayWrite(frame.log)) return false;
  // Copied before the write, so the reopen below uses the path as it was at the start, even if the
  // setting changes meanwhile.
  const std::string path = m_system->settings()->targetPath;
  // This has to be a named object: it holds the entries frozen until the method returns, through
  // the writing and the reopening. A temporary would end on this very line.
  const ZipSystem::Frozen entries(*m_system);
  // Reopening comes only after a successful write. If the write fails, the method returns false
  // and the archive is not read anew.
  return frame.done(writeZipToFile(*m_system, listener(events), frame.log) &&
                    m_system->reopen(path.c_str(), frame.log));
}

bool ClsZip::WriteZipAndClose(ProgressEvent* events) {
  MethodFrame frame(*this, "WriteZipAndClose");
  if (!mayWrite(frame.log)) return false;
  const ZipSystem::Frozen entries(*m_system);
  // Returning before the close keeps the entries in the list, so the application can try again,
  // for example with another FileName.
  if (!writeZipToFile(*m_system, listener(events), frame.log)) return false;
  m_system->close();
  return frame.done(true);
}

// Writes into a buffer of its own first, so a failure leaves the BinData unchanged, and its lock
// is not held during the writing. With 100 bytes in it, sizeBefore is 100 and the archive is made
// to stand behind them.
bool ClsZip::WriteBd(ClsBinData* out, ProgressEvent* events) {
  MethodFrame frame(*this, "WriteBd");
  if (!checkObjectArg(out, frame.log)) return false;
  const uint32_t sizeBefore = out->get_NumBytes();
  DataBuffer bytes;
  if (!writeZipToMemory(*m_system, bytes, sizeBefore, listener(events), frame.log)) return false;
  const CritSecExitor lock(out);  // the offsets in the archive count what stands before it
  // The lock above covers this check and the append together. If the size went from 100 to 120
  // during the writing, every offset would be wrong by 20. Only the size is compared, since the
  // offsets depend on nothing else in there.
  if (uint32_t(out->get_NumBytes()) != sizeBefore)
    return refuse("The BinData has changed meanwhile, and keeps its new content.", frame.log);
  return frame.done(appendBytes(*out, bytes));
}

bool ClsZip::WriteToMemory(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "WriteToMemory");
  // The old content is gone even if the writing fails. The archive then starts at offset 0.
  out.clear();
  if (writeZipToMemory(*m_system, out, 0, listener(events), frame.log)) return frame.done(true);
  out.clearWithDeallocate();  // a part of an archive is of no use
  return false;
}

// The path comes from the argument, not from FileName, and the archive is not reopened afterwards:
// this object keeps the entries it has.
bool ClsZip::QuickAppend(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "QuickAppend");
  return frame.done(quickAppend(*m_system, path.getUtf8(), listener(events), frame.log));
}

}  // namespace tolvane
