// The public class Csr: a PKCS#10 request for a certificate. One that was loaded can be changed and signed again; what
// is not changed, its extensions above all, keeps its bytes. Any thread may call it.
#pragma once
#include <map>
#include <string>

#include "core/call/cls_base.h"
#include "pki/x509/distinguished_name.h"

namespace tolvane {

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;

/// A request for a certificate: set who you are, then `GenCsrPem` with your key.
/// It is signed with SHA-256, and fails when a field cannot hold its value, such as an umlaut in `EmailAddress`.
class ClsCsr : public ClsBase {
 public:
  ClsCsr();                    // with the common name "common_name"
  static ClsCsr* createNew();  // null when memory runs out

  // An empty value removes the attribute.
  /// The name that the certificate is for, such as a host.
  void get_CommonName(XString& out) { getField(kCommonName, out); }
  void put_CommonName(const XString& value) { putField(kCommonName, value); }
  /// Your organization.
  void get_Company(XString& out) { getField(kCompany, out); }
  void put_Company(const XString& value) { putField(kCompany, value); }
  /// Your department.
  void get_CompanyDivision(XString& out) { getField(kDivision, out); }
  void put_CompanyDivision(const XString& value) { putField(kDivision, value); }
  /// Your country, with two letters.
  void get_Country(XString& out) { getField(kCountry, out); }
  void put_Country(const XString& value) { putField(kCountry, value); }
  /// Your e-mail address.
  void get_EmailAddress(XString& out) { getField(kEmail, out); }
  void put_EmailAddress(const XString& value) { putField(kEmail, value); }
  /// Your city.
  void get_Locality(XString& out) { getField(kLocality, out); }
  void put_Locality(const XString& value) { putField(kLocality, value); }
  /// Your state.
  void get_State(XString& out) { getField(kState, out); }
  void put_State(const XString& value) { putField(kState, value); }

  // RSA keys sign with SHA-1, curve keys with SHA-256. From then on the request has that key.
  /// Makes the request with a private key, into a `BinData`.
  bool GenCsrBd(ClsPrivateKey* key, ClsBinData* out);
  /// Makes the request with a private key, as PEM.
  bool GenCsrPem(ClsPrivateKey* key, XString& out);
  /// The public key of a request that was loaded.
  bool GetPublicKey(ClsPublicKey* out);
  /// A part of the name by its id, such as `2.5.4.3`; `2.5.29.17` gives the hosts.
  bool GetSubjectField(const XString& oid, XString& out);
  // The type is "UTF8String", "PrintableString" or "IA5String".
  /// Sets a part of the name by its id, as `UTF8String`, `PrintableString` or `IA5String`. Further hosts are no part of
  /// the name: tell them to the authority.
  bool SetSubjectField(const XString& oid, const XString& value, const XString& asnType);
  /// Reads a request.
  bool LoadCsrPem(const XString& pem);

  bool loadDer(std::string_view der, LogBase& log);

 private:
  struct Field {
    const char* oid;
    AsnTag type;
  };
  static constexpr Field kCommonName{"2.5.4.3", AsnTag::Utf8String}, kCompany{"2.5.4.10", AsnTag::Utf8String},
      kDivision{"2.5.4.11", AsnTag::Utf8String}, kCountry{"2.5.4.6", AsnTag::PrintableString},
      kEmail{"1.2.840.113549.1.9.1", AsnTag::Ia5String}, kLocality{"2.5.4.7", AsnTag::Utf8String},
      kState{"2.5.4.8", AsnTag::Utf8String};

  void getField(Field field, XString& out);
  void putField(Field field, const XString& value);
  bool setField(Field field, const char* value, LogBase& log);
  bool getExtensionNames(const char* oid, StringBuffer& out, LogBase& log) const;
  bool sign(ClsPrivateKey* signer, DataBuffer& out, LogBase& log);

  DistinguishedName m_subject;
  std::map<std::string, std::string> m_refused;  // by identifier, what a property was given and its type cannot hold
  std::string m_publicKey;   // the SubjectPublicKeyInfo; empty until the request is loaded or signed
  std::string m_attributes;  // the DER of each, one after the other
};

}  // namespace tolvane
