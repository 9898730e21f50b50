/*
 * Turns files, bytes and text into gzip data and back, and keeps the header fields of the last
 * data read as properties. Compression ends in `compress`, which builds the header from the
 * properties whose flag in `m_isSet` is up; gzip reading goes through `readMembers`, which copies
 * the header it met into the properties and takes those flags down. So what was read from one file
 * does not slip into the header of the next. The `Deflate` and `Inflate` pair works without a
 * header and touches none of these properties. The private helpers take no lock, so they must be
 * called from a method that has made its `MethodFrame`.
 */
#include "compress/cls_gzip.h"

#include <algorithm>

#include "compress/file_pair.h"
#include "compress/gzip_reader.h"
#include "core/classes/bin_data_result.h"
#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "text/cls_date_time.h"
#include "text/cls_encode.h"
#include "text/content_coding.h"
#include "text/date_parser.h"
#include "text/encoding_convert.h"

namespace tolvane {
namespace {

constexpr const char* kNotDecoded = "The text does not conform to its encoding.";

// The file of a decompression. It is made with the first bytes, when the header that may name it is known, and so
// input that is no gzip data leaves an existing file alone.
class DecompressedFile : public _qxOutput {
 public:
  static constexpr char kDefaultName[] = "ungzip.dat";

  // Keeps the pointer and the reference as they are, so `inPath` and `reader` must outlive this
  // object. The reader's header is looked at only in `create`, as it is not yet known here.
  DecompressedFile(std::string path, const char* inPath, const GzipReader& reader)
      : m_path(std::move(path)), m_inPath(inPath), m_reader(reader) {}

  // Opens the file once; later calls return at once. It runs before each write, and
  // `uncompressToFile` calls it again at the end, so that gzip data with no content still gives an
  // empty file.
  bool create(LogBase& log) {
    if (m_file.isOpen()) return true;
    // A path given by the caller wins over all other names. An empty result of `chooseName` means
    // that the name was refused, and then no file is opened.
    if (m_path.empty()) m_path = chooseName(log);
    if (!m_path.empty() && createOutputFile(m_file, m_path.c_str(), m_inPath, log)) return true;
    return refuse("Failed to open output file.", log);
  }
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return create(log) && m_file._writeBytes(bytes, n, io, log);
  }

  StagedFile m_file;
  // Tells `uncompressToFile` that neither the header nor the input gave a name, so that it can
  // show the default one as the property.
  bool m_hasDefaultName = false;

 private:
  // Tries the name in the header, then the input path without its suffix, then the default. A
  // header name that is no file name ends the search with an error and does not fall through to
  // the next choice.
  std::string chooseName(LogBase& log) {
    if (const auto& header = m_reader.header(); header && !header->filename.empty()) {
      // Only the part after the last slash of either kind is kept, so the header cannot choose a
      // folder: "a/b\c.txt" gives "c.txt", and "a/" gives an empty name, which is refused. Without
      // a slash, `npos + 1` wraps to 0 and the whole name stays.
      const std::string name = header->filename.substr(header->filename.find_last_of("/\\") + 1);
      if (!name.empty() && name != "." && name != "..") return name;
      log.LogError("The name in the gzip header is not that of a file.");
      return {};
    }
    // A `string_view` must not be made from a null pointer, which is what input from memory has
    // here.
    const std::string_view input = m_inPath ? m_inPath : "";
    // The last dot is the one of the suffix, so "in/a.tar.gz" becomes "in/a.tar", in the folder of
    // the input. Mixed case such as ".Gz" does not match and leads to the default name.
    if (input.ends_with(".gz") || input.ends_with(".GZ")) return std::string(input.substr(0, input.rfind('.')));
    m_hasDefaultName = true;
    return kDefaultName;
  }

  std::string m_path;
  const char* const m_inPath;  // null for memory
  const GzipReader& m_reader;
};

// The text of an XML document, in the charset that it names.
void takeXmlText(DataBuffer& xml, XString& out, LogBase& log) {
  constexpr char kUsualCharset[] = "windows-1252";
  StringBuffer charset;
  xml.getXmlEncoding(charset);
  // A declared encoding with "gzip" in it tells of the packing and not of a charset, so it counts
  // as none.
  if (charset.containsSubstringNoCase("gzip")) charset.clear();
  // A UTF-8 byte order mark outweighs the charset that the document declares. At least one byte
  // must follow the three of the mark.
  if (xml.getSize() > 3 && xml.view().starts_with("\xEF\xBB\xBF")) charset.setString("utf-8");
  if (charset.getSize()) log.LogDataSb("charset", charset);
  log.LogDataUint32("ungzippedSize", xml.getSize());
  out.takeDbWithCharset(xml, charset.getSize() ? charset.getString() : kUsualCharset).anyway();
  // When the named charset gives no text at all, the usual one gets a try.
  if (out.isEmpty()) out.takeDbWithCharset(xml, kUsualCharset).anyway();
}

}  // namespace

