// The public class AuthUtil: signatures that one service alone asks for. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

/// Signatures for single services.
class ClsAuthUtil : public ClsBase {
 public:
  static ClsAuthUtil* createNew();  // null when memory runs out

  /// The signature for a request to Walmart, with its time and id, as JSON.
  bool WalmartSignature(const XString& requestUrl, const XString& consumerId, const XString& privateKeyPem,
                        const XString& requestMethod, XString& json);
};

}  // namespace tolvane
