// The course of a write: the entries one by one, the directory, the end. How an entry itself is written stands in
// zip_writer_new.cpp and zip_writer_mapped.cpp.
#include "archive/zip/zip_writer.h"

#include <algorithm>

#include "compress/abort_check.h"
#include "core/log/refuse.h"

namespace tolvane {

using namespace zip;

// ---- ZipOutput ----

constexpr size_t kLargePiece = 1 << 18;

// Writes below kLargePiece gather in m_pending, and larger ones go straight to the sink. What is
// pending is flushed first when the new bytes would carry it past 262144 bytes: with 200000 bytes
// pending, another 100000 cause a flush and then wait alone.
bool ZipOutput::_writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) {
  if (log.m_abortCurrent) return refuse("aborted by application", log);
  if (m_pending.size() + n > kLargePiece && !flush(log)) return false;
  if (n < kLargePiece) {
    m_pending.append(static_cast<const char*>(bytes), n);
    return true;
  }
  // Nothing is pending here: with n at kLargePiece or above, a single pending byte would have
  // caused the flush. The bytes therefore reach the sink in order, and m_start moves by n alone.
  m_start += n;
  return m_sink.writeBytes(bytes, n, io, log);
}

bool ZipOutput::write(std::string_view bytes, LogBase& log) {
  return writeBytesPM(bytes.data(), bytes.size(), nullptr, log);
}

// After a failure the pending bytes are dropped and m_start has moved on all the same, so a flush
// cannot be repeated and the caller has to end the write.
bool ZipOutput::flush(LogBase& log) {
  const bool ok = m_sink.writeBytesPM(m_pending.data(), m_pending.size(), nullptr, log);
  m_start += m_pending.size();
  m_pending.clear();
  return ok || refuse("Output failed.", log);
}

// The flush comes first because the pending bytes belong to the old position. The sink counts from
// its own first byte: with m_origin 1000, archive offset 1500 is position 500 in the sink.
bool ZipOutput::goBackTo(uint64_t offset, LogBase& log) {
  if (!flush(log)) return false;
  m_start = offset;
  return m_sink.setFilePointer(offset - m_origin, log);
}

// The new bytes must be as long as those they replace and must already have been written. If they
// are still pending, they are patched in memory: with m_start 1000, offset 1200 is index 200 of
// m_pending.
bool ZipOutput::overwrite(uint64_t at, std::string_view bytes, LogBase& log) {
  if (at >= m_start) {
    m_pending.replace(at - m_start, bytes.size(), bytes);
    return true;
  }
  // Taken before the seek, since offset() follows m_start. The second goBackTo flushes the patch
  // at its own place before it returns to the end.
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
  // With `before`, writeEnd keeps the comment of the older archive, so the one in the settings is
  // not used and needs no check.
  if (!before && m_settings->comment.size() > kMax16)
    return refuse("The comment of the archive is longer than 65535 bytes.", m_log);
  m_log.LogDataInt64("totalSize64", totalSize(m_entries));
  if ((!before && !copyFront()) || !writeEntries()) return false;
  if (!before && m_foundItself && m_count == 0)
    return refuse("Nothing but the file that the archive would replace was to be added.", m_log);
  // Folders do not set m_wroteFile: a folder and one unreadable file are refused here, while one
  // file that was written lets the rest pass.
  if (m_missedFile && !m_wroteFile)
    return refuse("None of the files that were to be added can be read. Nothing is written.", m_log);
  if (!writeEnd(before)) return false;
  // The total counted every entry, also those that were skipped or left out, so some of the
  // progress may still be open.
  m_progress.consumeRemaining(m_log);
  return true;
}

// A program that runs with the archive behind it still does when entries were changed.
bool ZipWriter::copyFront() {
  const auto archive = m_system.openedArchive();
  uint64_t size = 0;
  if (!archive) return true;
  if (!archive->findFront(size, m_log)) return false;
  if (size) m_log.LogDataInt64("keptInFrontOfTheArchive", int64_t(size));
  std::string piece;
  // A front of 600000 bytes goes over in pieces of 262144, 262144 and 75712. It precedes the
  // entries, whose offsets are taken from m_out and so include it.
  for (uint64_t at = 0; at < size; at += piece.size()) {
    piece.resize(std::min<uint64_t>(size - at, kLargePiece));
    if (!archive->data().readAt(int64_t(at), piece.data(), uint32_t(piece.size()), m_log) || !m_out.write(piece, m_log))
      return false;
  }
  return true;
}

