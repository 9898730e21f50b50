#include "binding/frame/wrap.h"
#include "core/classes/cls_bin_data.h"
#include "crypto/random/cls_prng.h"

namespace tolvane::binding {

struct JsPrng : Bind<ClsPrng> {
  static constexpr Row rows[] = {
      prop<&ClsPrng::get_PrngName, &ClsPrng::put_PrngName>("PrngName"),
      method<&ClsPrng::AddEntropy>("AddEntropy"),
      method<&ClsPrng::AddEntropyBytes>("AddEntropyBytes"),
      method<&ClsPrng::ExportEntropy>("ExportEntropy"),
      method<&ClsPrng::FirebasePushId>("FirebasePushId"),
      method<&ClsPrng::GenRandom>("GenRandom"),
      method<&ClsPrng::GenRandomBd>("GenRandomBd"),
      method<&ClsPrng::GenRandomBytes>("GenRandomBytes"),
      method<&ClsPrng::GetEntropy>("GetEntropy"),
      method<&ClsPrng::GetEntropyBytes>("GetEntropyBytes"),
      method<&ClsPrng::ImportEntropy>("ImportEntropy"),
      answer<&ClsPrng::RandomInt>("RandomInt"),
      method<&ClsPrng::RandomPassword>("RandomPassword"),
      method<&ClsPrng::RandomString>("RandomString"),
  };
};
static const Register<JsPrng> registration("Prng");

}  // namespace tolvane::binding
