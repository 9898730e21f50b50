#include "binding/frame/shared_settings.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "core/classes/cls_secure_string.h"
#include "core/classes/cls_string_array.h"
#include "core/classes/cls_string_builder.h"
#include "crypto/keys/cls_private_key.h"
#include "docs/json/cls_json_object.h"
#include "http/socket/cls_socket.h"
#include "mail/mailman/cls_mail_man.h"
#include "mail/message/cls_email.h"
#include "mail/message/cls_email_bundle.h"
#include "pki/cert/cls_cert.h"
#include "pki/certstore/cls_xml_cert_vault.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"

namespace tolvane::binding {

struct JsMailMan : Bind<ClsMailMan> {
  static constexpr Row rows[] = {
      socksSettings(),
      httpProxySettings(),
      socketBufferSettings(),
      tlsSettings(),
      prop<&ClsMailMan::get_AbortCurrent, &ClsMailMan::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsMailMan::get_AllOrNone, &ClsMailMan::put_AllOrNone>("AllOrNone"),
      prop<&ClsMailMan::get_AutoFix, &ClsMailMan::put_AutoFix>("AutoFix"),
      prop<&ClsMailMan::get_AutoGenMessageId, &ClsMailMan::put_AutoGenMessageId>("AutoGenMessageId"),
      prop<&ClsMailMan::get_AutoSmtpRset, &ClsMailMan::put_AutoSmtpRset>("AutoSmtpRset"),
      prop<&ClsMailMan::get_AutoUnwrapSecurity, &ClsMailMan::put_AutoUnwrapSecurity>("AutoUnwrapSecurity"),
      prop<&ClsMailMan::get_ClientIpAddress, &ClsMailMan::put_ClientIpAddress>("ClientIpAddress"),
      prop<&ClsMailMan::get_ConnectFailReason>("ConnectFailReason"),
      prop<&ClsMailMan::get_ConnectTimeout, &ClsMailMan::put_ConnectTimeout>("ConnectTimeout"),
      prop<&ClsMailMan::get_DsnEnvid, &ClsMailMan::put_DsnEnvid>("DsnEnvid"),
      prop<&ClsMailMan::get_DsnNotify, &ClsMailMan::put_DsnNotify>("DsnNotify"),
      prop<&ClsMailMan::get_DsnRet, &ClsMailMan::put_DsnRet>("DsnRet"),
      prop<&ClsMailMan::get_EmbedCertChain, &ClsMailMan::put_EmbedCertChain>("EmbedCertChain"),
      prop<&ClsMailMan::get_Filter, &ClsMailMan::put_Filter>("Filter"),
      prop<&ClsMailMan::get_HeartbeatMs, &ClsMailMan::put_HeartbeatMs>("HeartbeatMs"),
      prop<&ClsMailMan::get_HeloHostname, &ClsMailMan::put_HeloHostname>("HeloHostname"),
      prop<&ClsMailMan::get_ImmediateDelete, &ClsMailMan::put_ImmediateDelete>("ImmediateDelete"),
      prop<&ClsMailMan::get_IncludeRootCert, &ClsMailMan::put_IncludeRootCert>("IncludeRootCert"),
      prop<&ClsMailMan::get_IsSmtpConnected>("IsSmtpConnected"),
      prop<&ClsMailMan::get_LastSmtpStatus>("LastSmtpStatus"),
      prop<&ClsMailMan::get_LogMailReceivedFilename, &ClsMailMan::put_LogMailReceivedFilename>(
          "LogMailReceivedFilename"),
      prop<&ClsMailMan::get_LogMailSentFilename, &ClsMailMan::put_LogMailSentFilename>("LogMailSentFilename"),
      prop<&ClsMailMan::get_MailHost, &ClsMailMan::put_MailHost>("MailHost"),
      prop<&ClsMailMan::get_MailPort, &ClsMailMan::put_MailPort>("MailPort"),
      prop<&ClsMailMan::get_MaxCount, &ClsMailMan::put_MaxCount>("MaxCount"),
      prop<&ClsMailMan::get_OAuth2AccessToken, &ClsMailMan::put_OAuth2AccessToken>("OAuth2AccessToken"),
      prop<&ClsMailMan::get_OpaqueSigning, &ClsMailMan::put_OpaqueSigning>("OpaqueSigning"),
      prop<&ClsMailMan::get_P7mEncryptAttachFilename, &ClsMailMan::put_P7mEncryptAttachFilename>(
          "P7mEncryptAttachFilename"),
      prop<&ClsMailMan::get_P7mSigAttachFilename, &ClsMailMan::put_P7mSigAttachFilename>("P7mSigAttachFilename"),
      prop<&ClsMailMan::get_P7sSigAttachFilename, &ClsMailMan::put_P7sSigAttachFilename>("P7sSigAttachFilename"),
      prop<&ClsMailMan::get_PercentDoneScale, &ClsMailMan::put_PercentDoneScale>("PercentDoneScale"),
      prop<&ClsMailMan::get_Pop3SessionLog>("Pop3SessionLog"),
      prop<&ClsMailMan::get_Pop3SPA, &ClsMailMan::put_Pop3SPA>("Pop3SPA"),
      prop<&ClsMailMan::get_Pop3Stls, &ClsMailMan::put_Pop3Stls>("Pop3Stls"),
      prop<&ClsMailMan::get_PopPassword, &ClsMailMan::put_PopPassword>("PopPassword"),
      prop<&ClsMailMan::get_PopPasswordBase64, &ClsMailMan::put_PopPasswordBase64>("PopPasswordBase64"),
      prop<&ClsMailMan::get_PopSsl, &ClsMailMan::put_PopSsl>("PopSsl"),
      prop<&ClsMailMan::get_PopUsername, &ClsMailMan::put_PopUsername>("PopUsername"),
      prop<&ClsMailMan::get_PreferIpv6, &ClsMailMan::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsMailMan::get_ReadTimeout, &ClsMailMan::put_ReadTimeout>("ReadTimeout"),
      prop<&ClsMailMan::get_ResetDateOnLoad, &ClsMailMan::put_ResetDateOnLoad>("ResetDateOnLoad"),
      prop<&ClsMailMan::get_SendBufferSize, &ClsMailMan::put_SendBufferSize>("SendBufferSize"),
      prop<&ClsMailMan::get_SendIndividual, &ClsMailMan::put_SendIndividual>("SendIndividual"),
      prop<&ClsMailMan::get_SizeLimit, &ClsMailMan::put_SizeLimit>("SizeLimit"),
      prop<&ClsMailMan::get_SmtpAuthMethod, &ClsMailMan::put_SmtpAuthMethod>("SmtpAuthMethod"),
      prop<&ClsMailMan::get_SmtpFailReason>("SmtpFailReason"),
      prop<&ClsMailMan::get_SmtpHost, &ClsMailMan::put_SmtpHost>("SmtpHost"),
      prop<&ClsMailMan::get_SmtpLoginDomain, &ClsMailMan::put_SmtpLoginDomain>("SmtpLoginDomain"),
      prop<&ClsMailMan::get_SmtpPassword, &ClsMailMan::put_SmtpPassword>("SmtpPassword"),
      prop<&ClsMailMan::get_SmtpPipelining, &ClsMailMan::put_SmtpPipelining>("SmtpPipelining"),
      prop<&ClsMailMan::get_SmtpPort, &ClsMailMan::put_SmtpPort>("SmtpPort"),
      prop<&ClsMailMan::get_SmtpSessionLog>("SmtpSessionLog"),
      prop<&ClsMailMan::get_SmtpSsl, &ClsMailMan::put_SmtpSsl>("SmtpSsl"),
      prop<&ClsMailMan::get_SmtpSslServerCertVerified>("SmtpSslServerCertVerified"),
      prop<&ClsMailMan::get_SmtpUsername, &ClsMailMan::put_SmtpUsername>("SmtpUsername"),
      prop<&ClsMailMan::get_StartTLS, &ClsMailMan::put_StartTLS>("StartTLS"),
      prop<&ClsMailMan::get_StartTLSifPossible, &ClsMailMan::put_StartTLSifPossible>("StartTLSifPossible"),
      prop<&ClsMailMan::get_UseApop, &ClsMailMan::put_UseApop>("UseApop"),
      method<&ClsMailMan::AddPfxSourceData>("AddPfxSourceData"),
      method<&ClsMailMan::AddPfxSourceFile>("AddPfxSourceFile"),
      call<&ClsMailMan::ClearBadEmailAddresses>("ClearBadEmailAddresses"),
      call<&ClsMailMan::ClearPop3SessionLog>("ClearPop3SessionLog"),
      call<&ClsMailMan::ClearSmtpSessionLog>("ClearSmtpSessionLog"),
      method<&ClsMailMan::CloseSmtpConnection>("CloseSmtpConnection"),
      method<&ClsMailMan::GetBadEmailAddrs>("GetBadEmailAddrs"),
      method<&ClsMailMan::GetSentToEmailAddrs>("GetSentToEmailAddrs"),
      method<&ClsMailMan::GetSmtpSslServerCert>("GetSmtpSslServerCert"),
      answer<&ClsMailMan::IsSmtpDsnCapable>("IsSmtpDsnCapable"),
      method<&ClsMailMan::LastJsonData>("LastJsonData"),
      method<&ClsMailMan::LoadEml>("LoadEml"),
      method<&ClsMailMan::LoadMbx>("LoadMbx"),
      method<&ClsMailMan::LoadMime>("LoadMime"),
      method<&ClsMailMan::LoadXmlEmail>("LoadXmlEmail"),
      method<&ClsMailMan::LoadXmlEmailString>("LoadXmlEmailString"),
      method<&ClsMailMan::LoadXmlFile>("LoadXmlFile"),
      method<&ClsMailMan::LoadXmlString>("LoadXmlString"),
      method<&ClsMailMan::MxLookup>("MxLookup"),
      method<&ClsMailMan::MxLookupAll>("MxLookupAll"),
      method<&ClsMailMan::OpenSmtpConnection>("OpenSmtpConnection"),
      method<&ClsMailMan::QuickSend>("QuickSend"),
      method<&ClsMailMan::RenderToMime>("RenderToMime"),
      method<&ClsMailMan::RenderToMimeBd>("RenderToMimeBd"),
      method<&ClsMailMan::RenderToMimeBytes>("RenderToMimeBytes"),
      method<&ClsMailMan::RenderToMimeSb>("RenderToMimeSb"),
      method<&ClsMailMan::SendBundle>("SendBundle"),
      method<&ClsMailMan::SendEmail>("SendEmail"),
      method<&ClsMailMan::SendMime>("SendMime"),
      method<&ClsMailMan::SendMimeBd>("SendMimeBd"),
      method<&ClsMailMan::SendMimeBytes>("SendMimeBytes"),
      method<&ClsMailMan::SendMimeToList>("SendMimeToList"),
      method<&ClsMailMan::SendToDistributionList>("SendToDistributionList"),
      method<&ClsMailMan::SetDecryptCert>("SetDecryptCert"),
      method<&ClsMailMan::SetDecryptCert2>("SetDecryptCert2"),
      method<&ClsMailMan::SetPassword>("SetPassword"),
      method<&ClsMailMan::SmtpAuthenticate>("SmtpAuthenticate"),
      method<&ClsMailMan::SmtpConnect>("SmtpConnect"),
      method<&ClsMailMan::SmtpNoop>("SmtpNoop"),
      method<&ClsMailMan::SmtpReset>("SmtpReset"),
      method<&ClsMailMan::SmtpSendRawCommand>("SmtpSendRawCommand"),
      method<&ClsMailMan::SshAuthenticatePk>("SshAuthenticatePk"),
      method<&ClsMailMan::SshAuthenticatePw>("SshAuthenticatePw"),
      method<&ClsMailMan::SshCloseTunnel>("SshCloseTunnel"),
      method<&ClsMailMan::SshOpenTunnel>("SshOpenTunnel"),
      method<&ClsMailMan::UseCertVault>("UseCertVault"),
      method<&ClsMailMan::UseSsh>("UseSsh"),
      method<&ClsMailMan::UseSshTunnel>("UseSshTunnel"),
      method<&ClsMailMan::VerifyRecips>("VerifyRecips"),
      answer<&ClsMailMan::VerifySmtpConnection>("VerifySmtpConnection"),
      answer<&ClsMailMan::VerifySmtpLogin>("VerifySmtpLogin"),
  };
};
static const Register<JsMailMan> registration("MailMan");

}  // namespace tolvane::binding
