// Carrying over an entry of an opened archive: its compressed bytes are copied, and its headers are written anew.
#include "archive/zip/zip_reader.h"
#include "archive/zip/zip_sealing.h"
#include "archive/zip/zip_writer.h"
#include "core/log/refuse.h"

namespace tolvane {

using namespace zip;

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
      for (const FieldId id : {kTimeField, kOldTimeField, kNtfsTimesField}) removeField(m_extra, id);
      std::string field;
      if (entry.utcTime) appendUtcTime(*entry.utcTime, field);
      m_extra.insert(0, field);
    }
    extra = m_extra;
  }
  RevisedHeader(const RevisedHeader&) = delete;

  void seal(Protection protection) {
    std::string field;
    ZipSealingOutput::mark(protection, *this, field);
    extra = m_extra.insert(0, field);
    compressedSize += ZipSealingOutput::overhead(protection);
  }

 private:
  std::string m_name, m_extra;
};

}  // namespace

// Nothing for an entry that is damaged or that no password opens.
std::optional<uint64_t> ZipWriter::sizeOfData(const ZipEntryMapped& entry, LogBase& log) {
  _qxOutput nowhere;
  if (!ZipEntryReader(entry, *m_settings, nullptr, log).inflateToOutput(nowhere)) return {};
  return nowhere.m_bytesWritten;
}

// One password opens all of the new archive, when the application has given one for it, and what it wants encrypted by
// AES keeps no weaker encryption. Tells which password opens the entry as it is.
ZipWriter::Sealed ZipWriter::howSealed(const ZipEntryMapped& entry, ZipSettings::Password& opening) {
  const ZipSettings::Password& wanted = m_settings->encryptPassword;
  if (!entry.getProtection().encryption) return Sealed::Right;
  const bool isTooWeak = protectionFor(entry).encryption != kZipPlain;
  if (!isTooWeak && (wanted->isEmpty() || m_openArchive == &entry.archive())) return Sealed::Right;
  const auto passwords = m_settings->passwordsForReading();
  const auto opensWith = [&](const ZipSettings::Password& password) {
    LogNull quiet;
    const ZipSettings settings = m_settings->readingOnlyWith(password);
    ZipEntryReader reader(entry, settings, nullptr, quiet);
    // One wrong password in 256 passes the traditional check.
    const bool isKnown = passwords.size() == 1 && !m_settings->decryptPassword->isEmpty();
    if (isKnown || entry.getProtection().encryption == kZipAes) return reader.open();
    _qxOutput nowhere;
    return reader.inflateToOutput(nowhere);
  };
  for (const ZipSettings::Password& password : passwords) {
    if (!opensWith(password)) continue;
    opening = password;
    if (passwords.size() == 1) m_openArchive = &entry.archive();
    return !isTooWeak && password->view() == wanted->view() ? Sealed::Right : Sealed::ToBeReplaced;
  }
  return Sealed::WithAnother;
}

ZipWriter::Outcome ZipWriter::sealAnew(const ZipEntryMapped& entry, const ZipSettings::Password& opening) {
  const ZipSettings reading = m_settings->readingOnlyWith(opening);
  auto plain = std::make_shared<ZipEntryData>(entry.getFileName());
  DataBuffer bytes;
  if (!ZipEntryReader(entry, reading, nullptr, m_log).inflateToBuffer(bytes) || !plain->take(bytes))
    return Outcome::Failed;
  plain->comment = entry.getComment();
  plain->time = DosTime::fromUnixTime(entry.getUnixTime());
  plain->utcTime = entry.getUtcTime();
  plain->textFlag = entry.isText();
  plain->formerProtection = entry.getProtection();
  plain->attributes = entry.getFileAttributes();
  if (plain->getUncompressedSize64()) plain->method = m_settings->methodOfNewEntries();
  return writeNew(*plain);
}

ZipWriter::Outcome ZipWriter::carryOver(const ZipEntryMapped& entry) {
  if (entry.path && entry.path->empty()) {
    m_log.LogError("Zip entry has null filename.");
    return Outcome::Failed;
  }
  ZipSettings::Password opening;
  const Sealed sealed = howSealed(entry, opening);
  if (sealed == Sealed::ToBeReplaced) return sealAnew(entry, opening);
  if (sealed == Sealed::WithAnother) {
    m_log.LogError("The entry has another password than EncryptPassword. Set DecryptPassword to the old one.");
    return Outcome::Failed;
  }
  ZipStoredData data;
  if (!entry.open(data, m_log)) {
    m_log.LogError("Failed to ensure the local file header is loaded.");
    return Outcome::Failed;
  }
  const Protection protection = protectionFor(entry);
  // What others have written over the archive is not this entry, unless its CRC says so. AES takes the CRC away, and its
  // own code would vouch for data that was damaged before.
  const bool hasChanged = entry.archive().data().hasFileChanged();
  std::optional<uint64_t> size;
  if (hasChanged || protection.encryption == kZipAes) {
    size = sizeOfData(entry, m_log);
    if (!size) {
      if (hasChanged) m_log.LogError("Another program has changed the archive since it was opened.");
      return Outcome::Failed;
    }
  } else if (data.statedSize() != data.central().size) {  // only the data tells which header is right
    LogNull quiet;
    size = sizeOfData(entry, quiet);
  }
  // With a descriptor, the check of a traditional password hangs on that flag and on the time.
  const bool keepsDescriptor = data.central().hasZipCrypto() && (data.local().flags & kHasDescriptor);
  if (keepsDescriptor && entry.time) {
    m_log.LogInfo("The time of this encrypted entry cannot be changed.");
    m_log.LogData("entryName", entry.getFileName().c_str());
  }
  RevisedHeader local(data.local(), entry, keepsDescriptor), central(data.central(), entry, keepsDescriptor);
  local.crc = central.crc;
  local.size = size.value_or(data.statedSize());
  central.size = size.value_or(central.size);
  local.compressedSize = central.compressedSize;
  const std::string comment = entry.comment || entry.path ? entry.getComment() : std::string(central.comment);
  central.comment = comment;
  if (entry.textFlag) central.internalAttributes = (central.internalAttributes & ~1) | *entry.textFlag;
  central.localOffset = m_out.offset();
  local.seal(protection);
  central.seal(protection);

  const bool zip64 = std::max(local.size, local.compressedSize) >= kMax32 || findField(data.local().extra, kZip64Field);
  std::string head, descriptor;
  if (keepsDescriptor) appendDescriptor(local, zip64, descriptor);
  if (!addToDirectory(central) || !appendLocal(local, zip64, head)) return Outcome::Failed;
  data.m_progressByBytes = true;
  ZipSealingOutput out(m_out, protection, m_io, m_log);
  if (!m_out.write(head, m_log) || !out.begin(passwordFor(protection)->view(), central.crc) ||
      !data.copyRest(out, m_io, m_log) || !out.end() || !m_out.write(descriptor, m_log)) {
    m_log.LogError("Failed to write compressed data to output.");
    return Outcome::Failed;
  }
  if (m_io.m_monitor && local.size > local.compressedSize)
    m_io.m_monitor->consumeProgress(local.size - local.compressedSize, m_log);
  return Outcome::Written;
}

}  // namespace tolvane
