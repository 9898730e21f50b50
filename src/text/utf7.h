// UTF-7, and its variant for the names of IMAP mailboxes. UTF-16 is little-endian. Output is appended. The decoders are
// false for malformed input, of which they still give what can be read. Any thread.
#pragma once
#include <cstddef>

namespace tolvane {

class DataBuffer;

bool utf16ToUtf7(const void* data, size_t size, DataBuffer& out);
bool utf7ToUtf16(const void* data, size_t size, DataBuffer& out);
bool utf16ToImapUtf7(const DataBuffer& utf16, DataBuffer& out);
bool imapUtf7ToUtf16(const DataBuffer& utf7, DataBuffer& out);

}  // namespace tolvane
