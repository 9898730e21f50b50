// A server of SSH that misbehaves on demand: it shares the packets with the engine, and does the rest by itself.
#pragma once
#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "core/log/log_base.h"
#include "crypto/bignum/mp_int.h"
#include "crypto/curves/curve25519.h"
#include "crypto/hash/hash_registry.h"
#include "crypto/keys/ssh_wire.h"
#include "ssh/transport/kex.h"
#include "ssh/transport/messages.h"
#include "ssh/transport/packet_codec.h"

namespace tolvane {

// The length in four big-endian bytes and then the bytes themselves, returned by value so that
// whole messages can be joined with +. "ok" becomes 00 00 00 02 6F 6B.
inline std::string sshString(std::string_view bytes) {
  DataBuffer out;
  sshPutString(bytes, out);
  return std::string(out.view());
}
inline std::string sshNumber(uint32_t number) {
  DataBuffer out;
  out.appendUint32_be(number);
  return std::string(out.view());
}
inline std::string sshByte(uint8_t byte) { return std::string(1, char(byte)); }

// start() queues the version line and KEXINIT in m_output, feed() passes each whole packet from
// the client to handle(), and exchange() answers the client's key value. The test carries the
// bytes both ways, and sets the fields and callbacks before the step that reads them.
class TestServer {
 public:
  // In the order of KEXINIT: key exchange, host key, then cipher, MAC and compression, each for
  // client to server first. A change here alters only what is announced, since exchange() uses
  // fixed algorithms.
  std::string m_lists[8] = {"curve25519-sha256,kex-strict-s-v00@openssh.com",
                            "ssh-ed25519",
                            "aes128-ctr",
                            "aes128-ctr",
                            "hmac-sha2-256",
                            "hmac-sha2-256",
                            "none",
                            "none"};
  // With only m_countsAfresh off, the reader still gets the strict flag and the writer does not,
  // so the two directions disagree. Neither flag touches the marker in m_lists.
  bool m_isStrict = true, m_countsAfresh = true;
  uint8_t m_seed[32] = {1};  // of the host key
  std::string m_signatureName = "ssh-ed25519";
  // Runs before the exchange hash is computed, so the hash and the signature cover the changed
  // value.
  std::function<void(std::string&)> m_changeValue = [](std::string&) {};        // of the key exchange
  // Works on a copy: the session identifier and the keys still come from the true hash, and only
  // the signature is off.
  std::function<void(std::string&)> m_changeHash = [](std::string&) {};         // before it is signed
  std::function<void(std::string_view)> m_interrupt = [](std::string_view) {};  // before a message of the exchange

  std::string m_output;                 // for the client
  std::vector<std::string> m_received;  // messages outside the key exchange

  void start() {
    m_output += "a line that comes first\r\nSSH-2.0-test\r\n";
    sendKexInit();
  }

  void send(std::string_view message) {
    DataBuffer out;
    m_writer.write(message, out);
    m_output += out.view();
  }

  void sendKexInit() {
    m_interrupt("KEXINIT");
    m_ourInit = sshByte(kSshKexInit) + std::string(16, 'c');
    for (const std::string& list : m_lists) m_ourInit += sshString(list);
    // Two empty language lists, a zero byte because no guessed packet follows, and four reserved
    // zero bytes.
    m_ourInit += sshString("") + sshString("") + std::string(5, '\0');
    m_hasSentInit = true;
    send(m_ourInit);
  }

  void feed(std::string_view bytes) {
    m_input.append(bytes);
    if (m_clientLine.empty()) {
      const size_t end = m_input.view().find("\r\n");
      m_clientLine = m_input.view().substr(0, end);
      m_input.removeHead(uint32_t(end) + 2);
    }
    std::string_view message;
    for (size_t used; m_reader.read(m_input.getData(), m_input.getSize(), message, used) == SshPacketReader::kPacket;) {
      // The keys may change in here, before the next packet is read, so one call can bring NEWKEYS
      // and packets under the new keys. An incomplete packet waits in m_input.
      handle(std::string(message));
      m_input.removeHead(uint32_t(used));
    }
  }

