// Random identifiers, and keys from passwords as old data was encrypted with. Any thread may call this.
#pragma once

namespace tolvane {

class DataBuffer;
class StringBuffer;
class XString;
class _qxCharset;

// Appends a random UUID (version 4) in small letters: 1f0e7c52-9a3b-4d2e-8c61-0a4b5d6e7f80.
bool generateRandomUuid(StringBuffer& out);

// Replaces the key by 32 bytes: the MD5 of the password and that of its base64 text.
void passwordToKey32(const DataBuffer& password, DataBuffer& key);
void passwordToKey32Sz(const char* password, DataBuffer& key);
void passwordToKey32X(const XString& password, const _qxCharset& charset, DataBuffer& key);

}  // namespace tolvane
