/*
 * Checks big-number arithmetic, modular powers, random draws, primality tests and conversions to
 * text and bytes. Random cases are written as Python equations and piped to a child process, so a
 * wrong result there shows up when the pipe is closed and not at the line that computed it.
 * Failing return codes, by contrast, stop a test at once. Small and special values are checked
 * against fixed tables.
 */
#include "crypto/bignum/mp_int.h"

#include <gtest/gtest.h>
#include <stdio.h>

#include <random>
#include <set>
#include <string>
#include <vector>

#include "core/bytes/cpu.h"
#include "core/bytes/data_buffer.h"
#include "core/string/string_buffer.h"
#include "crypto/bignum/bignum.h"

using namespace tolvane;

namespace {

// The seed is fixed but the generator is shared, so the numbers a test gets depend on which tests
// drew before it. To repeat a failing case, run the same tests in the same order.
std::mt19937_64 random64(1);

// Random limbs with long runs of equal bits, which reach the rare corrections of a division.
mp_int randomNumber(size_t maxLimbs, bool withSign = true) {
  std::vector<Limb> limbs(random64() % maxLimbs + 1);
  for (Limb& limb : limbs) {
    const uint64_t kind = random64() % 8;
    // One limb in eight is zero, one is all ones, one has a single bit set, and the others are
    // plain random. High limbs may thus be zero, and so may the whole number, which callers have
    // to allow for.
    limb = kind == 0 ? 0 : kind == 1 ? ~Limb(0) : kind == 2 ? Limb(1) << (random64() % 64) : random64();
  }
  mp_int number;
  number.setLimbs(limbs.data(), limbs.size());
  // Negates by computing 0 - number into number itself; the result may share its object with an
  // operand.
  if (withSign && random64() % 2) mp_int::sub(mp_int(), number, number);
  return number;
}

std::string hex(const mp_int& a) {
  // The extra limb keeps the array from being empty even when the number has no limbs.
  std::vector<Limb> limbs(a.limbCount() + 1);
  a.toLimbs(limbs.data(), limbs.size());
  std::string text = a.isNegative() ? "-0x0" : "0x0";
  char digits[17];
  for (size_t i = a.limbCount(); i-- > 0;) {
    // Limbs are stored lowest first, so the loop starts at the top. Each needs its full 16 digits:
    // the limbs {1, 2} must read as 2 * 2^64 + 1, and dropped zeros would shift the upper limb
    // down.
    snprintf(digits, sizeof digits, "%016lx", limbs[i]);
    text += digits;
  }
  return text;
}

// Hands one true statement a line to Python, whose integers have no limit either.
class Python {
 public:
  // The child evaluates each line, prints up to three that are false and exits with 1 if there
  // were any. A line that raises an exception also ends it with a status other than 0.
  Python()
      : m_pipe(popen("python3 -c 'import sys, math\n"
                     "bad = [line for line in sys.stdin if not eval(line)]\n"
                     "print(*bad[:3], end=\"\")\n"
                     "sys.exit(len(bad) > 0)'",
                     "w")) {}
  void expect(const std::string& statement) { fprintf(m_pipe, "%s\n", statement.c_str()); }
  // Closing the pipe is what ends Python's input; the call then waits for its exit status. 0 means
  // that each statement held, so a test must check this value or its statements count for nothing.
  int close() { return pclose(m_pipe); }

 private:
  FILE* m_pipe;
};

}  // namespace

// Gives the low 32 bits alone: 2^32 + 5 reads as 5. Callers use it for values known to be small.
static uint32_t lowBits(const mp_int& value) {
  TolvaneBignum number;
  number.fromMpInt(value);  // fails for 0, which is what an empty number reads as
  return number.getUint32();
}

