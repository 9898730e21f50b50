// Large working memory that a thread keeps from one use to the next, since fresh pages cost more than coding a small
// input does. An object belongs to one thread at a time.
#pragma once
#include <cstdlib>
#include <memory>

namespace tolvane {

// T needs no constructor: it is all zeros when it is new, and otherwise as its last user left it.
template <class T>
class ThreadSpare {
 public:
  ThreadSpare() = default;
  ThreadSpare(const ThreadSpare&) = delete;
  ThreadSpare& operator=(const ThreadSpare&) = delete;
  ~ThreadSpare() { release(); }

  bool acquire() {  // false when memory runs out
    if (!m_memory) m_memory = std::move(spare());
    if (!m_memory) m_memory.reset(static_cast<T*>(calloc(1, sizeof(T))));
    return m_memory != nullptr;
  }
  void release() {
    if (m_memory) spare() = std::move(m_memory);
  }
  T* operator->() const { return m_memory.get(); }

 private:
  struct Free {
    void operator()(T* memory) const { free(memory); }
  };
  using Pointer = std::unique_ptr<T, Free>;

  static Pointer& spare() {
    thread_local Pointer kept;
    return kept;
  }

  Pointer m_memory;
};

}  // namespace tolvane
