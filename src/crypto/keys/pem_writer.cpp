// The one writer of PEM blocks, for keys, certificates and requests alike.
#include "crypto/keys/public_key.h"
#include "text/content_coding.h"

namespace tolvane {

void _qxPublicKey::derToPem(const char* label, const DataBuffer& der, StringBuffer& out, const char* headers) {
  if (!out.isEmpty() && !out.endsWith("\r\n")) out.appendCRLF();
  out.append3("-----BEGIN ", label, "-----\r\n");
  if (headers) out.append2(headers, "\r\n");
  ContentCoding::encodePemLines(der.getData(), der.getSize(), out);
  out.append3("-----END ", label, "-----\r\n");
}

}  // namespace tolvane
