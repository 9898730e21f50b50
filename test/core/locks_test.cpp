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

TEST(UseCountedObject, NeverCountsBelowZero) {
  UseCountedObject object;
  object.decUseCount();
  EXPECT_EQ(object.getUseCount(), 0u);
  object.incUseCount();
  EXPECT_EQ(object.getUseCount(), 1u);
  object.decUseCount();
  EXPECT_EQ(object.getUseCount(), 0u);
}

}  // namespace
