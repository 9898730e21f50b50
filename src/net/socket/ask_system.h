// Questions to the system that nobody can stop, such as name look-ups, for callers who don't want to wait for good:
//
//   const auto ask = [name](Answer& out) { out.ok = lookUp(name.c_str(), out.list); };
//   const auto answer = askSystem<Answer>(ask, ms, sp, log);
//   if (!answer) return false;  // sp tells a time-out and an abort apart
//
// The question runs on a thread of its own, which may go on long after its caller has left: it brings along copies.
#pragma once
#include <memory>
#include <utility>

#include "core/log/refuse.h"
#include "core/object/threads.h"
#include "net/socket/socket_wait.h"

namespace tolvane {

template <class Answer, class Ask>
std::shared_ptr<Answer> askSystem(Ask ask, MaxWait maxWait, SocketParams& sp, LogBase& log) {
  struct Question {
    Answer answer;
    WakeUpHandle done;
  };
  const auto question = std::make_shared<Question>();
  const SocketHandle done = question->done.handle();
  const auto work = [question, ask = std::move(ask)] {
    const std::shared_ptr<void> atEnd(nullptr, [&](void*) { question->done.ring(); });
    ask(question->answer);
  };
  if (done == kNoSocket || !startThread(ThreadKind::Loose, work)) {
    sp.m_otherFailure = true;
    refuse("Failed to start background thread for resolving domain name.", log);
    return nullptr;
  }
  const WaitResult result = waitForSocket(done, SocketSide::Receive, maxWait, sp, log);
  if (result == WaitResult::Aborted) log.LogError("DNS lookup aborted by application callback");
  if (result == WaitResult::TimedOut) log.LogError("Timeout in resolving domain name.");
  if (result != WaitResult::Ready || !question->done.isRung()) return nullptr;
  return {question, &question->answer};
}

}  // namespace tolvane
