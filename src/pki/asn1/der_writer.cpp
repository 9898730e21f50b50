#include "pki/asn1/der_writer.h"

#include <string.h>

#include <algorithm>
#include <cstdlib>

#include "core/bytes/data_buffer.h"

namespace tolvane {

DerWriter::~DerWriter() {
  if (m_memory) explicit_bzero(m_memory, m_capacity);
  free(m_memory);
}

void DerWriter::bytes(std::string_view bytes) {
  if (bytes.empty() || !m_ok) return;
  if (bytes.size() > m_start) {
    const size_t capacity = std::max<size_t>(256, (size() + bytes.size()) * 2);
    char* const memory = static_cast<char*>(malloc(capacity));
    if (!memory) {
      m_ok = false;
      return;
    }
    const size_t start = capacity - size();
    if (m_memory) {
      memcpy(memory + start, m_memory + m_start, size());
      explicit_bzero(m_memory, m_capacity);
      free(m_memory);
    }
    m_memory = memory;
    m_capacity = capacity;
    m_start = start;
  }
  m_start -= bytes.size();
  memcpy(m_memory + m_start, bytes.data(), bytes.size());
}

void DerWriter::length(uint64_t length, bool longForm) {
  if (length < 0x80) {
    octet(uint8_t(length));
    if (longForm) octet(0x81);
    return;
  }
  uint8_t octets = 0x80;
  for (; length; length >>= 8, octets++) octet(uint8_t(length));
  octet(octets);
}

void DerWriter::identifier(AsnClass tagClass, bool constructed, uint32_t tag) {
  const uint8_t first = uint8_t(uint8_t(tagClass) << 6 | (constructed ? 0x20 : 0));
  if (tag < 0x1F) return octet(uint8_t(first | tag));
  octet(tag & 0x7F);
  while (tag >>= 7) octet(uint8_t(0x80 | (tag & 0x7F)));
  octet(first | 0x1F);
}

void DerWriter::header(AsnTag tag, size_t contentLength) {
  length(contentLength);
  identifier(AsnClass::Universal, tag == AsnTag::Sequence || tag == AsnTag::Set, uint32_t(tag));
}

void DerWriter::item(AsnTag tag, std::string_view content) {
  bytes(content);
  header(tag, content.size());
}

void DerWriter::integer(std::string_view magnitude) {
  while (!magnitude.empty() && magnitude[0] == 0) magnitude.remove_prefix(1);
  const size_t mark = size();
  bytes(magnitude);
  if (magnitude.empty() || (magnitude[0] & 0x80)) octet(0);
  header(AsnTag::Integer, size() - mark);
}

bool DerWriter::appendTo(DataBuffer& out) const { return m_ok && out.append(written()); }

}  // namespace tolvane
