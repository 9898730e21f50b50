// Under the address sanitizer every large block is mapped anew, which costs a codec twenty times what a short input
// does. So the last few are kept, poisoned, for whoever asks for exactly their size: their ends stay guarded.
#ifdef TOLVANE_FUZZ
#include <malloc.h>
#include <sanitizer/asan_interface.h>

#include <cstdlib>
#include <new>
#include <utility>

namespace {

struct Block {
  void* memory;
  size_t size;
};
constexpr size_t kSlots = 16;
thread_local Block kept[kSlots];
thread_local size_t numKept;

bool isWorthKeeping(size_t size) { return size >= 100'000 && size <= 8 << 20; }

[[clang::no_sanitize("coverage")]] void* take(size_t size) {
  if (!isWorthKeeping(size)) return malloc(size);
  for (Block& block : kept) {
    if (block.size != size) continue;
    ASAN_UNPOISON_MEMORY_REGION(block.memory, size);
    return std::exchange(block, {}).memory;
  }
  return malloc(size);
}

[[clang::no_sanitize("coverage")]] void giveBack(void* memory) {
  const size_t size = malloc_usable_size(memory);  // the sanitizer's is exact
  if (!isWorthKeeping(size)) return free(memory);
  ASAN_POISON_MEMORY_REGION(memory, size);
  Block* place = &kept[numKept++ % kSlots];
  for (Block& block : kept)
    if (!block.memory) place = &block;
  free(std::exchange(*place, {memory, size}).memory);
}

}  // namespace

void* operator new(size_t size) { return take(size); }
void* operator new[](size_t size) { return take(size); }
void* operator new(size_t size, const std::nothrow_t&) noexcept { return take(size); }
void* operator new[](size_t size, const std::nothrow_t&) noexcept { return take(size); }
void operator delete(void* memory) noexcept { giveBack(memory); }
void operator delete[](void* memory) noexcept { giveBack(memory); }
void operator delete(void* memory, size_t) noexcept { giveBack(memory); }
void operator delete[](void* memory, size_t) noexcept { giveBack(memory); }
#endif
