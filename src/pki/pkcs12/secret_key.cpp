#include "pki/pkcs12/secret_key.h"

#include <algorithm>
#include <iterator>

#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "pki/asn1/der_parts.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

static constexpr struct {
  const char* name;
  OidBytes oid;
} kAlgorithms[] = {{"AES", "2.16.840.1.101.3.4.1"},
                   {"DES", "1.3.14.3.2.7"},
                   {"DESede", "1.3.14.3.2.17"},
                   {"ARCFOUR", "1.2.840.113549.3.4"},
                   {"HmacSHA1", "1.2.840.113549.2.7"},
                   {"HmacSHA224", "1.2.840.113549.2.8"},
                   {"HmacSHA256", "1.2.840.113549.2.9"},
                   {"HmacSHA384", "1.2.840.113549.2.10"},
                   {"HmacSHA512", "1.2.840.113549.2.11"},
                   {"DESede", "1.2.840.113549.3.7"},
                   {"PBEWithMD5AndDES", "1.2.840.113549.1.5.3"}};  // a password: keytool -importpass

bool Pkcs12SecretKey::set(std::string_view algorithm, std::string_view key, LogBase& log) {
  const std::string name(algorithm);
  const auto row = std::ranges::find_if(kAlgorithms, [&](auto& each) { return equalsNoCase(each.name, name.c_str()); });
  if (row == std::end(kAlgorithms))
    return refuse("A PFX has no name for the algorithm of this secret key.", "algorithm", name.c_str(), log);
  DerWriter writer;
  writer.item(AsnTag::OctetString, key);
  writer.bytes(der::sequence({der::oid(row->oid), der::kNull}));
  writer.bytes(der::integer(0));
  writer.header(AsnTag::Sequence, writer.size());
  info.secureClear();
  return writer.appendTo(info);
}

bool Pkcs12SecretKey::get(std::string& algorithm, std::string_view& key, LogBase& log) const {
  DerReader file(info.view(), DerReader::Ber);
  DerItem whole, version, identifier, oid, octets;
  DerReader parts = file.read(AsnTag::Sequence, whole) ? file.inside(whole) : DerReader();
  if (!parts.read(AsnTag::Integer, version) || !parts.read(AsnTag::Sequence, identifier) ||
      !parts.inside(identifier).read(AsnTag::Oid, oid) || !parts.read(AsnTag::OctetString, octets))
    return refuse("The secret key is damaged.", log);
  const auto row = std::ranges::find_if(kAlgorithms, [&](auto& each) { return oid.content == each.oid; });
  if (row == std::end(kAlgorithms)) {
    StringBuffer text;
    oidToText(oid.content, text);
    return refuse("The algorithm of the secret key is not known.", "oid", text, log);
  }
  algorithm = row->name;
  key = octets.content;
  return true;
}

}  // namespace tolvane
