// The one open file of a FileAccess.
#include "io/cls_file_access.h"

#include <algorithm>
#include <new>

#include "core/call/light_frame.h"
#include "core/classes/cls_string_builder.h"
#include "core/classes/give_bytes.h"
#include "core/log/refuse.h"
#include "io/file_sys.h"
#include "io/handle_cost.h"
#include "platform/system.h"

namespace tolvane {

// Keeps at most one file open in m_file and opens, positions, reads, writes and closes it. Each
// way of opening runs close() first, so a failed try leaves no earlier file open, and the outcome
// stays in m_openError for the two error getters, even after closing. All reads meet in read(),
// which updates m_endOfFile; all writes meet in write(), which refuses when nothing is open. Block
// calls take the size from sizeForBlocks(), and ReadBlock() moves the same file position that
// FileRead() and the writing methods go on from. A delete-on-close asked for in FileOpen() is
// carried out by close().
static constexpr uint32_t kTooManyOpenFiles = 7;  // a value of FileOpenError beside those of OpenError

ClsFileAccess* ClsFileAccess::createNew() { return new (std::nothrow) ClsFileAccess; }

bool ClsFileAccess::get_EndOfFile() {
  CritSecExitor lock(this);
  return m_endOfFile;
}

int32_t ClsFileAccess::get_FileOpenError() {
  CritSecExitor lock(this);
  return static_cast<int32_t>(m_openError);
}

void ClsFileAccess::get_FileOpenErrorMsg(XString& out) {
  // Indexed by m_openError, so the order has to follow the values 0 to 3.
  static constexpr const char* kTexts[] = {"Success.", "Access denied.", "File not found.",
                                           "General (non-specific) open error."};
  CritSecExitor lock(this);
  // The text is empty until the first try to open. The value 7 lies beyond the four texts, so it
  // must be caught before the table is indexed.
  out.setFromUtf8(!m_hasOpened                       ? ""
                  : m_openError == kTooManyOpenFiles ? "The process already has the maximum number of files open."
                                                     : kTexts[m_openError]);
}

// ---- opening ----

namespace {
// Masks, not single bits: kRead and kWrite hold two bits each, and optionsOf() takes either bit as
// enough.
enum Access : uint32_t { kRead = 0x80000001, kWrite = 0x40000002, kAll = 0x10000000, kAppendOnly = 0x4 };
// Counts on from 1 to 5; FileOpen() checks the range by the first and the last name, so a new
// value must keep both ends right.
enum Disposition : uint32_t { kCreateNew = 1, kCreateAlways, kOpenExisting, kOpenAlways, kTruncateExisting };
enum Flag : uint32_t { kDirectoryToo = 0x02000000, kDeleteOnClose = 0x04000000 };
}  // namespace

// Turns the numbers of a FileOpen() call into options. A disposition outside 1 to 5 would fall
// through to Fail here, so the caller rejects it beforehand.
static FileOpen optionsOf(uint32_t access, uint32_t shareMode, uint32_t disposition, uint32_t attributes) {
  using enum FileOpen::Missing;
  const bool truncate = disposition == kCreateAlways || disposition == kTruncateExisting;
  const bool write = access & (kWrite | kAll | kAppendOnly);
  // Access without any write bit counts as reading, so 0 opens for reading. Truncating brings
  // write access along, even if just reading was asked for. Append mode needs kAppendOnly without
  // the stronger bits: 0x4 gives write and append, while 0x40000004 gives plain writing at the
  // file position.
  return {.read = access & (kRead | kAll) || !write,
          .write = write || truncate,
          .missing = disposition == kCreateNew                                    ? MustCreate
                     : disposition == kCreateAlways || disposition == kOpenAlways ? Create
                                                                                  : Fail,
          .truncate = truncate,
          .exclusive = shareMode == 0,
          .append = write && !(access & (kWrite | kAll)),
          .directory = (attributes & kDirectoryToo) != 0,
          .mode = attributes & kAttributeReadOnly ? 0444u : 0666u};
}

// A missing file and a missing folder share one value here, the one with the text "File not
// found."
static uint32_t fileOpenErrorOf(uint32_t systemError) {
  switch (systemError) {
    case kErrorFileNotFound:
    case kErrorPathNotFound:
      return kOpenNoDirectory;
    case kErrorAccessDenied:
      return kOpenDenied;
    case kErrorTooManyOpenFiles:
      return kTooManyOpenFiles;
    default:
      return kOpenOtherError;
  }
}

bool ClsFileAccess::FileOpen(const XString& path, uint32_t access, uint32_t shareMode, uint32_t disposition,
                             uint32_t attributes) {
  LightFrame frame(*this, "FileOpen");
  close();
  // Set before the checks, so that a refused try also gets its text from get_FileOpenErrorMsg().
  m_hasOpened = true;
  if (disposition < kCreateNew || disposition > kTruncateExisting) {
    frame.log.LogError("The create disposition must be 1 to 5.");
    frame.log.LogDataUint32("createDisposition", disposition);
    m_openError = kOpenOtherError;
    return false;
  }
  const auto options = optionsOf(access, shareMode, disposition, attributes);
  if (!FileSys::open(m_file, path.getUtf8(), options, m_openError, frame.log)) {
    // Replaces what open() left in m_openError by a value made from the system's error, which is
    // read right away because later system calls may change it.
    m_openError = fileOpenErrorOf(getLastError());
    frame.log.LogDataUint32("dwLastError", getLastError());
    return false;
  }
  m_heapBytes = kHeapBytesOfHandle;
  // Resolved now, so that a relative path still means the same file if the current folder changes
  // before close() deletes it.
  if (attributes & kDeleteOnClose) resolvePath(nativePath(path.getUtf8()).c_str(), m_deleteOnClose);
  return true;
}

// The common frame of the four simple ways to open. The callable runs after close(), when m_file
// is free again, and reports its reason through m_openError. m_deleteOnClose stays empty on this
// way.
template <class Open>
bool ClsFileAccess::openWith(const char* method, Open open) {
  LightFrame frame(*this, method);
  close();
  m_hasOpened = true;
  const bool ok = open();
  if (ok) m_heapBytes = kHeapBytesOfHandle;
  logSuccessFailed(ok);
  return ok;
}

bool ClsFileAccess::OpenForAppend(const XString& path) {
  return openWith("OpenForAppend",
                  [&] { return FileSys::openForAppendInto(m_file, path.getUtf8(), m_openError, m_log); });
}

bool ClsFileAccess::OpenForRead(const XString& path) {
  return openWith("OpenForRead", [&] { return FileSys::openForReadInto(m_file, path.getUtf8(), m_openError, m_log); });
}

bool ClsFileAccess::OpenForReadWrite(const XString& path) {
  return openWith("OpenForReadWrite",
                  [&] { return FileSys::openForReadWriteInto(m_file, path.getUtf8(), {}, m_openError, m_log); });
}

bool ClsFileAccess::OpenForWrite(const XString& path) {
  return openWith("OpenForWrite",
                  [&] { return FileSys::openForWriteInto(m_file, path.getUtf8(), {}, m_openError, m_log); });
}

// Also runs in the destructor and before each opening, so it has to cope with no file being open.
// m_openError and m_hasOpened are kept on purpose: the last outcome can still be asked for.
void ClsFileAccess::close() {
  FileStatus opened, named;  // the name may have gone to another file meanwhile
  // Has to come before m_file.finish(), because the comparison needs the descriptor of the file
  // that is still open. Unless both are the same regular file, nothing is deleted.
  if (!m_deleteOnClose.empty() && fileStatus(m_file.descriptor(), opened) && opened.kind == FileKind::File &&
      fileStatus(m_deleteOnClose.c_str(), named) && opened.isSameFile(named))
    deleteFile(m_deleteOnClose.c_str());
  m_deleteOnClose.clear();
  m_file.finish(m_log);
  m_heapBytes = 0;
  m_endOfFile = false;
}

void ClsFileAccess::FileClose() {
  LightFrame frame(*this, "FileClose");
  close();
}

// ---- reading ----

bool ClsFileAccess::FileSeek(int64_t offset, int32_t origin) {
  LightFrame frame(*this, "FileSeek");
  if (!m_file.isHandleOpen()) return refuse("No file is open.", frame.log);
  if (origin == 1) return m_file.setFilePointerRelative(offset, frame.log);
  if (origin == 2) {
    // From the end, a positive offset is cut to 0: with 100 bytes, -10 leads to 90, +10 to 100,
    // and -150 to -50, which is refused below. An origin other than 1 or 2 counts from the start.
    const int64_t size = m_file.fileSize64(frame.log);
    if (size < 0) return false;
    offset = size + std::min<int64_t>(offset, 0);
  }
  return offset < 0 ? refuse("The position is before the start of the file.", frame.log)
                    : m_file.setFilePointerAbsolute(offset, frame.log);
}

// The count is only a limit: the memory follows what the file has.
bool ClsFileAccess::read(uint32_t maxBytes, DataBuffer& out, LogBase& log) {
  constexpr uint32_t kStep = 65536;
  // A count of zero is logged, yet the call succeeds without touching the file or m_endOfFile.
  if (maxBytes == 0) log.LogError("Requested number of bytes is zero");
  LogNull quiet;
  int64_t step = kStep;
  // Asks for one byte more than the file has left, so that one round can run into the end: at the
  // start of a file of 1,000,000 bytes, a limit of 4,000,000,000 reserves 1,000,001 bytes. The
  // size is just an estimate, so failures to get it are not logged, and 65536 is the least.
  if (maxBytes > kStep) step = std::max(step, m_file.fileSize64(quiet) - m_file.getPosition64(quiet) + 1);
  // Callers pass an empty buffer, so its size is what has been read so far. If the size was not
  // known, full reads ask for 65536, 65536, 131072 and so on, doubling the total each time.
  for (uint32_t left = maxBytes; left > 0; step = std::max(kStep, out.getSize())) {
    const auto wanted = static_cast<uint32_t>(std::min<int64_t>(left, step));
    uint8_t* space = out.getAppendPtr(wanted);
    if (!space) log.LogMemoryAllocFailed(0, wanted);
    uint32_t numRead = 0;
    if (!space || !m_file.readBytes(space, wanted, numRead, m_endOfFile, log)) return false;
    out.addToSize(numRead);
    left = m_endOfFile ? 0 : left - numRead;
  }
  return true;
}

bool ClsFileAccess::FileRead(uint32_t maxBytes, DataBuffer& out) {
  LightFrame frame(*this, "FileRead");
  out.clear();
  return read(maxBytes, out, frame.log);
}

bool ClsFileAccess::FileReadBd(uint32_t maxBytes, ClsBinData* out) {
  MethodFrame frame(*this, "FileReadBd");
  frame.quiet();
  DataBuffer bytes;
  // Read into a buffer of its own first, so that a read that fails halfway adds nothing to the
  // BinData.
  return read(maxBytes, bytes, frame.log) && giveBytes(bytes, *out);
}

// The size of the open file, or -1. A block size that is not positive is refused first, which lets
// GetNumBlocks() divide by it. Other kinds than regular files are refused, too.
int64_t ClsFileAccess::sizeForBlocks(int32_t blockSize, LogBase& log) {
  FileStatus status;
  if (blockSize <= 0)
    log.LogError("Invalid blockSize (0 or negative)");
  else if (!m_file.isHandleOpen())
    log.LogError("No file is open.");
  else if (!fileStatus(m_file.descriptor(), status) || status.kind != FileKind::File)
    log.LogError("Unable to get file size.");
  else
    return static_cast<int64_t>(status.size);
  return -1;
}

int32_t ClsFileAccess::GetNumBlocks(int32_t blockSize) {
  LightFrame frame(*this, "GetNumBlocks");
  const int64_t size = sizeForBlocks(blockSize, frame.log);
  if (size < 0) return -1;
  // Rounds up for a last block that is not full: 10 bytes in blocks of 4 make 2 + 1 = 3, and an
  // empty file has 0 blocks.
  const int64_t numBlocks = size / blockSize + (size % blockSize != 0);
  if (numBlocks <= INT32_MAX) return static_cast<int32_t>(numBlocks);
  frame.log.LogError("The number of blocks does not fit in 32 bits.");
  frame.log.LogDataInt64("numBlocks", numBlocks);
  return -1;
}

bool ClsFileAccess::ReadBlock(int32_t index, int32_t blockSize, DataBuffer& out) {
  LightFrame frame(*this, "ReadBlock");
  LogBase& log = frame.log;
  out.clear();
  if (index < 0) return refuse("blockIndex cannot be negative.", log);
  // Multiplied in 64 bits, since index 3,000,000 with blocks of 1,000 bytes is already past the
  // range of 32 bits.
  const int64_t size = sizeForBlocks(blockSize, log), position = int64_t{index} * blockSize;
  if (size < 0) return false;
  if (position >= size) return refuse("Position beyond end of file.", log);
  if (!m_file.setFilePointerAbsolute(position, log)) return refuse("Unable to set file pointer", log);
  // The last block may be shorter: with 10 bytes and blocks of 4, index 2 starts at 8 and wants 2
  // bytes, while index 3 would start at 12 and was refused above.
  const auto wanted = static_cast<uint32_t>(std::min<int64_t>(blockSize, size - position));
  // The file may have shrunk since its size was taken, so a read that succeeds but is short counts
  // as a failure as well.
  if (read(wanted, out, log) && out.getSize() == wanted) return true;
  log.LogDataLong("blockIndex", index);
  log.LogDataLong("blockSize", blockSize);
  log.LogDataUint32("szToRead32", wanted);
  return refuse("Did not read the entire block.", "numBytesRead", out.getSize(), log);
}

// ---- writing ----

bool ClsFileAccess::write(std::string_view bytes, LogBase& log) {
  return m_file.isHandleOpen() ? m_file.writeBytes(bytes.data(), bytes.size(), log) : refuse("File not open", log);
}

bool ClsFileAccess::writeText(const XString& text, const XString& charset, LogBase& log) {
  DataBuffer bytes;
  // Converted without a byte-order mark, so that repeated appends put none in the middle of the
  // file. Text that cannot be converted leaves the file as it was.
  if (text.getConvertedMaybePreamble(charset.getUtf8(), false, bytes)) return write(bytes.view(), log);
  return refuse("The text cannot be written in this charset.", "charset", charset, log);
}

bool ClsFileAccess::FileWrite(const DataBuffer& bytes) {
  LightFrame frame(*this, "FileWrite");
  return write(bytes.view(), frame.log);
}

bool ClsFileAccess::FileWriteBd(ClsBinData* bytes, int32_t offset, int32_t numBytes) {
  MethodFrame frame(*this, "FileWriteBd");
  frame.quiet();
  offset = std::max(offset, 0);
  // A negative offset has become 0 by now. With 10 bytes, offset 4 leaves 6, so a count of 20
  // writes 6, as does 0 or a negative count. An empty BinData is refused even at offset 0.
  const int32_t left = bytes->get_NumBytes() - offset;
  if (left <= 0) {
    frame.log.LogDataLong("offset", offset);
    return refuse("The offset is not within the data.", frame.log);
  }
  DataBuffer chunk;
  return bytes->GetBinaryChunk(offset, numBytes > 0 ? std::min(numBytes, left) : left, chunk) &&
         write(chunk.view(), frame.log);
}

bool ClsFileAccess::AppendAnsi(const XString& text) {
  LightFrame frame(*this, "AppendAnsi");
  return write(text.getAnsiSb().view(), frame.log);
}

bool ClsFileAccess::AppendBd(ClsBinData* bytes) {
  LightFrame frame(*this, "AppendBd");
  DataBuffer copy;
  return bytes->GetBinary(copy) && write(copy.view(), frame.log);
}

bool ClsFileAccess::AppendSb(ClsStringBuilder* text, const XString& charset) {
  LightFrame frame(*this, "AppendSb");
  XString copy;
  return text->GetAsString(copy) && writeText(copy, charset, frame.log);
}

bool ClsFileAccess::AppendText(const XString& text, const XString& charset) {
  LightFrame frame(*this, "AppendText");
  return writeText(text, charset, frame.log);
}

bool ClsFileAccess::AppendUnicodeBOM() {
  LightFrame frame(*this, "AppendUnicodeBOM");
  // The length of the literal is found by its closing zero, which works because the mark itself
  // has no zero byte.
  return write("\xFF\xFE", frame.log);
}

bool ClsFileAccess::AppendUtf8BOM() {
  LightFrame frame(*this, "AppendUtf8BOM");
  return write("\xEF\xBB\xBF", frame.log);
}

}  // namespace tolvane
