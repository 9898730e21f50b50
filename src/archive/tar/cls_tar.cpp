/*
 * Keeps the settings and inputs of a Tar object and passes them to the code that writes and reads
 * archives. The Add methods gather files and folders in m_inputs, and the three WriteTar methods
 * hand a copy of them to writeTar. Reading from a path goes through readFile, which opens the
 * source, sets up progress and calls back: plain archives are then parsed by _untar or listed,
 * compressed ones go through StreamingUntar. The helpers write to m_log, within the MethodFrame
 * that the public method opened.
 */
#include "archive/tar/cls_tar.h"

#include "archive/tar/deb.h"
#include "archive/tar/tar_listing.h"
#include "archive/tar/tar_stream.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_sys.h"
#include "platform/system.h"

namespace tolvane {

// Any negative number means that no mode was chosen, while 0 is a mode like others.
static std::optional<uint32_t> ifSet(int32_t mode) { return mode < 0 ? std::nullopt : std::optional(uint32_t(mode)); }

ClsTar::ClsTar() {
  // The name of the current user is the default for the group as well.
  StringBuffer user;
  getUserName(user);
  m_userName = m_groupName = user.view();
}

// Gives null when memory runs out, where a plain new would throw.
ClsTar* ClsTar::createNew() { return new (std::nothrow) ClsTar; }

// ---- properties ----

void ClsTar::getText(const std::string& member, XString& out) {
  // The lock keeps another thread from changing the string through putText while it is copied.
  CritSecExitor lock(this);
  out.setFromUtf8N(member.data(), member.size());
}

void ClsTar::putText(std::string& member, const XString& text) {
  CritSecExitor lock(this);
  member = text.view();
}

static const char* nameOf(TarFormat format) {
  return format == TarFormat::Pax ? "pax" : format == TarFormat::Ustar ? "ustar" : "gnu";
}

void ClsTar::get_WriteFormat(XString& out) {
  CritSecExitor lock(this);
  out.setFromUtf8(nameOf(m_format));
}

void ClsTar::put_WriteFormat(const XString& name) {
  CritSecExitor lock(this);
  const auto is = [&](const char* word) { return sameNoCase(trimmedView(name.view()), word); };
  // Case and surrounding space do not matter, so " POSIX " gives Pax. A word not known here is no
  // error but chooses Gnu.
  m_format = is("pax") || is("posix") ? TarFormat::Pax : is("ustar") || is("star") ? TarFormat::Ustar : TarFormat::Gnu;
}

void ClsTar::put_DirPrefix(const XString& prefix) {
  CritSecExitor lock(this);
  // Drops slashes at the end: in "a/b//" the last other character is at 2, so 3 characters stay.
  // If there is none, npos + 1 wraps to 0 and the prefix becomes empty.
  m_inputs.dirPrefix = prefix.view().substr(0, prefix.view().find_last_not_of('/') + 1);
}

int32_t ClsTar::get_NumDirRoots() {
  CritSecExitor lock(this);
  return int32_t(m_inputs.roots.size());
}

// ---- writing ----

bool ClsTar::AddFile(const XString& path) {
  MethodFrame frame(*this, "AddFile");
  frame.quiet();
  // The path is not looked at yet, so a file that does not exist is accepted here. The empty
  // second string means that no name in the archive was given, as AddFile2 does.
  m_inputs.files.push_back({path.getUtf8(), {}});
  return true;
}

bool ClsTar::AddFile2(const XString& path, const XString& pathInTar) {
  MethodFrame frame(*this, "AddFile2");
  frame.quiet();
  m_inputs.files.push_back({path.getUtf8(), pathInTar.getUtf8()});
  return true;
}

bool ClsTar::addRoot(const char* prefix, const XString& path) {
  m_log.LogDataX("dirPath", path);
  // Set before the check, so it stays false even when the path is refused.
  m_inputs.mayBeEmpty = false;
  bool failed = false;
  if (!FileSys::IsExistingDirectory(path, failed, &m_log)) return refuse("Not a directory.", m_log);
  m_inputs.roots.push_back({prefix, path.getUtf8()});
  return true;
}

bool ClsTar::AddDirRoot(const XString& path) {
  MethodFrame frame(*this, "AddDirRoot");
  return frame.done(addRoot("", path));
}

bool ClsTar::AddDirRoot2(const XString& prefix, const XString& path) {
  MethodFrame frame(*this, "AddDirRoot2");
  frame.log.LogDataX("pathPrefix", prefix);
  return frame.done(addRoot(prefix.getUtf8(), path));
}

bool ClsTar::GetDirRoot(int32_t index, XString& out) {
  MethodFrame frame(*this, "GetDirRoot");
  // The index is signed, so both bounds are needed before the vector is touched: with two roots, 0
  // and 1 pass.
  if (index >= 0 && index < get_NumDirRoots()) return frame.done(out.setFromUtf8(m_inputs.roots[index].path.c_str()));
  frame.log.LogError("Index out of range");
  frame.log.LogDataLong("index", index);
  return false;
}

// The common part of the three WriteTar methods, which differ in the compression and in the tag
// under which the path is logged.
bool ClsTar::write(const char* pathTag, const XString& path, TarCompression compression, ProgressEvent* events) {
  m_log.LogData("tarFormat", nameOf(m_format));
  m_log.LogDataX(pathTag, path);
  const TarWriteOptions options{.format = m_format,
                                .compression = compression,
                                .filter = filter(),
                                .dirMode = ifSet(m_dirMode),
                                .fileMode = ifSet(m_fileMode),
                                .scriptFileMode = ifSet(m_scriptFileMode),
                                .userId = uint32_t(m_userId),
                                .groupId = uint32_t(m_groupId),
                                .userName = m_userName,
                                .groupName = m_groupName};
  TarInputs inputs = m_inputs;  // a callback may add more
  inputs.dropRepeated();        // by a program that names them before each archive
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale);
  if (!writeTar(inputs, options, path.getUtf8(), progress.getPm(), m_log)) return false;
  // Reached only after success, so a failed write leaves the progress where it stopped.
  progress.consumeRemaining(m_log);
  return true;
}

