// The public class Ntlm: either side of a login with NTLM, and a look into its messages. Protocol clients make one for
// each login, through net/login/ntlm.h. Any thread may call it.
//
// Nothing is kept between the messages but the settings. Messages are texts in the EncodingMode, base64 at first.
#pragma once
#include "core/bytes/secure_data.h"
#include "core/call/cls_base.h"
#include "net/login/ntlm_messages.h"
#include "text/cls_encode.h"

namespace tolvane {

/// The messages of an NTLM login, for both sides: the client's `GenType1`, the server's `GenType2`, the client's
/// `GenType3`.
class ClsNtlm : public ClsBase, private _clsEncode {
 public:
  ClsNtlm();
  static ClsNtlm* createNew();  // null when memory runs out

  /// The client's random bytes, encoded; empty: each message draws its own.
  void get_ClientChallenge(XString& out) { getChallenge(m_clientChallenge, out); }
  void put_ClientChallenge(const XString& text) { putChallenge(text, m_clientChallenge); }
  /// The server's random bytes, encoded; empty: each message draws its own.
  void get_ServerChallenge(XString& out) { getChallenge(m_serverChallenge, out); }
  void put_ServerChallenge(const XString& text) { putChallenge(text, m_serverChallenge); }

  /// The login of the user.
  void get_UserName(XString& out) { getText(m_userName, out); }
  void put_UserName(const XString& text) { putText(text, m_userName); }
  /// The Windows domain of the user.
  void get_Domain(XString& out) { getText(m_domain, out); }
  void put_Domain(const XString& text) { putText(text, m_domain); }
  /// The name of the client's machine.
  void get_Workstation(XString& out) { getText(m_workstation, out); }
  void put_Workstation(const XString& text) { putText(text, m_workstation); }
  /// The password of the user.
  void get_Password(XString& out);
  void put_Password(const XString& password);

  // What a server says of itself.
  /// The name under which the server asks for the login.
  void get_TargetName(XString& out) { getText(m_targetName, out); }
  void put_TargetName(const XString& text) { putText(text, m_targetName); }
  /// The server's Windows name.
  void get_NetBiosComputerName(XString& out) { getText(m_names.netBiosComputer, out); }
  void put_NetBiosComputerName(const XString& text) { putText(text, m_names.netBiosComputer); }
  /// The server's Windows domain.
  void get_NetBiosDomainName(XString& out) { getText(m_names.netBiosDomain, out); }
  void put_NetBiosDomainName(const XString& text) { putText(text, m_names.netBiosDomain); }
  /// The server's name in DNS.
  void get_DnsComputerName(XString& out) { getText(m_names.dnsComputer, out); }
  void put_DnsComputerName(const XString& text) { putText(text, m_names.dnsComputer); }
  /// The server's domain in DNS.
  void get_DnsDomainName(XString& out) { getText(m_names.dnsDomain, out); }
  void put_DnsDomainName(const XString& text) { putText(text, m_names.dnsDomain); }

  /// How messages and challenges look as text, `base64` at first.
  void get_EncodingMode(XString& out);
  void put_EncodingMode(const XString& name);
  /// What is offered or agreed, as letters.
  void get_Flags(XString& out);
  void put_Flags(const XString& letters);
  /// Sets or clears one of the `Flags`.
  bool SetFlag(const XString& letter, bool on);
  /// 1, as at first, or 2, which is safer.
  int32_t get_NtlmVersion();
  void put_NtlmVersion(int32_t version);  // 2, or else 1
  /// The code page of texts that are not in Unicode.
  int32_t get_OemCodePage();
  void put_OemCodePage(int32_t codePage);

  /// The client's first message.
  bool GenType1(XString& out);
  /// The server's answer to the first message.
  bool GenType2(const XString& type1, XString& out);
  /// The client's answer, with the proof that he knows the password.
  bool GenType3(const XString& type2, XString& out);
  /// The content of a first message, as XML.
  bool ParseType1(const XString& message, XString& xml);
  /// The content of a server's answer, as XML.
  bool ParseType2(const XString& message, XString& xml);
  /// The content of a client's answer, as XML.
  bool ParseType3(const XString& message, XString& xml);
  /// Takes names and flags from a client's answer.
  bool LoadType3(const XString& message);
  /// Whether two answers have the same proof of the password. It works for version 1 only.
  bool CompareType3(const XString& first, const XString& second);

  // The same for other classes. The output is emptied first.
  bool genType1(XString& out, LogBase& log);
  bool genType2(const XString& type1, XString& out, LogBase& log);
  bool genType3(const XString& type2, XString& out, LogBase& log);

 private:
  void getText(const XString& from, XString& out);
  void putText(const XString& text, XString& to);
  void getChallenge(const DataBuffer& challenge, XString& out);
  void putChallenge(const XString& text, DataBuffer& challenge);
  static bool challengeOrRandom(const DataBuffer& set, uint8_t out[8]);
  template <class Type>
  bool parse(const XString& text, Type& out, LogBase& log);

  uint32_t m_flags;
  int32_t m_ntlmVersion = 1;
  int32_t m_oemCodePage;
  XString m_userName, m_domain, m_workstation, m_targetName;
  NtlmServerNames m_names;
  DataBuffer m_clientChallenge, m_serverChallenge;  // 8 bytes or none
  DataBuffer m_passwordKey;
  qxSecureString m_password;
};

}  // namespace tolvane
