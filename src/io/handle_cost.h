// What an object that keeps a file open tells the garbage collector. A script that opens many files and closes none has
// to give them back before the process has no handles left, and nothing but memory hurries the collector.
#pragma once
#include <cstdint>

namespace tolvane {

constexpr int64_t kHeapBytesOfHandle = 1 << 20;

}  // namespace tolvane