TEST(MpInt, ArithmeticAgreesWithPython) {
  Python python;
  for (int i = 0; i < 8000; ++i) {
    // Even rounds take a second operand of at most two limbs, odd rounds one of up to 20, so that
    // both short and long divisors occur.
    const mp_int a = randomNumber(20), b = randomNumber(i % 2 ? 20 : 2);
    const std::string x = hex(a), y = hex(b);
    mp_int c, q, r;
    ASSERT_EQ(0, mp_int::add(a, b, c));
    python.expect(x + "+" + y + "==" + hex(c));
    c = a;
    // c enters as a and leaves as b - a, which checks that a result may overwrite its own operand.
    ASSERT_EQ(0, mp_int::sub(b, c, c));
    python.expect(y + "-" + x + "==" + hex(c));
    ASSERT_EQ(0, mp_int::mul(a, b, c));
    python.expect(x + "*" + y + "==" + hex(c));
    // Up to 199 bits, or three whole limbs and 7 bits, so shifts within a limb and across limbs
    // both occur, and so does a shift by 0.
    const int bits = int(random64() % 200);
    ASSERT_EQ(0, mp_int::mulPow2(a, bits, c));
    python.expect(x + "*2**" + std::to_string(bits) + "==" + hex(c));
    c = b;
    ASSERT_EQ(0, mp_int::divPow2(c, bits, c, &r));
    python.expect(y + "==" + hex(c) + "*2**" + std::to_string(bits) + "+" + hex(r));
    python.expect("abs(" + hex(r) + ")<2**" + std::to_string(bits));
    if (b.isZero()) continue;
    ASSERT_EQ(0, mp_int::div(a, b, &q, &r));
    // The remainder takes the sign of the dividend: -7 by 2 gives -3 and -1. Python's own division
    // rounds down to -4 and 1, so the properties are checked instead of comparing with its
    // operators.
    python.expect("(lambda a,b,q,r: a==q*b+r and abs(r)<abs(b) and a*r>=0)(" + x + "," + y + "," + hex(q) + "," +
                  hex(r) + ")");
    ASSERT_EQ(0, mp_int::gcd(a, b, c));
    // c must keep this gcd, since it decides further down whether an inverse is to be expected.
    python.expect("math.gcd(" + x + "," + y + ")==" + hex(c));
    if (b.isNegative()) continue;
    const int code = mp_int::invMod(a, b, r);
    // An inverse exists exactly when the gcd is 1. It must also be reduced as Python's is, even
    // for a negative number: for -3 modulo 7 it is 2, as -6 and 1 differ by 7.
    if (mp_int::compareDigit(c, 1) == 0) {
      ASSERT_EQ(0, code);
      python.expect("pow(" + x + ",-1," + y + ")==" + hex(r));
    } else {
      ASSERT_EQ(mp_int::kInvalid, code);
    }
  }
  EXPECT_EQ(0, python.close());
}

TEST(MpInt, PowersAgreeWithPythonOnEveryPath) {
  Python python;
  for (const uint32_t features : {0u, uint32_t(kCpuBmi2 | kCpuAdx), ~0u}) {
    const CpuMask mask(features);
    for (int i = 0; i < 600; ++i) {
      const size_t size = i < 500 ? 6 : 70;
      // The last 100 rounds use numbers of up to 70 limbs, and there the exponent is held to three
      // limbs.
      const mp_int g = randomNumber(size), x = randomNumber(size < 10 ? size : 3, false);
      mp_int p = randomNumber(size, false), y, z;
      // Seven rounds in eight are made odd; the eighth keeps the modulus as drawn, so even ones
      // are tested too. A zero becomes 1 here, or is skipped below in those eighth rounds.
      if (i % 8 && !p.isOdd()) mp_int::addDigit(p, 1, p);
      if (p.isZero()) continue;
      ASSERT_EQ(0, mp_int::exptMod(g, x, p, y));
      ASSERT_EQ(0, mp_int::exptModPublic(g, x, p, z));
      python.expect("pow(" + hex(g) + "," + hex(x) + "," + hex(p) + ")==" + hex(y) + "==" + hex(z));
      if (!p.isOdd()) continue;
      // One leading zero limb more than the exponent needs: padding must not change the power.
      // This variant is given odd moduli only.
      std::vector<Limb> padded(x.limbCount() + 1);
      x.toLimbs(padded.data(), padded.size());
      ASSERT_EQ(0, mp_int::exptModLimbs(g, padded.data(), padded.size(), p, z));
      ASSERT_EQ(0, mp_int::compare(y, z));
    }
  }
  EXPECT_EQ(0, python.close());
}

TEST(MpInt, DrawsReachBothEndsOfTheirRangeAndNothingElse) {
  for (const uint64_t span : {0, 1, 4, 6}) {
    const mp_int low(UINT64_MAX - 2);  // some ranges cross into the next limb
    mp_int high, drawn;
    mp_int::addDigit(low, span, high);
    std::set<uint32_t> seen;
    for (int i = 0; i < 300; ++i) {
      // Two limbs, as the range starts at 2^64 - 3: a span of 4 already ends at 2^64 + 1. The draw
      // is read back with as many limbs as the upper end has.
      Limb out[2];
      ASSERT_TRUE(mp_int::drawLimbs(out, low, high) && drawn.setLimbs(out, high.limbCount()));
      mp_int::sub(drawn, low, drawn);
      ASSERT_TRUE(!drawn.isNegative() && mp_int::compareDigit(drawn, span) <= 0);
      seen.insert(lowBits(drawn));
    }
    // Every value from 0 to the span must have turned up. With at most 7 values, 300 draws leave
    // practically no chance of missing one.
    EXPECT_EQ(span + 1, seen.size());
  }
  Limb out;
  EXPECT_FALSE(mp_int::drawLimbs(&out, mp_int(3), mp_int(2)));
}

