// Texts that are loaded from files and saved to them.
#include <memory>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "core/string/xstring.h"
#include "io/file_sys.h"
#include "text/encoding_convert.h"

namespace tolvane {

bool StringBuffer::loadFromFile(const XString& path, LogBase& log) {
  DataBuffer bytes;
  bytes.setSecureFlag(m_secure);
  if (!bytes.loadFileX(path, log)) return false;
  // A byte-order mark tells the form of the whole text. It is converted before a 0 at its end could be dropped.
  std::string_view text = bytes.view();
  DataBuffer utf8;
  utf8.setSecureFlag(m_secure);
  if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) {
    LogNull quiet;
    EncodingConvert().EncConvert(CodePage::utf16le, CodePage::utf8, text.data(), text.size(), utf8, quiet).anyway();
    text = utf8.view();
  }
  if (append(withoutUtf8Mark(text))) return true;
  log.LogError("Out of memory reading file into string m_buffer");
  log.LogDataUint32("fileSize", bytes.getSize());
  return false;
}

StringBuffer* StringBuffer::loadFileToNewSb(const XString& path, LogBase& log) {
  std::unique_ptr<StringBuffer> text(newEmptySb());
  return text && text->loadFromFile(path, log) ? text.release() : nullptr;
}

bool StringBuffer::saveToFile(const char* path, LogBase& log) const {
  return FileSys::writeFileUtf8(path, m_data, m_length, &log);
}

}  // namespace tolvane
