// TLS 1.2 beside OpenSSL's library, both as clients of the same s_server: bulk data in both directions, and handshakes.
// Then both as servers of OpenSSL's client. Handshakes are counted in processor time of the side that is compared,
// since the other's would hide the difference.
#include <sys/stat.h>
#include <time.h>

#include <fstream>
#include <string>
#include <thread>

#include "../test/tls/connection.h"
#include "../test/tls/server_process.h"
#include "bench.h"
#include "io/output.h"

using namespace tolvane;

namespace {

// Measures TLS as a client in bulk and in handshakes, and then as a server. main makes a temporary
// folder with a certificate, a key and a file of this size, 67,108,864 bytes, and works inside it,
// because the servers and loaders use relative names. One OpenSsl object is shared by all tests,
// and its context carries the cipher list from one to the next. Any failure ends the program, so
// that no time is printed for work that was not done.
constexpr size_t kBulk = 64 << 20;

// The security level of 0 keeps older suites such as the CBC one with SHA-1 available. The options
// in more go last.
std::vector<std::string> serverCommand(const std::vector<std::string>& more) {
  std::vector<std::string> command = {"openssl", "s_server", "-accept", "127.0.0.1:PORT",  "-cert", "cert",
                                      "-key",    "key",      "-cipher", "ALL:@SECLEVEL=0", "-quiet"};
  command.insert(command.end(), more.begin(), more.end());
  return command;
}

// OpenSSL's client, as far as it is needed here.
struct OpenSsl {
  template <class Function>
  static Function* f(const char* name) {
    return bench::peer<Function>("libssl.so.3", name);
  }
  void* (*method)() = f<void*()>("TLS_client_method");
  void* (*serverMethod)() = f<void*()>("TLS_server_method");
  int (*useCert)(void*, const char*, int) = f<int(void*, const char*, int)>("SSL_CTX_use_certificate_file");
  int (*useKey)(void*, const char*, int) = f<int(void*, const char*, int)>("SSL_CTX_use_PrivateKey_file");
  int (*accept)(void*) = f<int(void*)>("SSL_accept");
  void* (*newContext)(void*) = f<void*(void*)>("SSL_CTX_new");
  long (*control)(void*, int, long, void*) = f<long(void*, int, long, void*)>("SSL_CTX_ctrl");
  int (*setCiphers)(void*, const char*) = f<int(void*, const char*)>("SSL_CTX_set_cipher_list");
  void* (*create)(void*) = f<void*(void*)>("SSL_new");
  int (*setSocket)(void*, int) = f<int(void*, int)>("SSL_set_fd");
  int (*connect)(void*) = f<int(void*)>("SSL_connect");
  int (*read)(void*, void*, int) = f<int(void*, void*, int)>("SSL_read");
  int (*write)(void*, const void*, int) = f<int(void*, const void*, int)>("SSL_write");
  int (*setSession)(void*, void*) = f<int(void*, void*)>("SSL_set_session");
  void* (*getSession)(void*) = f<void*(void*)>("SSL_get1_session");
  int (*shutdown)(void*) = f<int(void*)>("SSL_shutdown");
  void (*free)(void*) = f<void(void*)>("SSL_free");
  void* context;

  OpenSsl() {
    context = newContext(method());
    // OpenSSL's headers offer this setting as a macro, which has no symbol to look up, so the
    // control function behind it is called.
    control(context, 124, 0x0303, nullptr);  // the highest version
  }
};

// A TLS client connection that lasts for one scope: the constructor returns only after a complete
// handshake, and the destructor says goodbye and closes.
struct OpenSslConnection {
  OpenSslConnection(OpenSsl& library, uint16_t port, void* session = nullptr) : lib(library) {
    socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = loopbackAddress(port);
    connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    ssl = lib.create(lib.context);
    lib.setSocket(ssl, socket);
    // Has to come before the handshake, since the client offers the session in its first message.
    // Without one, the handshake is a full one.
    if (session) lib.setSession(ssl, session);
    if (lib.connect(ssl) != 1) abort();
  }
  ~OpenSslConnection() {
    lib.shutdown(ssl);  // or the server forgets the session
    // This does not close a socket given by SSL_set_fd, so close follows. It comes last because
    // the shutdown still writes to the socket.
    lib.free(ssl);
    close(socket);
  }
  OpenSsl& lib;
  void* ssl;
  int socket;
};

// Best processor time of this thread for one call, in turns.
template <class Ours, class Theirs>
void compareCpu(const char* name, Ours ours, Theirs theirs) {
  const auto cost = [](auto run) {
    timespec a, b;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &a);
    run();
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &b);
    // In microseconds. The second term may be negative: from 0.9999 s to 1.0001 s it is 1,000,000
    // - 999,800 = 200.
    return double(b.tv_sec - a.tv_sec) * 1e6 + double(b.tv_nsec - a.tv_nsec) / 1e3;
  };
  // Starts at 1000 seconds, above any time expected here.
  double a = 1e9, b = 1e9;
  for (int i = 0; i < 300; i++) {
    a = std::min(a, cost(ours));
    b = std::min(b, cost(theirs));
  }
  // The factor is their time over ours: 200 us against 300 us prints x 1.50, so more than 1 means
  // that ours is faster.
  printf("%-34s %10.3f us   %10.3f us     x %.2f\n", name, a, b, b / a);
  fflush(stdout);
}

