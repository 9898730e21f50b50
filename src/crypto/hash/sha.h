// SHA-1 (20 bytes), SHA-256, SHA-384 and SHA-512.
//
// An object takes a message in pieces and belongs to one thread. The static functions digest a message at once.
#pragma once
#include "core/object/object.h"
#include "crypto/hash/hash_engine.h"

namespace tolvane {

class DataBuffer;

class _qxSha1 {
 public:
  void initialize() { m_state.reset(); }
  void process(const void* data, size_t length) { m_state.update(data, length); }
  void finalDigest(uint8_t* out) { finalDigestEx(out, false); }
  // Folded, the digest has 8 bytes: that of one-time passwords. The object is spent until it is initialized again.
  void finalDigestEx(uint8_t* out, bool fold);
  void copyFrom(const _qxSha1& other) { m_state = other.m_state; }  // to continue after a common beginning

  static void digestBytes(const void* data, size_t length, uint8_t* out);
  static bool digestSource(DataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                           DataBuffer* copyTo) {
    return hashSource(kSha1Engine, source, monitor, log, out, copyTo);
  }

 private:
  HashState m_state{kSha1Engine};
};

class _qxSha2 : public TolvaneObject {
 public:
  explicit _qxSha2(uint32_t bits);        // 256, 384 or 512
  static _qxSha2* create(uint32_t bits);  // null when memory runs out
  static _qxSha2* createSha256() { return create(256); }

  void AddData(const void* data, size_t length) { m_state.update(data, length); }
  void FinalDigest(uint8_t* out);  // and begins a new message
  void reset() { m_state.reset(); }

  // False for a null output only.
  static bool digestSha256Bytes(const void* data, size_t length, uint8_t* out);
  static bool digestSha512Bytes(const void* data, size_t length, uint8_t* out);
  static bool digestSha256Db(const DataBuffer& in, uint8_t* out);

 private:
  HashState m_state;
};

}  // namespace tolvane
