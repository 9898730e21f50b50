/*
 * Gives callers random bytes, numbers, texts and passwords from a Fortuna generator that the
 * object makes on first use. Draws from it go through genRandomInto, which sees that entropy has
 * been added and a reseed done before the first output. drawBelow and drawText build on that and
 * reject values that would upset equal chances. GetEntropy and GetEntropyBytes go round the
 * generator and read the system source. The generator and its two flags belong to one object,
 * while FirebasePushId keeps its last time and digits for the whole process.
 */
#include "crypto/random/cls_prng.h"

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"
#include "crypto/encode_by_name.h"
#include "crypto/random/prng_fortuna.h"
#include "crypto/secret.h"
#include "platform/random.h"
#include "platform/system.h"

namespace tolvane {

static constexpr std::string_view kDigits = "0123456789";
static constexpr std::string_view kLowerCase = "abcdefghijklmnopqrstuvwxyz";
static constexpr std::string_view kUpperCase = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

ClsPrng* ClsPrng::createNew() { return new (std::nothrow) ClsPrng; }

_qxPrng* ClsPrng::getPrng(LogBase& log) {
  const CritSecExitor lock(this);
  if (!m_generator) {
    m_generator.reset(_qxPrngFortuna::createNew());
    // A generator that can't start is dropped again, so m_generator is either null or started, and
    // the next call makes a new attempt.
    if (m_generator && !m_generator->start(log)) m_generator.reset();
  }
  return m_generator.get();
}

// Zero passes. A negative count has to be stopped before the casts to uint32_t, where -1 would
// become 4294967295.
static bool checkCount(int32_t count, LogBase& log) {
  if (count >= 0) return true;
  log.LogError("The number of bytes is negative.");
  log.LogDataLong("numBytes", count);
  return false;
}

static bool appendSystemEntropy(int32_t count, DataBuffer& out, LogBase& log) {
  if (!checkCount(count, log)) return false;
  if (log.m_verboseLogging) log.LogDataLong("numBytes", count);
  // The flag is set here, before any byte arrives, so GetEntropy can pass a plain DataBuffer.
  out.setSecureFlag(true);
  uint8_t* const room = out.getAppendPtr(uint32_t(count));
  if (!room) return refuse("Memory alloc failure.", "numBytes", count, log);
  // The size grows only once the system has filled the room, so a failed read adds nothing to out.
  return getEntropy(room, uint32_t(count)) && out.addToSize(uint32_t(count));
}

static void logEncoding(const XString& encoding, LogBase& log) {
  if (log.m_verboseLogging) log.LogDataX("encoding", encoding);
}

bool ClsPrng::addEntropy(const DataBuffer& entropy, LogBase& log) {
  _qxPrng* const generator = getPrng(log);
  if (!generator) return false;
  if (entropy.isEmpty()) return refuse("There are no bytes of entropy to add.", log);
  if (log.m_verboseLogging) log.LogDataUint32("numEntropyBytes", entropy.getSize());
  if (!generator->addEntropy(entropy.getData(), entropy.getSize(), log)) return false;
  // Set only when the generator has accepted the bytes: genRandomInto takes this flag as proof
  // that m_generator exists and uses the pointer without a test.
  m_hasEntropy = true;
  return true;
}

bool ClsPrng::genRandomInto(int32_t count, DataBuffer& out, LogBase& log) {
  // Zero succeeds without making a generator or touching out.
  if (count <= 0) return checkCount(count, log);
  // addEntropy takes this lock again by way of getPrng, so it must be one that the same thread can
  // enter twice.
  const CritSecExitor lock(this);
  if (!m_hasEntropy) {
    log.LogInfo("Automatically adding 32 bytes of entropy...");
    DataBuffer entropy;
    if (!appendSystemEntropy(32, entropy, log) || !addEntropy(entropy, log)) return false;
  }
  // The first draw reseeds explicitly, so that entropy waiting in the first pool enters the key
  // before any byte is given; later reseeds are left to the generator's own rules. The flag
  // follows success, so a failed reseed is tried again on the next call.
  if (!m_hasOutput && !m_generator->reseed(log)) return false;
  m_hasOutput = true;
  return m_generator->genRandom(uint32_t(count), out, log);
}

bool ClsPrng::AddEntropy(const XString& entropy, const XString& encoding) {
  MethodFrame frame(*this, "AddEntropy");
  logEncoding(encoding, frame.log);
  SecretBytes bytes;
  if (!bytes.appendEncoded(entropy.getUtf8(), encoding.getUtf8()))
    return frame.done(refuse("The entropy does not conform to its encoding.", frame.log));
  return frame.done(addEntropy(bytes, frame.log));
}

bool ClsPrng::AddEntropyBytes(const DataBuffer& entropy) {
  MethodFrame frame(*this, "AddEntropyBytes");
  return frame.done(addEntropy(entropy, frame.log));
}

bool ClsPrng::ExportEntropy(XString& out) {
  MethodFrame frame(*this, "ExportEntropyPools");
  _qxPrng* const generator = getPrng(frame.log);
  return frame.done(generator && generator->exportEntropy(out.getUtf8Sb_rw(), frame.log));
}

bool ClsPrng::ImportEntropy(const XString& pools) {
  MethodFrame frame(*this, "ImportEntropyPools");
  _qxPrng* const generator = getPrng(frame.log);
  // This leaves m_hasEntropy alone: unless entropy was also added, the first draw still adds 32
  // bytes from the system.
  return frame.done(generator && generator->importEntropy(pools.getUtf8(), frame.log));
}

bool ClsPrng::GenRandom(int32_t count, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GenRandom");
  logEncoding(encoding, frame.log);
  out.clear();
  SecretBytes bytes;
  return frame.done(genRandomInto(count, bytes, frame.log) && encodeByName(bytes, encoding, out, frame.log));
}

bool ClsPrng::GenRandomBd(int32_t count, ClsBinData* out) {
  MethodFrame frame(*this, "GenRandomBd");
  SecretBytes bytes;
  // The object is checked before anything is drawn, and it receives bytes only when all of them
  // have been made.
  return frame.done(checkObjectArg(out, frame.log) && genRandomInto(count, bytes, frame.log) &&
                    out->AppendBinary(bytes));
}

bool ClsPrng::GenRandomBytes(int32_t count, DataBuffer& out) {
  MethodFrame frame(*this, "GenRandomBytes");
  out.clear();
  return frame.done(genRandomInto(count, out, frame.log));
}

bool ClsPrng::GetEntropy(int32_t count, const XString& encoding, XString& out) {
  MethodFrame frame(*this, "GetEntropy");
  logEncoding(encoding, frame.log);
  out.clear();
  DataBuffer bytes;
  return frame.done(appendSystemEntropy(count, bytes, frame.log) && encodeByName(bytes, encoding, out, frame.log));
}

bool ClsPrng::GetEntropyBytes(int32_t count, DataBuffer& out) {
  MethodFrame frame(*this, "GetEntropyBytes");
  out.clear();
  return frame.done(appendSystemEntropy(count, out, frame.log));
}

// Draws from the incomplete last run of `count` values are thrown away: they would favour the small results.
bool ClsPrng::drawBelow(uint64_t count, uint32_t& out, LogBase& log) {
  constexpr uint64_t kValues = uint64_t(1) << 32;
  SecretBytes bytes;
  for (uint32_t position = 0, value; genRandomInto(4, bytes, log) && bytes.parseUint32(position, false, value);) {
    // For count 10, 2^32 % 10 is 6, so the six values from 4294967290 up are drawn again. For
    // count 2^32 the remainder is 0 and every value passes.
    if (value >= kValues - kValues % count) continue;
    out = uint32_t(value % count);
    return true;
  }
  return false;
}

int32_t ClsPrng::RandomInt(int32_t low, int32_t high) {
  MethodFrame frame(*this, "RandomInt");
  if (high < low) std::swap(low, high);
  uint32_t offset = 0;
  // The number of values needs 64 bits: from -2147483648 to 2147483647 there are 4294967296. Equal
  // bounds need no draw. On failure the result is -1, whatever the range.
  if (!frame.done(low == high || drawBelow(uint64_t(int64_t(high) - low + 1), offset, frame.log))) return -1;
  return int32_t(int64_t(low) + offset);
}

// Replaces out by characters of the alphabet, which has at most 256, all equally likely.
bool ClsPrng::drawText(uint32_t length, std::string_view alphabet, StringBuffer& out, LogBase& log) {
  constexpr uint32_t kSpareBytes = 16, kLargestDraw = 65536;
  out.clear();
  // Length 0 needs no alphabet. For any other length an empty one must stop here, or the remainder
  // by choices below would divide by zero.
  if (length && alphabet.empty()) return refuse("There are no characters to choose from.", log);
  SecretBytes bytes;
  while (out.getSize() < length) {
    bytes.clear();
    // Spare bytes make up for rejected ones in a short text: for 10 characters 26 bytes are drawn.
    // The cap bounds the buffer, so 100000 characters take at least two rounds.
    if (!genRandomInto(int32_t(std::min(length - out.getSize() + kSpareBytes, kLargestDraw)), bytes, log)) return false;
    // With 62 characters, 256 % 62 is 8, so fair is 248 and bytes 248 to 255 are skipped. Each
    // character then answers to exactly 4 byte values; byte 200, for one, gives index 14.
    const uint32_t choices = uint32_t(alphabet.size()), fair = 256 - 256 % choices;
    for (const uint8_t byte : bytes.view()) {
      if (byte < fair && out.getSize() < length && !out.appendChar(alphabet[byte % choices])) return false;
    }
  }
  return true;
}

bool ClsPrng::RandomString(int32_t length, bool digits, bool lowerCase, bool upperCase, XString& out) {
  constexpr int32_t kLongest = 10'000'000;
  MethodFrame frame(*this, "RandomString");
  out.clear();
  if (length < 0 || length > kLongest) {
    frame.log.LogDataLong("invalidLength", length);
    return false;
  }
  std::string alphabet;
  if (digits) alphabet += kDigits;
  if (lowerCase) alphabet += kLowerCase;
  if (upperCase) alphabet += kUpperCase;
  // With no flag set the alphabet is empty, which drawText refuses unless the length is 0.
  return frame.done(drawText(uint32_t(length), alphabet, out.getUtf8Sb_rw(), frame.log));
}

// The characters that a password may have, each once. Bytes of longer UTF-8 characters would not make a text.
static std::string passwordAlphabet(std::string_view oneOf, std::string_view excluded) {
  std::string alphabet;
  // Digits and letters are candidates whatever flags RandomPassword was given; the flags only make
  // a kind compulsory. A character listed twice would come up twice as often, so a oneOf of "a!!"
  // adds a single "!".
  for (const std::string_view set : {kDigits, kLowerCase, kUpperCase, oneOf}) {
    for (const char c : set) {
      const bool ascii = c != 0 && uint8_t(c) < 0x80;
      if (ascii && excluded.find(c) == excluded.npos && alphabet.find(c) == alphabet.npos) alphabet += c;
    }
  }
  return alphabet;
}

static bool hasOneOfEach(std::string_view text, const std::vector<std::string_view>& sets) {
  return std::all_of(sets.begin(), sets.end(), [text](auto set) { return text.find_first_of(set) != text.npos; });
}

bool ClsPrng::RandomPassword(int32_t length, bool digit, bool bothCases, const XString& oneOf, const XString& excluded,
                             XString& out) {
  constexpr int32_t kShortest = 6, kLongest = 512;
  MethodFrame frame(*this, "RandomPassword");
  out.clear();
  out.setSecureX(true);
  if (length < kShortest || length > kLongest) {
    frame.log.LogError("password length must be a minimum of 6 chars and no more than 512 chars.");
    frame.log.LogDataLong("invalidLength", length);
    return false;
  }
  std::vector<std::string_view> required;
  if (digit) required.push_back(kDigits);
  if (bothCases) required.insert(required.end(), {kLowerCase, kUpperCase});
  // An empty set can't be matched by hasOneOfEach, so an empty oneOf must not become a
  // requirement.
  if (!oneOf.isEmpty()) required.push_back(oneOf.view());
  const std::string alphabet = passwordAlphabet(oneOf.view(), excluded.view());
  // Without this test the loop below might not end: if excluded holds all ten digits and digit is
  // set, no draw could pass.
  if (!hasOneOfEach(alphabet, required))
    return refuse("No ASCII character is left of a kind that the password must have.", frame.log);
  // Even when three kinds have one character each, one draw in 2000 has them all.
  StringBuffer& password = out.getUtf8Sb_rw();
  // A text that lacks a kind is thrown away whole. Putting the missing character in afterwards
  // would make some passwords likelier than others.
  do {
    if (!drawText(uint32_t(length), alphabet, password, frame.log)) return false;
  } while (!hasOneOfEach(password.view(), required));
  return frame.done(true);
}

// 8 digits of time and 12 random ones, in base 64. Within one millisecond the random ones count upwards, so that the
// identifiers of a process sort in the order in which they were made.
bool ClsPrng::FirebasePushId(XString& out) {
  static constexpr char kAlphabet[] = "-0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ_abcdefghijklmnopqrstuvwxyz";
  constexpr int kTimeDigits = 8, kRandomDigits = 12;
  // Shared by all objects, so that their identifiers form one sequence. The mutex is held from
  // reading the time until the digits are written out.
  static std::mutex mutex;
  static int64_t lastTime = 0;
  static std::array<uint8_t, kRandomDigits> digits;

  MethodFrame frame(*this, "FirebasePushId");
  out.clear();
  const std::lock_guard lock(mutex);
  const int64_t now = currentTimeMs();
  if (now == lastTime) {
    // Adds one to a number of twelve digits, the last being the lowest: an end of 5, 63, 63
    // becomes 6, 0, 0. A digit that doesn't wrap to 0 carries nothing, which ends the loop.
    for (int i = kRandomDigits - 1; i >= 0; i--) {
      digits[i] = (digits[i] + 1) % 64;
      if (digits[i] != 0) break;
    }
  } else {
    DataBuffer bytes;
    if (!genRandomInto(kRandomDigits, bytes, frame.log)) return false;
    // 64 divides 256, so the remainder favours no digit and no byte needs rejecting.
    for (int i = 0; i < kRandomDigits; i++) digits[i] = bytes.byteAt(i) % 64;
    // Set after the draw has worked; otherwise a second call in the same millisecond would count
    // on from old digits.
    lastTime = now;
  }
  StringBuffer& id = out.getUtf8Sb_rw();
  // The highest digit comes first: i = 7 takes bits 42 to 47 and i = 0 bits 0 to 5. kAlphabet is
  // in ascending ASCII order, so comparing texts byte by byte compares their times.
  for (int i = kTimeDigits - 1; i >= 0; i--) id.appendChar(kAlphabet[(now >> 6 * i) % 64]);
  for (const uint8_t digit : digits) id.appendChar(kAlphabet[digit]);
  return frame.done(true);
}

}  // namespace tolvane
