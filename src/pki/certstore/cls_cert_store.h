// The public class CertStore: certificates in memory, one for each subject, with their private keys. Loads only add.
// Any thread may call it.
#pragma once
#include <unordered_map>
#include <vector>

#include "core/call/cls_base.h"
#include "pki/x509/certificate.h"

namespace tolvane {

class ClsCert;

class ClsCertStore : public ClsBase {
 public:
  static constexpr uint32_t kClassCode = 5;
  ClsCertStore() { m_classCode = kClassCode; }
  static ClsCertStore* createNew();  // null when memory runs out

  int32_t get_NumCertificates();

  bool LoadPemStr(const XString& text);
  bool LoadPemFile(const XString& path);
  bool LoadPfxData(const DataBuffer& bytes, const XString& password);
  bool LoadPfxFile(const XString& path, const XString& password);

  // The first that was loaded and matches. Only thumbprints and the e-mail name match in any case.
  ClsCert* GetCertificate(int32_t index);
  ClsCert* FindCertByRfc822Name(const XString& address);
  ClsCert* FindCertBySerial(const XString& serialNumber);
  ClsCert* FindCertBySha1Thumbprint(const XString& thumbprint);
  ClsCert* FindCertBySubject(const XString& anyPart);
  ClsCert* FindCertBySubjectCN(const XString& commonName);
  ClsCert* FindCertBySubjectE(const XString& address);
  ClsCert* FindCertBySubjectO(const XString& organization);

 private:
  using Test = bool (*)(const TolvaneX509& cert, const XString& wanted);

  bool loadPem(const XString& pathOrText, LogBase& log);
  bool loadPfx(const DataBuffer& bytes, const XString& password, LogBase& log);
  void add(const std::vector<Ref<Certificate>>& certs, LogBase& log);
  // A whole method. Each test goes over all certificates before the next is tried.
  ClsCert* find(const char* method, const char* tag, const XString& wanted, std::initializer_list<Test> tests);

  std::vector<Ref<Certificate>> m_certs;
  std::unordered_map<std::string_view, Certificate*> m_bySubject;  // the keys lie in the certificates
};

}  // namespace tolvane
