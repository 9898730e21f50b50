// What a FileAccess does with the whole content of files.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "core/log/refuse.h"
#include "io/cls_file_access.h"
#include "io/data_source.h"
#include "io/dir_walk.h"
#include "io/file_sys.h"
#include "io/output.h"
#include "io/staged_file.h"
#include "text/char_boundary.h"
#include "text/charset.h"
#include "text/encoding_convert.h"

namespace tolvane {

// Works on the whole content of files given by path, with handles and buffers of its own, so the
// object's open file is not touched. Plain reading, writing and replacing hold the content in
// memory, while comparing goes block by block. SplitFile() and ReassembleFile() belong together:
// both take their names from pathOfPart(), numbered from 1 without gaps. Edited and joined files
// go through a StagedFile, and that only after the input has been checked.
bool ClsFileAccess::ReadBinaryToEncoded(const XString& path, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "ReadBinaryToEncoded");
  DataBuffer bytes;
  if (!bytes.loadFileX(path, frame.log)) return false;
  frame.log.LogDataUint32("fileSize", bytes.getSize());
  // An empty file has nothing to encode and counts as a success.
  if (bytes.isEmpty() || bytes.encodeDB(encoding.getUtf8(), out.getUtf8Sb_rw())) return frame.done(true);
  frame.log.LogDataX("encoding", encoding);
  return refuse("Failed to encode the file's bytes.", frame.log);
}

bool ClsFileAccess::ReadEntireFile(const XString& path, DataBuffer& out) {
  MethodFrame frame(*this, "ReadEntireFile");
  frame.quiet();
  return out.loadFileX(path, frame.log);
}

bool ClsFileAccess::ReadEntireTextFile(const XString& path, const XString& charset, XString& out) {
  MethodFrame frame(*this, "ReadEntireTextFile");
  return frame.done(out.loadTextFile(path.getUtf8(), charset.getUtf8(), &frame.log));
}

bool ClsFileAccess::WriteEntireFile(const XString& path, const DataBuffer& bytes) {
  MethodFrame frame(*this, "WriteEntireFile");
  frame.quiet();
  return FileSys::writeFileDb(path.getUtf8(), bytes, &frame.log);
}

bool ClsFileAccess::WriteEntireTextFile(const XString& path, const XString& text, const XString& charset,
                                        bool withBom) {
  MethodFrame frame(*this, "WriteEntireTextFile");
  frame.quiet();
  frame.log.LogDataX("filename", path);
  frame.log.LogDataX("charset", charset);
  frame.log.LogDataLong("includePreamble", withBom);
  DataBuffer bytes;
  // Converted before the file is opened for writing, so text that does not fit the charset leaves
  // the old content in place.
  if (!text.getConvertedMaybePreamble(charset.getUtf8(), withBom, bytes))
    return refuse("The text cannot be written in this charset.", frame.log);
  frame.log.LogDataUint32("numOutputBytes", bytes.getSize());
  return FileSys::writeFileDb(path.getUtf8(), bytes, &frame.log);
}

// False means different as well as not readable; the log tells which.
bool ClsFileAccess::FileContentsEqual(const XString& path1, const XString& path2) {
  MethodFrame frame(*this, "FileContentsEqual");
  LogBase& log = frame.log;
  frame.quiet();
  log.LogDataX("path1", path1);
  log.LogDataX("path2", path2);
  TolvaneHandle file1, file2;
  FileStatus status1, status2;
  if (!FileSys::openRegularFileInto(file1, path1.getUtf8(), status1, log) ||
      !FileSys::openRegularFileInto(file2, path2.getUtf8(), status2, log))
    return false;
  // A size of 0 settles nothing here. An empty file against one of 10 bytes passes this test and
  // is told apart in the loop, where the first reads give 0 and 10.
  if (status1.size != status2.size && status1.size && status2.size) {  // the files in /proc tell none
    log.LogInfo("File sizes are different.");
    return false;
  }
  constexpr uint32_t kStep = 65536;
  std::vector<uint8_t> block1(kStep), block2(kStep);
  for (bool end = false; !end;) {
    uint32_t size1 = 0, size2 = 0;
    if (!file1.readBytes(block1.data(), kStep, size1, end, log))
      return refuse("Failed to read more from file 1 source.", log);
    if (!file2.readBytes(block2.data(), kStep, size2, end, log))
      return refuse("Failed to read more from file 2 source.", log);
    if (size1 != size2) return refuse("Failed to read equal amounts from each file.", log);
    // Compares just the bytes of this round, since behind them the blocks may still hold those of
    // an earlier one.
    if (std::memcmp(block1.data(), block2.data(), size1) != 0) return false;
  }
  return true;
}

