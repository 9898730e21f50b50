/*
 * Keeps the connected transports in one set and lets a single thread call each of them about once
 * a second; the thread starts with an add and ends when it finds the set empty.
 */
#include "ssh/transport/idle_watch.h"

#include <mutex>
#include <set>

#include "core/object/threads.h"
#include "platform/system.h"
#include "ssh/transport/transport.h"

namespace tolvane {
namespace {

class IdleWatch {
 public:
  void add(SshTransport& transport) {
    const std::lock_guard guard(m_lock);
    m_all.insert(&transport);
    m_isRunning = m_isRunning || startThread(ThreadKind::Loose, [this] { run(); });
  }
  void remove(SshTransport& transport) {
    const std::lock_guard guard(m_lock);
    m_all.erase(&transport);
  }

 private:
  void run() {
    constexpr uint32_t kLookMs = 1000;
    for (;;) {
      sleepMs(kLookMs);
      const std::lock_guard guard(m_lock);
      if (m_all.empty()) {
        m_isRunning = false;
        return;
      }
      // The lock is held through the round, so a remove from another thread waits and no transport
      // goes while it answers. An answer may remove another transport, but not its own, whose
      // iterator the loop still needs.
      for (SshTransport* const transport : m_all) transport->answerWhileIdle();
    }
  }

  std::recursive_mutex m_lock;  // an answer may release the last user of another connection
  std::set<SshTransport*> m_all;
  bool m_isRunning = false;
};

IdleWatch& watch() {
  static IdleWatch& one = *new IdleWatch;  // never destroyed: its thread may outlive everything else
  return one;
}

}  // namespace

void watchIdle(SshTransport& transport) { watch().add(transport); }
void forgetIdle(SshTransport& transport) { watch().remove(transport); }

}  // namespace tolvane
