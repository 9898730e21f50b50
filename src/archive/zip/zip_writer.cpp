// The course of a write: the entries one by one, the directory, the end. New entries are in zip_writer_new.cpp.
#include "archive/zip/zip_writer.h"

#include "compress/abort_check.h"
#include "core/refuse.h"

namespace tolvane {

using namespace zip;

// ---- ZipOutput ----

constexpr size_t kLargePiece = 1 << 18;

bool ZipOutput::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (log.m_abortCurrent) return refuse("aborted by application", log);
  if (m_pending.size() + n > kLargePiece && !flush(log)) return false;
  if (n < kLargePiece) {
    m_pending.append(static_cast<const char*>(bytes), n);
    return true;
  }
  m_start += n;
  return m_sink.writeBytes(bytes, n, io, log);
}

bool ZipOutput::write(std::string_view bytes, LogBase& log) {
  return writeBytesPM(bytes.data(), bytes.size(), nullptr, log);
}

bool ZipOutput::flush(LogBase& log) {
  const bool ok = m_sink.writeBytesPM(m_pending.data(), m_pending.size(), nullptr, log);
  m_start += m_pending.size();
  m_pending.clear();
  return ok || refuse("Output failed.", log);
}

bool ZipOutput::goBackTo(uint64_t offset, LogBase& log) {
  if (!flush(log)) return false;
  m_start = offset;
  return m_sink.setFilePointer(offset - m_origin, log);
}

bool ZipOutput::overwrite(uint64_t at, std::string_view bytes, LogBase& log) {
  if (at >= m_start) {
    m_pending.replace(at - m_start, bytes.size(), bytes);
    return true;
  }
  const uint64_t end = offset();
  return goBackTo(at, log) && write(bytes, log) && goBackTo(end, log);
}

// ---- the whole archive ----

static int64_t totalSize(const std::vector<ZipEntryPtr>& entries) {
  uint64_t total = 0;
  for (const ZipEntryPtr& entry : entries) total += entry->getUncompressedSize64();
  return int64_t(total);
}

ZipWriter::ZipWriter(ZipSystem& system, _qxOutput& sink, uint64_t offset, const ZipListener& listener, LogBase& log)
    : m_system(system),
      m_settings(system.settings()),
      m_entries(system.entries()),
      m_password(m_settings->encryptPassword),
      m_events(listener.events),
      m_progress(listener.events, listener.heartbeatMs, listener.percentDoneScale, totalSize(m_entries)),
      m_io(m_progress.getPm()),
      m_log(log),
      m_out(sink, offset) {}

bool ZipWriter::aborted() { return shallAbort(m_io.m_monitor, m_log); }

bool ZipWriter::write(const ZipArchive* before) {
  LogContextExitor context(m_log, "writeZipToOutput");
  if (!checkSettings()) return false;
  if (!before && m_settings->comment.size() > kMax16)
    return refuse("The comment of the archive is longer than 65535 bytes.", m_log);
  m_log.LogDataInt64("totalSize64", totalSize(m_entries));
  if (!writeEntries() || !writeEnd(before)) return false;
  if (m_numCarriedInClear && m_settings->encryption != kZipPlain) {
    m_log.LogInfo("Entries of an opened archive are copied as they are: some are not encrypted.");
    m_log.LogDataUint32("numNotEncrypted", m_numCarriedInClear);
  }
  m_progress.consumeRemaining(m_log);
  if (!before && !m_password->isEmpty())
    m_system.changeSettings(
        [this](ZipSettings& settings) { settings.decryptPassword = settings.encryptPassword = m_password; });
  return true;
}

bool ZipWriter::checkSettings() {
  const int32_t encryption = m_settings->encryption;
  m_log.LogDataLong("oemCodePage", m_settings->nameCodePage);
  m_log.LogDataLong("encryption", encryption == kZipTraditional ? kZipPlain : encryption);
  m_log.LogDataLong("passwordProtected", encryption == kZipTraditional);
  if (encryption == kZipPlain) return true;
  if (encryption != kZipAes && encryption != kZipTraditional)
    return refuse("This encryption cannot be written. Set Encryption to 4 (AES), or set PasswordProtect.", m_log);
  if (!m_password->isEmpty()) return true;
  m_password = m_settings->decryptPassword;
  if (m_password->isEmpty()) return refuse("Cannot create encrypted zip without a password.", m_log);
  m_log.LogInfo("No encrypt password, using decrypt password for encryption.");
  return true;
}

bool ZipWriter::writeEntries() {
  for (const ZipEntryPtr& entry : m_entries) {
    if (m_settings->discardPaths && entry->isDirectory()) continue;
    if (!announceAndWrite(*entry)) return false;
    if (aborted()) return refuse("aborted by application", m_log);
  }
  return true;
}

