// The text of a key in a file. Any thread may call this.
#pragma once

namespace tolvane {

class LogBase;
class XString;

// If a private key is in it, in whatever form, the file is for its owner alone.
bool saveKeyText(const XString& text, const XString& path, LogBase& log);

}  // namespace tolvane
