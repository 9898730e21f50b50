#include "core/object/locks.h"

#include <gtest/gtest.h>

#include <thread>

using namespace tolvane;

namespace {

bool isFreeForOthers(TolvaneCritSec& lock) {
  bool entered = false;
  std::thread([&] {
    entered = lock.tryEnter();
    if (entered) lock.leaveCriticalSection();
  }).join();
  return entered;
}

TEST(TolvaneCritSec, IsFreeAfterAsManyLeavesAsEnters) {
  TolvaneCritSec lock;
  EXPECT_TRUE(lock.enterCriticalSection());
  {
    CritSecExitor again(&lock), none(nullptr);
    EXPECT_FALSE(isFreeForOthers(lock));
  }
  EXPECT_FALSE(isFreeForOthers(lock));
  lock.leaveCriticalSection();
  EXPECT_TRUE(isFreeForOthers(lock));
}

}  // namespace
