#include "crypto/hash/hash_registry.h"

#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"

namespace tolvane {
namespace {

struct Row {
  int id;
  const char* name;
  const char* displayName;
  uint32_t length;
  const char* oid;
  const HashEngine* engine;
};

constexpr Row kRows[] = {
    {kHashSha1, "sha1", "SHA-1", 20, "1.3.14.3.2.26", &kSha1Engine},
    {kHashSha256, "sha256", "SHA-256", 32, "2.16.840.1.101.3.4.2.1", &kSha256Engine},
    {kHashSha384, "sha384", "SHA-384", 48, "2.16.840.1.101.3.4.2.2", &kSha384Engine},
    {kHashSha512, "sha512", "SHA-512", 64, "2.16.840.1.101.3.4.2.3", &kSha512Engine},
    {kHashMd2, "md2", "MD2", 16, "1.2.840.113549.2.2", &kMd2Engine},
    {kHashMd4, "md4", "MD4", 16, nullptr, &kMd4Engine},
    {kHashMd5, "md5", "MD5", 16, "1.2.840.113549.2.5", &kMd5Engine},
    {kHashRipemd128, "ripemd128", "RIPEMD128", 16, nullptr, &kRipemd128Engine},
    {kHashRipemd160, "ripemd160", "RIPEMD160", 20, nullptr, &kRipemd160Engine},
    {kHashRipemd256, "ripemd256", "RIPEMD256", 32, nullptr, &kRipemd256Engine},
    {kHashRipemd320, "ripemd320", "RIPEMD320", 40, nullptr, &kRipemd320Engine},
    {kHashHaval, "haval", "HAVAL", 16, nullptr, nullptr},
    {kHashGost, "GOST R 34.11-94", "GOST", 16, "1.2.643.2.2.9", nullptr},
    {kHashSha1Cut96, nullptr, "SHA1_96", 12, nullptr, &kSha1Engine},
    {kHashSslHandshake, nullptr, "ssl_shamd5", 16, nullptr, nullptr},
    {kHashSha224, nullptr, "SHA-224", 28, "2.16.840.1.101.3.4.2.4", &kSha224Engine},
};

constexpr Row kUnknown{0, nullptr, "None", 16, nullptr, nullptr};

const Row& rowOf(int hashId) {
  for (const Row& row : kRows)
    if (row.id == hashId) return row;
  return kUnknown;
}

const HashEngine& engineOrSha1(int hashId) {
  const HashEngine* engine = hashEngineFor(hashId);
  return engine ? *engine : kSha1Engine;
}

}  // namespace

const HashEngine* hashEngineFor(int hashId) { return rowOf(hashId).engine; }

uint32_t hashDigestLength(int hashId) { return rowOf(hashId).length; }

bool hashAlgorithmName(int hashId, StringBuffer& out) {
  const char* name = rowOf(hashId).name;
  out.append(name ? name : "sha1");
  return name;
}

void hashAlgorithmDisplayName(int hashId, StringBuffer& out) { out.setString(rowOf(hashId).displayName); }

void hashAlgorithmDisplayNameNoDash(int hashId, StringBuffer& out) {
  hashAlgorithmDisplayName(hashId, out);
  out.removeChar('-');
}

int hashAlgorithmIdFromName(const char* name) {
  StringBuffer text(name);
  for (char c : {' ', '\t', '-'}) text.removeChar(c);
  text.trimWhitespace();
  text.toLowerCase();
  text.replaceAllOccurrences("digest", "");
  for (const char* known : {"sha1", "md2", "md5", "sha256", "sha384", "sha512"})
    if (text.containsSubstring(known)) return hashAlgorithmIdFromName2(known);
  return text.containsSubstring("gost") ? kHashGost : kHashSha1;
}

int hashAlgorithmIdFromName2(const char* name) {
  StringBuffer text(name);
  text.removeChar('-');
  text.trimWhitespace();
  text.toLowerCase();
  for (const Row& row : kRows)
    if (row.name && text.equals(row.name)) return row.id;
  return text.containsSubstring("gost") ? kHashGost : kHashSha1;
}

int hashAlgorithmIdFromOid(const StringBuffer& oid) {
  for (const Row& row : kRows)
    if (row.oid && row.engine && oid.equals(row.oid)) return row.id;
  return 0;
}

void hashOidFromName(const char* name, StringBuffer& out) { out.setString(rowOf(hashAlgorithmIdFromName(name)).oid); }

void hashBytes(const void* data, size_t length, int hashId, uint8_t* out) {
  if (out) hashOnce(engineOrSha1(hashId), data, length, out);
}

void hashBufferSet(const _qxBufferSet& pieces, int hashId, uint8_t* out) {
  if (out) hashSet(engineOrSha1(hashId), pieces, out);
}

void hashBytesToDb(const void* data, size_t length, int hashId, DataBuffer& out) {
  uint8_t digest[64];
  hashBytes(data, length, hashId, digest);
  out.append(digest, hashDigestLength(hashId));
}

}  // namespace tolvane
