// What an SSH server sends: bytes before there are keys, messages of the key exchange, of logins and of channels, and
// compressed packets.
#include <string>

#include "core/log/log_base.h"
#include "crypto/keys/ssh_wire.h"
#include "fuzz.h"
#include "ssh/client/socks_server.h"
#include "ssh/client/terminal_text.h"
#include "ssh/transport/channels.h"
#include "ssh/transport/engine.h"
#include "ssh/transport/userauth.h"

using namespace tolvane;

namespace {

constexpr std::string_view kServerLine = "SSH-2.0-x\r\n";
LogNull noLog;

// Each message has its length before it, in two bytes.
std::string_view nextMessage(std::string_view& rest) {
  // An empty result tells the callers to stop. A message of length zero gives the same result, so
  // it ends the input as well.
  if (rest.size() < 2) return {};
  // The high byte comes first, and the casts keep bytes above 127 from turning negative. The
  // length is cut to what is there: 00 03 followed by "ab" gives "ab".
  const size_t length = std::min<size_t>(uint8_t(rest[0]) * 256u + uint8_t(rest[1]), rest.size() - 2);
  const std::string_view message = rest.substr(2, length);
  rest.remove_prefix(2 + length);
  return message;
}

// Refuses whatever messages the engine has ready, then throws its output away, since nobody reads
// it and it would otherwise pile up.
void drain(SshEngine& engine) {
  std::string_view message;
  while (engine.nextMessage(message, noLog)) engine.rejectMessage();
  engine.output().clear();
}

}  // namespace

FUZZ(ssh_stream, const uint8_t* data, size_t size) {
  SshEngine engine{SshOffer()};
  engine.start();
  // Two halves make the engine keep an unfinished line or packet from one feed to the next.
  const size_t half = size / 2;
  engine.feed(data, half);
  drain(engine);
  engine.feed(data + half, size - half);
  drain(engine);
}

// The first byte chooses how keys are exchanged.
FUZZ(ssh_key_exchange, const uint8_t* data, size_t size) {
  // The remainder of the first byte by 3 picks one: a byte of 4 gives the second.
  static constexpr std::string_view methods[] = {"curve25519-sha256", "ecdh-sha2-nistp256",
                                                 "diffie-hellman-group-exchange-sha256"};
  if (size == 0) return;
  SshEngine engine{SshOffer()};
  engine.start();
  // The server's line has to come before the first packet, so it is fed outside the loop.
  engine.feed(kServerLine.data(), kServerLine.size());
  SshPacketWriter writer;
  DataBuffer init, packet;
  // Builds the server's offer by hand in the order SSH prescribes: the message number, 16 bytes of
  // cookie, ten lists of names, then a flag and a reserved number, which are the five zero bytes
  // at the end. The lists name a single choice except for the host keys, so the first byte decides
  // the method.
  init.appendChar(kSshKexInit);
  init.appendCharN(0, 16);
  for (const std::string_view list :
       {methods[data[0] % 3], std::string_view("ssh-ed25519,rsa-sha2-256"), std::string_view("aes128-ctr"),
        std::string_view("aes128-ctr"), std::string_view("hmac-sha1"), std::string_view("hmac-sha1"),
        std::string_view("none"), std::string_view("none"), std::string_view(), std::string_view()})
    sshPutString(list, init);
  init.appendCharN(0, 5);
  writer.write(init.view(), packet);
  std::string_view rest(reinterpret_cast<const char*>(data) + 1, size - 1);
  // The first round feeds the offer, and later rounds feed one message of the input each. Framing
  // them with the writer gets their content past the packet layer and into the key exchange.
  while (!engine.isOver()) {
    engine.feed(packet.getData(), packet.getSize());
    drain(engine);
    packet.clear();
    const std::string_view message = nextMessage(rest);
    if (message.empty()) break;
    writer.write(message, packet);
  }
}

