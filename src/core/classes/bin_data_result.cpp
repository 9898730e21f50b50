/*
 * Puts a result into a BinData under a lock that spans both the look at the content and the
 * change, so no other thread comes between. The called methods take that lock again on the same
 * thread.
 */
#include "core/classes/bin_data_result.h"

#include "core/classes/cls_bin_data.h"
#include "core/log/refuse.h"

namespace tolvane {

bool replaceBytes(ClsBinData& data, const DataBuffer& copy, DataBuffer& result, LogBase& log) {
  const CritSecExitor lock(&data);
  DataBuffer now;
  if (!data.GetBinary(now)) return false;
  return now.equals(copy) ? data.takeBytes(result)
                          : refuse("The BinData has changed meanwhile, and keeps its new content.", log);
}

bool appendBytes(ClsBinData& data, DataBuffer& result) {
  const CritSecExitor lock(&data);
  return data.get_NumBytes() ? data.AppendBinary(result) : data.takeBytes(result);
}

}  // namespace tolvane
