// Writing an entry that is in no archive yet: its data streams through the compressor and the cipher, and its local
// header is completed afterwards.
#include <algorithm>

#include "archive/zip/zip_sealing.h"
#include "archive/zip/zip_writer.h"
#include "compress/bzip2.h"
#include "compress/deflate.h"
#include "compress/lzma.h"
#include "compress/ppmd.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "text/encoding_convert.h"

namespace tolvane {

using namespace zip;

namespace {

// Returns "." for a name without a dot, so that the set of extensions not to be compressed can
// name such files too.
std::string extensionOf(std::string_view name) {
  const size_t dot = name.rfind('.');
  return dot == name.npos ? "." : ZipSettings::normalExtension(name.substr(dot));  // no extension is a dot
}

// Compares exactly, in lower case and without a dot, so it needs an extension in normal form.
bool isTextExtension(std::string_view extension) {
  return extension == "txt" || extension == "xml" || extension == "html" || extension == "htm";
}

uint16_t versionFor(int32_t method) {
  return method == kBzip2 ? kVersionBzip2 : method == kLzma ? kVersionLzma : kVersionDeflate;
}

}  // namespace

// Writes one new entry in one attempt. It borrows the source from the ZipContent, which must
// outlive it, and notes the local offset when it is constructed, so nothing else may be written to
// m_out before write().
class ZipWriter::NewEntry {
 public:
  NewEntry(ZipWriter& writer, const ZipEntryNew& entry, ZipContent& content)
      : m_writer(writer),
        m_settings(*writer.m_settings),
        m_out(writer.m_out),
        m_io(writer.m_io),
        m_log(writer.m_log),
        m_source(*content.source),
        m_protection(writer.protectionFor(entry)),
        m_data(m_out, m_protection, m_io, m_log),
        m_level(entry.level == kDefaultZipLevel ? m_settings.level : entry.level),
        m_zip64(content.size >= kZip64From),
        m_name(withSlashes(entry.getFileName())),
        m_comment(entry.getComment()) {
    if (entry.isDirectory() && !m_name.empty() && !m_name.ends_with('/')) m_name += '/';
    const std::string extension = extensionOf(m_name);
    // Empty content is stored whatever the method, and so are the extensions that the settings
    // exempt. Deflated64 is not written: such an entry becomes plain Deflate.
    const bool store = content.size == 0 || m_settings.noCompressExtensions.contains(extension);
    m_method = store ? kStored : entry.method == kDeflated64 ? kDeflated : entry.method;
    m_header.internalAttributes = isTextExtension(extension) || entry.textFlag.value_or(m_settings.textFlag);
    describe(entry);
  }

  // The local header goes out first with sizes still open, then the data, and then the same header
  // again over the first with the final values. The directory record comes last, so an attempt
  // that ends as Changed leaves no trace in the directory.
  Outcome write() {
    std::string head;
    if (!makeLocalHeader(head) || !m_out.write(head, m_log)) return Outcome::Failed;
    // Taken before encryption begins, so that compressedSize includes whatever the cipher puts
    // before and after the data.
    const uint64_t dataOffset = m_out.offset();
    if (!beginEncrypting()) return Outcome::Failed;
    // The CRC scan for traditional encryption may already have read the source, and those bytes
    // must not count in the size.
    m_source.m_bytesRead = 0;
    m_source.m_computeCrc = m_source.m_progressByBytes = true;
    if (!compress() || !m_data.end()) return Outcome::Failed;
    // The encryption header was made from the CRC of the first reading. If the second gives
    // another one, the file changed in between and the entry cannot stand.
    if (m_protection.encryption == kZipTraditional && m_source.getFinalCrc() != m_header.crc) return Outcome::Changed;

    m_header.crc = m_protection.encryption == kZipAes ? 0 : m_source.getFinalCrc();
    m_header.size = m_source.m_bytesRead;
    m_header.compressedSize = m_out.offset() - dataOffset;
    // Overwriting works because the header keeps its length: name, extra field and m_zip64 are
    // fixed at construction, and just the values change.
    const bool ok = makeLocalHeader(head) && m_out.overwrite(m_header.localOffset, head, m_log) &&
                    m_writer.addToDirectory(m_header);
    return ok ? Outcome::Written : Outcome::Failed;
  }

