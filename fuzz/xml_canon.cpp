// XML as signatures read it: the scanner, the DTD and the canonical forms.
#include "xml/canon/xml_canon.h"

#include "core/log/log_base.h"
#include "core/string/string_buffer.h"
#include "fuzz.h"
#include "xml/canon/xml_dtd.h"
#include "xml/canon/xml_sax.h"

using namespace tolvane;

// Scans the text once together with a DTD, then canonicalizes it by three methods with comments
// kept, each time with null and with "k" as the second argument.
FUZZ(xml_canon, const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  LogNull log;
  _qxXmlDtd dtd;
  _qxXmlSax().saxParse(text, dtd, log);
  for (const auto method : {XmlCanon::kInclusive, XmlCanon::kExclusive, XmlCanon::kInclusive11}) {
    // A new object for each method, so no state passes between them.
    XmlCanon canon;
    canon.method = method;
    canon.withComments = true;
    StringBuffer out;
    canon.xmlCanonicalize(text, nullptr, 0, out, log);
    canon.xmlCanonicalize(text, "k", 0, out, log);
  }
}
