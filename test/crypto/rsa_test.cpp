/*
 * Tests RSA by exchanging keys, signatures and ciphertexts with the openssl program, and by
 * feeding hand-made blocks through the bare RSA operation. The OpenSsl helper keeps its files in a
 * temporary directory, and keys cross over as the integers of a PKCS#1 private key. The RsaKey
 * tests share one generated key, which they must leave unchanged. Some tests repeat a random
 * operation until a result starts with a zero byte, since that case is rare but must still decode.
 */
#include "crypto/rsa/rsa.h"

#include <gtest/gtest.h>
#include <stdio.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "core/bytes/cpu.h"
#include "core/log/log_base.h"
#include "core/string/xstring.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/random/random.h"
#include "crypto/rsa/rsa_padding.h"
#include "crypto/rsa/rsa_power.h"

using namespace tolvane;

namespace {

LogNull quiet;

// A directory for the files that openssl reads and writes.
class OpenSsl {
 public:
  // mkdtemp replaces the X characters in place, so the name has to be a writable array and not a
  // pointer to a literal.
  OpenSsl() {
    char name[] = "/tmp/rsa-test-XXXXXX";
    m_directory = mkdtemp(name);
  }
  ~OpenSsl() { std::filesystem::remove_all(m_directory); }

  bool run(const std::string& arguments) { return shell("openssl " + arguments); }
  // The redirections bind to the last command of a chain joined with &&, so only its output is
  // caught. Each call overwrites both files, so "out" must be read before the next call.
  bool shell(const std::string& command) {  // its output goes into the file "out"
    return system(("cd " + m_directory + " && " + command + " > out 2> errors").c_str()) == 0;
  }
  std::string path(const char* file) { return m_directory + "/" + file; }
  // A file that can't be opened gives an empty string, not an error.
  std::string read(const char* file) {
    std::ostringstream content;
    content << std::ifstream(m_directory + "/" + file).rdbuf();
    return content.str();
  }
  // The temporary stream is closed at the end of the statement, so the file is complete before the
  // next command reads it.
  void write(const char* file, const DataBuffer& content) { std::ofstream(m_directory + "/" + file) << content.view(); }

  // Makes k.pem and pub.pem, and reads the numbers out of the ASN.1 dump.
  bool makeKey(int bits, int exponent, rsa_key& key) {
    // The exponent is 3 or 65537: any argument other than 3 leaves -f4 in force. The traditional
    // form matters because its integers appear directly in the ASN.1 dump, whereas PKCS#8 would
    // wrap them in an octet string.
    if (!run("genrsa -traditional -f4 " + std::string(exponent == 3 ? "-3 " : "") + "-out k.pem " +
             std::to_string(bits)) ||
        !run("rsa -in k.pem -pubout -out pub.pem") || !run("asn1parse -in k.pem")) {
      return false;
    }
    std::istringstream lines(read("out"));
    std::string line;
    mp_int version;
    // This is the order of the fields in a PKCS#1 private key. The version comes first and is read
    // only to keep the others in step.
    mp_int* numbers[] = {&version, &key.n, &key.e, &key.d, &key.p, &key.q, &key.dP, &key.dQ, &key.qInv};
    size_t found = 0;
    while (std::getline(lines, line)) {
      // A dump line has colons in its offset and header columns too, so the value begins after the
      // last one.
      const size_t colon = line.rfind(':');
      if (line.find("INTEGER") != line.npos && found < 9) {
        mp_int::loadRadixString(*numbers[found++], line.c_str() + colon + 1, 16);
      }
    }
    key.keyType = 1;
    // Fewer than nine integers mean that the dump was not a whole private key.
    return found == 9;
  }

  // Writes one of our keys as k.pem and pub.pem.
  bool takeKey(const rsa_key& key) {
    std::ofstream config(m_directory + "/config");
    // openssl builds the DER from this description. The sequence starts with version 0, and the
    // loop adds n0 to n7 in the PKCS#1 order.
    config << "asn1=SEQUENCE:key\n[key]\nversion=INTEGER:0\n";
    int i = 0;
    for (const mp_int* number : {&key.n, &key.e, &key.d, &key.p, &key.q, &key.dP, &key.dQ, &key.qInv}) {
      StringBuffer hex;
      mp_int::toHexString(*number, hex);
      config << "n" << i++ << "=INTEGER:0x" << hex.getString() << "\n";
    }
    // Closing flushes the text, as openssl opens the file in the next statement.
    config.close();
    return run("asn1parse -genconf config -noout -out k.der") && run("rsa -inform DER -in k.der -check -out k.pem") &&
           run("rsa -in k.pem -pubout -out pub.pem");
  }

