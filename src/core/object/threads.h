// The home of all threads that the module starts. It knows them, keeps them for reuse, and ends them with the
// JavaScript thread for which they work, the main one or a worker's. Nobody else starts threads.
//
//   const Ref<Listener> listener(this);
//   startThread(ThreadKind::Helper, [listener] { listener->listen(); }, [listener] { listener->wakeUp(); });
//
// The work holds references to all that it touches, and the last one may end on its thread. A thread that is started
// here works for the same JavaScript thread as the one that starts it.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

namespace tolvane {

enum class ThreadKind : uint8_t {
  Task,      // a script's. At most maxTaskThreads run at once; the others wait until one has ended
  Listener,  // a script's that waits for somebody to speak. Beyond the first thousand they count as tasks
  Helper,    // begins at once
  Loose,     // cannot be stopped, like a look-up by the system. So nobody waits for its end, and it touches nothing but
             // what it brought along
};

inline constinit std::atomic<int32_t> maxTaskThreads{100};  // what scripts set as Global.MaxThreads

// Where the work of a task belongs. What shares an object and a line is done one after the other in the order in which
// it was started. It takes no thread before its turn. Some work has no line, but a place among those of its object:
struct WorkPlace {
  static constexpr int64_t kFree = 0;      // waits for nobody, and nobody for it
  static constexpr int64_t kOpening = -1;  // begins at once, and all that is started later waits for it
  static constexpr int64_t kAlone = -2;    // comes after all that was started before, too
  static constexpr int64_t kBeside = -3;   // waits for these two only
  const void* task = nullptr;
  const void* object = nullptr;
  int64_t line = kFree;
};

// False when the system gives no thread; nothing is called then. `stop` asks the work to end soon. It may be called
// several times, also before the work begins, and from any thread. A task that has not begun by then never does.
bool startThread(ThreadKind kind, std::function<void()> work, std::function<void()> stop = {}, WorkPlace place = {});

// Asks the work for this object to stop, if it was started before the work of this thread.
void stopWorkFor(const void* object);
void dropWaiting(const void* task);  // which then never begins

// For work that consists of parts, each with a place of its own: holds the place of one for a scope. It waits until
// those in front have ended, or until the work is to end, which nobody has to tell it.
class PlaceHolder {
 public:
  PlaceHolder(WorkPlace place, const std::function<bool()>& isOver);
  PlaceHolder(const PlaceHolder&) = delete;
  PlaceHolder& operator=(const PlaceHolder&) = delete;
  ~PlaceHolder();

 private:
  const std::shared_ptr<struct Job> m_job;
};

// Ends the threads that work for this JavaScript thread, and waits for them. Lend your locks meanwhile.
void stopThreads();

// Makes this thread the owner of those that it starts. Without it they belong to the process.
void ownThreads();

int countThreads();  // that work, of the whole process

}  // namespace tolvane
