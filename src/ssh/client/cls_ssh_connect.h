// Connecting and logging in, as Ssh and SshTunnel both do it. Any thread may call these, with the lock of the object
// whose settings are used.
#pragma once
#include <string_view>

#include "core/object/ref.h"
#include "core/string/string_buffer.h"
#include "crypto/secret.h"
#include "ssh/transport/transport.h"

namespace tolvane {

class ClsSecureString;
class ClsSsh;
class ClsSshKey;
class XString;

// With another object the connection runs through that one's. Where it can help, a second attempt follows, after which
// the transport may have another preference for host keys, or no compression.
bool connectSsh(SshTransport& transport, const XString& host, int32_t port, _clsTcp& settings, SocketParams& sp,
                LogBase& log);
bool connectSshThrough(SshTransport& transport, ClsSsh* outer, const XString& host, int32_t port, _clsTcp& settings,
                       SocketParams& sp, LogBase& log);

// What somebody logs in with. The server gets what is set, in the order in which it asks.
class SshLogin {
 public:
  explicit SshLogin(const XString& login, const XString* password = nullptr);
  SshLogin(ClsSecureString* login, ClsSecureString* password, LogBase& log);
  bool setKey(ClsSshKey* key, LogBase& log);

  // The reason is one of SshAuthReason.
  bool run(SshTransport& transport, int32_t& reason, SocketParams& sp, LogBase& log) const;

 private:
  SecretText m_login, m_password;
  bool m_hasPassword = false, m_isValid = true;
  _qxPublicKey m_key;
};

// Appends <name>text</name>, or <name/> without a text. What XML can't hold is left out.
void appendXmlElement(const char* name, std::string_view text, StringBuffer& out, const char* attributes = "");

}  // namespace tolvane
