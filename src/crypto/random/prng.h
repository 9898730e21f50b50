// A random generator as an object, for the engines that let their caller choose one. Any thread may use it: each
// operation takes the object's lock.
#pragma once
#include "core/bytes/data_buffer.h"
#include "core/object/locks.h"
#include "core/object/object.h"

namespace tolvane {

class LogBase;
class StringBuffer;

class _qxPrng : public TolvaneCritSec, public TolvaneObject {
 public:
  virtual bool start(LogBase&) { return false; }  // to its first state
  virtual bool addEntropy(const void* /*bytes*/, uint32_t /*count*/, LogBase&) { return false; }
  virtual bool reseed(LogBase&) { return false; }  // takes in what was added
  virtual bool genRandom(uint32_t /*count*/, DataBuffer& /*out*/, LogBase&) { return false; }  // appends
  virtual bool importEntropy(const char* /*base64*/, LogBase&) { return false; }
  virtual bool exportEntropy(StringBuffer& out, LogBase& log);  // replaces out by base64 text
};

// The process-wide generator of crypto/random/random.h in the form of an object.
class _qxPrngR250 : public _qxPrng {
 public:
  bool start(LogBase&) override { return true; }
  bool addEntropy(const void* bytes, uint32_t count, LogBase& log) override;
  bool reseed(LogBase& log) override;
  bool genRandom(uint32_t count, DataBuffer& out, LogBase& log) override;
  bool importEntropy(const char* base64, LogBase& log) override;
  bool exportEntropy(StringBuffer& out, LogBase& log) override;  // 44 characters that tell nothing of the state

 private:
  DataBuffer m_pending;
};

}  // namespace tolvane
