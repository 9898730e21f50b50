// RSA on whole blocks, as long as the modulus. For the sources of the RSA engine only.
#pragma once
#include <cstddef>

namespace tolvane {

class DataBuffer;
class LogBase;
class rsa_key;

// out = input^e or input^d mod n with all its leading zeros.
bool rsaBlockPower(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out, LogBase& log);
// The same for the input's bytes in reversed order; and for those only where the input itself is no valid number.
bool rsaBlockPowerReversed(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out,
                           LogBase& log);
bool rsaBlockPowerRetryReversed(const void* input, size_t inputLen, int keyType, const rsa_key& key, DataBuffer& out,
                                bool& reversed, LogBase& log);

}  // namespace tolvane
