// Runs a test of its own program under Valgrind, to find branches and memory accesses that depend on a secret. The test
// marks the secrets with VALGRIND_MAKE_MEM_UNDEFINED, and is disabled so that it runs nowhere else. To be included by
// one source of a test program.
#pragma once
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>
#include <valgrind/memcheck.h>

#include <string>

#include "crypto/bignum/limbs.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// Valgrind calls this in the place of limbs::publish.
extern "C" void I_REPLACE_SONAME_FNNAME_ZU(NONE, _ZN7tolvane5limbs7publishEPKmm)(const tolvane::Limb* a, size_t n) {
  VALGRIND_MAKE_MEM_DEFINED(a, n * sizeof(tolvane::Limb));
}

// Runs one of the disabled tests below under Valgrind. True when nothing was reported.
static testing::AssertionResult isClean(const char* test) {
  char self[4096] = {};
  if (readlink("/proc/self/exe", self, sizeof self - 1) < 0) return testing::AssertionFailure();
  const std::string command = std::string("valgrind -q --error-exitcode=9 --suppressions=" TEST_DATA) +
                              "/crypto/constant_time.supp '" + self +
                              "' --gtest_also_run_disabled_tests --gtest_brief=1 --gtest_filter=" + test + " 2>&1";
  FILE* output = popen(command.c_str(), "r");
  std::string text;
  char line[1000];
  while (fgets(line, sizeof line, output)) text += line;
  const int status = pclose(output);
  EXPECT_TRUE(WIFEXITED(status) && (WEXITSTATUS(status) == 0 || WEXITSTATUS(status) == 9)) << text;
  return testing::AssertionResult(status == 0) << text.substr(0, 3000);
}

#endif
