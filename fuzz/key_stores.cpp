// PFX files and Java key stores. MAC and digest are not checked, so that altered bytes reach what lies behind them.
#include <cstdlib>

#include "core/log/log_base.h"
#include "crypto/secret.h"
#include "fuzz.h"
#include "pki/jks/jks_file.h"
#include "pki/pkcs12/pkcs12.h"

using namespace tolvane;

static std::string_view viewOf(const uint8_t* data, size_t size) { return {reinterpret_cast<const char*>(data), size}; }

FUZZ(pfx, const uint8_t* data, size_t size) {
  LogNull log;
  Pkcs12 pfx;
  DataBuffer written;
  if (pfx.pkcs12FromDb(SecretBytes(viewOf(data, size)), XString(R"({"privKeys":"secret"})"), log))
    pfx.pkcs12ToDb(XString("other"), written, log);
}

FUZZ(jks, const uint8_t* data, size_t size) {
  LogNull log;
  JksFile store;
  if (!store.loadJksBinary(XString(), viewOf(data, size), false, log)) return;
  const XString password("secret");
  DataBuffer bytes;
  std::string algorithm;
  for (const JksSecretKey& entry : store.secretKeys) entry.sealed.unsealKey(password, bytes, algorithm, log);
  if (store.jksToDb(password, bytes, log) && !store.loadJksBinary(password, bytes.view(), true, log)) abort();
}
