// The public class CertStore: certificates in memory, with their private keys. Loads only add.
// Any thread may call it.
#pragma once
#include <vector>

#include "core/call/cls_base.h"
#include "core/lists/text_map.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

class ClsCert;

/// The certificates of a PFX or PEM file.
class ClsCertStore : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 5;
  ClsCertStore() { m_classCode = kClassCode; }
  static ClsCertStore* createNew();  // null when memory runs out

  /// The number of certificates.
  int32_t get_NumCertificates();

  /// Loads the certificates of a PEM text.
  bool LoadPemStr(const XString& text);
  /// Loads the certificates of a PEM file.
  bool LoadPemFile(const XString& path);
  /// Loads the certificates in the bytes of a PFX file.
  bool LoadPfxData(const DataBuffer& bytes, const XString& password);
  /// Loads the certificates of a PFX file.
  bool LoadPfxFile(const XString& path, const XString& password);

  /// A certificate by its index.
  ClsCert* GetCertificate(int32_t index);

  // Of several that match, the one that is valid longest. Only numbers, thumbprints and the e-mail name match in any
  // case.
  /// The certificate for an e-mail address.
  ClsCert* FindCertByRfc822Name(const XString& address);
  /// The certificate with a serial number, in hex.
  ClsCert* FindCertBySerial(const XString& serialNumber);
  /// The certificate with a SHA-1 fingerprint, in hex.
  ClsCert* FindCertBySha1Thumbprint(const XString& thumbprint);
  /// The certificate that has this text as a part of its owner's name. Of several, the one that is valid longest.
  ClsCert* FindCertBySubject(const XString& anyPart);
  /// The certificate with this owner's name.
  ClsCert* FindCertBySubjectCN(const XString& commonName);
  /// The certificate with this e-mail address in its owner's name.
  ClsCert* FindCertBySubjectE(const XString& address);
  /// The certificate with this organization.
  ClsCert* FindCertBySubjectO(const XString& organization);

 private:
  using Test = bool (*)(const TolvaneX509& cert, const XString& wanted);

  bool loadPem(const XString& pathOrText, LogBase& log);
  bool loadPfx(const DataBuffer& bytes, const XString& password, LogBase& log);
  void add(const std::vector<Ref<Certificate>>& certs, LogBase& log);
  ClsCert* copyOf(Certificate& stored, LogBase& log);
  // A whole method. Each test goes over all certificates before the next is tried.
  ClsCert* find(const char* method, const char* tag, const XString& wanted, std::initializer_list<Test> tests);

  std::vector<Ref<Certificate>> m_certs;
  SystemCertsHolder m_issuers;  // the same certificates without their keys
  TextMap<Certificate*, std::string_view> m_byDer;      // these texts lie in the certificates
  TextMap<Certificate*, std::string_view> m_keyOwners;  // by public key: the first one with the private key
};

}  // namespace tolvane
