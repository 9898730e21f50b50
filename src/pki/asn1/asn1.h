// An ASN.1 value as a node of a tree: read from BER or DER, looked at, changed, and written again. Certificates and
// messages are read with DerReader instead; this tree is for what gets built or changed, and for scripts.
//
// A node is shared: whoever creates or decodes one has a reference and drops it with decRefCount(), or hands it to
// AppendPart. Any thread may call a node, which takes its own lock; what getAsnPart and its kin return stays the
// parent's.
#pragma once
#include <string_view>
#include <vector>

#include "core/object/object.h"
#include "pki/asn1/der_reader.h"

namespace tolvane {

class ClsXml;
class DataBuffer;
class DerWriter;
class LogBase;
class StringBuffer;
class XString;
class mp_int;

class Asn1 : public RefCountedObject {
 public:
  ~Asn1() override;

  // New nodes; null when memory runs out. Null text and null bytes stand for empty ones.
  static Asn1* createNewObject();  // universal, primitive, tag 0, without content
  static Asn1* newSequence();
  static Asn1* newSet();
  static Asn1* newContextConstructed(uint32_t tag);
  static Asn1* newContextPrimitive(uint32_t tag, const void* bytes, size_t n);
  static Asn1* newNull();
  static Asn1* newBoolean(bool value);
  static Asn1* newInteger(int64_t value);
  static Asn1* newUnsignedInteger(const void* bytes, size_t n);  // big-endian; null for none
  static Asn1* newSignedInteger(const void* bytes, size_t n);    // the same, in two's complement
  static Asn1* newOctetString(const void* bytes, size_t n);
  static Asn1* newBitString(const void* bytes, size_t n);            // no unused bits
  static Asn1* newOid(const char* text);                             // null for a text that is no identifier
  static Asn1* newText(AsnTag tag, const char* utf8, LogBase& log);  // as textToContent makes it
  static Asn1* newUtcTime(const char* text);  // the text as it is; now, when it has 4 characters or fewer
  static Asn1* newUtcTimeNow();

  // A text as the content of a type of string, and the way back to UTF-8. Both append. False when the type can't hold
  // the whole text.
  static bool textToContent(AsnTag tag, const char* utf8, DataBuffer& out, LogBase& log);
  bool getContentText(XString& out);

  // The type.
  uint32_t getTag() { return m_tag; }
  uint8_t getTagClass() { return m_tagClass; }  // 0 universal, 1 application, 2 context-specific, 3 private
  bool isPrimitive() { return m_primitive; }
  void setTag(uint8_t tagClass, uint32_t tag);
  // By the tag alone.
  bool isInteger() { return AsnTag(m_tag) == AsnTag::Integer; }
  bool isBitString() { return AsnTag(m_tag) == AsnTag::BitString; }
  bool isOctetString() { return AsnTag(m_tag) == AsnTag::OctetString; }
  bool isOid() { return AsnTag(m_tag) == AsnTag::Oid; }
  bool isSequence() { return AsnTag(m_tag) == AsnTag::Sequence; }

  // Parts of a constructed node.
  bool AppendPart(Asn1* part);  // takes the caller's reference over, unless it fails
  bool deleteAsnPart(int index);
  int numAsnParts();
  Asn1* getAsnPart(int index);
  Asn1* getPartByIndexPath(const char* path);                    // "21": the first part of the second part
  bool getOctetsByIndexPath(const char* path, DataBuffer& out);  // appends
  bool getOidByIndexPath(const char* path, StringBuffer& out);
  bool getPartContent(int index, DataBuffer& out);  // appends
  bool getPartIntValue(int index, uint32_t& out);

  // Content.
  bool getAsnContent(DataBuffer& out);  // appends
  bool setAsnContent(const void* bytes, size_t n);
  bool getBoolValue();
  bool setBoolValue(bool value);
  // Integers are read as unsigned numbers, except by getSignedValue.
  bool getUnsignedInt(uint32_t& out);  // the low 32 bits; false for no content
  uint32_t getIntValue();              // 0 for no content
  int64_t getSignedValue();            // the low 64 bits, with the sign
  bool setIntValue(int64_t value);
  bool getAsnMpInt(mp_int& out);
  bool getOidStr(StringBuffer& out);                    // replaces out
  bool setOid(const char* text);                        // unchanged when it fails
  bool getBitString(DataBuffer& out);                   // the bytes; replaces out
  bool bitStringIntToMpInt(mp_int& out, LogBase& log);  // the INTEGER in a BIT STRING
  bool octetsToMpInt(mp_int& out, LogBase& log);

  // The first item in the bytes with all that it holds, or null. Damage deeper inside is logged, and what came before
  // it is kept.
  static Asn1* DecodeToAsn(const void* bytes, size_t n, uint32_t& consumed, LogBase& log);
  // Appends. The members of a SET keep their order.
  bool EncodeToDer(DataBuffer& out, bool allowIndefinite, LogBase& log);

  // The hashes of an AlgorithmIdentifier for RSA-PSS; what it leaves out has the standard's values.
  bool parseRsaSsaPssParams(uint32_t& hashId, uint32_t& maskHashId, uint32_t& saltLength, LogBase& log);

  // From the XML form (Der::der_to_xml), or null. Elements below the top that stand for no value are left out.
  static Asn1* xmlToAsn(ClsXml& xml, LogBase& log);

 private:
  struct Decoder;
  std::string_view content() const { return {m_size > sizeof m_inline ? m_heap : m_inline, m_size}; }
  void dropContent();
  bool encode(DerWriter& out, bool allowIndefinite, int depth, LogBase& log);
  static Asn1* newPrimitive(AsnTag tag, const void* bytes = nullptr, size_t n = 0);
  static Asn1* newBehindZero(AsnTag tag, const void* bytes, size_t n);
  static Asn1* newNode(AsnClass tagClass, bool primitive, uint32_t tag, const void* bytes = nullptr, size_t n = 0);

  std::vector<Asn1*> m_parts;  // with a reference to each
  uint32_t m_tag = 0;
  uint32_t m_size = 0;  // of the content
  union {
    char m_inline[16] = {};
    char* m_heap;
  };
  uint8_t m_tagClass = 0;
  bool m_primitive = true;
  bool m_indefinite = false;  // read from an item without a length
  bool m_longForm = false;    // read from an item whose length took more than one octet
};

const char* asnTagName(uint32_t tag);  // such as "sequence"; else "unknown"

}  // namespace tolvane
