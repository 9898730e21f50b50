#include "core/call/progress.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

#include "core/call/io_params.h"
#include "core/log/log_base.h"
#include "core/log/logger.h"
#include "core/string/string_buffer.h"
#include "platform/system.h"

using namespace tolvane;

namespace {
struct Listener : ProgressEvent {
  void PercentDone(uint32_t percent, bool& abort) override {
    percents.push_back(percent);
    abort = percent >= abortAt;
  }
  void AbortCheck(bool& abort) override {
    ++abortChecks;
    abort = abortNow;
  }
  std::vector<uint32_t> percents;
  uint32_t abortAt = UINT32_MAX;
  int abortChecks = 0;
  bool abortNow = false;
};
}  // namespace

TEST(Progress, FiresEachPercentageOnce) {
  const struct {
    uint32_t scale;
    int64_t total, step;
    std::vector<uint32_t> percents;
  } cases[] = {
      {100, 4, 1, {25, 50, 75, 100}},
      {100, 3, 1000, {100}},  // more than there is
      {10, 3000, 100, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}},
      {5, 2, 1, {50, 100}},  // a scale out of range is 100
      {100000, int64_t(1) << 60, int64_t(1) << 59, {50000, 100000}},
      {100, 5000000, 4999999, {99, 100}},
      {100, 0, 1, {}},
  };
  for (const auto& c : cases) {
    Listener listener;
    LogNull log;
    ProgressMonitor monitor(&listener, 0, c.scale, c.total);
    for (int i = 0; i < 40; ++i) EXPECT_FALSE(monitor.consumeProgress(c.step, log));
    EXPECT_EQ(listener.percents, c.percents) << c.total;
  }
}

TEST(Progress, CountsFromWhereATransferResumes) {
  Listener listener;
  LogNull log;
  ProgressMonitor monitor(&listener, 0, 100, 0);
  monitor.m_preConsumedAmount = 60;
  monitor.progressReset(100, log);
  monitor.m_suppressPercent = true;
  monitor.consumeProgress(10, log);
  monitor.consumeProgressForced(10, log);
  monitor.m_suppressPercent = false;
  monitor.consumeRemaining(log);
  EXPECT_EQ(listener.percents, (std::vector<uint32_t>{60, 70, 100}));
}

TEST(Progress, StopsWhenAskedTo) {
  LogNull log;
  {  // by the answer to a percentage, which lasts until the next phase
    Listener listener;
    listener.abortAt = 50;
    ProgressMonitor monitor(&listener, 0, 100, 100);
    EXPECT_FALSE(monitor.consumeProgress(49, log));
    EXPECT_TRUE(monitor.consumeProgress(1, log));
    EXPECT_TRUE(monitor.abortCheck(log));
    monitor.progressReset(100, log);
    EXPECT_FALSE(monitor.abortCheck(log));
    EXPECT_EQ(listener.abortChecks, 0);
  }
  {  // by AbortCheck, every heartbeat
    Listener listener;
    ProgressMonitor monitor(&listener, 20, 100, 0);
    EXPECT_FALSE(monitor.abortCheck(log));
    EXPECT_FALSE(monitor.abortCheck(log));
    EXPECT_EQ(listener.abortChecks, 1);
    sleepMs(25);
    listener.abortNow = true;
    EXPECT_TRUE(monitor.consumeProgress(1, log));
    EXPECT_EQ(listener.abortChecks, 2);
  }
  {  // by another thread
    AsyncProgressEvent event;
    ProgressMonitorPtr monitor(&event, 0, 100);
    EXPECT_TRUE(monitor.getPm()->getReceiverIsAsync());
    event.requestAbort();
    EXPECT_TRUE(monitor.getPm()->abortCheck(log));
  }
  for (const bool listening : {false, true}) {  // by the object's AbortCurrent, which is then answered
    Listener listener;
    ProgressMonitorPtr monitor(listening ? &listener : nullptr, 0, 100);
    EXPECT_EQ(monitor.getPm() != nullptr, listening);
    log.m_abortCurrent = true;
    EXPECT_TRUE(monitor.get_Aborted(log));
    EXPECT_FALSE(log.m_abortCurrent);
    EXPECT_EQ(monitor.get_Aborted(log), listening);
  }
}

TEST(Progress, SurvivesAReceiverThatThrows) {
  struct : ProgressEvent {
    void PercentDone(uint32_t, bool&) override { throw std::runtime_error("x"); }
    void ProgressInfo(const char*, const char*) override { throw 1; }
  } receiver;
  LogNull log;
  ProgressMonitor monitor(&receiver, 0, 100, 2);
  monitor.progressInfo("a", "b");
  monitor.progressInfo(nullptr, "b");
  EXPECT_FALSE(monitor.consumeProgress(1, log));
}

TEST(Progress, SocketResultsAreLoggedAndCleared) {
  SocketParams params;
  params.setTimedOut();
  EXPECT_TRUE(params.isTimeoutOnly());
  params.m_aborted = params.m_sshChannelEof = true;
  params.m_errorKind = SocketParams::kWouldBlock;
  params.m_failReason = 6;
  params.m_logTimeout = false;
  EXPECT_TRUE(params.hasAnyError() && params.hasNonTimeoutError() && !params.isTimeoutOnly());

  _qxLogger log;
  params.logSocketResults("read", log);
  StringBuffer text;
  log.getText(text);
  EXPECT_STREQ(text.getString(),
               "TolvaneLog:\r\n  read: Socket operation aborted by application.\r\n  read: SSH channel EOF.\r\n"
               "--TolvaneLog\r\n");

  params.clearResults();
  EXPECT_FALSE(params.hasAnyError() || params.isChannelEof() || params.m_errorKind || params.m_failReason);
  log.m_abortCurrent = true;
  EXPECT_TRUE(params.abortCheck(log));  // leaves the request for the one who acts on it
  EXPECT_TRUE(params.checkAborted(log));
  EXPECT_TRUE(params.m_aborted && !log.m_abortCurrent);
}
