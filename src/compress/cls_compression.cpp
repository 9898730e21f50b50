/*
 * Turns plain bytes or text into compressed bytes or encoded text and back, in one call, in
 * pieces, from file to file or through a stream. The public methods open a MethodFrame and leave
 * the work to compress, decompress, rewrite, runFiles or runStream. Data in memory passes through
 * the charset conversion, then run, dispatch and the coder, then the text encoding; decompression
 * goes the opposite way. A series in pieces keeps its state in members: the coder, the carried
 * bytes or letters and the charset conversion. It therefore has to start with Begin, which clears
 * the carry of its direction, and finish with End, which gives out what is still held.
 */
#include "compress/cls_compression.h"

#include <algorithm>

#include "core/classes/bin_data_result.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "io/cls_stream.h"
#include "io/file_sys.h"
#include "platform/system.h"
#include "text/content_coding.h"

namespace tolvane {

namespace {

// Lets the decompressor write straight into the sink of a stream. It holds a reference, so the
// stream has to outlive it.
class SinkOfStream : public _qxOutput {
 public:
  explicit SinkOfStream(ClsStream& stream) : m_stream(stream) {}
  bool _writeBytes(const void* bytes, uint32_t n, _qxIoParams& io, LogBase& log) override {
    return m_stream.writeToSink(bytes, n, io, log);
  }

