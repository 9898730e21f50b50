// Rewrites blocks in place as they pass: sources decode what they read, sinks encode what they write.
#pragma once
#include <cstdint>

namespace tolvane {

class DataTransform {
 public:
  DataTransform() = default;
  DataTransform(const DataTransform&) = delete;
  DataTransform& operator=(const DataTransform&) = delete;
  virtual ~DataTransform() = default;

  // False fails the read or the write.
  virtual bool decodeInPlace(uint8_t* bytes, uint32_t n) = 0;
  virtual bool encodeInPlace(uint8_t* bytes, uint32_t n) = 0;
};

}  // namespace tolvane
