// Charset: the conversion of files, of any size.
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/staged_file.h"
#include "text/cls_charset.h"
#include "text/encoding_stream.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

// In bytes: a file of 9999999 is read whole, one of 10000000 goes through `streamFile`. Streamed
// files are not kept for `SaveLast`, as they would have to be held in memory.
constexpr int64_t kSmallestStreamedFile = 10000000;
constexpr uint32_t kPieceSize = 128000;

// Moves the file through piece by piece. The result is false only when reading or writing fails;
// lost characters merely turn `isWhole` false, so the caller has to look at both.
bool pump(TolvaneHandle& in, EncodingStream& stream, StagedFile& out, std::string_view mark, bool& isWhole,
          LogBase& log) {
  DataBuffer piece, converted;
  // One buffer serves for all pieces, so `piece` must not grow inside the loop. The pointer is
  // null when there is no memory, which the loop tests before reading.
  uint8_t* const bytes = piece.getAppendPtr(kPieceSize);
  for (bool atEnd = false; !atEnd; converted.clear()) {
    uint32_t size = 0;
    if (!bytes || !in.readBytes(bytes, kPieceSize, size, atEnd, log))
      return refuse("Failed to read complete file", log);
    // `atEnd` tells the stream whether more follows, as a piece may end in the middle of a
    // character.
    isWhole &= stream.convert(bytes, size, atEnd, converted, log);
    // The mark belongs before the first piece only. It is emptied right after, and since any text
    // starts with an empty one, later pieces pass this test untouched.
    if (!converted.view().starts_with(mark)) converted.prepend(mark.data(), mark.size());
    mark = {};
    if (!out.writeDbPM(converted, nullptr, log)) return refuse("Failed to write output file", log);
  }
  return true;
}

constexpr const char* kWouldLose = "The file stays as it is. Choose ErrorAction, or write another file.";

}  // namespace

std::string_view ClsCharset::byteOrderMark() const { return byteOrderMarkOf(m_to.codePage); }

bool ClsCharset::saveFile(const XString& path, std::string_view mark, const DataBuffer& bytes, LogBase& log) {
  DataBuffer header;
  // Bytes that bring the mark along do not get a second one. With an empty `mark` the header stays
  // empty too.
  if (!bytes.view().starts_with(mark)) header.append(mark);
  if (FileSys::writeFileWithHeader(path.getUtf8(), header, bytes, &log)) return true;
  return refuse("Failed to write output file", "filename", path, log);
}

bool ClsCharset::ConvertFile(const XString& inPath, const XString& outPath) {
  MethodFrame frame(*this, "ConvertFile");
  return frame.done(convertFile(inPath, outPath, true, frame.log));
}

bool ClsCharset::ConvertFileNoPreamble(const XString& inPath, const XString& outPath) {
  MethodFrame frame(*this, "ConvertFileNoPreamble");
  return frame.done(convertFile(inPath, outPath, false, frame.log));
}

bool ClsCharset::convertFile(const XString& inPath, const XString& outPath, bool withMark, LogBase& log) {
  log.LogDataUint32("FromCodePage", m_from.codePage);
  log.LogDataUint32("ToCodePage", m_to.codePage);
  bool hasSize = false;
  const int64_t size = FileSys::fileSizeUtf8_64(inPath.getUtf8(), &log, hasSize);
  if (!hasSize) return refuse("Failed to get file size.", log);
  log.LogDataInt64("FileSize", size);
  // Asked before either path below opens or writes the output file.
  if (!canConvert(m_from.codePage, log)) return false;
  const std::string_view mark = withMark ? byteOrderMark() : std::string_view();
  if (size >= kSmallestStreamedFile) return streamFile(inPath, outPath, mark, log);

  DataBuffer input, output;
  if (!loadFile(inPath, input, "Failed to load input file", log)) return false;
  const bool isWhole = convert(m_from.codePage, m_to.codePage, input.view(), output, log);
  // A loss stops the work only when the input itself would be overwritten and no `ErrorAction` is
  // set. Otherwise the rest is still written, and `isAsWished` decides at the end what is
  // reported.
  if (!isWhole) {
    log.LogDataX("filename", inPath);
    if (mustStay(inPath, outPath)) return refuse(kWouldLose, log);
  }
  const bool isCopy = output.view() == input.view();  // a PDF file stays as it is
  // `canReplace` must come before the write, `isAsWished` after it. With an é going to ASCII and
  // `ErrorAction` 0, another output file is written without the é and the result is false; with
  // `ErrorAction` 2 it is true.
  return (isCopy || canReplace(inPath, outPath, m_from.codePage, input, log)) &&
         saveFile(outPath, mark, output, log) && isAsWished(isWhole);
}

