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

void ClsMailMan::closeConnections() {
  LogNull noLog;
  m_smtp.closeSmtpConnection(noLog);
  m_pop3.closePopConnection(noLog);
}

bool ClsMailMan::useRoad(const Ref<SshRoad>& road) {
  closeConnections();
  return m_sshWay.use(road);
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
  if (!frame.begun()) return frame.done(false);
  closeConnections();
  return frame.done(m_sshWay.open(host.view(), uint32_t(port), *this, m_smtp.m_readTimeout, frame.sp, frame.log));
}

bool ClsMailMan::SshAuthenticatePk(const XString& login, ClsSshKey* key, ProgressEvent* events) {
  CommandFrame frame(*this, "SshAuthenticatePk", events);
  _qxPublicKey copy;
  if (!frame.begun() || !checkObjectArg(key, frame.log) || !key->copyToPublicKey(copy, frame.log))
    return frame.done(false);
  return frame.done(m_sshWay.logIn(login.view(), copy, frame.sp, frame.log));
}

bool ClsMailMan::SshAuthenticatePw(const XString& login, const XString& password, ProgressEvent* events) {
  CommandFrame frame(*this, "SshAuthenticatePw", events);
  return frame.done(frame.begun() && m_sshWay.logIn(login.view(), password.view(), frame.sp, frame.log));
}

bool ClsMailMan::SshCloseTunnel(ProgressEvent* events) {
  CommandFrame frame(*this, "SshCloseTunnel", events);
  if (!frame.begun()) return frame.done(false);
  if (m_sshWay.isSet()) closeConnections();
  m_sshWay.close(frame.sp, frame.log);
  return frame.done(true);
}

}  // namespace tolvane
