// E-mails for the tests of their model.
#pragma once
#include <string>

#include "core/log/log_base.h"
#include "mail/message/email2.h"
#include "pki/certstore/system_certs.h"

namespace tolvane {

// "multipart/mixed[text/plain(abc) image/gif(...)]"
inline std::string shapeOf(const Email2& part) {
  // The type comes first, so a part without children gives "text/plain(abc)" and a multipart
  // "multipart/mixed[...]".
  std::string out = part.getContentType();
  if (part.getNumParts() == 0) return out + "(" + std::string(part.getBodyRef().view()) + ")";
  // Children follow in stored order, the first after "[" and later ones after a blank. The call
  // for each child repeats this, so nested multiparts show as nested brackets.
  for (int i = 0; i < part.getNumParts(); ++i) out += (i ? " " : "[") + shapeOf(*part.getPart(i));
  return out + "]";
}

// Members are built in the order of their declaration. createNewEmail uses common and log, so part
// has to stay the last of the three.
struct TestEmail {
  TestEmail() : common(new _qxEmailCommon), part(Email2::createNewEmail(*common, log)) {}
  Email2& operator*() const { return *part; }
  Email2* operator->() const { return part.get(); }

  LogNull log;
  Ref<_qxEmailCommon> common;
  Email2::Part part;
};

// Without certs an empty SystemCerts stands in, as createFromMimeDb takes a reference and needs an
// object.
inline Email2::Part load(std::string_view mime, SystemCerts* certs = nullptr) {
  LogNull log;
  const Ref<_qxEmailCommon> common(new _qxEmailCommon);
  const Ref<SystemCerts> none(new SystemCerts);
  return Email2::createFromMimeDb(*common, mime, true, false, certs ? *certs : *none, log);
}

inline std::string mimeOf(Email2& email, MailForm form = MailForm::Message) {
  LogNull log;
  DataBuffer out;
  email.assembleMimeBodyDb(out, form, log);
  return std::string(out.view());
}

// As the other side gets it.
inline Email2::Part reload(Email2& email) { return load(mimeOf(email)); }

inline void setBody(Email2& email, const char* text, const char* type) {
  LogNull log;
  DataBuffer body;
  body.append(text);
  email.setBody(body, true, type, nullptr, log);
}

inline void addAlternative(Email2& email, const char* text, const char* type) {
  LogNull log;
  DataBuffer body;
  body.append(text);
  email.addAlternativeBody(body, true, type, nullptr, log);
}

}  // namespace tolvane
