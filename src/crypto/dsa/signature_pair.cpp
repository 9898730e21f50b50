/*
 * Reads and writes a signature's two numbers, as a DER SEQUENCE or as two halves of equal size,
 * and cuts a hash to the bits that the group's order can take. Reading doesn't look at the range
 * of r and s, so a verifier has to call isInRange with the order before it calculates with them.
 */
#include "crypto/dsa/signature_pair.h"

#include <algorithm>

#include "core/log/refuse.h"
#include "crypto/keys/key_base.h"
#include "pki/asn1/der_writer.h"

namespace tolvane {

static bool load(std::string_view bytes, mp_int& out) {
  return mp_int::loadUnsignedBytes(out, bytes.data(), bytes.size());
}

// Null, or what is wrong.
static const char* findNumbers(std::string_view der, DerItem& r, DerItem& s) {
  // The items are views into der, which must outlive them.
  DerReader reader(der);
  DerItem top;
  if (!reader.next(top)) return "Failed to ASN.1 decode DSA signature";
  if (!top.constructed) return "Top-level ASN.1 item is not a constructed item.";
  if (!top.is(AsnTag::Sequence)) return "Top-level ASN.1 item is not a SEQUENCE.";
  DerReader numbers = reader.inside(top);
  if (!numbers.next(r)) return "ASN.1 structure is invalid (1)";
  if (!r.is(AsnTag::Integer) || r.constructed) return "ASN.1 structure is invalid (2)";
  if (!numbers.next(s)) return "ASN.1 structure is invalid (3)";
  if (!s.is(AsnTag::Integer) || s.constructed) return "ASN.1 structure is invalid (4)";
  // Two ends are checked: nothing may follow s inside the SEQUENCE, and nothing may follow the
  // SEQUENCE itself.
  return numbers.atEnd() && reader.atEnd() ? nullptr : "The signature has further bytes after r and s.";
}

bool SignaturePair::readDer(std::string_view der, LogBase& log) {
  DerItem first, second;
  if (const char* fault = findNumbers(der, first, second)) return refuse(fault, log);
  // The contents are taken as unsigned, so a single byte 80 means 128 and not a negative number.
  return load(first.content, r) && load(second.content, s);
}

bool SignaturePair::readRaw(std::string_view halves) {
  // With an odd size the spare byte goes to s: 5 bytes are split into 2 and 3.
  return load(halves.substr(0, halves.size() / 2), r) && load(halves.substr(halves.size() / 2), s);
}

bool SignaturePair::writeDer(DataBuffer& out) const {
  DerWriter writer;
  // s goes in before r, because DerWriter builds from back to front.
  _qxKeyBase::writeInteger(s, writer);
  _qxKeyBase::writeInteger(r, writer);
  writer.header(AsnTag::Sequence, writer.size());
  return writer.appendTo(out);
}

bool SignaturePair::writeRaw(size_t halfSize, DataBuffer& out) const {
  return mp_int::appendPaddedBytes(r, halfSize, out) && mp_int::appendPaddedBytes(s, halfSize, out);
}

bool SignaturePair::isInRange(const mp_int& order) const {
  const auto fits = [&](const mp_int& x) { return mp_int::compareDigit(x, 0) > 0 && mp_int::compare(x, order) < 0; };
  return fits(r) && fits(s);
}

// Takes the bytes that cover the wanted bits, then shifts out the surplus at the low end. For 160
// bits of a 32-byte hash, 20 bytes are read and nothing is shifted; for 255 bits, all 32 are read
// and shifted by 1. A hash shorter than the order is used whole.
bool leftmostBits(const void* hash, size_t hashLen, size_t bits, mp_int& out) {
  const size_t size = std::min(hashLen, (bits + 7) / 8);
  return mp_int::loadUnsignedBytes(out, hash, size) &&
         (8 * size <= bits || mp_int::divPow2(out, int(8 * size - bits), out) == 0);
}

}  // namespace tolvane
