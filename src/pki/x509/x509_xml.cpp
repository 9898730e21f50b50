// A certificate and its parts in XML form.
#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "pki/asn1/asn_item.h"
#include "pki/x509/x509.h"

namespace tolvane {

// A failed conversion may have written part of the XML already, so the output is emptied before
// the refusal.
bool derAsXml(std::string_view der, StringBuffer& out, LogBase& log) {
  if (Der::der_to_xml(der, false, true, out, log)) return true;
  out.clear();
  return refuse("Failed to convert DER to XML.", log);
}

bool TolvaneX509::getXml(XString& out, LogBase& log) const { return derAsXml(m_der, out.getUtf8Sb_rw(), log); }

bool TolvaneX509::getExtensionAsXml(const char* dottedOid, XString& out, LogBase& log) const {
  out.clear();
  DataBuffer oid;
  // Text that is no OID and an OID the certificate lacks both end as an empty optional, so one
  // refusal covers both.
  const auto value = oidFromDottedText(dottedOid, oid) ? getExtensionDer(oid.view()) : std::nullopt;
  if (!value) return refuse("The certificate has no such extension.", log);
  return derAsXml(*value, out.getUtf8Sb_rw(), log);
}

}  // namespace tolvane
