// Imap through the connection of an Ssh object.
#include "core/log/refuse.h"
#include "mail/imap/imap_frame.h"
#include "ssh/client/cls_ssh.h"

namespace tolvane {

// Sends the connection through the transport of an Ssh object, after ending waits and releasing
// the present connection, which therefore stays released even when the object has no transport and
// is refused.
bool ClsImap::UseSsh(ClsSsh* ssh) {
  endWaits();
  ImapFrame frame(*this, "UseSsh", nullptr);
  if (!frame.begun() || !checkObjectArg(ssh, frame.log)) return frame.done(false);
  m_engine.releaseConnection();
  if (!m_sshWay.use(Ref<SshRoad>(ssh->getSshTransport().get()))) {
    return frame.done(
        refuse("No SSH transport exists (the SSH object was not connected to an SSH server).", frame.log));
  }
  ssh->put_StderrToStdout(false);
  return frame.done(true);
}

}  // namespace tolvane
