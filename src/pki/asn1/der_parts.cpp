#include "pki/asn1/der_parts.h"

#include <new>

#include "core/bytes/data_buffer.h"
#include "pki/asn1/der_writer.h"

namespace tolvane {

bool appendOctets(const DerItem& string, DataBuffer& out) {
  if (!out.ensureBuffer(out.getSize() + string.content.size())) return false;
  OctetPieces pieces(string);
  for (std::string_view piece; pieces.next(piece);) out.append(piece);
  return !pieces.failed();
}

bool joinOctets(const DerItem& string, DataBuffer& storage, std::string_view& out) {
  OctetPieces pieces(string);
  if (std::string_view first, second; pieces.next(first) && !pieces.next(second) && !pieces.failed()) {
    out = first;
    return true;
  }
  storage.clear();
  if (!appendOctets(string, storage)) return false;
  out = storage.view();
  return true;
}

namespace der {

static std::string bytesOf(const DerWriter& writer) {
  if (!writer.ok()) throw std::bad_alloc();  // as the strings do
  return std::string(writer.written());
}

std::string header(uint8_t identifier, uint64_t length) {
  DerWriter writer;
  writer.length(length);
  writer.octet(identifier);
  return bytesOf(writer);
}

std::string item(uint8_t identifier, Parts content) {
  size_t length = 0;
  for (const std::string_view part : content) length += part.size();
  std::string whole = header(identifier, length);
  whole.reserve(whole.size() + length);
  for (const std::string_view part : content) whole += part;
  return whole;
}

std::string integer(uint32_t value) {
  const uint32_t bigEndian = __builtin_bswap32(value);
  DerWriter writer;
  writer.integer({reinterpret_cast<const char*>(&bigEndian), sizeof bigEndian});
  return bytesOf(writer);
}

Shell& Shell::wrap(uint8_t identifier, std::string_view before, std::string_view after) {
  m_head.insert(0, before);
  m_tail += after;
  m_head.insert(0, header(identifier, m_head.size() + m_body.getSize() + m_tail.size()));
  return *this;
}

bool Shell::appendTo(DataBuffer& out) {
  if (!m_body.ensureBuffer(m_head.size() + m_body.getSize() + m_tail.size()) ||
      !m_body.prepend(m_head.data(), m_head.size()) || !m_body.append(m_tail))
    return false;
  return out.isEmpty() ? out.takeData(m_body) : out.appendDb(m_body);
}

}  // namespace der
}  // namespace tolvane
