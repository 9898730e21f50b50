/*
 * Edits an X.500 name as a list of encoded sets and turns names given as text into DER. The only
 * state is m_sets: loadDnDer fills it, setDnField and removeDnField replace, add or drop one
 * entry, and getDer joins the entries again. Encoding goes through DerWriter, which grows toward
 * the front, so whatever comes last in the output is written first. The static functions work on
 * text; dnToDer fills a temporary name from it and lets getDer encode that.
 */
#include "pki/x509/distinguished_name.h"

#include <algorithm>

#include "core/lists/arrays.h"
#include "core/log/refuse.h"
#include "core/string/xstring.h"
#include "pki/asn1/der_writer.h"
#include "pki/x509/x509_names.h"

namespace tolvane {

namespace {

constexpr size_t kMaxSetsShown = 101;

// The item holds slices of `der`, so the string behind it must outlive the item and stay
// unchanged.
DerItem itemOf(std::string_view der) {
  DerItem item;
  DerReader(der, DerReader::Ber).next(item);
  return item;
}

// The parts go in backwards: value, identifier, then the header. `mark` limits the length to this
// attribute when the writer already holds others, as in changedSet.
void writeAttribute(std::string_view oid, AsnTag type, std::string_view value, DerWriter& out) {
  const size_t mark = out.size();
  out.item(type, value);
  out.item(AsnTag::Oid, oid);
  out.header(AsnTag::Sequence, out.size() - mark);
}

std::string newSet(std::string_view oid, AsnTag type, std::string_view value) {
  DerWriter set;
  writeAttribute(oid, type, value, set);
  set.header(AsnTag::Set, set.size());
  return std::string(set.written());
}

// The set with another value in the place of `old`, which lies in it. Its other attributes stay.
std::string changedSet(const DerItem& set, const DerItem& old, std::string_view oid, AsnTag type,
                       std::string_view value) {
  // The loop stops at the attribute that contains `old`: the first whose end lies behind the start
  // of `old`. It compares addresses, so both items must be slices of the same string.
  DerReader attributes(set.content, DerReader::Ber);
  DerItem attribute;
  while (attributes.next(attribute) && attributes.rest().data() <= old.whole.data()) continue;
  DerWriter changed;
  // Back to front: the attributes behind the replaced one, the new one, then those before it.
  changed.bytes(attributes.rest());
  writeAttribute(oid, type, value, changed);
  changed.bytes({set.content.data(), attribute.whole.data()});
  changed.header(AsnTag::Set, changed.size());
  return std::string(changed.written());
}

// Calls visit(name, value) for each attribute of a text, until that returns true.
template <class Visit>
bool anyAttribute(const char* dnText, Visit visit) {
  // Only commas part the text here. An attribute joined by a plus stays in the value: "CN=a + O=b"
  // is one visit with the value "a + O=b", which dnToDer takes apart.
  ExtPtrArraySb parts;
  parts.ownsObjects = true;
  StringBuffer(dnText).split(parts, ',', true, true);
  for (int i = 0; i < parts.getSize(); i++) {
    StringBuffer name, value;
    parts.sbAt(i)->splitAtEquals(name, value, true);
    if (visit(name, value)) return true;
  }
  return false;
}

// The order of the tests matters: text beyond ASCII is UTF-8 whatever the attribute. Thus "US" as
// a country is printable, "a@b" is IA5 and "Example" as an organization is UTF-8.
AsnTag stringTypeFor(std::string_view type, const StringBuffer& value) {
  constexpr OidBytes kDomainComponent("0.9.2342.19200300.100.1.25");
  if (!value.is7bit()) return AsnTag::Utf8String;
  if (type == kDomainComponent || value.containsAnyOf("@&")) return AsnTag::Ia5String;
  return type == kOidCountry ? AsnTag::PrintableString : AsnTag::Utf8String;
}

// Where a further attribute of the same set follows, as in "CN=a + O=b"; npos: none does.
size_t findPlus(std::string_view value) {
  DataBuffer type;
  // A plus counts only if a known attribute name and "=" follow. In "a + b + O=c" the first one is
  // followed by "b + O", which is no such name, so the search goes on and returns 5.
  for (size_t plus = value.find(" + "); plus != value.npos; plus = value.find(" + ", plus + 1)) {
    const std::string_view next = value.substr(plus + 3);
    if (const size_t equals = next.find('='); equals != next.npos && attributeTypeOf(next.substr(0, equals), type))
      return plus;
  }
  return value.npos;
}

}  // namespace

bool DistinguishedName::loadDnDer(std::string_view der) {
  m_sets.clear();
  DerReader reader(der, DerReader::Ber);
  DerItem item;
  if (!reader.read(AsnTag::Sequence, item)) return false;
  // The sets are copied, so `der` may go away afterwards. The loop also ends at a damaged item,
  // hence the look at failed(): half a name is not kept.
  for (reader = reader.inside(item); reader.next(item);) m_sets.emplace_back(item.whole);
  if (reader.failed()) m_sets.clear();
  return !reader.failed();
}

bool DistinguishedName::getDer(DataBuffer& out) const {
  DerWriter name;
  // Last set first, because the writer grows toward the front. An empty name gives an empty
  // sequence.
  for (auto set = m_sets.rbegin(); set != m_sets.rend(); ++set) name.bytes(*set);
  name.header(AsnTag::Sequence, name.size());
  return name.appendTo(out);
}

void DistinguishedName::toDnString(XString& out, LogBase& log) const {
  if (m_sets.empty()) log.LogError("Nothing in DistinguishedName");
  for (size_t i = 0; i < std::min(m_sets.size(), kMaxSetsShown); i++)
    appendRdnText(itemOf(m_sets[i]), {}, out.getUtf8Sb_rw(), log);
}

// `value` becomes a slice of a string in m_sets and is valid only until m_sets changes.
size_t DistinguishedName::find(std::string_view oidOctets, DerItem& value) const {
  size_t index = 0;
  while (index < m_sets.size() && !findRdnAttribute(itemOf(m_sets[index]), oidOctets, value)) index++;
  return index;
}

bool DistinguishedName::getAttributeByOid(const char* oid, StringBuffer& out) const {
  out.clear();
  DataBuffer octets;
  DerItem value;
  if (!oidFromDottedText(oid, octets) || find(octets.view(), value) == m_sets.size()) return false;
  appendAsnText(value, out);
  return true;
}

bool DistinguishedName::setDnField(const char* oid, AsnTag type, std::string_view value, LogBase& log) {
  DataBuffer octets;
  if (!oidFromDottedText(oid, octets)) {
    log.LogError("This is not an object identifier.");
    log.LogData("oid", oid ? oid : "");
    return false;
  }
  DerItem old;
  // An empty value counts as white space too. Removing an attribute that is not there still
  // succeeds.
  if (value.find_first_not_of(" \t\r\n") == std::string_view::npos) {
    removeDnField(oid);
  } else if (const size_t index = find(octets.view(), old); index < m_sets.size()) {
    // `old` points into the string that is replaced here; changedSet has finished its copy before
    // the assignment.
    m_sets[index] = changedSet(itemOf(m_sets[index]), old, octets.view(), type, value);
  } else {
    m_sets.push_back(newSet(octets.view(), type, value));
  }
  return true;
}

void DistinguishedName::removeDnField(const char* oid) {
  DataBuffer octets;
  DerItem value;
  if (!oidFromDottedText(oid, octets)) return;
  const size_t index = find(octets.view(), value);
  if (index < m_sets.size()) m_sets.erase(m_sets.begin() + ptrdiff_t(index));
}

bool DistinguishedName::getDnPart(const char* dnText, const char* name, StringBuffer& out) {
  out.clear();
  return anyAttribute(dnText, [&](const StringBuffer& found, const StringBuffer& value) {
    return found.equals(name) && out.setStringSb(value);
  });
}

bool DistinguishedName::normalizeDn(const char* dnText, StringBuffer& out) {
  // Built apart from `out`, which changes only at the end. Of a repeated attribute the first is
  // taken, and attributes other than these six are dropped.
  StringBuffer normal, value;
  for (const char* name : {"CN", "O", "OU", "L", "ST", "C"}) {
    if (!getDnPart(dnText, name, value)) continue;
    if (!normal.isEmpty()) normal.appendChar(',');
    normal.append3(name, "=", value.getString());
  }
  out.takeSb(normal);
  return !out.isEmpty();
}

void DistinguishedName::stripAttrNames(const char* dnText, StringBuffer& out) {
  out.setString(dnText);
  // "DC=" must come before "C=", which is its tail: otherwise "DC=a" would become "Da".
  for (const char* name : {"CN=", "ST=", "OU=", "SN=", "DC=", "SERIALNUMBER=", "C=", "S=", "E=", "L=", "O="})
    out.replaceFirstOccurrence(name, "");
}

bool DistinguishedName::dnToDer(const char* dnText, DataBuffer& out, LogBase& log) {
  DistinguishedName result;
  out.clear();
  DataBuffer type;
  const bool isUnknown = anyAttribute(dnText, [&](const StringBuffer& name, const StringBuffer& value) {
    std::vector<std::string> attributes;
    std::string_view title = name.view(), rest = value.view();
    // Each round encodes one attribute of the set. For "CN=a + O=b" the first has title "CN" and
    // text "a"; then `rest` moves past the plus, and the second has "O" and "b".
    while (attributeTypeOf(title, type)) {
      const size_t plus = findPlus(rest);
      const StringBuffer text(rest.substr(0, plus));
      DerWriter attribute;
      writeAttribute(type.view(), stringTypeFor(type.view(), text), text.view(), attribute);
      attributes.emplace_back(attribute.written());
      if (plus == rest.npos) {
        // DER wants the members of a set in ascending order of their bytes; sorting them in
        // descending order gives that once they are written backwards.
        std::ranges::sort(attributes, std::greater<>());  // the writer begins at the end
        DerWriter set;
        for (const std::string& one : attributes) set.bytes(one);
        set.header(AsnTag::Set, set.size());
        result.m_sets.emplace_back(set.written());
        return false;
      }
      rest.remove_prefix(plus + 3);
      title = rest.substr(0, rest.find('='));
      rest.remove_prefix(title.size() + 1);
    }
    log.LogDataSb("dnAttr", name);
    log.LogDataSb("dnValue", value);
    // True ends the walk and marks the text as unknown, so `out` stays empty.
    return !refuse("Unrecognized distinguished name attribute.", log);
  });
  return !isUnknown && result.getDer(out);
}

}  // namespace tolvane
