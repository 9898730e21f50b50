// Products modulo an odd number with the MULX, ADCX and ADOX instructions, which keep two carries apart. Called by
// mod_exp only, which knows whether the processor has them. Constant time.
#pragma once
#include "crypto/bignum/limbs.h"

namespace tolvane::x64 {

// r = a * b / 2^(64 n) mod m, for n in whole groups of eight. t has 2 n limbs; r may be a or b.
void montgomeryMul(Limb* r, const Limb* a, const Limb* b, const Limb* m, Limb inverse, size_t n, Limb* t);

// r = a * a / 2^(64 n) mod m, the same way.
void montgomerySquare(Limb* r, const Limb* a, const Limb* m, Limb inverse, size_t n, Limb* t);

}  // namespace tolvane::x64
