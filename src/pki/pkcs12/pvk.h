// RSA keys in the forms of Windows tools: the PRIVATEKEYBLOB, and the PVK file around it. Both become the DER of
// PKCS#1, which replaces the output. Any thread may call these functions.
#pragma once

namespace tolvane {

class DataBuffer;
class LogBase;
class XString;

bool privateKeyBlobToDer(const DataBuffer& blob, DataBuffer& out, LogBase& log);
bool pvkToDer(const DataBuffer& pvk, const XString& password, DataBuffer& out, LogBase& log);

}  // namespace tolvane
