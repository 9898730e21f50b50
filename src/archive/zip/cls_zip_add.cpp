// Zip: adding entries from bytes, from files and from other archives.
#include <algorithm>

#include "archive/zip/cls_zip.h"
#include "archive/zip/cls_zip_entry.h"
#include "archive/zip/zip_system.h"
#include "compress/deflate.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_string_array.h"
#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "io/file_list.h"
#include "text/cls_encode.h"
#include "text/content_coding.h"

namespace tolvane {

// ---- bytes and texts ----

static ClsZipEntry* noEntry(const char* why, LogBase& log) {
  log.LogError(why);
  return nullptr;
}

constexpr const char* kNoName = "No filename was provided";

// The last step of all methods that add bytes. The name, the data and the state of the system are
// checked in this order before anything is added, so a refusal leaves the list unchanged. The
// buffer is not const here, so callers pass one of their own and not the application's.
ClsZipEntry* ClsZip::appendDataEntry(const XString& name, DataBuffer& bytes, LogBase& log) {
  if (name.isEmpty()) return noEntry(kNoName, log);
  if (!mayHoldData(name.view(), bytes, log)) return nullptr;
  return m_system->mayChange(log) ? handleOn(m_system->addData(name.getUtf8(), bytes)) : nullptr;
}

// The deflate data is unpacked at once and goes on as plain bytes, so the entry is like one from
// AppendData. Empty input skips the unpacking and gives an empty entry. Unpacking without an error
// is not enough: the report must pass checkFinished too.
ClsZipEntry* ClsZip::appendDeflatedEntry(const XString& name, const DataBuffer& deflated, LogBase& log) {
  DataBuffer bytes;
  InflateReport report;
  const bool ok =
      deflated.isEmpty() ||
      (TolvaneDeflate::inflateDbPM(false, deflated, bytes, false, nullptr, log, &report) && report.checkFinished(log));
  return ok ? appendDataEntry(name, bytes, log) : nullptr;
}

ClsZipEntry* ClsZip::AppendData(const XString& name, const DataBuffer& bytes) {
  MethodFrame frame(*this, "AppendData");
  DataBuffer copy;
  return copy.appendDb(bytes) ? frame.done(appendDataEntry(name, copy, frame.log)) : nullptr;
}

ClsZipEntry* ClsZip::AppendBd(const XString& name, ClsBinData* bytes) {
  MethodFrame frame(*this, "AppendBd");
  DataBuffer copy;
  // GetBinary is called only when there are bytes. An empty BinData thus leaves the copy empty and
  // gives an entry of 0 bytes, while a failed read of a filled one gives null.
  if (!checkObjectArg(bytes, frame.log) || (bytes->get_NumBytes() && !bytes->GetBinary(copy))) return nullptr;
  return frame.done(appendDataEntry(name, copy, frame.log));
}

ClsZipEntry* ClsZip::AppendString(const XString& name, const XString& text) {
  MethodFrame frame(*this, "AppendString");
  DataBuffer bytes;
  return bytes.append(text.view()) ? frame.done(appendDataEntry(name, bytes, frame.log)) : nullptr;
}

ClsZipEntry* ClsZip::AppendString2(const XString& name, const XString& text, const XString& charset) {
  MethodFrame frame(*this, "AppendString2");
  DataBuffer bytes;
  if (!getStringBytesInCharsetName(charset, text, bytes, false, frame.log)) return nullptr;
  return frame.done(appendDataEntry(name, bytes, frame.log));
}

ClsZipEntry* ClsZip::AppendDataEncoded(const XString& name, const XString& encoding, const XString& encoded) {
  MethodFrame frame(*this, "AppendDataEncoded");
  _clsEncode decoder;
  decoder.put_EncodingMode(encoding);
  DataBuffer bytes;
  if (decoder.decodeBinary(encoded, bytes, false, frame.log))
    return frame.done(appendDataEntry(name, bytes, frame.log));
  frame.log.LogDataX("filename", name);
  frame.log.LogDataX("encoding", encoding);
  return noEntry("Failed to decode input data.", frame.log);
}

ClsZipEntry* ClsZip::AppendCompressed(const XString& name, const DataBuffer& deflated) {
  MethodFrame frame(*this, "AppendCompressed");
  // appendDataEntry checks the name as well, but only after the data is unpacked. Asking here
  // spares that work.
  if (name.isEmpty()) return noEntry("No filename was provided.", frame.log);
  return frame.done(appendDeflatedEntry(name, deflated, frame.log));
}

ClsZipEntry* ClsZip::AppendBase64(const XString& name, const XString& encoded) {
  MethodFrame frame(*this, "AppendBase64");
  if (name.isEmpty()) return noEntry(kNoName, frame.log);
  const std::string_view text = encoded.view();
  DataBuffer deflated;
  // The text is checked as a whole before it is decoded, so an invalid one gets an error and not
  // an entry made of the part that could be read. Empty text passes by both steps and is caught by
  // the size check below.
  if (!text.empty() && (!ContentCoding::isBase64Text(text.data(), text.size()) ||
                        !ContentCoding::decodeBase64(text.data(), text.size(), deflated)))
    return noEntry("Base64 data is invalid", frame.log);
  // AppendCompressed accepts empty data and makes an empty entry of it; here it counts as an
  // error.
  if (deflated.isEmpty()) return noEntry("Base64 data size is 0", frame.log);
  return frame.done(appendDeflatedEntry(name, deflated, frame.log));
}

ClsZipEntry* ClsZip::AppendHex(const XString& name, const XString& encoded) {
  MethodFrame frame(*this, "AppendHex");
  if (name.isEmpty()) return noEntry(kNoName, frame.log);
  DataBuffer deflated;
  encoded.getUtf8Sb().hexDecodeTo(deflated);
  return frame.done(appendDeflatedEntry(name, deflated, frame.log));
}

ClsZipEntry* ClsZip::AppendNew(const XString& name) {
  MethodFrame frame(*this, "AppendNew");
  return frame.done(handleOn(m_system->addEntry(std::make_shared<ZipEntryData>(name.getUtf8()))));
}

// Does the same as AppendNew, but refuses an empty name. The index has no name because nothing
// depends on it.
ClsZipEntry* ClsZip::InsertNew(const XString& name, int32_t) {
  MethodFrame frame(*this, "InsertNew");
  if (name.isEmpty()) return noEntry("empty filename", frame.log);
  return frame.done(handleOn(m_system->addEntry(std::make_shared<ZipEntryData>(name.getUtf8()))));
}

ClsZipEntry* ClsZip::AppendNewDir(const XString& name) {
  MethodFrame frame(*this, "AppendNewDir");
  // Built from a name alone, without a qxFileInfo: there is no folder on disk behind this entry.
  // Folders that are found on disk go through addFile, which passes their data along.
  return frame.done(handleOn(m_system->addEntry(std::make_shared<ZipEntryFile>(name.getUtf8()))));
}

bool ClsZip::AppendZip(const XString& path) {
  MethodFrame frame(*this, "AppendZip");
  // refuse returns false, so a failure adds this general message to the log and still comes out as
  // false.
  return frame.done(m_system->addArchive(path.getUtf8(), frame.log) || refuse("Failed to open zip.", frame.log));
}

bool ClsZip::DeleteEntry(ClsZipEntry* entry) {
  MethodFrame frame(*this, "DeleteEntry");
  if (!checkObjectArg(entry, frame.log)) return false;
  frame.log.LogDataInt64("entryId", entry->id());
  if (!m_system->removeEntry(entry->id())) return refuse("Nothing deleted.", frame.log);
  frame.log.LogInfo("Deleted entry.");
  return frame.done(true);
}

// ---- what a walk leaves out ----

static std::vector<std::string> textsOf(ClsStringArray& array) {
  std::vector<std::string> texts;
  // The number of texts collected so far is also the next index to ask for. The loop ends at the
  // first index that the array has no text for, so an empty array gives an empty list.
  for (StringBuffer text; array.getStringUtf8(int32_t(texts.size()), text);) texts.emplace_back(text.view());
  return texts;
}

void ClsZip::SetExclusions(ClsStringArray* patterns) {
  MethodFrame frame(*this, "SetExclusions");
  if (!checkObjectArg(patterns, frame.log)) return;
  // The new list replaces the old one, so an empty array removes all exclusions. A bad argument
  // returns before this and keeps them.
  m_exclusions = textsOf(*patterns);
  for (std::string& pattern : m_exclusions) {
    // Converted once here, as isExcluded does with each path, so that both sides of the match use
    // the same separators.
    pattern = withSlashes(pattern);
    frame.log.LogData("exclusion", pattern.c_str());
  }
  frame.quiet();
}

// The list is built anew in each call. Changing it has no effect on later walks until it is passed
// to SetExclusions.
ClsStringArray* ClsZip::GetExclusions() {
  MethodFrame frame(*this, "GetExclusions");
  frame.log.LogDataInt64("numExclusions", m_exclusions.size());
  ClsStringArray* patterns = ClsStringArray::createNew();
  if (!patterns) return nullptr;
  for (const std::string& pattern : m_exclusions) {
    frame.log.LogData("exclusion", pattern.c_str());
    patterns->appendUtf8(pattern);
  }
  return frame.done(patterns);
}

void ClsZip::ExcludeDir(const XString& name) {
  const CritSecExitor lock(this);
  std::string_view path = trimmedView(name.view());
  // Cuts separators off the end, because the final part is wanted: "build/tmp/" becomes
  // "build/tmp", and "tmp" is stored. If there is nothing but separators, find_last_not_of gives
  // npos, adding 1 wraps to 0, and the path becomes empty.
  path = path.substr(0, path.find_last_not_of("/\\") + 1);
  m_excludedDirs.appendString(std::string(finalPart(path)).c_str());
}

// The first pattern that fits decides. The path is the one relative to the folder where the walk
// starts, so a pattern does not see the folders above it. Verbose logging changes only what is
// logged, not the result.
bool ClsZip::isExcluded(const std::string& relativePath, LogBase& log) const {
  for (const std::string& pattern : m_exclusions) {
    if (!wildcardMatch(withSlashes(relativePath).c_str(), pattern.c_str(), false)) continue;
    if (!log.m_verboseLogging) return true;
    LogContextExitor context(log, "excluded");
    log.LogData("filename", relativePath.c_str());
    log.LogData("excludePattern", pattern.c_str());
    return true;
  }
  return false;
}

// ---- files ----

// Without ".", ".." and a root: with those, nobody would extract the entry.
static std::string nameInZip(std::string_view base, std::string_view below) {
  // Joins the two, then builds the name again part by part. ".." is dropped, not resolved: "pre"
  // and "../x//y.txt" give "pre/x/y.txt", and "a/../b" gives "a/b". A slash at the end is lost, so
  // the caller has to add the one that marks a folder.
  const std::string path = withSlashes(FileSys::joinName(base, below));
  std::string name;
  for (size_t start = 0, end; start < path.size(); start = end + 1) {
    // For the last part find gives npos, which is cut to the size. The next start is then size +
    // 1, and the loop ends.
    end = std::min(path.find('/', start), path.size());
    const std::string_view part = std::string_view(path).substr(start, end - start);
    if (!part.empty() && part != "." && part != "..") name = FileSys::joinName(name, part);
  }
  return name;
}

static std::string directoryPart(std::string_view path) {
  // Keeps the separator at the end: "docs/a.txt" gives "docs/", and "a.txt" gives an empty text.
  return std::string(path.substr(0, path.size() - finalPart(path).size()));
}

static std::string withoutRoot(const std::string& path) {
  XString text(path.c_str());
  FileSys::stripPathRoot(text);
  return text.getUtf8();
}

// Where a path or pattern of the application leads, and under which directory of the archive its files belong.
struct ClsZip::AddPath {
  // kPattern is whatever contains a "*"; it is not looked up on disk. A "?" does not count, so
  // such a path is taken as the name of one file and is kMissing if there is none.
  enum Kind : uint8_t { kPattern, kFile, kDirectory, kMissing };

