// Time stamps (RFC 3161): the request to an authority, and the check of its reply. Any thread.
#pragma once
#include <string_view>

namespace tolvane {

class ClsCert;
class DataBuffer;
class LogBase;
class SystemCertsHolder;
class XString;

// Replaces `out`. The hash is base64; an empty policy leaves the choice to the authority.
bool createTimestampRequest(const XString& hashAlgorithm, const XString& hash, const XString& policyOid, bool addNonce,
                            bool requestTsaCert, DataBuffer& out, LogBase& log);

enum TimestampFailure { kTimestampUnreadable = -1, kTimestampNotSigned = -2 };
// The status that the authority gave (0: granted, 1: granted with changes), or one of the failures. With the
// authority's certificate, which may be null or empty, nobody else may have signed; `known` learns it. Without one any
// signer will do.
int verifyTimestampReply(std::string_view reply, ClsCert* tsaCert, SystemCertsHolder& known, LogBase& log);

}  // namespace tolvane
