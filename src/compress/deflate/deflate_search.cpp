#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

bool isText(const uint8_t* bytes, uint32_t n) {
  constexpr uint32_t kSample = 512;
  if (n < 2 * kSample) return false;
  uint32_t notText = 0;
  const uint32_t stride = n / kSample;
  for (uint32_t i = 0; i < kSample; i++) notText += int8_t(bytes[i * stride]) < '\t';
  return notText <= kSample / 64;
}

uint32_t takePeriod(const uint8_t* data, uint32_t position, uint32_t stop, TokenRun& run) {
  constexpr uint32_t kLongestPeriod = 32, kWorthwhile = 4 * kMaxMatch;
  const uint8_t* const here = data + position;
  const uint32_t longest = std::min(kLongestPeriod, position);
  uint32_t period = 1;
  while (period <= longest && load<uint64_t>(here) != load<uint64_t>(here - period)) period++;
  if (period > longest || position + kWorthwhile > stop) return position;
  const uint32_t length = commonLength(here, here - period, 0, stop - position);
  if (length < kWorthwhile) return position;
  for (const uint32_t end = position + length; position + kMaxMatch <= end && !run.isFull(); position += kMaxMatch)
    run.addMatch(kMaxMatch, period);
  return position;
}

}  // namespace tolvane::deflate