// ---- replacing ----

static uint32_t codePageOfFile(const DataBuffer& bytes, const XString& charset) {
  const int32_t named = codePageFromName(charset.getUtf8());
  // A byte-order mark outweighs the named charset. UTF-32 little-endian is the exception, because
  // its mark, FF FE 00 00, begins with the same two bytes as that of UTF-16.
  if (named != CodePage::utf32le && bytes.getSize() > 3 && bytes.beginsWith("\xFF\xFE", 2)) return CodePage::utf16le;
  if (bytes.getSize() > 3 && bytes.beginsWith("\xFE\xFF", 2)) return CodePage::utf16be;
  if (bytes.beginsWith("\xEF\xBB\xBF", 3)) return CodePage::utf8;
  // Without a mark the named charset counts, and UTF-8 if the name is empty or not known.
  // ReplaceStrings() refuses the latter afterwards.
  return named ? named : int32_t{CodePage::utf8};
}

// Only where a character begins. The number of replacements, or -1 when memory runs out.
static int32_t replaceInCodePage(const DataBuffer& bytes, uint32_t codePage, std::string_view find,
                                 std::string_view replacement, DataBuffer& out) {
  // The text to find must not be empty, which the caller checks. Matches are sought in the
  // original bytes, so a replacement is not searched again.
  const std::string_view text = bytes.view();
  int32_t count = 0;
  size_t copied = 0, boundary = 0;
  // After a replacement the search goes on behind the match, so "aa" is found once in "aaa"; after
  // a rejected match it goes on one byte later.
  for (size_t at = text.find(find); at != text.npos; at = text.find(find, std::max(at + 1, copied))) {
    // Steps over whole characters up to the match and falls short if the match starts inside one.
    // In UTF-16 little-endian, "A" is 41 00, which also occurs at offset 1 of 30 41 00 01; the
    // boundary stays at 0 there, and the match is skipped. Starting from the last boundary avoids
    // walking the text again for each match.
    boundary += sizeOfWholeCharacters(codePage, bytes.getData() + boundary, at - boundary);
    if (boundary != at && codePage != CodePage::utf8) continue;  // UTF-8 cannot be mistaken, even where it is broken
    if (!out.append(text.substr(copied, at - copied)) || !out.append(replacement)) return -1;
    copied = boundary = at + find.size();
    // Adds 1 until INT32_MAX is reached and then stays there, so the count cannot overflow into a
    // negative number, which would mean failure.
    count += count < INT32_MAX;
  }
  // Without a match nothing is copied and the output stays empty; the caller does not save it
  // then.
  return count == 0 || out.append(text.substr(copied)) ? count : -1;
}

// In place. False when the target lacks a letter, or the text has bytes that are none.
static bool convertAll(uint32_t from, uint32_t to, DataBuffer& text, LogBase& log) {
  // A buffer of its own, so that a failed conversion does not spoil the text it came from.
  DataBuffer converted;
  return EncodingConvert().EncConvert(from, to, text.getData(), text.getSize(), converted, log) &&
         text.takeData(converted);
}

