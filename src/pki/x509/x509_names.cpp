/*
 * Turns the DER of an X.500 name into display text, into a canonical form for comparison, and
 * finds single attributes in it. Each walk goes from the outer sequence to its sets and from a set
 * to its attributes, each a type with a value. For display, the type goes through one name table
 * and the value through appendAsnText(), which quotes nothing; quoting is added per attribute. For
 * comparison, values are decoded to UTF-8 and folded, and the attributes of a set are sorted. The
 * same table, read the other way, turns a typed attribute name back into OID octets.
 */
#include "pki/x509/x509_names.h"

#include <algorithm>
#include <vector>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/string/cstring.h"
#include "core/string/string_buffer.h"
#include "core/string/text_view.h"
#include "pki/asn1/der_parts.h"
#include "text/unicode.h"

namespace tolvane {

namespace {

struct AttributeName {
  OidBytes oid;
  const char* name;
  const char* nameInMode3 = nullptr;  // those that have one are written as numbers in modes 1 and 2
};

constexpr AttributeName kAttributeNames[] = {
    {kOidCommonName, "CN"},
    {kOidUnit, "OU"},
    {kOidOrganization, "O"},
    {kOidCountry, "C"},
    {kOidLocality, "L"},
    {kOidState, "ST"},
    {"2.5.4.9", "STREET"},
    {"2.5.4.17", "PostalCode"},
    {"2.5.4.4", "SN"},
    {"2.5.4.13", "Description"},
    {"2.5.4.14", "SearchGuide"},
    {"2.5.4.15", "BusinessCategory"},
    {"2.5.4.16", "PostalAddress"},
    {"2.5.4.18", "PostOfficeBox"},
    {"2.5.4.19", "PhysicalDeliveryOfficeName"},
    {"2.5.4.20", "TelephoneNumber"},
    {"2.5.4.23", "FaxNumber"},
    {"2.5.4.42", "G"},
    {"0.9.2342.19200300.100.1.25", "DC"},
    {kOidEmail, "E", "E"},
    {kOidSerialNumber, "SERIALNUMBER", "SERIALNUMBER"},
    {"2.5.4.12", "Title", "T"},
};

// Returns whether the value that follows is written in hexadecimal.
bool appendAttributeName(std::string_view oid, unsigned mode, StringBuffer& out) {
  const AttributeName* const found = std::ranges::find_if(kAttributeNames, [&](auto& row) { return oid == row.oid; });
  const bool known = found != std::end(kAttributeNames);
  if (known && !(found->nameInMode3 && (mode == 1 || mode == 2))) {
    out.append(mode == 3 && found->nameInMode3 ? found->nameInMode3 : found->name);
    return false;
  }
  if (mode != 1) out.append("OID.");
  oidToText(oid, out);
  // A type missing from the table is written as "OID." and its number, with its value as plain
  // text, except in mode 1, where the value is hexadecimal too.
  return known || mode == 1;
}

// Empty text passes, and so does a NUL, which counts as a single-byte character here.
bool isUtf8(std::string_view text) {
  for (size_t i = 0; i < text.size();) {
    const int length = uint8_t(text[i]) < 0x80 ? 1 : wellFormedUtf8At(text.data() + i, text.size() - i);
    if (length == 0) return false;
    i += size_t(length);
  }
  return true;
}

// Of Latin-1, UTF-16 or UTF-32, big-endian. EncodingConvert leaves out NULs and damage, so that two names become one.
std::string utf8OfUnits(std::string_view bytes, size_t width) {
  constexpr uint32_t kHighSurrogate = 0xD800, kLowSurrogate = 0xDC00, kPerHalf = 0x400;
  constexpr uint32_t kFirstOfPairs = 0x10000, kLastCharacter = 0x10FFFF, kReplacement = 0xFFFD;
  // A unit that is cut off by the end of the bytes reads as U+FFFD. That also makes it safe to
  // look one unit ahead: 0xFFFD lies outside the low surrogates, so the last unit never pairs with
  // it.
  const auto unitAt = [&](size_t at) {
    if (at + width > bytes.size()) return kReplacement;
    uint32_t unit = 0;
    for (const uint8_t byte : bytes.substr(at, width)) unit = unit << 8 | byte;
    return unit;
  };
  std::string text;
  for (size_t at = 0; at < bytes.size(); at += width) {
    uint32_t character = unitAt(at);
    // The subtractions are unsigned, so a unit below the range wraps to a huge number and one
    // comparison checks both ends. D83D DE00 gives high 0x3D and low 0x200, hence 0x10000 + 0xF400
    // + 0x200 = 0x1F600.
    if (const uint32_t high = character - kHighSurrogate, low = unitAt(at + width) - kLowSurrogate;
        high < kPerHalf && low < kPerHalf) {
      character = kFirstOfPairs + high * kPerHalf + low;
      // The low half is used up as well; the step of the loop covers only the high one.
      at += width;
    } else if (high < 2 * kPerHalf || character > kLastCharacter) {
      // A surrogate without its partner, or a number beyond Unicode, stays visible as U+FFFD
      // instead of vanishing.
      character = kReplacement;
    }
    uint8_t sequence[4];
    uint32_t length;
    utf8EncodeCodePoint(character, sequence, length);
    text.append(sequence, sequence + length);
  }
  return text;
}

// An unreadable name gives a default reader, so it looks the same as one without sets. A caller
// that must tell them apart has to read the sequence itself, as comparableName() does.
DerReader setsOf(std::string_view name) {
  DerReader reader(name, DerReader::Ber);
  DerItem sequence;
  return reader.read(AsnTag::Sequence, sequence) ? reader.inside(sequence) : DerReader();
}

// False for a set that is damaged.
template <class Visit>
bool forEachAttributeOf(const DerItem& set, Visit visit) {
  // Attributes ahead of the damage have already been visited when false is returned, so a caller
  // that needs all or nothing must discard what it gathered.
  DerReader attributes(set.content, DerReader::Ber);
  for (DerItem attribute, type, value; attributes.read(AsnTag::Sequence, attribute);) {
    DerReader parts = attributes.inside(attribute);
    if (!parts.read(AsnTag::Oid, type) || !parts.next(value)) return false;
    visit(type.content, value);
  }
  return attributes.atEnd();
}

// "  Example   Inc " becomes "example inc". Letters outside ASCII keep their case.
std::string folded(std::string_view text) {
  std::string folded;
  for (const char c : trimmedView(text)) {
    if (!isTextSpace(c)) {
      folded += asciiLower(c);
    } else if (!folded.ends_with(' ')) {
      folded += ' ';
    }
  }
  return folded;
}

}  // namespace

// The two wide types have a fixed width per unit. For all others the bytes decide: valid UTF-8 is
// kept, anything else is read as Latin-1, so a lone E9 becomes C3 A9.
std::string asnStringAsUtf8(const DerItem& string) {
  if (string.is(AsnTag::BmpString)) return utf8OfUnits(string.content, 2);
  if (string.is(AsnTag::UniversalString)) return utf8OfUnits(string.content, 4);
  // Issuers put UTF-8 or Latin-1 into the 8-bit types, T61String included.
  return isUtf8(string.content) ? std::string(string.content) : utf8OfUnits(string.content, 1);
}

void appendAsnText(const DerItem& value, StringBuffer& out) {
  const std::string_view bytes = value.content;
  if (value.constructed) return;
  if (value.is(AsnTag::OctetString)) {
    out.appendBase64(bytes.data(), bytes.size());
  } else if (value.is(AsnTag::Integer) || (value.is(AsnTag::BitString) && !bytes.empty())) {
    // The bool serves as the offset: 1 for a bit string, 0 for an integer. An empty bit string
    // must not get here, as substr(1) would throw.
    const std::string_view number = bytes.substr(value.is(AsnTag::BitString));  // without the count of unused bits
    DataBuffer::encodeBytes("hex", number.data(), number.size(), out);
  } else if (value.is(AsnTag::Oid)) {
    oidToText(bytes, out);
  } else {
    for (const char c : asnStringAsUtf8(value)) c ? out.appendChar(c) : out.append("\\00");
  }
}

// What RFC 4514 wants to be escaped.
static bool isSyntax(std::string_view text) {
  // The comma is missing here because the caller tests for it in every format.
  return text.find_first_of("+;<>\"\\") != text.npos || text.starts_with('#') || text.starts_with(' ') ||
         text.ends_with(' ');
}

static void appendAttributeText(std::string_view oid, const DerItem& value, const NameFormat& format,
                                StringBuffer& out) {
  if (format.includeNames) {
    const bool inHex = appendAttributeName(oid, format.mode, out);
    out.appendChar('=');
    if (inHex) {
      out.appendChar('#');
      // The whole encoding is written, with tag and length: 0c 02 44 72 is a UTF8String of two
      // bytes, "Dr".
      for (const uint8_t byte : value.whole) out.appendChar2(kHexLower[byte >> 4], kHexLower[byte & 15]);
      return;
    }
  }
  StringBuffer text;
  appendAsnText(value, text);
  // Decided on the text before it is escaped. Without `escaped` only a comma leads to quotes.
  const bool quoted = text.view().find(',') != std::string_view::npos || (format.escaped && isSyntax(text.view()));
  if (format.escaped) {
    // Backslashes go first. In the other order, the backslash put before a quotation mark would
    // itself be doubled.
    text.replaceAllOccurrences("\\", "\\\\");
    text.replaceAllOccurrences("\"", "\\\"");
  }
  if (quoted) out.appendChar('"');
  out.append(text.view());
  if (quoted) out.appendChar('"');
}

// Writes the attributes as they are read, so those ahead of a damaged one stay in `out` when the
// set is refused. An attribute without a value is skipped.
bool appendRdnText(const DerItem& set, const NameFormat& format, StringBuffer& out, LogBase& log) {
  if (!set.is(AsnTag::Set)) return refuse("DistinguishedName: Expected set.", log);
  if (set.content.empty()) return refuse("DistinguishedName is empty.", log);
  DerReader attributes(set.content, DerReader::Ber);
  const char* separator = ", ";
  for (DerItem attribute, type, value; !attributes.atEnd();) {
    if (!attributes.read(AsnTag::Sequence, attribute)) return refuse("DistinguishedName: Expected sequence.", log);
    DerReader parts = attributes.inside(attribute);
    if (!parts.read(AsnTag::Oid, type)) return refuse("DistinguishedName: Expected oid.", log);
    if (!parts.next(value)) continue;
    // Text already in `out` counts as an earlier set, so the first attribute follows it after ", "
    // and the further ones of this set after " + ".
    if (!out.isEmpty()) out.append(separator);
    appendAttributeText(type.content, value, format, out);
    separator = " + ";
  }
  return true;
}

// A refused set does not stop the walk; the next ones are still written.
void appendNameText(std::string_view name, const NameFormat& format, StringBuffer& out, LogBase& log) {
  DerReader sets = setsOf(name);
  std::vector<DerItem> postponed;
  for (DerItem set; sets.next(set);) {
    if (format.reversed) {
      postponed.push_back(set);
    } else {
      appendRdnText(set, format, out, log);
    }
  }
  // Taken from the back, so C, O, CN comes out as CN, O, C. The attributes inside one set keep
  // their order.
  for (; !postponed.empty(); postponed.pop_back()) appendRdnText(postponed.back(), format, out, log);
}

bool findRdnAttribute(const DerItem& set, std::string_view oid, DerItem& value) {
  DerReader attributes(set.content, DerReader::Ber);
  for (DerItem attribute, type; attributes.read(AsnTag::Sequence, attribute);) {
    DerReader parts = attributes.inside(attribute);
    if (parts.read(AsnTag::Oid, type) && type.content == oid && parts.next(value)) return true;
  }
  return false;
}

bool findNameAttribute(std::string_view name, std::string_view oid, DerItem& value) {
  DerReader sets = setsOf(name);
  for (DerItem set; sets.next(set);) {
    if (findRdnAttribute(set, oid, value)) return true;
  }
  return false;
}

// Goes on after a damaged set, of which only the attributes ahead of the damage are visited.
void forEachNameAttribute(std::string_view name,
                          const std::function<void(std::string_view oid, const DerItem& value)>& visit) {
  DerReader sets = setsOf(name);
  for (DerItem set; sets.next(set);) forEachAttributeOf(set, visit);
}

// Each attribute becomes a sequence of its type and its folded value as octets, so the string type
// no longer matters. The sets keep their order and get no outer sequence, whose length would spoil
// the comparison of beginnings. An empty name gives an empty string, not nothing.
std::optional<std::string> comparableName(std::string_view name) {
  DerItem set;
  if (!DerReader(name, DerReader::Ber).read(AsnTag::Sequence, set)) return {};
  std::string result;
  DerReader sets = setsOf(name);
  while (sets.read(AsnTag::Set, set)) {
    std::vector<std::string> attributes;
    const auto add = [&](std::string_view oid, const DerItem& value) {
      attributes.push_back(der::sequence({der::oid(oid), der::octets(folded(asnStringAsUtf8(value)))}));
    };
    if (!forEachAttributeOf(set, add)) return {};
    // The order of attributes within a set carries no meaning, so "CN=Max + SERIALNUMBER=1" must
    // equal its swapped form.
    std::ranges::sort(attributes);
    std::string members;
    for (const std::string& attribute : attributes) members += attribute;
    if (!members.empty()) result += der::set({members});
  }
  // Anything left over means that a member was not a readable set, and then the whole name has no
  // comparable form.
  return sets.atEnd() ? std::optional(result) : std::nullopt;
}

// Equal bytes are enough, even if they cannot be read. Otherwise an unreadable name equals
// nothing: the test of `comparable` keeps two empty optionals from passing as equal.
bool isSameName(std::string_view a, std::string_view b) {
  if (a == b) return true;
  const std::optional<std::string> comparable = comparableName(a);
  return comparable && comparable == comparableName(b);
}

// Keys that differ only in ASCII case or spacing are one key to a NameMap, so a second spelling
// finds the entry of the first.
bool NameOrder::operator()(std::string_view a, std::string_view b) const { return folded(a) < folded(b); }

// "S" is a second spelling of ST that the table lacks. A name that is not in the table must be a
// dotted number, with or without "OID."; oidFromDottedText() turns down the rest, such as "Foo".
bool attributeTypeOf(std::string_view name, DataBuffer& out) {
  out.clear();
  if (sameNoCase(name, "S")) name = "ST";
  const auto isNamed = [=](const AttributeName& row) {
    return sameNoCase(name, row.name) || (row.nameInMode3 && sameNoCase(name, row.nameInMode3));
  };
  const AttributeName* const found = std::ranges::find_if(kAttributeNames, isNamed);
  if (found != std::end(kAttributeNames)) return out.append(std::string_view(found->oid));
  if (beginsNoCase(name, "OID.")) name.remove_prefix(4);
  return oidFromDottedText(std::string(name).c_str(), out);
}

// The characters are checked before the conversion starts, and a null pointer gives false.
bool oidFromDottedText(const char* text, DataBuffer& out) {
  return text && std::string_view(text).find_first_not_of("0123456789.") == std::string_view::npos &&
         oidFromText(text, out);
}

}  // namespace tolvane
