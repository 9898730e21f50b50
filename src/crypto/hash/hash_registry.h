// Every digest by its number: names, lengths, object identifiers and the digest itself. Any thread may call this.
//
// There is nothing to compute behind HAVAL, GOST, the SSL handshake's pair and unknown numbers: the functions over
// memory take SHA-1 for them, cut to 16 bytes. Whoever must refuse them asks hashEngineFor first.
#pragma once
#include "crypto/hash/hash_engine.h"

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
  kHashSha224 = 224,       // has no name for scripts: it is there for the signatures that others make
};

const HashEngine* hashEngineFor(int hashId);  // null when there is none
uint32_t hashDigestLength(int hashId);

bool hashAlgorithmName(int hashId, StringBuffer& out);  // appends "sha256"; for numbers without a name "sha1" and false
void hashAlgorithmDisplayName(int hashId, StringBuffer& out);        // replaces out by "SHA-256" or "None"
void hashAlgorithmDisplayNameNoDash(int hashId, StringBuffer& out);  // "SHA256"

// Both mean SHA-1 by every name they don't know.
int hashAlgorithmIdFromName(const char* name);   // finds a SHA, MD2, MD5 or GOST name within longer ones
int hashAlgorithmIdFromName2(const char* name);  // the exact name, in any case and with or without "-"

int hashAlgorithmIdFromOid(const StringBuffer& oid);        // 0 for an unknown one
void hashOidFromName(const char* name, StringBuffer& out);  // replaces out; empty when there is none

// The whole digest, up to 64 bytes. A null output is left alone.
void hashBytes(const void* data, size_t length, int hashId, uint8_t* out);
void hashBufferSet(const _qxBufferSet& pieces, int hashId, uint8_t* out);
// Appends hashDigestLength bytes.
void hashBytesToDb(const void* data, size_t length, int hashId, DataBuffer& out);
// The same for a source, read to its end. False for a number without a digest, a failed read and an abort; `copyTo`, if
// not null, gets all that was read.
bool hashDataSource(DataSource& source, int hashId, DataBuffer* copyTo, DataBuffer& out, ProgressMonitor* monitor,
                    LogBase& log);

}  // namespace tolvane
