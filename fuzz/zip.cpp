// Zip archives: opened, listed, every entry decoded, and carried over into a new archive, which must open again and
// have the same entries.
#include "archive/target_folder.h"
#include "archive/zip/cls_zip.h"
#include "archive/zip/zip_reader.h"
#include "archive/zip/zip_writer.h"
#include "core/log/log_base.h"
#include "core/object/ref.h"
#include "fuzz.h"
#include "pieces.h"

using namespace tolvane;

namespace {

// Opens the input as an archive, decodes and partly changes its entries, writes it to memory and
// opens the result. The password and code page are set after opening and before the entries are
// read, because the readers take the settings from the system. The round trip aborts if the new
// archive does not open or has another number of entries.
LogNull noLog;

void list(const DataBuffer& archive) {
  const auto zip = Ref<ClsZip>::adopt(ClsZip::createNew());
  XString xml;
  if (zip->OpenFromMemory(archive)) zip->GetDirectoryAsXML(xml);
}

// The sanitizer needs half a second for the largest model.
bool mayAskForLargeModel(const ZipEntryMapped& entry) {
  // PPMd parameters hold the megabytes less one in bits 4 to 11. 4 megabytes give 0x030, which the
  // mask misses, and 5 give 0x040, which it meets.
  constexpr uint16_t kMoreThan4Megabytes = 0x0FC0;
  ZipStoredData data;
  uint8_t parameters[2];
  if (entry.getCompressionMethod() != zip::kPpmd) return false;
  // An encrypted entry counts as large, since its parameters cannot be read in the clear. One that
  // cannot be opened or is too short counts as small.
  return entry.header().isEncrypted() || (entry.open(data, noLog) && data.readExactly(parameters, 2, noLog) &&
                                          (readUint16(true, parameters) & kMoreThan4Megabytes));
}

void readAndChange(ZipSystem& system, const ZipEntryBase& entry) {
  std::string place;
  // placeOf may refuse a name, but a place it grants must not have ".." as a part.
  if (TargetFolder::placeOf(entry.getFileName(), place) && climbs(place)) abort();
  if (!system.findEntryByName(entry.getFileName())) abort();
  const zip::DosTime time = zip::DosTime::fromUnixTime(entry.getLastModTime().toUnixTime());
  if (mayAskForLargeModel(*entry.asMapped())) return;
  ShortOutput out;
  ZipEntryReader(entry, *system.settings(), nullptr, noLog).inflateToOutput(out);
  if (DataBuffer bytes; !out.m_failed && entry.getCompressionMethod() == zip::kDeflated)
    ZipEntryReader(entry, *system.settings(), nullptr, noLog).inflateToBuffer(bytes);
  // The checksum decides the changes: with both low bits set the entry gets a new name and a new
  // time, with neither it stays as it was.
  if (entry.getCrc32() & 1) system.renameEntry(entry.id, entry.getComment() + "é");
  if (entry.getCrc32() & 2) system.changeEntry(entry.id, [&](ZipEntryBase& changed) { changed.time = time; });
}

}  // namespace

// The size chooses the settings.
FUZZ(zip, const uint8_t* data, size_t size) {
  ZipSystem system;
  DataBuffer bytes, written;
  bytes.append(data, size);
  if (size % 4 == 0) list(bytes);
  if (!system.openFromMemory(bytes, noLog)) return;
  system.changeSettings([&](ZipSettings& settings) {
    constexpr int32_t kShiftJis = 932;
    settings.decryptPassword = std::make_shared<SecretBytes>("p");
    // A size of 15 sets both the code page and the encryption, a size of 8 neither.
    if (size % 3 == 0) settings.nameCodePage = kShiftJis;
    if (size % 5 == 0) settings.encryption = kZipTraditional, settings.encryptionIsChosen = true;
  });
  for (const ZipEntryPtr& entry : system.entries()) readAndChange(system, *entry);
  // A comment can hold what looks like the end of another archive.
  if (!writeZipToMemory(system, written, 0, {}, noLog) || !system.settings()->comment.empty()) return;
  // Counted now, because the system itself opens the written archive next.
  const size_t count = system.getEntryCount();
  if (!system.openFromMemory(written, noLog) || system.getEntryCount() != count) abort();
}
