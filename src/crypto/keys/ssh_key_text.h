// Public keys as SSH programs write them down: the one line of OpenSSH, and the file of RFC 4716. The readers are
// members of the key holder. Any thread may call these functions. Outputs are replaced.
#pragma once
#include <string_view>

namespace tolvane {

class LogBase;
class StringBuffer;
class _qxPublicKey;

bool looksLikeOpenSshPublicKey(const StringBuffer& text);  // it names a type of key

// Of a comment only the first line is written.
bool toOpenSshPublicKey(const _qxPublicKey& key, std::string_view comment, StringBuffer& out, LogBase& log);
bool toRfc4716PublicKey(const _qxPublicKey& key, std::string_view comment, StringBuffer& out, LogBase& log);

}  // namespace tolvane