// Some charsets have a name but no table. A file must not be replaced by the nothing that comes of them.
bool ClsCharset::canConvert(uint32_t from, LogBase& log) const {
  DataBuffer sample, converted;
  // Sends the letter "a", two bytes of UTF-16, through `from` and on to the target. Plain
  // converters do this, so the script's error settings have no say. Equal code pages need no table
  // and pass at once.
  return from == m_to.codePage ||
         (EncodingConvert().EncConvert(CodePage::utf16le, from, u"a", 2, sample, log) &&
          EncodingConvert().EncConvert(from, m_to.codePage, sample.getData(), sample.getSize(), converted, log)) ||
         refuse("There is no conversion between these charsets.", log);
}

// What the target lacks may be missing only where the script has said what becomes of it.
bool ClsCharset::isAsWished(bool isWhole) const { return isWhole || m_errorAction != 0; }

// In place, letters that are lost are lost for good.
bool ClsCharset::mustStay(const XString& inPath, const XString& outPath) const {
  // `isAsWished(false)` asks whether a loss would be unwelcome, which is so as long as
  // `ErrorAction` is 0.
  return !isAsWished(false) && FileSys::isSameFile(inPath.getUtf8(), outPath.getUtf8());
}

// A file may be in another charset than its reader believes. No conversion fails for that.
bool ClsCharset::canReplace(const XString& inPath, const XString& outPath, uint32_t from, const DataBuffer& bytes,
                            LogBase& log) const {
  // `verify` runs a whole conversion, so it comes after the cheaper tests, and just for a file
  // replaced in place without an `ErrorAction`.
  return from == m_to.codePage || !mustStay(inPath, outPath) || verify(from, bytes, log) || refuse(kWouldLose, log);
}

bool ClsCharset::streamFile(const XString& inPath, const XString& outPath, std::string_view mark, LogBase& log) const {
  log.LogError("Streaming file...");
  TolvaneHandle in;
  uint32_t error = 0;
  if (!FileSys::openForReadInto(in, inPath.getUtf8(), error, log)) return refuse("Failed to open input file", log);
  StagedFile out;
  if (!out.begin(outPath, inPath, log)) return refuse("Failed to create output file", log);

  EncodingConvert converter = newConverter();
  EncodingStream stream(converter, m_from.codePage, m_to.codePage);
  bool isWhole = true;
  const bool ok = pump(in, stream, out, mark, isWhole, log);
  // Taken before unreadable source bytes are counted in. Those do not make the result false, as in
  // `ConvertData`, but together with lost characters they forbid replacing the input in the test
  // below.
  const bool passes = isAsWished(isWhole);
  isWhole &= !stream.hasUnconvertible();
  if (!isWhole) logLoss(log);
  if (!isWhole && mustStay(inPath, outPath)) return refuse(kWouldLose, log);
  // Nothing is committed after a failed read or write. A file that lost characters is committed
  // all the same, and `passes` reports it.
  return ok && (out.commit(log) || refuse("Failed to write output file", log)) && passes;
}

}  // namespace tolvane
