#include "net/files/remote_name.h"

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "text/encoding_convert.h"

namespace tolvane {

bool encodeRemoteName(std::string_view text, uint32_t codePage, DataBuffer& out, LogBase& log) {
  if (text.find('\0') != text.npos) return refuse("A file name can't hold a zero byte.", log);  // it would end there
  if (codePage == CodePage::utf8) return out.append(text);
  DataBuffer encoded, back;
  encoded.setSecureFlag(true);  // commands are encoded here too, and some hold a password
  back.setSecureFlag(true);
  LogNull quiet;
  if (EncodingConvert().EncConvert(CodePage::utf8, codePage, text.data(), text.size(), encoded, quiet) &&
      EncodingConvert().EncConvert(codePage, CodePage::utf8, encoded.getData(), encoded.getSize(), back, quiet) &&
      back.view() == text) {
    return out.appendDb(encoded);
  }
  return refuse("The charset of the server lacks a letter of this text.", "codePage", codePage, log);
}

std::string decodeRemoteName(std::string_view bytes, uint32_t codePage) {
  if (codePage == CodePage::utf8) return std::string(bytes);
  DataBuffer text;
  LogNull quiet;
  const bool ok = EncodingConvert().EncConvert(codePage, CodePage::utf8, bytes.data(), bytes.size(), text, quiet);
  return std::string(ok ? text.view() : bytes);
}

}  // namespace tolvane
