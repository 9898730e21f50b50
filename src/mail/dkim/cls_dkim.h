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

/// Signs e-mails for a domain and checks such signatures: DKIM, and the older DomainKeys. Sign last: each change
/// afterwards breaks the signature.
class ClsDkim : public ClsBase {
 public:
  ClsDkim();
  static ClsDkim* createNew();  // null when memory runs out
  TaskPlan planTask(std::string_view, int32_t) override { return {this, TaskPlan::kAtOnce}; }
  void releaseResources() override;

  /// `rsa-sha256` or `rsa-sha1`.
  void get_DkimAlg(XString& out) { get(m_dkim.algorithm, out); }
  void put_DkimAlg(const XString& name) { put(m_dkim.algorithm, name); }
  /// Signs only so many bytes of the body; 0: all.
  int32_t get_DkimBodyLengthCount();
  void put_DkimBodyLengthCount(int32_t count);
  /// `relaxed`, which survives small changes on the way, or `simple`.
  void get_DkimCanon(XString& out) { get(m_dkim.canonicalization, out); }
  void put_DkimCanon(const XString& name);  // all but "simple" is "relaxed"
  /// The domain that signs.
  void get_DkimDomain(XString& out) { get(m_dkim.domain, out); }
  void put_DkimDomain(const XString& domain) { put(m_dkim.domain, domain); }
  /// The header fields to sign, with ":" between them.
  void get_DkimHeaders(XString& out) { get(m_dkim.headers, out); }
  void put_DkimHeaders(const XString& names) { put(m_dkim.headers, names); }
  /// The name under which the domain publishes the key.
  void get_DkimSelector(XString& out) { get(m_dkim.selector, out); }
  void put_DkimSelector(const XString& selector) { put(m_dkim.selector, selector); }
  /// Always `rsa-sha1`.
  void get_DomainKeyAlg(XString& out) { get(m_domainKey.algorithm, out); }
  void put_DomainKeyAlg(const XString&) {}  // there is one alone
  /// `nofws`, which survives small changes on the way, or `simple`.
  void get_DomainKeyCanon(XString& out) { get(m_domainKey.canonicalization, out); }
  void put_DomainKeyCanon(const XString& name) { put(m_domainKey.canonicalization, name); }
  /// The domain that signs with DomainKeys.
  void get_DomainKeyDomain(XString& out) { get(m_domainKey.domain, out); }
  void put_DomainKeyDomain(const XString& domain) { put(m_domainKey.domain, domain); }
  /// The header fields to sign with DomainKeys, with ":" between them.
  void get_DomainKeyHeaders(XString& out) { get(m_domainKey.headers, out); }
  void put_DomainKeyHeaders(const XString& names) { put(m_domainKey.headers, names); }
  /// The name under which the domain publishes the key for DomainKeys.
  void get_DomainKeySelector(XString& out) { get(m_domainKey.selector, out); }
  void put_DomainKeySelector(const XString& selector) { put(m_domainKey.selector, selector); }
  /// What the last check found, as JSON. `domain` has signed, whatever the message says in From; `signedHeaders` names
  /// the fields that nobody has changed, and `unsignedBodyBytes` tells how much of the body the signature leaves out.
  void get_VerifyInfo(XString& out) { get(m_verifyInfo, out); }

  /// Replaces a message by the signed one.
  bool DkimSign(ClsBinData* message);
  /// Replaces a message by one signed with DomainKeys.
  bool DomainKeySign(ClsBinData* message);
  /// The key that signs.
  bool SetDkimPrivateKey(ClsPrivateKey* key);
  /// The key that signs with DomainKeys.
  bool SetDomainKeyPrivateKey(ClsPrivateKey* key);

  /// Checks a signature by its index, 0 for the topmost.
  bool DkimVerify(int32_t index, ClsBinData* message);
  /// Checks a DomainKeys signature by its index.
  bool DomainKeyVerify(int32_t index, ClsBinData* message);
  /// The number of DKIM signatures.
  int32_t NumDkimSigs(ClsBinData* message);
  /// The number of DomainKeys signatures.
  int32_t NumDomainKeySigs(ClsBinData* message);
  /// A key for checks, in place of the one that the domain publishes.
  bool LoadPublicKey(const XString& selector, const XString& domain, const XString& key);
  /// A key for checks from a file, in place of the one that the domain publishes.
  bool LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path);
  /// Fetches the key that a domain publishes, for later checks.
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
