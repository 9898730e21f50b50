/*
 * Reads a buffer at a moving index, first alone and then with one thread writing while another
 * reads.
 */
#include "core/bytes/data_buffer_view.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

using namespace tolvane;

TEST(DataBufferView, DropsReadBytesOnceItIsWorthIt) {
  DataBufferView view;
  view.append(std::string(300000, 'a').data(), 300000);
  view.addToViewIdx(199000);
  const uint8_t* start = view.getViewData() - 199000;
  // Nothing had moved at 199000. One more byte drops all 199001 read bytes, and the other 100999
  // move to the start of the block.
  view.addToViewIdx(1);
  EXPECT_EQ(view.getViewSize(), 100999u);
  EXPECT_EQ(view.getViewData(), start);
  char out[4];
  EXPECT_FALSE(view.takeNBytesP(101000, out));
  view.addToViewIdx(200000);
  EXPECT_EQ(view.getViewData(), nullptr);
}

TEST(DataBufferView, CarriesBytesBetweenThreads) {
  DataBufferView view;
  constexpr uint32_t kCount = 200000;
  std::thread writer([&] {
    for (uint32_t i = 0; i < kCount; ++i) view.append(&i, sizeof i);
  });
  for (uint32_t expected = 0, value; expected < kCount;) {
    // Fails until four bytes are there, so the reader just tries again.
    if (!view.takeNBytesP(sizeof value, &value)) continue;
    ASSERT_EQ(value, expected);
    ++expected;
  }
  writer.join();
}
