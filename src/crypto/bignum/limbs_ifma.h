// Powers modulo an odd number with the 52-bit multiply-add instructions of AVX-512. Called by mod_exp only, which
// knows whether the processor has them. Constant time, except for what the comments say.
#pragma once
#include "crypto/bignum/mod_exp.h"

namespace tolvane::ifma {

constexpr size_t kMaxModulusLimbs = 64;

// The jobs (one or two) have moduli of the same length in limbs. False when memory was missing.
bool powers(const PowerJob* jobs, size_t count, size_t n, size_t exponentLimbs, bool isPublic);

}  // namespace tolvane::ifma