ClsGzip* ClsGzip::createNew() { return new (std::nothrow) ClsGzip; }

// Runs `work` once with a progress monitor that lives as long as the call. `total` must be in the
// unit that the work reports, here bytes of input. The rest of the progress is reported only after
// success, so a failed call does not look complete.
template <class Work>
bool ClsGzip::withProgress(ProgressEvent* events, int64_t total, Work work) {
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, total);
  _qxIoParams io(progress.getPm());
  if (!work(io)) return false;
  progress.consumeRemaining(m_log);
  return true;
}

// ---- properties ----

void ClsGzip::get_Comment(XString& out) {
  CritSecExitor lock(this);
  out.copyFromX(m_comment);
}

void ClsGzip::put_Comment(const XString& comment) {
  CritSecExitor lock(this);
  // The comment is stored twice. Reading gzip data overwrites `m_comment`, which the getter shows,
  // while `compress` writes `m_ownComment`, which changes only here.
  m_comment.copyFromX(comment);
  m_ownComment = comment.getAnsi();
}

// Values out of range move to the nearest end and are not refused: -1 becomes 0. The member is
// atomic, so no lock is needed.
void ClsGzip::put_CompressionLevel(int32_t level) { m_compressionLevel = std::clamp(level, 0, ZeeStream::kMaxLevel); }

void ClsGzip::get_ExtraData(DataBuffer& out) {
  CritSecExitor lock(this);
  out.copyFrom(m_extraData);
}

void ClsGzip::put_ExtraData(const DataBuffer& bytes) {
  CritSecExitor lock(this);
  m_extraData.copyFrom(bytes);
  // Without this flag `compress` leaves the bytes out of the header. It stays up over any number
  // of compressions, until a header is read.
  m_isSet.extraData = true;
}

void ClsGzip::get_Filename(XString& out) {
  CritSecExitor lock(this);
  out.copyFromX(m_filename);
}

void ClsGzip::put_Filename(const XString& name) {
  CritSecExitor lock(this);
  m_filename.copyFromX(name);
  // Setting an empty name also counts as set. The flag falls with the next header read or the next
  // file compressed.
  m_isSet.filename = true;
}

// `m_lastMod` holds Unix time, and this gives it in the local time zone. It reads the member
// without a lock, so the caller must hold it.
TolvaneSysTime ClsGzip::localLastMod() const {
  TolvaneSysTime time;
  time.fromUnixTimeRec(m_lastMod);
  DateParser::fixupSysTime(time);
  time.toLocalTime();
  return time;
}

void ClsGzip::get_LastModStr(XString& out) {
  CritSecExitor lock(this);
  out.clear();
  localLastMod().getRfc822String(out);
}

void ClsGzip::put_LastModStr(const XString& rfc822) {
  MethodFrame frame(*this, "put_LastModStr");
  frame.quiet();
  TolvaneSysTime time;
  time.setFromRfc822(rfc822.getUtf8(), frame.log);
  time.toUnixTimeRec(m_lastMod);
  m_isSet.lastMod = true;
}

ClsDateTime* ClsGzip::GetDt() {
  MethodFrame frame(*this, "GetDt");
  frame.quiet();
  return ClsDateTime::createFrom(localLastMod());
}

bool ClsGzip::SetDt(ClsDateTime* time) {
  // The 0 for a bad or null object is never stored, since the check below returns first. Reading
  // the time here avoids calling into the other object while this one is locked.
  const int64_t seconds = checkMagic(time) ? time->GetAsUnixTime64(false) : 0;  // before this object is locked
  MethodFrame frame(*this, "SetDt");
  if (!checkObjectArg(time, frame.log)) return false;
  frame.quiet();
  m_lastMod = {seconds};
  // This is an assignment: it raises the flag and returns true.
  return m_isSet.lastMod = true;
}

// ---- compression ----