 private:
  std::string m_directory;
};

// Replaces the content. The bytes must not lie in the buffer itself, because it is cleared before
// they are appended.
void set(DataBuffer& buffer, std::string_view bytes) {
  buffer.clear();
  buffer.append(bytes);
}

// Id 7 and any unlisted id give "sha256". Callers that use 0 for "no hash" must test for it first.
const char* hashName(int id) { return id == 1 ? "sha1" : id == 3 ? "sha512" : "sha256"; }

}  // namespace

TEST(Rsa, SignaturesAndCiphertextsAreExchangedWithOpenSsl) {
  // The sizes include 1033 bits, where the top byte of the modulus holds a single bit. Our own
  // keys have whole bytes, since generateKey takes its length in bytes: 1536 bits are passed as
  // 192.
  const struct {
    int bits, exponent;
    bool ours;
  } keys[] = {{1024, 65537, false}, {1032, 3, false}, {2048, 65537, false},
              {1033, 65537, false}, {1536, 17, true}, {2048, 65537, true}};
  for (const auto& row : keys) {
    SCOPED_TRACE(row.bits);
    OpenSsl openSsl;
    rsa_key key;
    if (row.ours) {
      ASSERT_TRUE(Rsa2::generateKey(uint32_t(row.bits / 8), uint32_t(row.exponent), key, quiet));
      ASSERT_TRUE(openSsl.takeKey(key)) << openSsl.read("errors");
    } else {
      ASSERT_TRUE(openSsl.makeKey(row.bits, row.exponent, key));
    }
    ASSERT_EQ(uint32_t(row.bits), key.getModulusBitLen());
    EXPECT_TRUE(Rsa2::verifyKey(key, quiet));
    // Rounds up to whole bytes: 1033 bits give 1040 / 8 = 130, and 1032 bits give 129. A signature
    // must have this full length even if its number is smaller.
    const size_t k = size_t(row.bits + 7) / 8;

    for (const int hashId : {1, 7, 3}) {
      for (const int padding : {Rsa2::kPkcs1, Rsa2::kPss}) {
        DataBuffer hash, signature;
        hashBytesToDb("message", 7, hashId, hash);
        // The same options serve both directions, so openssl expects exactly the padding and
        // digest that it is also told to produce.
        const std::string options = std::string(" -pkeyopt digest:") + hashName(hashId) +
                                    (padding == Rsa2::kPss ? " -pkeyopt rsa_padding_mode:pss" : "");
        ASSERT_TRUE(Rsa2::padAndSignHash(hash.getData(), hash.getSize(), padding, hashId, key, 1, signature, quiet));
        EXPECT_EQ(k, signature.getSize());
        openSsl.write("hash", hash);
        openSsl.write("sig", signature);
        EXPECT_TRUE(openSsl.run("pkeyutl -verify -pubin -inkey pub.pem -in hash -sigfile sig" + options))
            << hashId << " " << padding;

        // openssl now overwrites "sig" with its own signature, which our side has to accept.
        ASSERT_TRUE(openSsl.run("pkeyutl -sign -inkey k.pem -in hash -out sig" + options));
        set(signature, openSsl.read("sig"));
        bool verified = false;
        // The return value and the verified flag are separate results, so the checks need both.
        // The call stands left of && because it sets the flag that the right side reads.
        const auto verify = [&](const DataBuffer& sig) {
          return Rsa2::verifyHash(sig.getData(), sig.getSize(), hash.getData(), hash.getSize(), padding, hashId,
                                  verified, key, 0, quiet);
        };
        EXPECT_TRUE(verify(signature) && verified) << hashId << " " << padding;
        EXPECT_TRUE(Rsa2::verifyHashStrict(signature.getData(), signature.getSize(), hash.getData(), hash.getSize(),
                                           padding, hashId, key, quiet));
        // verifyHash also takes a signature in reversed byte order, but verifyHashStrict refuses
        // it.
        signature.reverseBytes();
        EXPECT_TRUE(verify(signature) && verified);
        EXPECT_FALSE(Rsa2::verifyHashStrict(signature.getData(), signature.getSize(), hash.getData(), hash.getSize(),
                                            padding, hashId, key, quiet));
        // One changed bit must spoil the signature. The flag is still true from the last call, so
        // verifyHash has to reset it or return false.
        signature.getData()[5] ^= 1;
        EXPECT_FALSE(verify(signature) && verified);
      }
    }

    for (const int hashId : {0, 1, 7}) {  // 0: PKCS#1 v1.5
      const std::string options =
          hashId ? std::string(" -pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:") + hashName(hashId) : "";
      const int padding = hashId ? Rsa2::kOaep : Rsa2::kPkcs1;
      DataBuffer secret, cipher, plain;
      secret.appendStr("a secret");
      ASSERT_TRUE(Rsa2::encrypt(secret.getData(), secret.getSize(), nullptr, 0, hashId, hashId, padding, key, 0, true,
                                cipher, quiet));
      openSsl.write("cipher", cipher);
      EXPECT_TRUE(openSsl.run("pkeyutl -decrypt -inkey k.pem -in cipher" + options));
      // pkeyutl was given no output file, so the decrypted text went into "out".
      EXPECT_EQ("a secret", openSsl.read("out"));

      openSsl.write("plain", secret);
      ASSERT_TRUE(openSsl.run("pkeyutl -encrypt -pubin -inkey pub.pem -in plain -out cipher" + options));
      set(cipher, openSsl.read("cipher"));
      // The caller names SHA-1, whatever the sender took.
      EXPECT_TRUE(Rsa2::decrypt(cipher.getData(), cipher.getSize(), nullptr, 0, 1, 1, padding, false, key, 1, true,
                                plain, quiet));
      EXPECT_EQ("a secret", plain.view());
    }
  }
}

