// Runs step(0), step(1) ... step(count - 1) without a loop; each number is a constant for the step. Rounds written so
// can pick their words by index and still keep them in registers.
#pragma once
#include <type_traits>
#include <utility>

namespace tolvane {

template <int count, class Step>
[[gnu::always_inline]] inline void unrolled(Step step) {
  [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
    (step(std::integral_constant<int, i>()), ...);
  }
  (std::make_integer_sequence<int, count>());
}

}  // namespace tolvane
