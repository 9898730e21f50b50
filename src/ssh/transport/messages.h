// The messages of SSH by their numbers, and a cursor to read one with. Any thread.
#pragma once
#include <cstdint>
#include <string_view>

#include "core/bytes/byte_order.h"

namespace tolvane {

enum SshMessage : uint8_t {
  kSshDisconnect = 1,
  kSshIgnore = 2,
  kSshUnimplemented = 3,
  kSshDebug = 4,
  kSshServiceRequest = 5,
  kSshServiceAccept = 6,
  kSshExtInfo = 7,
  kSshKexInit = 20,
  kSshNewKeys = 21,
  // 30 to 49 mean different things in each way to exchange keys.
  kSshKexValue = 30,  // the client's public value, or in group exchange the old wish for a group
  kSshKexReply = 31,  // the server's, or in group exchange the group
  kSshGexValue = 32,
  kSshGexReply = 33,
  kSshGexRequest = 34,
  kSshUserauthRequest = 50,
  kSshUserauthFailure = 51,
  kSshUserauthSuccess = 52,
  kSshUserauthBanner = 53,
  kSshUserauthAnswer = 60,  // a key is welcome, a password must change, or prompts: the method tells
  kSshUserauthResponse = 61,
  kSshGlobalRequest = 80,
  kSshRequestSuccess = 81,
  kSshRequestFailure = 82,
  kSshChannelOpen = 90,
  kSshChannelOpened = 91,
  kSshChannelOpenFailure = 92,
  kSshChannelWindow = 93,
  kSshChannelData = 94,
  kSshChannelExtended = 95,
  kSshChannelEof = 96,
  kSshChannelClose = 97,
  kSshChannelRequest = 98,
  kSshChannelSuccess = 99,
  kSshChannelFailure = 100,
};

enum SshDisconnectReason : uint32_t {
  kSshProtocolError = 2,
  kSshKeyExchangeFailed = 3,
  kSshMacError = 5,
  kSshHostKeyNotVerifiable = 9,
  kSshByApplication = 11,
};

const char* sshMessageName(uint32_t type);  // "SSH_MSG_KEXINIT"; "SSH_MSG_UNKNOWN"

// Reads the fields of a message from its start. A field that is not there reads as nothing and spoils the whole, so
// that one test at the end is enough.
class SshFields {
 public:
  explicit SshFields(std::string_view bytes) : m_rest(bytes) {}

  std::string_view take(size_t n) {
    if (n > m_rest.size()) {
      m_ok = false;
      m_rest = {};
    }
    const std::string_view bytes = m_rest.substr(0, m_ok ? n : 0);
    m_rest.remove_prefix(bytes.size());
    return bytes;
  }
  uint8_t byte() {
    const std::string_view bytes = take(1);
    return bytes.empty() ? 0 : uint8_t(bytes[0]);
  }
  bool flag() { return byte() != 0; }
  uint32_t number() {
    const std::string_view bytes = take(4);
    return bytes.empty() ? 0 : readUint32(false, bytes.data());
  }
  std::string_view string() { return take(number()); }

  std::string_view rest() const { return m_rest; }
  bool ok() const { return m_ok; }

 private:
  std::string_view m_rest;
  bool m_ok = true;
};

}  // namespace tolvane
