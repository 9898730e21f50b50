// The inverse modulo an odd number in constant time, several times faster than a power. Any thread.
#pragma once
#include "crypto/bignum/limbs.h"

namespace tolvane {

// r = 1/a mod m for a < m, all of n limbs, at most limbs::kMaxLimbs. m is public. The inverse of 0 is 0; where a and m
// share a factor the result means nothing.
void invertMod(Limb* r, const Limb* a, const Limb* m, size_t n);

}  // namespace tolvane
