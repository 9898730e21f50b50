// The public class Prng: a generator of the script's own, and the random things that scripts want from it. Any thread
// may call it.
#pragma once
#include <memory>

#include "core/call/cls_base.h"
#include "core/bytes/data_buffer.h"
#include "core/string/xstring.h"
#include "crypto/random/prng.h"

namespace tolvane {

class ClsBinData;

class ClsPrng : public ClsBase {
 public:
  static ClsPrng* createNew();  // null when memory runs out

  void get_PrngName(XString& out) { out.setFromUtf8("fortuna"); }
  void put_PrngName(const XString&) {}  // there is one kind only

  bool AddEntropy(const XString& entropy, const XString& encoding);
  bool AddEntropyBytes(const DataBuffer& entropy);
  bool ExportEntropy(XString& out);
  bool ImportEntropy(const XString& pools);

  bool GenRandom(int32_t count, const XString& encoding, XString& out);
  bool GenRandomBd(int32_t count, ClsBinData* out);  // appends
  bool GenRandomBytes(int32_t count, DataBuffer& out);
  bool GetEntropy(int32_t count, const XString& encoding, XString& out);  // straight from the system
  bool GetEntropyBytes(int32_t count, DataBuffer& out);

  int32_t RandomInt(int32_t low, int32_t high);  // both ends included; -1 when nothing can be drawn
  // The flags ask for at least one digit, and for letters of both cases; one character comes from oneOf.
  bool RandomPassword(int32_t length, bool digit, bool bothCases, const XString& oneOf, const XString& excluded,
                      XString& out);
  bool RandomString(int32_t length, bool digits, bool lowerCase, bool upperCase, XString& out);
  bool FirebasePushId(XString& out);

  // For other classes. The generator lives as long as this object and has a lock of its own.
  _qxPrng* getPrng(LogBase& log);
  bool genRandomInto(int32_t count, DataBuffer& out, LogBase& log);  // appends

 private:
  bool addEntropy(const DataBuffer& entropy, LogBase& log);
  bool drawBelow(uint64_t count, uint32_t& out, LogBase& log);  // count: 1 to 2^32
  bool drawText(uint32_t length, std::string_view alphabet, StringBuffer& out, LogBase& log);

  std::unique_ptr<_qxPrng> m_generator;  // null until first needed
  bool m_hasEntropy = false;
  bool m_hasOutput = false;
};

}  // namespace tolvane
