// What an NTLM client computes from a password. Any thread.
#pragma once
#include "core/bytes/data_buffer.h"

namespace tolvane {

class XString;

struct NtlmResponses {
  DataBuffer lm, nt;
};

void computeNtHash(const XString& password, uint8_t out[16]);
// Of the first 14 bytes of the password in capitals.
void computeLmHash(const XString& password, int32_t oemCodePage, uint8_t out[16]);
void deslEncrypt(const uint8_t hash[16], const uint8_t data[8], DataBuffer& out);  // appends 24 bytes

// The flags are those of the server's challenge.
void computeNtlmV1Response(uint32_t flags, const XString& password, int32_t oemCodePage,
                           const uint8_t serverChallenge[8], const uint8_t clientChallenge[8], NtlmResponses& out);

// The time counts units of 100 ns since 1601.
void NTOWFv2(const XString& password, const XString& userName, const XString& domain, uint8_t key[16]);
void computeNtlmV2Response(const uint8_t key[16], const uint8_t serverChallenge[8], const uint8_t clientChallenge[8],
                           uint64_t fileTime, const DataBuffer& targetInfo, NtlmResponses& out);

}  // namespace tolvane