bool ClsTar::WriteTar(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "WriteTar");
  return frame.done(write("outputFile", path, TarCompression::None, events));
}

bool ClsTar::WriteTarGz(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "WriteTarGz");
  return frame.done(write("tarGzFilePath", path, TarCompression::Gzip, events));
}

bool ClsTar::WriteTarBz2(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "WriteTarBz2");
  return frame.done(write("tarBz2FilePath", path, TarCompression::Bzip2, events));
}

bool ClsTar::CreateDeb(const XString& controlPath, const XString& dataPath, const XString& packagePath) {
  MethodFrame frame(*this, "CreateDeb");
  return frame.done(writeDebianPackage(controlPath, dataPath, packagePath, frame.log));
}

// ---- reading ----

UntarOptions ClsTar::untarOptions(const char* archivePath) {
  // listing points at a member of this object, so the options must not outlive it. It is null
  // unless a listing is to be captured.
  return {.directory = m_untarFromDir,
          .charset = m_charset,
          .archivePath = archivePath,
          .filter = filter(),
          .noAbsolutePaths = m_noAbsolutePaths,
          .discardPaths = m_untarDiscardPaths,
          .suppressOutput = m_suppressOutput,
          .debugLog = m_untarDebugLog,
          .maxCount = m_untarMaxCount,
          .listing = m_captureXmlListing ? &m_xmlListing : nullptr};
}

// Opens the file and calls read with the source, its size and the monitor. False comes back if the
// file does not open or if read says so, and the remaining progress is consumed only on success.
bool ClsTar::readFile(const XString& path, ProgressEvent* events, auto read) {
  FileDataSource source;
  if (!source.openDataSourceFile(path, m_log)) return false;
  // Progress is counted in bytes of the source, which is why the file size is the total given to
  // the monitor.
  source.m_progressByBytes = true;
  const int64_t size = source.getFileSize64(m_log);
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, size);
  if (!read(source, size, progress.getPm())) return false;
  progress.consumeRemaining(m_log);
  return true;
}

int32_t ClsTar::_untar(DataSource& source, int64_t size, const UntarOptions& options, ProgressMonitor* monitor) {
  LogContextExitor context(m_log, "_untar");
  if (m_log.m_verboseLogging) {
    m_log.LogData("mustMatch", m_mustMatch.c_str());
    m_log.LogData("mustNotMatch", m_mustNotMatch.c_str());
  }
  m_log.LogData("UntarFromDir", m_untarFromDir.c_str());
  if (!options.suppressOutput && !m_mustMatch.empty()) m_log.LogData("matchPattern", m_mustMatch.c_str());
  TarExtractor extractor(TarParser::Mode::Whole, options, monitor, m_log);
  // close is called with the outcome of readAll, so the extractor is closed after a failure too.
  // The result -1 tells a failure from an archive in which nothing matched, which gives 0.
  return extractor.close(extractor.readAll(source, size, monitor)) ? extractor.count() : -1;
}

