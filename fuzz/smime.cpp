// Signed messages. The kept inputs bear one signature each, over a text that says "text": whatever becomes of the rest,
// no other text may ever count as signed.
#include <cstdlib>

#include "core/log/log_base.h"
#include "fuzz.h"
#include "mail/mime/mime_message.h"
#include "mail/mime/unwrap_info.h"
#include "pki/certstore/system_certs.h"

using namespace tolvane;

FUZZ(smime, const uint8_t* data, size_t size) {
  LogNull log;
  MimeMessage2 message;
  if (!message.loadMimeComplete({reinterpret_cast<const char*>(data), size}, size % 2, StringBuffer(), false, log))
    return;
  DataBuffer canonical;
  message.getCanonicalMime(canonical, log);
  if (canonical.containsBareCrOrLf()) abort();

  const bool isSigned = message.isMultipartSigned() || message.isSignedData();
  const Ref<SystemCerts> certs(new SystemCerts);
  UnwrapInfo info;
  unwrapSecurityLayers(message, info, *certs, log);
  if (info.m_securityFound != (info.m_numSigned + info.m_numEncrypted > 0)) abort();
  if (!isSigned || info.m_numSigned == 0 || !info.m_signaturesValid) return;
  StringBuffer text(message.getBodyRef().view());
  text.trimWhitespace();
  if (!text.equals("text") || info.m_signers.empty()) abort();
}
