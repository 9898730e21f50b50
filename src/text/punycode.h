// Punycode, the ASCII form of one label of an international domain name, without its "xn--". Output is appended; false
// leaves it as it was. Any thread.
#pragma once

namespace tolvane {

class DataBuffer;
class LogBase;
class XString;

bool punycodeEncode(const XString& text, XString& out, LogBase& log);
bool punycodeDecode(const XString& text, XString& out, LogBase& log);
bool punycodeEncodeUtf32(const DataBuffer& codePoints, DataBuffer& out);  // replaces what out holds

}  // namespace tolvane