  const Header& header() const { return m_header; }

 private:
  // Well below 4 GiB, since data can grow when it is compressed or encrypted.
  static constexpr uint64_t kZip64From = 4'000'000'000;

  void describe(const ZipEntryNew& entry) {
    m_header.versionNeeded = entry.isDirectory() ? uint16_t{kVersionDirectory} : versionFor(m_method);
    if (m_zip64) m_header.versionNeeded = std::max<uint16_t>(m_header.versionNeeded, kVersionZip64);
    const FileAttributes attributes = entry.getFileAttributes();
    // The system goes into the high byte and the version into the low one: system 3 with version
    // 20 gives 0x0314.
    m_header.versionMadeBy = m_header.versionNeeded | attributes.system << 8;
    // Assigns the flags as a whole, so it must come before the line that adds kUtf8.
    m_header.flags = markName(m_name, m_extra);
    // The flag speaks for both name and comment. A 7-bit name reads the same either way and can
    // take it for the comment's sake; for other names the answer of markName stands.
    const bool wantsUtf8 = m_settings.nameCodePage == CodePage::utf8 || !is7bit(m_comment.data(), m_comment.size());
    if (wantsUtf8 && is7bit(m_name.data(), m_name.size())) m_header.flags |= kUtf8;
    m_header.method = uint16_t(m_method);
    ZipSealingOutput::mark(m_protection, m_header, m_extra);
    m_header.modified = entry.getLastModTime();
    if (const auto time = entry.getUtcTime()) appendUtcTime(*time, m_extra);
    m_header.externalAttributes = attributes.bits;
    m_header.localOffset = m_out.offset();
    m_header.name = m_name;
    // Set after the name, protection and time fields are all in m_extra; a field appended later
    // could be missing from the header.
    m_header.extra = m_extra;
    m_header.comment = m_comment;
  }

  bool makeLocalHeader(std::string& out) {
    out.clear();
    if (m_name.empty()) return refuse("Zip entry has null filename.", m_log);
    // Takes effect on the second call, when the sizes are known. A source that was below
    // kZip64From when opened got no room for 64-bit sizes, and adding it now would lengthen the
    // header into the data.
    if (!m_zip64 && std::max(m_header.size, m_header.compressedSize) >= kMax32)
      return refuse("The entry has grown beyond 4 GB while it was written.", m_log);
    return appendLocal(m_header, m_zip64, out) || refuse("The name of the entry is too long.", m_log);
  }

  bool beginEncrypting() {
    if (m_protection.encryption == kZipTraditional) {  // its header holds a part of the CRC: the source is read twice
      int64_t size = 0;
      if (!m_source.computeCrcAndSize(m_header.crc, size, m_io.m_monitor, m_log))
        return refuse("Failed to scan for source's CRC.", m_log);
      m_source.rewind();
    }
    // Called for unencrypted entries too. The CRC is the scanned one for traditional encryption;
    // otherwise it is not known yet.
    return m_data.begin(m_writer.passwordFor(m_protection)->view(), m_header.crc);
  }

  // Each method writes through m_data, so its own leading bytes are encrypted and counted along
  // with the compressed data.
  bool compress() {
    switch (m_method) {
      case kStored:
        return m_source.copyToOutput(m_data, nullptr, m_io, MaxWait::hours(), m_log) ||
               refuse("Failed to copy uncompressed file data to zip.", m_log);
      case kDeflated:
        return TolvaneDeflate::deflateFromSource(false, m_source, m_data, m_level, m_io, m_log) ||
               refuse("Deflate source to output failed.", m_log);
      case kBzip2:
        return TolvaneBzip2().compressSource(m_source, m_data, m_log, m_io.m_monitor) ||
               refuse("Failed to write BZIP2 compressed data.", m_log);
      case kLzma:
        return compressLzma() || refuse("Failed to write LZMA compressed data.", m_log);
      case kPpmd:
        return compressPpmd() || refuse("Failed to PPMD compress to output.", m_log);
      default:
        m_log.LogError("Invalid compression method.");
        m_log.LogDataLong("compressionMethod", m_method);
        return false;
    }
  }