// Ends the program if a step failed, after printing the log of the connection that was passed.
void need(bool ok, TlsConnection& connection) {
  if (ok) return;
  puts(connection.logText().c_str());
  abort();
}

// ours and theirs name the same cipher suite, in the standard's spelling and in OpenSSL's.
void bulk(OpenSsl& lib, const char* name, const char* ours, const char* theirs) {
  // Static, so the servers start at the first call and serve all suites. With -WWW the server
  // sends files from its folder; the other takes in what it is sent.
  static const ServerProcess files(serverCommand({"-WWW"})), sink(serverCommand({}));
  static const std::string request = "GET /bulk HTTP/1.0\r\n\r\n", block(1 << 20, 'x');
  // Connections take the list over when they are created, so it is set before the first one.
  lib.setCiphers(lib.context, theirs);
  char label[60];
  snprintf(label, sizeof label, "%s, down / OpenSSL", name);
  bench::compare(
      label, kBulk,
      [&] {
        TlsConnection connection("TLS 1.2", ours);
        need(connection.connect(files.port()) && connection.send(request), connection);
        _qxOutput nowhere;
        bool writeFailed = false;
        uint32_t rate = 0;
        uint64_t total = 0;
        connection.channel.s2_ReadMax2Output(nowhere, 0, MaxWait::ms(10000), nullptr, writeFailed, rate, total, connection.sp,
                                             connection.log);
        // The answer is the file with an HTTP header before it, so a complete one is longer than
        // kBulk.
        need(total > kBulk, connection);
      },
      [&] {
        OpenSslConnection connection(lib, files.port());
        lib.write(connection.ssl, request.data(), int(request.size()));
        char bytes[16384];
        size_t total = 0;
        // SSL_read returns data from one record at most, and a record holds up to 16384 bytes. The
        // loop ends when the server closes.
        for (int n; (n = lib.read(connection.ssl, bytes, sizeof bytes)) > 0;) total += size_t(n);
        if (total <= kBulk) abort();
      },
      30);
  snprintf(label, sizeof label, "%s, up / OpenSSL", name);  // until the server has it all, and says so
  bench::compare(
      label, kBulk,
      [&] {
        TlsConnection connection("TLS 1.2", ours);
        need(connection.connect(sink.port()), connection);
        // 64 blocks of 1 MB.
        for (size_t sent = 0; sent < kBulk; sent += block.size()) need(connection.send(block), connection);
        need(connection.channel.shutdownChannel(true, true, MaxWait::ms(10000), nullptr, connection.log), connection);
      },
      [&] {
        OpenSslConnection connection(lib, sink.port());
        for (size_t sent = 0; sent < kBulk; sent += block.size())
          if (lib.write(connection.ssl, block.data(), int(block.size())) <= 0) abort();
        char none;
        lib.shutdown(connection.ssl);
        // After our goodbye the read waits for the server's end. The server has nothing to send,
        // so data here would be an error.
        if (lib.read(connection.ssl, &none, 1) > 0) abort();
      },
      30);
}

