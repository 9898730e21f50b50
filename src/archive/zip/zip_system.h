// What a Zip object shares with the handles on its entries: the list and the settings. Any thread may call everything
// here. The lock is held for look-ups only: a call takes the entries and the settings as they are, and works on those.
#pragma once
#include <functional>
#include <optional>
#include <set>

#include "archive/entry_name.h"
#include "archive/zip/zip_entries.h"
#include "crypto/secret.h"
#include "platform/system.h"

namespace tolvane {

struct ZipSettings {
  using Password = std::shared_ptr<const SecretBytes>;  // in UTF-8

  std::string targetPath = "unnamed.zip", tempDir = ".", comment;
  std::string appendFromDir = ".", pathPrefix;
  bool ignoreAccessDenied = true, overwriteExisting = true;
  bool caseSensitive = false, discardPaths = false, textFlag = false;
  bool clearReadOnlyAttr = false, clearArchiveAttribute = false;  // files have no archive attribute here
  int32_t nameCodePage = getOemCodePage();

  int32_t level = kDefaultZipLevel;
  bool zipx = false;
  std::string zipxAlgorithm = "deflate";
  zip::Method zipxMethod = zip::kDeflated;
  std::set<std::string> noCompressExtensions = {"zip", "gif", "jpg", "gz",  "rar", "jar",
                                                "tgz", "bz2", "z",   "rpm", "msi", "png"};

  int32_t encryption = kZipPlain, keyBits = 128;
  bool encryptionIsChosen = false;  // by the application; else it is only what the first file of the archive has
  int32_t keyBitsOfArchive = 0;     // of its first file: what is added gets no shorter key
  std::string passwordCharset = "ansi";
  Password decryptPassword = std::make_shared<SecretBytes>(), encryptPassword = decryptPassword;

  // The application's last choices. The archive that is open may have others, and so may what was written.
  std::optional<int32_t> chosenEncryption;
  std::string chosenComment;
  Password chosenDecryptPassword = decryptPassword;

  std::vector<Password> passwordsForReading() const;  // to be tried in this order
  // The bytes of a password in the old encryption: those that are written, then those of other systems.
  std::vector<Password> traditionalForms(const Password& password) const;
  ZipSettings readingOnlyWith(const Password& password) const;
  void forgetEncryptionOfArchive();
  zip::Method methodOfNewEntries() const { return zipx ? zipxMethod : zip::kDeflated; }
  static std::string normalExtension(std::string_view text);  // " .PNG" is "png"
};

class ZipSystem {
 public:
  std::shared_ptr<const ZipSettings> settings() const;
  void changeSettings(const std::function<void(ZipSettings&)>& change);

  // ---- archives ----

  // The archive takes the place of all entries, and sets the comment and the encryption. A failure leaves none.
  bool openZip(const char* path, LogBase& log);
  bool openFromMemory(DataBuffer& bytes, LogBase& log);  // takes them over
  bool addArchive(const char* path, LogBase& log);       // its entries alone, behind the present ones
  bool reopen(const char* path, LogBase& log);           // what was written, in place of all entries
  void clear();                                          // the settings for encryption are the application's again
  void close();                                          // clears, too
  // Why no archive without entries is written now; null: it may be.
  const char* whyNotEmpty() const;
  void refuseEmpty(const char* why);  // until an archive is opened or begun
  void startNewZip(std::string_view path);
  std::shared_ptr<const ZipArchive> openedArchive() const;  // not those that were added; null: a new one
  // False for a file with entries that are not among these: it could not be read when it was to be opened, or others
  // have changed it since.
  bool mayReplace(const char* path, LogBase& log) const;

  // Stands for a write after which the entries are replaced by those of the file. Until then they do not change: what
  // somebody changed would be lost.
  class Frozen {
   public:
    explicit Frozen(ZipSystem& system) : m_system(system) { m_system.freeze(1); }
    Frozen(const Frozen&) = delete;
    ~Frozen() { m_system.freeze(-1); }

   private:
    ZipSystem& m_system;
  };
  bool mayChange(LogBase& log) const;

  // ---- the list; null where there is no such entry. No change succeeds while it is frozen ----

  uint64_t addEntry(std::shared_ptr<ZipEntryBase> entry);            // gives its id
  std::string flatNameFor(std::string name, std::string_view path);  // of a file that is added without its folders
  uint64_t addData(std::string name, DataBuffer& bytes);             // takes them over; 0 when memory runs out
  bool removeEntry(uint64_t id);
  // Changes a copy, which takes the entry's place. The change runs under the lock.
  bool changeEntry(uint64_t id, const std::function<void(ZipEntryBase&)>& change);
  bool renameEntry(uint64_t id, std::string_view name);
  bool replaceData(uint64_t id, DataBuffer& bytes);  // takes them over; the entry becomes one in memory

  std::vector<ZipEntryPtr> entries() const;
  size_t getEntryCount() const;
  size_t getFileCount() const;  // without the directories
  int64_t heapBytes() const { return m_heapBytes; }
  ZipEntryPtr entryAt(size_t index) const;
  ZipEntryPtr findEntry(uint64_t id) const;
  ZipEntryPtr findEntryByShortId(uint32_t id) const;  // scripts see the lower half of an id
  ZipEntryPtr findEntryByName(std::string_view name) const;
  // The first one that matches the pattern, behind the entry with this id; with 0, of all.
  ZipEntryPtr nextEntry(uint64_t afterId, const char* pattern = nullptr) const;

 private:
  using Position = std::vector<ZipEntryPtr>::const_iterator;
  using NameKey = std::pair<std::string, uint64_t>;  // the name as searches fold it, and the id

  std::shared_ptr<ZipArchive> readArchive(const char* path, LogBase& log);
  bool adopt(const std::shared_ptr<ZipArchive>& archive, LogBase& log);
  void addEntries(const std::shared_ptr<ZipArchive>& archive);
  void dropEntries();
  void freeze(int change);
  // These need the lock.
  void count(const ZipEntryBase& entry, int change);
  void replaceEntry(Position position, std::shared_ptr<ZipEntryBase> entry);
  Position positionOf(uint64_t id) const;
  Position firstBehind(uint64_t id) const;
  NameKey nameKeyOf(const ZipEntryBase& entry) const;
  void forgetNames();

  mutable std::mutex m_lock;
  std::shared_ptr<const ZipSettings> m_settings = std::make_shared<ZipSettings>();
  std::vector<ZipEntryPtr> m_entries;
  std::vector<std::shared_ptr<ZipArchive>> m_archives;
  std::shared_ptr<const ZipArchive> m_opened;
  std::set<std::string> m_unreadable;  // the files that could not be opened
  const char* m_whyNotEmpty = nullptr;
  int m_frozen = 0;
  FlatNames m_flatNames;
  mutable std::optional<size_t> m_fileCount;  // once somebody has asked
  std::atomic<int64_t> m_heapBytes{0};
  // The entries up to an id, by name; of equal names the earlier comes first. Searches carry it on as far as they need.
  mutable std::set<NameKey> m_names;
  mutable uint64_t m_lastIndexedId = 0;
};

}  // namespace tolvane
