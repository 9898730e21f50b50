// Large blocks of memory that are about to be filled. Any thread.
#pragma once
#include <cstddef>

namespace tolvane {

// Lets the system back the block with large pages where it can, which makes the first write to it several times as fast
// from some megabytes on. Never fails and changes no byte.
void preferLargePages(void* p, size_t size);

constexpr size_t kWorthLargePages = 4 << 20;

// The same for a whole block from malloc, if it is large. Unlike advice for a part, this lets realloc go on moving the
// block without copying it.
void preferLargePagesForBlock(void* block, size_t size);

// Memory for n bytes, as malloc gives it and free() takes it. A block of some megabytes begins where a large page does,
// and goes on to the end of the last one if that wastes less than half of it: else most of its edges would be small
// ones.
void* newLargeBlock(size_t n);

// For a vector or a string.
template <class List>
void reserveLarge(List& list, size_t count) {
  list.reserve(count);
  preferLargePagesForBlock(list.data(), count * sizeof list[0]);
}

}  // namespace tolvane