int32_t ClsFileAccess::ReplaceStrings(const XString& path, const XString& charset, const XString& find,
                                      const XString& replacement) {
  MethodFrame frame(*this, "ReplaceStrings");
  LogBase& log = frame.log;
  FileStatus status;
  DataBuffer bytes, findBytes, replacementBytes, result;
  if (!FileSys::checkRegularFile(path.getUtf8(), status, log) || !bytes.loadFileX(path, log)) return -1;
  const uint32_t ofFile = codePageOfFile(bytes, charset);
  // With shifts, the bytes of one word can stand in another: such a text is edited in UTF-8.
  const uint32_t codePage = hasShifts(ofFile) ? uint32_t(CodePage::utf8) : ofFile;
  // The conditions do the work, too: in this order they convert the file's bytes and fill
  // findBytes and replacementBytes, and the first failure skips the rest. An empty replacement is
  // fine and deletes the matches.
  const char* fault =
      !charset.isEmpty() && !isKnownCharsetName(charset.getUtf8())      ? "The charset is not known."
      : codePage != ofFile && !convertAll(ofFile, codePage, bytes, log) ? "The file has bytes that are no text."
      : !find.getConverted_cp(codePage, findBytes)                      ? "Unable to get str1 in specified charset."
      : findBytes.isEmpty()                                             ? "str1 is empty."
      : !replacement.getConverted_cp(codePage, replacementBytes)        ? "Unable to get str2 in specified charset."
                                                                        : nullptr;
  if (fault) {
    log.LogError(fault);
    return -1;
  }
  const int32_t count = replaceInCodePage(bytes, codePage, findBytes.view(), replacementBytes.view(), result);
  if (count < 0) log.LogError("The result is too large.");
  if (count == 0) frame.quiet();
  // With no match the file is not written at all.
  if (count <= 0) return count;
  log.LogDataLong("n", count);
  // The text goes back to the file's own charset before it is saved. If that or the saving fails,
  // the answer is -1 although matches were found.
  return frame.done((codePage == ofFile || convertAll(codePage, ofFile, result, log)) &&
                    StagedFile::saveEdited(path.getUtf8(), result.view(), log))
             ? count
             : -1;
}

// ---- parts ----

static std::string pathOfPart(const XString& dir, const XString& prefix, int64_t number, const XString& extension) {
  // One leading dot of the extension is dropped, as the name gets its own: prefix "part", number 1
  // and either ".bin" or "bin" give "part1.bin". An empty extension still leaves the dot, which
  // laterPart() relies on.
  StringBuffer start(prefix.view()), end(extension.view().substr(extension.view().starts_with('.')));
  start.trimWhitespace();
  end.trimWhitespace();
  const XString name((start.getString() + std::to_string(number) + '.' + end.getString()).c_str());
  XString path;
  FileSys::combineDirAndFilePart(dir, name, path);
  return path.getUtf8();
}

// The number of a part behind a missing one, or 0.
static int64_t laterPart(const XString& dir, const XString& prefix, int64_t missing, const XString& extension) {
  // Builds the name of the missing part and cuts the number out, to learn what stands before and
  // behind it. For "d/p3.bin" that is "p" and ".bin", so "p5.bin" in the same folder is found as
  // part 5.
  const std::string path = pathOfPart(dir, prefix, missing, extension);
  // Without a slash, npos + 1 wraps around to 0, which means the current folder below.
  const size_t slash = path.rfind('/') + 1;
  const std::string number = std::to_string(missing);
  const std::string_view name = std::string_view(path).substr(slash);
  const size_t at = name.rfind(number + '.');
  const std::string_view start = name.substr(0, at), end = name.substr(at + number.size());
  DirectoryWalk walk(slash == 0 ? "." : path.substr(0, slash).c_str());
  walk.nextDirectory();
  while (const DirectoryWalk::Entry* entry = walk.nextEntry()) {
    const std::string_view other = entry->name;
    // The name must be longer than both ends together, or they could overlap and leave no digits
    // between them.
    if (other.size() <= start.size() + end.size() || !other.starts_with(start) || !other.ends_with(end)) continue;
    const std::string digits(other.substr(start.size(), other.size() - start.size() - end.size()));
    const int64_t found = digits.find_first_not_of("0123456789") == digits.npos ? atoll(digits.c_str()) : 0;
    // This is the first one met in the folder, not necessarily the lowest; the caller just needs
    // to know that there is one.
    if (found > missing) return found;
  }
  return 0;
}

