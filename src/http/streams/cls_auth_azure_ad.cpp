#include "http/streams/cls_auth_azure_ad.h"

#include "core/call/waiting_frame.h"
#include "core/log/refuse.h"
#include "http/socket/cls_socket.h"
#include "text/content_coding.h"

namespace tolvane {

ClsAuthAzureAD* ClsAuthAzureAD::createNew() { return new (std::nothrow) ClsAuthAzureAD; }

bool ClsAuthAzureAD::ObtainAccessToken(ClsSocket* connection, ProgressEvent* events) {
  CommandFrame frame(*this, "ObtainAccessToken", events);
  LogBase& log = frame.log;
  if (!frame.begun() || !checkObjectArg(connection, log)) return false;
  bool isComplete = true;
  const auto need = [&](const XString& setting, const char* complaint) {
    if (setting.isEmpty()) isComplete = refuse(complaint, log);
  };
  need(m_clientId, "Missing client id.");
  need(m_clientSecret, "Missing client secret.");
  need(m_resource, "Resource property is empty.");
  need(m_tenantId, "Missing tenant ID.");
  if (!isComplete) return refuse("Missing one or more required property settings.", log);
  if (log.m_verboseLogging) {
    log.LogDataX("tenantId", m_tenantId);
    log.LogDataX("clientId", m_clientId);
    log.LogDataX("resource", m_resource);
  }
  StringBuffer tenant;
  ContentCoding::urlEncode(m_tenantId.getUtf8(), m_tenantId.getSizeUtf8(), tenant);
  const Request request{"login.microsoftonline.com",
                        "/" + std::string(tenant.view()) + "/oauth2/token",
                        {{"client_id", m_clientId.getUtf8()},
                         {"client_secret", m_clientSecret.getUtf8()},
                         {"resource", m_resource.getUtf8()},
                         {"grant_type", "client_credentials"}},
                        "Azure AD access token"};
  return frame.done(obtain(request, *connection, frame.sp, log));
}

}  // namespace tolvane