bool ZipWriter::announceAndWrite(const ZipEntryBase& entry) {
  const bool announce = m_events && !entry.isDirectory();
  const std::string name = announce ? entry.getFileName() : "";
  bool skip = false, abort = false;
  if (announce) m_events->ToBeZipped(name.c_str(), entry.getUncompressedSize64(), skip);
  if (skip) return true;

  const Outcome outcome = entry.asMapped() ? carryOver(*entry.asMapped()) : writeNew(*entry.asNew());
  if (outcome == Outcome::LeftOut) return true;
  if (outcome != Outcome::Written) {
    m_log.LogData("failedEntry", entry.getFileName().c_str());
    return false;
  }
  if (!announce) return true;
  m_events->FileZipped(name.c_str(), entry.getUncompressedSize64(), entry.getCompressedSize64(), abort);
  if (abort) return refuse("aborted by application", m_log);
  m_io.m_monitor->progressInfo("fileZipped", name.c_str());
  return true;
}

bool ZipWriter::addToDirectory(const Header& header) {
  ++m_count;
  return appendCentral(header, m_directory) ||
         refuse("The name, the extra fields or the comment of the entry are longer than 65535 bytes.", m_log);
}

bool ZipWriter::writeEnd(const ZipArchive* before) {
  EndRecords end;
  if (before) {
    end = before->end();
    m_directory += before->directory();
  } else {
    end.comment = m_settings->comment;
    end.version = m_highestVersion;
  }
  end.count += m_count;
  end.directoryOffset = m_out.offset();
  end.directorySize = m_directory.size();
  m_log.LogDataInt64("szCentralDir", end.directorySize);
  m_log.LogDataInt64("numCentralDirRecords", end.count);

  const bool many = end.count > kMax16;
  if (!end.zip64 && (many || std::max(end.directoryOffset, end.directorySize) >= kMax32)) {
    end.zip64 = true;
    if (before)
      m_log.LogInfo(many ? "This zip is now becoming ZIP64 because of the number of entries."
                         : "This zip is now becoming ZIP64...");
    else
      m_log.LogInfo(many ? "Need ZIP64 extension because dirCount > 65535"
                         : "Need ZIP64 extension because offset to central directory too large for 32-bit.");
  }
  appendEndRecords(end, m_directory);
  return m_out.write(m_directory, m_log) && m_out.flush(m_log);
}

// ---- entries of an opened archive ----

namespace {

// One of the two headers of an entry, with what the application has changed. The ZIP64 field is made anew.
class RevisedHeader : public Header {
 public:
  RevisedHeader(const Header& stored, const ZipEntryMapped& entry, bool keepsDescriptor)
      : Header(stored), m_extra(stored.extra) {
    removeField(m_extra, kZip64Field);
    if (!keepsDescriptor) flags &= ~kHasDescriptor;
    if (entry.path) {
      m_name = withSlashes(*entry.path);
      if (entry.isDirectory() && !m_name.ends_with('/')) m_name += '/';
      removeField(m_extra, kUnicodePathField);
      std::string field;  // in front: what is stored may end in padding
      flags |= markName(m_name, field);
      m_extra.insert(0, field);
      name = m_name;
    }
    if (entry.time && !keepsDescriptor) {
      modified = *entry.time;
      removeField(m_extra, kTimeField);
      removeField(m_extra, kNtfsTimesField);
    }
    extra = m_extra;
  }
  RevisedHeader(const RevisedHeader&) = delete;

 private:
  std::string m_name, m_extra;
};

}  // namespace

ZipWriter::Outcome ZipWriter::carryOver(const ZipEntryMapped& entry) {
  if (entry.path && entry.path->empty()) {
    m_log.LogError("Zip entry has null filename.");
    return Outcome::Failed;
  }
  ZipStoredData data;
  if (!entry.open(data, m_log)) {
    m_log.LogError("Failed to ensure the local file header is loaded.");
    return Outcome::Failed;
  }
  // With a descriptor, the check of a traditional password hangs on that flag and on the time.
  const bool keepsDescriptor = data.central().hasZipCrypto() && (data.local().flags & kHasDescriptor);
  if (keepsDescriptor && entry.time) {
    m_log.LogInfo("The time of this encrypted entry cannot be changed.");
    m_log.LogData("entryName", entry.getFileName().c_str());
  }
  RevisedHeader local(data.local(), entry, keepsDescriptor), central(data.central(), entry, keepsDescriptor);
  local.crc = central.crc;
  local.size = central.size;
  local.compressedSize = central.compressedSize;
  const std::string comment = entry.comment || entry.path ? entry.getComment() : std::string(central.comment);
  central.comment = comment;
  if (entry.textFlag) central.internalAttributes = (central.internalAttributes & ~1) | *entry.textFlag;
  central.localOffset = m_out.offset();
  if (!(central.flags & kEncrypted) && !central.isDirectory()) ++m_numCarriedInClear;

  const bool zip64 = std::max(local.size, local.compressedSize) >= kMax32 || findField(data.local().extra, kZip64Field);
  std::string head, descriptor;
  if (keepsDescriptor) appendDescriptor(local, zip64, descriptor);
  if (!addToDirectory(central) || !appendLocal(local, zip64, head)) return Outcome::Failed;
  data.m_progressByBytes = true;
  if (!m_out.write(head, m_log) || !data.copyRest(m_out, m_io, m_log) || !m_out.write(descriptor, m_log)) {
    m_log.LogError("Failed to write compressed data to output.");
    return Outcome::Failed;
  }
  if (m_io.m_monitor && local.size > local.compressedSize)
    m_io.m_monitor->consumeProgress(local.size - local.compressedSize, m_log);
  return Outcome::Written;
}

}  // namespace tolvane
