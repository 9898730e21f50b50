#include "io/shortcut.h"

#include "core/log/log_base.h"
#include "io/file_sys.h"

namespace tolvane {

static constexpr uint32_t kMaxFileSize = 100000;
static constexpr uint32_t kHeaderSize = 76;
static constexpr uint32_t kFlagsOffset = 20;
static constexpr int kMaxExtraBlocks = 500;

enum LinkFlag : uint32_t {
  kHasTargetIdList = 0x1,
  kHasLinkInfo = 0x2,
  kHasName = 0x4,
  kHasRelativePath = 0x8,
  kHasWorkingDir = 0x10,
  kHasArguments = 0x20,
  kHasIconLocation = 0x40,
};
enum FailPoint { kInHeader = 1, kInIdList, kInLinkInfo, kInStrings, kInExtraData };

static bool skip(const DataBuffer& bytes, uint32_t& at, uint32_t n) {
  if (n > bytes.getSize() - at) return false;
  at += n;
  return true;
}

// A block whose size counts its own four bytes. The size 0 stands alone.
static bool skipBlock(const DataBuffer& bytes, uint32_t& at, uint32_t& size) {
  return bytes.parseUint32(at, true, size) && (size == 0 || (size >= 4 && skip(bytes, at, size - 4)));
}

static bool readString(const DataBuffer& bytes, uint32_t& at, XString& out) {
  uint16_t numUnits = 0;
  DataBuffer text;
  if (!bytes.parseUint16(at, true, numUnits)) return false;
  if (numUnits == 0) return true;
  if (!bytes.parseBytes(at, 2u * numUnits, text)) return false;
  text.utf16LeToUtf8Sb(out.getUtf8Sb_rw());
  return true;
}

bool Shortcut::parse(const DataBuffer& bytes, LogBase& log) {
  const auto fail = [&](FailPoint point) {
    log.LogDataLong("failPoint", point);
    return false;
  };
  uint32_t at = 0, size = 0, flags = 0;
  if (!bytes.parseUint32(at, true, size)) return fail(kInHeader);
  if (size != kHeaderSize) return false;
  if (bytes.getSize() < kHeaderSize) return fail(kInHeader);
  at = kFlagsOffset;
  bytes.parseUint32(at, true, flags);
  at = kHeaderSize;

  uint16_t listSize = 0;
  if (flags & kHasTargetIdList && !(bytes.parseUint16(at, true, listSize) && skip(bytes, at, listSize)))
    return fail(kInIdList);
  if (flags & kHasLinkInfo && !skipBlock(bytes, at, size)) return fail(kInLinkInfo);
  XString other;
  for (const LinkFlag flag : {kHasName, kHasRelativePath, kHasWorkingDir, kHasArguments, kHasIconLocation}) {
    XString& text = flag == kHasRelativePath ? relativePath : flag == kHasWorkingDir ? workingDir : other;
    text.clear();
    if (flags & flag && !readString(bytes, at, text)) return fail(kInStrings);
  }
  for (int block = 0; block < kMaxExtraBlocks; block++) {
    if (!skipBlock(bytes, at, size)) return fail(kInExtraData);
    if (size == 0) break;
  }
  return true;
}

bool Shortcut::loadFile(const char* path, LogBase& log) {
  FileStatus status;
  DataBuffer bytes;
  return FileSys::checkRegularFile(path, status, log) && status.size <= kMaxFileSize &&
         bytes.loadFileUtf8(path, &log) && parse(bytes, log);
}

void Shortcut::getTarget(XString& out) const {
  out.copyFromX(workingDir);
  XString name(relativePath.getUtf8());
  if (!out.isEmpty() && !name.isEmpty()) {
    FileSys::stripPathRoot(name);
    if (!out.endsWithStr("\\")) out.appendUtf8("\\");
  }
  out.appendX(name);
  out.replaceChar('/', '\\');
  if (!out.isEmpty()) FileSys::canonicalizePath(out);
}

}  // namespace tolvane