TEST(MpInt, SmallValuesAndInvalidOnes) {
  mp_int r;
  EXPECT_EQ(0, mp_int::subDigit(mp_int(3), 5, r));
  EXPECT_EQ(0, mp_int::compare(r, r));
  EXPECT_TRUE(r.isNegative());
  // -2 + 2 must give a zero without a sign, as there is no negative zero.
  EXPECT_EQ(0, mp_int::addDigit(r, 2, r));
  EXPECT_TRUE(r.isZero() && !r.isNegative());
  EXPECT_EQ(mp_int::kInvalid, mp_int::div(mp_int(5), mp_int(), &r, nullptr));
  EXPECT_EQ(mp_int::kInvalid, mp_int::mod(mp_int(5), mp_int(), r));
  EXPECT_EQ(mp_int::kInvalid, mp_int::exptMod(mp_int(5), mp_int(2), mp_int(), r));
  EXPECT_EQ(mp_int::kInvalid, mp_int::invMod(mp_int(2), mp_int(4), r));
}

TEST(MpInt, Primes) {
  // 561 is 3 * 11 * 17 and passes Fermat's test for every base that shares no factor with it. The
  // last number is 2^64 - 59, the largest prime that fits in one limb.
  const struct {
    uint64_t number;
    bool prime;
  } cases[] = {{0, false},
               {1, false},
               {2, true},
               {3, true},
               {4, false},
               {561, false},
               {1619, true},
               {1621, true},
               {1623, false},
               {2621161, false},              // 1619 * 1619
               {3215031751, false},           // passes the bases 2, 3, 5 and 7
               {3825123056546413051, false},  // passes the bases 2 to 31
               {18446744073709551557u, true}};
  for (const auto& c : cases) {
    // Starts as the wrong answer, so isPrime() has to write the right one. Its return value says
    // only that the test ran: for 0 and 1 it is true while the answer is false.
    bool prime = !c.prime;
    EXPECT_TRUE(mp_int::isPrime(mp_int(c.number), 12, &prime)) << c.number;
    EXPECT_EQ(c.prime, prime) << c.number;
    EXPECT_TRUE(mp_int::isPrimeRandom(mp_int(c.number), 12, &prime)) << c.number;
    EXPECT_EQ(c.prime, prime) << c.number;
  }
  bool prime;
  EXPECT_FALSE(mp_int::isPrime(mp_int(7), 0, &prime));
  EXPECT_FALSE(mp_int::isPrime(mp_int(7), 257, &prime));
}

TEST(MpInt, Texts) {
  // Reading stops at the first character that is no digit in the radix, and this is not an error:
  // 12x4 reads as 12, and a plus sign or a space gives 0 at once. Small letters count as capitals
  // in radix 16, but in radix 36 a small z ends the number, and in radix 64 the two cases are
  // different digits.
  const struct {
    const char* text;
    int radix;
    const char* read;  // in the same radix
  } cases[] = {{"255", 10, "255"},
               {"-10", 10, "-10"},
               {"-0", 10, "0"},
               {"12x4", 10, "12"},
               {"", 10, "0"},
               {"1Zz", 36, "1Z"},
               {"ff", 16, "FF"},
               {"/", 64, "/"},
               {"10", 64, "10"},
               {"az", 64, "az"},
               {"101", 2, "101"},
               {"+5", 10, "0"},
               {" 5", 10, "0"},
               {"-340282366920938463463374607431768211456", 10, "-340282366920938463463374607431768211456"},
               {"10000000000000000000000000000000000000001", 10, "10000000000000000000000000000000000000001"}};
  for (const auto& c : cases) {
    mp_int number;
    StringBuffer text;
    EXPECT_TRUE(mp_int::loadRadixString(number, c.text, c.radix)) << c.text;
    EXPECT_EQ(0, mp_int::toRadixString(number, text, c.radix));
    EXPECT_STREQ(c.read, text.getString());
  }
  mp_int number;
  StringBuffer text;
  EXPECT_FALSE(mp_int::loadRadixString(number, "1", 65));
  EXPECT_EQ(mp_int::kInvalid, mp_int::toRadixString(number, text, 1));
  EXPECT_FALSE(mp_int::toBase64(number, text));
  mp_int::toHexString(number, text);
  mp_int::toHexString(mp_int(0xABC), text);
  // Both calls append, and in whole bytes: 00 for zero, then 0ABC.
  EXPECT_STREQ("000ABC", text.getString());

  EXPECT_TRUE(mp_int::loadBase64Url(number, " AQAB\n"));
  EXPECT_EQ(65537u, lowBits(number));
  // In the URL alphabet these digits are 63, 62 and 60, or 111111 111110 111100; the first 16 bits
  // are FF EF and the last two are dropped.
  EXPECT_TRUE(mp_int::loadBase64Url(number, "_-8"));  // FFEF
  EXPECT_EQ(0xFFEFu, lowBits(number));
  text.clear();
  EXPECT_TRUE(mp_int::toBase64(number, text));
  EXPECT_TRUE(mp_int::toBase64Url(number, text));
  // The same number twice in one text: the plain form is padded with an equals sign, the URL form
  // is not.
  EXPECT_STREQ("/+8=_-8", text.getString());
  EXPECT_FALSE(mp_int::loadBase64(number, ""));
}

