// A Debian package: an ar archive around a control archive and a data archive, which are not looked into. Any thread.
#pragma once

namespace tolvane {

class LogBase;
class XString;

// An archive whose path ends with ".xz" is named so in the package, any other ".gz".
bool writeDebianPackage(const XString& controlPath, const XString& dataPath, const XString& packagePath, LogBase& log);

}  // namespace tolvane
