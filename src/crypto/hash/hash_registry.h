// Every digest by its number: names, lengths, object identifiers and the digest itself. Any thread may call this.
//
// There is nothing to compute behind HAVAL, GOST, the SSL handshake's pair and unknown numbers: the functions over
// memory take SHA-1 for them, cut to 16 bytes. Whoever must refuse them asks hashEngineFor first.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "crypto/hash/hash_engine.h"
#include "crypto/named_algorithm.h"
#include "pki/asn1/oid.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;

enum HashId : int32_t {
  kHashSha1 = 1,
  kHashSha384 = 2,
  kHashSha512 = 3,
  kHashMd2 = 4,
  kHashMd5 = 5,
  kHashHaval = 6,
  kHashSha256 = 7,
  kHashMd4 = 8,
  kHashRipemd128 = 9,
  kHashRipemd160 = 10,
  kHashRipemd256 = 11,
  kHashRipemd320 = 12,
  kHashGost = 13,
  kHashSha1Cut96 = 15,
  kHashSslHandshake = 16,  // MD5 and SHA-1
  kHashSha224 = 224,
};

// All that is known of a digest stands in one row, and a new one is one more row in hash_registry.cpp. The object
// identifiers are empty where there is none, or where nothing of ours may use it.
struct HashAlgorithm {
  HashId id;
  const char* name;         // "sha256", as scripts write it; null when they can't ask for it
  const char* displayName;  // "SHA-256"
  uint32_t length;          // of the digest, in bytes
  const HashEngine* engine;
  OidBytes oid = "";
  OidBytes hmac = "", ecdsa = "", dsa = "";  // of what is made with it
  bool isSignedWith = true;                  // false: such signatures are only checked

  std::string plainName() const;  // "SHA256"
  std::string digestOf(std::string_view bytes) const;

  static std::span<const HashAlgorithm> all();
  // All null for any other.
  static const HashAlgorithm* withId(int hashId);  // one that new messages and signatures can name
  static const HashAlgorithm* withOid(std::string_view oid);
  static const HashAlgorithm* withHmacOid(std::string_view oid);
  static const HashAlgorithm* withSignatureOid(std::string_view oid);  // of ECDSA or DSA
};

const HashEngine* hashEngineFor(int hashId);  // null when there is none
uint32_t hashDigestLength(int hashId);

bool hashAlgorithmName(int hashId, StringBuffer& out);  // appends "sha256"; for numbers without a name "sha1" and false
void hashAlgorithmDisplayName(int hashId, StringBuffer& out);  // replaces out by "SHA-256" or "None"

// Both mean SHA-1 by every name they don't know.
NamedAlgorithm hashIdFromLooseName(const char* name);  // finds a SHA, MD2, MD5 or GOST name within longer ones
NamedAlgorithm hashIdFromLooseName(const char* name, LogBase& log);  // tells the log when it does not know the name
NamedAlgorithm hashIdFromExactName(const char* name);                // in any case and with or without "-"
// Before something is made with it: false, with the reason in the log, for a name that is not known.
bool checkHashName(NamedAlgorithm hash, LogBase& log);

// The whole digest, up to 64 bytes. A null output is left alone.
void hashBytes(const void* data, size_t length, int hashId, uint8_t* out);
// Appends hashDigestLength bytes.
void hashBytesToDb(const void* data, size_t length, int hashId, DataBuffer& out);
// The same for a source, read to its end. False for a number without a digest, a failed read and an abort; `copyTo`, if
// not null, gets all that was read.
bool hashDataSource(DataSource& source, int hashId, DataBuffer* copyTo, DataBuffer& out, ProgressMonitor* monitor,
                    LogBase& log);

}  // namespace tolvane
