// Signatures as SSH has them: those of servers over a key exchange, and those of users over a login. Any thread.
#pragma once
#include <string_view>

#include "ssh/transport/algorithms.h"

namespace tolvane {

class DataBuffer;
class LogBase;
class _qxPublicKey;

// Loads the key in the blob and checks the signature over the data. Both must be of the method that was agreed on.
bool sshVerifySignature(const SshSignatureMethod& method, std::string_view keyBlob, std::string_view signature,
                        std::string_view data, _qxPublicKey& key, LogBase& log);

// Replaces out by the signature with the name of its method.
bool sshSign(const SshSignatureMethod& method, const _qxPublicKey& key, std::string_view data, DataBuffer& out,
             LogBase& log);

}  // namespace tolvane