// The salt is random, so each block differs and a leading zero turns up sooner or later. The
// chance depends on how many bits of the first byte are in use: 1 in 256 for 1025 bits, where all
// eight are, and 1 in 64 for 1031 bits, where six are.
TEST(Rsa, PssBlocksComeBackWithoutTheirLeadingZeros) {
  const uint8_t hash[20] = {7};
  for (const uint32_t bits : {1024u, 1025u, 1031u, 1032u}) {
    bool lostZero = false;
    for (int i = 0; i < 20000 && !lostZero; ++i) {
      DataBuffer block;
      ASSERT_TRUE(pss_encode(hash, sizeof hash, 1, bits, block, quiet));
      // A PSS block covers one bit less than the modulus. 1025 bits therefore need (1025 + 6) / 8
      // = 128 bytes, one less than the modulus itself, and 1031 bits need 129.
      EXPECT_EQ((bits + 6) / 8, block.getSize());
      lostZero = block.firstByte() == 0;
      // Only the first block and the one with a leading zero are decoded; the rounds between them
      // just search.
      if (i && !lostZero) continue;
      // Converting a block to a number and back drops its leading zero, so pss_decode must accept
      // a block that is one byte short.
      if (lostZero) block.removeHead(1);
      bool matched;
      EXPECT_TRUE(pss_decode(hash, sizeof hash, block.getData(), block.getSize(), 1, 1, bits, matched, quiet));
      EXPECT_TRUE(matched);
    }
    // Without this check the test could pass without having met the case it is for.
    EXPECT_TRUE(lostZero) << bits;
  }
}

