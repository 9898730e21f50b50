// PPMd, variant I revision 1: method 98 of Zip. The coded bytes end with a mark; the parameters travel beside them.
// Any thread may call these.
#pragma once
#include "io/data_source.h"
#include "io/output.h"

namespace tolvane {

class PpmdI1Platform {
 public:
  // What happens when the model has used up its memory. Above kFreeze it is frozen from the start.
  enum Restoration : int { kRestart = 0, kCutOff = 1, kFreeze = 2 };

  // The order is 2 to 16, the memory 1 to 256 MiB.
  static bool encodeSource(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in, _qxOutput& out,
                           ProgressMonitor* monitor, LogBase& log);
  static bool decodeSource(int restoration, uint32_t maxOrder, uint32_t megabytes, DataSource& in, _qxOutput& out,
                           ProgressMonitor* monitor, LogBase& log);
};

}  // namespace tolvane
