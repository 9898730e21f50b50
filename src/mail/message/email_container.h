// An e-mail of a bundle in its cheapest form: the bytes of the message until somebody wants more. For searching and
// sorting only its header is read, once; the e-mail itself is made when it is asked for, and takes the place of the
// bytes. The bundle's lock guards it.
#pragma once
#include <cstdint>
#include <cstring>
#include <initializer_list>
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
// They lie in one text, since a bundle may hold a whole mailbox.
class ClientFields {
 public:
  void add(std::string_view name, std::string_view value) {
    for (const std::string_view text : {name, value}) (m_text += text.substr(0, text.find('\0'))) += '\0';
  }
  template <class Use>
  void forEach(Use use) const {  // gets names and values, which end in a NUL
    for (const char* at = m_text.data(); at < m_text.data() + m_text.size();) {
      const char* const value = at + std::strlen(at) + 1;
      use(at, value);
      at = value + std::strlen(value) + 1;
    }
  }
  void clear() { std::string().swap(m_text); }

 private:
  std::string m_text;
};

// Whose mailbox it is: "joe@mail.example.com", with the port if it is none of the service's own.
std::string mailAccount(std::string_view user, std::string_view host, uint32_t port,
                        std::initializer_list<uint32_t> ownPorts);

class _clsEmailContainer : public TolvaneObject {
 public:
  // These replace all that is there. The first two take the memory of their argument.
  void setReceived(DataBuffer& mime, ClientFields fields);
  void setFromFile(DataBuffer& mime);
  void setEmailObject(Ref<ClsEmail> email);
  bool holds(const ClsEmail& email) const { return m_email.get() == &email; }

  // Null when memory runs out, or with the reason in the log. All callers get the same object.
  Ref<ClsEmail> getFromEmailContainer(SystemCerts& certs, LogBase& log);
  Ref<ClsEmail> getHeaderOrFullEmail(SystemCerts& certs, LogBase& log);
  int64_t heapBytes() const;

 private:
  void clear();
  Ref<ClsEmail> make(const DataBuffer& mime, bool unwrap, SystemCerts& certs, LogBase& log) const;

  DataBuffer m_mime;
  bool m_isFromFile = false;  // not from a server
  ClientFields m_fields;
  Ref<ClsEmail> m_email, m_headerEmail;
};

}  // namespace tolvane