 private:
  ClsStream& m_stream;
};

}  // namespace

// Picks the branches of compress and decompress at compile time: a side that is not an XString is
// treated as a DataBuffer.
template <class Side>
constexpr bool kIsText = std::is_same_v<Side, XString>;

// Until a charset is named, texts are converted with the ANSI code page of the machine, so the
// same text can give other bytes elsewhere.
ClsCompression::ClsCompression() { m_charset.setByCodePage(getAnsiCodePage()); }

ClsCompression* ClsCompression::createNew() { return new (std::nothrow) ClsCompression; }

// ---- properties ----

void ClsCompression::get_Algorithm(XString& out) {
  // The algorithm id is the index, so the names have to stand in the order of the ids, and a new
  // id needs an entry here.
  static constexpr const char* kNames[] = {"none", "deflate", "bz2", "lzw", "ppmd", "zlib"};
  CritSecExitor lock(this);
  out.setFromUtf8(kNames[m_compress.algorithmId]);
}

// Case and outer white space do not count, and the first match wins. Only "deflate" must match in
// full; for the others a part is enough, so " BZip2 " becomes "bzip2" and is found by "bz". The
// order matters: "bzlib" would be taken for zlib, which is tested before "bz". A name that matches
// nothing, the empty one too, selects PPMD without an error.
void ClsCompression::put_Algorithm(const XString& name) {
  StringBuffer text;
  text.setStringSb(name.getUtf8Sb());
  text.trimWhitespace();
  text.toLowerCase();
  CritSecExitor lock(this);
  m_compress.algorithmId = text.equals("deflate")           ? TolvaneCompress::kDeflate
                           : text.containsSubstring("zlib") ? TolvaneCompress::kZlib
                           : text.containsSubstring("bz")   ? TolvaneCompress::kBzip2
                           : text.containsSubstring("none") ? TolvaneCompress::kNone
                           : text.containsSubstring("lz")   ? TolvaneCompress::kLzw
                                                            : TolvaneCompress::kPpmd;
}

void ClsCompression::get_Charset(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(m_charset.getName());
}

void ClsCompression::put_Charset(const XString& name) {
  CritSecExitor lock(this);
  _qxCharset named;  // a new one, without the mark that an earlier name asked for
  named.setByName(name.getUtf8());
  m_charset.copyFrom(named);
}

int32_t ClsCompression::get_DeflateLevel() {
  CritSecExitor lock(this);
  return m_compress.deflateLevel;
}

void ClsCompression::put_DeflateLevel(int32_t level) {
  CritSecExitor lock(this);
  // A level out of range is not moved to the nearest limit: 12 gives the default, not the maximum.
  m_compress.deflateLevel = level >= 0 && level <= ZeeStream::kMaxLevel ? level : TolvaneDeflate::kDefaultLevel;
}

void ClsCompression::get_EncodingMode(XString& out) {
  CritSecExitor lock(this);
  m_encoding.get_EncodingMode(out);
}

void ClsCompression::put_EncodingMode(const XString& name) {
  CritSecExitor lock(this);
  m_encoding.put_EncodingMode(name);
}

// ---- text on either side ----

bool ClsCompression::stringToCharsetBytes(Step step, const XString& text, DataBuffer& out) {
  // The first piece and a whole text take the charset with its byte order mark, if it has one.
  // Later pieces must not, as a mark in the middle would be read as a character of the text.
  if (step != Step::More) return getStringBytesInCharset(m_charset, text, out, false, true, m_log);
  _qxCharset withoutMark;
  // Going by the code page keeps the encoding but not the wish for a mark.
  withoutMark.setByCodePage(m_charset.getCodePage());
  return getStringBytesInCharset(withoutMark, text, out, false, true, m_log);
}

// Converts to UTF-16 first and appends that to the output. A whole text is converted at once;
// pieces go through m_conversion, which lives from one call to the next because a character may be
// cut between two pieces, as when C3 ends one piece and A9 starts the next in UTF-8.
bool ClsCompression::charsetBytesToString(Step step, const DataBuffer& bytes, XString& out) {
  // Without a code page the bytes are read as UTF-8. The choice stays in m_charset for later
  // calls; empty input does not trigger it.
  if (!bytes.isEmpty() && m_charset.getCodePage() == 0) m_charset.setByCodePage(CodePage::utf8);
  DataBuffer units;
  if (step == Step::Whole) {
    EncodingConvert()
        .EncConvert(m_charset.getCodePage(), CodePage::utf16le, bytes.getData(), bytes.getSize(), units, m_log)
        .anyway();
    // When the conversion gives nothing, the bytes are taken as ANSI text rather than lost.
    if (units.isEmpty()) return out.appendAnsiN(bytes.view().data(), bytes.getSize());
  } else {
    // Made at the first piece that has bytes, which fixes the code page for the series: a Charset
    // set after that takes effect here once the next Begin has dropped the conversion.
    if (!m_conversion && !bytes.isEmpty())
      m_conversion.emplace(m_conversionSettings, m_charset.getCodePage(), CodePage::utf16le);
    // At the end this runs even without new bytes, so that the conversion learns that no more will
    // come. If the series never had bytes, there is nothing to finish.
    if (m_conversion) m_conversion->convert(bytes.getData(), bytes.getSize(), step == Step::End, units, m_log);
  }
  // The size is in bytes and a UTF-16 unit has two, hence the half.
  return out.appendUtf16LeN(reinterpret_cast<const uint16_t*>(units.getData()), units.getSize() / 2);
}

// In these modes three bytes make four letters, so both directions can cut a series at such groups
// without padding in the middle.
static bool isBase64(int32_t mode) {
  return mode == EncodingMode::base64 || mode == EncodingMode::base64Mime || mode == EncodingMode::modBase64 ||
         mode == EncodingMode::base64url;
}

// Their texts mean something else when they are joined.
static bool isEncodedAsWhole(int32_t mode) {
  // Base58, for one, reads all bytes as a single large number, so another byte changes the digits
  // before it.
  return mode == EncodingMode::uu || mode == EncodingMode::base58 || mode == EncodingMode::decimal ||
         mode == EncodingMode::declist || mode == EncodingMode::json;
}

// The texts of all pieces together are one text, that of base64 in one line.
bool ClsCompression::encodeStreamedBytes(Step step, const DataBuffer& bytes, XString& out) {
  // In these modes Begin and More give no text and only collect bytes, so memory grows with the
  // compressed size until End encodes them all.
  if (isEncodedAsWhole(m_encoding.getMode())) {
    DataBuffer whole;
    if (!m_carryBytes.appendDb(bytes)) return false;
    return step != Step::End || (whole.takeData(m_carryBytes) && m_encoding.encodeBinary(whole, out, true, m_log));
  }
  // The other modes encode byte by byte, so a piece needs nothing from its neighbours.
  if (!isBase64(m_encoding.getMode())) return bytes.isEmpty() || m_encoding.encodeBinary(bytes, out, true, m_log);
  DataBuffer groups;
  // What the last piece left comes first, then the new bytes. The carry is taken over, not copied,
  // since the new rest is appended to it below.
  if (!groups.takeData(m_carryBytes) || !groups.appendDb(bytes)) return false;
  // Only full groups of three are encoded before the end. One carried byte and 10 new ones make
  // 11: 9 become 12 letters and 2 wait. At End nothing waits, so padding can appear only there.
  const uint32_t rest = step == Step::End ? 0 : groups.getSize() % 3;
  // The rest has to be saved before the next step cuts it off.
  m_carryBytes.append(groups.view().substr(groups.getSize() - rest));
  groups.shorten(rest);
  // The MIME form would break lines within each piece, at places that do not fit together once the
  // pieces are joined, so it takes an encoder without line breaks.
  if (m_encoding.getMode() != EncodingMode::base64Mime) return m_encoding.encodeBinary(groups, out, true, m_log);
  return ContentCoding::encodeBase64NoCrlf(groups.getData(), groups.getSize(), out.getUtf8Sb_rw());
}

// So many letters stand together for whole bytes, with any white space between them; 0: no such encoding.
static size_t lettersInGroup(int32_t mode) {
  // Two hex letters make one byte, eight of base32 make five and four of base64 make three, so a
  // cut at a multiple of these never splits a byte.
  switch (mode) {
    case EncodingMode::hex:
    case EncodingMode::hexLower:
      return 2;
    case EncodingMode::base32:
      return 8;
    default:
      return isBase64(mode) ? 4 : 0;
  }
}

// How much of a text in another encoding can be decoded while more is to come: an escape such as %C3 may be cut.
// Quoted-printable has them across the ends of its short lines, too.
static size_t sizeWithoutCutEscape(int32_t mode, std::string_view text) {
  // Without a line end rfind gives npos, and adding 1 makes it 0: nothing is decoded yet. In
  // "a=C3\r\nb=" the first 6 characters are ready and "b=" waits.
  if (mode == EncodingMode::qp) return text.rfind('\n') + 1;
  constexpr size_t kEscapeSize = 3;
  // The range test relies on the URL modes having consecutive values; a mode put between the two
  // would be treated as one of them.
  const bool isUrl = mode == EncodingMode::url || (mode >= EncodingMode::urlRfc1738 && mode <= EncodingMode::urlOauth);
  const size_t escape = isUrl ? text.rfind('%') : text.npos;
  // In "ab%C" the escape starts at 2 and has 2 characters, fewer than 3, so only "ab" is ready.
  // "ab%C3" is ready as a whole.
  return escape != text.npos && text.size() - escape < kEscapeSize ? escape : text.size();
}

// Adds the new text to m_carryText and decodes as much of it as is complete. For hex, a carried
// "4" and a new "8 6" make "486": "48" is decoded and "6" waits for its partner. At End all that
// is left is decoded, complete or not.
Kept ClsCompression::decodeStreamedText(Step step, const XString& text, DataBuffer& out) {
  const int32_t mode = m_encoding.getMode();
  const size_t group = lettersInGroup(mode);
  // White space is dropped only in modes with groups, where it would spoil the count; elsewhere it
  // may be data. The character is taken as unsigned so that bytes from 0x80 up are not dropped as
  // negative values.
  std::ranges::copy_if(text.view(), std::back_inserter(m_carryText), [&](uint8_t c) { return !group || c > ' '; });
  const size_t size = step == Step::End ? m_carryText.size()
                      : group           ? m_carryText.size() - m_carryText.size() % group
                                        : sizeWithoutCutEscape(mode, m_carryText);
  // Too little for a group is no error: the letters wait and the output stays as it was.
  if (size == 0) return true;
  XString groups;
  groups.appendUtf8N(m_carryText.data(), size);
  // The part leaves the carry before it is decoded, so letters that fail are not tried again with
  // the next piece.
  m_carryText.erase(0, size);
  return m_encoding.decodeBinary(groups, out, false, m_log);
}

// ---- what the methods share ----

bool ClsCompression::dispatch(TolvaneCompress& coder, Way way, Step step, const DataBuffer& in, DataBuffer& out,
                              _qxIoParams& io) {
  const bool packs = way == Way::Compress;
  // End leaves the switch because the directions differ there: compression takes no more input but
  // still has output, while decompression may get last bytes and its closing call gives no output.
  switch (step) {
    case Step::Whole:
      return packs ? coder.compressDb(in, out, io, m_log) : coder.decompressDb(in, out, io, m_log);
    case Step::Begin:
      return packs ? coder.beginCompress(in, out, io, m_log) : coder.beginDecompress(in, out, io, m_log);
    case Step::More:
      return packs ? coder.moreCompress(in, out, io, m_log) : coder.moreDecompress(in, out, io, m_log);
    case Step::End:
      break;
  }
  if (packs) return coder.endCompress(out, io, m_log);
  // Unpadded base64 keeps its last bytes until the end.
  return (in.isEmpty() || coder.moreDecompress(in, out, io, m_log)) && coder.endDecompress(m_log);
}

// Every piece has a progress monitor of its own, measured by the size of that input.
bool ClsCompression::run(Way way, Step step, const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, in.getSize());
  _qxIoParams io(progress.getPm());
  constexpr int64_t kBytesOfOpenStream = 4 << 20;  // what deflate takes
  // heapBytes() reports this fixed estimate while a series is open. End sets it back before the
  // coder runs, so it drops even when End fails. A call with Step::Whole leaves it alone.
  if (step == Step::Begin) m_heapBytes = kBytesOfOpenStream;
  if (step == Step::End) m_heapBytes = 0;
  if (!dispatch(m_compress, way, step, in, out, io)) return false;
  progress.consumeRemaining(m_log);
  return true;
}

