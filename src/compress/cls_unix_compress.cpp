/*
 * Turns files, bytes and text into Unix .Z data and back. The public methods pass their input and
 * output to `compress` or `uncompress`, which hand the LZW step as a lambda to `run`; that one
 * opens both ends, drives the progress and closes up. Text is converted in memory, before
 * compression or after decompression. Decompression also accepts gzip data, which it tries when
 * the LZW decoder fails before any output. Nothing about the data is kept in the object between
 * calls.
 */
#include "compress/cls_unix_compress.h"

#include "compress/file_pair.h"
#include "compress/gzip_reader.h"
#include "compress/lzw.h"
#include "text/charset.h"
#include "text/encoding_convert.h"

namespace tolvane {

ClsUnixCompress* ClsUnixCompress::createNew() { return new (std::nothrow) ClsUnixCompress; }

bool ClsUnixCompress::run(bool packed, const auto& in, auto& out, ProgressEvent* events, auto code) {
  // The type of `in` and `out` selects what is opened: an `XString` is the path of a file, a
  // `DataBuffer` is memory.
  CodecEnds ends;
  // The input comes first, so that an input that can't be opened leaves the output untouched.
  if (!ends.openInput(in, m_log) || !ends.openOutput(out, m_log)) return false;
  if (packed) ends.expectDecompressed(m_log);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, ends.inputSize(m_log));
  _qxIoParams io(progress.getPm());
  // `ends.end` is given the result of the coder even when it is false, so the output is ended in
  // both cases. The rest of the progress is reported only after success.
  if (!ends.end(code(ends.input(), ends.output(), io), m_log)) return false;
  progress.consumeRemaining(m_log);
  return true;
}

bool ClsUnixCompress::compress(const auto& in, auto& out, ProgressEvent* events) {
  return run(false, in, out, events, [&](DataSource& source, _qxOutput& sink, _qxIoParams& io) {
    return TolvaneLzw::compressSource(source, sink, true, io, m_log);
  });
}

bool ClsUnixCompress::compressText(const XString& text, const XString& charsetName, auto& out) {
  _qxCharset charset;
  charset.setByName(charsetName.getUtf8());
  DataBuffer bytes;
  // The text is compressed from a buffer in the given charset. The .Z data does not name that
  // charset, so the reader of the text must know it.
  return getStringBytesInCharset(charset, text, bytes, true, false, m_log) && compress(bytes, out, nullptr);
}

bool ClsUnixCompress::uncompress(const auto& in, auto& out, const char* failure, ProgressEvent* events) {
  return run(true, in, out, events, [&](DataSource& source, _qxOutput& sink, _qxIoParams& io) {
    if (TolvaneLzw::decompressSource(source, sink, true, io, m_log)) return true;
    // This is logged before the gzip attempt, so the error can stand in the log of a call that
    // succeeds in the end.
    m_log.LogError(failure);
    // The second attempt needs an untouched output: after, say, 4096 bytes from the LZW decoder,
    // gzip output would land behind them. After a failed write a second attempt would be of no use
    // either.
    if (sink.m_bytesWritten || sink.m_failed) return false;  // it was .Z data, and what could be decoded stays
    m_log.LogInfo("Checking to see if this is really GZip data..");
    // The LZW decoder has already read from the source, and the gzip header stands at its very
    // beginning.
    source.rewind();
    // The reader is a temporary, so the name and time in the gzip header are dropped.
    if (!GzipReader(io, m_log).gunzipSource(source, sink)) return false;
    m_log.LogInfo("Successfully ungzipped data.");
    return true;
  });
}

bool ClsUnixCompress::uncompressText(const auto& in, const XString& charset, XString& out, const char* failure,
                                     ProgressEvent* events) {
  DataBuffer bytes, utf8;
  // Returning here leaves `out` as it was; partly decoded bytes are not turned into text.
  if (!uncompress(in, bytes, failure, events)) return false;
  // The result of the conversion is passed over on purpose, so bytes that are wrong for the
  // charset do not make the call fail.
  EncodingConvert()
      .convertFromCharset(charset.getUtf8(), CodePage::utf8, bytes.getData(), bytes.getSize(), utf8, m_log)
      .anyway();
  return out.takeUtf8Db(utf8);
}

bool ClsUnixCompress::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressFile");
  frame.log.LogDataX("inputFile", inPath);
  frame.log.LogDataX("outputFile", outPath);
  // The path goes back into an `XString`, because `run` knows a file by that type.
  XString path;
  path.setFromUtf8(outputPathFor(inPath, outPath, ".Z").c_str());
  return frame.done(compress(inPath, path, events));
}

bool ClsUnixCompress::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "CompressFileToMem");
  return frame.done(compress(inPath, out, events));
}

bool ClsUnixCompress::CompressMemory(const DataBuffer& in, DataBuffer& out) {
  MethodFrame frame(*this, "CompressMemory");
  return frame.done(compress(in, out, nullptr));
}

bool ClsUnixCompress::CompressMemToFile(const DataBuffer& in, const XString& outPath) {
  MethodFrame frame(*this, "CompressMemToFile");
  // `outPath` is used as given, without `outputPathFor`, since there is no input path to derive a
  // name from.
  return frame.done(compress(in, outPath, nullptr));
}

bool ClsUnixCompress::CompressString(const XString& text, const XString& charset, DataBuffer& out) {
  MethodFrame frame(*this, "CompressString");
  frame.quiet();
  return compressText(text, charset, out);
}

bool ClsUnixCompress::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath) {
  MethodFrame frame(*this, "CompressStringToFile");
  return frame.done(compressText(text, charset, outPath));
}

bool ClsUnixCompress::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFile");
  frame.log.LogDataX("inPath", inPath);
  frame.log.LogDataX("outPath", outPath);
  XString path;
  path.setFromUtf8(outputPathFor(inPath, outPath, "").c_str());
  // The number in the message is different in each public method that decompresses, so the log
  // shows which one was called. Keep them distinct.
  return frame.done(uncompress(inPath, path, "Invalid compressed data (6)", events));
}

bool ClsUnixCompress::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFileToMem");
  return frame.done(uncompress(inPath, out, "Invalid compressed data (2)", events));
}

bool ClsUnixCompress::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                             ProgressEvent* events) {
  MethodFrame frame(*this, "UncompressFileToString");
  frame.log.LogDataX("inPath", inPath);
  frame.log.LogDataX("charset", charset);
  return frame.done(uncompressText(inPath, charset, out, "Invalid compressed data (1)", events));
}

bool ClsUnixCompress::UncompressMemory(const DataBuffer& in, DataBuffer& out) {
  MethodFrame frame(*this, "UncompressMemory");
  // Unlike `UncompressString`, this can return false and still leave in `out` the bytes decoded up
  // to the damage.
  return frame.done(uncompress(in, out, "Invalid compressed data (5)", nullptr));
}

bool ClsUnixCompress::UncompressMemToFile(const DataBuffer& in, const XString& outPath) {
  MethodFrame frame(*this, "UncompressMemToFile");
  frame.log.LogDataX("outPath", outPath);
  return frame.done(uncompress(in, outPath, "Invalid compressed data (4)", nullptr));
}

bool ClsUnixCompress::UncompressString(const DataBuffer& in, const XString& charset, XString& out) {
  MethodFrame frame(*this, "UncompressString");
  return frame.done(uncompressText(in, charset, out, "Invalid compressed data (3)", nullptr));
}

}  // namespace tolvane
