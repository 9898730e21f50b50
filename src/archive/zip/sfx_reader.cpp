#include "archive/zip/sfx_reader.h"

#include "archive/entry_name.h"
#include "archive/target_folder.h"
#include "compress/deflate.h"
#include "core/log/refuse.h"
#include "crypto/cipher/aes.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/secret.h"
#include "io/data_source.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "text/sys_time.h"

namespace tolvane {
namespace {

using namespace sfx;

class SimpleArchive {
 public:
  SimpleArchive(std::string_view directory, ProgressMonitor* monitor, LogBase& log)
      : m_folder(directory), m_io(monitor), m_log(log) {}

  bool open(const XString& path, std::string_view password) {
    if (!m_source.openDataSourceFile(path, m_log)) return refuse("Failed to open exe", m_log);
    if (m_io.m_monitor) m_io.m_monitor->progressReset(m_source.getFileSize64(m_log), m_log);
    m_source.m_progressByBytes = true;
    if (!findMarker()) return refuse("Failed to find marker in exe.", m_log);
    DataBuffer header;
    if (!readBytes(6, header)) {
      m_log.LogData("ReadHeaderError", "Failed to get 1st 6 bytes.");
      return false;
    }
    if (!passOverArguments()) return refuse("Failed to read internal exe args.", m_log);
    m_encrypted = header.byteAt(4);
    return !m_encrypted || checkPassword(password, header.byteAt(5)) ||
           refuse("Decryption password is incorrect.", m_log);
  }

  bool extractAll() {
    for (Record record; readRecord(record); record = {}) {
      if (record.type == kEnd) return m_log.LogInfo("Found end of archive."), true;
      if (record.type != kDirectory && record.type != kFile) continue;
      if (record.type == kDirectory ? makeDirectory(record) : extractFile(record)) continue;
      m_log.LogData("failed_at", m_folder.pathOf(record.place).c_str());
      return false;
    }
    return refuse("exe extract failed.", m_log);
  }

 private:
  struct Record {
    uint8_t type = kEnd;
    std::string place;
    bool skipped = false;
    int64_t modified = 0;
    uint32_t attributes = 0;
  };

  bool readExactly(void* out, uint32_t n) {
    uint32_t numRead = 0;
    bool end = false;
    return m_source.readSourcePM(out, n, numRead, end, m_io, MaxWait::hours(), m_log) && numRead == n;
  }

  bool readBytes(uint32_t n, DataBuffer& out) {
    out.clear();
    uint8_t* bytes = out.getAppendPtr(n);
    return n == 0 || (bytes && readExactly(bytes, n) && out.addToSize(n));
  }

  template <class Int>
  bool read(Int& value) {
    return readExactly(&value, sizeof value);
  }

  bool readSecret(uint32_t n, DataBuffer& out) {
    if (!m_encrypted) return readBytes(n, out);
    DataBuffer encrypted;
    out.clear();
    return readBytes(n, encrypted) && m_cipher.decryptAll(m_key, encrypted, out, m_log);
  }

  bool findMarker() {
    const volatile uint32_t allOnes = UINT32_MAX;  // or the compiler would put the marker itself into the code
    uint32_t second = 0;
    while (m_source.scanForUint32(kInvertedMarker[0] ^ allOnes, m_log) && read(second))
      if (second == (kInvertedMarker[1] ^ allOnes)) return true;
    return false;
  }

  // They are for the program that extracts itself.
  bool passOverArguments() {
    constexpr int kMostArguments = 200;
    DataBuffer text;
    uint16_t length = 0;
    for (int i = 0; i < kMostArguments; ++i) {
      if (!read(length)) return refuse("Failed to read arg name len", m_log);
      if (length == 0) break;
      if (!readBytes(length, text)) return refuse("Failed to read arg name", m_log);
      if (!read(length)) return refuse("Failed to read arg value len", m_log);
      if (!readBytes(length, text)) return refuse("Failed to read arg value", m_log);
    }
    return true;
  }

  bool checkPassword(std::string_view password, uint8_t keyLengthCode) {
    SecretBytes text(password), check;
    hashBytesToDb(text.getData(), text.getSize(), kHashMd5, m_key.m_secretKey);
    text.appendChar(kKeySuffix);
    hashBytesToDb(text.getData(), text.getSize(), kHashMd5, m_key.m_secretKey);
    m_key.m_keyLength = keyLengthCode == 0 ? 128 : keyLengthCode == 1 ? 192 : 256;
    uint8_t length = 0;
    return read(length) && readSecret(length, check) && check.view() == kCheckText;
  }

