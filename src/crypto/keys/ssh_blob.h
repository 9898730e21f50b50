// Keys as SSH sends and stores them: the public blob, which begins with the name of the key's type, and the private
// numbers as PuTTY files have them. Any thread may call these functions. Outputs are replaced.
#pragma once
#include "crypto/keys/ssh_wire.h"

namespace tolvane {

class _qxPublicKey;

// With publicOnly the private blob is not looked at. After a failure the holder is empty.
bool publicKeyBlobsToKey(const DataBuffer& publicBlob, const DataBuffer& privateBlob, bool publicOnly,
                         _qxPublicKey& key, LogBase& log);

bool keyToPublicKeyBlob(const _qxPublicKey& key, DataBuffer& out, LogBase& log);
bool keyToPrivateKeyBlob(const _qxPublicKey& key, DataBuffer& out, LogBase& log);
std::string_view sshKeyTypeOf(const DataBuffer& publicBlob);  // empty for bytes that are no blob

}  // namespace tolvane
