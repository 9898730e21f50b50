// The protocol of an SSH connection below logins and channels (RFC 4253), from the client's side: packets, key
// exchange, the server's key. It knows no socket, thread or clock. One thread at a time.
//
//   SshEngine engine(offer);
//   engine.start();
//   for (;;) {
//     ... send engine.output() and clear it; receive some bytes ...
//     engine.feed(bytes, n);
//     std::string_view message;
//     while (engine.nextMessage(message, log)) ...   // those that the engine doesn't answer itself
//     if (engine.isOver()) ...
//   }
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "ssh/transport/algorithms.h"
#include "ssh/transport/kex.h"
#include "ssh/transport/messages.h"
#include "ssh/transport/packet_codec.h"
#include "ssh/transport/packet_compression.h"

namespace tolvane {

class SshEngine {
 public:
  explicit SshEngine(const SshOffer& offer);

  void start();         // our line and our side of the first key exchange
  DataBuffer& input();  // for bytes from the server, at the end; whoever receives may fill it without a copy
  void feed(const void* bytes, size_t n) { input().append(bytes, n); }
  // False: more bytes are needed, or it is over. The message lies in the engine until the next call of input or this.
  bool nextMessage(std::string_view& message, LogBase& log);
  void rejectMessage();  // tells the server that we don't know the last one
  // Encrypts, or keeps the message while keys are exchanged.
  void send(std::string_view message);
  void sendIgnore() { send(std::string_view("\2\0\0\0\0", 5)); }
  void startRekey();
  void disconnect(uint32_t reason, std::string_view text);  // tells the server and ends it
  DataBuffer& output() { return m_output; }                 // for the server

  bool isReady() const { return m_isReady; }                         // the first key exchange is done
  bool isExchangingKeys() const { return m_sentInit || m_gotInit; }  // what is sent may wait
  bool awaitsKexReply() const { return m_kex != nullptr; }
  uint32_t numExchanges() const { return m_numExchanges; }
  bool isOver() const { return m_isOver; }
  uint32_t disconnectCode() const { return m_disconnectCode; }
  const std::string& disconnectText() const { return m_disconnectText; }

  const std::string& serverLine() const { return m_serverLine; }
  std::string_view sessionId() const { return m_sessionId.view(); }
  const DataBuffer& hostKeyBlob() const { return m_hostKey; }
  // Whether the server takes such signatures in a login: by its own word, or by its host keys if it has said nothing.
  bool takesSignatures(std::string_view method) const;
  bool hasSignatureList() const { return !m_signatureList.empty(); }

  struct Agreed {
    const SshKexMethod* kex = nullptr;
    const SshSignatureMethod* hostKey = nullptr;
    const SshCipher *cipherOut = nullptr, *cipherIn = nullptr;
    const SshMac *macOut = nullptr, *macIn = nullptr;  // null with a cipher that has its own
    const SshCompression *compressionOut = nullptr, *compressionIn = nullptr;
  };
  const Agreed& agreed() const { return m_agreed; }

  std::function<void(bool isOurs, uint8_t type)> m_observer;  // sees each message

 private:
  bool fail(SshDisconnectReason reason, const char* text, LogBase& log);  // false
  bool readServerLine(LogBase& log);
  bool handle(std::string_view message, bool& isForOthers, LogBase& log);  // false: over
  bool handleDisconnect(std::string_view message, LogBase& log);
  bool handleUnimplemented(std::string_view message, bool& isForOthers, LogBase& log);
  bool handleExtensions(std::string_view message, LogBase& log);
  bool handleKexInit(std::string_view message, LogBase& log);
  bool handleKexMessage(std::string_view message, LogBase& log);
  bool handleNewKeys(LogBase& log);
  bool agree(const std::string_view (&theirs)[8], LogBase& log);
  bool finishExchange(std::string_view reply, LogBase& log);
  void useNewKeys(const SecretBytes& secret, std::string_view hash);
  void sendKexInit();
  void write(std::string_view message);
  void beginCompression(bool out);

  const SshOffer m_offer;
  DataBuffer m_input, m_output;
  uint32_t m_inputAt = 0;  // what lies before was handed out
  SshPacketReader m_reader;
  SshPacketWriter m_writer;
  std::unique_ptr<SshCompressor> m_compressor;
  std::unique_ptr<SshDecompressor> m_decompressor;
  SecretBytes m_packed, m_unpacked;
  SecretBytes m_waiting;  // messages that go out under the next keys, each with its length

  std::string m_serverLine;
  uint32_t m_linesBefore = 0;
  bool m_isReady = false, m_isOver = false, m_isLoggedIn = false;
  uint32_t m_disconnectCode = 0;
  std::string m_disconnectText;
  std::string m_signatureList, m_serverHostKeys;

  // Of the key exchange. A side is in it from its KEXINIT to its NEWKEYS.
  bool m_sentInit = false, m_gotInit = false, m_skipsGuess = false;
  bool m_isStrict = false;  // both sides count packets afresh, and the first exchange bears no other messages
  uint32_t m_numExchanges = 0, m_lastKexPacket = 0;
  std::string m_ourInit, m_theirInit;
  std::unique_ptr<SshKex> m_kex;
  Agreed m_agreed;
  DataBuffer m_sessionId, m_hostKey;
  std::unique_ptr<SshProtection> m_nextIn;
};

}  // namespace tolvane
