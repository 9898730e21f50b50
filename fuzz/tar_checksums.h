// A fuzzer would hardly ever change a header of a Tar archive and its checksum together.
#pragma once
#include <string>

#include "archive/tar/tar_header.h"

namespace tolvane {

inline std::string withTarChecksums(const uint8_t* data, size_t size) {
  std::string archive(data, data + size);
  for (size_t at = 0; at + kTarBlockSize <= size; at += kTarBlockSize) {
    auto& block = *reinterpret_cast<TarBlock*>(&archive[at]);
    if (std::string_view(block.magic, sizeof block.magic).starts_with("ustar")) block.setChecksum();
  }
  return archive;
}

}  // namespace tolvane
