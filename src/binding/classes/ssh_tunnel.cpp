#include "binding/frame/shared_settings.h"
#include "binding/frame/wrap.h"
#include "core/classes/cls_secure_string.h"
#include "ssh/client/cls_ssh.h"
#include "ssh/client/cls_ssh_key.h"
#include "ssh/client/cls_ssh_tunnel.h"

namespace tolvane::binding {

struct JsSshTunnel : Bind<ClsSshTunnel> {
  static constexpr Row rows[] = {
      socksSettings(),
      httpProxySettings(),
      socketBufferSettings(),
      prop<&ClsSshTunnel::get_AbortCurrent, &ClsSshTunnel::put_AbortCurrent>("AbortCurrent"),
      prop<&ClsSshTunnel::get_AcceptLog, &ClsSshTunnel::put_AcceptLog>("AcceptLog"),
      prop<&ClsSshTunnel::get_AcceptLogPath, &ClsSshTunnel::put_AcceptLogPath>("AcceptLogPath"),
      prop<&ClsSshTunnel::get_ConnectTimeoutMs, &ClsSshTunnel::put_ConnectTimeoutMs>("ConnectTimeoutMs"),
      prop<&ClsSshTunnel::get_DestHostname, &ClsSshTunnel::put_DestHostname>("DestHostname"),
      prop<&ClsSshTunnel::get_DestPort, &ClsSshTunnel::put_DestPort>("DestPort"),
      prop<&ClsSshTunnel::get_DynamicPortForwarding, &ClsSshTunnel::put_DynamicPortForwarding>("DynamicPortForwarding"),
      prop<&ClsSshTunnel::get_HostKeyFingerprint>("HostKeyFingerprint"),
      prop<&ClsSshTunnel::get_IdleTimeoutMs, &ClsSshTunnel::put_IdleTimeoutMs>("IdleTimeoutMs"),
      prop<&ClsSshTunnel::get_InboundSocksPassword, &ClsSshTunnel::put_InboundSocksPassword>("InboundSocksPassword"),
      prop<&ClsSshTunnel::get_InboundSocksUsername, &ClsSshTunnel::put_InboundSocksUsername>("InboundSocksUsername"),
      prop<&ClsSshTunnel::get_IsAccepting>("IsAccepting"),
      prop<&ClsSshTunnel::get_KeepAcceptLog, &ClsSshTunnel::put_KeepAcceptLog>("KeepAcceptLog"),
      prop<&ClsSshTunnel::get_KeepTunnelLog, &ClsSshTunnel::put_KeepTunnelLog>("KeepTunnelLog"),
      prop<&ClsSshTunnel::get_ListenBindIpAddress, &ClsSshTunnel::put_ListenBindIpAddress>("ListenBindIpAddress"),
      prop<&ClsSshTunnel::get_ListenPort>("ListenPort"),
      prop<&ClsSshTunnel::get_OutboundBindIpAddress, &ClsSshTunnel::put_OutboundBindIpAddress>("OutboundBindIpAddress"),
      prop<&ClsSshTunnel::get_OutboundBindPort, &ClsSshTunnel::put_OutboundBindPort>("OutboundBindPort"),
      prop<&ClsSshTunnel::get_PreferIpv6, &ClsSshTunnel::put_PreferIpv6>("PreferIpv6"),
      prop<&ClsSshTunnel::get_TcpNoDelay, &ClsSshTunnel::put_TcpNoDelay>("TcpNoDelay"),
      prop<&ClsSshTunnel::get_TunnelLog, &ClsSshTunnel::put_TunnelLog>("TunnelLog"),
      prop<&ClsSshTunnel::get_TunnelLogPath, &ClsSshTunnel::put_TunnelLogPath>("TunnelLogPath"),
      prop<&ClsSshTunnel::get_UncommonOptions, &ClsSshTunnel::put_UncommonOptions>("UncommonOptions"),
      method<&ClsSshTunnel::AuthenticatePk>("AuthenticatePk"),
      method<&ClsSshTunnel::AuthenticatePw>("AuthenticatePw"),
      method<&ClsSshTunnel::AuthenticatePwPk>("AuthenticatePwPk"),
      method<&ClsSshTunnel::AuthenticateSecPw>("AuthenticateSecPw"),
      method<&ClsSshTunnel::AuthenticateSecPwPk>("AuthenticateSecPwPk"),
      method<&ClsSshTunnel::BeginAccepting>("BeginAccepting"),
      method<&ClsSshTunnel::CloseTunnel>("CloseTunnel"),
      method<&ClsSshTunnel::Connect>("Connect"),
      method<&ClsSshTunnel::ConnectThroughSsh>("ConnectThroughSsh"),
      method<&ClsSshTunnel::DisconnectAllClients>("DisconnectAllClients"),
      method<&ClsSshTunnel::GetCurrentState>("GetCurrentState"),
      answer<&ClsSshTunnel::IsSshConnected>("IsSshConnected"),
      method<&ClsSshTunnel::StopAccepting>("StopAccepting"),
  };
};
static const Register<JsSshTunnel> registration("SshTunnel");

}  // namespace tolvane::binding