 private:
  void handle(const std::string& message) {
    switch (uint8_t(message[0])) {
      case kSshKexInit:
        m_theirInit = message;
        // The client may also begin a later exchange; exchange() cleared the flag, so our KEXINIT
        // goes out before its key value is answered.
        if (!m_hasSentInit) sendKexInit();
        break;
      case kSshKexValue:
        exchange(SshFields(std::string_view(message).substr(1)).string());
        break;
      case kSshNewKeys:
        m_reader.useKeys(std::move(m_nextIn), m_isStrict);
        break;
      default:
        m_received.push_back(message);
    }
  }

  void exchange(std::string_view theirs) {
    uint8_t secretKey[32] = {7}, ourValue[32], shared[32], hostKey[64], signature[64];
    x25519PublicKey(secretKey, ourValue);
    x25519SharedSecret(secretKey, reinterpret_cast<const uint8_t*>(theirs.data()), shared);
    std::copy_n(m_seed, 32, hostKey);
    ed25519PublicKey(m_seed, hostKey + 32);
    const auto text = [](const uint8_t* p, size_t n) { return std::string(reinterpret_cast<const char*>(p), n); };
    const std::string blob = sshString("ssh-ed25519") + sshString(text(hostKey + 32, 32));
    std::string value = text(ourValue, 32);
    m_changeValue(value);

    mp_int number;
    mp_int::loadUnsignedBytes(number, shared, sizeof shared);
    DataBuffer secret;
    // An mpint carries its own length, which is why the secret joins the hash below without
    // sshString().
    sshPutMpInt(number, secret);
    std::string hash(32, 0);
    const std::string hashed = sshString(m_clientLine) + sshString("SSH-2.0-test") + sshString(m_theirInit) +
                               sshString(m_ourInit) + sshString(blob) + sshString(theirs) + sshString(value) +
                               std::string(secret.view());
    hashBytes(hashed.data(), hashed.size(), kHashSha256, reinterpret_cast<uint8_t*>(hash.data()));
    // The first hash stays the session identifier; later exchanges derive their keys with it too.
    if (m_sessionId.empty()) m_sessionId = hash;
    std::string toSign = hash;
    m_changeHash(toSign);
    ed25519Sign(toSign.data(), toSign.size(), hostKey, signature);
    m_interrupt("REPLY");
    send(sshByte(kSshKexReply) + sshString(blob) + sshString(value) +
         sshString(sshString(m_signatureName) + sshString(text(signature, 64))));
    m_interrupt("NEWKEYS");
    // Has to be written before m_writer gets the new keys, as NEWKEYS itself still travels under
    // the old ones.
    send(sshByte(kSshNewKeys));

    const auto protection = [&](bool sending) {
      SshKeys keys;
      const auto derive = [&](char letter, size_t size, SecretBytes& key) {
        // Adding the bool picks the direction: A, C and E are for client to server, B, D and F for
        // server to client.
        sshDeriveKey(kSha256Engine, secret.view(), hash, char(letter + sending), m_sessionId, size, key);
      };
      derive('A', 16, keys.iv), derive('C', 16, keys.cipher), derive('E', 32, keys.mac);
      return SshProtection::create(sending, *sshFindRow(sshCiphers(), "aes128-ctr"),
                                   sshFindRow(sshMacs(), "hmac-sha2-256"), keys);
    };
    m_writer.useKeys(protection(true), m_isStrict && m_countsAfresh);
    m_nextIn = protection(false);
    m_hasSentInit = false;
  }

  SshPacketWriter m_writer;
  SshPacketReader m_reader;
  std::unique_ptr<SshProtection> m_nextIn;
  DataBuffer m_input;
  std::string m_clientLine, m_ourInit, m_theirInit, m_sessionId;
  bool m_hasSentInit = false;
};

}  // namespace tolvane
