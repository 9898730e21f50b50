// Zip archives: opened, every entry decoded, and carried over into a new archive, which must open again.
#include <cstdlib>

#include "archive/target_folder.h"
#include "archive/zip/zip_reader.h"
#include "archive/zip/zip_writer.h"
#include "core/log_base.h"
#include "fuzz.h"

using namespace tolvane;

namespace {

class ShortOutput : public _qxOutput {
  bool _writeBytes(const void*, uint32_t, _qxIoParams&, LogBase&) override { return m_bytesWritten < 1 << 20; }
};

}  // namespace

FUZZ(zip, const uint8_t* data, size_t size) {
  LogNull log;
  ZipSystem system;
  DataBuffer bytes, written;
  bytes.append(data, size);
  system.changeSettings([](ZipSettings& settings) { settings.decryptPassword = std::make_shared<SecretBytes>("p"); });
  if (!system.openFromMemory(bytes, log)) return;
  for (const ZipEntryPtr& entry : system.entries()) {
    std::string place;
    if (TargetFolder::placeOf(entry->getFileName(), place) && climbs(place)) abort();
    entry->getLastModTime().toUnixTime();
    ShortOutput out;
    ZipEntryReader(*entry, *system.settings(), nullptr, log).inflateToOutput(out);
    if (entry->getCrc32() & 1) system.renameEntry(entry->id, entry->getComment() + "é");
  }
  if (!writeZipToMemory(system, written, 0, {}, log)) return;
  // A comment can hold what looks like the end of another archive.
  if (system.settings()->comment.empty() && !system.openFromMemory(written, log)) abort();
}
