/*
 * Hands each job to the codec that algorithmId selects, be it a whole buffer, a whole file or data
 * that comes in pieces. The calls for whole data work with locals and static functions and leave
 * no stream behind in the object. The calls for pieces keep their stream in a member that belongs
 * to the codec. They have to go begin, more as often as needed, then end, and algorithmId must
 * stay the same meanwhile, because each call reads it afresh to choose the member.
 */
#include "compress/dispatcher.h"

#include "compress/file_pair.h"
#include "compress/gzip_reader.h"
#include "compress/lzw.h"
#include "core/log/refuse.h"

namespace tolvane {

bool TolvaneCompress::refuseAlgorithm(LogBase& log) const {
  // LZW gets here only from the calls for pieces, since those for buffers and files have a case
  // for it. Any other id without a case gets the second text.
  log.LogError(algorithmId == kLzw ? "LZW begin/more/end not implemented yet."
                                   : "PPMD compression not available in 64-bit for this OS.");
  log.LogInfo("Algorithms that serve every method: deflate, zlib, bz2, none");
  return false;
}

static bool refuseWithoutBegin(LogBase& log) { return refuse("No decompression in pieces has begun.", log); }

template <class Code>
static bool onFiles(const XString& inPath, const XString& outPath, LogBase& log, Code code) {
  FilePair files;
  files.input.m_progressByBytes = true;
  // The result of code is an argument of end, so end also runs after code has failed. If open
  // fails, neither runs.
  return files.open(inPath.getUtf8(), outPath.getUtf8(), log) && files.end(code(files.input, files.output), log);
}

bool TolvaneCompress::compressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      // Here and in the calls below, kNone appends to what out already holds.
      return out.appendDb(in);
    case kDeflate:
    case kZlib:
      return TolvaneDeflate::deflateDb(algorithmId == kZlib, in, out, deflateLevel, io.m_monitor, log);
    case kGzip:
      return TolvaneDeflate::gzipDb(in, deflateLevel, out, log, io.m_monitor);
    case kBzip2:
      return TolvaneBzip2().compressDb(in, out, log, io.m_monitor);
    case kLzw:
      return TolvaneLzw::compressDb(in, out, io, log);
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::decompressDb(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      return out.appendDb(in);
    case kDeflate:
    case kZlib: {
      InflateReport report;
      // Empty input succeeds at once and leaves out as it was, without asking the report.
      // Otherwise inflateDb has to succeed first, as it fills in the report that is then checked.
      return in.isEmpty() || (TolvaneDeflate::inflateDb(algorithmId == kZlib, in, out, false, io, log, &report) &&
                              report.checkFinished(log));
    }
    case kGzip:
      return GzipReader(io, log).gunzipDb(in, out);
    case kBzip2: {
      // A named object, because wasComplete has to ask the same one that did the decompressing.
      TolvaneBzip2 bzip2;
      return bzip2.decompressDb(in, out, log, io.m_monitor) && bzip2.wasComplete(log);
    }
    case kLzw:
      return TolvaneLzw::decompressDb(in, out, io, log);
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::compressFile(const XString& inPath, const XString& outPath, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kDeflate:
    case kZlib:
      return TolvaneDeflate::deflateFile(algorithmId == kZlib, inPath, outPath, deflateLevel, io.m_monitor, log);
    case kGzip:
      return TolvaneDeflate::gzipFile(inPath.getUtf8(), outPath.getUtf8(), io.m_monitor, log);
    case kNone:
    case kBzip2:
    case kLzw:
      // One lambda serves three algorithms, so it looks at algorithmId again; what is left after
      // the two tests is bzip2. Capturing by reference is fine, as onFiles calls it before it
      // returns.
      return onFiles(inPath, outPath, log, [&](DataSource& in, _qxOutput& out) {
        if (algorithmId == kNone) return in.copyToOutput(out, nullptr, io, MaxWait::hours(), log);
        if (algorithmId == kLzw) return TolvaneLzw::compressSource(in, out, false, io, log);
        return TolvaneBzip2().compressSource(in, out, log, io.m_monitor);
      });
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::decompressFile(const XString& inPath, const XString& outPath, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      // Without compression both directions are the same copy. algorithmId is still kNone there,
      // so the call ends in copyToOutput.
      return compressFile(inPath, outPath, io, log);
    case kDeflate:
    case kZlib: {
      InflateReport report;
      // Unlike decompressDb, this makes no exception for empty input: an empty file goes to
      // inflateFile like any other.
      return TolvaneDeflate::inflateFile(algorithmId == kZlib, inPath, outPath, false, io.m_monitor, log, &report) &&
             report.checkFinished(log);
    }
    case kGzip:
    case kBzip2:
    case kLzw:
      return onFiles(inPath, outPath, log, [&](DataSource& in, _qxOutput& out) {
        if (algorithmId == kGzip) return GzipReader(io, log).gunzipSource(in, out);
        if (algorithmId == kLzw) return TolvaneLzw::decompressSource(in, out, false, io, log);
        TolvaneBzip2 bzip2;
        return bzip2.decompressSource(in, out, log, io.m_monitor) && bzip2.wasComplete(log);
      });
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::beginCompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kDeflate:
      return m_deflate.beginDeflateDb(in, out, log, io.m_monitor);
    case kZlib:
      // beginZlibDeflate takes no input, so the first piece goes through moreCompress, which is
      // skipped when there is nothing to pass on. Gzip below makes that call even for an empty
      // piece.
      return m_deflate.beginZlibDeflate(out, log) && (in.isEmpty() || moreCompress(in, out, io, log));
    case kGzip:
      return m_gzipWriter.begin(out, log) && moreCompress(in, out, io, log);
    case kBzip2:
      return m_bzip2Writer.beginCompressDb(in, out, log, io.m_monitor);
    default:
      // kNone has nothing to set up, so its first piece is like any later one. Ids that can't work
      // in pieces are refused there too.
      return moreCompress(in, out, io, log);
  }
}

bool TolvaneCompress::moreCompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      return out.appendDb(in);
    case kDeflate:
      return m_deflate.moreDeflateDb(in, out, log, io.m_monitor);
    case kZlib:
      return m_deflate.moreDeflateFlushed(in, false, out, log, io.m_monitor);
    case kGzip:
      return m_gzipWriter.more(in.getData(), in.getSize(), out, log, io.m_monitor);
    case kBzip2:
      return m_bzip2Writer.moreCompressDb(in, out, log, io.m_monitor);
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::endCompress(DataBuffer& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      // moreCompress has already appended every piece, so nothing is held back.
      return true;
    case kDeflate:
      return m_deflate.endDeflate(out, log, io.m_monitor);
    case kZlib:
      // In the zlib format the Adler checksum follows the deflate data, so the trailer is written
      // last, and only if the data was ended successfully.
      return m_deflate.endDeflate(out, log, io.m_monitor) && m_deflate.writeAdlerTrailer(out, log);
    case kGzip:
      return m_gzipWriter.end(out, log, io.m_monitor);
    case kBzip2:
      return m_bzip2Writer.endCompressDb(out, log, io.m_monitor);
    default:
      return refuseAlgorithm(log);
  }
}

bool TolvaneCompress::beginDecompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  // The sink lives for this call only; what has to last between pieces is in the codec members.
  OutputDataBuffer sink(out);
  return beginDecompress(in, sink, io, log);
}

