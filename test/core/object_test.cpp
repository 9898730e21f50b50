#include "core/object/object.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace tolvane;

namespace {

struct Counted : RefCountedObject {
  explicit Counted(std::atomic<int>& alive) : m_alive(alive) { ++m_alive; }
  ~Counted() override { --m_alive; }
  std::atomic<int>& m_alive;
};

void inThreads(int count, auto work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work);
  for (auto& thread : threads) thread.join();
}

TEST(RefCountedObject, LivesUntilTheLastReferenceGoes) {
  std::atomic<int> alive{0};
  auto* object = new Counted(alive);
  EXPECT_EQ(object->decRefCount(), 0);  // no reference was taken yet
  EXPECT_EQ(alive, 1);
  object->incRefCount();
  object->incRefCount();
  EXPECT_EQ(object->getRefCount(), 2);
  EXPECT_EQ(object->decRefCount(), 1);
  EXPECT_EQ(object->decRefCount(), 0);
  EXPECT_EQ(alive, 0);
}

TEST(RefCountedObject, CountsAcrossThreads) {
  std::atomic<int> alive{0};
  auto* object = new Counted(alive);
  for (int i = 0; i < 4; ++i) object->incRefCount();
  inThreads(4, [&] {
    for (int i = 0; i < 2000; ++i) {
      object->incRefCount();
      object->decRefCount();
    }
    object->decRefCount();
  });
  EXPECT_EQ(alive, 0);
}

TEST(TolvaneObjectWithId, NumbersFromOneHundred) {
  TolvaneObjectWithId a, b;
  EXPECT_GE(a.getObjectId(), 100u);
  EXPECT_EQ(b.getObjectId(), a.getObjectId() + 1);
}

}  // namespace
