// Signed and enveloped messages.
#include "core/log/log_base.h"
#include "fuzz.h"
#include "pki/certstore/system_certs.h"
#include "pki/cms/cms_model.h"
#include "pki/cms/signed_attributes.h"

using namespace tolvane;

// Runs any bytes through the reader of signed attributes, then through loading, verifying and
// decrypting as a message. Whether these succeed does not matter, except that bytes which do not
// load end the run. The system certificates are held by known for the whole run.
FUZZ(cms, const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  LogNull log;
  StringBuffer json;
  getSignedAttributes(0, bytes, json, log);

  SystemCertsHolder known;
  Pkcs7 message;
  if (!message.loadPkcs7Der(bytes, nullptr, Pkcs7::kEnvelopedData, known.getSystemCerts(), log)) return;
  DataBuffer content, certDer;
  message.getData(content, log);
  message.verifyOpaque(content, *known.getSystemCerts(), log);
  message.unEnvelopeEncrypted(*known.getSystemCerts(), content, certDer, log);

  // What is read only once a recipient's key has been found.
  Pkcs7::Type type;
  DerItem item;
  Pkcs7_EnvelopedData envelope;
  // Reads the same bytes again, step by step. The order counts, as item is filled by the first
  // call and read by the second.
  if (!Pkcs7::readContentInfo(bytes, Pkcs7::kEnvelopedData, type, item, log) || !envelope.read(item, log)) return;
  for (const RecipientInfo& recipient : envelope.recipientInfos)
    recipient.keyEncryptionAlgorithm.logAlgorithmIdentifier(log);
  ContentCipher().getByAlgorithmIdentifier(envelope.contentEncryptionAlgorithm, 16, log);
}