bool ClsFileAccess::SplitFile(const XString& path, const XString& prefix, const XString& extension, int32_t partSize,
                              const XString& dir) {
  MethodFrame frame(*this, "SplitFile");
  LogBase& log = frame.log;
  log.LogDataX("path", path);
  log.LogDataX("prefix", prefix);
  log.LogDataX("extension", extension);
  log.LogDataLong("partSize", partSize);
  // With a size of 0 the loop below would write empty parts without end.
  if (partSize < 1) return refuse("The part size must be at least 1.", log);
  FileStatus status;
  FileDataSource file;
  MemoryDataSource content;  // of a file that tells no size, as those in /proc
  DataBuffer bytes;
  if (!FileSys::checkRegularFile(path.getUtf8(), status, log) || !file.openDataSourceFile(path, log) ||
      (status.size == 0 && !bytes.loadFileX(path, log)))
    return refuse("Failed to open input file.", log);
  DataSource& source = status.size == 0 ? static_cast<DataSource&>(content) : file;
  // The size is taken from the buffer before content takes the buffer over.
  int64_t left = status.size == 0 ? bytes.getSize() : file.getFileSize64(log);
  content.takeDataBuffer(bytes);
  log.LogDataInt64("fileSize", left);
  int64_t number = 1;
  for (; left > 0; number++) {
    const std::string partPath = pathOfPart(dir, prefix, number, extension);
    log.LogData("outputFile", partPath.c_str());
    OutputFile part;
    uint32_t error = kOpenOk;
    if (!part.open(partPath.c_str(), OutputFile::kReplace, error, log))
      return refuse("Failed to open output file.", log);
    // 10 bytes with a part size of 4 give parts of 4, 4 and 2, and number then stands at 4. An
    // empty file gives no part.
    const int64_t size = std::min<int64_t>(left, partSize);
    if (!source.copyNToOutputPM(part, size, nullptr, log) || !part.finish(log))
      return refuse("Failed to write output file.", log);
    log.LogDataInt64("numBytesWritten", size);
    left -= size;
  }
  // Parts of a larger file that was split so before would be taken for the end of this one.
  for (;; number++) {
    // Starts at the first number not written now and stops at the first one that does not exist.
    // If 3 parts replace an earlier 6, then 4, 5 and 6 are deleted.
    const std::string old = pathOfPart(dir, prefix, number, extension);
    if (!FileSys::fileExistsUtf8(old.c_str())) return frame.done(true);
    log.LogData("removedOldPart", old.c_str());
    if (!FileSys::deleteFileUtf8(old.c_str(), &log)) return false;
  }
}

bool ClsFileAccess::ReassembleFile(const XString& dir, const XString& prefix, const XString& extension,
                                   const XString& path) {
  MethodFrame frame(*this, "ReassembleFile");
  LogBase& log = frame.log;
  log.LogDataX("srcDirPath", dir);
  log.LogDataX("prefix", prefix);
  log.LogDataX("splitExtension", extension);
  log.LogDataX("outFilePath", path);
  // The output is left alone until all parts are known to be good and to fit.
  std::vector<std::string> parts;
  uint64_t totalSize = 0;
  for (;;) {
    std::string part = pathOfPart(dir, prefix, std::ssize(parts) + 1, extension);
    // The first part is not tested here, so that its absence fails at the opening below instead of
    // giving an empty output. From the second on, a missing part ends the list.
    if (!parts.empty() && !FileSys::fileExistsUtf8(part.c_str())) break;
    TolvaneHandle file;
    FileStatus status;
    if (!FileSys::openRegularFileInto(file, part.c_str(), status, log)) return refuse("Failed to open a part.", log);
    // Otherwise the result would replace one of its own sources.
    if (FileSys::isSameFile(part.c_str(), path.getUtf8())) return refuse("The output file is one of the parts.", log);
    parts.push_back(std::move(part));
    totalSize += status.size;
  }
  // With parts 1, 2 and 4 the list ends at 2. Finding 4 turns this into a failure instead of a
  // file that silently lacks its end.
  if (const int64_t later = laterPart(dir, prefix, std::ssize(parts) + 1, extension)) {
    log.LogDataInt64("firstMissing", std::ssize(parts) + 1);
    return refuse("A part is missing: there is a later one.", "found", later, log);
  }
  StagedFile output;
  // Each step runs only if the one before succeeded: the parts are appended in the order of their
  // numbers, the first failure stops the copying, and commit() is reached only when all of them
  // are in.
  return frame.done(output.beginPermitted(path.getUtf8(), totalSize, {.exclusive = true}, log) &&
                    std::ranges::all_of(parts,
                                        [&](const std::string& part) {
                                          FileDataSource source;
                                          return source.openDataSourceFileUtf8(part.c_str(), log) &&
                                                 source.copyToOutputPM(output, nullptr, nullptr, log);
                                        }) &&
                    output.commit(log));
}

}  // namespace tolvane
