// Texts that are loaded from files and saved to them.
#include <memory>

#include "core/data_buffer.h"
#include "core/log_base.h"
#include "core/string_buffer.h"
#include "core/xstring.h"
#include "io/file_sys.h"
#include "text/encoding_convert.h"

namespace tolvane {

bool StringBuffer::loadFromFile(const XString& path, LogBase& log) {
  DataBuffer bytes;
  if (!bytes.loadFileX(path, log)) return false;
  // An empty file is a success and adds nothing.
  if (bytes.isEmpty()) return true;
  // The bytes are appended, but the marks below are looked for at the start of the whole buffer.
  // The mark of the file is therefore recognised only if the buffer was empty before the call.
  if (!appendN(bytes.getData(), bytes.getSize())) {
    log.LogError("Out of memory reading file into string m_buffer");
    log.LogDataUint32("fileSize", bytes.getSize());
    return false;
  }
  // A byte-order mark at the start tells the form of the whole text.
  const bool littleEndian = view().starts_with("\xFF\xFE");
  if (littleEndian || view().starts_with("\xFE\xFF")) {
    LogNull quiet;
    DataBuffer utf8;
    // The conversion reads from m_data, so its result needs a buffer of its own, which then
    // replaces the text.
    EncodingConvert().EncConvert(littleEndian ? CodePage::utf16le : CodePage::utf16be, CodePage::utf8, m_data, m_length,
                                 utf8, quiet);
    return takeDataBuffer(utf8);
  }
  // The mark of UTF-8 is three bytes long. Bytes without a mark are kept as they are.
  if (view().starts_with("\xEF\xBB\xBF")) removeRange(0, 3);
  return true;
}

bool StringBuffer::loadFromFileAnsi(const char* path, LogBase& log) {
  XString name;
  name.setFromAnsi(path);
  return loadFromFile(name, log);
}

StringBuffer* StringBuffer::loadFileToNewSb(const XString& path, LogBase& log) {
  // The caller owns the text that is returned. If loading fails, unique_ptr frees it and the
  // result is null.
  std::unique_ptr<StringBuffer> text(newEmptySb());
  return text && text->loadFromFile(path, log) ? text.release() : nullptr;
}

StringBuffer* StringBuffer::loadFileToNewSbUtf8(const char* path, LogBase& log) {
  return loadFileToNewSb(XString(path), log);
}

bool StringBuffer::saveToFile(const char* path, LogBase& log) const {
  return FileSys::writeFileUtf8(path, m_data, m_length, &log);
}

}  // namespace tolvane
