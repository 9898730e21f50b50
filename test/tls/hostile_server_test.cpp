// A real server whose words are changed on the way: the client must notice, tell the server by the right alert, and
// never hand out a byte that the server did not send.
#include "connection.h"
#include "interceptor.h"

using namespace tolvane;

namespace {

// The header is the type, version 3.3 and a length of two bytes, high byte first. The size isn't
// checked here, so a record over the protocol's limit of 16384 can be made: 16385 becomes 40 01.
std::string record(int type, const std::string& content) {
  return std::string{char(type), 3, 3, char(content.size() >> 8), char(content.size())} + content;
}
// The length has three bytes; the first is fixed at 0, so a body may have up to 65535.
std::string message(int type, const std::string& body) {
  return std::string{char(type), 0, char(body.size() >> 8), char(body.size())} + body;
}
const std::string kEvil = record(23, "evil"), kNewKeys = record(20, "\1"), kHelloRequest = message(0, "");

const std::string kCerts = TEST_DATA "/pki/signers/";
// With -rev the server answers a line with its letters reversed, so a test can tell an answer from
// an echo.
const std::vector<std::string> kServer = {
    "openssl",          "s_server", "-accept",          "127.0.0.1:PORT", "-cert",
    kCerts + "rsa.pem", "-key",     kCerts + "rsa.key", "-rev",           "-quiet"};

// The server's records.
enum { kHello, kCertificate, kKeyExchange, kHelloDone, kChangeCipherSpec, kFinished, kData };
// By the time the server changes its keys, the client has sent its own ChangeCipherSpec and
// Finished, so from kChangeCipherSpec on its alerts go out encrypted.
constexpr int kEncrypted = 1000;  // the alert can't be read

// The byte of the ServerHello that lies so far behind its session id.
char& behindSessionId(std::string& hello, size_t offset) { return hello[44 + uint8_t(hello[43]) + offset]; }

// A row names one record by its place in the server's stream, counted from 0 as in the enum. That
// holds as long as each handshake message travels in a record of its own. The changes are lambdas
// without captures, so they fit a plain function pointer.
struct Case {
  const char* name;
  int at;  // which record is changed, and how
  std::string (*change)(std::string record);
  // The number from the TLS alert registry, such as 10 for unexpected_message or 47 for
  // illegal_parameter.
  int alert;
  uint32_t reason;  // as ConnectFailReason tells it
};

// Offsets count from the record's start: 5 bytes of record header, 4 of message header, then the
// version at 9 and 10, the random from 11 to 42 and the session id's length at 43. So r[10] is the
// minor version, and 35 begins the last eight bytes of the random, where a server marks a
// downgrade. Behind the session id come two bytes of suite and one of compression.
const Case kCases[] = {
    {"another protocol", kHello, [](std::string) -> std::string { return "HTTP/1.1 400 Bad Request\r\n\r\n"; }, 10,
     103},
    {"SSL 2.0", kHello, [](std::string) { return std::string("\x80\x2E\x01\x03\x01", 5); }, 71, 125},
    {"data before the handshake", kHello, [](std::string r) { return kEvil + r; }, 10, 103},
    {"an alert without content", kHello, [](std::string r) { return record(21, "") + r; }, 50, 103},
    {"an alert that is too long", kHello, [](std::string r) { return record(21, "\1\1\1") + r; }, 50, 103},
    {"a record that is too long", kHello, [](std::string) { return record(22, std::string(16385, 'x')); }, 22, 103},
    {"a message that is too long", kHello, [](std::string) { return record(22, "\2\x7F\xFF\xFF"); }, 47, 103},
    {"new keys before the hello", kHello, [](std::string r) { return kNewKeys + r; }, 10, 103},
    {"two requests to begin", kHello, [](std::string r) { return record(22, kHelloRequest + kHelloRequest) + r; }, 100,
     102},
    {"two hellos", kHello, [](std::string r) { return r + r; }, 10, 102},
    {"a version above the offer", kHello, [](std::string r) { return r[10] = 4, r; }, 47, 107},
    {"an older version than the server would take", kHello,
     [](std::string r) { return r[10] = 2, r.replace(35, 8, "DOWNGRD\0", 8); }, 47, 107},
    {"an unknown suite", kHello, [](std::string r) { return behindSessionId(r, 0) = 0x13, r; }, 47, 103},
    {"a suite that was not offered", kHello,
     [](std::string r) { return behindSessionId(r, 0) = 0, behindSessionId(r, 1) = 0x2F, r; }, 47, 102},
    {"compression", kHello, [](std::string r) { return behindSessionId(r, 2) = 1, r; }, 47, 102},
    {"no certificate", kCertificate, [](std::string) { return std::string(); }, 10, 102},
    {"an empty certificate list", kCertificate,
     [](std::string) {
       // The body is the three-byte length of the certificate list, here zero.
       return record(22, message(11, {0, 0, 0}));
     },
     10, 102},
    {"no key", kKeyExchange, [](std::string) { return std::string(); }, 10, 102},
    {"two keys", kKeyExchange, [](std::string r) { return r + r; }, 10, 102},
    {"a key that is not signed", kKeyExchange, [](std::string r) { return r.back() ^= 1, r; }, 80, 100},
    {"new keys in the middle", kHelloDone, [](std::string r) { return kNewKeys + r; }, 10, 109},
    {"a message behind the end", kHelloDone, [](std::string r) { return record(22, r.substr(5) + kHelloRequest); }, 10,
     102},
    {"half a message behind the end", kHelloDone, [](std::string r) { return record(22, r.substr(5) + "\x14"); }, 10,
     102},
    {"no new keys", kChangeCipherSpec, [](std::string) { return record(22, message(20, std::string(12, 'x'))); },
     kEncrypted, 102},
    {"new keys with half a message before", kChangeCipherSpec, [](std::string r) { return record(22, "\x14") + r; },
     kEncrypted, 109},
    {"new keys of two bytes", kChangeCipherSpec, [](std::string) { return record(20, "\1\1"); }, kEncrypted, 109},
    {"new keys twice", kChangeCipherSpec, [](std::string r) { return r + r; }, kEncrypted, 109},
    {"an end without protection", kFinished, [](std::string) { return record(22, message(20, std::string(12, 'x'))); },
     kEncrypted, 109},
    {"another end", kFinished, [](std::string r) { return r.back() ^= 1, r; }, kEncrypted, 109},
    {"data before the end", kFinished, [](std::string r) { return kEvil + r; }, kEncrypted, 109},
};

TEST(HostileServer, EachLieEndsTheHandshakeWithItsAlert) {
  const ServerProcess server(kServer);
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    Interceptor wire(server.port(), [&](int number, std::string r) { return number == c.at ? c.change(r) : r; });
    // A single suite is offered, so 00 2F in the hello is a suite that the client did not ask for.
    TlsConnection connection("TLS 1.0 or higher", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256");
    EXPECT_FALSE(connection.connect(wire.port()));
    EXPECT_EQ(c.reason, connection.sp.m_failReason) << connection.logText();
    // Nothing may come out even where a record with "evil" was slipped in, and nothing may go out
    // after the failure.
    EXPECT_EQ("", connection.receive(1));
    EXPECT_FALSE(connection.send("secret"));
    // Must come before clientAlert, which waits for the wire's thread: that ends when the client
    // closes, or else after ten seconds of silence.
    connection.channel.closeTransport(false, connection.log);
    EXPECT_EQ(c.alert, wire.clientAlert()) << connection.logText();
  }
}

// After the handshake: a line and its answer come through, and then the wire touches the next record.
TEST(HostileServer, NoChangedDataComesThrough) {
  const ServerProcess server(kServer);
  struct {
    const char* name;
    std::string (*change)(std::string record);
  } const cases[] = {
      {"changed", [](std::string r) { return r.back() ^= 1, r; }},
      {"without protection", [](std::string) { return record(23, "evil\n"); }},
      {"lost", [](std::string) { return std::string(); }},
      {"half", [](std::string r) { return r.substr(0, r.size() / 2); }},
      {"of another type", [](std::string r) { return r[0] = 22, r; }},
      {"too short for its cipher", [](std::string) { return record(23, "short"); }},
  };
  // One suite seals and authenticates in one step, the other has a separate MAC over CBC, so
  // damage is found in different ways.
  for (const char* suite : {"TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(c.name);
      // Record kData is the first answer and passes; the one after it is changed.
      Interceptor wire(server.port(), [&](int number, std::string r) { return number == kData + 1 ? c.change(r) : r; });
      TlsConnection connection("TLS 1.2", suite);
      ASSERT_TRUE(connection.connect(wire.port())) << connection.logText();
      connection.send("Hello\n");
      EXPECT_EQ("olleH\n", connection.receive(6));
      connection.send("Hello\n");
      // The second line brings an untouched record behind the damaged one, and that must not come
      // through either. In "half", for example, its first bytes fill up the record before it.
      connection.send("World\n");
      connection.maxWait = MaxWait::ms(500);
      EXPECT_EQ("", connection.receive(6));
      // Asked again, since the failure has to last.
      EXPECT_EQ("", connection.receive(6));
    }
  }
}

}  // namespace