TEST(Rsa, FormsOfDotNetAndSsh) {
  OpenSsl openSsl;
  rsa_key key;
  ASSERT_TRUE(openSsl.makeKey(1024, 65537, key));
  StringBuffer xml, fingerprint;
  XString path;
  // The quotes keep the format name, which contains a space, together as one argument for the
  // shell.
  EXPECT_TRUE(openSsl.run("rsa -in k.pem -outform 'MS PRIVATEKEYBLOB' -out k.snk"));
  path.setFromUtf8(openSsl.path("k.snk").c_str());
  ASSERT_TRUE(Rsa2::snkToXml(path, xml, quiet));
  std::string expected = "<RSAKeyValue>";
  const std::pair<const char*, const mp_int*> elements[] = {
      {"Modulus", &key.n}, {"Exponent", &key.e}, {"P", &key.p},           {"Q", &key.q},
      {"DP", &key.dP},     {"DQ", &key.dQ},      {"InverseQ", &key.qInv}, {"D", &key.d}};
  for (const auto& [tag, number] : elements) {
    DataBuffer bytes;
    StringBuffer value;
    // Each number is padded to a fixed width: 128 bytes for the 1024-bit modulus and d, and half
    // of that for the values that belong to the primes. The exponent 65537 is 01 00 01, so it
    // takes 3.
    const size_t size = number == &key.e ? 3 : number == &key.n || number == &key.d ? 128 : 64;
    mp_int::appendPaddedBytes(*number, size, bytes);
    value.appendBase64(bytes.getData(), bytes.getSize());
    expected += std::string("<") + tag + ">" + value.getString() + "</" + tag + ">";
  }
  EXPECT_EQ(expected + "</RSAKeyValue>", xml.getString());
  path.setFromUtf8("key.PEM");
  EXPECT_FALSE(Rsa2::snkToXml(path, xml, quiet));

  // ssh-keygen refuses a private key file that other users can read.
  ASSERT_TRUE(openSsl.shell("chmod 600 k.pem && ssh-keygen -l -E md5 -f k.pem")) << openSsl.read("errors");
  ASSERT_TRUE(Rsa2::sshFingerprint(key, fingerprint));
  const std::string text(fingerprint.getString());  // ssh-rsa 1024 xx:xx..., and theirs: 1024 MD5:xx:xx... comment
  EXPECT_EQ("ssh-rsa 1024 ", text.substr(0, 13));
  // "1024 MD5:" has 9 characters, and 16 bytes in hex with 15 colons have 32 + 15 = 47. Cutting
  // there leaves out the comment that follows in their output.
  EXPECT_EQ("1024 MD5:" + text.substr(13), openSsl.read("out").substr(0, 9 + 47));
}

// Holds one 1024-bit key with exponent 3 for the whole suite, since making a key is slow. Tests
// that need a damaged key build or copy their own.
class RsaKey : public testing::Test {
 protected:
  static void SetUpTestSuite() { ASSERT_TRUE(Rsa2::generateKey(128, 3, key, quiet)); }
  static void TearDownTestSuite() { key.clear(); }
  static rsa_key key;

  // What the owner of the private key could send with a block of his own making.
  static void blockPower(const DataBuffer& block, int keyType, DataBuffer& out) {
    // Key type 1 applies the private exponent and 0 the public one, with no padding added or
    // checked. A failed assertion leaves only this helper, so the calling test goes on.
    ASSERT_TRUE(rsaBlockPower(block.getData(), block.getSize(), keyType, key, out, quiet));
  }
};
rsa_key RsaKey::key;

