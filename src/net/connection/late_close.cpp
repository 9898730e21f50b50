#include "net/connection/late_close.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <vector>

#include "core/log/log_base.h"
#include "core/object/threads.h"
#include "net/socket/socket_wait.h"
#include "net/socket/tolvane_socket.h"
#include "platform/system.h"

namespace tolvane {

namespace {

constexpr int64_t kMaxWaitMs = 60;

struct Leaving {
  std::unique_ptr<TolvaneSocket> socket;
  int64_t end;

  bool isOver() const {
    LogNull noLog;
    SocketParams sp;
    char dropped[16384];
    for (uint32_t n = sizeof dropped; monotonicMs() < end; n = sizeof dropped)
      if (!socket->receiveBytes(dropped, n, MaxWait::none(), sp, noLog)) return !sp.isTimeoutOnly();
    return true;
  }
};

// One thread for all of them, as long as there are any.
class LateCloser {
 public:
  void add(Leaving leaving) {
    const std::lock_guard guard(m_lock);
    m_new.push_back(std::move(leaving));
    m_isRunning = m_isRunning || startThread(ThreadKind::Loose, [this] { run(); });
    if (!m_isRunning) m_new.clear();
  }

 private:
  bool takeNew(std::vector<Leaving>& all) {
    const std::lock_guard guard(m_lock);
    std::ranges::move(m_new, std::back_inserter(all));
    m_new.clear();
    return m_isRunning = !all.empty();
  }
  void run() {
    LogNull noLog;
    SocketParams sp;
    for (std::vector<Leaving> all; takeNew(all); sleepUnlessAborted(MaxWait::ms(2), sp, noLog))
      std::erase_if(all, [](const Leaving& leaving) { return leaving.isOver(); });
  }

  std::mutex m_lock;
  std::vector<Leaving> m_new;
  bool m_isRunning = false;
};

}  // namespace

void closeLater(TolvaneSocket& socket) {
  static LateCloser* const closer = new LateCloser;  // never destroyed: its thread may outlive everything else
  if (socket.isSocketInvalid() || socket.isListening()) return;
  LogNull noLog;
  auto own = std::make_unique<TolvaneSocket>();
  own->takeSocketFrom(socket);
  own->setBandwidthThrottleDown(0);
  own->sendFinOnly(noLog);
  closer->add({std::move(own), monotonicMs() + kMaxWaitMs});
}

}  // namespace tolvane