bool TolvaneCompress::moreDecompress(const DataBuffer& in, DataBuffer& out, _qxIoParams& io, LogBase& log) {
  OutputDataBuffer sink(out);
  return moreDecompress(in, sink, io, log);
}

bool TolvaneCompress::beginDecompress(const DataBuffer& in, _qxOutput& out, _qxIoParams& io, LogBase& log) {
  // The begin calls for deflate and bzip2 write to a DataBuffer, whereas out is a _qxOutput. They
  // are therefore started with no input and a buffer that is thrown away, and moreDecompress then
  // sends the real first piece to out.
  const DataBuffer nothing;
  DataBuffer noOutput;
  bool begun = true;
  if (algorithmId == kDeflate || algorithmId == kZlib)
    begun = m_deflate.beginInflateDb(algorithmId == kZlib, nothing, noOutput, log, nullptr);
  // emplace replaces a reader left over from an earlier stream, so a new begin works even if that
  // one was never ended.
  if (algorithmId == kBzip2) begun = m_bzip2Reader.emplace().beginDecompressDb(nothing, noOutput, log, nullptr);
  if (algorithmId == kGzip) m_gzipReader.begin({});
  // If a codec could not begin, in is not touched. For ids that can't work in pieces begun is
  // still true, and moreDecompress refuses them.
  return begun && moreDecompress(in, out, io, log);
}

bool TolvaneCompress::moreDecompress(const DataBuffer& in, _qxOutput& out, _qxIoParams& io, LogBase& log) {
  switch (algorithmId) {
    case kNone:
      return out.writeDb(in, io, log);
    case kDeflate:
    case kZlib:
      return m_deflate.moreInflate(in.getData(), in.getSize(), out, log, io.m_monitor);
    case kGzip:
      return m_gzipReader.more(in.getData(), in.getSize(), out, io, log);
    case kBzip2: {
      // The reader takes a data source, so each piece is wrapped in one of its own. The reader
      // itself carries the state from piece to piece.
      MemoryDataSource source;
      source.initializeMemSource(in.getData(), in.getSize());
      // There is no reader before begin, nor after endDecompress.
      return m_bzip2Reader ? m_bzip2Reader->moreDecompressSource(source, out, log, io.m_monitor)
                           : refuseWithoutBegin(log);
    }
    default:
      return refuseAlgorithm(log);
  }
}

// It is given no output, so all decompressed data has to be written by the begin and more calls.
// What remains is to judge whether the stream was whole.
bool TolvaneCompress::endDecompress(LogBase& log) {
  switch (algorithmId) {
    case kNone:
      return true;
    case kDeflate:
    case kZlib:
      // A false from endInflate is reported as a missing begin; only after a true is completeness
      // asked for.
      return m_deflate.endInflate() ? m_deflate.inflatedCompletely(log) : refuseWithoutBegin(log);
    case kGzip:
      return m_gzipReader.end(log);
    case kBzip2: {
      if (!m_bzip2Reader) return refuseWithoutBegin(log);
      // The result is kept in ok because the reset destroys the reader that wasComplete asks. The
      // reset also follows a failure, so another more or end is refused until the next begin.
      const bool ok = m_bzip2Reader->endDecompress(log) && m_bzip2Reader->wasComplete(log);
      m_bzip2Reader.reset();
      return ok;
    }
    default:
      return refuseAlgorithm(log);
  }
}

}  // namespace tolvane
