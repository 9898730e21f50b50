#include "core/object/threads.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <ranges>
#include <system_error>
#include <thread>
#include <vector>

namespace tolvane {

using namespace std::chrono_literals;
using Owner = uint64_t;

struct Job {
  ThreadKind kind;
  std::function<void()> work, stop;  // without work a PlaceHolder is all that there is
  Owner owner;
  WorkPlace place;
  uint64_t number = 0;  // in the order of the starts
  bool takesTurn = false, hasPlace = false, isAlone = false;
};

namespace {

using JobRef = std::shared_ptr<Job>;
using Jobs = std::vector<JobRef>;

thread_local constinit Owner thisOwner = 0;
thread_local constinit uint64_t thisNumber = 0;  // of the job that this thread does; 0: it does none

// What a job holds may be public objects, whose ends can do anything. So nothing of it is let go under the lock.
class Home {
 public:
  bool start(const JobRef& job);
  void stop(Owner owner);
  void stopFor(const void* object);
  void drop(const void* task);
  void waitForPlace(const JobRef& job, const std::function<bool()>& isOver);
  void leavePlace(const JobRef& job);
  int count() {
    const std::lock_guard lock(m_lock);
    return int(m_running.size());
  }

 private:
  using Line = std::pair<const void*, int64_t>;
  static Line lineOf(const Job& job) { return {job.place.object, job.place.line}; }
  void live();

  // With the lock.
  bool isFull() const { return m_numTurns >= maxTaskThreads; }
  bool takePlace(const JobRef& job);
  bool mustWait(const Job& job) const;
  bool joinLine(const JobRef& job);
  void beginInPlace(const JobRef& job);
  void letIn(const void* object);
  void freePlace(const Job& job);
  bool admit(const JobRef& job);
  bool begin(const JobRef& job);
  void beginWaiting();
  void end(const JobRef& job);
  template <class Which>
  Jobs takeWaiting(Which which);

