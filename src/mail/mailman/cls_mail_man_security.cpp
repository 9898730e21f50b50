// Certificates, passwords and SSH connections of a MailMan.
#include "core/classes/cls_secure_string.h"
#include "core/log/refuse.h"
#include "crypto/keys/cls_private_key.h"
#include "http/socket/cls_socket.h"
#include "mail/mailman/cls_mail_man.h"
#include "pki/cert/cert_sources.h"
#include "pki/cert/cls_cert.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"
#include "ssh/transport/transport.h"

namespace tolvane {

// ---- where certificates and keys are sought ----

bool ClsMailMan::AddPfxSourceData(const DataBuffer& pfx, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceData");
  return frame.done(addPfxSource(pfx, password, *this, frame.log));
}

bool ClsMailMan::AddPfxSourceFile(const XString& path, const XString& password) {
  MethodFrame frame(*this, "AddPfxSourceFile");
  return frame.done(addPfxSource(path, password, *this, frame.log));
}

bool ClsMailMan::UseCertVault(ClsXmlCertVault* vault) {
  MethodFrame frame(*this, "UseCertVault");
  return frame.done(addCertVault(vault, *this, frame.log));
}

bool ClsMailMan::SetDecryptCert(ClsCert* cert) {
  MethodFrame frame(*this, "SetDecryptCert");
  return frame.done(addDecryptCert(cert, *this, frame.log));
}

bool ClsMailMan::SetDecryptCert2(ClsCert* cert, ClsPrivateKey* key) {
  MethodFrame frame(*this, "SetDecryptCert2");
  return frame.done(addDecryptCert(cert, key, *this, frame.log));
}

bool ClsMailMan::SetPassword(const XString& protocol, ClsSecureString* password) {
  MethodFrame frame(*this, "SetPassword");
  XBurnAfterUsing text;
  if (!checkObjectArg(password, frame.log) || !password->getSecureString(text, frame.log)) return frame.done(false);
  if (protocol.containsSubstringNoCaseUtf8("pop")) {
    m_pop3.setPassword(text);
  } else {
    m_smtp.setPassword(text);
  }
  return frame.done(true);
}

// ---- one SSH connection for both protocols ----

bool ClsMailMan::useRoad(const Ref<SshRoad>& road) {
  return m_smtp.useSshTransport(road) && m_pop3.useSshTransport(road);
}

bool ClsMailMan::UseSsh(ClsSsh* ssh) {
  CommandFrame frame(*this, "UseSsh", nullptr);
  if (!frame.begun() || !checkObjectArg(ssh, frame.log)) return frame.done(false);
  if (!useRoad(Ref<SshRoad>(ssh->getSshTransport().get())))
    return frame.done(
        refuse("No SSH transport exists (the SSH object was not connected to an SSH server).", frame.log));
  ssh->put_StderrToStdout(false);
  return frame.done(true);
}

bool ClsMailMan::UseSshTunnel(ClsSocket* socket) {
  CommandFrame frame(*this, "UseSshChannel", nullptr);
  if (!frame.begun() || !checkObjectArg(socket, frame.log)) return frame.done(false);
  const Ref<SshRoad> road = socket->getSshTransport(frame.log);
  return frame.done(useRoad(road) || refuse("No SSH tunnel established in the passed-in socket.", frame.log));
}

bool ClsMailMan::SshOpenTunnel(const XString& host, int32_t port, ProgressEvent* events) {
  CommandFrame frame(*this, "SshOpenTunnel", events);
  return frame.done(frame.begun() && m_smtp.sshOpenTunnel(host.view(), uint32_t(port), frame.sp, frame.log) &&
                    m_pop3.useSshTransport(m_smtp.getConnection()->getSshTransport()));
}

// The connection that runs through SSH, or none.
static Ref<Socket2> tunnelOf(const SmtpConnImpl& smtp, const Pop3& pop3) {
  for (const Ref<Socket2>& connection : {smtp.getConnection(), pop3.getConnection()})
    if (connection && connection->isSshTunnel()) return connection;
  return {};
}

bool ClsMailMan::SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  CommandFrame frame(*this, "SshAuthenticatePk", events);
  _qxPublicKey copy;
  if (!frame.begun() || !checkObjectArg(key, frame.log) || !key->copyToPublicKey(copy, frame.log))
    return frame.done(false);
  const Ref<Socket2> tunnel = tunnelOf(m_smtp, m_pop3);
  return frame.done((tunnel || refuse("No SSH connection established!", frame.log)) &&
                    tunnel->sshAuthenticatePk(login.view(), copy, frame.sp, frame.log));
}

bool ClsMailMan::SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  CommandFrame frame(*this, "SshAuthenticatePw", events);
  if (!frame.begun()) return frame.done(false);
  const Ref<Socket2> tunnel = tunnelOf(m_smtp, m_pop3);
  return frame.done((tunnel || refuse("No SSH connection established!", frame.log)) &&
                    tunnel->sshAuthenticatePw(login.view(), password.view(), frame.sp, frame.log));
}

bool ClsMailMan::SshCloseTunnel(ProgressEvent* events) {
  CommandFrame frame(*this, "SshCloseTunnel", events);
  if (!frame.begun()) return frame.done(false);
  if (!m_smtp.getConnection() && frame.log.m_verboseLogging)
    frame.log.LogInfo("No SMTP socket connection exists (no SSH tunnel to be closed).");
  for (const Ref<Socket2>& connection : {m_smtp.getConnection(), m_pop3.getConnection()})
    if (connection) connection->sshCloseTunnel(frame.sp, frame.log);
  m_smtp.closeQuietly();
  return frame.done(true);
}

}  // namespace tolvane
