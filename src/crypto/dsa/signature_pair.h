// What DSA and ECDSA share: a signature is two numbers r and s, and covers as many bits of the hash as the order of the
// group has. Any thread.
#pragma once
#include <string_view>

#include "crypto/bignum/mp_int.h"

namespace tolvane {

class LogBase;

struct SignaturePair {
  // SEQUENCE { r, s } with nothing behind either. Numbers that lack their sign byte are read as they were meant.
  bool readDer(std::string_view der, LogBase& log);
  bool readRaw(std::string_view halves);
  // Both append.
  bool writeDer(DataBuffer& out) const;
  bool writeRaw(size_t halfSize, DataBuffer& out) const;

  bool isInRange(const mp_int& order) const;  // both from 1 to order - 1

  mp_int r, s;
};

bool leftmostBits(const void* hash, size_t hashLen, size_t bits, mp_int& out);

}  // namespace tolvane
