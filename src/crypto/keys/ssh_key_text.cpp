#include "crypto/keys/ssh_key_text.h"

#include <string>

#include "core/log/refuse.h"
#include "crypto/keys/key_text.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/secret.h"
#include "io/file_sys.h"
#include "io/regular_file.h"
#include "text/content_coding.h"

namespace tolvane {

using namespace keytext;

bool looksLikeOpenSshPublicKey(const StringBuffer& text) {
  return text.containsSubstring("ssh-rsa") || text.containsSubstring("ssh-dss") ||
         text.containsSubstring("ssh-ed25519") || text.containsSubstring("ecdsa-sha2-");
}

// A long text may be a key in some other form, which the log must not show. So it is a path only if there is a file.
static bool mayBePath(const XString& text) {
  constexpr uint32_t kShort = 199;
  FileStatus file;
  return text.getSizeUtf8() <= kShort || FileSys::status(text.getUtf8(), file);
}

static bool replaceByFile(XString& path, LogBase& log) {
  SecretText content;
  return mayBeReadAsText(path.getUtf8(), log) && content.loadFromFile(path, log) && path.setFromSbUtf8(content);
}

static bool loadBase64Blob(std::string_view base64, _qxPublicKey& key, LogBase& log) {
  SecretBytes blob;
  return ContentCoding::decodeBase64(base64.data(), base64.size(), blob) &&
         publicKeyBlobsToKey(blob, DataBuffer(), true, key, log);
}

static std::string_view takeWord(std::string_view& text) {
  text = trimmedView(text);
  return takeUntil(kBlanks, text);
}

// A host in known_hosts can have a name like "ssh-1".
static bool beginsWithKey(std::string_view text) {
  const std::string_view type = takeWord(text);
  return (type.starts_with("ssh-") || type.starts_with("ecdsa-sha2-")) && trimmedView(text).starts_with("AAAA");
}

// Those that may stand before the key in authorized_keys. Their blanks are in quotes.
static std::string_view withoutOptions(std::string_view line) {
  line = trimmedView(line);
  if (beginsWithKey(line)) return line;
  size_t end = 0;
  for (bool quoted = false; end < line.size() && (quoted || line[end] != ' '); end++) {
    if (line[end] == '"' && !(end > 0 && line[end - 1] == '\\')) quoted = !quoted;
  }
  const std::string_view key = trimmedView(line.substr(end));
  return beginsWithKey(key) ? key : line;
}

bool _qxPublicKey::loadOpenSshPublicKey(XString& text, XString& comment, LogBase& log) {
  const LogContextExitor context(log, "loadOpenSshPublicKey");
  clear();
  comment.clear();
  // Folders have names such as "ssh-keys", but each key begins with the size of its type, which is AAAA.
  const bool isKey = text.containsSubstringUtf8("AAAA") &&
                     (text.containsSubstringUtf8("ssh-") || looksLikeOpenSshPublicKey(text.getUtf8Sb()));
  if (!isKey && !text.containsSubstringUtf8("BEGIN SSH") && mayBePath(text)) {
    log.LogInfo("This must be a filename and not the actual key content.");
    if (!replaceByFile(text, log)) return false;
  }
  if (text.containsSubstringUtf8("BEGIN SSH")) {
    log.LogInfo("This is really an Rfc4716 PEM public key.");
    return loadRfc4716PublicKey(text, comment, log);
  }
  std::string_view rest = withoutOptions(text.view());
  takeWord(rest);  // the type, which the blob tells again
  const std::string_view base64 = takeWord(rest);
  if (base64.empty()) return refuse("No Base64 key content found.", log);
  const std::string_view behind(base64.end(), text.view().end());
  const std::string_view restOfLine = trimmedView(firstLine(behind));
  return loadBase64Blob(base64, *this, log) && comment.setFromUtf8N(restOfLine.data(), restOfLine.size());
}

// A header that ends with a backslash goes on in the next line.
static std::string readHeader(std::string_view line, std::string_view& rest) {
  std::string header(trimmedView(line));
  while (header.ends_with('\\')) {
    header.pop_back();
    line = takeLine(rest);
    header += line.substr(0, line.find_last_not_of(kBlanks) + 1);
  }
  return header;
}

static void appendIfComment(std::string_view header, XString& comment) {
  if (!sameNoCase(takeUntil(":", header), "Comment")) return;
  header = trimmedView(header);
  if (header.starts_with('"') || header.starts_with('\'')) {
    const char quote = header.front();
    header = trimmedView(header.substr(1));
    if (header.ends_with(quote)) header.remove_suffix(1);
  }
  comment.appendUtf8N(header.data(), header.size());
}

bool _qxPublicKey::loadRfc4716PublicKey(XString& text, XString& comment, LogBase& log) {
  const LogContextExitor context(log, "loadRfc4716PublicKey");
  clear();
  comment.clear();
  if (!text.containsSubstringUtf8("BEGIN") && mayBePath(text) && !replaceByFile(text, log)) return false;
  enum { kBefore, kHeaders, kBody } place = kBefore;
  SecretText base64;
  for (std::string_view rest = text.view(); !rest.empty();) {
    const SecretText line(takeLine(rest));
    if (place == kBefore) {
      if (line.containsSubstringNoCase("---- BEGIN")) place = kHeaders;
    } else if (place == kHeaders && line.containsChar(':')) {
      appendIfComment(readHeader(line.view(), rest), comment);
    } else if (line.containsSubstringNoCase("---- END")) {
      break;
    } else {
      place = kBody;
      base64.append(line.view());
    }
  }
  if (base64.isEmpty()) return refuse("No Base64 key content found.", log);
  return loadBase64Blob(base64.view(), *this, log);
}

bool toOpenSshPublicKey(const _qxPublicKey& key, std::string_view comment, StringBuffer& out, LogBase& log) {
  out.clear();
  DataBuffer blob;
  comment = firstLine(comment);
  return keyToPublicKeyBlob(key, blob, log) && out.append(sshKeyTypeOf(blob)) && out.appendChar(' ') &&
         out.appendBase64(blob.getData(), blob.getSize()) &&
         (comment.empty() || (out.appendChar(' ') && out.append(comment)));
}

// No line may have more than 72 bytes, and none is cut within a character.
static void appendHeader(std::string_view header, StringBuffer& out) {
  constexpr size_t kLongestLine = 72, kLongestCharacter = 4;
  while (header.size() > kLongestLine) {
    size_t length = kLongestLine - 1;
    while (length > kLongestLine - kLongestCharacter && (header[length] & 0xC0) == 0x80) length--;
    out.append(header.substr(0, length));
    out.append("\\\r\n");
    header.remove_prefix(length);
  }
  out.append(header);
  out.appendCRLF();
}

bool toRfc4716PublicKey(const _qxPublicKey& key, std::string_view comment, StringBuffer& out, LogBase& log) {
  out.clear();
  DataBuffer blob;
  if (!keyToPublicKeyBlob(key, blob, log)) return false;
  out.append("---- BEGIN SSH2 PUBLIC KEY ----\r\n");
  appendHeader("Comment: \"" + std::string(firstLine(comment)) + '"', out);
  return ContentCoding::encodePemLines(blob.getData(), blob.getSize(), out) &&
         out.append("---- END SSH2 PUBLIC KEY ----\r\n");
}

}  // namespace tolvane