  bool compressLzma() {
    // ZIP puts two version bytes and a 16-bit little-endian size before the LZMA properties; 5, 0
    // is a size of five bytes.
    constexpr uint8_t kVersionAndPropertiesSize[] = {0x17, 0x01, 5, 0};
    return m_data.writeBytes(kVersionAndPropertiesSize, sizeof kVersionAndPropertiesSize, m_io, m_log) &&
           lzmaEncodeSource(m_source, m_data, m_io, m_log);
  }

  bool compressPpmd() {
    constexpr uint32_t kOrder = 8, kMegabytes = 16;
    constexpr int kRestoration = PpmdI1Platform::kRestart;
    // Order 8 and 16 MB give 7 | 15 << 4, which is 0x00F7, with the restoration method in the top
    // four bits. The encoder must get the same three values, or a reader would set up another
    // model.
    return m_data.writeUInt16Le((kOrder - 1) | (kMegabytes - 1) << 4 | kRestoration << 12, m_io, m_log) &&
           PpmdI1Platform::encodeSource(kRestoration, kOrder, kMegabytes, m_source, m_data, m_io.m_monitor, m_log);
  }

  ZipWriter& m_writer;
  const ZipSettings& m_settings;
  ZipOutput& m_out;
  _qxIoParams& m_io;
  LogBase& m_log;
  DataSource& m_source;
  const Protection m_protection;
  // Members are initialised in the order of declaration, so this must stay below m_out, m_io,
  // m_log and m_protection, which its constructor receives.
  ZipSealingOutput m_data;
  const int32_t m_level;
  int32_t m_method;
  const bool m_zip64;
  std::string m_name, m_comment, m_extra;
  Header m_header;
};

// Tries twice, opening the content afresh each time. After Changed the output goes back to where
// the entry began, and the next attempt writes over the remains.
ZipWriter::Outcome ZipWriter::writeNew(const ZipEntryNew& entry) {
  constexpr int kAttempts = 2;
  const uint64_t start = m_out.offset();
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    ZipContent content = entry.openContent(m_log);
    if (!content.source) return passOver(entry, content);
    // Leaving out the archive itself is not a missed file. It is noted apart, so that write() can
    // refuse when nothing else was added.
    if (content.file && m_isItself && m_isItself(*content.file)) {
      m_log.LogData("leftOutTheArchiveItself", entry.getFileName().c_str());
      m_foundItself = true;
      return Outcome::LeftOut;
    }
    NewEntry writing(*this, entry, content);
    const Outcome outcome = writing.write();
    if (outcome == Outcome::Written) {
      m_highestVersion = std::max(m_highestVersion, writing.header().versionNeeded);
      m_system.changeEntry(entry.id, [&](ZipEntryBase& listed) { listed.writtenCrc = writing.header().crc; });
    }
    if (outcome != Outcome::Changed) return outcome;
    if (!m_out.goBackTo(start, m_log)) return Outcome::Failed;
  }
  m_log.LogError("The file keeps changing while it is read.");
  return Outcome::Failed;
}

// Of a file that could not be opened.
ZipWriter::Outcome ZipWriter::passOver(const ZipEntryNew& entry, const ZipContent& content) {
  // A missing file is passed over, a denied one just when the settings allow it, and any other
  // cause ends the write. The listener hears of a denied file even if the write then fails.
  if (!content.notFound && !content.accessDenied) return Outcome::Failed;
  if (m_io.m_monitor)
    m_io.m_monitor->progressInfo(content.accessDenied ? "fileAccessDenied" : "fileNotFound",
                                 entry.getFileName().c_str());
  if (content.accessDenied && !m_settings->ignoreAccessDenied) return Outcome::Failed;
  if (content.accessDenied) m_log.LogInfo("File skipped because access denied");
  // Lets write() refuse at the end if no other file was written.
  m_missedFile = true;
  return Outcome::LeftOut;
}

}  // namespace tolvane
