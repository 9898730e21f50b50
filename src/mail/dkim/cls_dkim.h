// The public class Dkim: signs the messages that a script sends, and verifies those that it gets. Any thread may call
// it.
//
// A question to a name server waits without the lock, so a script can go on with the object meanwhile.
#pragma once
#include "core/call/cls_base.h"
#include "mail/dkim/dkim.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ProgressEvent;

class ClsDkim : public ClsBase {
 public:
  ClsDkim();
  static ClsDkim* createNew();  // null when memory runs out
  void releaseResources() override;

  void get_DkimAlg(XString& out) { get(m_dkim.algorithm, out); }
  void put_DkimAlg(const XString& name) { put(m_dkim.algorithm, name); }
  int32_t get_DkimBodyLengthCount();
  void put_DkimBodyLengthCount(int32_t count);
  void get_DkimCanon(XString& out) { get(m_dkim.canonicalization, out); }
  void put_DkimCanon(const XString& name);  // all but "simple" is "relaxed"
  void get_DkimDomain(XString& out) { get(m_dkim.domain, out); }
  void put_DkimDomain(const XString& domain) { put(m_dkim.domain, domain); }
  void get_DkimHeaders(XString& out) { get(m_dkim.headers, out); }
  void put_DkimHeaders(const XString& names) { put(m_dkim.headers, names); }
  void get_DkimSelector(XString& out) { get(m_dkim.selector, out); }
  void put_DkimSelector(const XString& selector) { put(m_dkim.selector, selector); }
  void get_DomainKeyAlg(XString& out) { get(m_domainKey.algorithm, out); }
  void put_DomainKeyAlg(const XString&) {}  // there is one alone
  void get_DomainKeyCanon(XString& out) { get(m_domainKey.canonicalization, out); }
  void put_DomainKeyCanon(const XString& name) { put(m_domainKey.canonicalization, name); }
  void get_DomainKeyDomain(XString& out) { get(m_domainKey.domain, out); }
  void put_DomainKeyDomain(const XString& domain) { put(m_domainKey.domain, domain); }
  void get_DomainKeyHeaders(XString& out) { get(m_domainKey.headers, out); }
  void put_DomainKeyHeaders(const XString& names) { put(m_domainKey.headers, names); }
  void get_DomainKeySelector(XString& out) { get(m_domainKey.selector, out); }
  void put_DomainKeySelector(const XString& selector) { put(m_domainKey.selector, selector); }
  void get_VerifyInfo(XString& out) { get(m_verifyInfo, out); }  // JSON

  // These replace the message by the signed one.
  bool DkimSign(ClsBinData* message);
  bool DomainKeySign(ClsBinData* message);
  bool SetDkimPrivateKey(ClsPrivateKey* key);
  bool SetDomainKeyPrivateKey(ClsPrivateKey* key);

  bool DkimVerify(int32_t index, ClsBinData* message);
  bool DomainKeyVerify(int32_t index, ClsBinData* message);
  int32_t NumDkimSigs(ClsBinData* message);
  int32_t NumDomainKeySigs(ClsBinData* message);
  bool LoadPublicKey(const XString& selector, const XString& domain, const XString& key);
  bool LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path);
  bool PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent* events);

 private:
  using Sign = bool(const DkimSettings&, const DataBuffer&, DataBuffer&, LogBase&);
  using Verify = bool(int, const DataBuffer&, const DkimKeys&, StringBuffer&, SocketParams&, LogBase&);

  void get(const XString& setting, XString& out);
  void put(XString& setting, const XString& value);
  bool sign(const char* method, ClsBinData* message, const DkimSettings& settings, Sign add);
  bool verify(const char* method, int32_t index, ClsBinData* message, Verify check);
  int32_t countSignatures(const char* method, ClsBinData* message, const char* fieldName);
  bool setPrivateKey(const char* method, ClsPrivateKey* key, DkimSettings& settings);

  DkimSettings m_dkim, m_domainKey;
  DkimKeys m_publicKeys;
  XString m_verifyInfo;
};

}  // namespace tolvane
