/*
 * Keeps the password under a key of the object, and gives up or replaces the connection, all
 * without a log.
 */
#include "mail/pop3/pop3.h"

#include <utility>

#include "core/log/log_base.h"

namespace tolvane {

void Pop3::setPassword(const XString& password) {
  LogNull noLog;
  m_password.setSecString(m_passwordKey, password.getUtf8(), noLog);
}

void Pop3::getPassword(XString& out) const {
  LogNull noLog;
  out.setSecureX(true);
  out.clear();
  m_password.getSecString(m_passwordKey, out, noLog);
}

void Pop3::dropConnection() {
  // The member is empty before the close begins, so nobody picks up a connection that is going
  // down.
  const Ref<Socket2> connection = std::move(m_connection);
  m_connection = {};
  LogNull noLog;
  if (connection) connection->sockClose(true, true, 60, nullptr, noLog);
}

bool Pop3::useSshTransport(const Ref<SshRoad>& transport) {
  if (!transport) return false;
  m_connection = Socket2::createNew();
  m_connection->setSshTransport(transport, kNoSshChannel);
  return true;
}

}  // namespace tolvane
