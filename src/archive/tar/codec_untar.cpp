// The methods of Gzip and UnixCompress that extract Tar archives.
#include "archive/tar/tar_stream.h"
#include "compress/cls_gzip.h"
#include "compress/cls_unix_compress.h"
#include "io/file_sys.h"

namespace tolvane {

// Opens the archive before it makes the target folder, so that a path that can't be opened leaves
// no new folder behind. Each failure is logged together with the path that caused it, and the
// callers then just return false.
static bool openAndPrepare(FileDataSource& source, const UntarOptions& options, LogBase& log) {
  source.m_progressByBytes = true;
  if (!source.openDataSourceFileUtf8(options.archivePath.c_str(), log)) {
    log.LogError("Failed to open file");
    log.LogData("filename", options.archivePath.c_str());
    return false;
  }
  // An empty name below the target folder stands for that folder itself.
  if (TargetFolder(options.directory).makeDirectory("", log)) return true;
  log.LogError("Failed to set or create directory to untar root");
  log.LogData("untarRoot", options.directory.c_str());
  return false;
}

static UntarOptions optionsFor(const XString& path, const XString& directory, bool noAbsolute) {
  return {.directory = directory.getUtf8(), .archivePath = path.getUtf8(), .noAbsolutePaths = noAbsolute};
}

// Checks source and folder first, then lets `StreamingUntar` unpack and extract in one pass,
// straight from the file.
bool ClsGzip::UnTarGz(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events) {
  MethodFrame frame(*this, "UnTarGz");
  frame.log.LogData("filename", path.getUtf8());
  frame.log.LogData("untarDir", directory.getUtf8());
  frame.log.LogDataLong("noAbsolute", noAbsolute);
  const UntarOptions options = optionsFor(path, directory, noAbsolute);
  FileDataSource source;
  if (!openAndPrepare(source, options, frame.log)) return false;
  // The total is the size of the compressed file, since the source counts progress by the bytes
  // that are read from it.
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(frame.log));
  StreamingUntar untar(options, progress.getPm(), frame.log);
  const bool ok =
      untar.unTarGz(source, "(unTarGz) ", {"unTarGz inflate failed (1)", "Untar failed, possible corrupt .gz file."});
  // Done before the result is looked at: a header that was read is taken over even if extracting
  // failed later. Without one, the properties stay as they are.
  if (untar.gzipHeader()) takeProperties(*untar.gzipHeader());
  if (ok) progress.consumeRemaining(frame.log);
  return frame.done(ok);
}

// Runs the same steps as `UnTarGz`, but there is no header whose properties could be taken over.
bool ClsUnixCompress::UnTarZ(const XString& path, const XString& directory, bool noAbsolute, ProgressEvent* events) {
  MethodFrame frame(*this, "UnTarZ");
  frame.log.LogDataX("inPath", path);
  frame.log.LogDataX("untarRoot", directory);
  frame.log.LogDataLong("bNoAbsolute", noAbsolute);
  const UntarOptions options = optionsFor(path, directory, noAbsolute);
  FileDataSource source;
  if (!openAndPrepare(source, options, frame.log)) return false;
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(frame.log));
  // A failure leaves here, so the remaining progress is used up only after a success.
  if (!StreamingUntar(options, progress.getPm(), frame.log).unTarZ(source, "Invalid compressed data (7)")) return false;
  progress.consumeRemaining(frame.log);
  return frame.done(true);
}

}  // namespace tolvane
