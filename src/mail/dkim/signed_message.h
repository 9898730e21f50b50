// The text of a message as DKIM and DomainKeys look at it: its header fields, its body, and both in the forms that are
// signed. It finds the places in one pass and copies no body. The message has CR LF; one more is thought to follow it.
// One thread at a time may use an object.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/lists/text_map.h"

namespace tolvane {

class HashState;
class LogBase;

// NoFws is the form without any blanks that DomainKeys have.
enum class SignedForm : uint8_t { Simple, Relaxed, NoFws };

class SignedMessage {
 public:
  explicit SignedMessage(std::string_view message);  // which stays where it is
  bool hasEnd(LogBase& log) const;                   // false without an empty line behind the header
  // Whether all programs read the same header: it has no CR, LF or NUL alone, and does not begin with an empty line.
  bool hasPlainHeader() const;

  // Whole fields, from the top; nothing when there is none.
  int countHeaderFields(std::string_view name) const;
  std::string_view getNthHeaderField(std::string_view name, int index) const;

  // Append the fields of a list such as "from:to:subject". A name that is listed again takes the next field upwards.
  void appendListedFields(std::string_view names, SignedForm form, std::string& out, LogBase& log) const;
  // All fields below one of this message, and their names as such a list.
  void appendFieldsBelow(std::string_view field, SignedForm form, std::string& out) const;
  std::string namesBelow(std::string_view field) const;
  // Of a wanted list the names that the message has, in its order and in small letters.
  std::string getDomainKeysHdrFieldOrder(std::string_view wanted) const;

  // Adds the body to the hash, or as much of it as the limit allows (0: all). The number of bytes.
  uint64_t hashBody(SignedForm form, uint64_t limit, HashState& hash) const;
  // The fields in their form, and then the body: what DomainKeys sign. A body of nothing but empty lines is none.
  void hashDomainKeyMessage(std::string_view fields, SignedForm form, HashState& hash) const;

 private:
  std::string_view m_header, m_body;  // the body without the empty lines at its end
  bool m_hasEnd;
  std::vector<std::string_view> m_fields;
  TextMap<std::vector<std::string_view>> m_byName;  // in small letters
};

void appendSignedField(std::string_view field, SignedForm form, std::string& out);

// Of a list such as "v=1; a=rsa-sha256; b=..." all that stands between the "=" of the first tag of a name and the next
// ";". Nothing, at a null pointer, when there is no such tag. Names are compared in any letter case.
std::string_view getTagValue(std::string_view tags, std::string_view name);

}  // namespace tolvane
