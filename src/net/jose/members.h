// Writes the JSON forms of signed and encrypted objects, whose texts are base64url and need no escapes:
//
//   JoseMembers object(out);
//   object.bytes("payload", payload);
//   object.array("signatures", count, [&](JoseMembers& signature, int32_t i) { ... return true; });
//   return object.end();
//
// After a failure nothing more is written, and end() takes back what was. end(false) does that too.
#pragma once
#include "core/bytes/data_buffer.h"
#include "net/jose/jose.h"

namespace tolvane {

class JoseMembers {
 public:
  explicit JoseMembers(StringBuffer& out) : m_out(out), m_start(out.getSize()) { m_ok = out.appendChar('{'); }

  void text(const char* name, std::string_view value) {
    m_ok = begin(name) && m_out.appendChar('"') && m_out.append(value) && m_out.appendChar('"');
  }
  void bytes(const char* name, const DataBuffer& value) {
    m_ok = begin(name) && m_out.appendChar('"') && appendBase64Url(value.view(), m_out) && m_out.appendChar('"');
  }
  void bytesIfAny(const char* name, const DataBuffer& value) {
    if (!value.isEmpty()) bytes(name, value);
  }
  void header(const char* name, ClsJsonObject* value, LogBase& log) {  // null: none
    if (value) m_ok = begin(name) && value->emitToSb(m_out, log);
  }
  template <class Write>
  void array(const char* name, int32_t count, Write write) {
    m_ok = begin(name) && m_out.appendChar('[');
    for (int32_t i = 0; i < count && m_ok; ++i) {
      m_ok = i == 0 || m_out.appendChar(',');
      JoseMembers element(m_out);
      m_ok = element.end(write(element, i)) && m_ok;
    }
    m_ok = m_ok && m_out.appendChar(']');
  }

  bool end(bool ok = true) {
    if (ok && m_ok && m_out.appendChar('}')) return true;
    m_out.truncateTo(m_start);
    return false;
  }

 private:
  bool begin(const char* name) {
    if (!m_ok || (!m_isFirst && !m_out.appendChar(','))) return false;
    m_isFirst = false;
    return m_out.append3("\"", name, "\":");
  }

  StringBuffer& m_out;
  const uint32_t m_start;
  bool m_ok, m_isFirst = true;
};

}  // namespace tolvane
