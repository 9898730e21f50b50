#include "core/object/threads.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace tolvane {

using namespace std::chrono_literals;
using Owner = uint64_t;

namespace {

struct Job {
  ThreadKind kind;
  std::function<void()> work, stop;
  Owner owner;
};
using JobRef = std::shared_ptr<Job>;

// What a job holds may be public objects, whose ends can do anything. So nothing of it is let go under the lock.

thread_local constinit Owner thisOwner = 0;

class Home {
 public:
  bool start(JobRef job);
  void stop(Owner owner);
  int count() {
    const std::lock_guard lock(m_lock);
    return int(m_running.size());
  }

 private:
  bool isFull() const { return m_numTasks >= maxTaskThreads; }
  void begin(JobRef job);
  void live();
  void end(const JobRef& job);

  std::mutex m_lock;
  std::condition_variable m_newJob, m_jobEnded;
  std::vector<JobRef> m_running;  // and those that a thread is about to take
  std::deque<JobRef> m_ready, m_waiting;
  int m_numTasks = 0, m_numIdle = 0;
};

// It is never destroyed, since threads may outlive everything else.
Home& home() {
  static Home* const only = new Home;
  return *only;
}

// With the lock. Idle threads take the jobs that are ready.
void Home::begin(JobRef job) {
  m_numTasks += job->kind == ThreadKind::Task;
  m_running.push_back(job);
  m_ready.push_back(std::move(job));
}

bool Home::start(JobRef job) {
  const std::lock_guard lock(m_lock);
  if (job->kind == ThreadKind::Task && isFull()) {
    m_waiting.push_back(std::move(job));
    return true;
  }
  if (m_numIdle > int(m_ready.size())) {
    begin(std::move(job));
    m_newJob.notify_one();
    return true;
  }
  try {
    std::thread(&Home::live, this).detach();
  } catch (const std::system_error&) {
    return false;
  }
  begin(std::move(job));
  return true;
}

// A thread's life. It waits some time for the next job before it ends.
void Home::live() {
  std::unique_lock lock(m_lock);
  for (;;) {
    ++m_numIdle;
    const bool found = m_newJob.wait_for(lock, 10s, [this] { return !m_ready.empty(); });
    --m_numIdle;
    if (!found) return;
    const JobRef job = std::move(m_ready.front());
    m_ready.pop_front();
    lock.unlock();
    thisOwner = job->owner;
    try {
      job->work();
    } catch (...) {  // the process is somebody else's
    }
    job->work = nullptr;
    lock.lock();
    auto stop = std::move(job->stop);
    lock.unlock();
    stop = nullptr;
    lock.lock();
    end(job);
  }
}

void Home::end(const JobRef& job) {
  m_running.erase(std::find(m_running.begin(), m_running.end(), job));
  m_numTasks -= job->kind == ThreadKind::Task;
  if (!m_waiting.empty() && !isFull()) {  // this thread takes it, if no other one does
    begin(std::move(m_waiting.front()));
    m_waiting.pop_front();
  }
  m_jobEnded.notify_all();
}

void Home::stop(Owner owner) {
  const auto isOurs = [&](const JobRef& job) { return job->owner == owner && job->kind != ThreadKind::Loose; };
  std::unique_lock lock(m_lock);
  for (bool running = true; running;) {
    const auto dropped = std::stable_partition(m_waiting.begin(), m_waiting.end(), std::not_fn(isOurs));
    std::vector<JobRef> jobs(std::make_move_iterator(dropped), std::make_move_iterator(m_waiting.end()));
    m_waiting.erase(dropped, m_waiting.end());
    std::vector<std::function<void()>> stops;
    running = false;
    for (const JobRef& job : m_running) {
      if (!isOurs(job)) continue;
      running = true;
      if (job->stop) stops.push_back(job->stop);
    }
    lock.unlock();
    jobs.clear();
    for (const auto& stop : stops) stop();
    stops.clear();
    lock.lock();
    if (running) m_jobEnded.wait_for(lock, 5ms);  // some may have to be asked again, as they were between two steps
  }
}

}  // namespace

bool startThread(ThreadKind kind, std::function<void()> work, std::function<void()> stop) {
  return home().start(std::make_shared<Job>(Job{kind, std::move(work), std::move(stop), thisOwner}));
}

void stopThreads() { home().stop(thisOwner); }

void ownThreads() {
  static std::atomic<Owner> last{0};
  thisOwner = ++last;
}

int countThreads() { return home().count(); }

}  // namespace tolvane
