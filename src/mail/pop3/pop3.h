// The POP3 client of a MailMan: its settings, and one session that lasts from call to call.
//
// Used with the lock of its owner, which is free while the session waits for the server.
#pragma once
#include <cstdint>
#include <string>

#include "core/bytes/secure_data.h"
#include "core/string/xstring.h"
#include "net/connection/socket2.h"

namespace tolvane {

class _clsTls;

class Pop3 {
 public:
  explicit Pop3(_clsTls& settings) : m_settings(settings) {}  // proxies, TLS and socket options
  Pop3(const Pop3&) = delete;
  Pop3& operator=(const Pop3&) = delete;

  // ---- settings ----
  std::string m_host;
  uint32_t m_port = 110;
  bool m_ssl = false;   // TLS from the first byte on
  bool m_stls = false;  // TLS before the login, or no session
  bool m_useApop = false;
  bool m_useSpa = false;  // logs in with NTLM
  XString m_userName;
  uint32_t m_readTimeoutMs = 30000;
  std::string m_receivedMailLog;  // a file that gets each message
  void setPassword(const XString& password);
  void getPassword(XString& out) const;

  // ---- outcomes ----
  std::string m_sessionLog;

  // Runs through an SSH connection from now on. False for none.
  bool useSshTransport(const Ref<SshRoad>& transport);
  const Ref<Socket2>& getConnection() const { return m_connection; }
  void dropConnection();  // without QUIT, so that the server deletes nothing

 private:
  _clsTls& m_settings;
  mutable DataBuffer m_passwordKey;
  qxSecureString m_password;
  Ref<Socket2> m_connection;
};

}  // namespace tolvane
