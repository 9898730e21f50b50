// The tree from which the XML form of DER is written. It has one owner, no lock and no reference counts. Unlike Asn1 it
// checks the values that it reads, and joins strings that came in pieces.
#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "core/data_buffer.h"
#include "core/object.h"
#include "pki/asn1/der_reader.h"

namespace tolvane {

class ExtPtrArray;
class LogBase;
class StringBuffer;

class AsnItem : public NonRefCountedObj {
 public:
  AsnItem() { m_bytes.setSecureFlag(true); }
  ~AsnItem() override { clear(); }
  static AsnItem* createNewObject();  // null when memory runs out
  void clear();                       // a primitive universal item with tag 0

  // Building.
  bool makeConstructed(uint8_t tagClass, uint32_t tag);
  bool appendItem(AsnItem* child);  // takes the child over; false for a primitive item
  bool setPrimitive(uint8_t tagClass, uint32_t tag, std::string_view bytes);
  bool setBits(std::string_view bytes, uint32_t bitCount);

  // Reading.
  bool isConstructed() const { return m_constructed; }
  uint8_t getTagClass() const { return m_tagClass; }
  uint32_t getTag() const { return m_tag; }
  bool is(AsnTag tag) const { return m_tagClass == 0 && AsnTag(m_tag) == tag; }
  int numChildren() const { return int(m_children.size()); }
  AsnItem* getChild(int index) const { return size_t(index) < m_children.size() ? m_children[size_t(index)] : nullptr; }
  std::string_view bytes() const { return m_bytes.view(); }  // of a BIT STRING only the bits, packed
  DataBuffer& bytesBuffer() { return m_bytes; }
  void getOidStr(StringBuffer& out) const;  // appends

  // The element of the XML form, which is appended. With a list, contents of 257 bytes and more become DataBuffers in
  // it and the XML has their index; `take` moves them out of the item.
  bool toXml(StringBuffer& out, ExtPtrArray* external, bool take);

 private:
  friend class Der;
  bool toTaggedXml(StringBuffer& out, ExtPtrArray* external, bool take);

  bool m_constructed = false;
  uint8_t m_tagClass = 0;
  uint32_t m_tag = 0;
  uint32_t m_bitCount = 0;
  DataBuffer m_bytes;
  std::vector<AsnItem*> m_children;
};

class ClsXml;

// DER to items, and DER to XML and back.
class Der {
 public:
  // The first item in the bytes, which is the caller's; null when nothing can be decoded.
  static AsnItem* decodeAsn(const void* bytes, size_t n, uint32_t& consumed, LogBase& log);
  // All items up to the first damage, or up to the first constructed one. The list owns them. Null for no bytes, for
  // damage inside an item, and with `strict` for every header that cannot be read.
  static ExtPtrArray* decodeAsnItems(const void* bytes, size_t n, bool strict, bool single, uint32_t& consumed,
                                     LogBase& log);

  static bool der_to_xml(const DataBuffer& der, bool strict, bool single, StringBuffer& out, ExtPtrArray* external,
                         LogBase& log);
  static bool xml_to_der(ClsXml& xml, DataBuffer& out, LogBase& log);  // replaces out
};

}  // namespace tolvane
