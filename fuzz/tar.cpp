// Tar archives: listed, searched, and walked in pieces as a stream is.
#include "archive/tar/tar_listing.h"
#include "archive/tar/tar_read.h"
#include "core/log/log_base.h"
#include "fuzz.h"
#include "io/data_source.h"
#include "tar_checksums.h"

using namespace tolvane;

// Renews the header checksums of the input, then hands the same archive to the listing, the search
// for a first match and the stream extractor. The size of the input chooses the log level and the
// charset, so one input takes the same way each time.
FUZZ(tar, const uint8_t* data, size_t size) {
  DataBuffer archive, content;
  archive.append(withTarChecksums(data, size));
  LogNull log;
  log.m_verboseLogging = size % 2;
  std::string xml;
  const UntarOptions options{.charset = size % 3 ? "utf-8" : "shift_jis", .suppressOutput = true, .listing = &xml};

  MemoryDataSource source;
  source.initializeMemSource(archive.getData(), size);
  listTar(source, int64_t(size), options.charset, xml, nullptr, log);
  untarFirstMatching(archive, "*b", options, content, log);

  constexpr size_t kPieceSize = 300;
  TarExtractor stream(TarParser::Mode::Stream, options, nullptr, log);
  // substr cuts the last piece short, so 700 bytes arrive as 300, 300 and 100.
  for (size_t at = 0; at < size; at += kPieceSize) stream.feed(archive.view().substr(at, kPieceSize));
  stream.close(stream.finish());
}