// Brings the plain side to bytes, compresses them and, for a text result, encodes them. Both sides
// are resolved at compile time, so one body serves bytes and text in all four combinations. At End
// the input is an empty DataBuffer, even for a series of texts.
template <class Plain, class Packed>
bool ClsCompression::compress(Step step, const Plain& in, Packed& out, ProgressEvent* events) {
  // Drops bytes left by a series that was never ended, which would otherwise stand before the new
  // text.
  if (step == Step::Begin) m_carryBytes.clear();
  DataBuffer converted, packed;
  // Bytes are used where they are; the pointer leaves `converted` only for them, which saves a
  // copy.
  const DataBuffer* plain = &converted;
  const bool isCompressBytes = step == Step::Whole && !kIsText<Plain> && !kIsText<Packed>;  // whose tags differ
  if constexpr (kIsText<Plain>) {
    if (!stringToCharsetBytes(step, in, converted)) return false;
  } else {
    plain = &in;
    if (step != Step::End) m_log.LogDataUint32(isCompressBytes ? "inSize" : "InSize", in.getSize());
  }
  if constexpr (kIsText<Packed>) {
    // A whole result is encoded directly and does not touch the carry; pieces have to go through
    // it to join into one text.
    return run(Way::Compress, step, *plain, packed, events) &&
           (step == Step::Whole ? m_encoding.encodeBinary(packed, out, false, m_log)
                                : encodeStreamedBytes(step, packed, out));
  } else {
    const bool ok = run(Way::Compress, step, *plain, out, events);
    // The comparison relies on the order of Step: it holds for Whole and Begin.
    if (!kIsText<Plain> && step <= Step::Begin)
      m_log.LogDataUint32(isCompressBytes ? "outSize" : "OutSize", out.getSize());
    return ok;
  }
}

