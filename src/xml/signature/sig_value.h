// The SignatureValue over the canonical bytes of a SignedInfo, in the forms of XML signatures: DSA and ECDSA give r and
// s side by side, and a MAC is never cut short. A false result has its reason in the log. Any thread.
#pragma once
#include "xml/signature/sig_algorithms.h"

namespace tolvane {

class DataBuffer;
class XString;
class _qxPublicKey;

// Replaces the key. The encoding may also be a charset, for the bytes of the text itself; an unknown name means base64.
bool decodeHmacKey(const XString& text, const XString& encoding, DataBuffer& key, LogBase& log);

bool signWithKey(std::string_view signedInfo, SignatureMethod method, const _qxPublicKey& key, DataBuffer& value,
                 LogBase& log);
bool signWithHmac(std::string_view signedInfo, int hashId, const DataBuffer& key, DataBuffer& value, LogBase& log);

bool verifyWithKey(std::string_view signedInfo, SignatureMethod method, const _qxPublicKey& key, std::string_view value,
                   LogBase& log);
bool verifyWithHmac(std::string_view signedInfo, int hashId, const DataBuffer& key, std::string_view value,
                    LogBase& log);

}  // namespace tolvane
