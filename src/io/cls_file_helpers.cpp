#include "io/cls_file_helpers.h"

#include "core/string/xstring.h"
#include "io/file_sys.h"

namespace tolvane {

bool ClsFileHelpers::loadFile(const XString& path, DataBuffer& out, const char* failure, LogBase& log) {
  if (out.loadFileX(path, log)) return true;
  log.LogError(failure);
  log.LogDataX("path", path);
  return false;
}

bool ClsFileHelpers::ReadFile(const XString& path, DataBuffer& out) {
  MethodFrame frame(*this, "ReadFile");
  frame.quiet();
  return loadFile(path, out, "Failed to read file", frame.log);
}

bool ClsFileHelpers::ReadFileToString(const XString& path, const XString& charset, XString& out) {
  MethodFrame frame(*this, "ReadFileToString");
  return frame.done(out.loadTextFile(path.getUtf8(), charset.getUtf8(), &frame.log));
}

bool ClsFileHelpers::WriteFile(const XString& path, const DataBuffer& bytes) {
  MethodFrame frame(*this, "WriteFile");
  frame.quiet();
  return FileSys::writeFileDb(path.getUtf8(), bytes, &frame.log);
}

bool ClsFileHelpers::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
  MethodFrame frame(*this, "WriteStringToFile");
  frame.log.LogDataX("path", path);
  frame.log.LogDataX("charset", charset);
  return frame.done(text.saveToFileX(path, charset, &frame.log));
}

}  // namespace tolvane