FUZZ(ssh_messages, const uint8_t* data, size_t size) {
  SshEngine engine{SshOffer()};
  SshChannels channels(engine);
  SshUserauth login(engine);
  // Two channels are opened beforehand, so that messages about channels find some to act on.
  for (int i = 0; i < 2; i++) channels.open(std::make_unique<SshChannel>());
  const std::string_view password = "secret";
  login.begin("me", &password, nullptr, noLog);
  std::string_view rest(reinterpret_cast<const char*>(data), size);
  for (std::string_view message = nextMessage(rest); !message.empty(); message = nextMessage(rest)) {
    // Message numbers below this one belong to the transport and the login, the rest to channels.
    // Reading the first byte is fine because the loop stops at an empty message.
    if (uint8_t(message[0]) < kSshGlobalRequest) {
      // A pending question is answered before the next message is handled, and a login that has
      // ended is started again by keyboard, so later messages still meet a running one.
      if (login.hasQuestion())
        login.respond({"a"});
      else if (!login.isRunning())
        login.beginKeyboard("me", noLog);
      login.handle(message, noLog);
    } else if (!channels.handle(message, noLog)) {
      return;
    }
    // Looked up anew for each message, because the channel may be gone since the last one. The
    // pointer is not used after the release below.
    if (SshChannel* channel = channels.find(1)) {
      channels.giveWindowBack(*channel);
      channels.sendData(*channel, "abc", 3, 0);
      // Messages of 7, 23 or 39 bytes, for example, release the channel, so the input itself
      // decides when that happens.
      if (message.size() % 16 == 7) channels.release(1);
    }
    engine.output().clear();
  }
}

FUZZ(ssh_compressed, const uint8_t* data, size_t size) {
  // One object serves all packets, because compression in SSH runs on as one stream and later
  // packets can refer to earlier ones.
  SshDecompressor decompressor;
  if (!decompressor.begin()) return;
  std::string_view rest(reinterpret_cast<const char*>(data), size);
  for (std::string_view packed = nextMessage(rest); !packed.empty(); packed = nextMessage(rest)) {
    DataBuffer out;
    if (!decompressor.add(packed, out)) return;
    // A few bytes can expand enormously, so a packet that was accepted must still keep to the
    // limit.
    if (out.getSize() > kSshMaxPacket) abort();
  }
}

// The client of a tunnel. It can say all at once, or byte by byte.
FUZZ(socks_request, const uint8_t* data, size_t size) {
  if (size == 0) return;
  const bool hasLogin = data[0] & 1;
  // Runs one whole conversation with a new server and gives its outcome as text. The piece is the
  // number of bytes that arrive at a time.
  const auto ask = [&](size_t piece) {
    SocksServer server(hasLogin ? "joe" : "", hasLogin ? "Secret1" : "");
    DataBuffer received, answer;
    auto step = SocksServer::Step::NeedsMore;
    // Starts at 1 because the first byte only chooses the login. The bytes gather in received, and
    // the server is asked again after each piece until it needs no more.
    for (size_t at = 1; at < size && step == SocksServer::Step::NeedsMore; at += piece) {
      received.append(data + at, uint32_t(std::min(piece, size - at)));
      step = server.feed(received, answer);
    }
    // The step, host, port and answer are joined so that one comparison covers them all.
    return std::to_string(int(step)) + " " + server.host() + " " + std::to_string(server.port()) +
           std::string(answer.view());
  };
  // How the bytes are split must not change the outcome.
  if (ask(size) != ask(1)) abort();
}

// What a program writes to its terminal.
FUZZ(terminal, const uint8_t* data, size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  for (const int codePage : {65001, 932, 1252}) {
    // The part that ends on a whole character cannot be longer than the input. The code pages
    // differ in how many bytes a character takes.
    if (sizeOfWholeText(codePage, bytes) > size) abort();
  }
  StringBuffer text;
  text.append(bytes);
  removeEscapeSequences(text);
  replaceCarets(text);
  // Both steps may only shorten the text or keep its length.
  if (text.getSize() > size) abort();
}