// Runs before any output and settles m_password, which passwordFor hands out later.
bool ZipWriter::checkSettings() {
  const int32_t encryption = m_settings->encryption;
  m_log.LogDataLong("oemCodePage", m_settings->nameCodePage);
  m_log.LogDataLong("encryption", encryption == kZipTraditional ? kZipPlain : encryption);
  m_log.LogDataLong("passwordProtected", encryption == kZipTraditional);
  const auto getsEncrypted = [this](const ZipEntryPtr& entry) { return protectionFor(*entry).encryption != kZipPlain; };
  if (encryption != kZipPlain && encryption != kZipAes && encryption != kZipTraditional)
    return refuse("This encryption cannot be written. Set Encryption to 4 (AES), or set PasswordProtect.", m_log);
  // Asks for each entry, not just the setting: entries that are encrypted already may need no new
  // password, and a new entry can bring its own protection.
  if (std::ranges::none_of(m_entries, getsEncrypted)) {
    if (encryption == kZipPlain && !m_password->isEmpty())
      m_log.LogInfo("There is a password, but no encryption is set: nothing gets encrypted.");
    return true;
  }
  if (!m_password->isEmpty()) return true;
  m_password = m_settings->decryptPassword;
  if (m_password->isEmpty()) return refuse("Cannot create encrypted zip without a password.", m_log);
  m_log.LogInfo("No encrypt password, using decrypt password for encryption.");
  return true;
}

ZipSettings::Password ZipWriter::passwordFor(Protection protection) const {
  return protection.encryption == kZipTraditional ? m_settings->traditionalForms(m_password).front() : m_password;
}

// What this write does to the entry. The application's choice holds for all that is not encrypted yet. Without one, an
// entry stays as secret as it was, and a new one follows the first file of the archive.
Protection ZipWriter::protectionFor(const ZipEntryBase& entry) const {
  if (entry.isDirectory()) return {};
  // Key length never drops below that of the archive or the entry: with 128 set and 256 in the
  // archive, 256 is used.
  const int32_t formerKeyBits = std::max(m_settings->keyBitsOfArchive, entry.getProtection().keyBits);
  const Protection ofArchive{m_settings->encryption, std::max(m_settings->keyBits, formerKeyBits)};
  if (const ZipEntryMapped* mapped = entry.asMapped()) {
    // For a stored entry the default Protection means that its data is copied as it stands,
    // encrypted or not. A plain one is sealed during the copy if encryption was chosen, and a
    // ZipCrypto one gives way to AES.
    const Header header = mapped->header();
    const bool isStronger = header.hasZipCrypto() && ofArchive.encryption == kZipAes;
    return m_settings->encryptionIsChosen && (isStronger || !header.isEncrypted()) ? ofArchive : Protection();
  }
  return m_settings->encryptionIsChosen || ofArchive.encryption != kZipPlain ? ofArchive : entry.getProtection();
}

bool ZipWriter::writeEntries() {
  for (const ZipEntryPtr& entry : m_entries) {
    if (m_settings->discardPaths && entry->kind() == ZipEntryBase::kDirectory) continue;  // a new one
    if (!announceAndWrite(*entry)) return false;
    if (aborted()) return refuse("aborted by application", m_log);
  }
  return true;
}

// Folders raise no events. An entry that the listener skips is missing from the new archive, even
// if the opened one held it, and does not count as a missed file.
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
  m_wroteFile |= !entry.isDirectory();
  if (!announce) return true;
  m_events->FileZipped(name.c_str(), entry.getUncompressedSize64(), entry.getCompressedSize64(), abort);
  if (abort) return refuse("aborted by application", m_log);
  m_io.m_monitor->progressInfo("fileZipped", name.c_str());
  return true;
}

// m_count and m_directory grow together. A failure leaves them out of step, which does no harm
// because it ends the whole write.
bool ZipWriter::addToDirectory(const Header& header) {
  ++m_count;
  return appendCentral(header, m_directory) ||
         refuse("The name, the extra fields or the comment of the entry are longer than 65535 bytes.", m_log);
}

bool ZipWriter::writeEnd(const ZipArchive* before) {
  EndRecords end;
  if (before) {
    end = before->end();
    // The new entries may overwrite the old directory, so its records are written again from
    // memory, behind the new ones.
    m_directory += before->directory();
  } else {
    end.comment = m_settings->comment;
    end.version = m_highestVersion;
  }
  end.count += m_count;
  end.directoryOffset = m_out.offset();
  // Measured before appendEndRecords adds the end to the same string, which would otherwise count
  // as directory.
  end.directorySize = m_directory.size();
  m_log.LogDataInt64("szCentralDir", end.directorySize);
  m_log.LogDataInt64("numCentralDirRecords", end.count);

  // 65535 entries still fit the plain end record, and 65536 need ZIP64. An older archive that is
  // ZIP64 already stays so.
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

}  // namespace tolvane
