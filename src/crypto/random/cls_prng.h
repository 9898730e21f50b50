// The public class Prng: a generator of the script's own, and the random things that scripts want from it. Any thread
// may call it.
#pragma once
#include <memory>

#include "core/bytes/data_buffer.h"
#include "core/call/cls_base.h"
#include "core/string/xstring.h"
#include "crypto/random/prng.h"

namespace tolvane {

class ClsBinData;

/// Random bytes, numbers, texts and passwords.
class ClsPrng : public ClsBase {
 public:
  static ClsPrng* createNew();  // null when memory runs out

  /// Always `fortuna`.
  void get_PrngName(XString& out) { out.setFromUtf8("fortuna"); }
  void put_PrngName(const XString&) {}  // there is one kind only

  /// Adds randomness of your own, from encoded text.
  bool AddEntropy(const XString& entropy, const XString& encoding);
  /// Adds randomness of your own.
  bool AddEntropyBytes(const DataBuffer& entropy);
  /// The gathered randomness, for `ImportEntropy` in a later run.
  bool ExportEntropy(XString& out);
  /// Takes the randomness that `ExportEntropy` has given.
  bool ImportEntropy(const XString& pools);

  /// So many random bytes as encoded text.
  bool GenRandom(int32_t count, const XString& encoding, XString& out);
  /// Appends so many random bytes to a `BinData`.
  bool GenRandomBd(int32_t count, ClsBinData* out);
  /// So many random bytes.
  bool GenRandomBytes(int32_t count, DataBuffer& out);
  /// So many random bytes straight from the system, as encoded text.
  bool GetEntropy(int32_t count, const XString& encoding, XString& out);
  /// So many random bytes straight from the system.
  bool GetEntropyBytes(int32_t count, DataBuffer& out);

  /// A random number from `low` to `high`, both included.
  int32_t RandomInt(int32_t low, int32_t high);
  /// A random password of so many characters. The flags ask for a digit and for letters of both cases; one character
  /// comes from `oneOf`, none from `excluded`.
  bool RandomPassword(int32_t length, bool digit, bool bothCases, const XString& oneOf, const XString& excluded,
                      XString& out);
  /// A random text of digits and letters, as the flags say.
  bool RandomString(int32_t length, bool digits, bool lowerCase, bool upperCase, XString& out);
  /// A new key for Firebase. Later ones are sorted behind it.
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
