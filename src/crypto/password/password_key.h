// Keys from passwords without salt or rounds, as old data was encrypted with. Any thread may call this.
#pragma once

namespace tolvane {

class DataBuffer;

// Replaces the key by 32 bytes: the MD5 of the password and that of its base64 text.
void passwordToKey32(const DataBuffer& password, DataBuffer& key);
void passwordToKey32Sz(const char* password, DataBuffer& key);

}  // namespace tolvane
