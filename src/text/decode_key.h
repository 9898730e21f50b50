// Keys, passwords, salts, tags and challenges that a script gives as text. Decoders of data pass over what does not
// belong to their encoding; here that would leave a weaker secret, and nobody would notice. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/kept.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class XString;

// Appends. False, with nothing appended and the reason in the log, when a letter does not belong to the encoding, and
// for a text that gives no bytes, as an empty one. The encoding may be a charset; an unknown name means UTF-8.
Kept decodeKey(std::string_view text, const char* encoding, DataBuffer& out, LogBase& log);
Kept decodeKey(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log);
// The same in an encoding of text/encoding_mode.h, or in a code page.
Kept decodeKey(std::string_view text, int32_t code, DataBuffer& out, LogBase& log);

}  // namespace tolvane