bool ClsGzip::compress(DataSource& source, int64_t size, _qxOutput& out, ProgressEvent* events) {
  GzipHeader header;
  // `m_filename` may still hold the name from the last file read, so the flag decides and not
  // whether it is empty. The same holds for the extra data and the time.
  if (m_isSet.filename) header.filename = m_filename.getAnsi();
  header.comment = m_ownComment;
  if (m_isSet.extraData) header.extra = m_extraData.view();
  if (m_isSet.lastMod) header.time = GzipHeader::timeOf(m_lastMod.seconds);
  // The progress has to count bytes read from the source, because `size` is the length of the
  // uncompressed input.
  source.m_progressByBytes = true;
  return withProgress(events, size, [&](_qxIoParams& io) {
    return TolvaneDeflate::gzipSource(source, m_compressionLevel, out, header, io, m_log);
  });
}

bool ClsGzip::compressBytes(const DataBuffer& in, _qxOutput& out, ProgressEvent* events) {
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  return compress(source, in.getSize(), out, events);
}

bool ClsGzip::compressToBuffer(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  OutputDataBuffer sink(out);
  return compressBytes(in, sink, events);
}

bool ClsGzip::compressToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events) {
  StagedFile file;
  // The compression runs as an argument of `endOutputFile`, so once the file is open it is ended
  // with the outcome, be it success or failure. There is no input file, hence the null path.
  return createOutputFile(file, outPath.getUtf8(), nullptr, m_log) &&
         endOutputFile(file, compressBytes(in, file, events), m_log);
}

// The name and the time of the file are for this header alone.
bool ClsGzip::compressOpened(FileDataSource& file, const XString& storedName, _qxOutput& out, ProgressEvent* events) {
  int64_t created = 0, accessed = 0;
  // A time left from an earlier call must not remain if the file times can't be read; then the
  // flag is false too and the header gets no time from here.
  m_lastMod.clear();
  m_isSet.lastMod = file.getFileTimes(created, accessed, m_lastMod.seconds);
  m_isSet.filename = m_filename.copyFromX(storedName);
  const bool ok = compress(file, file.getFileSize64(m_log), out, events);
  // Both flags fall even after a failure. A later `CompressMemory` therefore writes neither the
  // name nor the time of this file, though the getters still show them. A name or time that the
  // script set before this call is gone; its comment and extra data stay.
  m_isSet.lastMod = m_isSet.filename = false;
  return ok;
}

bool ClsGzip::compressFile(const XString& inPath, const XString& storedName, const XString& outPath,
                           ProgressEvent* events) {
  FilePair files;
  // Nothing is compressed unless both files open. `files.end` then receives the result, so it also
  // learns of a failed compression.
  return files.open(inPath.getUtf8(), outputPathFor(inPath, outPath, ".gz").c_str(), m_log) &&
         files.end(compressOpened(files.input, storedName, files.output, events), m_log);
}

bool ClsGzip::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressFile");
  frame.log.LogDataX("inPath", inPath);
  frame.log.LogDataX("outPath", outPath);
  return frame.done(compressFile(inPath, inPath, outPath, events));
}

bool ClsGzip::CompressFile2(const XString& inPath, const XString& storedName, const XString& outPath,
                            ProgressEvent* events) {
  MethodFrame frame(*this, "CompressFile2");
  return frame.done(compressFile(inPath, storedName, outPath, events));
}

bool ClsGzip::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressFileToMem");
  FileDataSource file;
  OutputDataBuffer sink(out);
  return frame.done(file.openDataSourceFile(inPath, frame.log) && compressOpened(file, inPath, sink, events));
}

bool ClsGzip::CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressMemory");
  logSize("inSize", in);
  // The result is kept in a variable so that the output size is logged after a failure too.
  const bool ok = compressToBuffer(in, out, events);
  logSize("outSize", out);
  return frame.done(ok);
}

bool ClsGzip::CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressMemToFile");
  return frame.done(compressToFile(in, outPath, events));
}

bool ClsGzip::rewrite(ClsBinData* data, Coder coder, ProgressEvent* events) {
  // Works on a copy of the bytes. `coder` is `compressToBuffer` or `uncompressToBuffer`, which
  // share one signature for this purpose.
  DataBuffer in, out;
  if (!checkObjectArg(data, m_log) || !data->GetBinary(in)) return false;
  logSize("inSize", in);
  // Returning here leaves the object with its old bytes, because they are replaced only after the
  // coder has succeeded.
  if (!(this->*coder)(in, out, events)) return false;
  logSize("outSize", out);
  return replaceBytes(*data, in, out, m_log);
}

