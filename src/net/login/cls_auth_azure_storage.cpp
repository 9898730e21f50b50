#include "net/login/cls_auth_azure_storage.h"

namespace tolvane {

ClsAuthAzureStorage* ClsAuthAzureStorage::createNew() { return new (std::nothrow) ClsAuthAzureStorage; }

void ClsAuthAzureStorage::get(const XString& from, XString& out) {
  const CritSecExitor lock(this);
  out.copyFromX(from);
}

void ClsAuthAzureStorage::put(const XString& text, XString& to) {
  const CritSecExitor lock(this);
  to.copyFromX(text);
}

}  // namespace tolvane
