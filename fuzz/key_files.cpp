// Key files of every form, and what accompanies and protects them.
#include <cstdlib>

#include "core/log/log_base.h"
#include "crypto/keys/cls_private_key.h"
#include "crypto/keys/openssh_key.h"
#include "crypto/keys/ssh_blob.h"
#include "crypto/secret.h"
#include "fuzz.h"
#include "pki/asn1/der_reader.h"
#include "pki/pkcs12/pkcs12_kdf.h"
#include "pki/pkcs12/safe_bag_attributes.h"

using namespace tolvane;

// The view borrows the input, so it is valid only while the entry runs.
static std::string_view viewOf(const uint8_t* data, size_t size) { return {reinterpret_cast<const char*>(data), size}; }

// Writes the key in one form after another and ignores the results. Callers pass empty keys too,
// so the writers must cope with a key that holds nothing.
static void writeEveryForm(const _qxPublicKey& key) {
  LogNull log;
  DataBuffer bytes;
  StringBuffer text;
  key.toPem(false, text, log);
  key.toXml(text, log);
  key.toPubKeyJwk(true, text, log);
  key.getFingerprint(text, log);
  key.keyAttributesText(text, log);
  keyToPrivateKeyBlob(key, bytes, log);
}

FUZZ(key_file, const uint8_t* data, size_t size) {
  LogNull log;
  ClsPrivateKey object;
  _qxPublicKey key;
  const bool loaded = object.loadPrivateKey(viewOf(data, size), XString("secret"), ClsPrivateKey::kAnyFormat, log);
  // Copying must succeed even after a failed load. Success with an empty key aborts, and so does
  // failure that leaves a key behind.
  if (!object.copyKeyTo(key, log) || loaded == key.isEmpty()) abort();
  writeEveryForm(key);
  // The object still holds the first result, so a failed load here must also have emptied it.
  if (key.loadAnyFormat(false, SecretBytes(viewOf(data, size)), log) == key.isEmpty()) abort();
  writeEveryForm(key);
}

FUZZ(ssh_key, const uint8_t* data, size_t size) {
  LogNull log;
  _qxPublicKey key;
  const SecretBytes bytes(viewOf(data, size));
  // The second reader runs only if the first fails, and it gets the same bytes as both of its
  // blobs.
  if (loadAnyOpenSshKey(bytes, XString(), key, log) || publicKeyBlobsToKey(bytes, bytes, true, key, log))
    writeEveryForm(key);
}

FUZZ(pfx_parts, const uint8_t* data, size_t size) {
  LogNull log;
  const XString text("secret");
  PbePassword password{text};
  Pkcs12Crypto::verifyHmacIntegrity(SecretBytes(viewOf(data, size)), password, log);
  SafeBagAttributes attributes;
  if (DerItem bag; DerReader(viewOf(data, size), DerReader::Ber).next(bag)) attributes.getSafeBagAttributes(bag, log);
  // The c_str() call ends the text at the first zero byte of the input.
  attributes.setBagAttributes(std::string(viewOf(data, size)).c_str(), log);
  StringBuffer out;
  attributes.exportPemBagAttributes(out, log);
}