bool ClsGzip::CompressBd(ClsBinData* data, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressBd");
  return frame.done(rewrite(data, &ClsGzip::compressToBuffer, events));
}

bool ClsGzip::CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressString");
  DataBuffer bytes;
  // The charset decides which bytes are compressed, and it is not noted in the header. Whoever
  // decompresses the text must name the same one.
  return frame.done(getStringBytesInCharsetName(charset, text, bytes, false, frame.log) &&
                    compressToBuffer(bytes, out, events));
}

bool ClsGzip::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath,
                                   ProgressEvent* events) {
  MethodFrame frame(*this, "CompressStringToFile");
  DataBuffer bytes;
  return frame.done(getStringBytesInCharsetName(charset, text, bytes, false, frame.log) &&
                    compressToFile(bytes, outPath, events));
}

bool ClsGzip::CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "CompressStringENC");
  LogContextExitor context(frame.log, "compressStringENC");
  frame.log.LogDataX("charset", charset);
  frame.log.LogDataX("encoding", encoding);
  frame.log.LogDataUint32("inStringLen", text.getSizeUtf8());
  DataBuffer bytes, packed;
  // Three steps follow, each feeding the next: text to bytes in the charset, bytes to gzip data,
  // gzip data to encoded text. `UncompressStringENC` undoes them in reverse order.
  if (!getStringBytesInCharsetName(charset, text, bytes, false, frame.log)) return false;
  logSize("preppedLen", bytes);
  if (!compressToBuffer(bytes, packed, nullptr)) return false;
  logSize("gzipOutNumBytes", packed);
  return frame.done(_clsEncode(encoding).encodeBinary(packed, out, false, frame.log));
}

bool ClsGzip::DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "DeflateStringENC");
  frame.log.LogData("charset", charset.getUtf8());
  frame.log.LogData("encoding", encoding.getUtf8());
  DataBuffer bytes, packed;
  if (!getStringBytesInCharsetName(charset, text, bytes, false, frame.log)) return false;
  logSize("inputLen", bytes);
  // Calls the deflate coder directly and not through `compress`, so the name, time, comment and
  // extra data are not written. `InflateStringENC` is the counterpart, not `UncompressStringENC`,
  // which expects a gzip header.
  return frame.done(TolvaneDeflate::deflateDb(false, bytes, packed, m_compressionLevel, nullptr, frame.log) &&
                    _clsEncode(encoding).encodeBinary(packed, out, false, frame.log));
}

// ---- decompression ----

void ClsGzip::takeProperties(const GzipHeader& header) {
  // All flags fall, because the values below come from a file and not from the script.
  // `m_ownComment` is left alone, so the script's comment still goes into later headers. The time
  // is set by `readMembers`.
  m_isSet = {};
  m_filename.setFromAnsi(header.filename.c_str());
  m_comment.setFromAnsi(header.comment.c_str());
  // `append` adds to what is there, so the extra data of the header before must go first.
  m_extraData.clear();
  m_extraData.append(header.extra);
}

template <class Read>
bool ClsGzip::readMembers(ProgressEvent* events, int64_t size, Read read) {
  return withProgress(events, size, [&](_qxIoParams& io) {
    // The reader lives only within this call, so everything wanted from its header has to be
    // copied before the end of the lambda.
    GzipReader reader(io, m_log);
    const bool ok = read(reader);
    const auto& header = reader.header();
    // This does not depend on `ok`: data that breaks off after its header still fills the name,
    // comment and extra data. When no header was found, these keep their former values.
    if (header) takeProperties(*header);
    m_isSet.lastMod = false;
    // Success without a header gives time 0, which is the start of 1970 in UTC; a failure gives
    // the present time. The flag is down either way, so neither goes into a new header.
    if (ok)
      m_lastMod = {header ? *header->time : 0};
    else
      m_lastMod.setToCurrentTime();
    return ok;
  });
}

bool ClsGzip::uncompressToBuffer(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  return readMembers(events, in.getSize(), [&](GzipReader& reader) { return reader.gunzipDb(in, out); });
}

bool ClsGzip::uncompressFileToBuffer(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  FileDataSource file;
  OutputDataBuffer sink(out);
  // The size passed below is that of the compressed file, so progress is measured by bytes read
  // and not by bytes unpacked.
  file.m_progressByBytes = true;
  return file.openDataSourceFile(inPath, m_log) &&
         readMembers(events, file.getFileSize64(m_log),
                     [&](GzipReader& reader) { return reader.gunzipSource(file, sink); });
}

