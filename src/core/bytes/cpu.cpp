#include "core/bytes/cpu.h"

#include <cpuid.h>

namespace tolvane {

static constexpr uint32_t kFlagsRead = 1u << 31;

// The parts of the register file that the operating system saves for each thread. Volatile, or the compiler runs the
// instruction ahead of the test whether the processor has it.
static uint32_t savedState() {
  uint32_t low, high;
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return low;
}

uint32_t detail::readCpuFlags() {
  uint32_t a, b, c, d, flags = kFlagsRead;
  const auto add = [&flags](bool present, uint32_t feature) { flags |= present ? feature : 0; };

  if (__get_cpuid(1, &a, &b, &c, &d)) {
    add(c & bit_SSSE3, kCpuSsse3);
    add(c & bit_SSE4_1, kCpuSse41);
    add(c & bit_AES, kCpuAes);
    add(c & bit_PCLMUL, kCpuPclmul);
    const uint32_t saved = c & bit_OSXSAVE ? savedState() : 0;
    const bool avx = (c & bit_AVX) && (saved & 0x06) == 0x06;
    const bool avx512 = avx && (saved & 0xE6) == 0xE6;

    if (__get_cpuid_count(7, 0, &a, &b, &c, &d)) {
      add((b & bit_SHA) && (flags & kCpuSse41), kCpuSha);
      add((b & bit_BMI2) && (b & bit_BMI), kCpuBmi2);
      add(b & bit_ADX, kCpuAdx);
      if (avx && (b & bit_AVX2)) {
        flags |= kCpuAvx2;
        add(c & bit_VAES, kCpuVaes);
        add(c & bit_VPCLMULQDQ, kCpuVpclmul);
      }
      constexpr uint32_t base512 = bit_AVX512F | bit_AVX512VL | bit_AVX512BW | bit_AVX512DQ;
      if (avx512 && (flags & kCpuAvx2) && (b & base512) == base512) {
        flags |= kCpuAvx512;
        add(b & bit_AVX512IFMA, kCpuAvx512Ifma);
        add(c & bit_AVX512VBMI, kCpuAvx512Vbmi);
      }
    }
  }
  uint32_t unread = 0;  // a mask set meanwhile stays
  return cpuFlags.compare_exchange_strong(unread, flags) ? flags : unread;
}

CpuMask::CpuMask(uint32_t allowed) : m_before(cpuFeatures()) { detail::cpuFlags = m_before & (allowed | kFlagsRead); }
CpuMask::~CpuMask() { detail::cpuFlags = m_before; }

}  // namespace tolvane