TEST_F(RsaKey, OnlyOneEncodingOfAHashIsAccepted) {
  // The lengths are given explicitly because these strings contain zero bytes, at which a plain
  // literal would end.
  const std::string sha1("\x30\x21\x30\x09\x06\x05\x2B\x0E\x03\x02\x1A\x05\x00\x04\x14", 15);
  const std::string sha1NoNull("\x30\x1F\x30\x07\x06\x05\x2B\x0E\x03\x02\x1A\x04\x14", 13);
  // 81 21 encodes the same length as 21, but DER allows only the shortest form.
  const std::string longForm("\x30\x81\x21\x30\x09\x06\x05\x2B\x0E\x03\x02\x1A\x05\x00\x04\x14", 16);
  const std::string digest(20, 'd'), start("\0\1", 2);
  // Builds 00 01, count bytes of FF, 00 and the rest, filled up to 128 bytes. With 90 the parts
  // make 2 + 90 + 1 + 15 + 20 = 128, so nothing is filled. With 8, the least that PKCS#1 allows,
  // 82 bytes of "x" follow the hash, and those alone make the block wrong. Parts longer than 128
  // bytes would make the subtraction wrap around.
  const auto padded = [&](size_t count, const std::string& rest) {
    std::string block = start + std::string(count, '\xFF') + '\0' + rest;
    return block + std::string(128 - block.size(), 'x');  // up to the end, for blocks that are too short
  };
  const struct {
    const char* name;
    std::string block;
    bool valid;
  } cases[] = {
      {"as it should be", padded(90, sha1 + digest), true},
      {"without NULL", padded(92, sha1NoNull + digest), true},
      {"bytes after the hash", padded(8, sha1 + digest), false},
      {"padding of 7 bytes", padded(7, sha1 + digest + std::string(83, 'x')), false},
      {"a longer form of a length", padded(89, longForm + digest), false},
      {"no algorithm", padded(105, digest), false},
      {"block type 2", std::string("\0\2", 2) + padded(90, sha1 + digest).substr(2), false},
  };
  for (const auto& c : cases) {
    DataBuffer block, signature;
    set(block, c.block);
    // Catches a miscounted case, which would otherwise be refused for its length and not for the
    // reason in its name.
    ASSERT_EQ(128u, block.getSize()) << c.name;
    blockPower(block, 1, signature);
    bool verified = false;
    // The return value is left aside, as verified alone says whether the signature was accepted.
    Rsa2::verifyHash(signature.getData(), signature.getSize(), digest.data(), digest.size(), Rsa2::kPkcs1, 0, verified,
                     key, 0, quiet);
    EXPECT_EQ(c.valid, verified) << c.name;
  }
}

TEST_F(RsaKey, PremasterSecretHidesWhatWasWrong) {
  // A right block is 1 + 1 + 77 + 1 + 48 = 128 bytes. The wrong ones keep that total, so that only
  // the named detail differs.
  const std::string secret(48, 's'), padding(77, 'p'), zero(1, '\0');
  uint8_t fallback[48], out[48];
  memset(fallback, 'f', sizeof fallback);
  const struct {
    const char* name;
    std::string block;
    bool valid;
  } cases[] = {
      {"right", zero + '\2' + padding + zero + secret, true},
      {"block type 1", zero + '\1' + padding + zero + secret, false},
      {"no separator", zero + '\2' + padding + 'p' + secret, false},
      {"a longer secret", zero + '\2' + padding.substr(1) + zero + 's' + secret, false},
      {"a shorter secret", zero + '\2' + padding + 'p' + zero + secret.substr(1), false},
      {"first byte not 0", std::string(1, '\1') + '\2' + padding + zero + secret, false},
  };
  for (const auto& c : cases) {
    DataBuffer block, cipher;
    set(block, c.block);
    ASSERT_EQ(128u, block.getSize()) << c.name;
    blockPower(block, 0, cipher);
    // No error is looked at: out receives either the secret or the fallback. A TLS server goes on
    // with the fallback so that the other side can't learn from its answer whether the padding was
    // right.
    Rsa2::decryptPremaster(key, cipher, fallback, out);
    EXPECT_EQ(c.valid ? secret : std::string(48, 'f'), std::string(reinterpret_cast<char*>(out), 48)) << c.name;
  }
}

TEST_F(RsaKey, FaultyKeysGiveNothingAway) {
  const uint8_t hash[20] = {1};
  // Signs with the given key but verifies with the public half of the good one, so true means that
  // a valid signature came out.
  const auto sign = [&](const rsa_key& with) {
    DataBuffer signature;
    bool verified = false;
    return Rsa2::padAndSignHash(hash, sizeof hash, Rsa2::kPkcs1, 1, with, 1, signature, quiet) &&
           Rsa2::verifyHash(signature.getData(), signature.getSize(), hash, sizeof hash, Rsa2::kPkcs1, 0, verified, key,
                            0, quiet) &&
           verified;
  };
  rsa_key swapped;
  // Primes in either order must work, and one of the two keys has p smaller than q.
  ASSERT_TRUE(Rsa2::keyFromPrimes(key.q, key.p, 3, swapped));
  EXPECT_TRUE(sign(key) && sign(swapped));

  ASSERT_TRUE(Rsa2::keyFromPrimes(key.p, key.q, 3, swapped));
  EXPECT_TRUE(Rsa2::verifyKey(swapped, quiet));
  // A wrong qInv spoils the result computed through the primes. Such a signature would let its
  // receiver work out a factor of n, so it has to be noticed before it is returned.
  mp_int::addDigit(swapped.qInv, 2, swapped.qInv);
  EXPECT_FALSE(Rsa2::verifyKey(swapped, quiet));
  EXPECT_TRUE(sign(swapped));  // over d
  // Now the way over d is wrong as well, and no valid signature can come out.
  mp_int::addDigit(swapped.d, 2, swapped.d);
  EXPECT_FALSE(sign(swapped));
}