// The counterpart of compress: decodes the compressed side if it is text, decompresses, and
// converts the result if text is wanted. End arrives with an empty DataBuffer for every kind of
// series, so letters still waiting are fetched from the carry there.
template <class Packed, class Plain>
bool ClsCompression::decompress(Step step, const Packed& in, Plain& out, ProgressEvent* events) {
  // Letters and half a character from an earlier series must not reach the new one, and the new
  // conversion has to take the present charset.
  if (step == Step::Begin) m_carryText.clear(), m_conversion.reset();
  DataBuffer decoded, plain;
  const DataBuffer* packed = &decoded;
  if constexpr (kIsText<Packed>) {
    if (!(step == Step::Whole ? m_encoding.decodeBinary(in, decoded, false, m_log)
                              : decodeStreamedText(step, in, decoded)))
      return refuse("The text does not conform to EncodingMode.", m_log);
    m_log.LogDataUint32("InDecodedBytesLen", decoded.getSize());
  } else if (step == Step::End) {
    // For a series of compressed bytes the carry is empty since Begin, so this gives nothing and
    // does no harm.
    decodeStreamedText(step, XString(), decoded).anyway();  // the groups before this one were complete
  } else {
    packed = &in;
    m_log.LogDataUint32("InSize", in.getSize());
  }
  if constexpr (kIsText<Plain>) {
    // On failure a text output gets nothing from this call, whereas a byte output below is filled
    // by the coder itself and keeps what was written before the failure.
    if (!run(Way::Decompress, step, *packed, plain, events)) return false;
    if (kIsText<Packed> && step == Step::Whole) m_log.LogDataUint32("OutBytesLen", plain.getSize());
    return charsetBytesToString(step, plain, out);
  } else {
    const bool ok = run(Way::Decompress, step, *packed, out, events);
    if (!kIsText<Packed> && step == Step::Whole) m_log.LogDataUint32("OutSize", out.getSize());
    return ok;
  }
}

