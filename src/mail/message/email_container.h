// An e-mail of a bundle in its cheapest form: the bytes of the message until somebody wants more. For searching and
// sorting only its header is read, once; the e-mail itself is made when it is asked for, and takes the place of the
// bytes. The bundle's lock guards it.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/object/ref.h"
#include "mail/message/cls_email.h"

namespace tolvane {

// What a mail client has learned of a message, as header fields of the module's own. Where a message comes with such
// fields, they count for nothing.
using ClientFields = std::vector<std::pair<std::string, std::string>>;

class _clsEmailContainer : public TolvaneObject {
 public:
  // These replace all that is there. A text is UTF-8; other bytes are read as their header says.
  void setMimeText(StringBuffer& text);  // these two take the memory of their argument
  void setReceived(DataBuffer& mime, ClientFields fields);
  void setEmailObject(Ref<ClsEmail> email);
  void setBccAddresses(ClsEmail& email);  // which are in no message; takes the lock of the e-mail

  // Null when memory runs out, or with the reason in the log. All callers get the same object.
  Ref<ClsEmail> getFromEmailContainer(SystemCerts& certs, LogBase& log);
  Ref<ClsEmail> getHeaderOrFullEmail(SystemCerts& certs, LogBase& log);

 private:
  void clear();
  Ref<ClsEmail> make(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log) const;

  DataBuffer m_mime;
  bool m_isText = false, m_isReceived = false;
  ClientFields m_fields;
  std::vector<std::pair<std::string, std::string>> m_bcc;  // names and addresses
  Ref<ClsEmail> m_email, m_headerEmail;
};

}  // namespace tolvane
