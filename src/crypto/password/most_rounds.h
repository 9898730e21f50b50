// How much work a text with protected keys may ask for.
#pragma once
#include <cstdint>

namespace tolvane {

// In rounds of PBKDF2 and its like, for all keys of a file or text together: more would block the process for hours.
inline constexpr int64_t kMostIterations = 100'000'000;
inline constexpr int64_t kIterationsPerBcryptRound = 10'000;

}  // namespace tolvane
