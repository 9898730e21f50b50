#include "net/login/ntlm_messages.h"

#include "core/bytes/byte_order.h"
#include "core/log/refuse.h"
#include "text/encoding_convert.h"

namespace tolvane {

static constexpr char kSignature[] = "NTLMSSP";  // with its final NUL

// The bits of the letters A, B, C ...
static constexpr uint8_t kLetterBits[] = {0,  1,  2,  4,  5,  6,  7,  9,  10, 11, 12, 13,
                                          15, 16, 17, 18, 19, 20, 22, 23, 25, 29, 30, 31};

uint32_t ntlmFlagOfLetter(char letter) {
  const size_t i = size_t(uint8_t(letter) - 'A');
  return i < sizeof kLetterBits ? 1u << kLetterBits[i] : 0;
}

uint32_t ntlmFlagsFromLetters(std::string_view letters) {
  uint32_t flags = 0;
  for (char letter : letters) flags |= ntlmFlagOfLetter(letter);
  return flags;
}

void ntlmFlagsToLetters(uint32_t flags, StringBuffer& out) {
  for (size_t i = 0; i < sizeof kLetterBits; ++i) {
    if (flags >> kLetterBits[i] & 1) out.appendChar(char('A' + i));
  }
}

// ---- Reading ----

enum TargetInfoId : uint16_t { kEnd = 0, kNetBiosComputer = 1, kNetBiosDomain = 2, kDnsComputer = 3, kDnsDomain = 4 };

static uint32_t numberAt(const DataBuffer& message, uint32_t offset) {
  return readUint32(true, message.getDataAt(offset));
}

static bool checkHead(const DataBuffer& message, uint32_t type, LogBase& log) {
  char text[64];
  if (!message.beginsWith(kSignature, sizeof kSignature - 1) || message.getSize() < 12) {
    snprintf(text, sizeof text, "Expected TYPE%u message to begin with NTLMSSP.", type);
    return refuse(text, log);
  }
  if (numberAt(message, 8) == type) return true;
  snprintf(text, sizeof text, "TYPE%u message type not equal to %u", type, type);
  return refuse(text, log);
}

// The content of the field whose entry lies at the offset. The messages are checked to hold their entries.
static bool readField(const DataBuffer& message, uint32_t entry, DataBuffer& out, const char* name, const char* type,
                      LogBase& log) {
  const uint32_t length = readUint16(true, message.getDataAt(entry));
  const uint64_t start = numberAt(message, entry + 4);
  out.clear();
  if (length == 0) return true;
  if (start + length <= message.getSize()) return out.append(message.getDataAt(uint32_t(start)), length);
  StringBuffer text;
  text.append3("Failed to get ", name, " from ");
  text.append2(type, " message.");
  return refuse(text.getString(), log);
}

static void setFromUtf16(const DataBuffer& bytes, XString& out) {
  out.clear();
  DataBuffer units;  // aligned, and in whole units
  units.append(bytes.getData(), bytes.getSize() & ~1u);
  out.appendUtf16N(reinterpret_cast<const uint16_t*>(units.getData()), units.getSize() / 2);
}

static void setFromCodePage(int32_t codePage, const DataBuffer& bytes, XString& out) {
  DataBuffer copy;
  copy.appendDb(bytes);
  out.clear();
  out.setFromDb_cp(codePage, copy, nullptr).anyway();
}

static void setFromAnsi(const DataBuffer& bytes, XString& out) {
  out.clear();
  out.appendAnsiN(bytes.view().data(), bytes.getSize());
}

bool parseNtlmMessage(const DataBuffer& message, int32_t, NtlmType1& out, LogBase& log) {
  if (message.getSize() < 32) return refuse("TYPE1 message is not long enough.", log);
  DataBuffer domain, workstation;
  if (!checkHead(message, 1, log) || !readField(message, 16, domain, "domain name", "TYPE1", log) ||
      !readField(message, 24, workstation, "workstation name", "TYPE1", log)) {
    return false;
  }
  out.flags = numberAt(message, 12);
  setFromAnsi(domain, out.domain);
  setFromAnsi(workstation, out.workstation);
  return true;
}

static void readTargetInfo(const DataBuffer& list, NtlmServerNames& names) {
  for (uint32_t at = 0; at + 4 <= list.getSize();) {
    const uint16_t id = readUint16(true, list.getDataAt(at));
    const uint32_t length = readUint16(true, list.getDataAt(at + 2));
    at += 4;
    if (id == kEnd || length > list.getSize() - at) return;
    XString* const name = id == kNetBiosComputer ? &names.netBiosComputer
                          : id == kNetBiosDomain ? &names.netBiosDomain
                          : id == kDnsComputer   ? &names.dnsComputer
                          : id == kDnsDomain     ? &names.dnsDomain
                                                 : nullptr;
    if (name) {
      DataBuffer value;
      value.appendRange(list, at, length);
      setFromUtf16(value, *name);
    }
    at += length;
  }
}

bool parseNtlmMessage(const DataBuffer& message, int32_t, NtlmType2& out, LogBase& log) {
  DataBuffer extended;  // old servers leave out the last entries
  DataBuffer targetName;
  if (!extended.appendDb(message) || !extended.appendCharN(0, 48)) return false;
  LogNull quiet;
  if (!readField(extended, 12, targetName, "target name", "TYPE2", quiet)) targetName.clear();  // nobody needs it
  if (!checkHead(extended, 2, log) || !readField(extended, 40, out.targetInfo, "target info data", "TYPE2", log)) {
    return false;
  }
  out.flags = numberAt(extended, 20);
  memcpy(out.serverChallenge, extended.getDataAt(24), 8);
  out.flags& kNtlmUnicode ? setFromUtf16(targetName, out.targetName) : setFromAnsi(targetName, out.targetName);
  readTargetInfo(out.targetInfo, out.names);
  return true;
}

bool parseNtlmMessage(const DataBuffer& message, int32_t oemCodePage, NtlmType3& out, LogBase& log) {
  if (message.getSize() < 60) return refuse("TYPE3 message is not long enough.", log);
  DataBuffer domain, userName, workstation, sessionKey;
  if (!checkHead(message, 3, log) || !readField(message, 12, out.lmResponse, "LM Challenge Reponse", "TYPE3", log) ||
      !readField(message, 20, out.ntResponse, "NT Challenge Reponse", "TYPE3", log) ||
      !readField(message, 28, domain, "Domain Name", "TYPE3", log) ||
      !readField(message, 36, userName, "Username", "TYPE3", log) ||
      !readField(message, 44, workstation, "Workstation name", "TYPE3", log) ||
      !readField(message, 52, sessionKey, "encrypted random session key", "TYPE3", log)) {
    return false;
  }
  uint8_t flags[4] = {};  // what a short message lacks is zero
  memcpy(flags, message.getData() + 60, std::min(message.getSize() - 60, 4u));
  out.flags = readUint32(true, flags);
  const auto read = [&](const DataBuffer& bytes, XString& text) {
    out.flags& kNtlmUnicode ? setFromUtf16(bytes, text) : setFromCodePage(oemCodePage, bytes, text);
  };
  read(domain, out.domain);
  read(userName, out.userName);
  read(workstation, out.workstation);
  return true;
}

// ---- Writing ----

NtlmWriter::NtlmWriter(uint32_t type) {
  bytes(kSignature, sizeof kSignature);
  number(type);
}

uint32_t NtlmWriter::entry() {
  const uint32_t at = m_bytes.getSize();
  m_bytes.appendCharN(0, 8);
  return at;
}

// Servers look at the shape only: Windows 10, and the 15th revision of the protocol.
void NtlmWriter::version() {
  static constexpr uint8_t kVersion[] = {10, 0, 19045 & 0xFF, 19045 >> 8, 0, 0, 0, 15};
  bytes(kVersion, sizeof kVersion);
}

void NtlmWriter::field(uint32_t entry, const DataBuffer& content) {
  const uint32_t length = content.getSize(), start = m_bytes.getSize();
  if (length == 0) return;
  m_fits = m_fits && length <= UINT16_MAX && m_bytes.appendDb(content);
  if (!m_fits) return;
  uint8_t* const p = m_bytes.getDataAt(entry);
  writeUint16(true, uint16_t(length), p);
  writeUint16(true, uint16_t(length), p + 2);
  writeUint32(true, start, p + 4);
}

const DataBuffer* NtlmWriter::finish(LogBase& log) const {
  if (m_fits) return &m_bytes;
  log.LogError("A value is too long for an NTLM message.");
  return nullptr;
}

static void appendName(uint16_t id, const XString& name, DataBuffer& out) {
  DataBuffer units;
  name.getUtf16Le(false, units);
  out.appendUint16_le(id);
  out.appendUint16_le(uint16_t(units.getSize()));
  out.appendDb(units);
}

void buildNtlmTargetInfo(const NtlmServerNames& names, DataBuffer& out) {
  appendName(kNetBiosDomain, names.netBiosDomain, out);
  appendName(kNetBiosComputer, names.netBiosComputer, out);
  if (!names.dnsDomain.isEmpty()) appendName(kDnsDomain, names.dnsDomain, out);
  if (!names.dnsComputer.isEmpty()) appendName(kDnsComputer, names.dnsComputer, out);
  out.appendCharN(0, 4);
}

}  // namespace tolvane
