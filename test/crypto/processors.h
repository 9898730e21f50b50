// Kinds of processor, as masks for CpuMask. Between them they take every path that this machine can run.
#pragma once
#include "core/bytes/cpu.h"

namespace tolvane {

inline constexpr uint32_t kWithAesNi = kCpuSsse3 | kCpuSse41 | kCpuAes | kCpuPclmul;
inline constexpr uint32_t kWithAvx2 = kWithAesNi | kCpuAvx2 | kCpuBmi2 | kCpuAdx;
inline constexpr uint32_t kWithVaes = kWithAvx2 | kCpuVaes | kCpuVpclmul;
inline constexpr uint32_t kProcessors[] = {0, kWithAesNi | kCpuSha, kWithAvx2, kWithVaes, kWithAvx2 | kCpuAvx512, ~0u};

}  // namespace tolvane