// Works on a copy and replaces the content only after success, so a null object, a failed read or
// a failed run leaves the data as it was.
bool ClsCompression::rewrite(Way way, ClsBinData* data, ProgressEvent* events) {
  DataBuffer in, out;
  if (!checkObjectArg(data, m_log) || !data->GetBinary(in)) return false;
  if (m_log.m_verboseLogging) m_log.LogDataUint32("inSize", in.getSize());
  if (!run(way, Step::Whole, in, out, events)) return false;
  if (m_log.m_verboseLogging) m_log.LogDataUint32("outSize", out.getSize());
  return replaceBytes(*data, in, out, m_log);
}

// Passes the paths straight to the coder instead of going through run and dispatch, and uses
// m_compress itself with its settings.
bool ClsCompression::runFiles(const char* method, Way way, const XString& inPath, const XString& outPath,
                              ProgressEvent* events) {
  MethodFrame frame(*this, method);
  frame.quiet();  // until the work has begun
  m_log.LogDataX("InFilename", inPath);
  m_log.LogDataX("OutFilename", outPath);
  bool ok = false;
  // The size is the total for the progress, and asking for it first ends the call before any
  // output is touched if the input cannot be found.
  const int64_t size = FileSys::fileSizeUtf8_64(inPath.getUtf8(), &m_log, ok);
  if (!ok) return false;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  _qxIoParams io(progress.getPm());
  const uint32_t start = getTickCount();
  ok = way == Way::Compress ? m_compress.compressFile(inPath, outPath, io, m_log)
                            : m_compress.decompressFile(inPath, outPath, io, m_log);
  m_log.LogElapsedMs("compressTime", start);
  if (ok) progress.consumeRemaining(m_log);
  return frame.done(ok);
}

// Reads the source chunk by chunk and passes each to the coder. Chunks A and B, the second being
// the last, give Begin(A), More(B) and End; a source that ends with its first chunk gives Begin
// and End.
bool ClsCompression::pump(Way way, ClsStream& stream, _qxIoParams& io) {
  TolvaneCompress coder;  // of its own: what a script does in pieces goes on after the stream
  // Only the algorithm is handed on, so the new coder keeps its own default level whatever
  // DeflateLevel says.
  coder.algorithmId = m_compress.algorithmId;
  SinkOfStream sink(stream);
  DataBuffer in, packed;
  const auto pass = [&](Step step) {
    // Decompressed data can be many times larger than its chunk, so it goes to the sink as it
    // arises. Compressed output is collected for one chunk and then written.
    if (way == Way::Decompress && step == Step::Begin) return coder.beginDecompress(in, sink, io, m_log);
    if (way == Way::Decompress && step == Step::More) return coder.moreDecompress(in, sink, io, m_log);
    packed.clear();
    return dispatch(coder, way, step, in, packed, io) && sink.writeDb(packed, io, m_log);
  };
  bool ended = false;
  // The clearing also runs after the last round, before the condition is tested. End thus sees an
  // empty input; otherwise dispatch would decompress the last chunk a second time.
  for (Step step = Step::Begin; !ended; step = Step::More, in.clear()) {
    if (!stream.readSourceChunk(in, ended, io, m_log) || !pass(step)) return false;
    // A true result means that the application wants to stop. Without a monitor there is nobody to
    // ask.
    if (io.m_monitor && io.m_monitor->consumeProgress(in.getSize(), m_log))
      return refuse("Aborted by application callback.", m_log);
  }
  return pass(Step::End);
}