TEST_F(RsaKey, NumbersThatWouldTakeHoursAreRefused) {
  for (const auto number : {&rsa_key::n, &rsa_key::e, &rsa_key::p}) {
    rsa_key huge;
    ASSERT_TRUE(huge.copyFrom(key));
    // Together with the next line this gives 2^20000 + 1, an odd number, so it can't be refused
    // merely for being even.
    mp_int::setPowerOfTwo(huge.*number, 20000);
    mp_int::addDigit(huge.*number, 1, huge.*number);
    DataBuffer input, out;
    // The input is as long as the modulus, 128 bytes or 2501 when n itself is huge, so its length
    // gives no reason for the refusal.
    input.appendCharN(2, uint32_t(mp_int::unsignedByteLength(huge.n)));
    EXPECT_FALSE(rsaBlockPower(input.getData(), input.getSize(), Rsa2::kPublicKey, huge, out, quiet));
    EXPECT_FALSE(Rsa2::verifyKey(huge, quiet));
  }
}

TEST_F(RsaKey, LengthsAndRanges) {
  DataBuffer number, out;
  mp_int above;
  // An input must be smaller than the modulus, and n + 1 is just outside that range.
  mp_int::addDigit(key.n, 1, above);
  mp_int::appendUnsignedBytes(above, number);
  EXPECT_FALSE(rsaBlockPower(number.getData(), number.getSize(), 0, key, out, quiet));

  rsa_key other;
  EXPECT_FALSE(Rsa2::generateKey(63, 65537, other, quiet));
  // An even exponent has no inverse, because p - 1 and q - 1 are even too.
  EXPECT_FALSE(Rsa2::generateKey(128, 65536, other, quiet));

  // The byte order of a ciphertext, and leading zeros that were lost on the way.
  const char message[] = "short";
  bool lostZero = false;
  for (int i = 0; i < 20000 && !lostZero; ++i) {
    DataBuffer cipher, plain;
    ASSERT_TRUE(Rsa2::encrypt(message, 5, nullptr, 0, 1, 1, Rsa2::kPkcs1, key, 0, i % 2 == 0, cipher, quiet));
    // Odd rounds ask encrypt for the other byte order and turn the result back, so decrypt is
    // called with the same order in each round.
    if (i % 2) cipher.byteSwap32();
    // Round 0 is decrypted as it is. Later rounds count only if the ciphertext starts with a zero,
    // which is then cut off as a sender might lose it.
    if (i && cipher.firstByte() != 0) continue;
    lostZero = cipher.firstByte() == 0;
    if (lostZero) cipher.removeHead(1);
    ASSERT_TRUE(Rsa2::decrypt(cipher.getData(), cipher.getSize(), nullptr, 0, 1, 1, Rsa2::kPkcs1, false, key, 1, true,
                              plain, quiet));
    EXPECT_EQ("short", plain.view());
  }
  EXPECT_TRUE(lostZero);
}

TEST_F(RsaKey, EveryProcessorPathSignsAlike) {
  DataBuffer block, first;
  // 127 bytes are one less than the modulus has, so the random number is certain to be below it.
  appendGlobalRandomBytes(127, block);
  blockPower(block, 1, first);
  // Runs the operation with no processor features, with BMI2 and ADX only, and with all allowed.
  // The result must equal the one made before any mask was set.
  for (const uint32_t features : {0u, uint32_t(kCpuBmi2 | kCpuAdx), ~0u}) {
    const CpuMask mask(features);
    DataBuffer again;
    blockPower(block, 1, again);
    EXPECT_TRUE(again.equals(first));
  }
}