bool ClsGzip::uncompressToFile(DataSource& source, int64_t size, const char* inPath, const std::string& outPath,
                               ProgressEvent* events) {
  bool hasDefaultName = false;
  source.m_progressByBytes = true;
  const bool ok = readMembers(events, size, [&](GzipReader& reader) {
    // The file object is made inside the lambda because it needs the reader, whose header may name
    // the file.
    DecompressedFile out(outPath, inPath, reader);
    // The call of `create` matters when nothing was written, as for empty content. On failure the
    // file is ended with false, whether or not it was ever opened.
    if (!reader.gunzipSource(source, out) || !out.create(m_log)) return endOutputFile(out.m_file, false, m_log);
    hasDefaultName = out.m_hasDefaultName;
    // In gzip a time of 0 means that none is stored, so the new file then keeps its own. The time
    // is set before the file is ended, and a failure to set it is only logged.
    const uint32_t time = reader.header() ? *reader.header()->time : 0;
    if (time && !m_useCurrentDate && !out.m_file.setFileTime(time, m_log))
      m_log.LogInfo("Unable to set output file date/time");
    return endOutputFile(out.m_file, true, m_log);
  });
  // This has to wait until `readMembers` is done, since `takeProperties` would overwrite the name
  // with the empty one of the header.
  if (hasDefaultName) m_filename.setFromUtf8(DecompressedFile::kDefaultName);
  return ok;
}

bool ClsGzip::toText(bool decoded, const DataBuffer& bytes, const XString& charset, const char* failure, XString& out) {
  // After a failed decoding `out` stays as it was, even if some bytes were unpacked.
  if (!decoded) return refuse(failure, m_log);
  DataBuffer utf8;  // bytes that the charset does not know are dropped, which is no failure
  EncodingConvert()
      .convertFromCharset(charset.getUtf8(), CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, m_log)
      .anyway();
  return out.takeUtf8Db(utf8);
}

bool ClsGzip::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFile");
  frame.log.LogDataX("inputPath", inPath);
  frame.log.LogDataX("outputPath", outPath);
  FileDataSource file;
  // If the output path is empty, `DecompressedFile` picks the name, for which it also needs
  // `inPath`.
  return frame.done(file.openDataSourceFile(inPath, frame.log) &&
                    uncompressToFile(file, file.getFileSize64(frame.log), inPath.getUtf8(),
                                     outputPathFor(inPath, outPath, ""), events));
}

bool ClsGzip::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFileToMem");
  return frame.done(uncompressFileToBuffer(inPath, out, events));
}

bool ClsGzip::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                     ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFileToString");
  DataBuffer bytes;
  // The decompression is an argument, so it has ended before `toText` begins. `bytes` is passed by
  // reference and is filled by then.
  return frame.done(
      toText(uncompressFileToBuffer(inPath, bytes, events), bytes, charset, "Invalid compressed data (C)", out));
}

bool ClsGzip::UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressMemory");
  logSize("inSize", in);
  const bool ok = uncompressToBuffer(in, out, events);
  logSize("outSize", out);
  return frame.done(ok);
}

bool ClsGzip::UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressMemToFile");
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  // Null stands for the missing input file. With an empty `outPath`, the name comes from the
  // header or is "ungzip.dat".
  return frame.done(uncompressToFile(source, in.getSize(), nullptr, outPath.getUtf8(), events));
}

bool ClsGzip::UncompressBd(ClsBinData* data, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressBd");
  return frame.done(rewrite(data, &ClsGzip::uncompressToBuffer, events));
}

bool ClsGzip::UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressString");
  DataBuffer bytes;
  return frame.done(toText(uncompressToBuffer(in, bytes, events), bytes, charset, "Invalid compressed data (B)", out));
}

bool ClsGzip::UncompressStringENC(const XString& encoded, const XString& charset, const XString& encoding,
                                  XString& out) {
  MethodFrame frame(*this, "UncompressStringENC");
  LogContextExitor context(frame.log, "uncompressStringENC");
  frame.log.LogDataX("charset", charset);
  frame.log.LogDataX("encoding", encoding);
  frame.log.LogDataUint32("inStringLen", encoded.getSizeUtf8());
  DataBuffer packed, bytes;
  // Text that cannot be decoded gets its own message, to tell a wrong encoding from damaged gzip
  // data.
  if (!_clsEncode(encoding).decodeBinary(encoded, packed, false, frame.log)) return refuse(kNotDecoded, frame.log);
  logSize("decodedSize", packed);
  if (!toText(uncompressToBuffer(packed, bytes, nullptr), bytes, charset, "Invalid compressed data.", out))
    return false;
  logSize("ungzipOutNumBytes", bytes);
  frame.log.LogDataUint32("outStrUtf8Size", out.getSizeUtf8());
  return frame.done(true);
}