  // Works out everything from the path and the settings as they are now. A relative path is joined
  // to appendFromDir before it is resolved, an absolute one is not. The kind has to be known
  // before baseDir, namePart and inZipBase, since a folder is its own base with the pattern "*",
  // while anything else is split at its last part.
  AddPath(const XString& path, bool saveExtraPath, const ZipSettings& settings)
      : given(path.view()), savesExtraPath(saveExtraPath) {
    const bool absolute = FileSys::isAbsolutePath(given.c_str());
    XString resolved;
    FileSys::getFullPath(
        XString((absolute ? given : FileSys::joinName(nativePath(settings.appendFromDir.c_str()), withSlashes(given)))
                    .c_str()),
        resolved);
    full = resolved.view();
    if (given.find('*') == given.npos)
      kind = !file.loadFileInfo(full.c_str()) ? kMissing : file.isDirectory ? kDirectory : kFile;
    baseDir = kind == kDirectory ? full : directoryPart(full);
    namePart = kind == kDirectory ? "*" : finalPart(full);

    if (absolute || kind == kDirectory) {
      // An absolute path or a folder brings none of its own folders along, just the prefix. With
      // saveExtraPath it is the other way round: the folders of the full path without its root,
      // and no prefix. discardPaths then leaves the base empty.
      inZipBase = !saveExtraPath ? settings.pathPrefix : settings.discardPaths ? "" : withoutRoot(baseDir);
    } else {
      const std::string prefix = withoutRoot(settings.pathPrefix);
      inZipBase = directoryPart(settings.discardPaths ? prefix : FileSys::joinName(prefix, given));
    }
  }