TEST(MpInt, Bytes) {
  const uint8_t bytes[] = {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  mp_int number;
  DataBuffer out;
  EXPECT_TRUE(mp_int::loadUnsignedBytes(number, bytes, sizeof bytes));
  EXPECT_TRUE(mp_int::appendUnsignedBytes(number, out));
  EXPECT_TRUE(out.equalsBytes(bytes + 2, 9));
  // The number needs 9 bytes, so 8 are refused and nothing is appended. The next call adds 11,
  // which makes 9 + 11 = 20.
  EXPECT_FALSE(mp_int::appendPaddedBytes(number, 8, out));
  EXPECT_TRUE(mp_int::appendPaddedBytes(number, 11, out));
  EXPECT_EQ(20u, out.getSize());
  EXPECT_TRUE(mp_int::loadUnsignedBytes(number, nullptr, 0) && number.isZero());
  // Zero has no bytes in this form, so the call succeeds and the size stays at 20.
  EXPECT_TRUE(mp_int::appendUnsignedBytes(number, out));
  EXPECT_EQ(20u, out.getSize());
}

TEST(Bignum, Forms) {
  const struct {
    // The prefix is the count of bits in two big-endian bytes: 0100 has 9 bits and becomes 0009
    // 0100. Leading zero bytes go, but zero itself keeps one byte and counts as one bit.
    const char *bytes, *plain, *prefixed;
  } cases[] = {{"00000100", "0100", "00090100"}, {"80", "80", "000880"},
               {"01FF", "01FF", "000901FF"},     {"7F", "7F", "00077F"},
               {"00", "00", "000100"},           {"0102030405", "0102030405", "00210102030405"}};
  const auto hex = [](bool (TolvaneBignum::*write)(DataBuffer&) const, const TolvaneBignum& number) {
    DataBuffer out;
    StringBuffer text;
    EXPECT_TRUE((number.*write)(out));
    out.toHexString(text);
    return std::string(text.getString());
  };
  for (const auto& c : cases) {
    DataBuffer bytes;
    bytes.appendEncoded(c.bytes, "hex").anyway();
    TolvaneBignum number, again;
    ASSERT_TRUE(number.loadBytes(bytes.getData(), bytes.getSize()));
    EXPECT_EQ(c.plain, hex(&TolvaneBignum::appendBytes, number));
    EXPECT_EQ(c.prefixed, hex(&TolvaneBignum::appendBitPrefixed, number));
    bytes.clear();
    number.appendBitPrefixed(bytes);
    EXPECT_TRUE(again.loadBitPrefixed(bytes.getData(), bytes.getSize()));
    EXPECT_EQ(c.plain, hex(&TolvaneBignum::appendBytes, again));
    // One byte fewer than the bit count calls for must be refused.
    EXPECT_FALSE(again.loadBitPrefixed(bytes.getData(), bytes.getSize() - 1));
  }
}

TEST(Bignum, Numbers) {
  TolvaneBignum number, other;
  EXPECT_EQ(1u, number.bitCount());
  EXPECT_FALSE(number.setUint32(0));
  mp_int value;
  // 2^32 + 5 has 33 bits, one more than getUint32() can return, so the low part alone comes back
  // as 5.
  mp_int::setPowerOfTwo(value, 32);
  mp_int::addDigit(value, 5, value);
  EXPECT_TRUE(number.fromMpInt(value) && other.copyFrom(number));
  EXPECT_EQ(33u, other.bitCount());
  EXPECT_EQ(5u, other.getUint32());
  mp_int back;
  EXPECT_TRUE(other.toMpInt(back));
  EXPECT_EQ(0, mp_int::compare(value, back));
}
