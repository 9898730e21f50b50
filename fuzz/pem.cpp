// PEM files, requests, the XML form of ASN.1, and vaults.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "pki/asn1/asn1.h"
#include "pki/asn1/asn_item.h"
#include "pki/cert/cls_csr.h"
#include "pki/certstore/cert_mgr.h"
#include "pki/pem/cls_pem.h"
#include "text/pem_coder.h"

using namespace tolvane;

// Borrows the input without copying it, so the view must not outlive the entry.
static std::string_view viewOf(const uint8_t* data, size_t size) { return {reinterpret_cast<const char*>(data), size}; }

FUZZ(pem_items, const uint8_t* data, size_t size) {
  LogNull log;
  const XString none;
  XString text;
  const auto pem = Ref<ClsPem>::adopt(ClsPem::createNew());
  // The result is ignored: the steps below also run on whatever a failed load has left, which may
  // be nothing.
  pem->loadPem(viewOf(data, size), none, nullptr, log);
  pem->attachPrivateKeys(log);
  pem->ToPemEx(true, false, false, false, none, none, text);
}

FUZZ(csr, const uint8_t* data, size_t size) {
  LogNull log;
  XString text;
  const auto csr = Ref<ClsCsr>::adopt(ClsCsr::createNew());
  // Anything that does not load as a request ends here, so the field access below works on a
  // loaded one.
  if (!csr->loadDer(viewOf(data, size), log)) return;
  csr->GetSubjectField(XString("2.5.29.17"), text);
  // The text just read from the input goes back in as the common name, which takes it through the
  // writing side too.
  csr->put_CommonName(text);
}

FUZZ(asn_xml, const uint8_t* data, size_t size) {
  LogNull log;
  DataBuffer der;
  StringBuffer text;
  const XmlPtr xml(ClsXml::createNew());
  if (!xml->loadXmlText(viewOf(data, size), false, log)) return;
  const auto asn = Ref<Asn1>::adopt(Asn1::xmlToAsn(*xml, log));
  // The conversion may give null, so asn is tested first. What encodes is turned from DER into XML
  // again, which closes the circle that began with the input.
  if (asn && asn->EncodeToDer(der, false, log)) Der::der_to_xml(der.view(), true, false, text, log);
}

FUZZ(cert_vault, const uint8_t* data, size_t size) {
  LogNull log;
  XString text("<!---->");  // so that no input is taken for the name of a file
  text.appendUtf8N(viewOf(data, size).data(), size);
  const Ref<CertMgr> vault(new CertMgr), other(new CertMgr);
  vault->loadXml(text, log);
  // Moves the certificates one by one into a second, empty manager, so that import also sees what
  // came out of the vault's XML.
  for (int i = 0; i < vault->numCerts(); i++) other->importCertificate(*vault->getCertByIndex(i, log), log);
}

FUZZ(pem_block, const uint8_t* data, size_t size) {
  LogNull log;
  PemCoder coder;
  DataBuffer body;
  // The body is asked for only after the block has loaded.
  if (coder.loadPemSb(viewOf(data, size), log)) coder.getPemBody(body);
}
