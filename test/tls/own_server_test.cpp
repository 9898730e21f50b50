// Our server: with our client, with those that others wrote, and with hostile ones.
#include "own_server.h"

#include <sys/ioctl.h>

#include "connection.h"
#include "net/tls/cipher_suites.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/trusted_roots.h"
#include "server_process.h"

using namespace tolvane;

namespace {

// Drives OwnServer from four sides: our client through suites, versions and renegotiation,
// certificate checks in both directions, programs such as openssl and curl, and raw bytes put
// together by hand. The tests connect and then compare what both ends report, the client through
// sp.m_failReason and its channel, the server through outcome(). Where a server takes several
// clients, outcome() is called once for each, or later results would belong to earlier clients.
// The Trusting fixture sets the trusted roots, which all connections of the process share, and
// empties them again.
TEST(OwnServer, SpeaksEverySuiteInEveryVersionWithOurClient) {
  OwnServer server({});
  for (const char* version : {"SSL 3.0", "TLS 1.0", "TLS 1.1", "TLS 1.2"}) {
    // The string_view makes this a comparison of the text; two plain pointers would be compared by
    // address.
    const bool isTls12 = version == std::string_view("TLS 1.2");
    for (const TlsCipherSuite& suite : tlsCipherSuites()) {
      TlsConnection client(version, suite.m_name);
      // The server's key is an RSA key, so ECDHE_ECDSA suites never fit. The others fit everywhere
      // unless they need TLS 1.2: an AES-CBC suite with SHA-1 runs in all four versions, a GCM
      // suite in the last one only.
      const bool fits = suite.m_keyExchange != kKxEcdheEcdsa && (isTls12 || !suite.needsTls12());
      const std::string what = std::string(version) + " " + suite.m_name;
      ASSERT_EQ(fits, client.connect(server.port())) << what << client.logText() << server.outcome().log;
      // The message of the assertion is evaluated only when it fails. This call uses up the
      // outcome in the normal case and keeps the counts of both sides equal, also for pairs that
      // were refused.
      server.outcome();
      if (!fits) continue;
      EXPECT_EQ(suite.m_name, client.suite());
      EXPECT_EQ(version, client.version());
      const std::string text(1000, 'x');
      EXPECT_TRUE(client.send(text)) << what;
      EXPECT_EQ(text, client.receive(text.size())) << what;
    }
  }
}

TEST(OwnServer, ChoosesVersionAndSuiteByItsOwnPreference) {
  constexpr uint32_t kNoVersion = 117, kNoSuite = 118;
  // The suite expected is the first in the server's order that both sides allow. A client that
  // lists GCM before CBC still gets CBC in the fifth row. With "aes256, rc4" on the server, the
  // client's AES-128 drops out and RC4 is left. "TLS 1.0 or lower" and "TLS 1.0 or higher" have
  // just TLS 1.0 in common. A GCM suite can't be used at TLS 1.1, which leaves no suite rather
  // than no version.
  constexpr struct {
    const char *protocol, *ciphers, *clientProtocol, *clientCiphers;
    uint32_t failReason;
    const char *version, *suite;
  } kCases[] = {
      {"default", "", "default", "", 0, "TLS 1.2", "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"},
      {"default", "", "TLS 1.1", "aes256", 0, "TLS 1.1", "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA"},
      {"TLS 1.0 or lower", "", "TLS 1.0 or higher", "aes", 0, "TLS 1.0", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"},
      {"TLS 1.2 or higher", "", "TLS 1.1", "", kNoVersion, "", ""},
      {"default", "", "default", "TLS_RSA_WITH_AES_128_GCM_SHA256,TLS_RSA_WITH_AES_128_CBC_SHA", 0, "TLS 1.2",
       "TLS_RSA_WITH_AES_128_CBC_SHA"},
      {"default", "aes256, rc4", "default", "TLS_RSA_WITH_AES_128_CBC_SHA,TLS_RSA_WITH_RC4_128_SHA", 0, "TLS 1.2",
       "TLS_RSA_WITH_RC4_128_SHA"},
      {"default", "rc4", "default", "aes", kNoSuite, "", ""},
      {"TLS 1.1", "", "default", "gcm", kNoSuite, "", ""},
      {"default", "rsa2048", "default", "rsa1024", 0, "TLS 1.2", "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"},
      {"default", "best-practices", "default", "3des,aes128", 0, "TLS 1.2", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"},
      {"default", "best-practices", "default", "3des", kNoSuite, "", ""},
  };
  for (const auto& row : kCases) {
    // Each row has settings of its own, so it needs a server of its own, and its first outcome is
    // that of the row's client.
    OwnServer server({.protocol = row.protocol, .ciphers = row.ciphers});
    TlsConnection client(row.clientProtocol, row.clientCiphers);
    const std::string what =
        std::string(row.protocol) + "/" + row.ciphers + " " + row.clientProtocol + "/" + row.clientCiphers;
    EXPECT_EQ(row.failReason == 0, client.connect(server.port())) << what;
    EXPECT_EQ(row.failReason, server.outcome().failReason) << what;
    if (row.failReason) continue;
    EXPECT_EQ(row.version, client.version()) << what;
    EXPECT_EQ(row.suite, client.suite()) << what;
  }
}

// Scripts ask the socket whether there is more. So nothing of a record may wait on our side alone.
TEST(OwnServer, ARecordBehindAnotherIsSeen) {
  OwnServer server({});
  TlsConnection client;
  ASSERT_TRUE(client.connect(server.port())) << client.logText();
  // A TLS record carries at most 16384 bytes of text, so these 20000 bytes come back as one full
  // record and one of 3616.
  const int first = 16384, second = 3616;
  EXPECT_TRUE(client.send(std::string(first + second, 'x')));
  TlsEndpoint& endpoint = client.channel.endpoint();
  // FIONREAD tells how many bytes wait unread in the socket. More than 20000 can't be the first
  // record alone, so the second has begun to arrive before anything is read. Without this wait the
  // polls below would depend on timing.
  for (int waiting = 0; waiting <= first + second;) {
    ASSERT_TRUE(endpoint.waitReadable(MaxWait::ms(10000), client.sp, client.log));
    ASSERT_EQ(0, ioctl(endpoint.getSocket()->getSocketHandle(), FIONREAD, &waiting));
  }
  // receive(1) asks for one byte and gets the whole record that holds it. The poll before the
  // second round must still say yes, even if the bytes have already left the socket for a buffer
  // of ours.
  for (const int size : {first, second}) {
    EXPECT_TRUE(endpoint.pollDataAvailable(client.sp, client.log));
    EXPECT_EQ(size, client.receive(1).size());
  }
  EXPECT_FALSE(endpoint.pollDataAvailable(client.sp, client.log));
}

TEST(OwnServer, EitherSideMayRenegotiate) {
  for (const char* version : {"SSL 3.0", "TLS 1.1", "TLS 1.2"}) {
    OwnServer server({});
    TlsConnection client(version);
    ASSERT_TRUE(client.connect(server.port())) << client.logText();
    // The client renegotiates in each round, and "again" makes the server do so as well before it
    // answers. That is six handshakes on one connection: the first, three from the client and two
    // from the server. Each side has to deal with the other's wish in the middle of a receive, and
    // the third round shows that earlier renegotiations left nothing behind that disturbs.
    for (const std::string text : {"again", "once more", "again"}) {
      EXPECT_TRUE(client.channel.renegotiate(*client.settings, MaxWait::ms(5000), client.sp, client.log))
          << client.logText();
      EXPECT_TRUE(client.send(text));
      EXPECT_EQ(text, client.receive(text.size())) << client.logText();
    }
  }
}

// --- Who is who -----------------------------------------------------------------------------------------------------

class Trusting : public testing::Test {
 protected:
  Trusting() { setTrustedRoots({Ref(&OwnServer::cert("root")->x509())}, false); }
  // The roots belong to the process and not to the test; left in place, they would decide the
  // tests that run later.
  ~Trusting() override { setTrustedRoots({}, false); }
};

TEST_F(Trusting, NothingButARightChainForTheRightNamePasses) {
  // The first file is the certificate that the server shows as its own; the others only help to
  // find a way to the root. So {"server", "root", "sub"} passes although the order is odd, while
  // {"home", "server", "sub", "root"} fails although a good certificate is in it. "localhost"
  // fails by the name alone, as the chain is the one of the first row.
  const struct {
    bool isGood;
    std::vector<const char*> chain;
    const char* host = "127.0.0.1";
  } kCases[] = {
      {true, {"server", "sub"}},
      {true, {"server", "root", "sub"}},
      {true, {"server", "home", "sub"}},
      {false, {"server", "sub"}, "localhost"},
      {false, {"server"}},
      {false, {"home"}},
      {false, {"home", "sub"}},
      {false, {"home", "server", "sub", "root"}},
      {false, {"foreign", "other-root"}},
      {false, {"foreign", "root"}},
      {false, {"expired", "sub"}},
      {false, {"client", "sub"}},
  };
  for (const auto& row : kCases) {
    OwnServer server({.chain = row.chain});
    const std::string what = std::string(row.chain[0]) + "+" + std::to_string(row.chain.size()) + " for " + row.host;
    // Each chain is tried with and without the check. A bad one must connect when nobody asks,
    // which shows that the refusal comes from the check and not from a broken handshake.
    for (const bool verifies : {true, false}) {
      TlsConnection client;
      client.settings->put_RequireSslCertVerify(verifies);
      EXPECT_EQ(row.isGood || !verifies, client.connect(server.port(), row.host)) << what << client.logText();
      // Even a good chain doesn't count as verified when the client didn't ask for the check.
      EXPECT_EQ(row.isGood && verifies, client.channel.isServerCertVerified()) << what;
      EXPECT_EQ(row.isGood || !verifies ? 0u : kFailServerCertInvalid, client.sp.m_failReason) << what;
      server.outcome();
    }
  }
}

TEST_F(Trusting, TheClientsStoreCompletesAChain) {
  OwnServer server({.chain = {"server"}});
  TlsConnection client;
  client.settings->put_RequireSslCertVerify(true);
  // The server leaves out "sub", which is refused in the test above. Here the client finds it
  // among its own certificates and can go on to the root.
  client.settings->getSystemCerts()->addCertificate_2(OwnServer::cert("sub").get(), client.log);
  EXPECT_TRUE(client.connect(server.port())) << client.logText();
}

TEST_F(Trusting, ASessionFromBeforeTheChecksIsCheckedWhenItIsResumed) {
  const std::string folder = TEST_DATA "/tls/";
  for (const bool isGood : {true, false}) {
    const ServerProcess server({"openssl", "s_server", "-accept", "127.0.0.1:PORT", "-key", folder + "peer.key",
                                "-cert", folder + (isGood ? "server.pem" : "home.pem"), "-cert_chain",
                                folder + "sub.pem", "-rev", "-quiet"});
    // sp keeps a pointer to the session, so it is declared before the connections and outlives
    // them.
    TlsSessionInfo session, resumed;
    TlsConnection unchecked, checked;
    ASSERT_TRUE(unchecked.connect(server.port()) && unchecked.channel.getSessionInfo(session));
    // s_server takes one client at a time, so the first connection has to end before the second
    // can be served.
    unchecked.channel.shutdownChannel(true, true, MaxWait::ms(1000), nullptr, unchecked.log);
    checked.sp.m_tlsSession = &session;
    checked.settings->put_RequireSslCertVerify(true);
    EXPECT_EQ(isGood, checked.connect(server.port())) << checked.logText();
    EXPECT_EQ(isGood ? 0u : kFailServerCertInvalid, checked.sp.m_failReason);
    // A full handshake would make a new master secret. The same one proves that the session was
    // resumed, where the server sends no certificate, so the verdict rests on what the session
    // kept. This holds for the refused certificate too.
    EXPECT_TRUE(checked.channel.getSessionInfo(resumed) && resumed.m_masterSecret.equals(session.m_masterSecret));
  }
}

TEST_F(Trusting, AClientNeedsACertificateOfTheRightAuthority) {
  constexpr uint32_t kRefused = 121;
  // "issuer" goes into the client's store, so that it can build the chain it sends. In the second
  // row the chain is good but the server asks for another authority; in the fourth the client's
  // certificate is right but its issuer isn't at hand.
  const struct {
    const char *clientCa, *cert, *issuer;
    uint32_t failReason;
  } kCases[] = {
      {"CN=Test Root", "client", "sub", 0},         {"CN=Another", "client", "sub", kRefused},
      {"CN=Test Root", "", "sub", kRefused},        {"CN=Test Root", "client", "other-root", kRefused},
      {"CN=Test Root", "home", "sub", kRefused},    {"CN=Test Root", "foreign", "other-root", kRefused},
      {"CN=Test Root", "expired", "sub", kRefused}, {"CN=Test Root", "server", "sub", kRefused},
  };
  for (const auto& row : kCases) {
    OwnServer server({.clientCa = row.clientCa});
    // These three versions each compute the client's proof that it has the key in their own way,
    // so each needs its own run.
    for (const char* version : {"TLS 1.2", "TLS 1.0", "SSL 3.0"}) {
      TlsConnection client(version);
      client.settings->getSystemCerts()->addCertificate_2(OwnServer::cert(row.issuer).get(), client.log);
      if (*row.cert) {
        const auto cert = Ref<ClsCert>::adopt(ClsCert::createFromCert(OwnServer::cert(row.cert).get(), client.log));
        EXPECT_TRUE(client.settings->SetSslClientCert(cert.get()));
      }
      const std::string what = std::string(version) + " " + row.clientCa + " " + row.cert;
      // Up to TLS 1.2 the server has the last word in a full handshake, so its refusal reaches the
      // client within connect().
      EXPECT_EQ(row.failReason == 0, client.connect(server.port())) << what << client.logText();
      // Kept in a variable because three of its fields are needed; a second call would wait for
      // another client.
      const OwnServer::Outcome outcome = server.outcome();
      EXPECT_EQ(row.failReason, outcome.failReason) << what << outcome.log;
      // The good chain is three long: client, sub and root. After a refusal the count is 0,
      // whether the client sent nothing or a chain that failed.
      EXPECT_EQ(row.failReason == 0 ? 3 : 0, outcome.numClientCerts) << what;
    }
  }
}

// --- Clients that others wrote --------------------------------------------------------------------------------------

std::string runShell(const std::string& command) {
  // The command stands between single quotes and so must not contain one. The time limit is around
  // the inner shell and covers a whole pipe. Errors are sent to the same output, because some rows
  // look for an alert there.
  FILE* const output = popen(("cd " TEST_DATA "/tls && timeout 20 sh -c '" + command + "' 2>&1").c_str(), "r");
  std::string text;
  char part[1000];
  while (const size_t n = fread(part, 1, sizeof part, output)) text.append(part, n);
  // The exit status is dropped: some rows want the program to be refused, and only its text is
  // judged.
  pclose(output);
  return text;
}

TEST_F(Trusting, ForeignClientsAreServed) {
  // -ign_eof keeps s_client waiting for the answer after echo has ended; it stops when the server
  // closes after "bye".
  const std::string openssl =
      "echo bye | openssl s_client -tls1_2 -ign_eof -connect 127.0.0.1:PORT -CAfile root.pem "
      "-verify_ip 127.0.0.1 -verify_return_error ";
  // The priority string comes last, so that a row can append to it, as the one with
  // ":%DISABLE_SAFE_RENEGOTIATION" does.
  const std::string gnutls =
      "echo bye | gnutls-cli -p PORT 127.0.0.1 --x509cafile root.pem --priority "
      "NORMAL:-VERS-TLS1.3";
  // curl gets its own request back instead of an HTTP answer, which --http0.9 lets it accept. The
  // path /bye is there to make the server close, or curl would wait for more.
  const struct {
    std::string command;
    std::vector<const char*> shows;
    const char* clientCa = "";
  } kCases[] = {
      {openssl, {"\nbye", "Extended master secret: yes", "Secure Renegotiation IS supported"}},
      {openssl + "-cipher AES128-SHA", {"\nbye"}},
      {openssl + "-cert client.pem -key peer.key -cert_chain sub.pem", {"\nbye"}, "CN=Test Root"},
      {openssl + "-cert home.pem -key peer.key", {"alert unsupported certificate"}, "CN=Test Root"},
      {gnutls, {"\nbye", "extended master secret, safe renegotiation"}},
      {gnutls + " --rehandshake", {"ReHandshake was completed", "\nbye"}},
      {gnutls + ":%DISABLE_SAFE_RENEGOTIATION --rehandshake | grep -m1 alert", {"No renegotiation is allowed"}},
      {"curl -sS --http0.9 --cacert root.pem https://127.0.0.1:PORT/bye", {"GET /bye"}},
      {"curl -sS --http0.9 --tls-max 1.2 --cacert root.pem https://127.0.0.1:PORT/bye", {"GET /bye"}},
      {"node -e \"require(`tls`).connect({port: PORT, host: `127.0.0.1`, ca: require(`fs`).readFileSync(`root.pem`)})"
       ".end(`bye`).pipe(process.stdout)\"",
       {"bye"}},
  };
  for (const auto& row : kCases) {
    OwnServer server({.clientCa = row.clientCa});
    std::string command = row.command;
    // Replaces the first PORT alone, so each command names it exactly once. Without one, replace()
    // would throw.
    command.replace(command.find("PORT"), 4, std::to_string(server.port()));
    const std::string output = runShell(command);
    for (const char* shown : row.shows) EXPECT_NE(output.npos, output.find(shown)) << command << output;
  }
}

// --- Hostile ones ---------------------------------------------------------------------------------------------------

std::string record(uint8_t type, const std::string& content) {
  // Type, version 3.3 and the length in two bytes, high byte first: record(23, "GET /") starts
  // with 17 03 03 00 05.
  return std::string{char(type), 3, 3, char(content.size() >> 8), char(content.size())} + content;
}

// A ClientHello with one suite; its parts can be replaced.
struct Hello {
  // By default TLS_RSA_WITH_AES_128_CBC_SHA, no compression and TLS 1.2. Literals with a zero byte
  // need their length beside them, or the string would end at the zero.
  std::string suites{"\0\x2F", 2}, compression{"\0", 1}, extensions{}, version{"\3\3"};

  // The default body has 2 bytes of version, 32 of random, 1 for an empty session id, 4 for the
  // suites and 2 for compression. That is 41, so the message starts with 01 00 00 29. Without
  // extensions even their length is left out.
  std::string message() const {
    // Puts the length before the bytes, high byte first: counted(2, suites) gives 00 02 00 2F.
    const auto counted = [](size_t lengthBytes, const std::string& bytes) {
      std::string length;
      while (lengthBytes--) length += char(bytes.size() >> 8 * lengthBytes);
      return length + bytes;
    };
    std::string body = version + std::string(32, 'r') + counted(1, "") + counted(2, suites) + counted(1, compression);
    if (!extensions.empty()) body += counted(2, extensions);
    return "\1" + counted(3, body);
  }
  std::string inRecord() const { return record(22, message()); }
};

TEST(OwnServer, AnswersHostileClientsWithAlerts) {
  // An alert's number is a single byte, so this value can't be mistaken for one.
  constexpr uint32_t kNoAnswer = 0xFFFF;
  const std::string hello = Hello().inRecord(), ccs = record(20, "\1");
  // A ClientKeyExchange of 0x102 = 258 bytes: two that say 0x100, then 256 for the encrypted
  // secret. These are all 1 and don't decrypt to a secret.
  const std::string keyExchange = record(22, std::string("\x10\0\1\2\1\0", 6) + std::string(256, '\1'));
  // Extension FF01 with three bytes, a length of 2 and "ab". In a first handshake it has to be
  // empty, as there is no earlier one to refer to.
  const std::string renegotiation("\xFF\1\0\3\2ab", 7);
  // "alert" is what the client is told, "failReason" what the server notes. The false secret must
  // not be reported as such: the alert is 20, bad record MAC, and comes only with the Finished,
  // while the row without a Finished gets no alert. Otherwise a client could find out which
  // secrets decrypt well. The huge message announces 0x202020 bytes and is refused by its header
  // alone.
  const struct {
    const char* what;
    std::string bytes;
    uint32_t alert, failReason;
  } kCases[] = {
      {"SSL 2.0", std::string("\x80\x2E\1\3\1\0\x15", 7), 71, 125},
      {"data before the handshake", record(23, "GET /"), 10, 119},
      {"new keys before the handshake", ccs, 10, 119},
      {"a later message first", keyExchange, 10, 119},
      {"no common suite", Hello{.suites = "\x13\1"}.inRecord(), 80, 118},
      {"no common compression", Hello{.compression = "\1"}.inRecord(), 80, 118},
      {"an older version without need", Hello{.suites = {"\0\x2F\x56\0", 4}, .version = "\3\2"}.inRecord(), 86, 117},
      {"the end of somebody else's session", Hello{.extensions = renegotiation}.inRecord(), 40, 119},
      {"a short hello", record(22, std::string("\1\0\0\2\3\3", 6)), 47, 119},
      {"a huge message", record(22, "\1\x20\x20\x20"), 47, 119},
      {"a long record", "\x16\3\3\xFF\xFF", 22, 119},
      {"two hellos", record(22, Hello().message() + Hello().message()), 10, 119},
      {"new keys without a secret", hello + ccs, 10, 109},
      {"data instead of a secret", hello + record(23, "GET /"), 10, 109},
      {"a certificate without need", hello + record(22, std::string("\x0B\0\0\3\0\0\0", 7)), 10, 102},
      {"a secret that is none", hello + keyExchange + ccs + record(22, std::string(64, 'x')), 20, 109},
      {"no Finished", hello + keyExchange + ccs, kNoAnswer, 109},
  };
  // One server takes all the rows, so each row also shows that the client before did it no lasting
  // harm.
  OwnServer server({});
  for (const auto& row : kCases) {
    TolvaneSocket socket;
    SocketParams sp;
    LogNull log;
    // Only lends its settings to the plain socket; it never connects itself.
    TlsConnection settings;
    uint32_t sent;
    DataBuffer answer;
    ASSERT_TRUE(socket.connectSocket("127.0.0.1", server.port(), *settings.settings, sp, log));
    socket.sendBytes(row.bytes.data(), uint32_t(row.bytes.size()), 0, false, MaxWait::ms(5000), sent, sp, log);
    // Ends our direction only. A server that wants more bytes sees the end at once instead of
    // waiting five seconds, and its alert can still be read.
    socket.sendFinOnly(log);
    for (uint32_t n = 1; n;) {
      uint8_t part[4096];
      // n is the room on the way in and the number of bytes received on the way out; 0 ends the
      // loop.
      n = sizeof part;
      if (!socket.receiveBytes(part, n, MaxWait::ms(5000), sp, log)) break;
      answer.append(part, n);
    }
    uint32_t alert = kNoAnswer;
    // Goes from record to record: 5 bytes of header plus the length in bytes 3 and 4. In 15 03 03
    // 00 02 02 28 the type is 21 and the alert is the last byte, 40. Handshake records before it
    // are stepped over, and the bound of 7 keeps each read inside the answer.
    for (uint32_t at = 0; at + 7 <= answer.getSize(); at += 5 + (answer.byteAt(at + 3) << 8 | answer.byteAt(at + 4)))
      if (answer.byteAt(at) == 21) alert = answer.byteAt(at + 6);
    EXPECT_EQ(row.alert, alert) << row.what;
    const OwnServer::Outcome outcome = server.outcome();
    EXPECT_EQ(row.failReason, outcome.failReason) << row.what << outcome.log;
  }
}

}  // namespace
