// DSA keys out of XML documents.
#include "core/log/log_base.h"
#include "crypto/dsa/dsa.h"
#include "xml/cls_xml.h"

namespace tolvane {

// Fills a key from the children P, Q, G and Y, and empties it if one can't be read. X may be
// absent without a message to the caller's log; a nonzero X makes the key private.
bool dsa_key::loadAnyXml(ClsXml& xml, LogBase& log) {
  const LogContextExitor context(log, "loadAnyXml");
  clear();
  const bool hasP = xmlChildToMpInt(xml, "*:P", p, log);
  if (!hasP) log.LogError("Unable to find P");
  if (!hasP || !xmlChildToMpInt(xml, "*:Q", q, log) || !xmlChildToMpInt(xml, "*:G", g, log) ||
      !xmlChildToMpInt(xml, "*:Y", y, log)) {
    clear();
    return false;
  }
  LogNull quiet;
  keyType = xmlChildToMpInt(xml, "*:X", x, quiet) && !x.isZero();
  return true;
}

}  // namespace tolvane
