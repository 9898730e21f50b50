#include "net/login/cls_ntlm.h"

#include <string.h>

#include "core/log/refuse.h"
#include "core/string/text_view.h"
#include "crypto/random/random.h"
#include "net/login/ntlm_responses.h"
#include "platform/system.h"
#include "text/decode_key.h"
#include "text/sys_time.h"

namespace tolvane {

static constexpr uint32_t kDefaultFlags =
    kNtlmUnicode | kNtlmOem | kNtlmRequestTarget | kNtlmNtlm | kNtlmAlwaysSign | kNtlmExtendedSecurity;

ClsNtlm::ClsNtlm() : m_flags(kDefaultFlags), m_oemCodePage(getOemCodePage()) {}

ClsNtlm* ClsNtlm::createNew() { return new (std::nothrow) ClsNtlm; }

// ---- Properties ----

void ClsNtlm::getText(const XString& from, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(from);
}

void ClsNtlm::putText(const XString& text, XString& to) {
  const CritSecExitor lock(this);
  to.copyFromX(text);
}

void ClsNtlm::getChallenge(const DataBuffer& challenge, XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  encodeBinary(challenge, out, false, quiet);
}

void ClsNtlm::putChallenge(const XString& text, DataBuffer& challenge) {
  const CritSecExitor lock(this);
  LogNull quiet;
  DataBuffer bytes;
  if (!text.isEmpty() && !decodeKey(text.view(), getMode(), bytes, quiet)) return;  // or it would be known to all
  if (!text.isEmpty()) bytes.appendCharN(0, 8);
  challenge.clear();
  challenge.appendRangeClamped(bytes, 0, 8);
}

void ClsNtlm::get_Password(XString& out) {
  const CritSecExitor lock(this);
  LogNull quiet;
  m_password.getSecString(m_passwordKey, out, quiet);
}

void ClsNtlm::put_Password(const XString& password) {
  const CritSecExitor lock(this);
  LogNull quiet;
  m_password.setSecString(m_passwordKey, password.getUtf8(), quiet);
}

void ClsNtlm::get_EncodingMode(XString& out) {
  const CritSecExitor lock(this);
  _clsEncode::get_EncodingMode(out);
}

void ClsNtlm::put_EncodingMode(const XString& name) {
  const CritSecExitor lock(this);
  _clsEncode::put_EncodingMode(name);
}

void ClsNtlm::get_Flags(XString& out) {
  const CritSecExitor lock(this);
  out.clear();
  ntlmFlagsToLetters(m_flags, out.getUtf8Sb_rw());
}

void ClsNtlm::put_Flags(const XString& letters) {
  const CritSecExitor lock(this);
  m_flags = ntlmFlagsFromLetters(letters.view());
}

bool ClsNtlm::SetFlag(const XString& letter, bool on) {
  MethodFrame frame(*this, "SetFlag");
  frame.quiet();
  const uint32_t flag = ntlmFlagOfLetter(letter.getUtf8Sb().charAt(0));
  m_flags = on ? m_flags | flag : m_flags & ~flag;
  return true;
}

int32_t ClsNtlm::get_NtlmVersion() {
  const CritSecExitor lock(this);
  return m_ntlmVersion;
}

void ClsNtlm::put_NtlmVersion(int32_t version) {
  const CritSecExitor lock(this);
  m_ntlmVersion = version == 2 ? 2 : 1;
}

int32_t ClsNtlm::get_OemCodePage() {
  const CritSecExitor lock(this);
  return m_oemCodePage;
}

void ClsNtlm::put_OemCodePage(int32_t codePage) {
  const CritSecExitor lock(this);
  m_oemCodePage = codePage;
}

// ---- Making messages ----

static void appendText(const XString& text, DataBuffer& out) { out.appendSb(text.getAnsiSb()); }

bool ClsNtlm::challengeOrRandom(const DataBuffer& set, uint8_t out[8]) {
  if (set.getSize() != 8) return fillGlobalRandomBytes(8, out);
  memcpy(out, set.getData(), 8);
  return true;
}

bool ClsNtlm::genType1(XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.clear();
  m_flags &= ~(kNtlmDomainSupplied | kNtlmWorkstationSupplied);
  if (!m_domain.isEmpty()) m_flags |= kNtlmDomainSupplied;
  if (!m_workstation.isEmpty()) m_flags |= kNtlmWorkstationSupplied;
  log.LogHex("t1_flags", m_flags);

  NtlmWriter message(1);
  message.number(m_flags);
  const uint32_t domainEntry = message.entry(), workstationEntry = message.entry();
  if (m_flags & kNtlmVersion) message.version();
  DataBuffer domain, workstation;
  appendText(m_domain, domain);
  appendText(m_workstation, workstation);
  message.field(domainEntry, domain);
  message.field(workstationEntry, workstation);
  const DataBuffer* const bytes = message.finish(log);
  return bytes && encodeBinary(*bytes, out, false, log);
}

bool ClsNtlm::genType2(const XString& type1, XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  out.clear();
  NtlmType1 request;
  if (!parse(type1, request, log)) return refuse("Invalid Type1 NTLM input message.", log);
  if (request.flags & kNtlmRequestTarget && m_targetName.isEmpty())
    return refuse("Negotiate message requires that a target name be supplied.", log);

  DataBuffer targetName, targetInfo;
  NtlmWriter message(2);
  const uint32_t nameEntry = message.entry();
  message.number(m_flags);
  uint8_t challenge[8];
  if (!challengeOrRandom(m_serverChallenge, challenge)) return false;
  message.bytes(challenge, sizeof challenge);
  message.number(0);
  message.number(0);
  const uint32_t infoEntry = message.entry();
  if (m_flags & kNtlmVersion) message.version();
  if (m_flags & kNtlmUnicode) {
    m_targetName.getUtf16Le(false, targetName);
  } else if (!m_targetName.isEmpty()) {
    appendText(m_targetName, targetName);
    m_flags |= kNtlmOem;
  }
  message.field(nameEntry, targetName);

  const bool hasNetBios = !m_names.netBiosComputer.isEmpty() && !m_names.netBiosDomain.isEmpty();
  if (hasNetBios) {
    buildNtlmTargetInfo(m_names, targetInfo);
    message.field(infoEntry, targetInfo);
  } else if (!m_names.netBiosComputer.isEmpty() || !m_names.netBiosDomain.isEmpty() || !m_names.dnsComputer.isEmpty() ||
             !m_names.dnsDomain.isEmpty()) {
    return refuse("NetBiosComputerName and NetBiosDomainName must be specified.", log);
  }
  const DataBuffer* const bytes = message.finish(log);
  return bytes && encodeBinary(*bytes, out, false, log);
}

bool ClsNtlm::genType3(const XString& type2, XString& out, LogBase& log) {
  const CritSecExitor lock(this);
  const LogContextExitor context(log, "genType3");
  out.clear();
  XBurnAfterUsing password;
  if (!m_password.getSecString(m_passwordKey, password, log)) return false;
  NtlmType2 challenge;
  if (!parse(type2, challenge, log)) return refuse("Failed to decode TYPE2 input message.", log);
  log.LogDataX("TargetName", challenge.targetName);
  log.LogDataX("nbComputer", challenge.names.netBiosComputer);
  log.LogDataX("nbDomain", challenge.names.netBiosDomain);
  log.LogDataX("dnsComputer", challenge.names.dnsComputer);
  log.LogDataX("dnsDomain", challenge.names.dnsDomain);
  log.LogHex("t2_flags", challenge.flags);

  NtlmWriter message(3);
  const uint32_t lmEntry = message.entry(), ntEntry = message.entry(), domainEntry = message.entry();
  const uint32_t userEntry = message.entry(), workstationEntry = message.entry();
  message.entry();  // a session key, which nobody uses here
  const uint32_t flags = m_flags & challenge.flags;
  log.LogHex("t3_flags", flags);
  message.number(flags);
  if (flags & kNtlmVersion) {
    log.LogInfo("Adding version structure to TYPE3 message.");
    message.version();
  }
  const auto addText = [&](uint32_t entry, const char* tag, const XString& text) {
    log.LogDataX(tag, text);
    DataBuffer bytes;
    const Kept kept =
        flags & kNtlmUnicode ? Kept(text.getUtf16Le(false, bytes)) : text.getConverted_cp(m_oemCodePage, bytes);
    message.field(entry, bytes);
    return kept || refuse(kept, std::to_string(m_oemCodePage), log);  // without a letter it is somebody else's name
  };
  if (!addText(domainEntry, "ntlmDomain", m_domain) || !addText(userEntry, "ntlmUsername", m_userName) ||
      !addText(workstationEntry, "workstation", m_workstation))
    return false;

  log.LogInfo(m_clientChallenge.getSize() == 8 ? "Using pre-set client challenge."
                                               : "Generating random client challenge.");
  uint8_t clientChallenge[8];
  if (!challengeOrRandom(m_clientChallenge, clientChallenge)) return false;
  log.LogDataHex("ClientChallenge", clientChallenge, sizeof clientChallenge);
  log.LogDataLong("NtlmVersion", m_ntlmVersion);

  NtlmResponses responses;
  if (m_ntlmVersion == 2) {
    UnixTimeRec now;
    now.setToCurrentTime();
    uint8_t key[16];
    NTOWFv2(password, m_userName, m_domain, key);
    computeNtlmV2Response(key, challenge.serverChallenge, clientChallenge, now.toFileTime(), challenge.targetInfo,
                          responses);
    explicit_bzero(key, sizeof key);
  } else {
    computeNtlmV1Response(challenge.flags, password, m_oemCodePage, challenge.serverChallenge, clientChallenge,
                          responses);
  }
  // The responses stay out of the log: a weak password can be found from them.
  message.field(lmEntry, responses.lm);
  message.field(ntEntry, responses.nt);
  const DataBuffer* const bytes = message.finish(log);
  return bytes && encodeBinary(*bytes, out, false, log);
}

bool ClsNtlm::GenType1(XString& out) {
  MethodFrame frame(*this, "GenType1");
  const bool ok = genType1(out, frame.log);
  if (ok) frame.log.LogDataX("msg", out);
  return frame.done(ok);
}

bool ClsNtlm::GenType2(const XString& type1, XString& out) {
  MethodFrame frame(*this, "GenType2");
  return frame.done(genType2(type1, out, frame.log));
}

bool ClsNtlm::GenType3(const XString& type2, XString& out) {
  MethodFrame frame(*this, "GenType3");
  return frame.done(genType3(type2, out, frame.log));
}

// ---- Reading messages ----

template <class Type>
bool ClsNtlm::parse(const XString& text, Type& out, LogBase& log) {
  DataBuffer message;
  return decodeBinary(text, message, false, log) && parseNtlmMessage(message, m_oemCodePage, out, log);
}

// The texts come from a peer: they are escaped, so that no value can pass for an element.
class XmlLines {
 public:
  XmlLines(StringBuffer& out, const char* root) : m_out(out), m_root(root) {
    m_out.append3("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\r\n<", root, ">\r\n");
  }
  ~XmlLines() { m_out.append3("</", m_root, ">\r\n"); }

