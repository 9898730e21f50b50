/*
 * Checks the pointer queue for its order and the semaphore for its count and time-outs, first each
 * alone and then together. In the joint test the producer pushes a pointer before it signals and
 * the consumer waits before it pops, so a pop follows a push that is complete.
 */
#include "core/object/queue.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "core/log/log_base.h"
#include "platform/system.h"

using namespace tolvane;

namespace {

TEST(Queue, FirstInFirstOut) {
  _qxQueue queue;
  int a, b;
  queue.push(&a);
  // A stored null comes back like any other entry, so a null from pop does not prove that the
  // queue is empty; only isEmpty tells the two apart.
  queue.push(nullptr);
  queue.push(&b);
  EXPECT_EQ(queue.peek(), &a);
  EXPECT_EQ(queue.pop(), &a);
  EXPECT_EQ(queue.pop(), nullptr);
  EXPECT_FALSE(queue.isEmpty());
  EXPECT_EQ(queue.pop(), &b);
  EXPECT_TRUE(queue.isEmpty());
  EXPECT_EQ(queue.pop(), nullptr);
}

TEST(Semaphore, CountsSignalsUpToNine) {
  LogNull log;
  std::unique_ptr<_qxSemaphore> semaphore(_qxSemaphore::createNewSemaphore(1, log));
  // The count starts at 1, so eight signals bring it to nine; the other twelve still return true
  // but add nothing.
  for (int i = 0; i < 20; ++i) EXPECT_TRUE(semaphore->releaseOne(log));
  EXPECT_EQ(semaphore->getPendingCount(), 9u);
  bool timedOut = true;
  for (int i = 0; i < 9; ++i) EXPECT_TRUE(semaphore->waitWithTimeout(0, timedOut, log));
  EXPECT_FALSE(timedOut);
  uint32_t start = getTickCount();
  EXPECT_FALSE(semaphore->waitWithTimeout(30, timedOut, log));
  EXPECT_TRUE(timedOut);
  EXPECT_GE(getTickCount() - start, 29u);
}

// Each side waits for the other's signal: one that is lost shows as a time-out.
TEST(Semaphore, LosesNoSignal) {
  LogNull log;
  std::unique_ptr<_qxSemaphore> ping(_qxSemaphore::createNewSemaphore(0, log)),
      pong(_qxSemaphore::createNewSemaphore(0, log));
  _qxQueue queue;
  // The lock has to be on before the second thread touches the queue.
  queue.enableLock();
  int values[2000], sum = 0;
  std::thread producer([&] {
    bool timedOut;
    LogNull log;
    for (int& value : values) {
      value = 1;
      queue.push(&value);
      ping->releaseOne(log);
      EXPECT_TRUE(pong->waitWithTimeout(20000, timedOut, log));
    }
  });
  bool timedOut;
  for (size_t i = 0; i < std::size(values); ++i) {
    ASSERT_TRUE(ping->waitWithTimeout(20000, timedOut, log));
    sum += *static_cast<int*>(queue.pop());
    pong->releaseOne(log);
  }
  producer.join();
  EXPECT_EQ(sum, 2000);
}

}  // namespace
