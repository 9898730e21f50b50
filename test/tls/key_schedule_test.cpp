// Secrets and hashes, against values from openssl and, for SSL 3.0, from a script that follows its formulas.
#include <gtest/gtest.h>

#include <string>

#include "core/log/log_base.h"
#include "crypto/hash/hash_registry.h"
#include "net/tls/tls_endpoint.h"
#include "net/tls/tls_protocol.h"

using namespace tolvane;

namespace {

std::string hexOf(const DataBuffer& bytes) {
  StringBuffer text;
  bytes.toHexString(text);
  text.toLowerCase();
  return std::string(text.view());
}

// A null value is skipped; SSL 3.0, for one, has no extended master secret. A Finished value is 36
// bytes in SSL 3.0, MD5 and SHA-1 together, and 12 in the TLS rows.
struct Vector {
  const char* name;
  uint32_t minorVersion;
  uint32_t suite;
  const char *master, *extendedMaster, *clientFinished, *serverFinished, *certVerify;
};

const Vector kVectors[] = {
    {"SSL 3.0", 0, 0x002F,
     "a0a2386f73b93aab3133a5b52c6e22c2b9a92be2b412664c677397dd02ac0088a325d1a57aeac48cbfac9d6be9c75bb7", nullptr,
     "9819dbe159bf0a048b324a6486aeeede7f2dccfe238cb0f575cf89a50e436cddf340f91b",
     "65b02787912e20c589cb3a920e35cf759ed1c6eea993c0d94f4bb7486bdfdf3fd6535fcf",
     "96b95a7ab8461523317422a9d30e5ce5b25666f05b6dc40c242df621aa65e23cfcebfe74"},
    {"TLS 1.0", 1, 0x002F,
     "974cce593308fb069103450c217568d236c87a3853a005b164c44d8ff01bfabb24ab91f2fbe169f7294d1e6614f157c1",
     "d464dd2edf14386d6e1fa7613c38db6c6c44bd2f589bd647cd22e2cd40579d75e144eeac07d7a43e6f8e4612a5e02f2a",
     "4afef95c408e970403b53b1a", "99d0959f09488a42f21ae7bb",
     "8bb2c52065103f481c3bd812964a1d0ced12c1881239dbb929c4c6f467b2e09f7a2fd7d6"},
    {"TLS 1.2", 3, 0x002F,
     "249b434617d1aeb77302e74f622bb4d7da29eecdee233b45e9ed54530f4ec19fde20c380c0b46bac1b1129b8602015ad",
     "38eec34173d3bca3feaef05244cc93c222bfd751ffa3171bc2d7f395c904ac10d824a14a565873a7a37330324de2ab6c",
     "f098f5eacc807d37b5ffbd24", "b6c323746cadd261e8a591b1",
     "54e6289e14c7b0e7ad9acc2dfc4c1e3d027d0eef7f5c4c3fe7c292761d0e06a6"},
    {"TLS 1.2 with SHA-384", 3, 0x009D,
     "b643e9300e6f11a74ec304ea32b432cb63f9ce8b0c08a3db0f2fb5fcc5ec9a7e1241b57f291aa965ec286c1c3ae57ad5",
     "316cd6a20730dadb49bb4e4776cd10ed9aa0a30c8ddc8fa102185517717559ea6506cc81e909845c5519506c31c566f9",
     "e0e6d3c0af30f30b39d76276", "37416dba2fb9fcff607b56c6", nullptr},
};

TEST(KeySchedule, EachVersionHasItsFormulas) {
  LogNull log;
  SocketParams sp;
  TlsEndpoint endpoint;
  TlsIo io = {endpoint, MaxWait::hours(), sp, log};
  for (const Vector& v : kVectors) {
    SCOPED_TRACE(v.name);
    TlsProtocol tls;
    tls.m_majorVersion = 3;
    tls.m_minorVersion = v.minorVersion;
    tls.m_cipherSuite = *findCipherSuite(v.suite);
    tls.m_clientHello = Ref<TlsClientHello>(new TlsClientHello);
    // The two randoms are filled with different letters, so mixing them up would change the
    // results.
    tls.m_clientHello->m_random.appendCharN('c', 32);
    tls.m_serverHello = Ref<TlsServerHello>(new TlsServerHello);
    tls.m_serverHello->m_random.appendCharN('s', 32);
    tls.m_handshakeMessages.appendStr("transcript, and more");
    // The marks stop after "transcript", 10 of 20 bytes, so a hash that ran on over the whole
    // buffer would give other values.
    tls.m_transcriptLenAfterKeyExchange = tls.m_transcriptLenAtFinished = tls.m_transcriptLenAtCertVerify = 10;

    // The plain secret must come last: it stays in m_masterSecret, and the Finished and
    // CertificateVerify values below are computed with it.
    for (const char* expected : {v.extendedMaster, v.master}) {
      if (!expected) continue;
      // Compares pointers, not texts: it tells which of the two the loop is at.
      tls.m_extendedMasterSecret = expected == v.extendedMaster;
      // Filled anew in each pass, because computeMasterSecret empties it; otherwise the second
      // pass would append to 48 old bytes.
      for (int i = 0; i < 48; ++i) tls.m_premasterSecret.appendChar(uint8_t(i));
      ASSERT_TRUE(tls.computeMasterSecret(log));
      EXPECT_EQ(expected, hexOf(tls.m_masterSecret));
      EXPECT_TRUE(tls.m_premasterSecret.isEmpty());
    }
    DataBuffer bytes;
    ASSERT_TRUE(tls.calc_finished(false, true, bytes, io));
    EXPECT_EQ(v.clientFinished, hexOf(bytes));
    // The buffer still holds the client's value here, so calc_finished has to replace it, not
    // append.
    ASSERT_TRUE(tls.calc_finished(false, false, bytes, io));
    EXPECT_EQ(v.serverFinished, hexOf(bytes));
    if (!v.certVerify) continue;
    // Before TLS 1.2 the signature covers MD5 and SHA-1 together, 36 bytes; with minor version 3
    // it covers one hash, here SHA-256 with 32.
    ASSERT_TRUE(tls.calcCertVerify(false, v.minorVersion < 3 ? int{kHashSslHandshake} : int{kHashSha256}, bytes, log));
    EXPECT_EQ(v.certVerify, hexOf(bytes));
  }
}

// The client offers the suites in this order, and a server chooses by it.
TEST(CipherSuites, AllowedCiphersNameSuitesInOrder) {
  LogNull log;
  // Gives each suite as its place in the table, counted from 1. The subtraction works because the
  // pointers lead into tlsCipherSuites() itself.
  const auto rows = [&](const char* allowed, uint32_t minorVersion) {
    std::string text;
    for (const TlsCipherSuite* suite : TlsProtocol::allowedCipherSuites(allowed, minorVersion, log))
      text += std::to_string(suite - tlsCipherSuites().data() + 1) + " ";
    return text;
  };
  // Case and blanks don't matter. The suites of aes128 come first, in table order, and gcm then
  // adds just those not listed yet, 19 to 21, so that none appears twice.
  EXPECT_EQ("4 5 6 10 11 12 16 17 18 22 23 19 20 21 ", rows(" aes128 , gcm", 3));
  EXPECT_EQ("28 7 8 9 13 14 15 19 20 21 24 25 4 5 6 10 11 12 16 17 18 22 23 ",
            rows("TLS_RSA_WITH_3DES_EDE_CBC_SHA,AES,AES128", 3));
  const std::string all = rows("", 3);
  // A blank follows each number, so counting blanks counts suites.
  EXPECT_EQ(33, std::count(all.begin(), all.end(), ' '));
  EXPECT_EQ(all, rows("all", 3));
  EXPECT_EQ(all, rows("rsa2048,secureRenegotiate", 3));  // keywords restrict no ciphers
  // Best-Practices equals the full list cut off before suite 26.
  EXPECT_EQ(all.substr(0, all.find("26 ")), rows("Best-Practices", 3));
  const std::string old = rows("", 2);
  EXPECT_EQ(27, std::count(old.begin(), old.end(), ' '));
  // GCM suites need TLS 1.2, so minor version 2 leaves nothing.
  EXPECT_EQ("", rows("gcm", 2));
  EXPECT_EQ("", rows("gmc", 3));  // a slip of the pen must not allow everything
}

}  // namespace
