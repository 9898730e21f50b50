/*
 * Translates names of mailboxes between UTF-8 and modified UTF-7 by way of UTF-16, and escapes
 * names for commands only after they were encoded.
 */
#include "mail/imap/mailbox_name.h"

#include "core/string/cstring.h"
#include "core/string/xstring.h"
#include "text/utf7.h"

namespace tolvane {

static bool isAscii(std::string_view text) { return is7bit(text.data(), text.size()); }

std::string escapeForQuotes(std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '"' || c == '\\') escaped += '\\';
    escaped += c;
  }
  return escaped;
}

static std::string toImapUtf7(std::string_view name) {
  XString text;
  DataBuffer utf16, utf7;
  text.setFromUtf8N(name.data(), name.size());
  text.getUtf16Le(false, utf16);
  utf16ToImapUtf7(utf16, utf7);
  return std::string(utf7.view());
}

std::string encodeMailboxName(std::string_view name) {
  // An "&" begins an encoded run, so it must be encoded even in plain ASCII: "R&D" becomes "R&-D".
  return escapeForQuotes(isAscii(name) && name.find('&') == name.npos ? std::string(name) : toImapUtf7(name));
}

std::string encodeMailboxReference(std::string_view name) {
  // An "&" in ASCII stays here, as "R&-D" would otherwise become "R&--D".
  return escapeForQuotes(isAscii(name) ? std::string(name) : toImapUtf7(name));
}

std::string decodeMailboxName(std::string_view name) {
  DataBuffer utf7, utf16;
  XString text;
  // Each step that fails gives back the name unchanged. The size is halved because it counts bytes
  // and the call takes 16-bit units.
  if (name.find('&') == name.npos || !isAscii(name) || !utf7.append(name) || !imapUtf7ToUtf16(utf7, utf16) ||
      !text.setFromUtf16N(reinterpret_cast<const uint16_t*>(utf16.getData()), utf16.getSize() / 2)) {
    return std::string(name);
  }
  return std::string(text.view());
}

}  // namespace tolvane
