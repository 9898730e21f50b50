// The three messages of NTLM as bytes: negotiate, challenge, authenticate. All numbers are little-endian. Any thread.
//
// A field of variable length has an entry of 8 bytes in the head: its length, twice, and where it lies in the message.
#pragma once
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"

namespace tolvane {

enum NtlmFlag : uint32_t {
  kNtlmUnicode = 0x1,                 // A
  kNtlmOem = 0x2,                     // B
  kNtlmRequestTarget = 0x4,           // C
  kNtlmNtlm = 0x200,                  // H
  kNtlmNtOnly = 0x400,                // I
  kNtlmDomainSupplied = 0x1000,       // K
  kNtlmWorkstationSupplied = 0x2000,  // L
  kNtlmAlwaysSign = 0x8000,           // M
  kNtlmExtendedSecurity = 0x80000,    // Q
  kNtlmVersion = 0x2000000,           // U
};

// Scripts write flags as letters from A to X. Other bits have none.
uint32_t ntlmFlagOfLetter(char letter);  // 0 for any other character
uint32_t ntlmFlagsFromLetters(std::string_view letters);
void ntlmFlagsToLetters(uint32_t flags, StringBuffer& out);  // appends

struct NtlmServerNames {
  XString netBiosComputer, netBiosDomain, dnsComputer, dnsDomain;
};

struct NtlmType1 {
  uint32_t flags = 0;
  XString domain, workstation;
};

struct NtlmType2 {
  uint32_t flags = 0;
  uint8_t serverChallenge[8] = {};
  XString targetName;
  DataBuffer targetInfo;  // a list with the names below, which a client sends back as it came
  NtlmServerNames names;
};

struct NtlmType3 {
  uint32_t flags = 0;
  DataBuffer lmResponse, ntResponse;
  XString domain, userName, workstation;
};

// The code page serves texts that are not Unicode.
bool parseNtlmMessage(const DataBuffer& message, int32_t oemCodePage, NtlmType1& out, LogBase& log);
bool parseNtlmMessage(const DataBuffer& message, int32_t oemCodePage, NtlmType2& out, LogBase& log);
bool parseNtlmMessage(const DataBuffer& message, int32_t oemCodePage, NtlmType3& out, LogBase& log);

// Builds a message from its start to its end. What failed on the way shows in the end.
class NtlmWriter {
 public:
  explicit NtlmWriter(uint32_t type);
  void number(uint32_t value) { m_bytes.appendUint32_le(value); }
  void bytes(const void* p, size_t n) { m_bytes.append(p, n); }
  uint32_t entry();  // of a field that follows, or stays empty
  void version();
  void field(uint32_t entry, const DataBuffer& content);
  const DataBuffer* finish(LogBase& log) const;  // null when a field is too long

 private:
  DataBuffer m_bytes;
  bool m_fits = true;
};

void buildNtlmTargetInfo(const NtlmServerNames& names, DataBuffer& out);

}  // namespace tolvane
