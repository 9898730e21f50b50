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
  {
    RefCountedObjectOwner own(object);
    EXPECT_EQ(object->getRefCount(), 2);
    object->incRefCount();
    TolvaneObject::deleteObject(RefCountedObjectOwner::createNewObject(object));  // adopts and drops that reference
    EXPECT_EQ(object->getRefCount(), 2);
  }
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

TEST(WeakPtr, NeverLeadsToAFreedTarget) {
  auto* target = new std::atomic<int>(0);
  auto* weak = _qxWeakPtr::createNewObject(target);
  std::atomic<bool> gone{false};
  std::thread user([&] {
    while (auto* seen = static_cast<std::atomic<int>*>(weak->lockPointer())) {
      EXPECT_FALSE(gone);
      ++*seen;
      weak->leaveCriticalSection();
      std::this_thread::yield();
    }
  });
  while (*target < 3) std::this_thread::yield();
  weak->setPointer(nullptr);
  gone = true;
  delete target;
  user.join();
  bool isFree = false;
  inThreads(1, [&] {
    isFree = weak->tryEnter();
    if (isFree) weak->leaveCriticalSection();
  });
  EXPECT_TRUE(isFree);
  EXPECT_EQ(weak->decRefCount(), 0);
}

TEST(Holders, ReleaseWhatTheyHold) {
  bool gone = false, flag = true;
  struct Watched : TolvaneObject {
    explicit Watched(bool& gone) : m_gone(gone) {}
    ~Watched() override { m_gone = true; }
    bool& m_gone;
  };
  {
    ObjectOwner owner;
    owner.m_obj = new Watched(gone);
    ResetToFalse busy(&flag);
    EXPECT_TRUE(flag);
  }
  EXPECT_TRUE(gone);
  EXPECT_FALSE(flag);
  TolvaneObject::deleteObject(nullptr);
}

TEST(TolvaneObjectWithId, NumbersFromOneHundred) {
  TolvaneObjectWithId a, b;
  EXPECT_GE(a.getObjectId(), 100u);
  EXPECT_EQ(b.getObjectId(), a.getObjectId() + 1);
}

}  // namespace