// Once startRunning has succeeded, endRun has to follow. It receives the result of pump, so it is
// reached after a failed or aborted transfer too.
bool ClsCompression::runStream(const char* method, Way way, ClsStream* stream, ProgressEvent* events) {
  MethodFrame frame(*this, method);
  if (!checkObjectArg(stream, m_log)) return false;
  frame.quiet();  // until the work has begun
  if (!stream->startRunning(m_log)) return false;
  // A negative length becomes a total of 0.
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, std::max<int64_t>(stream->get_Length(), 0));
  _qxIoParams io(progress.getPm());
  stream->prepareStreamBufs();
  const bool ok = stream->endRun(pump(way, *stream, io), io, m_log);
  if (ok) progress.consumeRemaining(m_log);
  return frame.done(ok);
}

// ---- methods ----

bool ClsCompression::CompressBd(ClsBinData* data, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressBd");
  return frame.done(rewrite(Way::Compress, data, events));
}

bool ClsCompression::DecompressBd(ClsBinData* data, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressBd");
  return frame.done(rewrite(Way::Decompress, data, events));
}

// The checks and steps stop at the first failure, and the result is handed over last, so a failed
// compression adds nothing to the target.
bool ClsCompression::CompressSb(ClsStringBuilder* in, ClsBinData* out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressSb");
  XString text;
  DataBuffer packed;
  return frame.done(checkObjectArg(in, m_log) && checkObjectArg(out, m_log) && in->GetAsString(text) &&
                    compress(Step::Whole, text, packed, events) && giveBytes(packed, *out));
}

// Appends the text only once all of it has been decompressed and converted.
bool ClsCompression::DecompressSb(ClsBinData* in, ClsStringBuilder* out, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressSb");
  DataBuffer packed;
  XString text;
  return frame.done(checkObjectArg(in, m_log) && checkObjectArg(out, m_log) && in->GetBinary(packed) &&
                    decompress(Step::Whole, packed, text, events) && out->Append(text));
}

bool ClsCompression::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  return runFiles("CompressFile", Way::Compress, inPath, outPath, events);
}

bool ClsCompression::CompressStream(ClsStream* stream, ProgressEvent* events) {
  return runStream("CompressStream", Way::Compress, stream, events);
}

bool ClsCompression::DecompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  return runFiles("DecompressFile", Way::Decompress, inPath, outPath, events);
}

bool ClsCompression::DecompressStream(ClsStream* stream, ProgressEvent* events) {
  return runStream("DecompressStream", Way::Decompress, stream, events);
}

bool ClsCompression::CompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressBytes");
  return frame.done(compress(Step::Whole, in, out, events));
}

bool ClsCompression::CompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressBytesENC");
  return frame.done(compress(Step::Whole, in, out, events));
}

bool ClsCompression::CompressString(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressString");
  return frame.done(compress(Step::Whole, in, out, events));
}

bool ClsCompression::CompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressStringENC");
  return frame.done(compress(Step::Whole, in, out, events));
}

bool ClsCompression::DecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressBytes");
  return frame.done(decompress(Step::Whole, in, out, events));
}

bool ClsCompression::DecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressBytesENC");
  return frame.done(decompress(Step::Whole, in, out, events));
}

bool ClsCompression::DecompressString(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressString");
  return frame.done(decompress(Step::Whole, in, out, events));
}

bool ClsCompression::DecompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "DecompressStringENC");
  return frame.done(decompress(Step::Whole, in, out, events));
}

bool ClsCompression::BeginCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginCompressBytes");
  return frame.done(compress(Step::Begin, in, out, events));
}

