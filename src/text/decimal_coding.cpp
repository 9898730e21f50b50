/*
 * Both directions go through one unsigned big number, which does not record how many zero bytes
 * stood at its high end.
 */
#include "text/decimal_coding.h"

#include "crypto/bignum/mp_int.h"

namespace tolvane {

bool encodeDecimal(const void* p, size_t n, StringBuffer& out) {
  mp_int number;
  return mp_int::loadUnsignedBytes(number, p, n) && mp_int::toRadixString(number, out, 10) == 0;
}

bool decodeDecimal(const char* text, DataBuffer& out) {
  mp_int number;
  return mp_int::loadRadixString(number, text, 10) && mp_int::appendUnsignedBytes(number, out);
}

}  // namespace tolvane
