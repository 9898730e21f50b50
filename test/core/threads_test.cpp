/*
 * Checks how threads are started, ordered and stopped. Tasks share a limited number of threads
 * while helpers begin at once; work for the same object keeps an order that depends on its line;
 * and stopping reaches only the threads of the calling owner. Threads that use variables of a test
 * must end before it returns, so the tests wait for a counter, a flag or countThreads.
 */
#include "core/object/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/system.h"

namespace tolvane {

// Looks about once a millisecond and gives up after 10000 rounds, so a thread that never runs
// fails the test instead of hanging it. The assertion leaves only this function; the caller goes
// on.
static void waitUntil(auto happened) {
  for (int ms = 0; ms < 10000 && !happened(); ++ms) sleepMs(1);
  ASSERT_TRUE(happened());
}

TEST(Threads, TasksWaitForEachOtherAndHelpersForNobody) {
  maxTaskThreads = 2;
  // The counters are shared and copied into the tasks, so they live on if the test gives up
  // waiting.
  const auto atOnce = std::make_shared<std::atomic<int>>(0), most = std::make_shared<std::atomic<int>>(0),
             done = std::make_shared<std::atomic<int>>(0);
  for (int i = 0; i < 6; ++i) {
    startThread(ThreadKind::Task, [=] {
      most->store(std::max(most->load(), ++*atOnce));
      std::atomic<bool> helped = false;  // a task may need a thread that begins although all tasks have theirs
      EXPECT_TRUE(startThread(ThreadKind::Helper, [&] { helped = true; }));
      // Also keeps helped alive until the helper has written to it.
      waitUntil([&] { return helped.load(); });
      --*atOnce;
      ++*done;
    });
  }
  waitUntil([&] { return *done == 6; });
  EXPECT_LE(*most, 2);
  // The limit is global, so it has to be raised again for the tests that follow.
  maxTaskThreads = 100;
}

TEST(Threads, WorkForAnObjectKeepsItsPlace) {
  std::mutex lock;
  std::string log;  // a letter when work begins, and in capitals when it ends
  const auto start = [&](char name, int64_t line, uint32_t ms) {
    // The name and the time are copied because the work can run after start has returned.
    const auto work = [&, name, ms] {
      const auto note = [&](char c) {
        const std::lock_guard guard(lock);
        log += c;
      };
      note(name);
      sleepMs(ms);
      note(char(name - 'a' + 'A'));
    };
    // The address of log stands for the object, so the pieces of work started here are ordered
    // among themselves.
    startThread(ThreadKind::Task, work, {}, {nullptr, &log, line});
  };
  constexpr int64_t kSending = 2, kReceiving = 3;
  start('a', kSending, 60);
  start('b', kReceiving, 30);
  start('c', WorkPlace::kAlone, 20);
  start('d', kSending, 20);
  start('e', kSending, 20);
  start('f', WorkPlace::kBeside, 5);
  start('g', WorkPlace::kAlone, 20);
  waitUntil([&] { return countThreads() == 0; });
  const auto isBefore = [&](char first, char second) { return log.find(first) < log.find(second); };
  EXPECT_EQ(log.size(), 14u);
  // A pair gives an order in time: "Ac" means that a ended before c began. Work on one line runs
  // in turn and different lines overlap, but work alone waits for what came before it and holds
  // back what comes after.
  for (const char* pair : {"Ac", "Bc", "Cd", "De", "Cf", "Fg", "Eg"})
    EXPECT_TRUE(isBefore(pair[0], pair[1])) << pair << log;
  EXPECT_TRUE(isBefore('b', 'A') && isBefore('f', 'E')) << log;

  log.clear();
  start('a', kReceiving, 60);
  start('b', WorkPlace::kOpening, 60);  // waits for nobody
  start('c', WorkPlace::kOpening, 30);
  start('d', WorkPlace::kAlone, 5);
  start('e', kReceiving, 5);
  waitUntil([&] { return countThreads() == 0; });
  // Opening work overlaps both a and other opening work, yet d, which runs alone, still waits for
  // a, b and c.
  for (const char* pair : {"bA", "cB", "Ad", "Bd", "Cd", "De"}) EXPECT_TRUE(isBefore(pair[0], pair[1])) << pair << log;
}

TEST(Threads, StopAsksThoseOfItsOwnerAndWaits) {
  std::atomic<bool> foreignStopped = false, looseEnded = false;
  std::atomic<int> ended = 0;
  startThread(ThreadKind::Helper, [&] { waitUntil([&] { return foreignStopped.load(); }); });
  // Runs in a thread of its own that becomes an owner, so the helper started above belongs to
  // somebody else.
  std::thread([&] {
    ownThreads();
    // With one task thread the second task has to queue behind the first, and stopThreads must
    // drop it there.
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
    // The third argument is what stopThreads calls to ask the task to end; the flag it sets
    // releases the task and its helper.
    startThread(ThreadKind::Task, waitForStop, [stopped] { *stopped = true; });
    startThread(ThreadKind::Task, [] { ADD_FAILURE() << "it had not begun"; });
    startThread(ThreadKind::Loose, [&] {
      sleepMs(50);
      looseEnded = true;
    });
    // Gives the task time to begin and to start its helper, so that there are two threads to stop.
    sleepMs(5);
    stopThreads();
    EXPECT_EQ(ended, 2);
    // Stopping does not wait for a loose thread, which is still asleep here.
    EXPECT_FALSE(looseEnded);
    EXPECT_FALSE(foreignStopped);
    maxTaskThreads = 100;
  }).join();
  foreignStopped = true;
  // The loose thread and the foreign helper use variables of this test, so both must be gone
  // before it returns.
  waitUntil([&] { return countThreads() == 0; });
}

}  // namespace tolvane