  bool readRecord(Record& record) {
    uint32_t signature = 0;
    if (!read(signature)) return refuse("Failed to find file marker", m_log);
    if (signature != kRecordSignature) {
      m_log.LogHex("marker", signature);
      return refuse("File marker is invalid.", m_log);
    }
    if (!read(record.type)) return refuse("Failed to get entry type.", m_log);
    if (record.type == kEnd) return true;
    uint16_t nameLength = 0;
    DataBuffer name;
    uint64_t fileTime = 0;
    if (!read(nameLength)) return refuse("Failed to get filename length", m_log);
    if (nameLength == 0 || !readSecret(nameLength, name)) return refuse("Failed to get filename", m_log);
    if (!read(fileTime)) return refuse("Failed to get filetime", m_log);
    if (!read(record.attributes)) return refuse("Failed to get file attributes", m_log);

    record.skipped = climbs(name.view()) || !TargetFolder::placeOf(name.view(), record.place);
    if (record.skipped) record.place = name.view();
    UnixTimeRec clock;
    clock.setFromFileTime(fileTime);
    TolvaneSysTime local;
    local.setFromUnixTime64(true, clock.seconds);
    record.modified = local.toUnixTime64();
    return true;
  }

  bool makeDirectory(const Record& record) {
    if (!record.skipped) {
      if (!m_folder.makeDirectory(record.place, m_log)) return refuse("Failed to ensure directory exists.", m_log);
      setFileTimes(m_folder.pathOf(record.place).c_str(), record.modified, record.modified);
    }
    return announce(record, "dirCreated", "extractExe.DirCreated");
  }

  bool extractFile(Record& record) {
    const std::string path = m_folder.pathOf(record.place);
    TolvaneHandle file;
    if (!record.skipped) {
      if (!m_folder.makeParent(record.place, m_log)) return refuse("Failed to ensure file can be created.", m_log);
      record.skipped = !m_folder.createFile(record.place, file, m_log);
      if (record.skipped && !path.ends_with("Thumbs.db")) return refuse("Failed to open file.", m_log);
    }
    if (record.skipped) {
      _qxOutput nowhere;
      if (!copyChunks(nowhere)) return false;
    } else {
      HandleOutput out(file);
      const bool isWhole = copyChunks(out);
      file.setAllFileTimes(record.modified, m_log);
      if (!m_folder.endFile(record.place, file, isWhole, m_log)) return false;
      if (record.attributes & kAttributeReadOnly) FileSys::setFileAttributesUtf8(path.c_str(), kAttributeReadOnly);
    }
    return announce(record, "extracted", "extractExe.Extracted");
  }

  bool copyChunks(_qxOutput& out) {
    DataBuffer chunk;
    for (uint32_t word = 0; read(word);) {
      if (word == 0) return true;
      const uint32_t length = word & ~kChunkIsStored;
      if (length >= kChunkLimit) return refuse("Too much data.", m_log);
      if (!readSecret(length, chunk)) return refuse("Failed to read compressed data.", m_log);
      if (!(word & kChunkIsStored ? out.writeDb(chunk, m_io, m_log) : inflate(chunk, out))) return false;
    }
    return refuse("Failed to read compressed size.", m_log);
  }

  bool inflate(const DataBuffer& chunk, _qxOutput& out) {
    InflateState state;
    size_t leftOver = 0;
    return state.begin({}) && state.inflateBlock(chunk.getData(), chunk.getSize(), leftOver, out, m_io, m_log) &&
           state.checkComplete(m_log);
  }

  bool announce(const Record& record, const char* tag, const char* event) {
    const std::string path = m_folder.pathOf(record.place);
    if (m_log.m_verboseLogging) m_log.LogData(record.skipped ? "skipped" : tag, path.c_str());
    if (m_io.m_monitor) m_io.m_monitor->progressInfo(record.skipped ? "extractExe.Skipped" : event, path.c_str());
    return true;
  }

  TargetFolder m_folder;
  _qxIoParams m_io;
  LogBase& m_log;
  FileDataSource m_source;
  bool m_encrypted = false;
  _qxCryptAes2 m_cipher;
  _qxSymSettings m_key;
};

}  // namespace

bool extractExe(const XString& exePath, std::string_view directory, std::string_view password, ProgressMonitor* monitor,
                LogBase& log) {
  LogContextExitor context(log, "extractExe");
  if (monitor) monitor->progressInfo("unzipBegin", "unzipBegin");
  SimpleArchive archive(directory, monitor, log);
  if (!archive.open(exePath, password)) return false;
  const bool ok = archive.extractAll();
  if (monitor) monitor->progressInfo("unzipEnd", "unzipEnd");
  return ok;
}

}  // namespace tolvane
