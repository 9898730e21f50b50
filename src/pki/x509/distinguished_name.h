// An X.500 name that is edited attribute by attribute, and names that are given as text. An object has one owner.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "pki/asn1/der_reader.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;
class XString;

class DistinguishedName {
 public:
  bool loadDnDer(std::string_view der);               // the name is empty after a failure
  bool getDer(DataBuffer& out) const;                 // appends; what was not changed keeps its bytes
  void toDnString(XString& out, LogBase& log) const;  // appends

  // The first attribute of a type, given as a dotted identifier.
  bool getAttributeByOid(const char* oid, StringBuffer& out) const;  // replaces out
  // A missing one is added at the end; a value of white space alone removes it.
  bool setDnField(const char* oid, AsnTag type, std::string_view value, LogBase& log);
  void removeDnField(const char* oid);  // with the other attributes of its set

  // Texts such as `C=US, O="Example, Inc."`. Outputs are replaced.
  static bool getDnPart(const char* dnText, const char* name, StringBuffer& out);
  static bool normalizeDn(const char* dnText, StringBuffer& out);  // CN, O, OU, L, ST and C in this order, no spaces
  static void stripAttrNames(const char* dnText, StringBuffer& out);
  static bool dnToDer(const char* dnText, DataBuffer& out, LogBase& log);  // false for an unknown attribute

 private:
  size_t find(std::string_view oidOctets, DerItem& value) const;  // the index of the set, or their number

  std::vector<std::string> m_sets;  // the DER of each
};

}  // namespace tolvane
