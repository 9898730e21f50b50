// MD4 and MD5: digests of 16 bytes. They are broken as signatures and live on in old protocols.
//
// An object takes a message in pieces and belongs to one thread; initialize it again before the next message. The
// static functions digest a message at once.
#pragma once
#include "crypto/hash/hash_engine.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;

class _qxMd5 {
 public:
  void initialize() { m_state.reset(); }
  void update(const void* data, size_t length) { m_state.update(data, length); }
  void final(uint8_t* out) { m_state.final(out); }

  static void digestBytes(const void* data, size_t length, uint8_t* out);
  static void digestDb(const DataBuffer& in, uint8_t* out);
  static void digestSb(const StringBuffer& in, uint8_t* out);
  static bool digestSource(DataSource& source, ProgressMonitor* monitor, LogBase& log, uint8_t* out,
                           DataBuffer* copyTo) {
    return hashSource(kMd5Engine, source, monitor, log, out, copyTo);
  }
  static void hexLower(const uint8_t* bytes, int count, StringBuffer& out);  // appends

 private:
  HashState m_state{kMd5Engine};
};

class _qxMd4 {
 public:
  void initialize() { m_state.reset(); }
  void update(const void* data, size_t length) { m_state.update(data, length); }
  void final(uint8_t* out) { m_state.final(out); }

 private:
  HashState m_state{kMd4Engine};
};

}  // namespace tolvane
