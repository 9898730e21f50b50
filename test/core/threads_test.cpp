#include "core/object/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "platform/system.h"

namespace tolvane {

static void waitUntil(auto happened) {
  for (int ms = 0; ms < 10000 && !happened(); ++ms) sleepMs(1);
  ASSERT_TRUE(happened());
}

TEST(Threads, TasksWaitForEachOtherAndHelpersForNobody) {
  maxTaskThreads = 2;
  const auto atOnce = std::make_shared<std::atomic<int>>(0), most = std::make_shared<std::atomic<int>>(0),
             done = std::make_shared<std::atomic<int>>(0);
  for (int i = 0; i < 6; ++i) {
    startThread(ThreadKind::Task, [=] {
      most->store(std::max(most->load(), ++*atOnce));
      std::atomic<bool> helped = false;  // a task may need a thread that begins although all tasks have theirs
      EXPECT_TRUE(startThread(ThreadKind::Helper, [&] { helped = true; }));
      waitUntil([&] { return helped.load(); });
      --*atOnce;
      ++*done;
    });
  }
  waitUntil([&] { return *done == 6; });
  EXPECT_LE(*most, 2);
  maxTaskThreads = 100;
}

TEST(Threads, StopAsksThoseOfItsOwnerAndWaits) {
  std::atomic<bool> foreignStopped = false, looseEnded = false;
  std::atomic<int> ended = 0;
  startThread(ThreadKind::Helper, [&] { waitUntil([&] { return foreignStopped.load(); }); });
  std::thread([&] {
    ownThreads();
    maxTaskThreads = 1;
    const auto stopped = std::make_shared<std::atomic<bool>>(false);
    const auto waitForStop = [&, stopped] {
      // A thread belongs to the same owner as the one that started it.
      startThread(ThreadKind::Helper, [&, stopped] {
        waitUntil([&] { return stopped->load(); });
        ++ended;
      });
      waitUntil([&] { return stopped->load(); });
      ++ended;
    };
    startThread(ThreadKind::Task, waitForStop, [stopped] { *stopped = true; });
    startThread(ThreadKind::Task, [] { ADD_FAILURE() << "it had not begun"; });
    startThread(ThreadKind::Loose, [&] {
      sleepMs(50);
      looseEnded = true;
    });
    sleepMs(5);
    stopThreads();
    EXPECT_EQ(ended, 2);
    EXPECT_FALSE(looseEnded);
    EXPECT_FALSE(foreignStopped);
    maxTaskThreads = 100;
  }).join();
  foreignStopped = true;
  waitUntil([&] { return countThreads() == 0; });
}

}  // namespace tolvane
