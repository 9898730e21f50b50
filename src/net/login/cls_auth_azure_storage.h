// The public class AuthAzureStorage: the settings of requests that are signed with a storage account's key. Any thread
// may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsAuthAzureStorage : public ClsBase {
 public:
  ClsAuthAzureStorage() { m_accessKey.setSecureX(true); }
  static ClsAuthAzureStorage* createNew();  // null when memory runs out

  void get_AccessKey(XString& out) { get(m_accessKey, out); }
  void put_AccessKey(const XString& text) { put(text, m_accessKey); }
  void get_Account(XString& out) { get(m_account, out); }
  void put_Account(const XString& text) { put(text, m_account); }
  void get_Scheme(XString& out) { get(m_scheme, out); }  // "SharedKey" or another
  void put_Scheme(const XString& text) { put(text, m_scheme); }
  void get_Service(XString& out) { get(m_service, out); }  // "Blob", "Queue", "File" or another
  void put_Service(const XString& text) { put(text, m_service); }
  void get_XMsVersion(XString& out) { get(m_xMsVersion, out); }  // of the service
  void put_XMsVersion(const XString& text) { put(text, m_xMsVersion); }

 private:
  void get(const XString& from, XString& out);
  void put(const XString& text, XString& to);

  XString m_accessKey, m_account, m_scheme, m_service, m_xMsVersion{"2014-02-14"};
};

}  // namespace tolvane
