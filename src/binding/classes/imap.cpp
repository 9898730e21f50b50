#include "binding/frame/shared_settings.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "docs/json/cls_json_object.h"
#include "http/socket/cls_socket.h"
#include "mail/imap/cls_imap.h"
#include "mail/imap/cls_mailboxes.h"
#include "mail/imap/cls_message_set.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane::binding {

struct JsImap : Bind<ClsImap> {
  static constexpr Row rows[] = {
      socksSettings(),
      httpProxySettings(),
      socketBufferSettings(),
      tlsSettings(),
      prop<&ClsImap::get_AbortCurrent, &ClsImap::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsImap::get_AppendSeen, &ClsImap::put_AppendSeen>("AppendSeen"),
      prop<&ClsImap::get_AppendUid>("AppendUid"),
      prop<&ClsImap::get_AuthMethod, &ClsImap::put_AuthMethod>("AuthMethod"),
      prop<&ClsImap::get_AuthzId, &ClsImap::put_AuthzId>("AuthzId"),
      prop<&ClsImap::get_AutoDownloadAttachments, &ClsImap::put_AutoDownloadAttachments>("AutoDownloadAttachments"),
      prop<&ClsImap::get_AutoFix, &ClsImap::put_AutoFix>("AutoFix"),
      prop<&ClsImap::get_ClientIpAddress, &ClsImap::put_ClientIpAddress>("ClientIpAddress"),
      prop<&ClsImap::get_ConnectedToHost>("ConnectedToHost"),
      prop<&ClsImap::get_ConnectTimeout, &ClsImap::put_ConnectTimeout>("ConnectTimeout"),
      prop<&ClsImap::get_Domain, &ClsImap::put_Domain>("Domain"),
      prop<&ClsImap::get_HeartbeatMs, &ClsImap::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsImap::get_KeepSessionLog, &ClsImap::put_KeepSessionLog>("KeepSessionLog"),
      prop<&ClsImap::get_LastAppendedMime>("LastAppendedMime"),
      prop<&ClsImap::get_LastCommand>("LastCommand"),
      prop<&ClsImap::get_LastIntermediateResponse>("LastIntermediateResponse"),
      prop<&ClsImap::get_LastResponse>("LastResponse"),
      prop<&ClsImap::get_LastResponseCode>("LastResponseCode"),
      prop<&ClsImap::get_LoggedInUser>("LoggedInUser"),
      prop<&ClsImap::get_NumMessages>("NumMessages"),
      prop<&ClsImap::get_PeekMode, &ClsImap::put_PeekMode>("PeekMode"),
      prop<&ClsImap::get_PercentDoneScale, &ClsImap::put_PercentDoneScale>("PercentDoneScale"),
      prop<&ClsImap::get_Port, &ClsImap::put_Port>("Port"),
      prop<&ClsImap::get_PreferIpv6, &ClsImap::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsImap::get_ReadTimeout, &ClsImap::put_ReadTimeout>("ReadTimeout"),
      prop<&ClsImap::get_SearchCharset, &ClsImap::put_SearchCharset>("SearchCharset"),
      prop<&ClsImap::get_SelectedMailbox>("SelectedMailbox"),
      prop<&ClsImap::get_SendBufferSize, &ClsImap::put_SendBufferSize>("SendBufferSize"),
      prop<&ClsImap::get_SeparatorChar, &ClsImap::put_SeparatorChar>("SeparatorChar"),
      prop<&ClsImap::get_SessionLog>("SessionLog"),
      prop<&ClsImap::get_Ssl, &ClsImap::put_Ssl>("Ssl"),
      prop<&ClsImap::get_SslServerCertVerified>("SslServerCertVerified"),
      prop<&ClsImap::get_StartTls, &ClsImap::put_StartTls>("StartTls"),
      prop<&ClsImap::get_UidNext>("UidNext"),
      prop<&ClsImap::get_UidValidity>("UidValidity"),
      method<&ClsImap::AddPfxSourceData>("AddPfxSourceData"),
      method<&ClsImap::AddPfxSourceFile>("AddPfxSourceFile"),
      method<&ClsImap::Capability>("Capability"),
      answer<&ClsImap::CheckConnection>("CheckConnection"),
      method<&ClsImap::CheckForNewEmail>("CheckForNewEmail"),
      call<&ClsImap::ClearSessionLog>("ClearSessionLog"),
      method<&ClsImap::CloseMailbox>("CloseMailbox"),
      method<&ClsImap::Connect>("Connect"),
      method<&ClsImap::CreateMailbox>("CreateMailbox"),
      method<&ClsImap::DeleteMailbox>("DeleteMailbox"),
      method<&ClsImap::Disconnect>("Disconnect"),
      method<&ClsImap::ExamineMailbox>("ExamineMailbox"),
      method<&ClsImap::Expunge>("Expunge"),
      method<&ClsImap::ExpungeAndClose>("ExpungeAndClose"),
      method<&ClsImap::GetAllUids>("GetAllUids"),
      method<&ClsImap::GetMailboxStatus>("GetMailboxStatus"),
      method<&ClsImap::GetQuota>("GetQuota"),
      method<&ClsImap::GetQuotaRoot>("GetQuotaRoot"),
      method<&ClsImap::GetSslServerCert>("GetSslServerCert"),
      answer<&ClsImap::HasCapability>("HasCapability"),
      method<&ClsImap::IdleCheck>("IdleCheck"),
      method<&ClsImap::IdleDone>("IdleDone"),
      method<&ClsImap::IdleStart>("IdleStart"),
      answer<&ClsImap::IsConnected>("IsConnected"),
      answer<&ClsImap::IsLoggedIn>("IsLoggedIn"),
      method<&ClsImap::ListMailboxes>("ListMailboxes"),
      method<&ClsImap::ListSubscribed>("ListSubscribed"),
      method<&ClsImap::Login>("Login"),
      method<&ClsImap::LoginSecure>("LoginSecure"),
      method<&ClsImap::Logout>("Logout"),
      method<&ClsImap::Noop>("Noop"),
      method<&ClsImap::RenameMailbox>("RenameMailbox"),
      method<&ClsImap::Search>("Search"),
      method<&ClsImap::SelectMailbox>("SelectMailbox"),
      method<&ClsImap::SendRawCommand>("SendRawCommand"),
      method<&ClsImap::SendRawCommandB>("SendRawCommandB"),
      method<&ClsImap::SendRawCommandC>("SendRawCommandC"),
      method<&ClsImap::SetDecryptCert>("SetDecryptCert"),
      method<&ClsImap::SetDecryptCert2>("SetDecryptCert2"),
      answer<&ClsImap::SetQuota>("SetQuota"),
      method<&ClsImap::Sort>("Sort"),
      method<&ClsImap::SshAuthenticatePk>("SshAuthenticatePk"),
      method<&ClsImap::SshAuthenticatePw>("SshAuthenticatePw"),
      method<&ClsImap::SshCloseTunnel>("SshCloseTunnel"),
      method<&ClsImap::SshOpenTunnel>("SshOpenTunnel"),
      method<&ClsImap::Subscribe>("Subscribe"),
      method<&ClsImap::ThreadCmd>("ThreadCmd"),
      method<&ClsImap::Unsubscribe>("Unsubscribe"),
      method<&ClsImap::UseCertVault>("UseCertVault"),
      method<&ClsImap::UseSshTunnel>("UseSshTunnel"),
  };
};
static const Register<JsImap> registration("Imap");

}  // namespace tolvane::binding
