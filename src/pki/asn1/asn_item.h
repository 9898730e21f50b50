// The XML form of ASN.1, and the tree from which it is written. Unlike Asn1 this tree is only read, consists of slices
// of the bytes, and has its values checked. Any thread may call these functions.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "pki/asn1/der_reader.h"

namespace tolvane {

class LogBase;
class StringBuffer;

struct AsnItem {
  AsnClass tagClass = AsnClass::Universal;
  bool constructed = false;
  uint32_t tag = 0;
  std::string_view content{};
  std::vector<AsnItem> children{};  // an OCTET STRING that came in pieces counts as primitive, and has them here

  bool is(AsnTag universalTag) const { return tagClass == AsnClass::Universal && tag == uint32_t(universalTag); }
  bool toXml(StringBuffer& out) const;  // appends the element
};

class Der {
 public:
  // Appends all items up to the first damage, with `single` up to the first constructed one. False when they are
  // nested too deeply, and with `strict` for every header that cannot be read.
  static bool decodeAsnItems(std::string_view bytes, bool strict, bool single, std::vector<AsnItem>& out, LogBase& log);

  // These replace out. Several items at the top are written as one sequence.
  static bool der_to_xml(std::string_view der, bool strict, bool single, StringBuffer& out, LogBase& log);
};

}  // namespace tolvane
