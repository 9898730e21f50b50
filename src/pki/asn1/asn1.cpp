/*
 * Holds ASN.1 values as a tree of reference-counted nodes and writes it out as DER. A primitive
 * node carries octets, a constructed one has a reference to each of its parts. The factories
 * return a node with one reference, which AppendPart hands on to the parent, while the getters for
 * parts only lend a pointer. Encoding goes from the last octet to the first, so that each length
 * is known when its turn comes.
 */
#include "pki/asn1/asn1.h"

#include <string.h>

#include <cstdlib>
#include <new>
#include <string>

#include "core/bytes/data_buffer.h"
#include "core/log/refuse.h"
#include "core/object/ref.h"
#include "core/string/string_buffer.h"
#include "pki/asn1/der_writer.h"
#include "pki/asn1/oid.h"

namespace tolvane {

// As many octets as still show the sign.
static std::string intToDerOctets(int64_t value) {
  // An octet is dropped while the top bit of the next one still tells the sign: 127 becomes 7F,
  // 128 needs 00 80, and -128 is 80 alone.
  int n = sizeof value;
  while (n > 1 && value >> (8 * (n - 1) - 1) == (value < 0 ? -1 : 0)) n--;
  std::string octets;
  while (n--) octets += char(value >> (8 * n));
  return octets;
}

// A tree can be as deep as a script made it, so the parts are released here and not by their parents' destructors.
Asn1::~Asn1() {
  dropContent();
  std::vector<Asn1*> parts = std::move(m_parts);
  while (!parts.empty()) {
    Asn1* const part = parts.back();
    parts.pop_back();
    // A count of 1 means that only this tree holds the part, so its own parts move to the list
    // first and its destructor finds none. A part that others hold keeps them.
    if (part->getRefCount() == 1 && !part->m_parts.empty()) {
      const std::vector<Asn1*> inner = std::move(part->m_parts);
      parts.insert(parts.end(), inner.begin(), inner.end());
    }
    part->decRefCount();
  }
}

void Asn1::dropContent() {
  // m_size alone tells whether the content is in m_heap or in m_inline, so it must change together
  // with them. The heap is wiped before it is freed.
  if (m_size > sizeof m_inline) {
    explicit_bzero(m_heap, m_size);
    free(m_heap);
  }
  explicit_bzero(m_inline, sizeof m_inline);
  m_size = 0;
}

bool Asn1::setAsnContent(const void* bytes, size_t n) {
  const CritSecExitor lock(this);
  // A null pointer means empty content, whatever n says. The new octets are copied before the old
  // ones go, so a failed allocation leaves the node as it was.
  if (!bytes) n = 0;
  if (n > UINT32_MAX) return false;
  char* heap = nullptr;
  char small[sizeof m_inline];
  if (n > sizeof m_inline) {
    heap = static_cast<char*>(malloc(n));
    if (!heap) return false;
    memcpy(heap, bytes, n);
  } else if (n) {
    memcpy(small, bytes, n);  // the bytes may be those that the next line wipes
  }
  dropContent();
  if (heap) {
    m_heap = heap;
  } else if (n) {
    memcpy(m_inline, small, n);
    explicit_bzero(small, sizeof small);
  }
  m_size = uint32_t(n);
  return true;
}

// Factories.

Asn1* Asn1::newNode(AsnClass tagClass, bool primitive, uint32_t tag, const void* bytes, size_t n) {
  auto* const node = new (std::nothrow) Asn1;
  if (!node) return nullptr;
  // This reference belongs to the caller. If the content can't be stored, giving it back below
  // disposes of the node.
  node->incRefCount();
  node->m_tagClass = uint8_t(tagClass);
  node->m_primitive = primitive;
  node->m_tag = tag;
  if (node->setAsnContent(bytes, n)) return node;
  node->decRefCount();
  return nullptr;
}

Asn1* Asn1::newPrimitive(AsnTag tag, const void* bytes, size_t n) {
  return newNode(AsnClass::Universal, true, uint32_t(tag), bytes, n);
}

Asn1* Asn1::createNewObject() { return newNode(AsnClass::Universal, true, 0); }
Asn1* Asn1::newSequence() { return newNode(AsnClass::Universal, false, uint32_t(AsnTag::Sequence)); }
Asn1* Asn1::newSet() { return newNode(AsnClass::Universal, false, uint32_t(AsnTag::Set)); }
Asn1* Asn1::newContextConstructed(uint32_t tag) { return newNode(AsnClass::Context, false, tag); }
Asn1* Asn1::newContextPrimitive(uint32_t tag, const void* bytes, size_t n) {
  return newNode(AsnClass::Context, true, tag, bytes, n);
}
Asn1* Asn1::newNull() { return newPrimitive(AsnTag::Null); }
Asn1* Asn1::newBoolean(bool value) { return newPrimitive(AsnTag::Boolean, value ? "\xFF" : "\0", 1); }
Asn1* Asn1::newOctetString(const void* bytes, size_t n) { return newPrimitive(AsnTag::OctetString, bytes, n); }

Asn1* Asn1::newInteger(int64_t value) {
  const std::string octets = intToDerOctets(value);
  return newPrimitive(AsnTag::Integer, octets.data(), octets.size());
}

// The bytes behind one zero octet.
Asn1* Asn1::newBehindZero(AsnTag tag, const void* bytes, size_t n) {
  // In an INTEGER the zero keeps the sign positive; in a BIT STRING it says that no bits of the
  // last octet are unused.
  DataBuffer content;
  content.setSecureFlag(true);
  if (!content.ensureBuffer(n + 1) || !content.appendChar(0) || !content.append(bytes, n)) return nullptr;
  return newPrimitive(tag, content.getData(), content.getSize());
}

Asn1* Asn1::newUnsignedInteger(const void* bytes, size_t n) {
  if (!bytes || n == 0) return nullptr;
  // A set top bit would read as a minus sign: 80 is stored as 00 80, while 7F stays as it is.
  const bool looksNegative = *static_cast<const uint8_t*>(bytes) & 0x80;
  return looksNegative ? newBehindZero(AsnTag::Integer, bytes, n) : newPrimitive(AsnTag::Integer, bytes, n);
}

Asn1* Asn1::newSignedInteger(const void* bytes, size_t n) {
  return bytes && n ? newPrimitive(AsnTag::Integer, bytes, n) : nullptr;
}

Asn1* Asn1::newBitString(const void* bytes, size_t n) {
  return newBehindZero(AsnTag::BitString, bytes, bytes ? n : 0);
}

Asn1* Asn1::newOid(const char* text) {
  Asn1* const node = createNewObject();
  if (!node || node->setOid(text)) return node;
  node->decRefCount();
  return nullptr;
}

// Type and parts.

void Asn1::setTag(uint8_t tagClass, uint32_t tag) {
  const CritSecExitor lock(this);
  m_tagClass = tagClass & 3;
  m_tag = tag;
}

bool Asn1::AppendPart(Asn1* part) {
  const CritSecExitor lock(this);
  // The parent takes over the caller's reference without adding one. After false the caller still
  // has to release the part.
  if (!part || m_primitive) return false;
  m_parts.push_back(part);
  return true;
}

bool Asn1::deleteAsnPart(int index) {
  const CritSecExitor lock(this);
  Asn1* const part = getAsnPart(index);
  if (!part) return false;
  // The part leaves the list before its reference is given back, so the tree never points to a
  // node that may be gone.
  m_parts.erase(m_parts.begin() + index);
  part->decRefCount();
  return true;
}

int Asn1::numAsnParts() {
  const CritSecExitor lock(this);
  return int(m_parts.size());
}

Asn1* Asn1::getAsnPart(int index) {
  // No reference is added: the pointer is good only while the tree, or somebody else, keeps the
  // part.
  const CritSecExitor lock(this);
  return index >= 0 && size_t(index) < m_parts.size() ? m_parts[size_t(index)] : nullptr;
}

Asn1* Asn1::getPartByIndexPath(const char* path) {
  Asn1* node = this;
  // Each character is a position counted from 1: "21" is the first part of the second part. '0'
  // gives index -1 and so null, and an empty path gives this node itself.
  for (; path && *path && node; path++) node = node->getAsnPart(*path - '1');
  return node;
}

bool Asn1::getOctetsByIndexPath(const char* path, DataBuffer& out) {
  Asn1* const node = getPartByIndexPath(path);
  return node && node->isOctetString() && node->getAsnContent(out);
}

bool Asn1::getOidByIndexPath(const char* path, StringBuffer& out) {
  out.clear();
  Asn1* const node = getPartByIndexPath(path);
  return node && node->getOidStr(out);
}

bool Asn1::getPartContent(int index, DataBuffer& out) {
  Asn1* const part = getAsnPart(index);
  return part && part->getAsnContent(out);
}

bool Asn1::getPartIntValue(int index, uint32_t& out) {
  Asn1* const part = getAsnPart(index);
  return part && part->getUnsignedInt(out);
}

// Content.

bool Asn1::getAsnContent(DataBuffer& out) {
  const CritSecExitor lock(this);
  return out.append(content());
}

bool Asn1::getBoolValue() {
  const CritSecExitor lock(this);
  return m_size && content()[0] != 0;
}

bool Asn1::setBoolValue(bool value) {
  const CritSecExitor lock(this);
  m_primitive = true;
  m_tag = uint32_t(AsnTag::Boolean);
  return setAsnContent(value ? "\xFF" : "\0", 1);
}

bool Asn1::setIntValue(int64_t value) {
  const CritSecExitor lock(this);
  const std::string octets = intToDerOctets(value);
  m_primitive = true;
  m_tag = uint32_t(AsnTag::Integer);
  return setAsnContent(octets.data(), octets.size());
}

bool Asn1::getUnsignedInt(uint32_t& out) {
  const CritSecExitor lock(this);
  // Empty content leaves out untouched, which is how getIntValue comes to return 0 for it.
  if (m_size == 0) return false;
  out = 0;
  for (const char c : content()) out = out << 8 | uint8_t(c);
  return true;
}

uint32_t Asn1::getIntValue() {
  uint32_t value = 0;
  getUnsignedInt(value);
  return value;
}

int64_t Asn1::getSignedValue() {
  const CritSecExitor lock(this);
  // Starting with all ones extends the sign: 80 gives -128, but 00 80 gives 128. The shifts are
  // done unsigned and converted at the end.
  uint64_t value = m_size && (content()[0] & 0x80) ? ~uint64_t{0} : 0;
  for (const char c : content()) value = value << 8 | uint8_t(c);
  return int64_t(value);
}

bool Asn1::getOidStr(StringBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  return isOid() && oidToText(content(), out);
}

bool Asn1::setOid(const char* text) {
  const CritSecExitor lock(this);
  DataBuffer octets;
  // The type changes only after the content is in place, so a text that is refused leaves the node
  // as it was.
  if (!text || !oidFromText(text, octets) || !setAsnContent(octets.getData(), octets.getSize())) return false;
  m_primitive = true;
  m_tag = uint32_t(AsnTag::Oid);
  return true;
}

bool Asn1::getBitString(DataBuffer& out) {
  const CritSecExitor lock(this);
  out.clear();
  // The first octet counts the unused bits and is not part of the result. Empty content has no
  // such octet to skip.
  return isBitString() && (m_size == 0 || out.append(content().substr(1)));
}

// Writing.

// No lock is held on the way down: a deep tree would pile them up.
bool Asn1::encode(DerWriter& out, bool allowIndefinite, int depth, LogBase& log) {
  if (depth > kMaxAsnDepth) return refuse("The ASN.1 is nested too deeply.", log);
  bool marked;
  std::vector<Ref<Asn1>> parts;
  {
    const CritSecExitor lock(this);
    marked = !m_primitive && m_indefinite && allowIndefinite;
    // The references keep the parts alive once the lock is gone, even if another thread deletes
    // them from this node. The order is reversed because the last part is written first.
    if (!m_primitive) parts = std::vector<Ref<Asn1>>(m_parts.rbegin(), m_parts.rend());
  }
  // The two zero octets that end an indefinite length stand behind the content, so they are
  // written before it.
  if (marked) out.bytes({"\0\0", 2});
  const size_t mark = out.size();
  for (const Ref<Asn1>& part : parts) {
    if (!part->encode(out, allowIndefinite, depth + 1, log)) return false;
  }
  const CritSecExitor lock(this);
  if (m_primitive) out.bytes(content());
  if (marked) {
    out.octet(0x80);
  } else {
    // What was written since mark is the content. A SEQUENCE with the INTEGER 5 gets 05, 01, 02
    // from its part, then the length 03 and 30, which reads 30 03 02 01 05.
    out.length(out.size() - mark, m_longForm);
  }
  out.identifier(AsnClass(m_tagClass), !m_primitive, m_tag);
  return true;
}

bool Asn1::EncodeToDer(DataBuffer& out, bool allowIndefinite, LogBase& log) {
  DerWriter writer;
  // The root counts as level 1. The caller's buffer is touched only after the whole tree has been
  // written without a refusal.
  return encode(writer, allowIndefinite, 1, log) && writer.appendTo(out);
}

}  // namespace tolvane
