// X.500 names, given as the DER of a Name, as text. Any thread.
//
// A name is a list of sets of attributes, mostly of one each: `C=US, O="Example, Inc.", CN=Max + SERIALNUMBER=1`.
// Mostly nothing but the comma is escaped, so different names can have the same text: a match proposes a certificate, and only
// its key proves anything.
#pragma once
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "pki/asn1/der_reader.h"
#include "pki/asn1/oid.h"

namespace tolvane {

class DataBuffer;
class StringBuffer;

inline constexpr OidBytes kOidCommonName("2.5.4.3"), kOidSerialNumber("2.5.4.5"), kOidCountry("2.5.4.6"),
    kOidLocality("2.5.4.7"), kOidState("2.5.4.8"), kOidOrganization("2.5.4.10"), kOidUnit("2.5.4.11"),
    kOidEmail("1.2.840.113549.1.9.1");

struct NameFormat {
  bool includeNames = true;  // or the values alone
  bool reversed = false;     // the last set first
  // How attributes outside the core of X.500 are written. 0: "E=a@b", "Title=Dr"; 1: "2.5.4.12=#0c024472";
  // 2: "OID.2.5.4.12=#0c024472"; 3: as 0, with "T=Dr".
  unsigned mode = 0;
  bool escaped = false;  // for readers that take a name apart: all their syntax, and not only the comma
};

// These append. A set that cannot be read is logged and left out.
void appendNameText(std::string_view name, const NameFormat& format, StringBuffer& out, LogBase& log);
bool appendRdnText(const DerItem& set, const NameFormat& format, StringBuffer& out, LogBase& log);
// A value as it is shown: any type of string as UTF-8, other types as in their XML form. A NUL is written `\00`, since
// "bank.example<NUL>.evil.example" must not end at it.
void appendAsnText(const DerItem& value, StringBuffer& out);

std::string asnStringAsUtf8(const DerItem& string);  // with its NULs, to compare it

// The value of the first attribute of a type.
bool findNameAttribute(std::string_view name, std::string_view oid, DerItem& value);
bool findRdnAttribute(const DerItem& set, std::string_view oid, DerItem& value);

// All attributes, also the further ones of a set.
void forEachNameAttribute(std::string_view name,
                          const std::function<void(std::string_view oid, const DerItem& value)>& visit);

// Bytes that are the same for all spellings of a name, whatever its types of string, ASCII case and spaces; those of a
// name below it begin with them. Nothing for a name that cannot be read.
std::optional<std::string> comparableName(std::string_view name);
bool isSameName(std::string_view a, std::string_view b);

// Finds things by the text of a name, in whatever spelling.
struct NameOrder {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};
template <class T>
using NameMap = std::map<std::string, T, NameOrder>;

// The octets of the type that a text form names, such as "CN", "OID.2.5.4.97" or "2.5.4.97", replace `out`. Case does
// not count. False for an unknown name.
bool attributeTypeOf(std::string_view name, DataBuffer& out);

// The octets of an identifier that a script gave, which are appended. It has digits and dots only.
bool oidFromDottedText(const char* text, DataBuffer& out);

}  // namespace tolvane
