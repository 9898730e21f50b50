#include "compress/deflate/huffman_lengths.h"

#include <algorithm>

namespace tolvane {
namespace {

constexpr uint32_t kMaxSymbols = 512, kLongestCode = 31, kFew = 100;

// Few values that all differ are sorted fastest by counting for each how many are smaller, without a doubtful branch.
void sortFew(uint32_t* values, uint32_t n) {
  typedef uint32_t Lanes __attribute__((vector_size(16), aligned(4)));
  constexpr uint32_t kLanes = 4;
  uint32_t sorted[kFew + kLanes];
  std::fill_n(values + n, kLanes, UINT32_MAX);
  for (uint32_t i = 0; i < n; i++) {
    Lanes smaller{};
    for (uint32_t j = 0; j < n; j += kLanes) smaller -= Lanes(*reinterpret_cast<const Lanes*>(values + j) < values[i]);
    sorted[smaller[0] + smaller[1] + smaller[2] + smaller[3]] = values[i];
  }
  std::copy_n(sorted, n, values);
}

// A leaf is count * kMaxSymbols + symbol, so that leaves sort by their counts.
uint32_t sortedLeaves(const uint32_t* counts, uint32_t numSymbols, uint32_t* leaves) {
  uint32_t n = 0;
  for (uint32_t s = 0; s < numSymbols; s++) {
    leaves[n] = counts[s] * kMaxSymbols + s;
    n += counts[s] != 0;
  }
  for (uint32_t s = 0; n < 2; s++)
    if (!counts[s]) leaves[n++] = s;
  if (n <= kFew)
    sortFew(leaves, n);
  else
    std::sort(leaves, leaves + n);
  return n;
}

// Joins the two lightest trees again and again. Inner nodes come about in the order of their weights, so two queues
// do what would need a heap. The last node is the root.
void buildTree(const uint32_t* leaves, uint32_t n, uint16_t* parents) {
  uint32_t weights[kMaxSymbols], leaf = 0, inner = 0;
  for (uint32_t node = 0; node < n - 1; node++) {
    uint32_t weight = 0;
    for (int child = 0; child < 2; child++) {
      if (leaf < n && (inner == node || leaves[leaf] / kMaxSymbols <= weights[inner])) {
        weight += leaves[leaf++] / kMaxSymbols;
      } else {
        weight += weights[inner];
        parents[inner++] = uint16_t(node);
      }
    }
    weights[node] = weight;
  }
}

}  // namespace

void huffmanLengths(const uint32_t* counts, uint32_t numSymbols, uint32_t maxLength, uint8_t* lengths) {
  uint32_t leaves[kMaxSymbols + 4];
  uint16_t parents[kMaxSymbols], depths[kMaxSymbols];
  const uint32_t n = sortedLeaves(counts, numSymbols, leaves), root = n - 2;
  buildTree(leaves, n, parents);

  // From the root down, each inner node turns one code into two longer ones. Where those would be too long, the
  // longest code that has room is split instead, so the code stays complete.
  uint32_t perLength[kLongestCode + 1] = {0, 2};
  depths[root] = 0;
  for (uint32_t node = root; node-- > 0;) {
    depths[node] = depths[parents[node]] + 1;
    uint32_t length = std::min<uint32_t>(depths[node], maxLength - 1);
    while (!perLength[length]) length--;
    perLength[length]--;
    perLength[length + 1] += 2;
  }

  std::fill_n(lengths, numSymbols, 0);
  const uint32_t* leaf = leaves;
  for (uint32_t length = maxLength; length; length--)
    for (uint32_t i = 0; i < perLength[length]; i++) lengths[*leaf++ % kMaxSymbols] = uint8_t(length);
}

}  // namespace tolvane
