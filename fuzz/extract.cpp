// Archives of all kinds, unpacked into a folder that goes again. Nothing may appear beside it, and no link in it.
#include <cstdlib>

#include "../test/io/temp_dir.h"
#include "archive/tar/tar_read.h"
#include "archive/zip/sfx_reader.h"
#include "archive/zip/zip_extract.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/file_sys.h"
#include "tar_checksums.h"

using namespace tolvane;

namespace {

LogNull noLog;

// The callback unpacks into a folder that is the only thing allowed in its temporary directory. As
// this is a template, each caller's lambda has a static directory of its own, which is kept from
// one input to the next.
void extractWith(auto extract) {
  static const TempDir dir;
  const std::string folder = dir / "out";
  extract(folder);
  // An entry named "../x" would land here, next to the folder, and be found.
  for (const auto& entry : std::filesystem::directory_iterator(dir.path))
    if (entry.path() != folder) abort();
  // With an error code, a folder that was never created gives an iterator equal to the end instead
  // of an exception, so an archive that unpacks nothing passes.
  std::error_code none;
  for (std::filesystem::recursive_directory_iterator at(folder, none), end; at != end; at.increment(none))
    if (at->is_symlink(none)) abort();
  // The next input must not meet files of this one.
  FileSys::deleteTree(folder.c_str(), noLog);
}

}  // namespace

FUZZ(self_extractor, const uint8_t* data, size_t size) {
  // The program needs a directory apart from the one in extractWith, where it would count as a
  // stray file. Each input overwrites it.
  static const TempDir dir;
  const std::string program = dir / "program";
  FileSys::writeFileUtf8(program.c_str(), data, size);
  extractWith([&](const std::string& folder) { extractExe(XString(program.c_str()), folder, "p", nullptr, noLog); });
}

FUZZ(tar_extract, const uint8_t* data, size_t size) {
  const std::string archive = withTarChecksums(data, size);
  extractWith([&](const std::string& folder) {
    // The options come from the size, so that all bytes belong to the archive: 10 sets both, 15
    // only discardPaths, 7 neither. The checks in extractWith hold for every combination.
    const UntarOptions options{.directory = folder, .noAbsolutePaths = size % 2 == 0, .discardPaths = size % 5 == 0};
    TarExtractor extractor(TarParser::Mode::Whole, options, nullptr, noLog);
    // finish() runs only if feed() succeeded, but close() runs either way and is told the outcome.
    extractor.close(extractor.feed(archive) && extractor.finish());
  });
}

FUZZ(zip_extract, const uint8_t* data, size_t size) {
  ZipSystem system;
  DataBuffer bytes;
  if (!bytes.append(data, size) || !system.openFromMemory(bytes, noLog)) return;
  std::vector<ZipEntryPtr> entries = system.entries();
  // What is slow to decode has entries of its own.
  std::erase_if(entries, [](const ZipEntryPtr& entry) {
    // An entry that states exactly 65536 bytes stays; one byte more and it is dropped.
    return entry->getUncompressedSize64() > 1 << 16 || entry->getCompressionMethod() == zip::kPpmd;
  });
  extractWith([&](const std::string& folder) {
    const ZipSelection selection{.onlyNewer = size % 3 == 0, .withoutPaths = size % 5 == 0};
    ZipExtractor(folder, selection, *system.settings(), nullptr, noLog).extractAll(entries);
  });
}
