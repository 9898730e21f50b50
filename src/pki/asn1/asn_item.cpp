#include "pki/asn1/asn_item.h"

#include <new>

#include "core/string_buffer.h"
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
  if (bytes.size() != (uint64_t(bitCount) + 7) / 8 || !setPrimitive(0, uint32_t(AsnTag::BitString), bytes))
    return false;
  m_bitCount = bitCount;
  if (bitCount % 8) m_bytes.getData()[bytes.size() - 1] &= uint8_t(0xFF00 >> bitCount % 8);
  return true;
}

bool AsnItem::appendItem(AsnItem* child) {
  if (!child || !m_constructed) return false;
  m_children.push_back(child);
  return true;
}

void AsnItem::getOidStr(StringBuffer& out) const { oidToText(m_bytes.view(), out, is(AsnTag::RelativeOid)); }

}  // namespace tolvane
