// Hands bytes to a script's BinData. Any thread.
#pragma once
#include "core/classes/cls_bin_data.h"

namespace tolvane {

// Appends them. An empty object takes over the memory, which spares a copy; the buffer may be empty afterwards.
inline bool giveBytes(DataBuffer& bytes, ClsBinData& out) {
  const CritSecExitor lock(&out);
  return out.get_NumBytes() == 0 ? out.takeBytes(bytes) : out.AppendBinary(bytes);
}

}  // namespace tolvane
