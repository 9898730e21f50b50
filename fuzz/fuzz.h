// Fuzz entries: a few lines for each parser that reads outside input.
//
//   FUZZ(inflate, const uint8_t* data, size_t size) { ... }
//
// `tools/fuzz inflate 600` lets a fuzzer search for ten minutes; the tests run every entry over the inputs that were
// kept in fuzz/inputs/<entry>/.
#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

using FuzzEntry = void (*)(const uint8_t* data, size_t size);

inline std::map<std::string, FuzzEntry>& fuzzEntries() {
  static std::map<std::string, FuzzEntry> entries;
  return entries;
}

#define FUZZ(name, dataParameter, sizeParameter)                                          \
  static void fuzz_##name(dataParameter, sizeParameter);                                  \
  static const bool registered_##name = fuzzEntries().emplace(#name, fuzz_##name).second; \
  static void fuzz_##name(dataParameter, sizeParameter)
