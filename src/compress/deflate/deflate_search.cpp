#include "compress/deflate/deflate_search.h"

namespace tolvane::deflate {

bool isText(const uint8_t* bytes, uint32_t n) {
  constexpr uint32_t kSample = 512;
  if (n < 2 * kSample) return false;
  uint32_t notText = 0;
  const uint32_t stride = (n / kSample - 1) | 1;  // odd, since columns of tables are even
  for (uint32_t i = 0; i < kSample; i++) notText += int8_t(bytes[i * stride]) < '\t';
  return notText <= kSample / 64;
}

uint32_t takePeriod(const uint8_t* data, uint32_t position, uint32_t stop, TokenRun& run) {
  constexpr uint32_t kLongestPeriod = 32, kWorthwhile = 4 * kMaxMatch, kAtOnce = 4096;
  constexpr uint32_t kGroup = 32;  // commonLength reads whole ones, and there may be no more memory
  if (position + kLongestPeriod + kWorthwhile > stop) return position;
  // At the start of the input the first period has to come as literals.
  const auto firstRepetition = [&](uint32_t period) { return data + std::max(position, period); };
  const auto repeats = [&](uint32_t period) {
    return load<uint64_t>(firstRepetition(period)) == load<uint64_t>(firstRepetition(period) - period);
  };
  uint32_t period = 1;
  while (!repeats(period))
    if (++period > kLongestPeriod) return position;
  const uint8_t* const here = firstRepetition(period);
  const uint32_t available = uint32_t(data + stop - here) / kGroup * kGroup;
  uint32_t length = 0;
  // What repeats after a period does so after 64 of them too, and then both sides lie alike in the cache's lines.
  for (uint32_t distance = period; length + kAtOnce <= available; distance = 64 * period, length += kAtOnce) {
    if (std::memcmp(here + length, here + length - distance, kAtOnce) != 0) break;
  }
  length = commonLength(here, here - period, length, available);
  if (length < kWorthwhile) return position;
  for (; data + position < here; position++) run.addLiteral(data[position]);
  const uint32_t numMatches = std::min(length / kMaxMatch, uint32_t(run.target - run.next));
  run.addMatches(numMatches, kMaxMatch, period);
  return position + numMatches * kMaxMatch;
}

}  // namespace tolvane::deflate
