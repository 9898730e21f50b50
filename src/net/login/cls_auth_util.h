// The public class AuthUtil: signatures that one service alone asks for. Any thread may call it.
#pragma once
#include "core/call/cls_base.h"
#include "core/string/xstring.h"

namespace tolvane {

class ClsAuthUtil : public ClsBase {
 public:
  static ClsAuthUtil* createNew();  // null when memory runs out

  // The signature, the time that it covers and a new correlation id, as a JSON text.
  bool WalmartSignature(const XString& requestUrl, const XString& consumerId, const XString& privateKeyPem,
                        const XString& requestMethod, XString& json);
};

}  // namespace tolvane