bool ClsGzip::InflateStringENC(const XString& encoded, const XString& charset, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "InflateStringENC");
  frame.quiet();
  DataBuffer packed, bytes;
  InflateReport report;
  if (!_clsEncode(encoding).decodeBinary(encoded, packed, false, frame.log)) return refuse(kNotDecoded, frame.log);
  // Empty input is taken as empty text and is not given to the inflater. Otherwise a good return
  // is not enough: the report must also confirm that the compressed stream came to its end.
  const bool ok =
      packed.isEmpty() || (TolvaneDeflate::inflateDbPM(false, packed, bytes, false, nullptr, frame.log, &report) &&
                           report.checkFinished(frame.log));
  return toText(ok, bytes, charset, "Invalid compressed data (A)", out);
}

bool ClsGzip::examine(DataSource& source) {
  // No data is handed out, and null events with a total of 0 mean no progress. Since it runs
  // through `readMembers`, examining also replaces the properties and takes down the flags the
  // script has raised.
  return readMembers(nullptr, 0, [&](GzipReader& reader) { return reader.examine(source); });
}

bool ClsGzip::ExamineFile(const XString& path) {
  MethodFrame frame(*this, "ExamineFile");
  frame.quiet();
  FileDataSource file;
  return file.openDataSourceFile(path, frame.log) && examine(file);
}

bool ClsGzip::ExamineMemory(const DataBuffer& in) {
  MethodFrame frame(*this, "ExamineMemory");
  frame.quiet();
  MemoryDataSource source;
  source.initializeMemSource(in.getData(), in.getSize());
  return examine(source);
}

bool ClsGzip::XfdlToXml(const XString& xfdl, XString& out) {
  MethodFrame frame(*this, "XfdlToXml");
  std::string_view text = xfdl.getAnsi();
  StringBuffer firstLine;
  // Either CR or LF ends the first line. Without any line break the whole text is taken as base64,
  // and the empty `firstLine` leads to plain gzip.
  if (const size_t end = text.find_first_of("\r\n"); end == text.npos) {
    frame.log.LogInfo("No LF found?");
  } else {
    firstLine.appendN(text.data(), end);
    frame.log.LogDataSbTrimmed("firstLine", firstLine);
    // Only the line goes; its line break stays in front: "abc\r\nH4sI" leaves "\r\nH4sI" for the
    // decoder.
    text.remove_prefix(end);
  }
  DataBuffer packed, xml;
  ContentCoding::decodeBase64(text.data(), text.size(), packed);
  logSize("decodedSize", packed);
  // The first line chooses the format, without regard to case. Only the plain gzip branch goes
  // through `readMembers` and so changes the header properties.
  const bool ok = firstLine.containsSubstringNoCase("asc-gzip") ? inflateAscGzip(packed, xml, frame.log)
                                                                : uncompressToBuffer(packed, xml, nullptr);
  // `out` is written only after success.
  if (ok) takeXmlText(xml, out, frame.log);
  return frame.done(ok);
}

// ---- helpers for scripts ----

bool ClsGzip::Encode(const DataBuffer& bytes, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "Encode");
  return frame.done(_clsEncode(encoding).encodeBinary(bytes, out, false, frame.log));
}

bool ClsGzip::Decode(const XString& encoded, const XString& encoding, DataBuffer& out) {
  MethodFrame frame(*this, "Decode");
  return frame.done(_clsEncode(encoding).decodeBinary(encoded, out, false, frame.log));
}

bool ClsGzip::ReadFile(const XString& path, DataBuffer& out) {
  MethodFrame frame(*this, "ReadFile");
  frame.quiet();
  return out.loadFileUtf8(path.getUtf8(), &frame.log);
}

bool ClsGzip::WriteFile(const XString& path, const DataBuffer& bytes) {
  MethodFrame frame(*this, "WriteFile");
  frame.quiet();
  return bytes.saveToFileUtf8(path.getUtf8(), &frame.log);
}

}  // namespace tolvane
