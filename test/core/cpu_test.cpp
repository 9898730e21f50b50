/*
 * Compares cpuHas with the flags that Linux lists in /proc/cpuinfo, then checks that a CpuMask
 * narrows the reported features while it is in scope and that its end brings them back.
 */
#include "core/bytes/cpu.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <set>
#include <sstream>

using namespace tolvane;

TEST(Cpu, AgreesWithTheSystem) {
  std::ifstream in("/proc/cpuinfo");
  std::string line;
  while (std::getline(in, line) && line.rfind("flags", 0) != 0) {
  }
  std::istringstream words(line);
  const std::set<std::string> known{std::istream_iterator<std::string>(words), {}};
  const std::pair<const char*, CpuFeature> rows[] = {
      {"ssse3", kCpuSsse3}, {"aes", kCpuAes},   {"pclmulqdq", kCpuPclmul}, {"sha_ni", kCpuSha},
      {"avx2", kCpuAvx2},   {"bmi2", kCpuBmi2}, {"vaes", kCpuVaes},        {"avx512dq", kCpuAvx512},
  };
  for (const auto& [name, feature] : rows) EXPECT_EQ(cpuHas(feature), known.count(name) == 1) << name;
}

TEST(Cpu, MaskHidesFeaturesWhileItLives) {
  const uint32_t all = cpuFeatures();
  {
    // The mask names what stays visible: kCpuSha still depends on the hardware, while kCpuAes
    // reads as missing even on a CPU that has it.
    CpuMask mask(kCpuSha);
    EXPECT_FALSE(cpuHas(kCpuAes));
    EXPECT_EQ(cpuHas(kCpuSha), (all & kCpuSha) != 0);
  }
  EXPECT_EQ(cpuFeatures(), all);
}
