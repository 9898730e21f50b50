// What RSA, DSA and elliptic-curve keys have in common: the attributes that a PKCS#8 file can carry beside the key, and
// the readers of one number in a JSON Web Key or an XML key. A key belongs to one owner.
#pragma once
#include "core/object.h"
#include "core/string_buffer.h"

namespace tolvane {

class Asn1;
class ClsJsonObject;
class ClsXml;
class LogBase;
class mp_int;

class _qxKeyBase : public NonRefCountedObj {
 public:
  // From the "Key Attributes" text before a PEM key, and back into such a text, which is appended.
  bool setKeyAttributes(const char* text, LogBase& log);
  bool keyAttributesToText(StringBuffer& out, LogBase& log) const;
  bool appendKeyAttributes(Asn1& sequence, LogBase& log) const;  // as the last part of a PKCS#8 sequence
  void clearKeyAttributes() { m_attributes.clear(); }
  void copyKeyAttributes(const _qxKeyBase& other) { m_attributes.setString(other.m_attributes.getString()); }

  static bool jwkMemberToMpInt(ClsJsonObject& json, const char* member, mp_int& out, LogBase& log);
  static bool xmlChildToMpInt(ClsXml& xml, const char* tag, mp_int& out, LogBase& log);

 protected:
  StringBuffer m_attributes;  // the attribute set as ASN.1 in XML form; empty when there is none
};

}  // namespace tolvane
