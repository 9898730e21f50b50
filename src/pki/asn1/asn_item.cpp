#include "pki/asn1/asn_item.h"

#include <algorithm>
#include <new>

#include "core/log_base.h"
#include "core/string_buffer.h"
#include "crypto/bignum/mp_int.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

AsnItem* AsnItem::createNewObject() { return new (std::nothrow) AsnItem; }

void AsnItem::clear() {
  for (AsnItem* const child : m_children) delete child;
  m_children.clear();
  m_bytes.secureClear();
  m_constructed = false;
  m_tagClass = 0;
  m_tag = m_bitCount = 0;
}

bool AsnItem::makeConstructed(uint8_t tagClass, uint32_t tag) {
  clear();
  m_constructed = true;
  m_tagClass = tagClass;
  m_tag = tag;
  return true;
}

bool AsnItem::setPrimitive(uint8_t tagClass, uint32_t tag, std::string_view bytes) {
  clear();
  m_tagClass = tagClass;
  m_tag = tag;
  return m_bytes.append(bytes);
}

bool AsnItem::setBits(std::string_view bytes, uint32_t bitCount) {
  if (bytes.size() != (uint64_t(bitCount) + 7) / 8 || !setPrimitive(0, 3, bytes)) return false;
  m_bitCount = bitCount;
  if (bitCount % 8) m_bytes.getData()[bytes.size() - 1] &= uint8_t(0xFF00 >> bitCount % 8);
  return true;
}

bool AsnItem::appendItem(AsnItem* child) {
  if (!child || !m_constructed) return false;
  m_children.push_back(child);
  return true;
}

bool AsnItem::appendPrimitive(uint32_t tag, std::string_view bytes) {
  AsnItem* const child = createNewObject();
  if (child && child->setPrimitive(0, tag, bytes) && appendItem(child)) return true;
  delete child;
  return false;
}

bool AsnItem::appendOid(const Oid& oid) {
  StringBuffer text;
  DataBuffer octets;
  oid.appendDottedText(text);
  return oidFromText(text.view(), octets) && appendPrimitive(6, octets.view());
}

bool AsnItem::appendInteger(const mp_int& value, LogBase& log) {
  DataBuffer bytes;
  bytes.setSecureFlag(true);
  if (value.isZero() || value.bit(size_t(mp_int::countBits(value) + 7) / 8 * 8 - 1)) bytes.appendChar(0);
  if (!mp_int::appendUnsignedBytes(value, bytes) || !appendPrimitive(2, bytes.view())) return false;
  if (value.isNegative()) log.LogInfo("AsnItem: Appending negative number.");
  return !value.isNegative();
}

bool AsnItem::toMpInt(mp_int& out) const {
  return mp_int::loadUnsignedBytes(out, m_bytes.getData(), m_bytes.getSize());
}

void AsnItem::getOidStr(StringBuffer& out) const {
  if (m_tag != 6 && m_tag != 13) {
    out.append("NOT AN OID");
  } else {
    oidToText(m_bytes.view(), out, m_tag == 13);
  }
}

// DER compares the members of a SET as if the shorter one went on with zeros.
static bool derLess(const std::string& a, const std::string& b) {
  const size_t common = std::min(a.size(), b.size());
  if (const int order = a.compare(0, common, b, 0, common)) return order < 0;
  return b.find_first_not_of('\0', common) != b.npos;
}

bool AsnItem::encode(DerWriter& out) const {
  const size_t mark = out.size();
  if (m_constructed && is(17) && m_children.size() > 1) {
    std::vector<std::string> members;
    for (const AsnItem* const child : m_children) {
      if (child->m_tag != m_children[0]->m_tag || !child->encode(out)) return false;
      members.emplace_back(out.since(mark));
      out.dropSince(mark);
    }
    std::stable_sort(members.begin(), members.end(), derLess);
    for (auto member = members.rbegin(); member != members.rend(); ++member) out.bytes(*member);
  } else if (m_constructed) {
    for (auto child = m_children.rbegin(); child != m_children.rend(); ++child) {
      if (!(*child)->encode(out)) return false;
    }
  } else if (is(1)) {
    out.octet(bytes().empty() || bytes()[0] == 0 ? 0 : 0xFF);
  } else if (m_tagClass == 0 && (m_tag == 0 || m_tag > 23)) {
    return false;
  } else {
    out.bytes(bytes());
    if (is(3)) out.octet(uint8_t(-m_bitCount & 7));
  }
  out.length(out.size() - mark);
  out.identifier(AsnClass(m_tagClass), m_constructed, m_tag);
  return true;
}

bool AsnItem::encodeDer(DataBuffer& out) const {
  DerWriter writer;
  return encode(writer) && writer.appendTo(out);
}

}  // namespace tolvane
