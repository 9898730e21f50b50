// Responses to one-time password challenges (RFC 2289), as some FTP servers ask for them. Any thread may call it.
#pragma once
#include <cstdint>

namespace tolvane {

class StringBuffer;

// Replaces `out` by "50FE 1962 C496 5880 ". The hash is MD5 or MD4 where the name holds that, else SHA-1. The count
// comes from the server: below 0, or above kMaxOtpCount, the response is empty.
constexpr int32_t kMaxOtpCount = 10'000'000;
void computeOtpResponse(const char* passPhrase, const char* seed, int32_t count, const char* hashName,
                        StringBuffer& out);

}  // namespace tolvane
