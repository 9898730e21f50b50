// Runs the fuzz entries: over kept inputs, or under a fuzzer that finds new ones.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "fuzz.h"

#ifdef TOLVANE_FUZZ
static FuzzEntry chosen;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  const char* name = getenv("FUZZ_ENTRY");
  const auto found = fuzzEntries().find(name ? name : "");
  if (found == fuzzEntries().end()) {
    fprintf(stderr, "FUZZ_ENTRY names no entry. There are:\n");
    for (const auto& entry : fuzzEntries()) fprintf(stderr, "  %s\n", entry.first.c_str());
    exit(2);
  }
  chosen = found->second;
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  chosen(data, size);
  return 0;
}
#else
// Every entry also sees an empty input. A crash or a sanitizer's report fails the test.
int main(int argc, char** argv) {
  const std::filesystem::path inputs = argc > 1 ? argv[1] : "fuzz/inputs";
  size_t count = 0;
  for (const auto& [name, run] : fuzzEntries()) {
    run(nullptr, 0);
    std::error_code none;
    for (const auto& file : std::filesystem::directory_iterator(inputs / name, none)) {
      std::ifstream in(file.path(), std::ios::binary);
      const std::vector<char> bytes{std::istreambuf_iterator<char>(in), {}};
      fprintf(stderr, "%s %s\n", name.c_str(), file.path().filename().c_str());
      run(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
      count++;
    }
  }
  printf("%zu entries, %zu inputs\n", fuzzEntries().size(), count);
  return 0;
}
#endif
