// The private-key files of PuTTY (.ppk). Version 2 is read and written; version 3 is read unless it is encrypted, which
// takes Argon2. Any thread may call these functions. Outputs are replaced.
#pragma once
#include <string_view>

namespace tolvane {

class LogBase;
class StringBuffer;
class XString;
class _qxPublicKey;

bool looksLikePuttyKey(const StringBuffer& text);

// After a failure the holder is empty.
bool fromPuttyPrivateKey(const XString& text, const XString& password, _qxPublicKey& key, XString& comment,
                         LogBase& log);
// Encrypted unless the password is empty. Of the comment only the first line is written.
bool toPuttyPrivateKey(const _qxPublicKey& key, const XString& password, std::string_view comment, StringBuffer& out,
                       LogBase& log);

}  // namespace tolvane
