// Which instruction sets beyond the x86-64 baseline this processor has. Any thread may ask.
//
// A fast path is a function with a target attribute of its own, chosen at run time:
//
//   __attribute__((target("sha,sse4.1"))) static void compressSha(...);
//   if (cpuHas(kCpuSha)) compressSha(...); else compressPlain(...);
//
// Never compile a whole file for a newer processor: inline functions of the standard library would be compiled for it
// too, and crash on older machines.
#pragma once
#include <atomic>
#include <cstdint>

namespace tolvane {

enum CpuFeature : uint32_t {
  kCpuSsse3 = 1 << 0,
  kCpuSse41 = 1 << 1,
  kCpuAes = 1 << 2,
  kCpuPclmul = 1 << 3,
  kCpuSha = 1 << 4,   // SHA-1 and SHA-256, with SSE4.1
  kCpuAvx2 = 1 << 5,  // with AVX
  kCpuBmi2 = 1 << 6,  // with BMI
  kCpuAdx = 1 << 7,
  kCpuVaes = 1 << 8,     // AES on 256 bits, and on 512 where kCpuAvx512 is there too
  kCpuVpclmul = 1 << 9,  // the same for the carry-less multiplication
  kCpuAvx512 = 1 << 10,  // F, VL, BW and DQ
  kCpuAvx512Ifma = 1 << 11,
  kCpuAvx512Vbmi = 1 << 12,
};

namespace detail {
inline std::atomic<uint32_t> cpuFlags{0};  // 0: not read yet
uint32_t readCpuFlags();
}  // namespace detail

inline uint32_t cpuFeatures() {
  const uint32_t flags = detail::cpuFlags.load(std::memory_order_relaxed);
  return flags ? flags : detail::readCpuFlags();
}

// True when all the given features are there.
inline bool cpuHas(uint32_t features) { return (cpuFeatures() & features) == features; }

// For tests: while it lives, only the allowed features are seen, by all threads. CpuMask(0) leaves the portable paths.
class CpuMask {
 public:
  explicit CpuMask(uint32_t allowed);
  ~CpuMask();
  CpuMask(const CpuMask&) = delete;

 private:
  uint32_t m_before;
};

}  // namespace tolvane
