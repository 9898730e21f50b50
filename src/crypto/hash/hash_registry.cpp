/*
 * Ties hash ids, names, object identifiers and engines together in one constant table, which the
 * lookups search from the top. Unknown ids end at a placeholder row, and hashing with an id that
 * has no engine uses SHA-1. Names are read strictly or loosely, and the resulting NamedAlgorithm
 * tells whether the name was really known, so callers who mustn't fall back to SHA-1 have to check
 * that.
 */
#include "crypto/hash/hash_registry.h"

#include <initializer_list>
#include <optional>

#include "core/bytes/data_buffer.h"
#include "core/log/log_base.h"
#include "core/string/string_buffer.h"

namespace tolvane {
namespace {

// The columns are id, name, display name, length, engine, and the identifiers of the digest, its
// HMAC, and its ECDSA and DSA signatures. A row without a name can't be found by name, and one
// without an engine can't be computed. The length may be below that of the engine: SHA1_96 keeps
// 12 of 20 bytes.
constexpr HashAlgorithm kRows[] = {
    {kHashSha1, "sha1", "SHA-1", 20, &kSha1Engine, "1.3.14.3.2.26", "1.2.840.113549.2.7", "1.2.840.10045.4.1",
     "1.2.840.10040.4.3"},
    {kHashSha224, "sha224", "SHA-224", 28, &kSha224Engine, "2.16.840.1.101.3.4.2.4", "1.2.840.113549.2.8",
     "1.2.840.10045.4.3.1", "2.16.840.1.101.3.4.3.1"},
    {kHashSha256, "sha256", "SHA-256", 32, &kSha256Engine, "2.16.840.1.101.3.4.2.1", "1.2.840.113549.2.9",
     "1.2.840.10045.4.3.2", "2.16.840.1.101.3.4.3.2"},
    {kHashSha384, "sha384", "SHA-384", 48, &kSha384Engine, "2.16.840.1.101.3.4.2.2", "1.2.840.113549.2.10",
     "1.2.840.10045.4.3.3", "2.16.840.1.101.3.4.3.3"},
    {kHashSha512, "sha512", "SHA-512", 64, &kSha512Engine, "2.16.840.1.101.3.4.2.3", "1.2.840.113549.2.11",
     "1.2.840.10045.4.3.4", "2.16.840.1.101.3.4.3.4"},
    {kHashMd2, "md2", "MD2", 16, &kMd2Engine, "1.2.840.113549.2.2"},
    {kHashMd4, "md4", "MD4", 16, &kMd4Engine},
    {kHashMd5, "md5", "MD5", 16, &kMd5Engine, "1.2.840.113549.2.5"},
    {kHashRipemd128, "ripemd128", "RIPEMD128", 16, &kRipemd128Engine},
    {.id = kHashRipemd160,
     .name = "ripemd160",
     .displayName = "RIPEMD160",
     .length = 20,
     .engine = &kRipemd160Engine,
     .oid = "1.3.36.3.2.1",
     .isSignedWith = false},
    {kHashRipemd256, "ripemd256", "RIPEMD256", 32, &kRipemd256Engine},
    {kHashRipemd320, "ripemd320", "RIPEMD320", 40, &kRipemd320Engine},
    {kHashHaval, "haval", "HAVAL", 16, nullptr},
    {kHashGost, "GOST R 34.11-94", "GOST", 16, nullptr},
    {kHashSha1Cut96, nullptr, "SHA1_96", 12, &kSha1Engine},
    {kHashSslHandshake, nullptr, "ssl_shamd5", 16, nullptr},
};

constexpr HashAlgorithm kUnknown{HashId(0), nullptr, "None", 16, nullptr};

const HashAlgorithm& rowOf(int hashId) {
  for (const HashAlgorithm& row : kRows)
    if (row.id == hashId) return row;
  return kUnknown;
}

// Searches the given columns row by row. The test for an empty oid is needed because many rows
// leave columns empty, and an empty argument would match the first of them.
const HashAlgorithm* rowWith(std::string_view oid, std::initializer_list<OidBytes HashAlgorithm::*> columns) {
  for (const HashAlgorithm& row : kRows)
    for (const auto column : columns)
      if (!oid.empty() && oid == row.*column) return &row;
  return nullptr;
}

const HashEngine& engineOrSha1(int hashId) {
  const HashEngine* engine = hashEngineFor(hashId);
  return engine ? *engine : kSha1Engine;
}

}  // namespace

// Null for hashes without an identifier, such as MD4, and for those marked as not signed with,
// such as RIPEMD160, which withOid still finds.
const HashAlgorithm* HashAlgorithm::withId(int hashId) {
  const HashAlgorithm& row = rowOf(hashId);
  return row.isSignedWith && !std::string_view(row.oid).empty() ? &row : nullptr;
}

const HashAlgorithm* HashAlgorithm::withOid(std::string_view oid) { return rowWith(oid, {&HashAlgorithm::oid}); }

const HashAlgorithm* HashAlgorithm::withHmacOid(std::string_view oid) { return rowWith(oid, {&HashAlgorithm::hmac}); }

// Finds the hash by its ECDSA or DSA identifier, but doesn't tell which of the two matched.
const HashAlgorithm* HashAlgorithm::withSignatureOid(std::string_view oid) {
  return rowWith(oid, {&HashAlgorithm::ecdsa, &HashAlgorithm::dsa});
}

std::span<const HashAlgorithm> HashAlgorithm::all() { return kRows; }

std::string HashAlgorithm::plainName() const {
  std::string plain(displayName);
  std::erase(plain, '-');
  return plain;
}

std::string HashAlgorithm::digestOf(std::string_view bytes) const {
  std::string digest(length, '\0');
  hashBytes(bytes.data(), bytes.size(), id, reinterpret_cast<uint8_t*>(digest.data()));
  return digest;
}

const HashEngine* hashEngineFor(int hashId) { return rowOf(hashId).engine; }

uint32_t hashDigestLength(int hashId) { return rowOf(hashId).length; }

// Appends, where the display name below replaces. A row without a name yields "sha1" and false, so
// the text is usable even then.
bool hashAlgorithmName(int hashId, StringBuffer& out) {
  const char* name = rowOf(hashId).name;
  out.append(name ? name : "sha1");
  return name;
}

void hashAlgorithmDisplayName(int hashId, StringBuffer& out) { out.setString(rowOf(hashId).displayName); }

// Nothing for a name that is not known.
static std::optional<int> findLooseName(const char* name) {
  StringBuffer text(name);
  for (char c : {' ', '\t', '-', '/'}) text.removeChar(c);
  text.trimWhitespace();
  text.toLowerCase();
  // Lets "SHA-256 Digest" shrink to "sha256". The search is for a part of the text, so
  // "hmac-sha256" is found as well.
  text.replaceAllOccurrences("digest", "");
  for (const char* known : {"sha1", "md2", "md5", "sha224", "sha256", "sha384", "sha512"})
    if (text.containsSubstring(known)) return hashIdFromExactName(known);
  if (text.containsSubstring("gost")) return kHashGost;
  // No name, or plain "sha", counts as a deliberate SHA-1. Names outside the list, such as
  // "ripemd160", are unknown here, though hashIdFromExactName finds them.
  return text.isEmpty() || text.equals("sha") ? std::optional<int>(kHashSha1) : std::nullopt;
}

// Two digests of their own, which begin as SHA-512 does and are cut.
static bool isCutSha512(const char* name) {
  StringBuffer text(name);
  for (char c : {' ', '-', '/', '_'}) text.removeChar(c);
  text.toLowerCase();
  return text.containsSubstring("sha512224") || text.containsSubstring("sha512256");
}

NamedAlgorithm hashIdFromLooseName(const char* name) {
  const std::optional<int> id = findLooseName(name);
  // "SHA-512/256" contains "sha512", so it gets that id, but isKnown is false because the digest
  // would be another one.
  return {id.value_or(kHashSha1), id && !isCutSha512(name)};
}

NamedAlgorithm hashIdFromLooseName(const char* name, LogBase& log) {
  if (!findLooseName(name)) {
    log.LogData("hashAlgorithm", name);
    log.LogInfo("This is no known hash algorithm, so SHA-1 is used.");
  }
  return hashIdFromLooseName(name);
}

// Removes hyphens, outer blanks and case, then wants the whole name to match. "SHA-256" becomes
// "sha256" and is found; "sha256 digest" is not.
NamedAlgorithm hashIdFromExactName(const char* name) {
  StringBuffer text(name);
  text.removeChar('-');
  text.trimWhitespace();
  text.toLowerCase();
  for (const HashAlgorithm& row : kRows)
    if (row.name && text.equals(row.name)) return row.id;
  // The table's name for GOST has capitals and a hyphen, which the cleaned text can't have, so the
  // loop never matches it.
  if (text.containsSubstring("gost")) return kHashGost;
  // SHA-1 is returned in any case; the flag is true for an empty text, "sha", or one that contains
  // "sha1", such as "rsa-sha1".
  return {kHashSha1, text.isEmpty() || text.equals("sha") || text.containsSubstring("sha1")};
}

bool checkHashName(NamedAlgorithm hash, LogBase& log) {
  StringBuffer meaning;
  // A known name passes at once. Otherwise the comma first fetches the name of the hash that would
  // be used instead, for checkIsKnown to work with.
  return hash.isKnown || (hashAlgorithmName(hash, meaning), hash.checkIsKnown(meaning.getString(), log));
}

void hashBytes(const void* data, size_t length, int hashId, uint8_t* out) {
  if (out) hashOnce(engineOrSha1(hashId), data, length, out);
}

void hashBytesToDb(const void* data, size_t length, int hashId, DataBuffer& out) {
  // Room for the longest digest, SHA-512. The engine writes its full length here, and then the
  // row's length is appended: for SHA1_96, 12 bytes of the 20.
  uint8_t digest[64];
  hashBytes(data, length, hashId, digest);
  out.append(digest, hashDigestLength(hashId));
}

}  // namespace tolvane
