// Certificates in all their forms, any ASN.1, and names as text.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/asn_item.h"
#include "pki/certstore/system_certs.h"
#include "pki/x509/cert_check.h"
#include "pki/x509/distinguished_name.h"

using namespace tolvane;

// Feeds outside bytes to the certificate reader, the ASN.1 decoder and the parser of names. A
// certificate that loads is asked for its fields, checked as a path and built into a chain, and
// its subject is edited as a name. No results are compared here.
static std::string_view viewOf(const uint8_t* data, size_t size) { return {reinterpret_cast<const char*>(data), size}; }

FUZZ(x509, const uint8_t* data, size_t size) {
  LogNull log;
  SystemCertsHolder known;
  const Ref<Certificate> cert = Certificate::createFromBinary(viewOf(data, size), known.getSystemCerts(), log);
  if (!cert) return;
  const TolvaneX509& x509 = cert->x509();
  XString text;
  // The low bit is the first argument and modes 2 and 3 are reversed, so the four rounds cover
  // each pair once.
  for (unsigned mode = 0; mode < 4; mode++) x509.getDN(mode & 1, {.reversed = mode > 1, .mode = mode}, text, log);
  x509.getEmailAddress(text, log);
  x509.getOcspUrl(text, log);
  x509.getSerialDecimal(text);
  x509.getXml(text, log);
  // The certificate stands twice, as its own issuer, so that checks between neighbours have a pair
  // to work on.
  const std::vector<Ref<TolvaneX509>> path(2, Ref<TolvaneX509>(&cert->x509()));
  verifyPath(path, log);
  mayIssue(x509, path, log);
  fitsPurpose(path, CertPurpose::Server, log);
  matchesHostName(x509, "x.w.example", log);

  ExtPtrArray chain;
  chain.ownsObjects = true;
  bool reachedRoot;
  known.getSystemCerts()->buildCertChain(*cert, true, false, chain, reachedRoot, log);

  DistinguishedName name;
  name.loadDnDer(x509.subject());
  name.setDnField("2.5.4.11", AsnTag::Utf8String, "unit", log);
  name.toDnString(text, log);
}

FUZZ(asn1, const uint8_t* data, size_t size) {
  LogNull log;
  DataBuffer again;
  StringBuffer xml;
  uint32_t consumed;
  if (const auto node = Ref<Asn1>::adopt(Asn1::DecodeToAsn(data, size, consumed, log)))
    node->EncodeToDer(again, true, log);
  // Runs also for bytes that gave no tree above.
  Der::der_to_xml(viewOf(data, size), false, false, xml, log);
}

FUZZ(dn_text, const uint8_t* data, size_t size) {
  // The copy adds the terminating zero that c_str() promises. A zero byte within the input ends
  // the name early.
  const std::string text(viewOf(data, size));
  LogNull log;
  DataBuffer der;
  StringBuffer normal;
  DistinguishedName::dnToDer(text.c_str(), der, log);
  DistinguishedName::normalizeDn(text.c_str(), normal);
}
