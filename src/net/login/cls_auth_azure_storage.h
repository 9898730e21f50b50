// The public class AuthAzureStorage: the settings of requests that are signed with a storage account's key. Any thread
// may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

/// How `Rest` signs requests for Azure Storage: see `Rest.SetAuthAzureStorage`.
class ClsAuthAzureStorage : public ClsBase {
 public:
  ClsAuthAzureStorage() { m_accessKey.setSecureX(true); }
  static ClsAuthAzureStorage* createNew();  // null when memory runs out

  /// The key of the account.
  void get_AccessKey(XString& out) { get(m_accessKey, out); }
  void put_AccessKey(const XString& text) { put(text, m_accessKey); }
  /// The name of the account.
  void get_Account(XString& out) { get(m_account, out); }
  void put_Account(const XString& text) { put(text, m_account); }
  /// `SharedKey` or `SharedKeyLite`.
  void get_Scheme(XString& out) { get(m_scheme, out); }
  void put_Scheme(const XString& text) { put(text, m_scheme); }
  /// `Blob`, `Queue`, `File` or `Table`.
  void get_Service(XString& out) { get(m_service, out); }
  void put_Service(const XString& text) { put(text, m_service); }
  /// The version of the service, such as `2014-02-14`.
  void get_XMsVersion(XString& out) { get(m_xMsVersion, out); }
  void put_XMsVersion(const XString& text) { put(text, m_xMsVersion); }

 private:
  void get(const XString& from, XString& out);
  void put(const XString& text, XString& to);

  XString m_accessKey, m_account, m_scheme, m_service, m_xMsVersion{"2014-02-14"};
};

}  // namespace tolvane