  void describe(const char* tag, const ZipSettings& settings, LogBase& log) const {
    log.LogData(tag, given.c_str());
    log.LogData("AppendFromDir", settings.appendFromDir.c_str());
    log.LogData("PathPrefix", settings.pathPrefix.c_str());
    log.LogData("BaseDir", baseDir.c_str());
    log.LogData("InzipBase", inZipBase.c_str());
    log.LogData("FullFilePath", full.c_str());
    log.LogData("FilenamePart", namePart.c_str());
    log.LogDataLong("IsSpecificFile", kind == kFile);
  }

  const std::string given;
  const bool savesExtraPath;
  Kind kind = kPattern;
  std::string full, baseDir, namePart, inZipBase;
  qxFileInfo file;  // where the path names one, or a directory
};

// Every file here counts as changed since the last backup, and none as a file of the system: there is no choice by
// that.
struct ClsZip::Walk {
  bool recurse, saveExtraPath, includeHidden;
  ProgressEvent* events;
  // Counts over all patterns of one call, since appendAll passes the same Walk to each.
  uint32_t numAdded = 0;
};

// False when the application wants no more.
bool ClsZip::addFile(std::string name, const qxFileInfo& file, ProgressEvent* events) {
  // Without their folders, files from different places can have the same name, so flatNameFor gets
  // the path too and settles the name. Folders keep theirs.
  if (m_system->settings()->discardPaths && !file.isDirectory) name = m_system->flatNameFor(std::move(name), file.path);
  m_system->addEntry(std::make_shared<ZipEntryFile>(name, file));
  if (!events || file.isDirectory) return true;
  // The entry is in the list before the application is asked. Its abort stops what comes next but
  // does not take this entry out again.
  bool abort = false;
  events->FileAdded(file.path.c_str(), file.size, abort);
  events->ProgressInfo("fileAdded", file.path.c_str());
  return !abort;
}

// Asks by the event that suits the kind, folder or file. Without a listener nothing is skipped.
static bool applicationSkips(const qxFileInfo& file, ProgressEvent* events) {
  bool skip = false;
  if (events && file.isDirectory) events->BeforeDirAdd(file.path.c_str(), skip);
  if (events && !file.isDirectory) events->BeforeFileAdd(file.path.c_str(), file.size, skip);
  return skip;
}

bool ClsZip::appendOneFileOrDir(const AddPath& path, ProgressEvent* events, LogBase& log) {
  LogContextExitor context(log, "appendOneFileOrDir");
  path.describe("FileNameOrDir", *m_system->settings(), log);
  if (path.kind == AddPath::kDirectory) {
    log.LogInfo("Appending directory...");
    // With saveExtraPath the base of "/home/a/docs" ends in "docs" already, and adding the name
    // would give "docs/docs". Otherwise the base is only the prefix, or empty, and the name must
    // be added. The slash comes last because nameInZip would drop it.
    const bool baseHasName = path.savesExtraPath && !path.inZipBase.empty();
    return addFile(nameInZip(path.inZipBase, baseHasName ? "" : finalPart(path.full)) + '/', path.file, events);
  }
  FileStatus status;
  // Paths of the kinds kPattern and kMissing get here as well, from AppendOneFileOrDir. A "*" is
  // then part of a literal file name, and the path is refused unless there is such a file.
  if (!FileSys::checkRegularFile(path.full.c_str(), status, log))
    return refuse("File or directory not found.", "currentWorkingDirectory", currentDirectory().c_str(), log);
  qxFileInfo file;
  file.setFrom(path.full, status);
  applicationSkips(file, events);  // told, not asked: the file was named
  // The answer to go on or not is of no use for a single file: the entry is already added, so the
  // method reports success.
  addFile(nameInZip(path.inZipBase, path.namePart), file, events);
  return true;
}

bool ClsZip::appendTree(const AddPath& path, Walk& walk, LogBase& log) {
  const auto settings = m_system->settings();
  _qxFileList2 list;
  list.baseDir = path.baseDir;
  list.pattern = path.namePart;
  list.recurse = walk.recurse;
  list.includeHidden = walk.includeHidden;
  list.skipUnreadableDirs = settings->ignoreAccessDenied;
  ProgressMonitorPtr progress(walk.events, m_heartbeatMs, m_percentDoneScale);
  // The list is complete before the first entry is added, so a failure here adds nothing. Excluded
  // folders are given to the listing itself; the exclusion patterns are applied afterwards, to
  // each path it found.
  if (!list.addFiles(FileMatchingSpec(), &m_excludedDirs, progress.getPm(), log))
    return refuse("Failed to add files.", log);
  if (m_exclusions.empty()) log.LogInfo("No exclusion patterns.");
  for (const std::string& pattern : m_exclusions) log.LogData("exclusionPattern", pattern.c_str());

  // The counter may hold files of earlier patterns. The difference logged below is the share of
  // this one.
  const uint32_t numBefore = walk.numAdded;
  for (const _qxFileList2::Entry& file : list.entries) {
    // The order matters: the application is asked last, so it hears nothing of files that are left
    // out anyway. Folders get no entry when paths are discarded.
    if ((settings->discardPaths && file.isDirectory) || isExcluded(file.relativePath, log) ||
        applicationSkips(file, walk.events))
      continue;
    // Counted before addFile, which adds the entry even when the application then wants to stop.
    // The break ends this walk, and the method still returns true.
    ++walk.numAdded;
    const std::string name = nameInZip(path.inZipBase, settings->discardPaths ? file.name : file.relativePath);
    if (!addFile(name, file, walk.events)) break;
  }
  log.LogDataUint32("numAdded", walk.numAdded - numBefore);
  return true;
}

bool ClsZip::appendFileEx(const XString& pattern, Walk& walk, LogBase& log) {
  LogContextExitor context(log, "appendFileEx");
  const AddPath path(pattern, walk.saveExtraPath, *m_system->settings());
  // A single file needs no listing. The increment has to stand in front: the value after it is at
  // least 1 and so true, whereas the value before it would be 0, and thus false, for the first
  // file.
  if (path.kind == AddPath::kFile) return appendOneFileOrDir(path, walk.events, log) && ++walk.numAdded;
  path.describe("FilePattern", *m_system->settings(), log);
  log.LogDataLong("recurse", walk.recurse);
  log.LogDataLong("saveExtraPath", walk.saveExtraPath);
  log.LogDataLong("includeHidden", walk.includeHidden);
  return path.kind == AddPath::kMissing ? refuse("File or directory not found.", log) : appendTree(path, walk, log);
}

// The common course of the methods that add by pattern. The system is asked before AddFilesBegin,
// and the loop has no early exit, so each AddFilesBegin is followed by its AddFilesEnd.
bool ClsZip::appendAll(const char* method, const std::vector<std::string>& patterns, Walk walk) {
  MethodFrame frame(*this, method);
  if (!m_system->mayChange(frame.log)) return false;
  if (walk.events) {
    walk.events->AddFilesBegin();
    walk.events->ProgressInfo("addFilesBegin", "addFilesBegin");
  }
  bool ok = true;
  // The &= does not short-circuit: after a pattern that fails, the others are still tried. The
  // result is then false, but the files that were added stay in the list.
  for (const std::string& pattern : patterns) ok &= appendFileEx(XString(pattern.c_str()), walk, frame.log);
  if (walk.events) {
    walk.events->AddFilesEnd();
    walk.events->ProgressInfo("addFilesEnd", "addFilesEnd");
  }
  frame.log.LogDataUint32("totalNumFilesAdded", walk.numAdded);
  // A pattern that fits nothing does not make ok false, so the call may return true with no file
  // added. The reason is left with the system for that case.
  if (walk.numAdded == 0)
    m_system->refuseEmpty("None of the files that were to be added was found. An empty archive is not written.");
  return frame.done(ok);
}

bool ClsZip::AppendFiles(const XString& pattern, bool recurse, ProgressEvent* events) {
  // The braces fill Walk in the order of its fields: recurse, no extra path, hidden files
  // included, the listener. The counter starts at 0.
  return appendAll("AppendFiles", {pattern.getUtf8()}, {recurse, false, true, events});
}

bool ClsZip::AppendFilesEx(const XString& pattern, bool recurse, bool saveExtraPath, bool, bool includeHidden, bool,
                           ProgressEvent* events) {
  return appendAll("AppendFilesEx", {pattern.getUtf8()}, {recurse, saveExtraPath, includeHidden, events});
}

bool ClsZip::AppendMultiple(ClsStringArray* patterns, bool recurse, ProgressEvent* events) {
  // The check has to come first, because textsOf uses the array at once. A bad argument returns
  // false before any event is sent.
  return checkMagic(patterns) && appendAll("AppendMultiple", textsOf(*patterns), {recurse, false, true, events});
}

bool ClsZip::AppendOneFileOrDir(const XString& path, bool saveExtraPath, ProgressEvent* events) {
  MethodFrame frame(*this, "AppendOneFileOrDir");
  // The path is looked up on disk only if the system may change. A folder gets one entry here,
  // whereas appendFileEx would walk through it.
  return frame.done(m_system->mayChange(frame.log) &&
                    appendOneFileOrDir(AddPath(path, saveExtraPath, *m_system->settings()), events, frame.log));
}

}  // namespace tolvane
