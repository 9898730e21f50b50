// Writes DER from its last byte to its first, so that each length is known when its header is written. Contents come
// first, then the header that encloses them:
//
//   DerWriter writer;
//   const size_t mark = writer.size();
//   writer.integer(s);                                     // the last member first
//   writer.integer(r);
//   writer.header(AsnTag::Sequence, writer.size() - mark);
//   writer.appendTo(out);
//
// The memory is wiped. One thread at a time may use a writer.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "pki/asn1/der_reader.h"

namespace tolvane {

class DataBuffer;

class DerWriter {
 public:
  DerWriter() = default;
  DerWriter(const DerWriter&) = delete;
  DerWriter& operator=(const DerWriter&) = delete;
  ~DerWriter();

  size_t size() const { return m_capacity - m_start; }
  std::string_view written() const { return {m_memory + m_start, size()}; }

  void bytes(std::string_view bytes);  // before everything written so far, like all that follow
  void octet(uint8_t value) { bytes({reinterpret_cast<const char*>(&value), 1}); }
  void length(uint64_t length, bool longForm = false);  // longForm: at least two octets
  void identifier(AsnClass tagClass, bool constructed, uint32_t tag);
  void header(AsnTag tag, size_t length);  // SEQUENCE and SET are constructed, the others primitive
  void item(AsnTag tag, std::string_view content);
  void integer(std::string_view magnitude);  // big-endian; leading zeros are dropped

  bool ok() const { return m_ok; }       // false when memory ran out
  bool appendTo(DataBuffer& out) const;  // false when memory ran out, here or before

 private:
  char* m_memory = nullptr;
  size_t m_capacity = 0, m_start = 0;  // what was written lies from m_start to the end
  bool m_ok = true;
};

}  // namespace tolvane
