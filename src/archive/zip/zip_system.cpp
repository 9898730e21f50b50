/*
 * Keeps the entries of a Zip object and its settings under one mutex. Settings and entries are
 * changed by replacing them with a changed copy, so whoever took the old ones can go on working
 * without the lock. An archive comes in through readArchive() and addEntries(), and adopt() also
 * takes over its comment and encryption. Ids are drawn under the lock and new entries go to the
 * end, so ids ascend along the list, and the binary search for an id rests on that. The name
 * index, the file count and the heap bytes follow from the list and must change with it.
 */
#include "archive/zip/zip_system.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "text/encoding_convert.h"
#include "text/letters.h"

namespace tolvane {

// Ids are those of the process, so that a handle never finds an entry of another archive.
static uint64_t drawIds(size_t count) {
  // Gives the first of a block of consecutive ids: after drawIds(3) has given 1, the next call
  // gives 4. Counting starts at 1 because 0 stands for no entry.
  static std::atomic<uint64_t> next{1};
  return next.fetch_add(count);
}

// ---- settings ----

std::string ZipSettings::normalExtension(std::string_view text) {
  std::string extension;
  for (const char c : trimmedView(text))
    if (c != '.') extension += asciiLower(c);
  return extension;
}

// Empty passwords and repeated ones are left out: "a", "b" and "a" give "a", "b". With the
// defaults the list is empty.
std::vector<ZipSettings::Password> ZipSettings::passwordsForReading() const {
  std::vector<Password> passwords;
  for (const Password& password : {decryptPassword, encryptPassword, chosenDecryptPassword})
    if (!password->isEmpty() &&
        std::ranges::none_of(passwords, [&](auto& other) { return other->view() == password->view(); }))
      passwords.push_back(password);
  return passwords;
}

// One password can have several byte forms: "é" is C3 A9 in UTF-8 and 82 in code page 437. Equal
// forms are kept once, so plain ASCII letters give the same form for both. A charset whose
// conversion fails is passed over without a log entry.
std::vector<ZipSettings::Password> ZipSettings::traditionalForms(const Password& password) const {
  std::vector<Password> forms;
  const std::string_view text = password->view();
  for (const char* charset : {passwordCharset.c_str(), "utf-8", "ibm437"}) {  // the last is the code page of DOS
    const auto bytes = std::make_shared<SecretBytes>();
    LogNull quiet;
    const Kept kept =
        EncodingConvert().convertToCharset(CodePage::utf8, charset, text.data(), text.size(), *bytes, quiet);
    if (kept && std::ranges::none_of(forms, [&](auto& other) { return other->view() == bytes->view(); }))
      forms.push_back(bytes);
  }
  return forms;
}

ZipSettings ZipSettings::readingOnlyWith(const Password& password) const {
  ZipSettings settings = *this;
  // All three are set because passwordsForReading() collects from all three; one left as it was
  // would still be tried.
  settings.decryptPassword = settings.encryptPassword = settings.chosenDecryptPassword = password;
  return settings;
}

// Without a choice a new archive is encrypted only for an application that has given a password for writing.
void ZipSettings::forgetEncryptionOfArchive() {
  encryptionIsChosen = chosenEncryption.has_value();
  // After an AES archive, and without a choice, this gives kZipPlain if encryptPassword is empty;
  // otherwise AES stays.
  encryption = chosenEncryption.value_or(encryptPassword->isEmpty() ? int32_t{kZipPlain} : encryption);
  keyBitsOfArchive = 0;
}

std::shared_ptr<const ZipSettings> ZipSystem::settings() const {
  const std::lock_guard lock(m_lock);
  return m_settings;
}

void ZipSystem::changeSettings(const std::function<void(ZipSettings&)>& change) {
  const std::lock_guard lock(m_lock);
  auto changed = std::make_shared<ZipSettings>(*m_settings);
  // This runs under the lock, which one thread cannot take twice: the callback must not call
  // settings() or anything else here that locks.
  change(*changed);
  // The keys in the name index were made with the old code page and case rule, and would miss
  // names under the new ones. The next search builds the index anew.
  if (changed->nameCodePage != m_settings->nameCodePage || changed->caseSensitive != m_settings->caseSensitive) {
    for (const auto& archive : m_archives) archive->m_nameCodePage = changed->nameCodePage;
    forgetNames();
  }
  m_settings = std::move(changed);
}

// ---- archives ----

// The first file speaks for all, but for empty ones, which some programs never encrypt. Nothing, when none does.
static std::optional<zip::Protection> detectEncryption(const ZipArchive& archive, LogBase& log) {
  for (uint32_t i = 0; i < archive.count(); ++i) {
    const zip::Header header = archive.header(i);
    if (header.isDirectory() || (header.size == 0 && !header.isEncrypted())) continue;
    const zip::Protection protection = header.protection();
    log.LogInfo(protection.encryption == kZipAes ? "This zip is AES encrypted."
                : protection.encryption == kZipTraditional
                    ? "This zip is password protected."
                    : "The 1st non-directory entry in this zip is not encrypted.");
    return protection;
  }
  return std::nullopt;
}

std::shared_ptr<ZipArchive> ZipSystem::readArchive(const char* path, LogBase& log) {
  LogContextExitor context(log, "openZip");
  log.LogData("zipPath", path);
  log.LogDataLong("oemCodePage", settings()->nameCodePage);
  const uint32_t start = getTickCount();
  auto archive = ZipArchive::openFile(path, log);
  log.LogElapsedMs("timeToOpenMillisec", start);
  FileStatus file;
  // Only a file with contents that failed to open is remembered, for mayReplace() to refuse. A
  // missing or empty one holds no entries to lose, and a later success takes the path off the
  // list.
  const bool holdsData = !archive && FileSys::status(path, file) && file.kind == FileKind::File && file.size > 0;
  const std::lock_guard lock(m_lock);
  if (holdsData)
    m_unreadable.emplace(path);
  else
    m_unreadable.erase(path);
  return archive;
}

void ZipSystem::addEntries(const std::shared_ptr<ZipArchive>& archive) {
  const std::lock_guard lock(m_lock);
  m_fileCount.reset();
  m_heapBytes += archive->heapBytes();
  archive->m_nameCodePage = m_settings->nameCodePage;
  m_archives.push_back(archive);
  if (m_entries.empty()) m_entries.reserve(archive->count());
  const uint64_t firstId = drawIds(archive->count());
  for (uint32_t i = 0; i < archive->count(); ++i) {
    auto entry = std::make_shared<ZipEntryMapped>(archive, i);
    entry->id = firstId + i;
    m_heapBytes += entry->heapBytes();
    m_entries.push_back(std::move(entry));
  }
}

bool ZipSystem::adopt(const std::shared_ptr<ZipArchive>& archive, LogBase& log) {
  if (!archive) return false;
  addEntries(archive);
  {
    // The block ends the lock before changeSettings() takes it again.
    const std::lock_guard lock(m_lock);
    m_opened = archive;
  }
  const auto protection = detectEncryption(*archive, log);
  changeSettings([&](ZipSettings& settings) {
    settings.comment = archive->end().comment;
    if (!protection) return;  // what the application has chosen holds, as for a new archive
    settings.encryption = protection->encryption;
    settings.keyBitsOfArchive = protection->keyBits;
    settings.encryptionIsChosen = false;
  });
  if (protection && protection->encryption != kZipPlain) {
    log.LogDataLong("encryption", protection->encryption);
    log.LogDataLong("keyLength", settings()->keyBits);
  }
  return true;
}

bool ZipSystem::openZip(const char* path, LogBase& log) {
  clear();
  // The path is set before the file is read, so it stays the target even when opening fails.
  changeSettings([&](ZipSettings& settings) { settings.targetPath = path; });
  return adopt(readArchive(path, log), log);
}

bool ZipSystem::reopen(const char* path, LogBase& log) {
  // Unlike clear(), this leaves the settings alone, so encryption and comment outlast the
  // reopening. Nothing on this way looks at m_frozen, so it also works while a Frozen exists.
  dropEntries();
  const auto archive = readArchive(path, log);
  if (!archive) return false;
  addEntries(archive);
  const std::lock_guard lock(m_lock);
  m_opened = archive;
  return true;
}

bool ZipSystem::openFromMemory(DataBuffer& bytes, LogBase& log) {
  if (bytes.isEmpty()) return refuse("Data length must be > 0", log);
  log.LogDataLong("oemCodePage", settings()->nameCodePage);
  clear();
  return adopt(ZipArchive::openBytes(bytes, log), log);
}

bool ZipSystem::addArchive(const char* path, LogBase& log) {
  if (!mayChange(log)) return false;
  const auto archive = readArchive(path, log);
  if (archive) addEntries(archive);
  return archive != nullptr;
}

void ZipSystem::close() {
  clear();
  // This must follow clear(), which resets the reason to null.
  refuseEmpty("The archive is closed, and an empty one is not written. NewZip begins a new one.");
}

const char* ZipSystem::whyNotEmpty() const {
  const std::lock_guard lock(m_lock);
  return m_whyNotEmpty;
}

void ZipSystem::refuseEmpty(const char* why) {
  const std::lock_guard lock(m_lock);
  m_whyNotEmpty = why;
}

void ZipSystem::clear() {
  dropEntries();
  changeSettings([](ZipSettings& settings) { settings.forgetEncryptionOfArchive(); });
}

void ZipSystem::dropEntries() {
  const std::lock_guard lock(m_lock);
  m_whyNotEmpty = nullptr;
  m_flatNames = {};
  m_entries.clear();
  m_archives.clear();
  m_opened = nullptr;
  m_fileCount = 0;
  m_heapBytes = 0;
  forgetNames();
}

void ZipSystem::startNewZip(std::string_view path) {
  clear();
  changeSettings([&](ZipSettings& settings) {
    settings.targetPath = path;
    settings.comment = settings.chosenComment;
  });
  const std::lock_guard lock(m_lock);
  // With this and no opened archive, mayReplace() has no more objections: the new archive may
  // replace a file that could not be read.
  m_unreadable.clear();
}

std::shared_ptr<const ZipArchive> ZipSystem::openedArchive() const {
  const std::lock_guard lock(m_lock);
  return m_opened;
}

// Not by the time of the file alone: others may have copied it back, or only touched it.
static bool haveOthersChanged(const ZipArchive& opened, const char* path) {
  FileStatus now;
  if (!FileSys::isSameFile(opened.data().filePath().c_str(), path) || !FileSys::status(path, now) ||
      (opened.data().isFile(now) && !opened.data().hasFileChanged()))
    return false;
  LogNull quiet;
  const auto archive = ZipArchive::openFile(path, quiet);
  // The central directory lists names, sizes and checksums: a file that was only copied back
  // compares equal, one with an added entry does not.
  return archive && (archive->directory() != opened.directory() || archive->end().comment != opened.end().comment);
}

bool ZipSystem::mayReplace(const char* path, LogBase& log) const {
  const auto opened = openedArchive();
  if (opened && haveOthersChanged(*opened, path))
    return refuse("Another program has changed the archive since it was opened. Open it again.", "path", path, log);
  const std::lock_guard lock(m_lock);
  if (std::ranges::none_of(m_unreadable, [&](auto& other) { return FileSys::isSameFile(other.c_str(), path); }))
    return true;
  return refuse("This file could not be opened as an archive, and is not replaced. NewZip begins a new one.", "path",
                path, log);
}

void ZipSystem::freeze(int change) {
  const std::lock_guard lock(m_lock);
  // A count and not a flag, so that of two overlapping Frozen objects the first to end does not
  // release the list.
  m_frozen += change;
}

bool ZipSystem::mayChange(LogBase& log) const {
  const std::lock_guard lock(m_lock);
  return !m_frozen || refuse("The archive is being written, and its entries cannot change.", log);
}

// ---- changes to the list ----

void ZipSystem::count(const ZipEntryBase& entry, int change) {
  m_heapBytes += change * entry.heapBytes();
  // An unknown count stays unknown until getFileCount() asks. A change of -1 wraps around in
  // size_t, which still turns 5 into 4.
  if (m_fileCount && !entry.isDirectory()) *m_fileCount += change;
}

void ZipSystem::replaceEntry(Position position, std::shared_ptr<ZipEntryBase> entry) {
  count(**position, -1);
  count(*entry, 1);
  m_entries[position - m_entries.begin()] = std::move(entry);
}

uint64_t ZipSystem::addEntry(std::shared_ptr<ZipEntryBase> entry) {
  const std::lock_guard lock(m_lock);
  if (m_frozen) return 0;
  if (entry->getUncompressedSize64()) entry->method = m_settings->methodOfNewEntries();
  entry->id = drawIds(1);
  count(*entry, 1);
  return m_entries.emplace_back(std::move(entry))->id;
}

std::string ZipSystem::flatNameFor(std::string name, std::string_view path) {
  const std::lock_guard lock(m_lock);
  return m_flatNames.nameFor(std::move(name), path);
}

uint64_t ZipSystem::addData(std::string name, DataBuffer& bytes) {
  auto entry = std::make_shared<ZipEntryData>(std::move(name));
  return entry->take(bytes) ? addEntry(std::move(entry)) : 0;
}

bool ZipSystem::removeEntry(uint64_t id) {
  const std::lock_guard lock(m_lock);
  const Position position = positionOf(id);
  if (m_frozen || position == m_entries.end()) return false;
  count(**position, -1);
  // Entries behind m_lastIndexedId are not in the index yet. The key is made from the entry, so
  // this comes before the entry leaves the list.
  if (id <= m_lastIndexedId) m_names.erase(nameKeyOf(**position));
  m_entries.erase(position);
  return true;
}

bool ZipSystem::changeEntry(uint64_t id, const std::function<void(ZipEntryBase&)>& change) {
  const std::lock_guard lock(m_lock);
  const Position position = positionOf(id);
  if (m_frozen || position == m_entries.end()) return false;
  auto changed = (*position)->clone();
  // The name index is not updated here, so a change of name has to go through renameEntry().
  change(*changed);
  replaceEntry(position, std::move(changed));
  return true;
}

bool ZipSystem::renameEntry(uint64_t id, std::string_view name) {
  return changeEntry(id, [&](ZipEntryBase& entry) {
    // The old key must go while the entry still has its old name. An entry that is not indexed yet
    // needs nothing: a search will find it under the new name.
    const bool wasIndexed = id <= m_lastIndexedId && m_names.erase(nameKeyOf(entry));
    entry.path = name;
    if (wasIndexed) m_names.insert(nameKeyOf(entry));
  });
}

bool ZipSystem::replaceData(uint64_t id, DataBuffer& bytes) {
  const std::lock_guard lock(m_lock);
  const Position position = positionOf(id);
  if (m_frozen || position == m_entries.end()) return false;
  const ZipEntryBase& old = **position;
  auto entry = std::make_shared<ZipEntryData>(old.getFileName());
  if (!entry->take(bytes)) return false;
  // Id and name stay the same, so handles and the name index remain valid without an update.
  entry->id = id;
  entry->comment = old.getComment();
  entry->time = old.time;
  entry->utcTime = old.utcTime;
  entry->textFlag = old.isText() ? true : old.textFlag;
  entry->level = old.level;
  entry->formerProtection = old.getProtection();
  // A link holds a path, which other content is not.
  if (!old.isDirectory() && !old.getFileAttributes().isLink()) entry->attributes = old.getFileAttributes();
  if (entry->getUncompressedSize64()) entry->method = m_settings->methodOfNewEntries();
  replaceEntry(position, std::move(entry));
  return true;
}

// ---- look-ups ----

std::vector<ZipEntryPtr> ZipSystem::entries() const {
  const std::lock_guard lock(m_lock);
  return m_entries;
}

size_t ZipSystem::getEntryCount() const {
  const std::lock_guard lock(m_lock);
  return m_entries.size();
}

size_t ZipSystem::getFileCount() const {
  const std::lock_guard lock(m_lock);
  if (!m_fileCount) m_fileCount = std::ranges::count_if(m_entries, [](auto& entry) { return !entry->isDirectory(); });
  return *m_fileCount;
}

ZipEntryPtr ZipSystem::entryAt(size_t index) const {
  const std::lock_guard lock(m_lock);
  return index < m_entries.size() ? m_entries[index] : nullptr;
}

ZipSystem::Position ZipSystem::firstBehind(uint64_t id) const {
  // Finds the first entry with a greater id, or the end.
  return std::ranges::partition_point(m_entries, [id](const ZipEntryPtr& entry) { return entry->id <= id; });
}

ZipSystem::Position ZipSystem::positionOf(uint64_t id) const {
  if (m_entries.empty()) return m_entries.end();
  // An id below the first one wraps around to a huge number and fails the range check.
  const uint64_t guess = id - m_entries.front()->id;  // right for an archive as it was opened
  if (guess < m_entries.size() && m_entries[guess]->id == id) return m_entries.begin() + guess;
  // With 10, 11 and 13 left after a removal, the guess for 13 is index 3, beyond the end; the
  // search behind 12 then finds index 2. For id 0, id - 1 is the greatest number, which gives the
  // end.
  const Position found = firstBehind(id - 1);
  return found != m_entries.end() && (*found)->id == id ? found : m_entries.end();
}

ZipEntryPtr ZipSystem::findEntry(uint64_t id) const {
  const std::lock_guard lock(m_lock);
  const Position position = positionOf(id);
  return position == m_entries.end() ? nullptr : *position;
}

ZipEntryPtr ZipSystem::findEntryByShortId(uint32_t id) const {
  const ZipEntryPtr first = entryAt(0);
  // The distance from the first entry, modulo 2^32, restores the upper half. With a first id of
  // 0x1FFFFFFFE, the short id 1 lies 3 further on, at 0x200000001. This holds while the list spans
  // fewer than 2^32 ids.
  return first ? findEntry(first->id + uint32_t(id - first->id)) : nullptr;
}

static std::string searchKey(std::string name, bool caseSensitive) {
  // Trailing slashes go, so a directory "docs/" is also found as "docs". If folding fails, the
  // name serves unfolded.
  name = withSlashes(std::move(name));
  while (name.ends_with('/')) name.pop_back();
  StringBuffer folded;
  return !caseSensitive && appendFolded(name, folded) ? std::string(folded.view()) : name;
}

ZipSystem::NameKey ZipSystem::nameKeyOf(const ZipEntryBase& entry) const {
  return {searchKey(entry.getFileName(), m_settings->caseSensitive), entry.id};
}

void ZipSystem::forgetNames() {
  m_names.clear();
  m_lastIndexedId = 0;
}

ZipEntryPtr ZipSystem::findEntryByName(std::string_view name) const {
  const std::lock_guard lock(m_lock);
  // No entry has the id 0, so lower_bound lands on the earliest entry of this name.
  const NameKey wanted(searchKey(std::string(name), m_settings->caseSensitive), 0);
  if (const auto found = m_names.lower_bound(wanted); found != m_names.end() && found->first == wanted.first)
    return *positionOf(found->second);
  // Indexes only as far as the first match. In a list a, b, c, a search for b indexes a and b; a
  // later one for c goes on at c. Unknown names index the whole list once.
  for (Position position = firstBehind(m_lastIndexedId); position != m_entries.end(); ++position) {
    m_lastIndexedId = (*position)->id;
    if (m_names.insert(m_names.end(), nameKeyOf(**position))->first == wanted.first) return *position;
  }
  return nullptr;
}

ZipEntryPtr ZipSystem::nextEntry(uint64_t afterId, const char* pattern) const {
  const std::lock_guard lock(m_lock);
  // An afterId that is no longer in the list gives the end, and so null: whoever removes entries
  // while walking must fetch the next one first.
  Position position = afterId ? positionOf(afterId) : m_entries.begin();
  if (afterId && position != m_entries.end()) ++position;
  const std::string wanted = withSlashes(pattern ? pattern : "");
  for (; position != m_entries.end(); ++position)
    if (!pattern || wildcardMatch(withSlashes((*position)->getFileName()).c_str(), wanted.c_str(), false))
      return *position;
  return nullptr;
}

}  // namespace tolvane
