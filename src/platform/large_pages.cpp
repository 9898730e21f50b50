/*
 * Gives madvise hints on page-aligned ranges and ignores the answers, since a refusal only leaves
 * small pages.
 */
#include "platform/large_pages.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace tolvane {

constexpr uintptr_t kPage = 4096, kLargePage = 2 << 20;

void preferLargePages(void* p, size_t size) {
  // Rounds inward, so pages shared with neighbours get no advice.
  const uintptr_t start = (reinterpret_cast<uintptr_t>(p) + kPage - 1) & ~(kPage - 1);
  const uintptr_t end = (reinterpret_cast<uintptr_t>(p) + size) & ~(kPage - 1);
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}

void preferLargePagesForBlock(void* block, size_t size) {
  if (!block || size < kWorthLargePages) return;
  const auto address = reinterpret_cast<uintptr_t>(block);
  // Rounds down to take in malloc's header: advice for part of a mapping would split it.
  const uintptr_t start = address & ~(kPage - 1);
  madvise(reinterpret_cast<void*>(start), address + malloc_usable_size(block) - start, MADV_HUGEPAGE);
}

void* newLargeBlock(size_t n) {
  if (n < kLargePage) return malloc(n);
  // With a tail of 1 MiB, 5 MiB grows to 6; 4.5 MiB stays.
  const size_t tail = n % kLargePage, size = tail >= kLargePage / 2 ? n - tail + kLargePage : n;
  void* block = nullptr;
  if (posix_memalign(&block, kLargePage, size) != 0) return malloc(n);
  madvise(block, size - size % kPage, MADV_HUGEPAGE);
  return block;
}

}  // namespace tolvane