  void text(const char* name, const XString& value) {
    StringBuffer escaped;
    escaped.appendSb(value.getUtf8Sb());
    escaped.removeControlChars();
    escaped.escapeXmlChars();
    element(name, escaped);
  }
  void hex(const char* name, const uint8_t* bytes, size_t n) {
    StringBuffer digits;
    DataBuffer::hexEncodeToSb(bytes, n, false, digits);
    element(name, digits);
  }
  void flags(uint32_t flags) {
    StringBuffer digits, letters;
    digits.appendHex(flags, true, 8);
    element("flags", digits);
    ntlmFlagsToLetters(flags, letters);
    element("flagChars", letters);
  }

 private:
  void element(const char* name, const StringBuffer& content) {
    m_out.append3("\t<", name, ">");
    m_out.appendSb(content);
    m_out.append3("</", name, ">\r\n");
  }
  StringBuffer& m_out;
  const char* m_root;
};

bool ClsNtlm::ParseType1(const XString& message, XString& out) {
  MethodFrame frame(*this, "ParseType1");
  NtlmType1 parsed;
  out.clear();
  if (!parse(message, parsed, frame.log)) return frame.done(false);
  XmlLines xml(out.getUtf8Sb_rw(), "ntmlType1");
  xml.flags(parsed.flags);
  xml.text("domain", parsed.domain);
  xml.text("workstation", parsed.workstation);
  return frame.done(true);
}

bool ClsNtlm::ParseType2(const XString& message, XString& out) {
  MethodFrame frame(*this, "ParseType2");
  NtlmType2 parsed;
  out.clear();
  if (!parse(message, parsed, frame.log)) return frame.done(false);
  XmlLines xml(out.getUtf8Sb_rw(), "ntmlType2");
  xml.flags(parsed.flags);
  xml.text("targetName", parsed.targetName);
  xml.text("netBiosComputerName", parsed.names.netBiosComputer);
  xml.text("netBiosDomainName", parsed.names.netBiosDomain);
  xml.text("dnsComputerName", parsed.names.dnsComputer);
  xml.text("dnsDomainName", parsed.names.dnsDomain);
  xml.hex("serverChallenge", parsed.serverChallenge, sizeof parsed.serverChallenge);
  xml.hex("targetInfo", parsed.targetInfo.getData(), parsed.targetInfo.getSize());
  return frame.done(true);
}

bool ClsNtlm::ParseType3(const XString& message, XString& out) {
  MethodFrame frame(*this, "ParseType3");
  NtlmType3 parsed;
  out.clear();
  if (!parse(message, parsed, frame.log)) return frame.done(false);
  XmlLines xml(out.getUtf8Sb_rw(), "ntmlType3");
  xml.flags(parsed.flags);
  xml.text("domain", parsed.domain);
  xml.text("username", parsed.userName);
  xml.text("workstation", parsed.workstation);
  xml.hex("lmChallengeResponse", parsed.lmResponse.getData(), parsed.lmResponse.getSize());
  xml.hex("ntChallengeResponse", parsed.ntResponse.getData(), parsed.ntResponse.getSize());
  return frame.done(true);
}

bool ClsNtlm::LoadType3(const XString& message) {
  MethodFrame frame(*this, "LoadType3");
  NtlmType3 parsed;
  if (!parse(message, parsed, frame.log)) return frame.done(false);
  StringBuffer letters;
  ntlmFlagsToLetters(parsed.flags, letters);
  m_flags = ntlmFlagsFromLetters(letters.view());
  m_domain.copyFromX(parsed.domain);
  m_userName.copyFromX(parsed.userName);
  m_workstation.copyFromX(parsed.workstation);
  frame.log.LogDataSb("flags", letters);
  frame.log.LogDataX("domain", m_domain);
  frame.log.LogDataX("username", m_userName);
  frame.log.LogDataX("workstation", m_workstation);
  if (parsed.lmResponse.getSize() < 8) return frame.done(refuse("LM Challenge Response not large enough.", frame.log));
  m_clientChallenge.clear();
  m_clientChallenge.append(parsed.lmResponse.getData(), 8);
  frame.log.LogDataHexDb("clientChallenge", m_clientChallenge);
  return frame.done(true);
}

bool ClsNtlm::CompareType3(const XString& first, const XString& second) {
  MethodFrame frame(*this, "CompareType3");
  NtlmType3 a, b;
  const auto read = [&](const char* context, const XString& message, NtlmType3& out) {
    const LogContextExitor scope(frame.log, context);
    return parse(message, out, frame.log);
  };
  if (!read("extractType3Hashes_1", first, a) || !read("extractType3Hashes_2", second, b))
    return frame.done(refuse("Failed to extract LM and NT responses.", frame.log));
  const auto same = [](const DataBuffer& x, const DataBuffer& y) {
    return constantTimeEquals(x.getData(), x.getSize(), y.getData(), y.getSize());
  };
  const bool match = same(a.lmResponse, b.lmResponse) & same(a.ntResponse, b.ntResponse);
  if (!match) return frame.done(refuse("LM and/or NT responses do not match.", frame.log));
  frame.log.LogInfo("LM and NT responses match.");
  return frame.done(true);
}

}  // namespace tolvane
