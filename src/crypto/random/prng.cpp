/*
 * Holds the base class's refusal to export and the object form of the process-wide generator. In
 * _qxPrngR250, addEntropy only collects bytes; reseed hands them to the shared state, while
 * importEntropy stirs its bytes in at once. Either one therefore affects the output of other users
 * too.
 */
#include "crypto/random/prng.h"

#include "core/log/refuse.h"
#include "core/string/string_buffer.h"
#include "crypto/random/random.h"
#include "crypto/secret.h"
#include "text/decode_key.h"

namespace tolvane {

bool _qxPrng::exportEntropy(StringBuffer& out, LogBase&) {
  out.clear();
  return false;
}

bool _qxPrngR250::addEntropy(const void* bytes, uint32_t count, LogBase&) {
  const CritSecExitor lock(this);
  m_pending.setSecureFlag(true);
  return m_pending.append(bytes, count);
}

bool _qxPrngR250::reseed(LogBase&) {
  const CritSecExitor lock(this);
  // Stirring also drops the shared buffer, so even with nothing pending the next draw takes fresh
  // system bytes.
  seedGlobalRandom(m_pending.getData(), m_pending.getSize());
  m_pending.clear();
  return true;
}

bool _qxPrngR250::genRandom(uint32_t count, DataBuffer& out, LogBase& log) {
  return appendGlobalRandomBytesLog(count, out, log);
}

bool _qxPrngR250::importEntropy(const char* base64, LogBase& log) {
  SecretBytes entropy;
  if (!decodeKey(base64, "base64", entropy, log)) return refuse("Failed to import base64 entropy for R250", log);
  seedGlobalRandom(entropy.getData(), entropy.getSize());
  return true;
}

bool _qxPrngR250::exportEntropy(StringBuffer& out, LogBase&) {
  out.clear();
  return globalRandomEncoded(32, "base64", out);
}

}  // namespace tolvane
