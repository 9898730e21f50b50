/*
 * Runs the SSH transport protocol without touching a socket: bytes from the server go into
 * input(), and bytes for it gather in m_output. start() sends our version line and lists;
 * nextMessage() then reads the server's line and packets, deals with key exchanges itself and
 * hands on what concerns login and channels. An exchange passes through handleKexInit, agree,
 * handleKexMessage, finishExchange, useNewKeys and handleNewKeys, in this order. m_sentInit and
 * m_gotInit tell which direction is within an exchange, and m_isReady that the first one is
 * complete. Once m_isOver is set, nothing further is read or sent.
 */
#include "ssh/transport/engine.h"

#include <utility>

#include "core/log/log_base.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/public_key.h"
#include "crypto/keys/ssh_wire.h"
#include "crypto/random/random.h"
#include "ssh/transport/host_key.h"

namespace tolvane {

// These limit what a peer that may not speak SSH at all can make us read: the fiftieth line before
// the version is still accepted, the next one ends the connection.
static constexpr uint32_t kMaxLine = 255, kMaxLinesBefore = 50, kMaxServerText = 65536;
static constexpr uint32_t kMaxUnsent = 64 << 20;  // a server that asks and asks, and takes no answer, gets no more
// Each direction is measured by itself, and passing either limit, 1073741824 bytes or packets,
// starts new keys for both.
static constexpr uint64_t kMaxBytesUnderKeys = 1 << 30, kMaxPacketsUnderKeys = 1 << 30;

SshEngine::SshEngine(const SshOffer& offer) : m_offer(offer) {}

// Returns false in every case, so that callers can log, disconnect and leave in one statement.
bool SshEngine::fail(SshDisconnectReason reason, const char* text, LogBase& log) {
  log.LogError(text);
  disconnect(reason, text);
  return false;
}

void SshEngine::disconnect(uint32_t reason, std::string_view text) {
  if (m_isOver) return;
  DataBuffer message;
  message.appendChar(kSshDisconnect);
  message.appendUint32_be(reason);
  sshPutString(text, message);
  sshPutString({}, message);  // the language
  // Goes past send(), which would hold the message back during a key exchange. m_isOver is set
  // afterwards and keeps a second farewell from following.
  write(message.view());
  m_isOver = true;
}

// --- Lines ----------------------------------------------------------------------------------------------------------

void SshEngine::start() {
  // The line end is sent but does not belong to the line: finishExchange hashes clientLine without
  // it.
  m_output.append(m_offer.clientLine);
  m_output.appendStr("\r\n");
  // Does not wait for the server's line, which saves a round trip.
  sendKexInit();
}

// False: the line isn't complete, or it is over.
bool SshEngine::readServerLine(LogBase& log) {
  const std::string_view rest = m_input.view().substr(m_inputAt);
  // Looks no further than 255 bytes. A shorter piece without a line end waits for more input; a
  // longer one fails.
  const size_t end = rest.substr(0, kMaxLine).find('\n');
  if (end == rest.npos)
    return rest.size() >= kMaxLine && fail(kSshProtocolError, "The server's first lines are too long.", log);
  std::string_view line = rest.substr(0, end);
  // The server's line is hashed without its line end, so a carriage return left here would spoil
  // the signature check.
  if (line.ends_with('\r')) line.remove_suffix(1);
  m_inputAt += uint32_t(end) + 1;
  // By convention 1.99 marks a server that speaks version 2 as well as the old one.
  if (line.starts_with("SSH-2.0-") || line.starts_with("SSH-1.99-")) {
    m_serverLine = line;
    log.LogDataSb("serverVersion", StringBuffer(line));
    return true;
  }
  if (line.starts_with("SSH-")) return fail(kSshProtocolError, "The server speaks an old version of SSH.", log);
  // A server may send other lines of text before its version, so these are skipped and counted.
  return ++m_linesBefore <= kMaxLinesBefore || fail(kSshProtocolError, "This is no SSH server.", log);
}

// --- Messages -------------------------------------------------------------------------------------------------------

DataBuffer& SshEngine::input() {
  // Reading only moves m_inputAt forward; the used bytes are cut off here in one go, and the
  // offset must return to 0 in the same step.
  m_input.removeHead(std::exchange(m_inputAt, 0));
  return m_input;
}

// Returns true only for a message that the caller has to handle. False means that more input is
// needed or that the connection is over. With compression the view points into m_unpacked, which
// the next packet overwrites, so the message must be used before the next call.
bool SshEngine::nextMessage(std::string_view& message, LogBase& log) {
  while (!m_isOver) {
    if (m_serverLine.empty()) {
      if (!readServerLine(log)) return false;
      continue;
    }
    size_t used = 0;
    switch (m_reader.read(m_input.getData() + m_inputAt, m_input.getSize() - m_inputAt, message, used)) {
      case SshPacketReader::kNeedsMore:
        return false;
      case SshPacketReader::kBadLength:
        return fail(kSshProtocolError, "The server sent a packet with a wrong length.", log);
      case SshPacketReader::kBadMac:
        return fail(kSshMacError, "The server sent a packet with a wrong MAC.", log);
      case SshPacketReader::kPacket:
        break;
    }
    m_inputAt += uint32_t(used);
    // Unpacking comes after the MAC check in the reader, so the decompressor sees only data that
    // has passed it.
    if (m_decompressor) {
      m_unpacked.clear();
      if (!m_decompressor->add(message, m_unpacked))
        return fail(kSshProtocolError, "The server sent a packet that cannot be decompressed.", log);
      message = m_unpacked.view();
    }
    if (message.empty()) return fail(kSshProtocolError, "The server sent an empty packet.", log);
    if (m_observer) m_observer(false, uint8_t(message[0]));
    bool isForOthers = false;
    if (!handle(message, isForOthers, log)) return false;
    // Looked at after the message is handled, so that an exchange that has just begun or ended is
    // taken into account; startRekey does nothing while one is running.
    if (m_reader.bytesUnderKeys() > kMaxBytesUnderKeys || m_reader.packetsUnderKeys() > kMaxPacketsUnderKeys)
      startRekey();
    if (isForOthers) return true;
  }
  return false;
}

bool SshEngine::handle(std::string_view message, bool& isForOthers, LogBase& log) {
  const uint8_t type = uint8_t(message[0]);
  const bool isForKex = type >= kSshKexInit && type < kSshUserauthRequest;
  if (type == kSshDisconnect) return handleDisconnect(message, log);
  // Must stand before the line that lets ignore and debug messages pass: a strict first exchange
  // forbids even these. Only a disconnect is accepted earlier.
  if (!isForKex && !m_isReady && m_isStrict)
    return fail(kSshProtocolError, "The server sent a message that has no place in the first key exchange.", log);
  if (type == kSshIgnore || type == kSshDebug) return true;
  if (type == kSshUnimplemented) return handleUnimplemented(message, isForOthers, log);
  if (type == kSshKexInit) return handleKexInit(message, log);
  if (type == kSshNewKeys) return handleNewKeys(log);
  if (isForKex) return handleKexMessage(message, log);
  // Asks for m_gotInit and not m_sentInit: after our lists have gone out, ordinary messages may
  // still be under way, but after its own lists the server may send none until its new keys.
  if (!m_isReady || m_gotInit)
    return fail(kSshProtocolError, "The server sent a message in the middle of a key exchange.", log);
  if (type == kSshExtInfo) return handleExtensions(message, log);
  // This kind of compression starts with the very next packet, so it must begin before another one
  // is read or written. The flag keeps a repeated success message from restarting the streams.
  if (type == kSshUserauthSuccess && !m_isLoggedIn) {
    m_isLoggedIn = true;
    if (m_agreed.compressionOut->when == SshCompression::kAfterLogin) beginCompression(true);
    if (m_agreed.compressionIn->when == SshCompression::kAfterLogin) beginCompression(false);
  }
  isForOthers = true;
  return true;
}

bool SshEngine::handleDisconnect(std::string_view message, LogBase& log) {
  SshFields fields(message.substr(1));
  m_disconnectCode = fields.number();
  m_disconnectText = fields.string().substr(0, kMaxServerText);
  // Set without an answer, since the other side has already left.
  m_isOver = true;
  log.LogDataUint32("disconnectCode", m_disconnectCode);
  log.LogDataSbMax("disconnectReason", StringBuffer(m_disconnectText), 1024);
  return false;
}

// An old server may not know the key exchange that it agreed on.
bool SshEngine::handleUnimplemented(std::string_view message, bool& isForOthers, LogBase& log) {
  // The message names the packet that was not understood. Only if that was our last one of a
  // running exchange is the connection lost; others concern the caller, and before the first
  // exchange is complete they are ignored.
  if (m_kex && SshFields(message.substr(1)).number() == m_lastKexPacket)
    return fail(kSshKeyExchangeFailed, "The server does not know our message of the key exchange.", log);
  isForOthers = m_isReady;
  return true;
}

bool SshEngine::handleExtensions(std::string_view message, LogBase& log) {
  SshFields fields(message.substr(1));
  // The check of ok() within the loop matters: a huge count in a short message ends at the first
  // missing field.
  for (uint32_t left = fields.number(); left && fields.ok(); --left) {
    const std::string_view name = fields.string(), value = fields.string();
    if (name == "server-sig-algs") m_signatureList = value;
  }
  return fields.ok() || fail(kSshProtocolError, "The server's extensions are malformed.", log);
}

bool SshEngine::takesSignatures(std::string_view method) const {
  // A server that sent no list of signature methods is judged by its host key methods, as the best
  // hint there is.
  return sshListHas(m_signatureList.empty() ? m_serverHostKeys : m_signatureList, method);
}

void SshEngine::rejectMessage() {
  DataBuffer message;
  message.appendChar(kSshUnimplemented);
  // The reader's number is already that of the next packet, so the one just read is one less:
  // after packet 0 it stands at 1.
  message.appendUint32_be(m_reader.number() - 1);
  send(message.view());
}

// During the first exchange nothing but its own messages may go out, later also those that every side must bear.
void SshEngine::send(std::string_view message) {
  // Counts both what is ready and what waits for new keys, in 64 bits so that the sum cannot wrap.
  m_isOver = m_isOver || uint64_t{m_output.getSize()} + m_waiting.getSize() > kMaxUnsent;
  if (m_isOver || message.empty()) return;
  const uint8_t type = uint8_t(message[0]);
  // From our lists until our new keys, ordinary messages wait in m_waiting, each with its length
  // so that useNewKeys can separate them again. A refusal from rejectMessage, for example, may go
  // out during a later exchange but not during the first.
  if (m_sentInit && (type > kSshDebug || !m_isReady)) {
    sshPutString(message, m_waiting);
    return;
  }
  write(message);
  if (m_writer.bytesUnderKeys() > kMaxBytesUnderKeys || m_writer.packetsUnderKeys() > kMaxPacketsUnderKeys)
    startRekey();
}

// Sends at once, whatever the state of the key exchange. The exchange's own messages come here
// directly; others must take the way through send(). Packing precedes encryption, because
// encrypted data cannot be compressed.
void SshEngine::write(std::string_view message) {
  if (m_observer) m_observer(true, uint8_t(message[0]));
  if (m_compressor) {
    m_packed.clear();
    if (!m_compressor->add(message, m_packed)) m_isOver = true;
    message = m_packed.view();
  }
  if (!m_writer.write(message, m_output)) m_isOver = true;
}

void SshEngine::beginCompression(bool out) {
  if (out) {
    // A new object each time, since both sides must start with an empty history at the same
    // packet.
    m_compressor = std::make_unique<SshCompressor>();
    if (!m_compressor->begin()) m_isOver = true;
  } else {
    m_decompressor = std::make_unique<SshDecompressor>();
    if (!m_decompressor->begin()) m_isOver = true;
  }
}

// --- Key exchange ---------------------------------------------------------------------------------------------------

void SshEngine::startRekey() {
  // The first exchange belongs to start(), and a running one already brings new keys.
  if (m_isReady && !m_isOver && !isExchangingKeys()) sendKexInit();
}

void SshEngine::sendKexInit() {
  constexpr size_t kCookieBytes = 16;
  std::string kexMethods = m_offer.kexMethods();
  // These two are announcements, not methods: the first invites the server's extensions, the
  // second offers strict key exchange. They count only in the first exchange, and agree() uses the
  // list without them, so they cannot be chosen.
  if (!m_isReady) kexMethods += ",ext-info-c,kex-strict-c-v00@openssh.com";
  DataBuffer message;
  message.appendChar(kSshKexInit);
  appendGlobalRandomBytes(kCookieBytes, message);
  const std::string ciphers = m_offer.ciphers(), macs = m_offer.macs(), compressions = m_offer.compressions();
  // Ten lists in fixed order: key exchange, host key, then ciphers, MACs and compressions twice
  // each, for sending and receiving, and two empty ones for languages.
  for (const std::string& list :
       {kexMethods, m_offer.hostKeys(), ciphers, ciphers, macs, macs, compressions, compressions, {}, {}})
    sshPutString(list, message);
  message.appendChar(0);  // no guess follows
  message.appendUint32_be(0);
  // Kept to the byte, cookie included, because finishExchange hashes it and the server hashes what
  // it received.
  m_ourInit = message.view();
  write(m_ourInit);
  m_sentInit = true;
}

bool SshEngine::handleKexInit(std::string_view message, LogBase& log) {
  // One byte of type and 16 of cookie stand before the lists.
  constexpr size_t kHeadBytes = 17;
  if (m_gotInit) return fail(kSshProtocolError, "The server begins a key exchange within another.", log);
  m_gotInit = true;
  m_theirInit = message;
  // When the server begins a later exchange, our lists are still due and go out now; otherwise
  // they have been sent already.
  if (!m_sentInit) sendKexInit();

  SshFields fields(message);
  fields.take(kHeadBytes);
  std::string_view lists[8];
  for (std::string_view& list : lists) list = fields.string();
  fields.string(), fields.string();  // the languages
  const bool guessFollows = fields.flag();
  fields.number();
  if (!fields.ok()) return fail(kSshProtocolError, "The server's lists of algorithms are malformed.", log);
  if (!m_isReady) {
    // Kept from the first exchange for takesSignatures.
    m_serverHostKeys = lists[1];
    m_isStrict = sshListHas(lists[0], "kex-strict-s-v00@openssh.com");
    // Under strict rules the lists must be the server's very first packet. That one has number 0,
    // so the reader must now stand at 1.
    if (m_isStrict && m_reader.number() != 1)
      return fail(kSshProtocolError, "The server sent something before its lists of algorithms.", log);
  }
  const auto first = [](std::string_view list) { return list.substr(0, list.find(',')); };
  // The server may have sent its next message on a guess. The guess holds only if both sides put
  // the same key exchange and the same host key method first; otherwise handleKexMessage has to
  // drop that one message.
  m_skipsGuess =
      guessFollows && (first(lists[0]) != first(m_offer.kexMethods()) || first(lists[1]) != first(m_offer.hostKeys()));
  if (!agree(lists, log)) return false;

  m_kex = SshKex::create(*m_agreed.kex, m_offer.oldGroupRequest);
  DataBuffer value;
  if (!m_kex->start(value, log)) return fail(kSshKeyExchangeFailed, "The key exchange cannot begin.", log);
  // Read before writing, when the writer still shows the number that this packet will get.
  // handleUnimplemented compares with it.
  m_lastKexPacket = m_writer.number();
  write(value.view());
  return true;
}

bool SshEngine::agree(const std::string_view (&theirs)[8], LogBase& log) {
  const std::string ciphers = m_offer.ciphers(), macs = m_offer.macs(), compressions = m_offer.compressions();
  const auto choose = [&](const char* what, const auto& rows, const std::string& ours, std::string_view offered) {
    // Without a common name the search is for an empty one, which no row has, so the result is
    // null and the reason is logged.
    const auto* row = sshFindRow(rows, sshCommonName(ours, offered));
    if (row) return row;
    log.LogError("The server and we have no such algorithm in common.");
    log.LogData("algorithm", what);
    log.LogDataSbMax("ours", StringBuffer(ours), 1024);
    log.LogDataSbMax("theirs", StringBuffer(offered), 1024);
    return row;
  };
  Agreed& a = m_agreed;
  // The chain stops at the first failure, so one missing algorithm is logged and the rest are not
  // tried. Even indexes from 2 on are for what we send, odd ones for what we receive.
  const bool ok = (a.kex = choose("key exchange", sshKexMethods(), m_offer.kexMethods(), theirs[0])) &&
                  (a.hostKey = choose("host key", sshSignatureMethods(), m_offer.hostKeys(), theirs[1])) &&
                  (a.cipherOut = choose("cipher", sshCiphers(), ciphers, theirs[2])) &&
                  (a.cipherIn = choose("cipher", sshCiphers(), ciphers, theirs[3])) &&
                  (a.cipherOut->isAead() || (a.macOut = choose("MAC", sshMacs(), macs, theirs[4]))) &&
                  (a.cipherIn->isAead() || (a.macIn = choose("MAC", sshMacs(), macs, theirs[5]))) &&
                  (a.compressionOut = choose("compression", sshCompressions(), compressions, theirs[6])) &&
                  (a.compressionIn = choose("compression", sshCompressions(), compressions, theirs[7]));
  if (!ok) return fail(kSshKeyExchangeFailed, "No common algorithms.", log);
  // m_agreed survives from the previous exchange, so a change from CTR with a MAC to GCM would
  // otherwise keep the old MAC row and derive a key for it.
  if (a.cipherOut->isAead()) a.macOut = nullptr;
  if (a.cipherIn->isAead()) a.macIn = nullptr;
  return true;
}

bool SshEngine::handleKexMessage(std::string_view message, LogBase& log) {
  // The flag is cleared as it is read, so exactly one wrongly guessed message is skipped.
  if (std::exchange(m_skipsGuess, false)) return true;
  const uint8_t type = uint8_t(message[0]);
  if (!m_kex) return fail(kSshProtocolError, "The server sent a message of a key exchange that is not due.", log);
  // A group exchange takes one round more: the server first sends the group, under the same
  // message number as the reply of the other methods, and its real reply later has a number of its
  // own.
  if (m_kex->wantsGroup()) {
    DataBuffer reply;
    if (type != kSshKexReply || !m_kex->takeGroup(message, reply, log))
      return fail(kSshKeyExchangeFailed, "The server's group was refused.", log);
    m_lastKexPacket = m_writer.number();
    write(reply.view());
    return true;
  }
  if (type != (m_agreed.kex->kind == SshKexMethod::kGroupExchange ? kSshGexReply : kSshKexReply))
    return fail(kSshProtocolError, "The server sent an unexpected message in the key exchange.", log);
  return finishExchange(message, log);
}

bool SshEngine::finishExchange(std::string_view reply, LogBase& log) {
  const LogContextExitor context(log, "finishKeyExchange", log.m_verboseLogging);
  SshFields fields(reply.substr(1));
  const std::string_view keyBlob = fields.string(), value = fields.string(), signature = fields.string();
  if (!fields.ok()) return fail(kSshProtocolError, "The server's answer in the key exchange is malformed.", log);

  DataBuffer hashed;
  SecretBytes secret;
  // The order is fixed by the protocol, and the server signs a hash over the same bytes. finish()
  // gets the buffer before the secret is hashed, because the public values of the exchange belong
  // between the key blob and the secret.
  for (const std::string_view part :
       std::initializer_list<std::string_view>{m_offer.clientLine, m_serverLine, m_ourInit, m_theirInit, keyBlob})
    sshPutString(part, hashed);
  if (!m_kex->finish(value, hashed, secret, log)) return fail(kSshKeyExchangeFailed, "The key exchange failed.", log);
  // Enough for SHA-512, the longest hash in the table of key exchanges, with 64 bytes.
  uint8_t digest[64];
  const HashEngine& engine = *hashEngineFor(m_agreed.kex->hashId);
  HashState state(engine);
  state.update(hashed.getData(), hashed.getSize());
  state.update(secret.getData(), secret.getSize());
  state.final(digest);
  const std::string_view hash(reinterpret_cast<char*>(digest), engine.digestLength);

  _qxPublicKey key;
  // The signature over the hash ties the host key to this very exchange. It has to hold before the
  // key is remembered or new keys are put to use.
  if (!sshVerifySignature(*m_agreed.hostKey, keyBlob, signature, hash, key, log))
    return fail(kSshHostKeyNotVerifiable, "The server could not prove that it owns its key.", log);
  if (m_hostKey.isEmpty()) {
    m_hostKey.append(keyBlob);
    // The hash of the first exchange remains the session id for the whole connection. Later
    // exchanges have other hashes, which go into their keys but leave the id alone.
    m_sessionId.append(hash);
  } else if (m_hostKey.view() != keyBlob) {
    return fail(kSshHostKeyNotVerifiable, "The server has another key than before.", log);
  }
  // From here on, another message of this exchange meets a null m_kex and is refused.
  m_kex.reset();
  useNewKeys(secret, hash);
  return true;
}

void SshEngine::useNewKeys(const SecretBytes& secret, std::string_view hash) {
  const auto derive = [&](bool out) {
    const SshCipher& cipher = *(out ? m_agreed.cipherOut : m_agreed.cipherIn);
    const SshMac* mac = out ? m_agreed.macOut : m_agreed.macIn;
    const HashEngine& engine = *hashEngineFor(m_agreed.kex->hashId);
    SshKeys keys;
    const auto make = [&](char letter, size_t size, SecretBytes& key) {
      // The letters come in pairs, one for each direction: A, C and E make our sending keys, and
      // adding 1 gives B, D and F for receiving.
      sshDeriveKey(engine, secret.view(), hash, char(letter + !out), sessionId(), size, key);
    };
    make('A', cipher.ivBytes, keys.iv);
    make('C', cipher.keyBytes, keys.cipher);
    // A cipher that makes its own tags has no MAC row, and so the key has a length of 0.
    make('E', mac ? hashDigestLength(mac->hashId) : 0, keys.mac);
    return SshProtection::create(out, cipher, mac, keys);
  };
  const uint8_t newKeys = kSshNewKeys;
  // This message must still go out under the old keys, hence before m_writer.useKeys; the server
  // switches right after it.
  write({reinterpret_cast<const char*>(&newKeys), 1});
  std::unique_ptr<SshProtection> out = derive(true);
  // Only prepared: the server's packets stay under the old keys until its own message arrives in
  // handleNewKeys.
  m_nextIn = derive(false);
  if (!out || !m_nextIn) {  // no memory
    m_isOver = true;
    return;
  }
  // Strict key exchange starts the packet numbers afresh with each change of keys, which is why
  // the flag goes along.
  m_writer.useKeys(std::move(out), m_isStrict);
  m_compressor.reset();
  const auto when = m_agreed.compressionOut->when;
  // After a login no second success message will come to start the delayed kind, so it begins here
  // with the new keys.
  if (when == SshCompression::kAtOnce || (when == SshCompression::kAfterLogin && m_isLoggedIn)) beginCompression(true);
  m_sentInit = false;
  const SecretBytes waiting(m_waiting.view());
  m_waiting.clear();
  // Sends what send() held back, in its old order and now under the new keys. write() does not
  // look at the limits, so no further exchange can begin halfway through the queue.
  for (SshFields messages(waiting.view()); !messages.rest().empty();) write(messages.string());
}

bool SshEngine::handleNewKeys(LogBase& log) {
  // The keys exist only after finishExchange has verified the server, so a change that comes too
  // early is refused.
  if (!m_nextIn) return fail(kSshProtocolError, "The server changes its keys at the wrong time.", log);
  m_reader.useKeys(std::move(m_nextIn), m_isStrict);
  m_decompressor.reset();
  const auto when = m_agreed.compressionIn->when;
  // Mirrors the choice in useNewKeys for the receiving side, which switches at its own moment.
  if (when == SshCompression::kAtOnce || (when == SshCompression::kAfterLogin && m_isLoggedIn)) beginCompression(false);
  m_gotInit = false;
  // Stays set from the first exchange on. Until this point the strict rules of handle() are in
  // force, although our own side may already send under the new keys.
  m_isReady = true;
  ++m_numExchanges;
  return true;
}

}  // namespace tolvane