// The text can be shorter than the compressed bytes would give, or empty, as incomplete groups
// wait for the next piece.
bool ClsCompression::BeginCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginCompressBytesENC");
  return frame.done(compress(Step::Begin, in, out, events));
}

// This piece carries the byte order mark of the charset, if there is one, even when the text is
// empty.
bool ClsCompression::BeginCompressString(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginCompressString");
  return frame.done(compress(Step::Begin, in, out, events));
}

bool ClsCompression::BeginCompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginCompressStringENC");
  return frame.done(compress(Step::Begin, in, out, events));
}

bool ClsCompression::BeginDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginDecompressBytes");
  return frame.done(decompress(Step::Begin, in, out, events));
}

bool ClsCompression::BeginDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginDecompressBytesENC");
  return frame.done(decompress(Step::Begin, in, out, events));
}

bool ClsCompression::BeginDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginDecompressString");
  return frame.done(decompress(Step::Begin, in, out, events));
}

// Two carries are at work here: letters that do not fill a group, and bytes that do not fill a
// character.
bool ClsCompression::BeginDecompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "BeginDecompressStringENC");
  return frame.done(decompress(Step::Begin, in, out, events));
}

bool ClsCompression::MoreCompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreCompressBytes");
  return frame.done(compress(Step::More, in, out, events));
}

bool ClsCompression::MoreCompressBytesENC(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreCompressBytesENC");
  return frame.done(compress(Step::More, in, out, events));
}

bool ClsCompression::MoreCompressString(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreCompressString");
  return frame.done(compress(Step::More, in, out, events));
}

bool ClsCompression::MoreCompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreCompressStringENC");
  return frame.done(compress(Step::More, in, out, events));
}

bool ClsCompression::MoreDecompressBytes(const DataBuffer& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreDecompressBytes");
  return frame.done(decompress(Step::More, in, out, events));
}

// The text may be cut anywhere, even within a group of letters. If all of it has to wait, the call
// still succeeds and gives nothing.
bool ClsCompression::MoreDecompressBytesENC(const XString& in, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreDecompressBytesENC");
  return frame.done(decompress(Step::More, in, out, events));
}

bool ClsCompression::MoreDecompressString(const DataBuffer& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreDecompressString");
  return frame.done(decompress(Step::More, in, out, events));
}

bool ClsCompression::MoreDecompressStringENC(const XString& in, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "MoreDecompressStringENC");
  return frame.done(decompress(Step::More, in, out, events));
}

bool ClsCompression::EndCompressBytes(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndCompressBytes");
  return frame.done(compress(Step::End, DataBuffer(), out, events));
}

bool ClsCompression::EndCompressBytesENC(XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndCompressBytesENC");
  return frame.done(compress(Step::End, DataBuffer(), out, events));
}

// Passes bytes, not an empty text, so the charset step is skipped; the earlier pieces were
// converted in full.
bool ClsCompression::EndCompressString(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndCompressString");
  return frame.done(compress(Step::End, DataBuffer(), out, events));
}

// Has to be called even if the data seems complete: the last group, its padding and the text of
// modes encoded as a whole come only from here.
bool ClsCompression::EndCompressStringENC(XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndCompressStringENC");
  return frame.done(compress(Step::End, DataBuffer(), out, events));
}

bool ClsCompression::EndDecompressBytes(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndDecompressBytes");
  return frame.done(decompress(Step::End, DataBuffer(), out, events));
}

// The same call as for a series of bytes, because decompress takes the waiting letters from
// m_carryText.
bool ClsCompression::EndDecompressBytesENC(DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndDecompressBytesENC");
  return frame.done(decompress(Step::End, DataBuffer(), out, events));
}

bool ClsCompression::EndDecompressString(XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndDecompressString");
  return frame.done(decompress(Step::End, DataBuffer(), out, events));
}

// Decodes the waiting letters, decompresses them and then closes the charset conversion, in this
// order, as each step may feed the next.
bool ClsCompression::EndDecompressStringENC(XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "EndDecompressStringENC");
  return frame.done(decompress(Step::End, DataBuffer(), out, events));
}

}  // namespace tolvane