  std::mutex m_lock;
  std::condition_variable m_newJob, m_jobEnded;
  Jobs m_running;                                      // and those that a thread is about to take
  std::deque<JobRef> m_ready;                          // idle threads take these
  std::deque<JobRef> m_waiting;                        // for a turn
  std::map<Line, std::deque<JobRef>> m_lines;          // each with those behind the one that has the place
  std::map<const void*, std::deque<JobRef>> m_behind;  // of an object: those that are in no line yet
  int m_numTurns = 0, m_numListeners = 0, m_numIdle = 0;
  uint64_t m_lastNumber = 0;
};

// It is never destroyed, since threads may outlive everything else.
Home& home() {
  static Home* const only = new Home;
  return *only;
}

// ---- places ----

// Whoever holds up others has a line of his own, with a number below 0, so that it is the first one of the object.
bool Home::takePlace(const JobRef& job) {
  constexpr int64_t kFirstBeside = int64_t{1} << 48;
  job->number = ++m_lastNumber;
  int64_t& line = job->place.line;
  if (line == WorkPlace::kFree) return job->hasPlace = true;
  const bool isOpening = line == WorkPlace::kOpening;
  job->isAlone = line == WorkPlace::kAlone;
  if (line < 0) line = line == WorkPlace::kBeside ? kFirstBeside + int64_t(job->number) : -int64_t(job->number);
  if (isOpening || !(m_behind.contains(job->place.object) || mustWait(*job))) return joinLine(job);
  m_behind[job->place.object].push_back(job);
  return false;
}

bool Home::mustWait(const Job& job) const {
  const auto first = m_lines.lower_bound({job.place.object, INT64_MIN});
  return first != m_lines.end() && first->first.first == job.place.object && (job.isAlone || first->first.second < 0);
}

bool Home::joinLine(const JobRef& job) {
  const auto [line, isFree] = m_lines.try_emplace(lineOf(*job));
  if (!isFree) line->second.push_back(job);
  return job->hasPlace = isFree;
}

void Home::beginInPlace(const JobRef& job) {
  job->hasPlace = true;
  if (job->work && !admit(job)) m_waiting.push_back(job);
}

void Home::letIn(const void* object) {
  const auto behind = m_behind.find(object);
  if (behind == m_behind.end()) return;
  std::deque<JobRef>& jobs = behind->second;
  while (!jobs.empty() && !mustWait(*jobs.front())) {
    const JobRef next = std::move(jobs.front());
    jobs.pop_front();
    if (joinLine(next)) beginInPlace(next);
  }
  if (jobs.empty()) m_behind.erase(behind);
}

void Home::freePlace(const Job& job) {
  if (job.place.line == WorkPlace::kFree) return;
  const auto line = m_lines.find(lineOf(job));
  if (line->second.empty()) {
    m_lines.erase(line);
    return letIn(job.place.object);
  }
  const JobRef next = std::move(line->second.front());
  line->second.pop_front();
  beginInPlace(next);
}

void Home::waitForPlace(const JobRef& job, const std::function<bool()>& isOver) {
  std::unique_lock lock(m_lock);
  if (takePlace(job)) return;
  while (!job->hasPlace && !isOver()) m_jobEnded.wait_for(lock, 20ms);
  if (job->hasPlace) return;
  if (const auto line = m_lines.find(lineOf(*job)); line != m_lines.end()) std::erase(line->second, job);
  if (const auto behind = m_behind.find(job->place.object); behind != m_behind.end()) std::erase(behind->second, job);
  letIn(job->place.object);
}

void Home::leavePlace(const JobRef& job) {
  const std::lock_guard lock(m_lock);
  if (job->hasPlace) freePlace(*job);
  m_jobEnded.notify_all();
}

// ---- threads ----

bool Home::start(const JobRef& job) {
  const std::lock_guard lock(m_lock);
  if (!takePlace(job) || admit(job)) return true;
  freePlace(*job);
  return false;
}

// False: the system gives no thread.
bool Home::admit(const JobRef& job) {
  constexpr int kMaxListeners = 1000;
  job->takesTurn =
      job->kind == ThreadKind::Task || (job->kind == ThreadKind::Listener && m_numListeners >= kMaxListeners);
  beginWaiting();  // there may be more turns than before
  if (!job->takesTurn || (m_waiting.empty() && !isFull())) return begin(job);
  m_waiting.push_back(job);
  return true;
}

void Home::beginWaiting() {
  while (!m_waiting.empty() && !isFull() && begin(m_waiting.front())) m_waiting.pop_front();
}

bool Home::begin(const JobRef& job) {
  if (m_numIdle <= int(m_ready.size())) {
    try {
      std::thread(&Home::live, this).detach();
    } catch (const std::system_error&) {
      return false;
    }
  }
  m_numTurns += job->takesTurn;
  m_numListeners += job->kind == ThreadKind::Listener;
  m_running.push_back(job);
  m_ready.push_back(job);
  m_newJob.notify_one();
  return true;
}

// A thread's life. It waits some time for the next job before it ends.
void Home::live() {
  std::unique_lock lock(m_lock);
  ++m_numIdle;
  for (;;) {
    const bool found = m_newJob.wait_for(lock, 10s, [this] { return !m_ready.empty(); });
    --m_numIdle;
    if (!found) return;
    const JobRef job = std::move(m_ready.front());
    m_ready.pop_front();
    lock.unlock();
    thisOwner = job->owner;
    thisNumber = job->number;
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
    ++m_numIdle;  // so that it takes what begins now
    end(job);
  }
}

void Home::end(const JobRef& job) {
  m_running.erase(std::find(m_running.begin(), m_running.end(), job));
  m_numTurns -= job->takesTurn;
  m_numListeners -= job->kind == ThreadKind::Listener;
  freePlace(*job);
  beginWaiting();
  m_jobEnded.notify_all();
}

// ---- ends ----

template <class Which>
Jobs Home::takeWaiting(Which which) {
  Jobs taken;
  const auto takeFrom = [&](std::deque<JobRef>& jobs) {
    std::erase_if(jobs, [&](const JobRef& job) {
      const bool isTaken = job->work && which(*job);
      if (isTaken) taken.push_back(job);
      return isTaken;
    });
  };
  for (auto& line : m_lines) takeFrom(line.second);
  for (auto& behind : m_behind) takeFrom(behind.second);
  takeFrom(m_waiting);
  for (const JobRef& job : taken) {
    if (job->hasPlace) freePlace(*job);
    letIn(job->place.object);
  }
  return taken;
}

void Home::stop(Owner owner) {
  const auto isOurs = [=](const Job& job) { return job.owner == owner && job.kind != ThreadKind::Loose; };
  std::unique_lock lock(m_lock);
  for (bool running = true; running;) {
    Jobs dropped = takeWaiting(isOurs);
    std::vector<std::function<void()>> stops;
    running = false;
    for (const JobRef& job : m_running) {
      if (!isOurs(*job)) continue;
      running = true;
      if (job->stop) stops.push_back(job->stop);
    }
    lock.unlock();
    dropped.clear();
    for (const auto& stop : stops) stop();
    stops.clear();
    lock.lock();
    if (running) m_jobEnded.wait_for(lock, 5ms);  // some may have to be asked again, as they were between two steps
  }
}

void Home::stopFor(const void* object) {
  std::vector<std::function<void()>> stops;
  const auto add = [&](const JobRef& job) {
    const bool wasEarlier = thisNumber == 0 || job->number < thisNumber;
    if (job->place.object == object && wasEarlier && job->stop) stops.push_back(job->stop);
  };
  {
    const std::lock_guard lock(m_lock);
    std::ranges::for_each(m_running, add);
    std::ranges::for_each(m_waiting, add);
    for (const auto& line : m_lines) std::ranges::for_each(line.second, add);
    for (const auto& behind : m_behind) std::ranges::for_each(behind.second, add);
  }
  // Those that run come last, or the next ones would begin.
  for (const auto& stop : std::views::reverse(stops)) stop();
}

void Home::drop(const void* task) {
  std::unique_lock lock(m_lock);
  const Jobs dropped = takeWaiting([=](const Job& job) { return job.place.task == task; });
  lock.unlock();
}

}  // namespace

bool startThread(ThreadKind kind, std::function<void()> work, std::function<void()> stop, WorkPlace place) {
  return home().start(std::make_shared<Job>(Job{kind, std::move(work), std::move(stop), thisOwner, place}));
}

void stopWorkFor(const void* object) { home().stopFor(object); }
void dropWaiting(const void* task) { home().drop(task); }

PlaceHolder::PlaceHolder(WorkPlace place, const std::function<bool()>& isOver)
    : m_job(std::make_shared<Job>(Job{ThreadKind::Helper, {}, {}, thisOwner, place})) {
  home().waitForPlace(m_job, isOver);
}
PlaceHolder::~PlaceHolder() { home().leavePlace(m_job); }

void stopThreads() { home().stop(thisOwner); }

void ownThreads() {
  static std::atomic<Owner> last{0};
  thisOwner = ++last;
}

int countThreads() { return home().count(); }

}  // namespace tolvane
