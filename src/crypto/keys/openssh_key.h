// The private-key file of OpenSSH, "openssh-key-v1", from the bytes inside its PEM block. Any thread may call this.
#pragma once
#include <cstdint>

namespace tolvane {

class DataBuffer;
class LogBase;
class XString;
class _qxPublicKey;

bool isOpenSshKeyV1(const DataBuffer& bytes);

// The first key of the file with its comment: of any type, plain or under AES-256 in CTR or CBC mode. After a failure
// the holder is empty. The rounds left are those of loadPemKey.
bool loadAnyOpenSshKey(const DataBuffer& bytes, const XString& password, _qxPublicKey& key, LogBase& log,
                       int64_t* roundsLeft = nullptr);

}  // namespace tolvane