int32_t ClsTar::untarFile(const XString& path, bool extract, ProgressEvent* events) {
  UntarOptions options = untarOptions(path.getUtf8());
  // Only ever adds suppression: without extract nothing is put out, and with it the object's own
  // setting still holds.
  options.suppressOutput |= !extract;
  // Stays -1 if the file cannot be opened, because the lambda then never runs. For that reason the
  // result of readFile itself is not needed.
  int32_t count = -1;
  readFile(path, events, [&](DataSource& source, int64_t size, ProgressMonitor* monitor) {
    const uint32_t start = getTickCount();
    count = _untar(source, size, options, monitor);
    m_log.LogElapsedMs("untar", start);
    m_log.LogDataLong("untarCount", count);
    // A count of 0 is a success too, so readFile goes on to consume the remaining progress.
    return count >= 0;
  });
  return count;
}

int32_t ClsTar::Untar(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "Untar");
  const int32_t count = untarFile(path, true, events);
  // The frame gets success or failure, the caller the count, with -1 for failure.
  frame.done(count >= 0);
  return count;
}

bool ClsTar::VerifyTar(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "VerifyTar");
  frame.log.LogDataX("filepath", path);
  // Parses the whole archive as Untar does, with output suppressed. An archive without entries
  // passes, since its count is 0.
  return frame.done(untarFile(path, false, events) >= 0);
}

int32_t ClsTar::UntarFromMemory(const DataBuffer& archive, ProgressEvent* events) {
  MethodFrame frame(*this, "UntarFromMemory");
  frame.quiet();
  MemoryDataSource source;
  source.initializeMemSource(archive.getData(), archive.getSize());
  ProgressMonitorPtr progress(events, m_heartbeatMs, m_percentDoneScale, archive.getSize());
  // There is no file, so the options are made without an archive path. The length in memory serves
  // both as the size to parse and as the total for progress.
  const int32_t count = _untar(source, archive.getSize(), untarOptions(), progress.getPm());
  if (count >= 0) progress.consumeRemaining(frame.log);
  return count;
}

bool ClsTar::UntarFirstMatchingToMemory(const DataBuffer& archive, const XString& pattern, DataBuffer& out) {
  MethodFrame frame(*this, "UntarFirstMatchingToMemory");
  frame.log.LogDataX("matchPattern", pattern);
  return frame.done(untarFirstMatching(archive, pattern.getUtf8(), untarOptions(), out, frame.log));
}

bool ClsTar::ListXml(const XString& path, XString& out, ProgressEvent* events) {
  MethodFrame frame(*this, "ListXml");
  frame.log.LogDataX("tarPath", path);
  return frame.done(readFile(path, events, [&](DataSource& source, int64_t size, ProgressMonitor* monitor) {
    std::string xml;
    // The listing is built apart and copied only if listTar succeeds, so a failure leaves out as
    // it was.
    return listTar(source, size, m_charset, xml, monitor, m_log) && out.setFromUtf8N(xml.data(), xml.size());
  }));
}

// Serves the three compressed kinds, which differ only in the decode they pass. The size of the
// file is ignored, since it is that of the compressed data and not of the archive inside.
bool ClsTar::streamFile(const XString& path, ProgressEvent* events, auto decode) {
  // Lives until readFile returns, and the lambda that refers to it is called before that.
  const UntarOptions options = untarOptions(path.getUtf8());
  return readFile(path, events, [&](DataSource& source, int64_t, ProgressMonitor* monitor) {
    // Made anew for each file, so no parsing state is carried from one archive to the next.
    StreamingUntar untar(options, monitor, m_log);
    return decode(untar, source);
  });
}

bool ClsTar::UntarGz(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "UntarGz");
  return frame.done(streamFile(path, events, [](StreamingUntar& untar, DataSource& source) {
    return untar.unTarGz(source, "", {"unTarGz inflate failed (2)", "unTarGz failed."});
  }));
}

bool ClsTar::UntarBz2(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "UntarBz2");
  return frame.done(
      streamFile(path, events, [](StreamingUntar& untar, DataSource& source) { return untar.unTarBz2(source); }));
}

bool ClsTar::UntarZ(const XString& path, ProgressEvent* events) {
  MethodFrame frame(*this, "UntarZ");
  return frame.done(streamFile(path, events, [](StreamingUntar& untar, DataSource& source) {
    return untar.unTarZ(source, "Invalid compressed data (D)");
  }));
}

}  // namespace tolvane