// The full handshakes must run first, since they supply the sessions that the resumed ones offer.
void handshakes(OpenSsl& lib) {
  const ServerProcess server(serverCommand({"-WWW"}));
  lib.setCiphers(lib.context, "ECDHE-RSA-AES128-GCM-SHA256");
  TlsSessionInfo session;
  void* theirSession = nullptr;
  const auto ours = [&](TlsSessionInfo* resumed) {
    TlsConnection connection("TLS 1.2", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256");
    connection.sp.m_tlsSession = resumed;
    need(connection.connect(server.port()), connection);
    connection.channel.sendCloseNotify(MaxWait::ms(1000), connection.sp, connection.log);
    // Kept only from full handshakes; in a resumed one, session is the very object being offered.
    if (!resumed) connection.channel.getSessionInfo(session);
  };
  const auto theirs = [&](void* resumed) {
    OpenSslConnection connection(lib, server.port(), resumed);
    // SSL_get1_session adds a reference, so the session outlives this connection. It is fetched
    // once, in the first turn.
    if (!theirSession) theirSession = lib.getSession(connection.ssl);
  };
  compareCpu(
      "full handshake / OpenSSL", [&] { ours(nullptr); }, [&] { theirs(nullptr); });
  compareCpu(
      "resumed handshake / OpenSSL", [&] { ours(&session); }, [&] { theirs(theirSession); });
}

// Each side takes a connection in this thread, which a client makes in another one.
void handshakesAsServer(OpenSsl& lib) {
  TlsConnection ours;
  SChannelTolvane listener;
  TolvaneSocket ourSocket, theirSocket;
  // Port 0 asks for any free port, and the number chosen is written back for the clients.
  uint32_t ourPort = 0, theirPort = 0;
  XString pem, key, none;
  pem.loadTextFile("cert", "utf-8", &ours.log);
  key.loadTextFile("key", "utf-8", &ours.log);
  // The certificate and its key are handed over as one PEM text.
  pem.appendX(key);
  const auto chain =
      SharedCertChain::adopt(buildSslClientCertChainPem(pem, none, *ours.settings->getSystemCerts(), ours.log));
  listener.setServerCertChain(chain);
  need(chain && ourSocket.listenOnPort(*ours.settings, ourPort, 5, ours.sp, ours.log) &&
           theirSocket.listenOnPort(*ours.settings, theirPort, 5, ours.sp, ours.log),
       ours);
  // A context of its own, as lib.context was made for clients. The limit to TLS 1.2 and the cipher
  // list come from the client, whose context handshakes has set up.
  void* const context = lib.newContext(lib.serverMethod());
  if (lib.useCert(context, "cert", 1) != 1 || lib.useKey(context, "key", 1) != 1) abort();

  // A handshake needs both sides at once, so the client runs in its own thread. Its work is not
  // counted, because compareCpu reads the clock of the calling thread. The join ends one turn
  // before the next begins.
  const auto serve = [&](uint32_t port, auto accept) {
    std::thread client([&] { const OpenSslConnection connection(lib, uint16_t(port)); });
    accept();
    client.join();
  };
  compareCpu(
      "full handshake served / OpenSSL",
      [&] {
        serve(ourPort, [&] {
          need(ourSocket.waitReadableSocket(MaxWait::ms(5000), ours.sp, ours.log) &&
                   ours.channel.scAcceptConnection(*ours.settings, ourSocket, listener, MaxWait::ms(5000), ours.sp,
                                                   ours.log),
               ours);
        });
      },
      [&] {
        serve(theirPort, [&] {
          TolvaneSocket socket;
          need(theirSocket.waitReadableSocket(MaxWait::ms(5000), ours.sp, ours.log) &&
                   theirSocket.acceptNextConnection(socket, true, ours.sp, ours.log),
               ours);
          void* const ssl = lib.create(context);
          // Clears O_NONBLOCK among the flags; otherwise SSL_accept could return before the client
          // has answered.
          fcntl(socket.getSocketHandle(), F_SETFL, 0);  // waits
          lib.setSocket(ssl, socket.getSocketHandle());
          if (lib.accept(ssl) != 1) abort();
          // The descriptor still belongs to socket.
          lib.free(ssl);
        });
      });
}

}  // namespace

int main() {
  // An array and not a pointer to a literal, since mkdtemp writes the final name into it.
  char folder[] = "/tmp/tolvane-bench-XXXXXX";
  if (!mkdtemp(folder) || chdir(folder)) return 1;
  // The key is stored without a password, so the servers can load it unasked.
  if (system("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -keyout key -out cert 2>/dev/null"))
    return 1;
  // The temporary stream is closed at the end of the statement, so the file is complete before a
  // server reads it.
  std::ofstream("bulk") << std::string(kBulk, 'x');
  OpenSsl lib;
  bulk(lib, "ChaCha20-Poly1305", "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256", "ECDHE-RSA-CHACHA20-POLY1305");
  bulk(lib, "AES-128-GCM", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "ECDHE-RSA-AES128-GCM-SHA256");
  bulk(lib, "AES-CBC-SHA1", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA", "ECDHE-RSA-AES128-SHA");
  handshakes(lib);
  handshakesAsServer(lib);
  // rmdir removes only an empty folder.
  for (const char* file : {"bulk", "cert", "key"}) unlink(file);
  rmdir(folder);
}
