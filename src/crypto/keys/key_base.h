// What RSA, DSA and elliptic-curve keys have in common: the attributes that a PKCS#8 file can carry beside the key, the
// two envelopes that name a key's algorithm, and the readers of one number in a JSON Web Key or an XML key. A key
// belongs to one owner.
#pragma once
#include <string_view>

#include "core/bytes/data_buffer.h"
#include "core/object/object.h"
#include "core/string/string_buffer.h"

namespace tolvane {

class Asn1;
class ClsJsonObject;
class ClsXml;
class DerWriter;
class LogBase;
class mp_int;

class _qxKeyBase : public NonRefCountedObj {
 public:
  // From the "Key Attributes" text before a PEM key, and back into such a text, which is appended.
  bool setKeyAttributes(const char* text, LogBase& log);
  bool keyAttributesToText(StringBuffer& out, LogBase& log) const;
  void readKeyAttributes(Asn1& privateKeyInfo, LogBase& log);  // from there
  void clearKeyAttributes() { m_attributes.clear(); }
  void copyKeyAttributes(const _qxKeyBase& other) { m_attributes.copyFrom(other.m_attributes); }

  // The PrivateKeyInfo of PKCS#8, with the attributes, and the SubjectPublicKeyInfo. `algorithm` is what the
  // AlgorithmIdentifier holds, as DER. Both replace the output and mark it secure.
  bool writePrivateKeyInfo(std::string_view algorithm, std::string_view key, DataBuffer& out) const;
  static bool writePublicKeyInfo(std::string_view algorithm, std::string_view key, DataBuffer& out);
  static void writeInteger(const mp_int& number, DerWriter& writer);

  static bool jwkMemberToMpInt(ClsJsonObject& json, const char* member, mp_int& out, LogBase& log);
  static bool xmlChildToMpInt(ClsXml& xml, const char* tag, mp_int& out, LogBase& log);

 private:
  DataBuffer m_attributes;  // the DER of the [0] item; empty when there is none
};

// The one DER value at the start of some bytes as a tree, for the length of a scope. Null when there is none.
class DecodedAsn {
 public:
  DecodedAsn(std::string_view der, LogBase& log);
  DecodedAsn(const DecodedAsn&) = delete;
  DecodedAsn& operator=(const DecodedAsn&) = delete;
  ~DecodedAsn();

  explicit operator bool() const { return m_node != nullptr; }
  Asn1& operator*() const { return *m_node; }
  Asn1* operator->() const { return m_node; }
  bool appendTo(Asn1& parent) const;  // which keeps the value alive

 private:
  Asn1* m_node;
};

}  // namespace tolvane
